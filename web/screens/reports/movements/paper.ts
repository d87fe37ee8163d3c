/** Prints the last loaded movement report, with lines for signatures. */
import { isolateLeftToRight } from '../../../../core/text.ts'
import { getLocalToday, moneyText, openReportPreview } from '../../../engines/index.ts'
import { numberText, signedText } from '../../../frame/index.ts'
import {
  a4Document,
  bidi,
  bidiWithCodes,
  companyBlock,
  type Html,
  html,
  printedAt,
  printedHeading,
  showToast,
  signatureRow,
  summaryCards,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import { hasDaysToPrint, outsideYearSuffix } from '../../fiscal/outsideYear.ts'
import { type Movement, type MovementReport, movementCells, TITLE } from './report.ts'

async function printWarehouseMovementReport(): Promise<void> {
  const report = await erpModules._currentWarehouseMovementReport?.()
  if (!report) return showToast('بيانات تقرير حركة المستودعات غير متوفرة للطباعة.', 'warning')
  if (!hasDaysToPrint(report.year, report.filters)) return
  await openReportPreview(movementPaper(report), `تقرير_حركة_المستودعات_${getLocalToday()}.pdf`, TITLE, true)
}

function movementPaper(report: MovementReport): string {
  const { movements, reconciliation } = report
  return a4Document({
    title: TITLE,
    landscape: true,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div>${printedHeading(TITLE)}
          <div>${bidiWithCodes(placeOf(report))} | ${bidiWithCodes(productOf(report))} | ${periodOf(report)}${bidi(outsideYearSuffix(report.year, report.filters))}</div>
          <div>تاريخ الاستخراج: ${printedAt()} | المستخدم: ${session.currentUser?.name || 'مدير النظام'}</div></div>
      </header>
      ${verdict(report)}
      ${summaryCards(cards(report))}
      <table class="print-table">
        <thead><tr><th class="print-ordinal">#</th><th>التاريخ / الوقت</th><th>رقم الحركة</th><th>الصنف والبيان</th><th>المستودع</th
          ><th>نوع الحركة</th><th>المستند المرجعي</th><th>الطرف المقابل</th><th>الكمية</th><th>التكلفة</th><th>القيمة</th
          ><th>رصيد الكمية</th><th>رصيد القيمة</th></tr></thead>
        <tbody>${movements.map(movementRow)}${
          movements.length === 0 &&
          html`<tr><td colspan="13" class="print-empty">لا توجد حركات مسجلة للفترة والمستودع المحدد.</td></tr>`
        }</tbody>
      </table>
      ${signatureRow(['أمين المستودع', 'المحاسب المالي', 'المدير المالي', 'الاعتماد الإداري'])}
      <footer class="print-footer"><span>نظام VUVIDAZUR AZE — إدارة الحسابات والمخازن لسطح المكتب</span
        ><span>مستخرج رسمي من قاعدة بيانات المنشأة${reconciliation.is_reconciled && ' — مطابق للأستاذ العام (123)'}</span></footer>`,
  })
}

const placeOf = ({ warehouse: { id, name, code } }: MovementReport): string =>
  id === 'ALL' ? 'كافة المستودعات والفروع (شامل)' : `${name} (${code})`

const productOf = ({ product }: MovementReport): string =>
  product
    ? `${product.name}${product.sku ? ` (${isolateLeftToRight(product.sku)})` : ''}`
    : 'كافة الأصناف والمنتجات'

function periodOf({ filters: { dateFrom, dateTo } }: MovementReport): Html {
  const from = html`<bdi>${dateFrom}</bdi>`
  const to = html`<bdi>${dateTo}</bdi>`
  if (dateFrom) return html`من تاريخ ${from} ${dateTo ? html`إلى تاريخ ${to}` : 'حتى تاريخه'}`
  return dateTo ? html`حتى تاريخ ${to}` : html`كافة الحركات التاريخية`
}

function verdict({ reconciliation }: MovementReport): Html {
  const { is_reconciled, notes, gl_account_code } = reconciliation
  const figure = (label: string, amount: number) =>
    html`<span>${label}: <b><bdi>${moneyText(amount)}</bdi></b></span>`
  return html`<section class="reconciliation ${!is_reconciled && 'differs'}">
    <div><b>${is_reconciled ? '✓ مطابق محاسبياً:' : '⚠️ فارق تسوية:'}</b> ${notes}</div>
    <div class="amounts">${figure('تقييم المستودعات', reconciliation.warehouse_valuation)}
      ${figure(`رصيد الأستاذ (${gl_account_code})`, reconciliation.gl_account_balance)}
      ${figure('الفارق', reconciliation.discrepancy)}</div>
  </section>`
}

function cards({ summary }: MovementReport) {
  const card = (label: string, value: string, amount: number, note = '') => ({
    label: html`${label} (${note}<bdi class="nowrap">${moneyText(amount)}</bdi>)`,
    value,
  })
  const { transfers_in_quantity, transfers_out_quantity, adjustments_quantity, returns_quantity } = summary
  return [
    card('رصيد أول المدة', numberText(summary.opening_quantity), summary.opening_value),
    card('إجمالي الوارد', signedText('+', numberText(summary.inbound_quantity)), summary.inbound_value),
    card('إجمالي المنصرف', signedText('-', numberText(summary.outbound_quantity)), summary.outbound_value),
    card(
      'التحويلات',
      `${numberText(transfers_in_quantity)} / ${numberText(transfers_out_quantity)}`,
      summary.transfers_in_value - summary.transfers_out_value,
      'صافي: ',
    ),
    card(
      'التسويات والمرتجع',
      numberText(adjustments_quantity + returns_quantity),
      summary.adjustments_value + summary.returns_value,
    ),
    card('رصيد آخر المدة', numberText(summary.closing_quantity), summary.closing_value),
  ]
}

function movementRow(move: Movement, index: number): Html {
  const cells = movementCells(move)
  return html`<tr><td class="print-ordinal">${index + 1}</td><td class="num">${cells.moment}</td><td class="whole"><bdi>${cells.number}</bdi></td>
    <td><b>${cells.product}</b><br>${bidiWithCodes(cells.article)}</td><td>${cells.warehouse}</td><td>${cells.type}</td><td>${bidiWithCodes(cells.reference)}</td>
    <td>${bidiWithCodes(cells.party)}</td><td class="num ${cells.quantity.look}">${cells.quantity.text}</td><td class="num">${cells.cost}</td>
    <td class="num"><b>${cells.value}</b></td><td class="num left"><b>${cells.balanceQuantity}</b></td><td class="num left"><b>${cells.balanceValue}</b></td></tr>`
}

const CSS = `
@page { @bottom-right { content: "نظام VUVIDAZUR AZE — تقرير حركة وأرصدة المستودعات"; } }
.print-header h1 { font-size: 13px; }
.print-table { font-size: 8.5px; }
.print-table :is(th, td) { padding: 4px; }
.print-table .left { background: #f3f4f6; }
.reconciliation {
  display: flex; justify-content: space-between; gap: 16px; margin-bottom: 12px; padding: 8px 10px; border: 1px solid #86efac;
  border-radius: 6px; background: #f0fdf4; break-inside: avoid;
}
.reconciliation.differs { border-color: #fcd34d; background: #fffbeb; }
.reconciliation .amounts { display: flex; gap: 14px; white-space: nowrap; }
`

export const members = addMembers({ printWarehouseMovementReport })
