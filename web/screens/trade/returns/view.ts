/** Shows, posts, cancels and prints returns. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { safeFileName } from '../../../../core/text.ts'
import { unitName } from '../../../../core/units.ts'
import type { ReturnAnswer } from '../../../../src/trading/returns/reading.ts'
import { moneyText, openReportPreview, priceText } from '../../../engines/index.ts'
import { totalFigure, wordBadge } from '../../../frame/index.ts'
import {
  askToConfirm,
  callApi,
  callOnClick,
  cancelButton,
  closeModal,
  fact,
  type Html,
  hasMember,
  html,
  icon,
  modalHeader,
  notice,
  openModal,
  showToast,
  submitWithToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { tabAfterAction } from '../../../shell/router.ts'
import { withRight } from '../../../shell/session.ts'
import { goodsCancellationDayField, loadProposedDay } from '../../fiscal/cancellationDay.ts'
import { tradeChanged } from '../changes.ts'
import { unitPriceOf } from '../documents/invoice.ts'
import { buildPrintableInvoiceHtml } from '../documents/paper.ts'
import { mayReplace, RETURN_STATES } from '../lists/returns.ts'
import { SIDES, type Side, type TradeTab } from '../sides.ts'
import { askToVoid } from '../voiding.ts'
import { RETURNS } from './texts.ts'

export async function loadReturn(side: Side, id: string): Promise<ReturnAnswer | undefined> {
  const answer = await callApi<ReturnAnswer>('GET', `tenant/${SIDES[side].paths.returns}/${id}`)
  if (answer.ok && answer.data) return answer.data
  showToast(`خطأ: ${answer.ok ? 'تعذر تحميل بيانات المردود.' : answer.message}`, 'error')
  return undefined
}

async function openView(side: Side, id: string): Promise<void> {
  const returned = await loadReturn(side, id)
  if (!returned) return
  const texts = RETURNS[side]
  const { returnCalls: calls } = SIDES[side]
  const { return_number, status, subtotal, discount_amount, tax_amount, total_amount } = returned
  void openModal(
    html`${modalHeader({ title: `${texts.view} ${return_number}`, icon: 'return' })}
      <div class="modal-body">
        <div class="invoice-marks">${wordBadge(RETURN_STATES, status)}</div>
        ${facts(side, returned)}
        ${settlement(side, returned)}
        ${linesTable(side, returned)}
        <div class="invoice-sums">
          ${totalFigure('المجموع قبل الضريبة:', moneyText(subtotal))}
          ${totalFigure('الخصم المردود:', moneyText(discount_amount))}
          ${totalFigure('ضريبة القيمة المضافة:', moneyText(tax_amount))}
          ${totalFigure('صافي إجمالي المردود:', moneyText(total_amount), 'invoice-total')}
        </div>
      </div>
      <footer class="modal-footer">
        ${cancelButton('إغلاق')}
        <button type="button" class="btn" ${callOnClick(calls.print, id)}>${icon('print')}طباعة إشعار المردود</button>
        ${status === 'DRAFT' && hasMember(calls.post) && html`<button type="button" class="btn btn-primary" ${callOnClick(calls.post, id)}>اعتماد وترحيل المردود</button>`}
        ${status === 'POSTED' && mayReplace(side) && hasMember(calls.correct) && html`<button type="button" class="btn" ${callOnClick(calls.correct, id)}>${icon('edit')}تصحيح</button>`}
        ${status !== 'CANCELLED' && hasMember(calls.cancel) && html`<button type="button" class="btn btn-quiet text-danger" ${callOnClick(calls.cancel, id, return_number, status)}>${status === 'DRAFT' ? 'إلغاء المسودة' : 'إلغاء وعكس المردود'}</button>`}
      </footer>`,
    'modal-lg',
  )
}

function facts(side: Side, returned: ReturnAnswer): Html {
  const { party, partyLabel, unknownParty } = SIDES[side]
  return html`<dl class="facts">
    ${fact(partyLabel, returned[`${party}_name`] || unknownParty)}
    ${fact('الفاتورة الأصلية', returned.original_invoice_number)}
    ${fact('تاريخ المردود', returned.return_date)}
    ${fact(RETURNS[side].viewWarehouse, returned.warehouse_name)}
    ${fact('سبب الإرجاع:', returned.return_reason || 'غير محدد')}
  </dl>`
}

function settlement(side: Side, returned: ReturnAnswer): Html {
  const { settledCash, settledAccount, viewAccount, voucher } = RETURNS[side]
  const { refund_method, refund_account_name, refund_account_code, payment_voucher_id: id } = returned
  const inCash = refund_method === 'CASH'
  const entry = returned.journal_entry?.entry_number
  return notice(
    'info',
    'document',
    html`<b>طريقة التسوية:</b> ${inCash ? settledCash : settledAccount}${entry && ` [قيد اليومية: ${entry}]`}
      ${
        inCash &&
        html`<br>${viewAccount}${refund_account_name || 'الخزينة الرئيسية'}${refund_account_code && ` (${refund_account_code})`}
        ${returned.payment_voucher_number && ` — سند رقم: ${returned.payment_voucher_number}`}
        ${id && hasMember('openViewPaymentModal') && html`<button type="button" class="btn btn-sm" ${callOnClick('openViewPaymentModal', id)}>${icon('view')}${voucher}</button>`}`
      }`,
  )
}

function linesTable(side: Side, { lines }: ReturnAnswer): Html {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr>
      <th>الصنف</th><th>الكمية المرتجعة</th><th class="num">${RETURNS[side].rate}</th><th class="num">الخصم</th>
      <th class="num">الضريبة</th><th class="num">الإجمالي</th>
    </tr></thead>
    <tbody>${lines.map((line) => {
      const { base_quantity: base, quantity, conversion_factor, product_unit } = line
      const isPacked = numberOrZero(conversion_factor) > 1 || (base > 0 && base !== quantity)
      return html`<tr>
        <td><span class="strong">${line.product_name || line.description}</span>${line.product_code && html`<small class="cell-note code">${line.product_code}</small>`}</td>
        <td>${quantity} ${unitName(line.unit || 'قطعة')}${isPacked && html`<small class="cell-note">(${base} ${product_unit ? unitName(product_unit) : 'وحدة أساسية'})</small>`}</td>
        <td class="num">${priceText(unitPriceOf(side, line))}</td>
        <td class="num">${moneyText(line.discount_amount)}</td><td class="num">${moneyText(line.tax_amount)}</td>
        <td class="num strong">${moneyText(line.total_amount)}</td>
      </tr>`
    })}</tbody>
  </table></div>`
}

async function postReturn(side: Side, id: string): Promise<void> {
  const { askPost, donePosted } = RETURNS[side]
  if (!(await askToConfirm(askPost))) return
  const next = tabAfterAction<TradeTab>('returns')
  const dialog = document.querySelector('.modal-content')
  const answer = await submitWithToast(id, 'جارٍ ترحيل المردود...', () =>
    callApi('POST', `tenant/${SIDES[side].paths.returns}/${id}/post`),
  )
  if (!answer) return
  if (!answer.ok) return showToast(answer.message || 'فشل ترحيل المردود.', 'error')
  showToast(donePosted, 'success')
  if (dialog?.isConnected) closeModal(true)
  await tradeChanged(side, next(), SIDES[side].mutation('return', 'post'))
}

/** A draft has posted nothing, but its quantities are reserved on the invoice. */
const DRAFT_WARNING =
  'هذا المردود مسودة لم تُرحل: إلغاؤه لا يغير المخزون ولا الحسابات، وتعود كمياته متاحة للإرجاع من الفاتورة.'

