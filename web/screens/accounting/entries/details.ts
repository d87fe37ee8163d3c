/** Dialog that shows an entry with the actions for it. */
import type { EntryWithLines, JournalLine } from '../../../../src/ledger/journal/queries.ts'
import { moneyText } from '../../../engines/index.ts'
import { findDocumentDialog, type Words, wordBadge } from '../../../frame/index.ts'
import {
  type Call,
  callOnClick,
  cancelButton,
  type Html,
  hasMember,
  html,
  type IconName,
  icon,
  leaveOnClick,
  modalHeader,
  openModal,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { isBalanced, loadEntry } from './entry.ts'

const STATUS: Words = {
  POSTED: { text: 'مرحل ومقيد للأستاذ', tone: 'success' },
  CANCELLED: { text: 'ملغي ومسترجع', tone: 'danger' },
  other: { text: 'مسودة غير مرحلة (0 أثر مالي)', tone: 'warning' },
}

const KINDS: Words = {
  OPENING: { text: 'قيد أرصدة افتتاحية', tone: 'info' },
  ADJUSTMENT: { text: 'قيد تسوية', tone: 'warning' },
  other: { text: 'قيد يومية عام' },
}

export async function openViewJournalEntryModal(id: string): Promise<void> {
  const entry = await loadEntry(id)
  if (!entry) return
  void openModal(
    html`${modalHeader({ title: `قيد محاسبي: ${entry.entry_number}`, icon: 'document' })}
      <div class="modal-body">
        <div>${wordBadge(STATUS, entry.status)}</div>
        ${facts(entry)}
        ${linesTable(entry)}
      </div>
      <footer class="modal-footer">
        ${cancelButton('إغلاق')}
        <button type="button" class="btn" ${callOnClick('printSingleJournalEntry', id)}>${icon('print')}طباعة القيد (PDF)</button>
        ${documentButton(entry)}
        ${actionsOf(entry)
          .filter(({ call }) => hasMember(call))
          .map(actionButton)}
      </footer>`,
    'modal-lg',
  )
}

function facts(entry: EntryWithLines): Html {
  const fact = (label: string, value: string | Html | null, look = '') =>
    html`<div class="${look}"><dt>${label}</dt><dd>${value || '-'}</dd></div>`
  const { date, fiscal_year_name, period_name, created_by, posted_by, notes, cancellation_reason } = entry
  return html`<dl class="facts entry-facts">
    ${fact('تاريخ القيد:', html`<bdi>${date}</bdi>`)}
    ${fact('نوع القيد:', wordBadge(KINDS, entry.reference_type))}
    ${fact('السنة المالية:', fiscal_year_name)}
    ${fact('الفترة المحاسبية:', period_name)}
    ${fact('محرر القيد:', created_by)}
    ${posted_by && fact('رُحّل بواسطة:', posted_by)}
    ${notes && fact('الملاحظات والتوثيق:', notes, 'wide')}
    ${cancellation_reason && fact('سبب الإلغاء:', cancellation_reason, 'wide text-danger')}
    ${fact('البيان / الوصف:', entry.description, 'wide')}
  </dl>`
}

const linesTable = (entry: EntryWithLines): Html => html`<div class="table-wrap"><table class="table">
  <thead><tr>
    <th class="code">كود الحساب</th><th>اسم الحساب المالي</th>
    <th class="num">مدين (Debit)</th><th class="num">دائن (Credit)</th><th>البيان / ملاحظات البند</th>
  </tr></thead>
  <tbody>${entry.lines.map(lineRow)}</tbody>
  <tfoot><tr class="total">
    <td colspan="2">الإجمالي المتوازن:</td>
    <td class="num">${moneyText(entry.total_debit)}</td>
    <td class="num">${moneyText(entry.total_credit)}</td>
    <td>${isBalanced(entry) && html`<span class="text-success">✓ متطابق تماماً</span>`}</td>
  </tr></tfoot>
</table></div>`

const lineRow = ({ account_code, account_name, debit, credit, memo }: JournalLine): Html => html`<tr>
  <td class="code">${account_code}</td><td>${account_name}</td>${amount(debit)}${amount(credit)}<td>${memo || '-'}</td>
</tr>`

const amount = (value: number): Html =>
  html`<td class="num ${!(value > 0) && 'text-soft'}">${moneyText(value)}</td>`

type EntryAction = Call & {
  text: string
  icon?: IconName
  look?: 'btn-primary' | 'btn-quiet text-danger'
}

/** The button that opens the document behind an entry, or the entry that a reversal has reversed. */
export function documentButton({
  reference_type: type,
  reference_id: documentId,
}: EntryWithLines): Html | undefined {
  const call = findDocumentDialog(type)
  if (!call || !hasMember(call) || !documentId) return undefined
  const text = type === 'REVERSAL' ? 'القيد المعكوس' : 'فتح المستند'
  return actionButton({ text, icon: 'view', call, args: [documentId] })
}

function actionsOf({ id, status, entry_number }: EntryWithLines): EntryAction[] {
  if (status === 'POSTED')
    return [
      {
        text: 'إلغاء وعكس القيد',
        icon: 'undo',
        call: 'cancelJournalEntry',
        args: [id],
        look: 'btn-quiet text-danger',
      },
    ]
  if (status === 'CANCELLED') return []
  return [
    {
      text: 'حذف المسودة',
      icon: 'delete',
      call: 'handleDeleteDraftJournalEntry',
      args: [id, entry_number],
      look: 'btn-quiet text-danger',
    },
    { text: 'تعديل القيد', icon: 'edit', call: 'openEditJournalEntryModal', args: [id] },
    {
      text: 'ترحيل القيد للأستاذ العام ✓',
      call: 'postJournalEntry',
      args: [id, entry_number],
      look: 'btn-primary',
    },
  ]
}

const actionButton = ({ text, icon: iconName, call, args = [], look }: EntryAction): Html =>
  html`<button type="button" class="btn ${look}" ${leaveOnClick(call, ...args)}>${iconName && icon(iconName)}${text}</button>`

export const members = addMembers(withRight('accounting.journal.view', { openViewJournalEntryModal }))
