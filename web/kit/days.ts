import { isolateLeftToRight } from '../../core/text.ts'
import { ask } from './ask.ts'

type Doubt = (day: string) => boolean

let isDoubtful: Doubt = () => false

/**
 * Sets the function that says whether a day is unlikely for a document. The shell sets it, because it knows
 * whether the company has a fiscal year.
 */
export function heedDays(doubt: Doubt): void {
  isDoubtful = doubt
}

/** Date fields that are required or prefilled, as the date of a document always is. */
const PROPOSED = 'input[type=date]:is([required], [value]:not([value=""])):enabled'

/** Names of date fields that belong to people, goods or plans, which may lie in any year. */
const OF_NO_DOCUMENT = /(^|_)(start|end|due|hire|termination)_|^(mfg|exp)Date$/

/**
 * Asks the user to confirm each unlikely document date that was typed into the form. Returns false if one is
 * not confirmed.
 */
export async function daysAreMeant(form: Element): Promise<boolean> {
  for (const field of form.querySelectorAll<HTMLInputElement>(PROPOSED)) {
    const { name, value: day, defaultValue: drawn } = field
    if (!day || day === drawn || OF_NO_DOCUMENT.test(name)) continue
    if (!isDoubtful(day) || (await ask(question(day)))) continue
    field.focus()
    return false
  }
  return true
}

const question = (day: string): string =>
  `لم تُضف أي سنة مالية بعد، وتاريخ ${isolateLeftToRight(day)} بعيد عن اليوم. هل تبدأ الدفاتر فعلًا من سنة ${day.slice(0, 4)}؟`
