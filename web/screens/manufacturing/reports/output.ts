/** Exports and prints the report that was received last, even while another one is loading. */
import type { CellObject, SheetData } from 'write-excel-file/universal'
import { issuerName } from '../../../engines/company.ts'
import { downloadFile, getCurrency, getLocalToday, openReportPreview } from '../../../engines/index.ts'
import { a4Document, bidi, html, plainBidi } from '../../../kit/index.ts'
import { hasDaysToPrint, outsideYearSuffix } from '../../fiscal/outsideYear.ts'
import { wholeTable } from './drawing.ts'
import type { Values } from './figures.ts'
import { scopeOf, shownYear } from './filters.ts'
import { type Report, state } from './state.ts'
import { VIEWS } from './views/index.ts'
import type { View } from './views/view.ts'
import { isolatePercentTerms } from './wording.ts'

/** The last report. If there is none, or none for the requested days, tells the user and returns undefined. */
function requireReport(missingText: string): (Report & { rows: Values[] }) | undefined {
  const { report } = state
  if (!hasDaysToPrint(shownYear(), state.filters)) return undefined
  if (report?.rows?.length) return { ...report, rows: report.rows }
  alert(missingText)
  return undefined
}

const titleOf = ({ reportTitle }: Report): string => reportTitle || 'تقرير التصنيع'
const describeScope = (report: Report): string =>
  scopeOf(report) + outsideYearSuffix(shownYear(), state.filters)
const now = (): string => new Date().toLocaleString('ar-EG')

export async function exportExcel(): Promise<void> {
  const report = requireReport('لا توجد بيانات متاحة للتصدير في هذا التقرير')
  if (!report) return
  const writer = await import('../../../engines/workbook.ts').catch((error) => console.error(error))
  if (!writer) return alert('مكتبة تصدير الإكسل غير متوفرة')
  try {
    const columns = VIEWS[report.reportKey].sheet
    const rows = sheetRows(report, columns)
    const widths = columns.map(({ label }, i) =>
      writer.widthOf(
        rows.slice(HEADING_ROW).map((row) => row[i]),
        Math.max(16, label.length + 6),
      ),
    )
    const name = titleOf(report).slice(0, 30)
    const workbook = await writer.workbookOf({ name, rows, widths, headings: [HEADING_ROW, HEADING_ROW] })
    downloadFile(workbook, `${report.reportKey}_${getLocalToday()}.xlsx`)
  } catch (error) {
    console.error('[MfgReports] Excel export error:', error)
    alert(`حدث خطأ أثناء تصدير ملف الإكسل: ${error instanceof Error ? error.message : error}`)
  }
}

type SheetColumns = View['sheet']

/** The row with the column headings, counted from 1. */
const HEADING_ROW = 5

const isPlain = (value: unknown): boolean =>
  value !== null && value !== undefined && typeof value !== 'object'

const CENTRED = { align: 'center', alignVertical: 'center' } as const
const HEADING = {
  backgroundColor: '#0F172A',
  textColor: '#FFFFFF',
  fontWeight: 'bold',
  ...CENTRED,
} as const satisfies CellObject

function sheetRows(report: Report & { rows: Values[] }, columns: SheetColumns): SheetData {
  return [
    [{ value: titleOf(report), fontWeight: 'bold', fontSize: 14 }],
    [{ value: plainBidi(describeScope(report)) }],
    [{ value: `تاريخ الاستخراج: ${now()}` }],
    [{ value: issuerName() }],
    columns.map(({ label }) => ({ ...HEADING, value: label })),
    ...report.rows.map((row) =>
      columns.map(({ field, inSheet, isCentredInSheet }) => {
        const value = inSheet ? inSheet(row) : row[field]
        return isPlain(value)
          ? { value: value as string | number | boolean, ...(isCentredInSheet && CENTRED) }
          : null
      }),
    ),
  ]
}

/** Prints the table that is on screen, with all of its rows. */
export async function printReport(): Promise<void> {
  const report = requireReport('لا توجد بيانات متاحة للطباعة في هذا التقرير')
  if (!report) return
  const { reportKey, calculationRule, rows } = report
  const title = titleOf(report)
  const isShown = state.container?.querySelector('.table-container') != null
  const paper = a4Document({
    title,
    landscape: true,
    css: CSS,
    body: html`<header class="head"><div class="print-company-name">${issuerName()}</div><h1>${title}</h1>
        <p>نظام VUVIDAZUR AZE — تقارير التصنيع وتكاليف الإنتاج والربحية | العملة: ${getCurrency()} | تاريخ الطباعة: ${now()}</p>
        <p class="scope">${bidi(describeScope(report))}</p></header>
      ${calculationRule && html`<p class="rule"><b>قاعدة الاحتساب:</b> ${isolatePercentTerms(calculationRule)}</p>`}
      ${isShown && wholeTable(VIEWS[reportKey], rows)}`,
  })
  await openReportPreview(paper, `${reportKey}_${getLocalToday()}.pdf`, title, true)
}

const CSS = `
.head { margin-bottom: 10px; padding-bottom: 8px; border-bottom: 2px solid #111827; }
.head h1 { margin: 0 0 4px; font-size: 16px; }
.head p { margin: 0; color: #6b7280; font-size: 10px; }
.head .scope { margin-top: 4px; color: #111827; font-size: 11px; }
.rule { margin: 0 0 10px; padding: 6px 10px; border: 1px solid #e5e7eb; border-radius: 4px; background: #f3f4f6; }
.print-table :is(th, td) { padding: 3px 2px; }
.print-table thead th[class] { background: #0f172a; color: #fff; direction: rtl; text-align: center; white-space: normal; }
.print-table td { border: 1px solid #d1d5db; }
.print-table .table-actions { display: none; }
/* An amount stays on one line. Its unit and the planned amount may stand below it. */
.print-table .num { white-space: normal; }
.print-table .num bdi { white-space: nowrap; }
.print-table .mfg-words { min-width: 90px; }
.print-table .mfg-words small { white-space: nowrap; }
.print-table small { display: block; color: #6b7280; }
.print-table .figure-words { direction: rtl; }
.print-table .code { direction: ltr; white-space: nowrap; }
/* On screen, the number of an order is a button. */
.print-table button.link { display: inline !important; padding: 0; border: 0; background: none; color: inherit; font: inherit; }
`
