import { isolateLeftToRight } from '../../core/text.ts'
import { askToConfirm } from './ask.ts'

type DayCheck = (day: string) => boolean

let isUnlikelyDay: DayCheck = () => false

/**
 * Sets the function that says whether a day is unlikely for a document. The shell sets it, because it knows
 * whether the company has a fiscal year.
 */
export function setUnlikelyDayCheck(check: DayCheck): void {
  isUnlikelyDay = check
}

/** Date fields that are required or prefilled, as the date of a document always is. */
const DOCUMENT_DATE_FIELDS = 'input[type=date]:is([required], [value]:not([value=""])):enabled'

/**
 * Names of date fields that are no document dates, such as those of employees, products or plans. They may
 * lie in any year.
 */
const OTHER_DATE_NAMES = /(^|_)(start|end|due|hire|termination)_|^(mfg|exp)Date$/

/**
 * Asks the user to confirm each unlikely document date that was typed into the form. Returns false if one is
 * not confirmed.
 */
export async function confirmUnlikelyDays(form: Element): Promise<boolean> {
  for (const field of form.querySelectorAll<HTMLInputElement>(DOCUMENT_DATE_FIELDS)) {
    const { name, value: day, defaultValue: drawn } = field
    if (!day || day === drawn || OTHER_DATE_NAMES.test(name)) continue
    if (!isUnlikelyDay(day) || (await askToConfirm(question(day)))) continue
    field.focus()
    return false
  }
  return true
}

const question = (day: string): string =>
  `لم تُضف أي سنة مالية بعد، وتاريخ ${isolateLeftToRight(day)} بعيد عن اليوم. هل تبدأ الدفاتر فعلًا من سنة ${day.slice(0, 4)}؟`

/** False for an empty field, and while a year is typed: each digit then gives another date, such as 0002-12-19. */
export const hasWholeYear = (day: string): boolean => day >= '1'
