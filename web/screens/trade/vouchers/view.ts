/** Shows a receipt or a payment, and voids it. */
import { formatPaymentDescription } from '../../../../core/paymentDescription.ts'
import type { Voucher, VoucherAnswer } from '../../../../src/trading/vouchers/reading.ts'
import { formatMovementDateTime, moneyText } from '../../../engines/index.ts'
import { badge, figureCard, wordBadge } from '../../../frame/index.ts'
import {
  callApi,
  callOnClick,
  cancelButton,
  fact,
  type Html,
  hasMember,
  html,
  icon,
  type MarkupArguments,
  type MemberName,
  modalHeader,
  notice,
  openModal,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { loadProposedDay } from '../../fiscal/cancellationDay.ts'
import { vouchersChanged } from '../changes.ts'
import { askToVoid, voucherDayField } from '../voiding.ts'
import {
  CANCEL_KEYS,
  concernsCustomer,
  invoiceStatusOf,
  isReceipt,
  mayVoid,
  methodLabel,
  otherSideOf,
  restOfInvoice,
  STATUS,
  VIEW_KEYS,
} from './kinds.ts'
import { describeSplit, isSplit, paidInvoices } from './paidInvoices.ts'

/** Shows an error and returns undefined if the voucher cannot be loaded. */
export async function loadVoucher(id: string): Promise<VoucherAnswer | undefined> {
  const answer = await callApi<VoucherAnswer>('GET', `tenant/payments/${id}`)
  if (answer.ok && answer.data) return answer.data
  showToast(answer.ok ? 'تعذر تحميل بيانات السند' : answer.message, 'error')
  return undefined
}

export const numberOf = ({ payment_number, voucher_number, id }: Voucher): string =>
  payment_number || voucher_number || id

export const describe = (voucher: VoucherAnswer): string =>
  isSplit(voucher) ? describeSplit(voucher) : voucher.display_description || formatPaymentDescription(voucher)

/** Some stored notes consist of a dash only, which counts as empty. */
export const notesOf = ({ notes }: Voucher): string => (notes?.trim() === '-' ? '' : (notes?.trim() ?? ''))

export const orDash = (amount: number | null | undefined): string =>
  amount == null ? '-' : moneyText(amount)

const KIND_NAMES = {
  receipt: {
    refund: 'سند قبض استرداد مردود مشتريات',
    party: 'سند قبض عميل (تحصيل)',
    account: 'سند قبض (تحصيل)',
  },
  payment: {
    refund: 'سند صرف رد نقدية لمردود مبيعات',
    party: 'سند صرف مورد (سداد)',
    account: 'سند صرف (سداد)',
  },
}

async function openViewPaymentModal(id: string): Promise<void> {
  const voucher = await loadVoucher(id)
  if (!voucher) return
  const receipt = isReceipt(voucher)
  const names = KIND_NAMES[receipt ? 'receipt' : 'payment']
  const isRefund = receipt !== concernsCustomer(voucher) || Boolean(voucher.return_id)
  const kindName = isRefund ? names.refund : voucher.names_account ? names.account : names.party
  void openModal(
    html`${modalHeader({ title: `${receipt ? 'سند قبض مالي' : 'سند صرف مالي'} (${numberOf(voucher)})`, icon: 'document' })}
      <div class="modal-body">
        <div class="invoice-marks">${badge(kindName, 'info')}${wordBadge(STATUS, voucher.status)}</div>
        ${cards(voucher)}
        <div class="invoice-boxes">${partyBox(voucher)}${recordBox(voucher)}</div>
        ${notice(
          'info',
          'document',
          html`<b>البيان المالي المعتمد للمعاملة:</b> ${describe(voucher)}
            ${notesOf(voucher) && html`<br>ملاحظات إضافية مسجلة: ${notesOf(voucher)}`}`,
        )}
        ${linkBox(voucher)}
      </div>
      <footer class="modal-footer">
        ${cancelButton('إغلاق')}
        ${mayVoid(voucher) && html`<button type="button" class="btn btn-quiet text-danger" ${callOnClick('openVoidPaymentModal', id, numberOf(voucher))}>${icon('close')}إلغاء السند</button>`}
        <button type="button" class="btn" ${callOnClick('openPrintPaymentVoucher', id)}>${icon('print')}طباعة إيصال السند</button>
      </footer>`,
    'modal-lg',
  )
}

function cards(voucher: Voucher): Html {
  const { amount, date, payment_method, account_name, account_code } = voucher
  const receipt = isReceipt(voucher)
  return html`<div class="figures invoice-figures">
    ${figureCard('المبلغ المسجل', `${receipt ? '+' : '-'}${moneyText(amount)}`, '', receipt ? 'text-success' : 'text-danger')}
    ${figureCard('تاريخ السند', date || '-')}
    ${figureCard('طريقة الدفع', methodLabel(payment_method))}
    ${figureCard('الحساب المالي', [account_name || '-', account_code].filter(Boolean).join(' '))}
  </div>`
}

function partyBox(voucher: Voucher): Html {
  const { party_name, current_party_name, party_code, party_balance, account_name, account_code, reference } =
    voucher
  return html`<section class="card"><h3 class="card-title">بيانات الطرف والحساب المالي</h3><dl class="facts">
    ${fact(otherSideOf(voucher).name, `${party_name || '-'}${party_code ? ` (كود: ${party_code})` : ''}`)}
    ${current_party_name && fact('الاسم الحالي:', current_party_name)}
    ${party_balance != null && fact('الرصيد الدفتري الحالي:', moneyText(party_balance))}
    ${fact(isReceipt(voucher) ? 'حساب الإيداع:' : 'حساب الصرف:', `${account_name || '-'} (${account_code ?? ''})`)}
    ${fact('رقم المرجع / الشيك:', reference || 'لا يوجد')}
  </dl></section>`
}

export function entryOf(voucher: Voucher, none: string): string {
  if (voucher.journal_entry_number) return voucher.journal_entry_number
  return voucher.journal_entry_id ? `JE-${numberOf(voucher)}` : none
}

function recordBox(voucher: Voucher): Html {
  return html`<section class="card"><h3 class="card-title">التوثيق والبيانات المحاسبية</h3><dl class="facts">
    ${fact('رقم السند:', numberOf(voucher))}
    ${fact('القيد اليومي بالأستاذ:', entryOf(voucher, 'قيد نظام آلي مرحل'))}
    ${fact('تاريخ ووقت الإنشاء:', formatMovementDateTime(voucher.created_at))}
    ${fact('المستخدم المنشئ:', voucher.created_by || 'النظام')}
  </dl></section>`
}

/** The return or invoice that the voucher belongs to, or the table of the invoices that it paid. */
function linkBox(voucher: VoucherAnswer): Html {
  const { id, return_id, return_number, return_type } = voucher
  const show = <Name extends MemberName>(text: string, call: Name, ...args: MarkupArguments<Name>) =>
    hasMember(call) &&
    html`<button type="button" class="btn btn-sm" ${callOnClick(call, ...args)}>${icon('view')}${text}</button>`
  if (return_id) {
    const isSale =
      return_type === 'SALES_RETURN' || (!isReceipt(voucher) && voucher.party_type === 'CUSTOMER')
    return html`<p>المردود المرتبط بالسند: <b>${return_number || return_id}</b>
      ${show('عرض فاتورة المردود', `openView${isSale ? 'Sales' : 'Purchase'}ReturnModal`, return_id)}</p>`
  }
  const call = `openView${isReceipt(voucher) ? 'Sales' : 'Purchase'}InvoiceModal` as const
  if (isSplit(voucher))
    return html`<div class="table-wrap"><table class="table">${paidInvoices(
      voucher,
      ({ invoice_id, invoice_number }) =>
        hasMember(call)
          ? html`<button type="button" class="link" title="عرض الفاتورة بالكامل" ${callOnClick(call, invoice_id, id)}>${invoice_number}</button>`
          : invoice_number,
    )}</table></div>`
  const invoiceId = voucher.invoice_id || voucher.resolved_invoice_id
  const number = voucher.invoice_number || voucher.resolved_invoice_number || invoiceId
  if (!number)
    return html`<p class="text-soft">هذا السند غير مرتبط بفاتورة مبيعات أو مشتريات محددة (سند قبض/صرف حر على الحساب أو حركة نقدية مباشرة).</p>`
  const { returned, remaining } = restOfInvoice(voucher)
  return html`<section class="card"><h3 class="card-title">الفاتورة المرتبطة بالسند: ${number}
      ${invoiceId && show('عرض الفاتورة بالكامل', call, invoiceId, id)}</h3>
    <dl class="facts">
      ${fact('تاريخ الفاتورة:', voucher.invoice_date)}
      ${fact('إجمالي الفاتورة:', orDash(voucher.invoice_total_amount))}
      ${fact('المدفوع الكلي:', orDash(voucher.invoice_paid_amount))}
      ${returned !== null && fact('المردود على الحساب:', moneyText(returned))}
      ${fact('المتبقي الحالي:', orDash(remaining))}
      ${fact('حالة الفاتورة:', invoiceStatusOf(voucher, 'table'))}
    </dl></section>`
}

async function openVoidPaymentModal(id: string, number: string): Promise<void> {
  const proposed = await loadProposedDay(`payments/${id}`)
  if (!proposed) return
  const voided = await askToVoid({
    title: `إلغاء سند دفع / صرف (${number})`,
    warning: html`<b>تنبيه هام:</b> سيتم عكس أثر السند وإعادة الرصيد المستحق على الفاتورة وإنشاء قيد عكسي لسند الدفع.`,
    reason: html`placeholder="اكتب سبب إلغاء السند..." data-missing="يرجى توضيح سبب إلغاء السند."`,
    submit: 'تأكيد إلغاء السند',
    path: `payments/${id}/void`,
    day: voucherDayField(proposed),
  })
  if (!voided) return
  showToast(voided.message || 'تم إلغاء سند الدفع وعكس القيود بنجاح.', 'success')
  await vouchersChanged('payment-void')
}

export const members = addMembers(
  { formatPaymentDescription },
  withRight(VIEW_KEYS, { openViewPaymentModal }),
  withRight(CANCEL_KEYS, { openVoidPaymentModal }),
)
