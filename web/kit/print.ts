/** The A4 document, and the parts that printed documents share. */
import { keepLatinNames } from '../../core/text.ts'
import { bidi } from './bidi.ts'
import { fitToSheet } from './fitting.ts'
import { type Html, html, raw } from './html.ts'

export interface PrintedDocument {
  /** Repeated in the top margin of all sheets after the first. */
  title: string
  /** The customer or supplier. Printed beside the title on all sheets after the first. */
  recipient?: string
  landscape?: boolean
  /** CSS for this document alone, added last. */
  css?: string
  body: Html
}

/**
 * The HTML of a complete A4 document, for printing or a PDF file. `thead` and `tfoot` of a `print-table`
 * repeat on each page; totals that appear only once belong into a last `tbody.print-totals`.
 */
export function a4Document({
  title,
  recipient = '',
  landscape = false,
  css = '',
  body,
}: PrintedDocument): string {
  const size = `@page { size: A4 ${landscape ? 'landscape' : 'portrait'}; }`
  const furtherSheets = `@page {
  @top-right { content: ${cssText(title)}; ${MARGIN_STYLE} }
  @top-left { content: ${cssText(recipient)}; ${MARGIN_STYLE} }
}
@page :first { @top-right { content: none; } @top-left { content: none; } }`
  const page = html`<!DOCTYPE html>
<html dir="rtl" lang="ar">
<head>
<meta charset="utf-8">
<title>${title}</title>
<style>${raw(size)}${raw(PRINT_CSS)}${raw(furtherSheets)}${raw(css)}</style>
</head>
<body>${body}<script>${raw(`(${fitToSheet})()`)}</script></body>
</html>`
  return withBase(page.toString(), globalThis.location?.origin)
}

/** Escapes a text as a CSS string, which it cannot break out of. */
const cssText = (text: string): string =>
  `"${keepLatinNames(text).replace(/[^\p{L}\p{N} ]/gu, (character) => `\\${character.codePointAt(0)?.toString(16)} `)}"`

const MARGIN_STYLE = 'font: 8pt "Segoe UI", Tahoma, Arial, sans-serif; color: #6b7280;'

/**
 * Adds a `<base>` element if the document refers to paths of the server, because it may be opened from
 * another address.
 */
