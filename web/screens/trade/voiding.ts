/** The dialog that voids a document: it asks for the reason and for the password that protects posted transactions. */
import {
  approvalField,
  callApi,
  type Html,
  html,
  notice,
  openForm,
  type Success,
  textareaField,
} from '../../kit/index.ts'
import { assertFiscalYearModifiable } from '../fiscal/model.ts'

interface Voiding {
  title: string
  warning: Html
  /** Further fields below the reason. */
  choices?: Html
  /** Attributes of the field for the reason. */
  reason: Html
  submit: string
  /** The path of the request, below tenant/. */
  path: string
  /** The fields of the record that the warning depends on. The server refuses if they have changed meanwhile. */
  asRead?: object
}

export async function askToVoid(voiding: Voiding): Promise<Success<unknown> | null> {
  if (!assertFiscalYearModifiable()) return null
  return openForm<{ reason: string; txPassword: string; voidPayment?: boolean }, unknown>({
    title: voiding.title,
    sign: 'warning',
    body: html`${notice('danger', 'warning', voiding.warning)}
      ${textareaField({ id: 'reason', label: 'سبب الإلغاء', required: true, more: voiding.reason })}
      ${voiding.choices}
      ${approvalField({
        id: 'txPassword',
        label: 'كلمة مرور تعديل وحذف الحركات (إذا تم تفعيلها)',
        required: false,
        hint: 'كلمة المرور المخصصة المعتمدة من مدير الشركة لمنع التعديل غير المصرح به.',
        more: html`placeholder="أدخل كلمة مرور حماية العمليات المالية..."`,
      })}`,
    cancelLabel: 'تراجع',
    submit: { label: voiding.submit, busy: 'جاري الإلغاء...', danger: true },
    onSubmit: ({ reason, ...more }) =>
      callApi('POST', `tenant/${voiding.path}`, { reason: reason.trim(), ...more, asRead: voiding.asRead }),
  })
}
