/** Prints and exports the last loaded statements. */
import { SECTIONS } from '../../../core/statements.ts'
import type {
  BalanceSheet,
  IncomeLine,
  IncomeStatement,
  SalesCustomer,
  SalesReport,
} from '../../../src/reports/types.ts'
import {
  type ColumnDescriptor,
  exportTable,
  getLocalToday,
  moneyText,
  openReportPreview,
} from '../../engines/index.ts'
import { a4Document, type Html, html, showToast, signatureRow } from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { session } from '../../shell/session.ts'
import { namesText } from '../trade/currentName.ts'
import type { ReportTab } from './filters.ts'
import { natureName, sectionName, statementName } from './mappings.ts'
import { companyName, lineOf } from './statements/parts.ts'

interface Workbook {
  filename: string
  sheetName: string
  title: string
  subtitle: string
  hasDrafts?: boolean
  columns: ColumnDescriptor<Row>[]
  data: Row[]
}

type Row = Record<string, unknown>

const DRAFTS = 'تنبيه: يتضمن هذا التقرير قيوداً أو فواتير غير مرحلة (مسودات).'

const column = (key: string, label: string, isMoney = false): ColumnDescriptor<Row> =>
  isMoney ? { key, label, type: 'currency' } : { key, label }

const loadedIncomeStatement = () => erpModules._currentIncomeStatement as IncomeStatement | null | undefined
const loadedBalanceSheet = () => erpModules._currentBalanceSheet as BalanceSheet | null | undefined

const kindOf = ({ is_final, is_subtotal, is_contra }: IncomeLine): string => {
  if (is_final) return 'صافي ختامي'
  if (is_subtotal) return 'إجمالي فرعي'
  return is_contra ? 'خصم / استقطاع' : 'بند نشاط'
}

function incomeWorkbook({ company, filters, summary, sections }: IncomeStatement): Workbook {
  return {
    filename: 'قائمة_الدخل',
    sheetName: 'قائمة الدخل',
    title: `قائمة الدخل والأرباح والخسائر — ${companyName(company)}`,
    subtitle: `الفترة من ${filters.dateFrom} إلى ${filters.dateTo} | صافي ربح الفترة: ${moneyText(summary.netProfit)}`,
    hasDrafts: filters.includeDrafts,
    columns: [
      column('line_item', 'بند القائمة المالية'),
      column('amount', 'المبلغ', true),
      column('type', 'تصنيف البند'),
      column('accounts_count', 'عدد الحسابات المساهمة'),
    ],
    data: sections.map((line) => ({
      line_item: line.label_ar,
      amount: line.amount,
      type: kindOf(line),
      accounts_count: line.accounts?.length ?? 0,
    })),
  }
}

const balanceText = ({ equation }: BalanceSheet): string =>
  equation.isBalanced ? 'متوازنة ✓' : 'غير متوازنة ✗'

function balanceWorkbook(data: BalanceSheet): Workbook {
  const { assets, liabilities, equity, equation, company, filters } = data
  const row = (section: string, item: string, amount: number) => ({ section, item, amount })
  const lines = (section: string, ...group: string[]) =>
    SECTIONS.filter((one) => one.group?.join() === group.join()).map((one) =>
      row(section, one.labels.export, lineOf(data, one.group, one.line)?.amount ?? 0),
    )
  return {
    filename: 'الميزانية_العمومية',
    sheetName: 'الميزانية العمومية',
    title: `الميزانية العمومية والمركز المالي — ${companyName(company)}`,
    subtitle: `كما في ${filters.dateTo} | الحالة: ${balanceText(data)}`,
    hasDrafts: filters.includeDrafts,
    columns: [
      column('section', 'القسم'),
      column('item', 'بند المركز المالي'),
      column('amount', 'المبلغ', true),
    ],
    data: [
      ...lines('أصول متداولة', 'assets', 'current'),
      row('أصول متداولة', 'إجمالي الأصول المتداولة', assets.current.total),
      ...lines('أصول غير متداولة', 'assets', 'nonCurrent'),
      row('أصول غير متداولة', 'إجمالي الأصول غير المتداولة', assets.nonCurrent.total),
      row('مجموع الأصول', 'مجموع الأصول الكلي', assets.totalAssets),
      ...lines('التزامات متداولة', 'liabilities', 'current'),
      row('التزامات متداولة', 'إجمالي الالتزامات المتداولة', liabilities.current.total),
      ...lines('التزامات غير متداولة', 'liabilities', 'nonCurrent'),
      row('إجمالي الالتزامات', 'مجموع الالتزامات', liabilities.totalLiabilities),
      ...lines('حقوق الملكية', 'equity'),
      row('حقوق الملكية', 'أرباح (خسائر) الفترة الجارية', equity.currentPeriodProfit.amount),
      row('حقوق الملكية', 'إجمالي حقوق الملكية', equity.totalEquity),
      row('مجموع الالتزامات والملكية', 'مجموع الالتزامات وحقوق الملكية', equation.totalLiabilitiesAndEquity),
    ],
  }
}

