/** The field for the day on which a document is undone. */
import type { ProposedDay } from '../../../src/ledger/fiscal/cancellationDay.ts'
import {
  callApi,
  focusAndSelect,
  type Html,
  inputField,
  offerOnRefusal,
  plainBidi,
  render,
  showToast,
} from '../../kit/index.ts'

/**
 * The day on which the server would undo a document. `record` is the document's path, such as `payments/ID`. Shows an
 * error and returns undefined if it cannot be loaded.
 */
export async function loadProposedDay(record: string): Promise<ProposedDay | undefined> {
  const answer = await callApi<ProposedDay>('GET', `tenant/${record}/cancellation-day`)
  if (answer.ok) return answer.data
  showToast(answer.message, 'error')
  return undefined
}

interface DayText {
  id?: string
  label: string
  /** What to say about the document's own day. */
  hint(documentDate: string): string
}

/** If the server can't know the day, the field is empty, and its hint asks for it. */
export const cancellationDayField = (
  { documentDate, day, reason }: ProposedDay,
  { id = 'date', label, hint }: DayText,
): Html =>
  inputField({
    id,
    label,
    type: 'date',
    required: true,
    value: day,
    hint: plainBidi(reason ?? hint(documentDate)),
  })

/**
 * The field for documents that move goods. Those of this year are undone today, so they need no field. For earlier years,
 * people may know better than the program whether this year's opening balances contain the document.
 */
export const goodsCancellationDayField = (proposed: ProposedDay, label: string): Html | false =>
  (proposed.isOfEarlierYear || !proposed.day) &&
  cancellationDayField(proposed, {
    label,
    hint: (date) => `تاريخ المستند نفسه: ${date}. تاريخ اليوم يعني أن الأرصدة الافتتاحية لهذه السنة تشمله.`,
  })

/**
 * The field of the request for the day on which a corrected document is undone. Forms for corrections get it only if the
 * server can't know the day.
 */
const CORRECTED_FIELD = 'cancellation_date'

offerOnRefusal('CANCELLATION_DAY', (_refusal, dialog) => {
  if (dialog.querySelector(`#${CORRECTED_FIELD}`)) return ''
  const place = document.createElement('div')
  render(
    place,
    inputField({ id: CORRECTED_FIELD, label: 'تاريخ إلغاء المستند الخاطئ', type: 'date', required: true }),
  )
  dialog.querySelector('.modal-body')?.prepend(place)
  focusAndSelect(place.querySelector('input'))
  return ''
})
