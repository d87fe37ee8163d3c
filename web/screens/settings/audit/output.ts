/** Exports and prints the audit log with the filters of the screen applied. */
import { toCsv } from '../../../../core/csv.ts'
import type { AuditNotice } from '../../../../src/company/auditLog.ts'
import { issuerName } from '../../../engines/company.ts'
import { downloadFile, getLocalToday, printRawHtml } from '../../../engines/index.ts'
import { a4Document, bidiWithCodes, type Html, html, showToast } from '../../../kit/index.ts'
import { ALL_COLUMNS, type AuditColumn, COLUMNS, columnWidths, recordName } from './columns.ts'
import { showCount, showProgress } from './count.ts'
import { auditLogsState, loadAllLogs } from './state.ts'

/**
 * Loads all entries and returns those that match the filters. After an error message, or `none` if there are none,
 * returns an empty list.
 */
async function loadMatchingLogs(none: string): Promise<readonly AuditNotice[]> {
  const answer = await loadAllLogs(showProgress)
  showCount()
  const { filteredLogs } = auditLogsState
  if (!answer.ok) showToast(answer.message, 'error')
  else if (filteredLogs.length === 0) showToast(none, 'warning')
  return answer.ok ? filteredLogs : []
}

export async function exportAuditLogsToCsv(): Promise<void> {
  const filteredLogs = await loadMatchingLogs('لا توجد سجلات تدقيق لتصديرها.')
  if (filteredLogs.length === 0) return
  const table = toCsv(
    ALL_COLUMNS.map(({ header }) => header),
    filteredLogs.map((row) => ALL_COLUMNS.map((column) => column.text(row))),
  )
  const fileName = `سجل_التدقيق_والرقابة_${getLocalToday()}.csv`
  downloadFile(new Blob([table], { type: 'text/csv;charset=utf-8;' }), fileName)
}

export async function printAuditLogsTable(): Promise<void> {
  const filteredLogs = await loadMatchingLogs('لا توجد سجلات للطباعة.')
  if (filteredLogs.length === 0) return
  await printRawHtml(auditReport(filteredLogs), {
    defaultFileName: 'سجل_الرقابة_والتدقيق.pdf',
    title: 'سجل الرقابة والتدقيق الرسمي',
    landscape: true,
  })
}

function auditReport(rows: readonly AuditNotice[]): string {
  const company = issuerName()
  const today = new Date().toLocaleDateString('ar-EG', { year: 'numeric', month: 'long', day: 'numeric' })
  return a4Document({
    title: `سجل التدقيق والرقابة - ${company}`,
    landscape: true,
    css: REPORT_CSS,
    body: html`
      <header class="audit-head">
        <h1>${company}</h1>
        <p>تقرير سجل التدقيق والرقابة النظامية (Audit &amp; Compliance Log)</p>
        <p>تاريخ استخراج التقرير: ${today} | إجمالي السجلات: ${rows.length}</p>
      </header>
      <table class="print-table">
        <colgroup><col>${columnWidths}</colgroup>
        <thead><tr><th class="print-ordinal">#</th>${ALL_COLUMNS.map(({ header }) => html`<th>${header}</th>`)}</tr></thead>
        <tbody>${rows.map(
          (row, i) =>
            html`<tr><td class="print-ordinal">${i + 1}</td>${ALL_COLUMNS.map((column) => html`<td>${printedCell(column, row)}</td>`)}</tr>`,
        )}</tbody>
      </table>
      <footer class="print-footer">
        <span>منظومة VUVIDAZUR AZE لإدارة المنشآت</span>
        <span>وثيقة رقابية معتمدة تم إنشاؤها تلقائياً من قاعدة البيانات</span>
      </footer>`,
  })
}

const printedCell = (column: AuditColumn, row: AuditNotice): Html =>
  column === COLUMNS.entity
    ? html`${row.entity_label}${recordName(row) && html`<small><bdi>${bidiWithCodes(recordName(row))}</bdi></small>`}`
    : html`<bdi>${bidiWithCodes(column.text(row))}</bdi>`

const REPORT_CSS = `
@page { margin: 15mm; }
.audit-head { margin-bottom: 12px; padding-bottom: 10px; border-bottom: 2px solid #111827; text-align: center; }
.audit-head h1 { margin: 0 0 4px; font-size: 18px; }
.audit-head p { margin: 2px 0; }
.print-table small { display: block; color: #6b7280; }
.print-table td:nth-child(2) { white-space: nowrap; }
.print-table td:nth-child(3) { font-weight: 700; }
.print-table td:last-child { font-size: 9px; }
`
