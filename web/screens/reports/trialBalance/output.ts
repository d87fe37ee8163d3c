/**
 * Prints and exports the trial balance. Both use the filters of the last answer, even if the form has changed
 * since.
 */
import type { CellObject, SheetData } from 'write-excel-file/universal'
import type { TrialBalanceRow, TrialBalanceStatement } from '../../../../src/reports/types.ts'
import { downloadFile, getExcelNumFmt, openReportPreview } from '../../../engines/index.ts'
import {
  a4Document,
  bidi,
  companyBlock,
  type Html,
  html,
  plainBidi,
  printedHeading,
  showToast,
  signatureRow,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import {
  amountCells,
  amountText,
  COLUMNS,
  DRAFTS,
  englishName,
  GROUPS,
  LEVELS,
  nameIn,
  openingWarning,
  partOf,
  REPORT_TYPES,
  TITLE,
  totalCells,
  totalLabel,
} from './report.ts'

/** The last answer. If it is missing or has no rows, shows the given message. */
function loadedReport(message: string): TrialBalanceStatement | undefined {
  const report = erpModules._trialBalanceReport?.report
  if (report?.rows.length) return report
  showToast(message, 'error')
  return undefined
}

export async function printTrialBalanceReport(): Promise<void> {
  const report = loadedReport('لا توجد بيانات متاحة للطباعة في ميزان المراجعة')
  if (!report) return
  const { dateTo, reportType } = report.filters
  const title = `ميزان المراجعة (${nameIn(REPORT_TYPES, reportType)})`
  await openReportPreview(trialBalancePaper(report), `ميزان_المراجعة_${dateTo}.pdf`, title, true)
}

function trialBalancePaper(report: TrialBalanceStatement): string {
  const { company, filters } = report
  const issuer = session.currentCompany ?? company
  const part = partOf(report)
  const warning = openingWarning(report)
  const now = new Date().toLocaleString('ar-EG', { dateStyle: 'long', timeStyle: 'short' })
  const fact = (label: string, value: Html | string) => html`<div>${label}<b>${value}</b></div>`
  return a4Document({
    title: `ميزان المراجعة — ${issuer.name}`,
    landscape: true,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(issuer)}
        <div>${printedHeading(TITLE)}<div><b>${nameIn(REPORT_TYPES, filters.reportType)}</b></div>${!part && balanceMark(report)}</div>
      </header>
      ${filters.includeDrafts && html`<p class="drafts">${DRAFTS}</p>`}
      ${warning && html`<p class="drafts">${bidi(warning)}</p>`}
      <div class="scope">
        ${fact('السنة المالية:', filters.fiscalYearName ?? 'السنة المالية النشطة')}
        ${fact('الفترة المحاسبية:', html`من <bdi>${filters.dateFrom}</bdi> إلى <bdi>${filters.dateTo}</bdi>`)}
        ${part && fact('جزء من الميزان يشمل:', part)}
        ${fact('مستوى العرض الشجري:', nameIn(LEVELS, filters.level))}
        ${fact('العملة وتاريخ الإصدار:', `${company.currency} | ${now}`)}
      </div>
      <table class="print-table">
        <thead>
          <tr><th rowspan="2">كود الحساب</th><th rowspan="2">اسم الحساب المالي</th>${GROUPS.map((group) => html`<th colspan="2">${group}</th>`)}</tr>
          <tr>${GROUPS.map(() => html`<th>مدين</th><th>دائن</th>`)}</tr>
        </thead>
        <tbody>${report.rows.map((row) => paperRow(row, report))}</tbody>
        <tfoot><tr><td colspan="2">${totalLabel(report)}</td>${totalCells(report)}</tr></tfoot>
      </table>
      ${signatureRow(['المحاسب المالي (إعداد)', 'المراجع الداخلي / رئيس الحسابات (مراجعة)', 'المدير المالي / الاعتماد الإداري (اعتماد)'])}
      <footer class="print-footer"><span>نظام VUVIDAZUR AZE — ميزان المراجعة المالي والتشغيلي المعتمد${
        !filters.includeDrafts && ' | مستخرج رسمي من واقع القيود المحاسبية المرحلة'
      }</span></footer>`,
  })
}

function balanceMark(report: TrialBalanceStatement): Html {
  const { isBalanced, closingDifference } = report.balanceCheck
  if (isBalanced)
    return html`<div class="text-success">✓ متزن حسابياً بنسبة 100% (تطابق تام بين المدين والدائن)</div>`
  return html`<div class="text-danger">⚠️ غير متزن: يوجد فارق <bdi>${amountText(closingDifference, report)} ${report.company.currency}</bdi></div>`
}

const paperRow = (row: TrialBalanceRow, report: TrialBalanceStatement): Html =>
  html`<tr class="${!row.is_leaf && 'group'}"><td><bdi>${row.code}</bdi></td>
    <td style="padding-right: ${Math.min((row.depth - 1) * 12, 60) + 8}px">${row.name_ar}${englishName(row)}</td>${amountCells(row, report)}</tr>`

const CSS = `
@page { margin: 10mm 12mm 12mm; @bottom-right { content: "نظام VUVIDAZUR AZE — ميزان المراجعة المالي والتشغيلي المعتمد"; } }
.print-table thead th { text-align: center; }
.print-table tbody .group { background: #f1f5f9; font-weight: 700; }
.drafts { margin: 0 0 10px; padding: 6px 10px; border: 1px solid #fca5a5; border-radius: 6px; background: #fef2f2; color: #b91c1c; }
.scope { display: flex; gap: 16px; margin-bottom: 10px; padding: 8px 10px; border: 1px solid #e5e7eb; border-radius: 6px; break-inside: avoid; }
.scope > div { flex: 1; color: #6b7280; font-size: 9px; }
.scope b { display: block; color: #111827; font-size: 10.5px; }
`

export async function exportTrialBalanceReport(): Promise<void> {
  const report = loadedReport('لا توجد بيانات متاحة للتصدير')
  if (!report) return
  try {
    const { widthOf, workbookOf } = await import('../../../engines/workbook.ts')
    const rows = sheetRows(report)
    const amountWidths = COLUMNS.map((_, i) =>
      widthOf(
        rows.slice(HEADINGS[1]).map((row) => row[i + 2]),
        16,
      ),
    )
    const widths = [15, 36, ...amountWidths]
    const workbook = await workbookOf({ name: 'ميزان المراجعة', rows, widths, headings: HEADINGS })
    downloadFile(workbook, `Trial_Balance_${report.filters.dateTo}.xlsx`)
  } catch (error) {
    console.error(error)
    showToast('حدث خطأ أثناء تصدير ملف الإكسل، ولم يُحفظ أي ملف. يرجى إعادة المحاولة.', 'error')
  }
}

/** First and last row of the headings. */
const HEADINGS = [5, 6] as const

const HEADING = {
  backgroundColor: '#0F172A',
  textColor: '#FFFFFF',
  fontWeight: 'bold',
  fontSize: 11,
  align: 'center',
  alignVertical: 'center',
} as const satisfies CellObject
const TOTAL = { backgroundColor: '#1E293B', textColor: '#FFFFFF', fontWeight: 'bold', fontSize: 12 } as const

function sheetRows(report: TrialBalanceStatement): SheetData {
  const { company, filters, totals } = report
  const digits = getExcelNumFmt(company.decimals)
  const amount = (value: number) =>
    ({ value, format: `${digits};[Red]-${digits};"-"`, align: 'right' }) as const
  const part = partOf(report)
  const warnings = [filters.includeDrafts && DRAFTS_IN_SHEET, plainBidi(openingWarning(report))].filter(
    Boolean,
  )
  // Each text spans enough columns to keep the next one from covering it.
  const about = [
    [`نوع الميزان: ${nameIn(REPORT_TYPES, filters.reportType)}${part && ` | جزء منه يشمل: ${part}`}`, 2],
    [`الفترة: من ${filters.dateFrom} إلى ${filters.dateTo}`, 3],
    [`العملة: ${company.currency}`, 1],
    [`تاريخ الإصدار: ${new Date().toLocaleDateString('ar-EG')}`, 2],
  ] as const
  return [
    [{ value: company.name }],
    [{ value: `تقرير ${TITLE}` }],
    about.flatMap(([value, columnSpan]) => [
      { value, columnSpan, wrap: true, height: part ? 45 : 15 },
      ...Array(columnSpan - 1).fill(null),
    ]),
    warnings.length > 0 ? [{ value: warnings.join(' '), textColor: '#B91C1C' }] : [],
    [
      { ...HEADING, value: 'كود الحساب', rowSpan: 2 },
      { ...HEADING, value: 'اسم الحساب المالي', rowSpan: 2 },
      ...['الأرصدة الافتتاحية', 'حركات الفترة', 'الأرصدة الختامية'].flatMap((value) => [
        { ...HEADING, value, columnSpan: 2 },
        null,
      ]),
    ],
    [null, null, ...GROUPS.flatMap(() => ['مدين', 'دائن'].map((value) => ({ ...HEADING, value })))],
    ...report.rows.map((row) => {
      const style = styleOf(row)
      return [
        { ...style, value: row.code },
        { ...style, value: row.name_ar },
        ...COLUMNS.map(({ key }) => ({ ...style, ...amount(row[key]) })),
      ]
    }),
    [
      { ...TOTAL, value: 'الإجمالي' },
      { ...TOTAL, value: part ? totalLabel(report) : 'الإجمالي العام لميزان المراجعة' },
      ...COLUMNS.map(({ total }) => ({ ...TOTAL, ...amount(totals[total]) })),
    ],
  ]
}

const DRAFTS_IN_SHEET = 'تنبيه المعاينة التجريبية: تم تضمين القيود غير المرحلة (المسودات) في هذا التقرير.'

const styleOf = ({ is_leaf, depth }: TrialBalanceRow) =>
  is_leaf ? {} : ({ fontWeight: 'bold', backgroundColor: depth === 1 ? '#E2E8F0' : '#F1F5F9' } as const)
