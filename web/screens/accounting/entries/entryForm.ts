/** Dialogs that create a general journal entry, and edit one that is still a draft. */
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { callApi, type Html, html, inputField, openForm, pickFields, showToast } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { accountingChanged } from '../changes.ts'
import { switchAccTab } from '../workspace.ts'
import { loadEntry, passwordField } from './entry.ts'
import { ENTRY_WORDS, LINES_PLACE, LineGrid } from './lines.ts'

interface EntryFields {
  date: string
  description: string
}

export async function openAddJournalEntryModal(): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const grid = new LineGrid(ENTRY_WORDS)
  const saved = await openForm<EntryFields, EntryWithLines>({
    title: 'تسجيل قيد يومية عام (Double-Entry Journal)',
    icon: 'plus',
    size: 'modal-xl',
    body: body({ label: 'البيان / شرح القيد', hint: 'مثال: إيداع رأس المال أو قيد تسوية رصيد...' }),
    pickers: [grid],
    submit: { label: 'حفظ وترحيل القيد', busy: 'جاري الحفظ...' },
    onOpen: (form) => grid.attachTo(form),
    onSubmit: ({ date, description }) =>
      callApi('POST', 'tenant/journal-entries', { date, description, lines: grid.read() }),
    done: 'تم تسجيل القيد المحاسبي بنجاح. القيد الآن مسودة، ولا تتغير الأرصدة إلا بعد ترحيله.',
  })
  if (saved) await accountingChanged('journal-entry-create', 'entries')
}

export async function openEditJournalEntryModal(id: string): Promise<void> {
  const entry = await loadEntry(id)
  if (!entry) return
  if (entry.status !== 'DRAFT') return showToast('لا يمكن تعديل القيود المحاسبية بعد ترحيلها.', 'warning')

  const grid = new LineGrid({ ...ENTRY_WORDS, memo: 'البيان / ملاحظات' }, entry.lines)
  const saved = await openForm<EntryFields & { txPassword: string }, EntryWithLines>({
    title: `تعديل قيد اليومية: ${entry.entry_number}`,
    icon: 'edit',
    size: 'modal-xl',
    body: html`${body({ label: 'البيان / الوصف', hint: 'شرح القيد المحاسبي...', entry })}
      ${passwordField('كلمة مرور المدير لحماية التعديل (إذا تم تفعيل الحماية)', 'أدخل كلمة مرور حماية العمليات للمتابعة...')}`,
    pickers: [grid],
    submit: { label: 'حفظ تعديلات القيد', busy: 'جاري الحفظ...' },
    onOpen: (form) => grid.attachTo(form),
    onSubmit: ({ date, description, txPassword }) =>
      callApi('PUT', `tenant/journal-entries/${id}`, {
        date,
        description: description.trim(),
        lines: grid.read(),
        asRead: entryAsRead(entry),
        txPassword,
      }),
    done: 'تم حفظ تعديلات القيد بنجاح.',
  })
  // A draft changes no balance, so other screens need no refresh.
  if (saved) await switchAccTab('entries')
}

/**
 * The values that the form overwrites. Account names are left out, because an account may be renamed
 * meanwhile.
 */
export const entryAsRead = (entry: EntryWithLines): object => ({
  ...pickFields(entry, 'date', 'description'),
  lines: entry.lines.map((line) =>
    pickFields(line, 'account_id', 'debit', 'credit', 'memo', 'cost_center_id'),
  ),
})

interface BodyText {
  /** Label and placeholder of the description. */
  label: string
  hint: string
  entry?: EntryWithLines
}

/** The date comes first: users start in the description, from where the Tab key leads straight to the lines. */
const body = ({ label, hint, entry }: BodyText): Html => html`<div class="entry-fields">
    ${inputField({
      id: 'date',
      label: 'تاريخ القيد',
      type: 'date',
      required: entry !== undefined,
      value: entry?.date ?? getLocalToday(),
    })}
    ${inputField({
      id: 'description',
      label,
      required: true,
      value: entry?.description,
      more: html`autofocus placeholder="${hint}"`,
    })}
  </div>
  ${LINES_PLACE}`

export const members = addMembers(
  withRight('accounting.journal.create', { openAddJournalEntryModal }),
  withRight('accounting.journal.edit', { openEditJournalEntryModal }),
)
