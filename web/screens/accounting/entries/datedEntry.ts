/** Dialog for opening and adjustment entries, which belong to a chosen period. */
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import { postingButtons, preventPostingByEnter } from '../../../frame/index.ts'
import {
  type Answer,
  callApi,
  type Html,
  html,
  inputField,
  isApprovalRequired,
  notice,
  openForm,
  refused,
  selectField,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { accountingChanged } from '../changes.ts'
import { ADJUSTMENT, type DatedKind, OPENING } from './datedKinds.ts'
import { EntryPeriodFields, loadCalendar } from './entryPeriodFields.ts'
import { LINES_PLACE, LineGrid } from './lines.ts'

interface DatedFields {
  fiscal_year_id: string
  period_id: string
  date: string
  description: string
  notes: string
  isDraft: boolean
  /** These two exist only for adjustments. */
  category: string
  txPassword: string
}

async function openDatedEntry(kind: DatedKind): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const [calendar, reversed] = await Promise.all([loadCalendar(), kind.correctedEntry?.()])
  const grid = new LineGrid(kind.lines, reversed?.lines)
  let periodFields: EntryPeriodFields
  const saved = await openForm<DatedFields, EntryWithLines>({
    title: kind.title,
    icon: kind.icon,
    note: kind.note,
    size: 'modal-xl',
    body: body(kind, reversed),
    pickers: [grid],
    ...postingButtons(
      'accounting.journal.post',
      { label: '✓ حفظ وترحيل للأستاذ العام', busy: 'جارٍ الترحيل...' },
      { label: kind.saveDraft, busy: 'جاري الحفظ...', name: 'isDraft' },
    ),
    onOpen: (form) => {
      preventPostingByEnter(form)
      grid.follow(form)
      periodFields = new EntryPeriodFields(kind, calendar, form, grid, reversed?.date)
    },
    onSubmit: async (fields) => {
      const answer = await send(kind, fields, periodFields, grid)
      if (!answer.ok && periodFields.isClosed) document.getElementById('txPassword')?.focus()
      return answer
    },
  })
  if (!saved) return
  showToast(saved.data.status === 'POSTED' ? kind.posted : kind.saved, 'success')
  await accountingChanged(kind.mutation, kind.tab)
}

const body = (
  { labels, within, description, moreFields, approval, advice }: DatedKind,
  reversed?: EntryWithLines,
): Html => html`
  <div class="entry-fields entry-place">
    ${selectField({ id: 'fiscal_year_id', label: 'السنة المالية المعتمدة', required: true, options: html`` })}
    ${selectField({ id: 'period_id', label: 'الفترة المحاسبية', required: true, options: html`` })}
    ${inputField({ id: 'date', label: labels.date, type: 'date', required: true, hint: within })}
  </div>
  <div role="status" data-place="notice"></div>
  <div class="entry-fields entry-text">
    ${inputField({
      id: 'description',
      label: labels.description,
      required: true,
      value: reversed?.description || description,
      more: html`autofocus placeholder="${labels.descriptionHint}"`,
    })}
    ${inputField({ id: 'notes', label: labels.notes, value: reversed?.notes, more: html`placeholder="${labels.notesHint}"` })}
    ${moreFields}
  </div>
  ${reversed && notice('info', 'info', html`بدأ هذا القيد بسطور القيد الملغى <b><bdi>${reversed.entry_number}</bdi></b> لتصحيحها.`)}
  ${LINES_PLACE}
  <div data-closed hidden>${isApprovalRequired() && approval?.()}</div>
  <p class="field-hint">${advice}</p>`

async function send(
  kind: DatedKind,
  { isDraft, category, ...fields }: DatedFields,
  periodFields: EntryPeriodFields,
  grid: LineGrid,
): Promise<Answer<EntryWithLines>> {
  const { description, notes, txPassword, fiscal_year_id, period_id, date } = fields
  const lines = grid.read()
  if (lines.length === 0) return refused('أدخل طرفاً واحداً على الأقل لحفظ المسودة.')
  if (!isDraft && periodFields.isClosed && txPassword?.trim() === '')
    return refused('الفترة المحاسبية مغلقة وتتطلب إدخال كلمة مرور اعتماد المدير أدناه للترحيل.')
  return callApi('POST', `tenant/${kind.path}`, {
    fiscal_year_id,
    period_id,
    date,
    description: description.trim(),
    notes: kind.notesOf?.(category, notes.trim()) ?? notes.trim(),
    lines,
    postImmediately: !isDraft,
    txPassword,
  })
}

export const members = addMembers(
  withRight('accounting.journal.create', {
    openAddOpeningJournalEntryModal: () => openDatedEntry(OPENING),
    openAddAdjustmentJournalEntryModal: () => openDatedEntry(ADJUSTMENT),
  }),
)
