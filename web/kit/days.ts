import { isolated } from '../../core/text.ts'
import { ask } from './ask.ts'

type Doubt = (day: string) => boolean

let isDoubtful: Doubt = () => false

/** Takes what says whether a document is hardly meant to be of some day. The shell knows whether the company has a year. */
export function heedDays(doubt: Doubt): void {
  isDoubtful = doubt
}

/** Every document proposes its own day, or cannot be sent without one. */
const PROPOSED = 'input[type=date]:is([required], [value]:not([value=""])):enabled'

/** The days of people, goods and plans lie in any year. */
const OF_NO_DOCUMENT = /(^|_)(start|end|due|hire|termination)_|^(mfg|exp)Date$/

/** Asks before a form is sent in which somebody has typed a day that its document is hardly meant to be of. */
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
  `لم تُضف أي سنة مالية بعد، وتاريخ ${isolated(day)} بعيد عن اليوم. هل تبدأ الدفاتر فعلًا من سنة ${day.slice(0, 4)}؟`
