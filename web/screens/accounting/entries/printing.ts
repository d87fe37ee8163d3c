/** Prints an entry as a voucher to be signed and filed. */
import { formatReferenceType } from '../../../../core/referenceTypes.ts'
import { safeFileName } from '../../../../core/text.ts'
import type { EntryWithLines, JournalLine } from '../../../../src/ledger/journal/queries.ts'
import { formatDateTime, moneyText, openReportPreview } from '../../../engines/index.ts'
import { amountCell } from '../../../frame/reportParts.ts'
import { a4Document, type Html, html, signatureRow } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import { isBalanced, loadEntry } from './entry.ts'

const STATUS: Readonly<Record<string, string>> = { POSTED: 'مرحل ومقيد', CANCELLED: 'ملغي ومسترجع' }

export async function printSingleJournalEntry(id: string): Promise<void> {
  const entry = await loadEntry(id)
  if (!entry) return
  const { entry_number } = entry
  await openReportPreview(
    voucher(entry),
    `قيد_${safeFileName(entry_number)}.pdf`,
    `قيد محاسبي (${entry_number})`,
  )
}

export function voucher(entry: EntryWithLines): string {
  const { entry_number, status, date, reference_type, created_by, description, lines } = entry
  return a4Document({
    title: `قيد محاسبي - ${entry_number}`,
    css: CSS,
    body: html`<header class="print-header">
        <div>
          <div class="print-company-name">${session.currentCompany?.name || 'VUVIDAZUR AZE'}</div>
          <div>سند قيد يومية عامة (General Journal Voucher)</div>
        </div>
        <div>
          <h1>قيد يومية: <bdi>${entry_number}</bdi></h1>
          <div>الحالة: <b>${STATUS[status] ?? 'مسودة غير مرحلة'}</b></div>
        </div>
      </header>
      <section class="voucher-facts">
        <div>تاريخ القيد: <b><bdi>${date}</bdi></b></div>
        <div>نوع الحركة: <b>${formatReferenceType(reference_type)}</b></div>
        <div>محرر القيد: <b>${created_by || '-'}</b></div>
        <div>البيان: <b>${description || '-'}</b></div>
      </section>
      <table class="print-table">
        <thead><tr>
          <th class="print-ordinal">#</th><th>كود الحساب</th><th>اسم الحساب المالي</th>
          <th>مدين</th><th>دائن</th><th>ملاحظات البند</th>
        </tr></thead>
        <tbody>${lines.map(lineRow)}</tbody>
        <tbody class="print-totals"><tr>
          <td colspan="3">الإجمالي المتوازن:</td>
          <td class="num">${moneyText(entry.total_debit)}</td>
          <td class="num">${moneyText(entry.total_credit)}</td>
          <td>${isBalanced(entry) && '✓ متطابق تماماً'}</td>
        </tr></tbody>
      </table>
      ${signatureRow(['إعداد المحاسب', 'المراجعة الداخلية', 'الاعتماد المالي'])}
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — إصدار سطح المكتب المعتمد</span>
        <span>تاريخ الاستخراج: <bdi>${formatDateTime(new Date())}</bdi></span>
        <span>رقم القيد: <bdi>${entry_number}</bdi></span>
      </footer>`,
  })
}

const lineRow = (
  { account_code, account_name, debit, credit, memo }: JournalLine,
  i: number,
): Html => html`<tr>
  <td class="print-ordinal">${i + 1}</td><td><bdi>${account_code}</bdi></td><td><b>${account_name}</b></td>
  ${amountCell(debit)}${amountCell(credit)}<td>${memo || '-'}</td>
</tr>`

const CSS = `
@page {
  margin: 12mm 12mm 14mm;
  @bottom-right { content: "نظام VUVIDAZUR AZE — سند قيد يومية عامة"; }
}
.voucher-facts {
  display: grid;
  grid-template-columns: repeat(3, 1fr);
  gap: 4px 12px;
  margin-bottom: 12px;
  padding: 8px 10px;
  border: 1px solid #d1d5db;
  border-radius: 6px;
  break-inside: avoid;
}
.voucher-facts > :last-child { grid-column: 1 / -1; }
.print-table th { white-space: nowrap; }
.print-signatures > div::after { content: "التوقيع: ..................."; display: block; margin-top: 22px; color: #6b7280; }
`

export const members = addMembers({ printSingleJournalEntry })
