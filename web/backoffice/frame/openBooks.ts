import type { BooksChoice } from '../../../src/setup/types.ts'
import {
  type ActEvent,
  type Answer,
  html,
  modalHeader,
  openModal,
  showToast,
  submitDialog,
} from '../../kit/index.ts'
import { booksQuestion, type ChosenBooks, OPENING_BOOKS } from '../../pages/parts/booksChoice.ts'
import { withoutStep } from '../../pages/parts/forms.ts'
import { saApi } from './requests.ts'
import { refreshScreen } from './router.ts'
import { isSignedIn } from './session.ts'

async function send(choice?: ChosenBooks): Promise<Answer<BooksChoice | null>> {
  const answer = await saApi<BooksChoice | null>('POST', 'settings/books', { choice })
  return answer.ok ? answer : { ...answer, message: withoutStep(answer.message) }
}

/** Asks with which books all customers go on, if the open ones are an old copy. */
export async function askForBooksOfCustomers(): Promise<void> {
  const answer = await send()
  if (!isSignedIn()) return
  if (!answer.ok) return showToast(answer.message, 'error')
  if (!answer.data) return
  const heading = {
    title: 'بيانات العملاء',
    note: 'لا يستطيع العملاء الدخول قبل اختيارك، وهو يسري عليهم جميعاً.',
  }
  const question = booksQuestion(answer.data, choose, {
    MISSING:
      'لا يمكن الوصول إلى مجلدها الآن. إن كان على قرص غير موصول فوصّله، ثم أعد تحميل هذه الصفحة. وإن نُقل إلى مكان آخر فحدّده في متغير البيئة QORVELIUM_DATA_DIR وأعد تشغيل البرنامج.',
  })
  await openModal(html`${modalHeader(heading)}<div class="modal-body">${question}</div>`, 'modal-md')
}

async function choose(choice: ChosenBooks, event: ActEvent<'click'>): Promise<void> {
  const button = event.currentTarget as HTMLButtonElement
  if (await submitDialog(button, OPENING_BOOKS, () => send(choice))) await refreshScreen()
}
