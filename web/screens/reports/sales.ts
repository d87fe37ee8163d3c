/** Sales by customer or invoice, compared with the ledger. */
import type { SalesCustomer, SalesInvoice, SalesReport } from '../../../src/reports/types.ts'
import { getDefaultTaxRate, moneyText } from '../../engines/index.ts'
import { badge, figureCard, numberText, type Tone, textWithNote } from '../../frame/index.ts'
import { act, callMember, type Html, html, render, renderTable } from '../../kit/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { currentNameText } from '../trade/currentName.ts'
import { remainingOf } from '../trade/lists/state.ts'
import { reportsState } from './filters.ts'
import { drawReport } from './loading.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    _currentSalesCustomersReport?: SalesReport | null
  }
}

export async function renderSalesCustomersTab(view: HTMLElement): Promise<void> {
  const isShown = await drawReport<SalesReport>(view, {
    tab: 'sales',
    path: 'sales-customers',
    loading: 'جاري استخراج تقرير المبيعات ومطابقة دفاتر العملاء...',
    failure: 'خطأ في إعداد تقرير المبيعات والعملاء:',
    keep: (data) => {
      erpModules._currentSalesCustomersReport = data
    },
    draw,
  })
  if (isShown) drawRows()
}

function draw({ company, reconciliation, summary, customers, invoices }: SalesReport): Html {
  const {
    isReconciled,
    customerControl: control,
    revenueReconciliation: revenue,
    taxReconciliation: tax,
  } = reconciliation
  const isInvoices = reportsState().salesViewMode === 'invoices'
  const compared = (label: string, ledger: number, note: string, books: number, difference: number) =>
    figureCard(
      label,
      `${moneyText(ledger, company.currency)}`,
      `${note} ${moneyText(books)} (الفارق: ${moneyText(difference)})`,
    )
  // A company without a usual rate can still have taxed some goods.
  const rate = getDefaultTaxRate()
  const mode = (key: 'customers' | 'invoices', text: string) =>
    html`<button type="button" class="btn" aria-pressed="${String((key === 'invoices') === isInvoices)}" ${act('click', switchSalesViewMode, key)}>${text}</button>`
  return html`<section class="card report-box note-${isReconciled ? 'success' : 'warning'}">
      <h3 class="card-title">${isReconciled ? 'مطابقة دفاتر المبيعات والعملاء مع دفتر الأستاذ العام (Reconciled)' : 'ملخص تدقيق ومطابقة أرصدة المبيعات والعملاء'}</h3>
      <div class="figures figures-row invoice-figures">
        ${compared('حساب مراقبة العملاء (دفتر الأستاذ 122xxx):', control.glControlBalance, 'إجمالي كشوف حسابات العملاء:', control.subsidiaryTotal, control.difference)}
        ${compared('حركة إيرادات المبيعات (دفتر الأستاذ 411xxx):', revenue.comparedLedger, 'إجمالي الفواتير المرحلة:', revenue.comparedDocuments, revenue.difference)}
        ${compared('ضريبة القيمة المضافة للمخرجات (حساب 233002):', tax.comparedLedger, 'ضريبة الفواتير المرحلة:', tax.comparedDocuments, tax.difference)}
      </div></section>
    <div class="figures figures-row invoice-figures">
      ${figureCard('عدد الفواتير الكلي', numberText(summary.totalInvoices), `مرحلة: ${summary.postedInvoices} | مسودة: ${summary.draftInvoices}`)}
      ${figureCard('صافي المبيعات', moneyText(summary.netSales), `الخصومات الممنوحة: ${moneyText(summary.discounts)}`)}
      ${figureCard('إجمالي الفواتير شامل الضريبة', moneyText(summary.totalInvoiced), `الضريبة${rate ? ` (${rate}%)` : ''}: ${moneyText(summary.taxes)}`)}
      ${figureCard('التحصيلات والمستحقات', `محصل: ${moneyText(summary.totalPaid)}`, `متبقي: ${moneyText(summary.totalOutstanding)}`)}
    </div>
    <section class="card list"><div class="toolbar"><div class="choice" role="group" aria-label="طريقة العرض">${mode('customers', 'ملخص مبيعات العملاء')}${mode('invoices', 'سجل الفواتير الصادرة')}</div>
      <span class="toolbar-gap"></span><span>${isInvoices ? 'إجمالي عدد الفواتير:' : 'إجمالي عدد العملاء المتعاملين:'} <b>${String((isInvoices ? invoices : customers).length)}</b></span></div>
      <div class="table-wrap" id="sales-report-rows"></div></section>`
}

