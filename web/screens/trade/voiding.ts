/** The dialog that voids a document: it asks for the reason and for the password that protects posted transactions. */
import type { ProposedDay } from '../../../src/ledger/fiscal/cancellationDay.ts'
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
import { cancellationDayField, chosenDay, TODAY_MEANS_BROUGHT_FORWARD } from '../fiscal/cancellationDay.ts'

interface Voiding {
  title: string
  warning: Html
  /** Further fields below the reason. */
  choices?: Html
  /** The field for the day on which the document is undone: `date`. */
  day?: Html | false
  /** The proposed value of `day`, if the server knows it. */
  defaultDay?: string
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
  cancellation_date?: string
  paymentVoidDate?: string
}

export async function askToVoid(voiding: Voiding): Promise<Success<unknown> | null> {
  return openForm<Fields, unknown>({
    title: voiding.title,
    icon: 'warning',
    body: html`${notice('danger', 'warning', voiding.warning)}
      ${textareaField({ id: 'reason', label: 'سبب الإلغاء', required: true, more: voiding.reason })}
      ${voiding.day}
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
    onSubmit: ({ reason, date, cancellation_date, ...more }) =>
      callApi('POST', `tenant/${voiding.path}`, {
        reason: reason.trim(),
        ...more,
        ...chosenDay({ date, cancellation_date }, voiding.defaultDay),
        asRead: voiding.asRead,
      }),
  })
}

interface VoucherDayOptions {
  /** The field of the request. */
  id?: 'date' | 'paymentVoidDate'
  hasHint?: boolean
}

const OWN_DAY = 'إن سُجل بالخطأ فألغه في يومه، فلا يبقى له أثر في كشف الحساب والخزينة.'

/**
 * A bounced cheque comes back today, but a typing error should leave no trace on any day. Once this year has opening
 * balances that contain the voucher, only a cancellation of today removes it from them.
 */
export const voucherDayField = (
  proposed: ProposedDay,
  { id, hasHint = true }: VoucherDayOptions = {},
): Html =>
  cancellationDayField(proposed, {
    id,
    label: 'تاريخ إلغاء السند',
    hint: (date) =>
      hasHint
        ? `تاريخ السند نفسه: ${date}. ${proposed.isYearSeparate ? TODAY_MEANS_BROUGHT_FORWARD : OWN_DAY}`
        : '',
  })