const salesWorkbook = ({ company, filters, summary, customers }: SalesReport): Workbook => ({
  filename: 'تقرير_المبيعات_والعملاء',
  sheetName: 'مبيعات العملاء',
  title: `تقرير المبيعات والعملاء والمطابقة — ${companyName(company)}`,
  subtitle: `الفترة من ${filters.dateFrom} إلى ${filters.dateTo} | إجمالي المبيعات: ${moneyText(summary.totalInvoiced)}`,
  hasDrafts: summary.draftInvoices > 0,
  columns: [
    column('code', 'كود العميل'),
    column('name', 'اسم العميل'),
    column('phone', 'الهاتف'),
    column('invoices_count', 'عدد الفواتير'),
    column('net_sales', 'صافي المبيعات', true),
    column('taxes', 'الضريبة', true),
    column('total_amount', 'إجمالي الفواتير', true),
    column('paid_amount', 'المحصل', true),
    column('current_ledger_balance', 'رصيد كشف الحساب', true),
    column('balance_nature_ar', 'طبيعة الرصيد'),
  ],
  data: customers.map((customer) => ({
    ...customer,
    name: namesText(customer.name, customer.current_name),
  })),
})

function mappingsWorkbook(): Workbook {
  const mappings = erpModules._accountMappings ?? []
  return {
    filename: 'خريطة_تصنيف_الحسابات',
    sheetName: 'تصنيف الحسابات',
    title: 'خريطة تصنيف الحسابات بالقوائم المالية',
    subtitle: `إجمالي الحسابات: ${mappings.length}`,
    columns: [
      column('account_code', 'كود الحساب'),
      column('account_name_ar', 'اسم الحساب'),
      column('account_type', 'النوع العام'),
      column('statement', 'القائمة المالية'),
      column('section', 'القسم بالقائمة'),
      column('line_item', 'اسم البند بالقائمة'),
      column('normal_balance', 'طبيعة الحساب'),
      column('is_contra', 'حساب عكسي'),
    ],
    data: mappings.map((row) => ({
      ...row,
      statement: statementName(row.statement),
      section: sectionName(row.section),
      normal_balance: natureName(row.normal_balance),
      is_contra: row.is_contra ? 'نعم' : 'لا',
    })),
  }
}

const MISSING = {
  pnl: 'بيانات قائمة الدخل غير متوفرة للتصدير.',
  'balance-sheet': 'بيانات الميزانية غير متوفرة للتصدير.',
  sales: 'بيانات تقرير المبيعات غير متوفرة للتصدير.',
}

function workbookOf(tab: ReportTab): Workbook | undefined {
  const statement = loadedIncomeStatement()
  const balance = loadedBalanceSheet()
  const sales = erpModules._currentSalesCustomersReport
  if (tab === 'pnl') return statement ? incomeWorkbook(statement) : undefined
  if (tab === 'balance-sheet') return balance ? balanceWorkbook(balance) : undefined
  if (tab === 'sales') return sales ? salesWorkbook(sales) : undefined
  return mappingsWorkbook()
}

async function exportFinancialReportToExcel(tab: ReportTab): Promise<void> {
  const workbook = workbookOf(tab)
  if (!workbook) return showToast(MISSING[tab as keyof typeof MISSING], 'warning')
  try {
    const { filename, subtitle, hasDrafts, ...table } = workbook
    await exportTable({
      ...table,
      subtitle: hasDrafts ? `${subtitle} | ${DRAFTS}` : subtitle,
      filename: `${filename}_${getLocalToday()}`,
    })
  } catch (error) {
    console.error(error)
    showToast('تعذر إعداد ملف الإكسل. يرجى إعادة المحاولة.', 'error')
  }
}

interface Paper {
  title: string
  info: Html
  content: Html
  hasDrafts?: boolean
}

const incomePaper = ({ filters, company, sections }: IncomeStatement): Paper => ({
  title: 'قائمة الدخل والأرباح والخسائر',
  hasDrafts: filters.includeDrafts,
  info: html`الفترة: من <b>${filters.dateFrom}</b> إلى <b>${filters.dateTo}</b> | العملة: <b>${company.currency}</b>`,
  content: html`<table class="print-table"><thead><tr><th>بند القائمة المالية</th><th>المبلغ (${company.currency})</th></tr></thead>
    <tbody>${sections.map(
      ({ label_ar, amount, is_subtotal, is_final }) =>
        html`<tr class="${(is_subtotal || is_final) && 'sum'}"><td>${label_ar}</td><td class="num">${moneyText(amount)}</td></tr>`,
    )}</tbody></table>`,
})