export function withBase(documentText: string, origin: string | undefined): string {
  const refersToRoot = /\s(?:src|href)\s*=\s*(["'])\/(?!\/)/i.test(documentText)
  if (!refersToRoot || !origin || origin === 'null' || /<base[\s>]/i.test(documentText)) return documentText
  return documentText.replace(/<head(?:\s[^>]*)?>/i, (head) => `${head}<base href="${origin}/">`)
}

export interface PrintedCompany {
  name?: string | null
  vat_number?: string | null
  tax_number?: string | null
  commercial_reg?: string | null
  cr_number?: string | null
  phone?: string | null
  email?: string | null
  address?: string | null
}

/** The issuing company: its name, numbers and contact details, as far as known. */
export function companyBlock(company: PrintedCompany | null): Html {
  const { phone, email, address } = company ?? {}
  const taxNumber = company?.vat_number || company?.tax_number
  const register = company?.commercial_reg || company?.cr_number
  const contact = html`${phone && html`هاتف: <bdi>${phone}</bdi>`} ${phone && email && '| '}${email && html`بريد: <bdi>${email}</bdi>`}`
  return html`<div class="print-company">
    <div class="print-company-name">${company?.name || 'VUVIDAZUR AZE'}</div>
    ${taxNumber && html`<div>الرقم الضريبي (VAT): <b><bdi>${taxNumber}</bdi></b></div>`}
    ${register && html`<div>السجل التجاري (C.R): <b><bdi>${register}</bdi></b></div>`}
    ${(phone || email) && html`<div>${contact}</div>`}
    ${address && html`<div>العنوان: ${address}</div>`}
  </div>`
}

/**
 * The heading of a printed document. An English name in parentheses stays on one line, because each half
 * would show its parenthesis on the wrong side.
 */
export const printedHeading = (title: string): Html =>
  html`<h1>${title
    .split(/(\([A-Za-z][^()]*\))/)
    .map((part, i) => (i % 2 ? html`<bdi class="nowrap">${part}</bdi>` : bidi(part)))}</h1>`

/** The current date and time, in words. */
export const printedAt = (locale: 'ar-SA' | 'ar-EG' = 'ar-SA'): string =>
  new Date().toLocaleString(locale, {
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  })

/** A frame with labelled values, such as those of a customer or a payment. Empty values are left out. */
export function factCard(
  title: string,
  facts: Record<string, Html | string | number | null | undefined>,
): Html {
  const known = Object.entries(facts).filter(
    ([, value]) => value !== null && value !== undefined && value !== '',
  )
  return html`<section class="print-facts">
    <h2>${title}</h2>
    <dl>${known.map(([label, value]) => html`<dt>${label}</dt><dd><bdi>${value}</bdi></dd>`)}</dl>
  </section>`
}

/**
 * Whether a text is short and without blanks, such as a date, a code or an amount. These must not break at a
 * hyphen or minus sign.
 */
export const isUnbreakable = (text: string): boolean => /^[^ ]{1,24}$/.test(text)

/** The key figures of a document, side by side above its table. */
export function summaryCards(cards: readonly { label: Html | string; value: unknown }[]): Html {
  const card = ({ label, value }: (typeof cards)[number]) =>
    html`<div><b${isUnbreakable(String(value)) && html` class="whole"`}><bdi>${String(value)}</bdi></b>${label}</div>`
  return html`${cards.length > 0 && html`<div class="print-cards">${cards.map(card)}</div>`}`
}

/** Space for signatures, above the titles of those who sign. */
export function signatureRow(signers: readonly string[]): Html {
  return html`<div class="print-signatures">${signers.map((signer) => html`<div>${signer}</div>`)}</div>`
}

const PRINT_CSS = `
@page {
  margin: 12mm 10mm 14mm 10mm;
  @bottom-right { content: "نظام VUVIDAZUR AZE — تقرير رسمي معتمد"; ${MARGIN_STYLE} }
  @bottom-left { content: "صفحة " counter(page) " من " counter(pages); ${MARGIN_STYLE} }
}
* { box-sizing: border-box; }
body {
  margin: 0;
  padding-inline: 1px;
  background: #fff;
  color: #111827;
  font: 10.5px/1.45 "Segoe UI", Tahoma, Arial, sans-serif;
  /* Keeps the widths of letters exact at every size. */
  text-rendering: geometricPrecision;
  print-color-adjust: exact;
  -webkit-print-color-adjust: exact;
}
@media print { .no-print, button { display: none !important; } }

.text-success { color: #065f46; }
.text-danger { color: #991b1b; }
.text-warning { color: #92400e; }
.text-info { color: #1d4a94; }
.text-soft { color: #48556a; }
.print-state { display: inline-block; margin-top: 4px; padding: 2px 10px; border: 1px solid; border-radius: 10px; }

.whole, .nowrap { white-space: nowrap; }

.print-header {
  display: flex;
  justify-content: space-between;
  margin-bottom: 12px;
  padding-bottom: 10px;
  border-bottom: 2px solid #111827;
  break-inside: avoid;
}
.print-header > * { max-width: 48%; }
.print-header > :last-child:not(:first-child) { text-align: left; }
.print-header h1 { margin: 0 0 4px; font-size: 16px; font-weight: 800; }
.print-company-name { font-size: 17px; font-weight: 800; }

table { width: 100%; border-collapse: collapse; }
thead { display: table-header-group; }
tfoot { display: table-footer-group; }
tr { break-inside: avoid; }
.print-table { font-size: 10px; }
.print-table th, .print-table td {
  padding: 5px 6px;
  border-inline: 1px solid #e5e7eb;
  text-align: right;
  overflow-wrap: break-word;
}
.print-table thead th { border-bottom: 2px solid #111827; background: #f3f4f6; font-weight: 700; }
.print-table tbody tr:nth-child(even) { background: #f9fafb; }
.print-table tbody td { border-bottom: 1px solid #e5e7eb; }
.print-table :is(tfoot, .print-totals) td { background: #f3f4f6; font-weight: 800; }
.print-table :is(tfoot, .print-totals) tr:first-child td { border-top: 2px solid #111827; }
.print-table :is(tfoot, .print-totals) tr:last-child td { border-bottom: 2px solid #111827; }
/* The totals repeat on each sheet, where they would read like those of the sheet alone. */
.print-table:not(.on-one-sheet) tfoot td:first-child::after {
  content: "لكل الصفحات";
  display: block;
  font-size: 8px;
  font-weight: 400;
}
.print-table .print-ordinal { width: 1%; text-align: center; white-space: nowrap; }
.print-table tbody .print-ordinal { color: #6b7280; font-family: Consolas, monospace; }
.print-table .print-empty { padding: 18px; color: #6b7280; text-align: center; }
/* Each cell takes its direction from its text: amounts left to right, Arabic units right to left. */
.print-table :is(.num, .code) { unicode-bidi: plaintext; text-align: right; white-space: nowrap; }
.print-table .num { font-variant-numeric: tabular-nums; }

.print-row { display: flex; gap: 10px; margin-bottom: 12px; }
.print-facts { flex: 1; padding: 8px 10px; border: 1px solid #d1d5db; border-radius: 6px; break-inside: avoid; }
.print-facts h2 { margin: 0 0 4px; font-size: 11px; font-weight: 800; }
.print-facts dl { display: grid; grid-template-columns: max-content 1fr; gap: 2px 10px; margin: 0; }
.print-facts dt { color: #6b7280; }
.print-facts dd { margin: 0; font-weight: 600; overflow-wrap: anywhere; }

.print-cards { display: flex; flex-wrap: wrap; gap: 8px; margin-bottom: 12px; break-inside: avoid; }
.print-cards > div {
  flex: 1;
  min-width: 80px;
  padding: 6px 8px;
  border: 1px solid #e5e7eb;
  border-radius: 6px;
  background: #f9fafb;
  color: #6b7280;
  font-size: 9px;
  text-align: center;
}
.print-cards b { display: block; color: #111827; font-size: 13px; font-weight: 800; }

.print-footer {
  display: flex;
  justify-content: space-between;
  margin-top: 14px;
  padding-top: 6px;
  border-top: 1px solid #e5e7eb;
  color: #6b7280;
  font-size: 9px;
  break-inside: avoid;
}

.print-signatures { display: flex; gap: 24px; margin-top: 28px; break-inside: avoid; }
/* The end of a document is never alone on a page. */
:is(.print-footer, .print-signatures) { break-before: avoid; }
.print-signatures > div { flex: 1; margin-top: 36px; padding-top: 6px; border-top: 1px solid #6b7280; text-align: center; }
`