async function openCancelling(side: Side, id: string, number: string, status: string): Promise<void> {
  const { cancelTitle, cancelWarning } = RETURNS[side]
  const isDraft = status === 'DRAFT'
  const record = `${SIDES[side].paths.returns}/${id}`
  const proposed = isDraft ? undefined : await loadProposedDay(record)
  if (!isDraft && !proposed) return
  const cancelled = await askToVoid({
    title: `${cancelTitle} (${number})`,
    warning: isDraft ? html`${DRAFT_WARNING}` : html`<b>تحذير:</b> ${cancelWarning}`,
    reason: html`placeholder="اكتب سبب إلغاء المردود..." data-missing="يرجى تحديد سبب الإلغاء."`,
    submit: isDraft ? 'إلغاء المسودة' : 'تأكيد الإلغاء وعكس القيود',
    path: `${record}/cancel`,
    day: proposed && goodsCancellationDayField(proposed, 'تاريخ إلغاء المردود'),
    defaultDay: proposed?.day,
    asRead: { status },
  })
  if (!cancelled) return
  showToast(cancelled.message, 'success')
  await tradeChanged(side, 'returns', isDraft ? null : SIDES[side].mutation('return', 'cancel'))
}

/**
 * Prints a credit or debit note as an invoice with nothing left to pay: what is not refunded is credited on account.
 */
export function buildPrintableReturnHtml(side: Side, returned: ReturnAnswer): string {
  const { return_number, return_date, return_reason, notes, refund_method, payment_voucher_status } = returned
  const isRefunded =
    returned.status === 'POSTED' && refund_method === 'CASH' && payment_voucher_status !== 'VOID'
  const printed = {
    ...returned,
    invoice_number: return_number,
    invoice_date: return_date,
    notes: `${return_reason ? `سبب الإرجاع: ${return_reason}. ` : ''}${notes ?? ''}`,
    paid_amount: isRefunded ? returned.refund_amount : 0,
    remaining_amount: 0,
  }
  return buildPrintableInvoiceHtml(printed, RETURNS[side].paper)
}

async function printReturn(side: Side, id: string) {
  const returned = await loadReturn(side, id)
  if (!returned) return undefined
  const { file, paperTitle } = RETURNS[side]
  const { return_number: number } = returned
  const text = buildPrintableReturnHtml(side, returned)
  return openReportPreview(text, `${file}_${safeFileName(number)}.pdf`, `${paperTitle} (${number})`)
}

const { sales, purchases } = SIDES

export const members = addMembers(
  withRight(sales.keys.view, {
    openViewSalesReturnModal: (id: string) => openView('sales', id),
    openSalesReturnPrintPreview: (id: string) => printReturn('sales', id),
  }),
  withRight(sales.keys.post, { postSalesReturn: (id: string) => postReturn('sales', id) }),
  withRight(sales.keys.cancel, {
    openCancelSalesReturnModal: (id: string, number: string, status: string) =>
      openCancelling('sales', id, number, status),
  }),
  withRight(purchases.keys.view, {
    openViewPurchaseReturnModal: (id: string) => openView('purchases', id),
    openPurchaseReturnPrintPreview: (id: string) => printReturn('purchases', id),
  }),
  withRight(purchases.keys.post, { postPurchaseReturn: (id: string) => postReturn('purchases', id) }),
  withRight(purchases.keys.cancel, {
    openCancelPurchaseReturnModal: (id: string, number: string, status: string) =>
      openCancelling('purchases', id, number, status),
  }),
)
