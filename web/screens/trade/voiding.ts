/** The dialog that voids a document: it asks for the reason and for the password that protects posted transactions. */
import {
  approvalField,
  callApi,
  type Html,
  html,
  inputField,
  notice,
  openForm,
  plainBidi,
  type Success,
  textareaField,
} from '../../kit/index.ts'
import { cancellationDayField } from '../fiscal/cancellationDay.ts'
import { defaultReversalDay } from '../fiscal/rules.ts'

interface Voiding {
  title: string
  warning: Html
  /** Further fields below the reason. */
  choices?: Html
  /** For vouchers: the field of the request for the day of the cancellation, and the day of the voucher itself. */
  day?: { name: 'date' | 'paymentVoidDate'; voucherDate: string }
  /** The day of an invoice or return, unless it is a draft. */
  documentDate?: string | false
  /** Attributes of the field for the reason. */
  reason: Html
  submit: string
  /** The path of the request, below tenant/. */
  path: string
  /** The fields of the record that the warning depends on. The server refuses if they have changed meanwhile. */
  asRead?: object
}

interface Fields {
  reason: string
  txPassword: string
  voidPayment?: boolean
  date?: string
  paymentVoidDate?: string
}

export async function askToVoid(voiding: Voiding): Promise<Success<unknown> | null> {
  const { day, documentDate } = voiding
  return openForm<Fields, unknown>({
    title: voiding.title,
    sign: 'warning',
    body: html`${notice('danger', 'warning', voiding.warning)}
      ${textareaField({ id: 'reason', label: 'سبب الإلغاء', required: true, more: voiding.reason })}
      ${documentDate && cancellationDayField(documentDate)}
      ${voiding.choices}
      ${day && dayField(day)}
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

/** A bounced cheque comes back today, but a typing error should leave no trace on any day. */
const dayField = ({ name, voucherDate }: NonNullable<Voiding['day']>): Html =>
  inputField({
    id: name,
    label: 'تاريخ إلغاء السند',
    type: 'date',
    required: true,
    value: defaultReversalDay(voucherDate),
    hint: plainBidi(
      `تاريخ السند نفسه: ${voucherDate}. إن سُجل بالخطأ فألغه في يومه، فلا يبقى له أثر في كشف الحساب والخزينة.`,
    ),
  })
