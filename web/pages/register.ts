/** The page at /register: three steps in which a visitor creates a company and becomes its administrator. */
import type { SignUpRequest, SignUpResult } from '../../src/setup/types.ts'
import { i18n } from '../engines/language.ts'
import { callApi, saveSession, submitWithButton } from '../kit/index.ts'
import { hideAlert, showAlert } from './parts/alert.ts'
import { byId, readValues, reasonOf } from './parts/forms.ts'
import { sendOrSignIn } from './parts/lostAnswer.ts'
import { type Check, startWizard } from './parts/wizard.ts'

const CHECKS: Record<number, readonly Check[]> = {
  1: [
    { name: 'fullName', message: 'يرجى إدخال الاسم الكامل.' },
    { name: 'email', message: 'يرجى إدخال البريد الإلكتروني للعمل.' },
    {
      name: 'password',
      isValid: ({ length }) => length >= 8,
      message: 'يجب ألا تقل كلمة المرور عن 8 أحرف.',
    },
    {
      name: 'confirmPassword',
      isValid: (again, { password }) => again === password,
      message: 'كلمتا المرور غير متطابقتين.',
    },
  ],
  2: [{ name: 'companyName', message: 'يرجى إدخال اسم الشركة أو المؤسسة.' }],
}

async function signUp(button: HTMLButtonElement): Promise<void> {
  hideAlert()
  const { confirmPassword: _, ...request } = readValues<SignUpRequest & { confirmPassword: string }>(
    byId('wizard'),
  )
  const { email, password } = request
  const answer = await submitWithButton(button, 'جارٍ إنشاء الحساب...', () =>
    sendOrSignIn(
      () => callApi<SignUpResult>('POST', 'auth/register', request),
      () => ({ companyEmail: email, username: email, password }),
    ),
  )
  if (answer?.ok) {
    saveSession(answer.data)
    location.assign('/app/dashboard')
  } else if (answer) showAlert(reasonOf(answer, 'فشلت عملية إنشاء الحساب.'))
}

void i18n.init()
startWizard({ checks: CHECKS, finish: signUp })
