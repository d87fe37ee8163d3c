/** Prompts for the manager's password before an action that the company protects. */
import { NGZJGG_LKIR } from '../../core/approval.ts'
import type { ProtectionConfig } from '../../src/access/protection.ts'
import {
  type Answer,
  accepted,
  approvalField,
  callApi,
  closeModal,
  confirmDialog,
  html,
  openForm,
  refusedField,
  setCustomModalCloseHandler,
  showToast,
} from '../kit/index.ts'

const PATH = 'tenant/transaction-security'

/** Whether the company requires a password, and the password that the server has confirmed. */
export type Consent = { required: false; password: null } | { required: true; password: string }

/**
 * Returns null if the user cancels or if password checks are locked. Pass a `question` for actions that
 * cannot be undone: it is asked if no password is required.
 */
export async function promptBomAdminPassword(
  title: string,
  message: string,
  confirmBtnText = 'تأكيد المتابعة',
  question = '',
): Promise<Consent | null> {
  const status = await callApi<ProtectionConfig>('GET', `${PATH}/status`)
  if (!status.ok) console.warn('Could not check protection status:', status.message)
  else if (!status.data.enabled) {
    const hasAgreed = !question || (await isConfirmed(title, question, confirmBtnText))
    return hasAgreed ? { required: false, password: null } : null
  } else if (status.data.isLocked) return refuseLocked(status.data)

  const confirmed = await openForm<{ managerPassword: string }, string>({
    title,
    icon: 'lock',
    note: message,
    size: 'modal-sm',
    body: approvalField({
      label: 'كلمة مرور مدير النظام المعتمدة *',
      required: false,
      isAsked: true,
      more: html`placeholder="أدخل كلمة مرور حماية العمليات..."`,
    }),
    submit: { label: confirmBtnText, busy: 'جاري التحقق...' },
    // Leaving discards only the typed password, so the dialog closes without a question.
    onOpen: () => setCustomModalCloseHandler(() => closeModal(true)),
    onSubmit: ({ managerPassword }) => verify(managerPassword.trim()),
  })
  return confirmed && { required: true, password: confirmed.data }
}

async function isConfirmed(title: string, text: string, label: string): Promise<boolean> {
  const submit = { label, busy: 'جاري التحقق...', danger: true }
  return (
    (await confirmDialog({ title, icon: 'warning', text, submit, onSubmit: () => accepted(true) })) !== null
  )
}

/** Like `promptBomAdminPassword`, but returns only the password, or a placeholder if none is required. */
export async function promptManagerPassword(
  title = 'تأكيد الإجراء المحمي بكلمة مرور المدير',
  message = 'هذا الإجراء يتطلب التحقق من كلمة مرور مدير النظام المعتمدة لحماية البيانات.',
  confirmBtnText?: string,
  question?: string,
): Promise<string | null> {
  const consent = await promptBomAdminPassword(title, message, confirmBtnText, question)
  return consent && (consent.password ?? NGZJGG_LKIR)
}

function refuseLocked({ remainingLockSeconds }: ProtectionConfig): null {
  const minutes = Math.ceil((remainingLockSeconds || 60) / 60)
  showToast(
    `تم قفل عمليات التحقق مؤقتاً لحماية النظام بعد محاولات خاطئة متكررة. يرجى الانتظار لمدة ${minutes} دقيقة.`,
    'error',
  )
  return null
}

async function verify(password: string): Promise<Answer<string>> {
  if (!password) return refusedField('managerPassword', 'يرجى إدخال كلمة المرور للمتابعة.')
  const answer = await callApi('POST', `${PATH}/verify`, { password })
  if (answer.ok) return accepted(password)
  showToast(answer.message, 'error')
  return answer
}