function balancePaper(data: BalanceSheet): Paper {
  const { assets, liabilities, equity, equation, filters, company } = data
  const side = (
    heading: string,
    lines: [string, number][],
  ) => html`<table class="print-table"><thead><tr><th colspan="2">${heading}</th></tr></thead>
    <tbody>${lines.map(([label, amount], index) => html`<tr class="${index === lines.length - 1 && 'sum'}"><td>${label}</td><td class="num">${moneyText(amount)}</td></tr>`)}</tbody></table>`
  return {
    title: 'الميزانية العمومية والمركز المالي',
    hasDrafts: filters.includeDrafts,
    info: html`كما في تاريخ: <b>${filters.dateTo}</b> | العملة: <b>${company.currency}</b> | الحالة: <b>${balanceText(data)}</b>`,
    content: html`<div class="print-row">
      ${side('الأصول (Assets)', [
        ['إجمالي الأصول المتداولة:', assets.current.total],
        ['إجمالي الأصول غير المتداولة:', assets.nonCurrent.total],
        ['مجموع الأصول:', assets.totalAssets],
      ])}
      ${side('الالتزامات وحقوق الملكية', [
        ['إجمالي الالتزامات المتداولة:', liabilities.current.total],
        ['إجمالي الالتزامات غير المتداولة:', liabilities.nonCurrent.total],
        ['إجمالي حقوق الملكية:', equity.totalEquity],
        ['مجموع الالتزامات والملكية:', equation.totalLiabilitiesAndEquity],
      ])}</div>`,
  }
}

const customerRow = (
  row: SalesCustomer,
): Html => html`<tr><td class="whole"><bdi>${row.code}</bdi></td><td><b>${namesText(row.name, row.current_name)}</b></td><td>${String(row.invoices_count)}</td>
  <td class="num">${moneyText(row.net_sales)}</td><td class="num">${moneyText(row.taxes)}</td><td class="num"><b>${moneyText(row.total_amount)}</b></td>
  <td class="num">${moneyText(row.paid_amount)}</td><td class="num"><b>${moneyText(row.current_ledger_balance)}</b></td><td>${row.balance_nature_ar}</td></tr>`

const salesPaper = ({ filters, summary, customers }: SalesReport): Paper => ({
  title: 'تقرير المبيعات والعملاء والمطابقة',
  hasDrafts: summary.draftInvoices > 0,
  info: html`الفترة: من <b>${filters.dateFrom}</b> إلى <b>${filters.dateTo}</b> | إجمالي الفواتير: <b>${String(summary.totalInvoices)}</b> | إجمالي المبيعات: <b>${moneyText(summary.totalInvoiced)}</b>`,
  content: html`<table class="print-table"><thead><tr><th>كود العميل</th><th>اسم العميل</th><th>الفواتير</th><th>صافي المبيعات</th><th>الضريبة</th
    ><th>الإجمالي</th><th>المسدد</th><th>رصيد كشف الحساب</th><th>طبيعة الرصيد</th></tr></thead><tbody>${customers.map(customerRow)}</tbody></table>`,
})

function paperOf(tab: ReportTab): Paper | undefined {
  const statement = loadedIncomeStatement()
  const balance = loadedBalanceSheet()
  const sales = erpModules._currentSalesCustomersReport
  if (tab === 'pnl') return statement ? incomePaper(statement) : undefined
  if (tab === 'balance-sheet') return balance ? balancePaper(balance) : undefined
  return sales ? salesPaper(sales) : undefined
}

async function printFinancialReport(tab: ReportTab): Promise<void> {
  const paper = paperOf(tab)
  if (!paper) return showToast('بيانات التقرير غير متوفرة للطباعة.', 'warning')
  const { title, info, content, hasDrafts } = paper
  const company = session.currentCompany?.name || 'VUVIDAZUR AZE'
  const landscape = tab === 'sales'
  const text = a4Document({
    title: `${title} — ${company}`,
    landscape,
    css: CSS,
    body: html`<header class="statement-head"><div class="print-company-name">${company}</div><h1>${title}</h1>
        <div>تاريخ الطباعة: ${new Date().toLocaleString('ar-SA')} | نظام VUVIDAZUR AZE المالي المعتمد</div></header>
      ${hasDrafts && html`<p class="drafts">${DRAFTS}</p>`}
      <p>${info}</p>${content}
      ${signatureRow(['المحاسب المالي', 'المدير المالي', 'الاعتماد الإداري'])}`,
  })
  await openReportPreview(text, `${title}.pdf`, title, landscape)
}

const CSS = `
@page { margin: 12mm 10mm 15mm; @bottom-right { content: "VUVIDAZUR AZE — نظام إدارة الموارد المتكامل"; font-size: 9pt; } @bottom-left { font-size: 9pt; } }
.statement-head { margin-bottom: 12px; padding-bottom: 8px; border-bottom: 2px solid #111827; text-align: center; break-inside: avoid; }
.statement-head h1 { margin: 4px 0; font-size: 15px; }
p b { unicode-bidi: isolate; white-space: nowrap; }
.print-table .sum td { background: #f3f4f6; font-weight: 800; }
.drafts { padding: 6px; border: 1px solid #b45309; color: #b45309; font-weight: 700; text-align: center; }
`

export const members = addMembers({ exportFinancialReportToExcel, printFinancialReport })