function switchSalesViewMode(mode: 'customers' | 'invoices'): unknown {
  reportsState().salesViewMode = mode
  return callMember('switchReportTab', 'sales')
}

function drawRows(): void {
  const place = document.getElementById('sales-report-rows')
  const report = erpModules._currentSalesCustomersReport
  if (!place || !report) return
  if (reportsState().salesViewMode === 'invoices')
    drawTable(place, report.invoices, INVOICE_HEADS, invoiceRow, 'لا توجد فواتير صادرة بالفترة المحددة.')
  else
    drawTable(place, report.customers, CUSTOMER_HEADS, customerRow, 'لا توجد مبيعات للعملاء بالفترة المحددة.')
}

function drawTable<Row>(
  place: Element,
  rows: readonly Row[],
  heads: readonly string[],
  drawRow: (row: Row) => Html,
  nothing: string,
) {
  if (rows.length === 0) return render(place, html`<p class="card-body text-soft">${nothing}</p>`)
  renderTable(place, {
    rows,
    drawRow,
    drawTable: (first) =>
      html`<table class="table"><thead><tr>${heads.map((label) => html`<th>${label}</th>`)}</tr></thead><tbody>${first.map(drawRow)}</tbody></table>`,
  })
}

const CUSTOMER_HEADS = [
  'كود العميل',
  'اسم العميل',
  'الهاتف',
  'عدد الفواتير',
  'صافي المبيعات',
  'الضريبة',
  'إجمالي الفواتير',
  'المبالغ المسددة',
  'المتبقي بالفواتير',
  'رصيد كشف الحساب',
]

const NATURES: Record<SalesCustomer['balance_nature'], Tone> = {
  DEBIT: 'success',
  CREDIT: 'danger',
  ZERO: 'quiet',
}

const withCurrentName = (name: string | null, current: string | null): Html =>
  textWithNote(name, current && currentNameText(current))

const customerRow = (row: SalesCustomer): Html => html`<tr>
  <td class="code">${row.code}</td><td>${withCurrentName(row.name, row.current_name)}</td><td class="code">${row.phone}</td><td>${String(row.invoices_count)}</td>
  <td class="num">${moneyText(row.net_sales)}</td><td class="num">${moneyText(row.taxes)}</td><td class="num strong">${moneyText(row.total_amount)}</td>
  <td class="num text-success">${moneyText(row.paid_amount)}</td><td class="num text-danger">${moneyText(row.remaining_amount)}</td>
  <td class="nowrap">${badge(row.balance_nature_ar, NATURES[row.balance_nature])} <b>${moneyText(Math.abs(row.current_ledger_balance))}</b></td></tr>`

const INVOICE_HEADS = [
  'رقم الفاتورة',
  'تاريخ الفاتورة',
  'العميل',
  'المستودع',
  'الحالة',
  'الصافي',
  'الضريبة',
  'الإجمالي',
  'المسدد',
  'المتبقي',
]

const STATES: Record<string, Tone> = { PAID: 'success', DRAFT: 'warning', CANCELLED: 'danger' }

const invoiceRow = (row: SalesInvoice): Html => html`<tr>
  <td class="code">${row.invoice_number}</td><td class="code">${row.invoice_date}</td><td>${withCurrentName(row.customer_name, row.current_customer_name)}</td><td>${row.warehouse_name}</td>
  <td>${badge(row.status, STATES[row.status] ?? 'info')}</td><td class="num">${moneyText(row.subtotal)}</td><td class="num">${moneyText(row.tax_amount)}</td>
  <td class="num strong">${moneyText(row.total_amount)}</td><td class="num text-success">${moneyText(row.paid_amount)}</td><td class="num text-danger">${moneyText(remainingOf(row))}</td></tr>`
