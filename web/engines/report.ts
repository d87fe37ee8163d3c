import { groupDigits } from '../../core/numbers.ts'
import { bidi, bidiWithCodes } from '../kit/bidi.ts'
import { type Html, html } from '../kit/html.ts'
import { a4Document, companyBlock, isUnbreakable, printedHeading, summaryCards } from '../kit/print.ts'
import { type ColumnDescriptor, columnTotal, hasTotals, shownValue } from './columns.ts'
import { signedInCompany, userName } from './company.ts'
import { getDecimalPlaces } from './currency.ts'
import { formatDateTime } from './time.ts'

export interface SummaryCard {
  label: string
  value: unknown
}

/** A list to print. */
export interface ListReport<Row extends object> {
  title: string
  subtitle?: string
  columns: readonly ColumnDescriptor<Row>[]
  /** In print order. */
  data?: readonly Row[] | null
  summaryCards?: readonly SummaryCard[]
  orientation?: 'portrait' | 'landscape'
}

/** The printed report of a list: company, key figures, numbered rows and totals. */
export function listDocument<Row extends object>(report: ListReport<Row>): string {
  const { title, columns, summaryCards: cards = [], orientation } = report
  const rows = report.data ?? []
  return a4Document({
    title,
    landscape: orientation === 'landscape',
    body: html`
      ${reportHeader(report)}
      ${summaryCards(cards)}
      <table class="print-table">
        <thead><tr><th class="print-ordinal">#</th>${columns.map(heading)}</tr></thead>
        <tbody>${rows.length > 0 ? rows.map((row, i) => bodyRow(columns, row, i)) : emptyRow(columns)}</tbody>
        ${hasTotals(columns, rows) && html`<tfoot>${totalsRow(columns, rows)}</tfoot>`}
      </table>
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — إدارة الحسابات والمخازن لسطح المكتب</span>
        <span>مستخرج رسمي من قاعدة بيانات المنشأة</span>
      </footer>`,
  })
}

function reportHeader({ title, subtitle }: { title: string; subtitle?: string }): Html {
  return html`<header class="print-header">
    ${companyBlock(signedInCompany())}
    <div>
      ${printedHeading(title)}
      ${subtitle && html`<div>${bidi(subtitle)}</div>`}
      <div>تاريخ الطباعة: ${formatDateTime(new Date(), { monthFormat: 'long' })}</div>
      <div>المستخدم: ${userName()}</div>
    </div>
  </header>`
}

/** `<bdi>` keeps amounts and codes readable next to Arabic text. */
function cell(value: unknown, align?: string): Html {
  const text = String(value ?? '-')
  return html`<td${isUnbreakable(text) && html` class="whole"`}${align && html` style="text-align: ${align}"`}><bdi>${bidiWithCodes(text)}</bdi></td>`
}

const heading = ({ label, align }: { label: string; align?: string }): Html =>
  html`<th${align && html` style="text-align: ${align}"`}>${label}</th>`

function bodyRow<Row extends object>(columns: readonly ColumnDescriptor<Row>[], row: Row, i: number): Html {
  return html`<tr><td class="print-ordinal">${i + 1}</td>${columns.map((column) => cell(shownValue(column, row), column.align))}</tr>`
}

function emptyRow(columns: readonly unknown[]): Html {
  return html`<tr><td class="print-empty" colspan="${columns.length + 1}">لا توجد بيانات مسجلة في هذا التقرير</td></tr>`
}

function totalsRow<Row extends object>(
  columns: readonly ColumnDescriptor<Row>[],
  rows: readonly Row[],
): Html {
  const total = (column: ColumnDescriptor<Row>) => {
    if (!column.total) return html`<td></td>`
    const sum = columnTotal(column, rows)
    return cell(column.formatTotal?.(sum) ?? groupDigits(sum, getDecimalPlaces()), column.align)
  }
  return html`<tr><td class="print-ordinal">الإجمالي</td>${columns.map(total)}</tr>`
}
