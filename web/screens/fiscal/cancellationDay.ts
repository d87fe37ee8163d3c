/** The field for the day on which a document is undone. */
import type { ProposedDay } from '../../../src/ledger/fiscal/cancellationDay.ts'
import { getLocalToday } from '../../engines/index.ts'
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

export const TODAY_MEANS_BROUGHT_FORWARD = 'تاريخ اليوم يعني أن الأرصدة الافتتاحية لهذه السنة تشمله.'

/**
 * The field for documents that move goods. Those of this year are undone today, so they need no field, unless the company
 * still works in a past year. For earlier years, people may know better than the program whether this year's opening
 * balances contain the document.
 */
export const goodsCancellationDayField = (proposed: ProposedDay, label: string): Html | false =>
  (proposed.isYearSeparate || proposed.day !== getLocalToday()) &&
  cancellationDayField(proposed, {
    label,
    hint: (date) =>
      `تاريخ المستند نفسه: ${date}.${proposed.isYearSeparate ? ` ${TODAY_MEANS_BROUGHT_FORWARD}` : ''}`,
  })

/**
 * The field for the day on which a corrected document is undone. Forms get it only if the server can't know the day, or if
 * the proposed day no longer applies.
 */
const ASKED_FIELD = 'cancellation_date'

/** The values of `goodsCancellationDayField`, and of the field that a refusal has replaced it with. */
interface DayFields {
  date?: string
  [ASKED_FIELD]?: string
}

/**
 * What the request says about the day. If the user has kept the proposed one, the server chooses it again, or refuses if
 * another one applies by now.
 */
export const chosenDay = ({ date, [ASKED_FIELD]: asked }: DayFields, proposed: string | undefined) =>
  date !== undefined && date === proposed ? { proposed_date: date } : { date: asked ?? date }

offerOnRefusal('CANCELLATION_DAY', ({ remedy }, dialog) => {
  if (dialog.querySelector(`#${ASKED_FIELD}`)) return ''
  dialog.querySelector('#date')?.closest('.field')?.remove()
  const place = document.createElement('div')
  const { day: value } = Object(remedy) as { day?: string }
  render(
    place,
    inputField({ id: ASKED_FIELD, label: 'تاريخ إلغاء المستند الخاطئ', type: 'date', required: true, value }),
  )
  dialog.querySelector('.modal-body')?.prepend(place)
  focusAndSelect(place.querySelector('input'))
  return ''
})
