/** The input field for a time of day. */
import { typedTimeOfDay } from '../../../core/workingDay.ts'
import { type ActEvent, act, completeTyped, type Html, html, inputField } from '../../kit/index.ts'

interface TimeField {
  id: string
  label: string
  value?: string | null
  required?: boolean
}

export const timeField = (field: TimeField): Html =>
  inputField({
    ...field,
    more: html`placeholder="HH:MM" pattern="([01][0-9]|2[0-3]):[0-5][0-9]" ${act('change', completeTime)}`,
  })

/** Completes an entry such as 815 to 08:15, and reports the change so that computed values follow. */
function completeTime({ currentTarget }: ActEvent<'change'>): void {
  const field = currentTarget as HTMLInputElement
  const time = typedTimeOfDay(field.value)
  if (time === field.value) return
  completeTyped(field, time)
  field.dispatchEvent(new Event('input', { bubbles: true }))
}
