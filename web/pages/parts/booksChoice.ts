/** Asks an administrator which books the company goes on with, because the open ones are an old copy. */
import { formatDateTime } from '../../../core/dates.ts'
import type { BooksChoice, BooksState } from '../../../src/setup/types.ts'
import { type ActEvent, act, callApi, type Html, html, submitWithButton } from '../../kit/index.ts'
import { showAlert } from './alert.ts'
import { reasonOf, withoutStep } from './forms.ts'

export type ChosenBooks = 'latest' | 'open'

export const OPENING_BOOKS = 'جارٍ فتح البيانات...'
const NOT_CHOSEN = 'تعذر فتح البيانات. أعد المحاولة.'

const LATEST_TEXTS = {
  UNKNOWN:
    'لا يعرف البرنامج مكانها. افتح معالج الإعداد أدناه على جهاز الخادم، واختر "فتح منشأة موجودة من مجلدها". وإن كانت المنشأة جديدة ولا بيانات لها بعد فتابع بالمفتوحة الآن.',
  READY: 'تبقى بعد فتحها في مجلدها هذا، فلا تحذفه.',
  REPLACED:
    'كانت في المجلد نفسه. إن نقصت بسبب انقطاع الكهرباء ولم يستبدلها أحد فتابع بالمفتوحة الآن. وإن استُبدلت بها نسخة أقدم دون قصد فأوقف البرنامج وأعد الملف الأحدث، أو تابع بالمفتوحة ثم استعد أحدث نسخة احتياطية إن كانت أحدث منها.',
  MISSING:
    'لا يمكن الوصول إلى مجلدها الآن. إن كان على قرص غير موصول فوصّله، ثم سجّل الدخول من جديد. وإن نُقل إلى مكان آخر فافتح معالج الإعداد أدناه على جهاز الخادم، واختر "فتح منشأة موجودة من مجلدها". وإن كانت البيانات على جهاز آخر فاربط هذا الجهاز به من "إعدادات الشبكة المحلية".',
}

/** `signInAgain` runs after the choice. */
export async function askForBooks(credentials: object, signInAgain: () => Promise<void>): Promise<void> {
  const send = (choice?: ChosenBooks) =>
    callApi<BooksChoice | null>('POST', 'setup/books', { ...credentials, choice })
  const choose = (choice: ChosenBooks, event: ActEvent<'click'>) =>
    submitWithButton(event.currentTarget as HTMLButtonElement, OPENING_BOOKS, async () => {
      const answer = await send(choice)
      if (!answer.ok) return showAlert(withoutStep(reasonOf(answer, NOT_CHOSEN)))
      await signInAgain()
    })

  const answer = await send()
  if (!answer.ok) return showAlert(reasonOf(answer, NOT_CHOSEN))
  if (!answer.data) return signInAgain()
  showAlert(booksQuestion(answer.data, choose), 'warning')
}

/** The question which books are right. Its buttons call `choose`. */
export function booksQuestion(
  { latest, open, missingCustomers = [] }: BooksChoice,
  choose: (choice: ChosenBooks, event: ActEvent<'click'>) => unknown,
  texts: Partial<typeof LATEST_TEXTS> = {},
): Html {
  const text = { ...LATEST_TEXTS, ...texts }[latest.state]
  const button = (choice: ChosenBooks, label: string, look = '') =>
    html`<button type="button" class="btn ${look}" ${act('click', choose, choice)}>${label}</button>`
  return html`<div class="choices">
    <strong>${
      open ? 'البيانات المفتوحة الآن ليست الأحدث. بأيها تتابعون العمل؟' : 'بيانات المنشأة ليست مفتوحة الآن.'
    }</strong>
    ${latest.folder && described(open ? 'الأحدث' : 'آخر مجلد عملتم به', latest)}
    ${text && html`<p>${text}</p>`}
    ${latest.state === 'READY' && button('latest', 'افتح الأحدث', 'btn-primary')}
    ${
      open &&
      html`${described('المفتوحة الآن، وينقصها آخر ما سُجّل', open)}
        ${
          missingCustomers.length > 0 &&
          html`<p>ليست فيها بيانات هؤلاء العملاء، ولن يستطيعوا الدخول إن تابعت بها: ${missingCustomers.join('، ')}</p>`
        }
        ${button('open', 'تابع بالمفتوحة الآن')}`
    }
  </div>`
}

const described = (name: string, { folder, workedUntil }: BooksState): Html =>
  html`<p>
    <strong>${name}</strong>
    ${workedUntil && html`<br />آخر عمل فيها: <bdi>${formatDateTime(workedUntil)}</bdi>`}
    <br /><bdi dir="ltr">${folder}</bdi>
  </p>`
