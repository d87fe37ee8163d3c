/** The printed invoices, credit notes and debit notes. */
import { sum } from '../../../../core/aggregates.ts'
import { discountShare } from '../../../../core/invoice.ts'
import { groupDigits, numberOrZero, PERCENT_DECIMALS, round } from '../../../../core/numbers.ts'
import { safeFileName } from '../../../../core/text.ts'
import { unitOfLine } from '../../../../core/units.ts'
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import type { ReturnAnswer } from '../../../../src/trading/returns/reading.ts'
import {
  getCurrency,
  getDecimalPlaces,
  getDefaultTaxRate,
  openReportPreview,
  priceDecimals,
} from '../../../engines/index.ts'
import { roundDec, type Tone, toneLook } from '../../../frame/index.ts'
import {
  a4Document,
  bidiWithCodes,
  companyBlock,
  factCard,
  type Html,
  html,
  signatureRow,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { ensurePermission, session } from '../../../shell/session.ts'
import { type InvoiceState, invoiceState, openAmountTolerance } from '../lists/state.ts'
import { SIDES, type Side } from '../sides.ts'
import {
  type Amounts,
  codeOf,
  figuresOf,
  type Line,
  loadInvoice,
  nameOf,
  type Payment,
  unitPriceOf,
} from './invoice.ts'

export type PaperKind = 'SALES' | 'PURCHASE' | 'SALES_RETURN' | 'PURCHASE_RETURN'

interface Heading {
  side: Side
  title: string
  subtitle: string
}

const HEADINGS: Record<PaperKind, Heading> = {
  SALES: { side: 'sales', title: 'فاتورة مبيعات ضريبية', subtitle: 'TAX SALES INVOICE' },
  PURCHASE: { side: 'purchases', title: 'فاتورة مشتريات وتوريد', subtitle: 'PURCHASE & SUPPLY INVOICE' },
  SALES_RETURN: {
    side: 'sales',
    title: 'إشعار دائن - مردود مبيعات',
    subtitle: 'CREDIT NOTE - SALES RETURN',
  },
  PURCHASE_RETURN: {
    side: 'purchases',
    title: 'إشعار مدين - مردود مشتريات',
    subtitle: 'DEBIT NOTE - PURCHASE RETURN',
  },
}

const STATES: Record<InvoiceState, [text: string, tone: Tone]> = {
  VOID: ['ملغاة (CANCELLED)', 'danger'],
  PAID: ['مسددة بالكامل (PAID)', 'success'],
  RETURNED: ['مردودة بالكامل (RETURNED)', 'info'],
  PARTIAL: ['مسددة جزئياً (PARTIALLY PAID)', 'info'],
  DUE: ['مرحلة مستحقة (POSTED)', 'info'],
  DRAFT: ['مسودة (DRAFT)', 'warning'],
}

const ON_ACCOUNT: [text: string, tone: Tone] = ['مسواة على الحساب (ON ACCOUNT)', 'info']

const PARTY_TITLES: Record<Side, string> = {
  sales: 'بيانات العميل (Customer)',
  purchases: 'بيانات المورد (Supplier)',
}

/** The labels of the party's advance payments. */
const CREDITS: Record<Side, string> = {
  sales: 'رصيد دائن للعميل:',
  purchases: 'رصيد لنا لدى المورد:',
}

const TERMS =
  'البضاعة المباعة تخضع لشروط الضمان المعتمدة. تعتبر الفاتورة لاغية في حال الكشط أو التعديل اليدوي بدون اعتماد رسمي.'

/** An invoice or a return. Missing fields are printed as a dash or left out. */
interface Printed
  extends Partial<
    Omit<InvoiceAnswer, 'lines' | 'journal_entry'> &
      Pick<ReturnAnswer, 'original_invoice_number' | 'original_invoice_date'>
  > {
  lines?: readonly Line[]
  journal_entry?: { entry_number: string } | null
}

type Complete = Printed & Amounts & { status: string }

const NOTHING = { subtotal: 0, discount_amount: 0, tax_amount: 0, total_amount: 0, paid_amount: 0 }

const plain = (value: unknown): string => groupDigits(value, getDecimalPlaces())
const currency = (): string => session.currentCompany?.currency || getCurrency()
const price = (value: number): string => groupDigits(value, priceDecimals(value))
const money = (value: unknown): string => `${plain(value)} ${currency()}`

export function buildPrintableInvoiceHtml(printed: Printed, kind: PaperKind = 'SALES'): string {
  const { side, title, subtitle } = HEADINGS[kind] ?? HEADINGS.PURCHASE
  const lines = Array.isArray(printed.lines) ? printed.lines : []
  const complete: Complete = { ...NOTHING, status: 'DRAFT', ...printed, lines }
  const invoice = { ...complete, ...paidWithDraft(complete) }
  const vouchers = Array.isArray(printed.payments) ? printed.payments : []
  // Voided vouchers are not listed as payments.
  const paid = vouchers.filter(({ status }) => status === 'POSTED')
  const [state, tone] = stateOf(invoice, kind)
  return a4Document({
    title: `${title} - ${invoice.invoice_number ?? ''}`,
    recipient: invoice[`${SIDES[side].party}_name`] ?? '',
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div><h1>${title}</h1><div>${subtitle}</div><b class="print-state ${toneLook(tone)}">${state}</b></div>
      </header>
      <div class="print-row">${partyCard(side, invoice)}${documentCard(invoice)}</div>
      ${linesTable(side, invoice)}
      <div class="print-row paper-sums">
        <section class="print-facts"><h2>ملاحظات وشروط الفاتورة:</h2><p>${invoice.notes || TERMS}</p></section>
        ${totals(side, invoice)}
      </div>
      ${paid.length > 0 && paymentsTable(paid)}
      ${signatureRow(['المستلم / Receiver', 'المحاسب المسؤول / Accountant', 'الاعتماد / Financial Manager'])}
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — إصدار سطح المكتب المعتمد لسطح المكتب</span>
        <span>مستند رسمي صادر بتاريخ: <bdi>${new Date().toLocaleDateString('ar-EG')}</bdi></span>
      </footer>`,
  })
}

/** The payment taken with a draft is posted together with the draft, so the stored amounts don't contain it yet. */
function paidWithDraft({ status, total_amount, kept_payment }: Complete): Partial<Amounts> | undefined {
  if (status !== 'DRAFT' || !kept_payment) return undefined
  const { amount } = kept_payment
  return { paid_amount: amount, remaining_amount: roundDec(total_amount - amount) }
}

/** A credit or debit note settled on account has a label of its own. By its amounts, it would count as returned. */
function stateOf(invoice: Complete, kind: PaperKind): [text: string, tone: Tone] {
  const state = invoiceState(invoice, openAmountTolerance())
  const isNote = kind === 'SALES_RETURN' || kind === 'PURCHASE_RETURN'
  return isNote && state === 'RETURNED' ? ON_ACCOUNT : STATES[state]
}

const orDash = (value: unknown): string => String(value ?? '') || '-'

function partyCard(side: Side, invoice: Complete): Html {
  const { party, unknownParty } = SIDES[side]
  return factCard(PARTY_TITLES[side], {
    'الاسم:': invoice[`${party}_name`] || unknownParty,
    'الكود:': orDash(invoice[`${party}_code`]),
    'الرقم الضريبي:': orDash(invoice[`${party}_tax`]),
    'الهاتف:': orDash(invoice[`${party}_phone`]),
    'العنوان:': orDash(invoice[`${party}_address`]),
  })
}

function documentCard(invoice: Complete): Html {
  const entry = invoice.journal_entry_number || invoice.journal_entry?.entry_number
  return factCard('تفاصيل المستند (Document Info)', {
    'رقم الفاتورة:': orDash(invoice.invoice_number),
    'تاريخ الفاتورة:': orDash(invoice.invoice_date),
    'تاريخ الاستحقاق:': orDash(invoice.due_date),
    // Only returns have these two: a credit note must name the invoice that it corrects.
    'الفاتورة الأصلية:': invoice.original_invoice_number,
    'تاريخ الفاتورة الأصلية:': invoice.original_invoice_date,
    'قيد اليومية:': entry || 'قيد تلقائي / غير مرحل',
    'المحرر:': invoice.created_by || 'User',
  })
}

function linesTable(side: Side, { lines }: Complete): Html {
  const rows = lines.map(
    (line, i) => html`<tr>
      <td class="print-ordinal">${i + 1}</td><td><bdi>${bidiWithCodes(codeOf(line))}</bdi></td><td><b>${nameOf(line)}</b></td>
      <td>${unitOfLine(line)}</td><td class="num">${line.quantity}</td><td class="num">${price(unitPriceOf(side, line))}</td>
      <td class="num">${numberOrZero(line.discount_amount) > 0 ? plain(line.discount_amount) : '-'}</td>
      <td class="num">${round(line.tax_rate ?? getDefaultTaxRate(), PERCENT_DECIMALS)}%</td><td class="num">${plain(line.total_amount)}</td>
    </tr>`,
  )
  return html`<table class="print-table">
    <thead><tr>
      <th class="print-ordinal">#</th><th>كود الصنف</th><th>اسم الصنف والبيان</th><th>الوحدة</th><th>الكمية</th>
      <th>السعر (${currency()})</th><th>الخصم</th><th>الضريبة</th><th>الإجمالي (${currency()})</th>
    </tr></thead>
    <tbody>${rows.length > 0 ? rows : html`<tr><td class="print-empty" colspan="9">لا توجد بنود مسجلة بالفاتورة</td></tr>`}</tbody>
  </table>`
}

function totals(side: Side, invoice: Complete): Html {
  const { gross, discount, tax, landed, total, paid, returned, remaining } = figuresOf(side, invoice)
  const { lines, subtotal, tax_inclusive: containsTax } = invoice
  const decimals = getDecimalPlaces()
  const lineTaxes = sum(lines, 'tax_amount', decimals)
  // Discounts on prices that contain tax reduce the tax as well. Other discounts are deducted before tax.
  const share = containsTax
    ? discountShare({ subtotal: subtotal - tax, discount, lineDiscounts: 0, lineTaxes }, decimals)
    : { base: 0, tax: 0 }
  const rows: [label: string, value: string, look?: string][] = [['المجموع قبل الخصم:', money(gross)]]
  if (discount > 0) rows.push(['إجمالي الخصم المسموح به:', `-${money(discount)}`])
  if (discount > 0 && share.tax > 0) {
    rows.push(['↳ أثر الخصم (صافي المبيعات):', `-${money(share.base)}`, 'paper-small'])
    rows.push(['↳ أثر الخصم (ضريبة VAT):', `-${money(share.tax)}`, 'paper-small'])
  }
  if (!containsTax) rows.push(['ضريبة القيمة المضافة:', money(tax)])
  if (landed > 0) rows.push(['مصاريف شحن وجمارك:', `+${money(landed)}`])
  rows.push(['الإجمالي النهائي:', money(total), 'paper-total'])
  if (containsTax) rows.push(['منها ضريبة القيمة المضافة:', money(tax)])
  rows.push(['المسدد:', money(paid), 'text-success'])
  if (returned > 0) rows.push(['المردود على الحساب:', money(returned)])
  rows.push(['المتبقي المستحق:', money(remaining), 'text-danger'])
  const credit = numberOrZero(invoice.party_credit)
  if (credit > 0 && remaining > 0) {
    rows.push([CREDITS[side], money(credit)])
    rows.push(['المتبقي بعد خصمه:', money(Math.max(0, roundDec(remaining - credit))), 'text-danger'])
  }
  return html`<table class="paper-totals">${rows.map(
    ([label, value, look]) =>
      html`<tr class="${look}"><th>${label}</th><td class="num"><bdi>${value}</bdi></td></tr>`,
  )}</table>`
}

function paymentsTable(payments: readonly Payment[]): Html {
  return html`<section class="paper-payments">
    <h2>سجل الدفعات وسندات السداد المرتبطة (${payments.length})</h2>
    <table class="print-table">
      <thead><tr>
        <th>رقم السند</th><th>التاريخ</th><th>طريقة الدفع</th><th>حساب الإيداع / الخزينة</th><th>المرجع</th><th>المبلغ المسدد</th>
      </tr></thead>
      <tbody>${payments.map(
        (payment) => html`<tr>
          <td><bdi>${payment.voucher_number || payment.id}</bdi></td><td><bdi>${orDash(payment.date)}</bdi></td>
          <td>${payment.payment_method || 'CASH'}</td><td>${orDash(payment.account_name || payment.account_code)}</td>
          <td>${orDash(payment.reference)}</td><td class="num">${money(payment.allocated_amount ?? payment.amount)}</td>
        </tr>`,
      )}</tbody>
    </table>
  </section>`
}

async function openInvoicePrintPreview(id: string, kind: 'SALES' | 'PURCHASE' = 'SALES') {
  if (!ensurePermission(kind === 'SALES' ? 'sales.invoice.print' : 'purchasing.invoice.print'))
    return undefined
  const invoice = await loadInvoice(HEADINGS[kind].side, id)
  if (!invoice) return undefined
  const name = `${kind}_${safeFileName(invoice.invoice_number || 'invoice')}.pdf`
  return openReportPreview(buildPrintableInvoiceHtml(invoice, kind), name, HEADINGS[kind].title)
}

const CSS = `
@page {
  margin: 12mm 10mm 15mm;
  @bottom-right { content: "VUVIDAZUR AZE — نظام إدارة الموارد المتكامل"; }
}
.paper-sums { margin-top: 12px; break-before: avoid; break-inside: avoid; }
.paper-totals { flex: 1; }
.paper-totals th { text-align: right; font-weight: 600; padding: 3px 6px; }
.paper-totals td { text-align: left; padding: 3px 6px; font-weight: 700; }
.paper-totals .paper-small { font-size: 9px; color: #6b7280; }
.paper-totals .paper-total { border-block: 2px solid #111827; font-size: 13px; }
.paper-payments { break-inside: avoid; }
.paper-payments h2 { font-size: 11px; }
`

export const members = addMembers({ buildPrintableInvoiceHtml, openInvoicePrintPreview })
