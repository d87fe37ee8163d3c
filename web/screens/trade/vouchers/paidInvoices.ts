/** The invoices that a voucher has paid, on screen and on paper. */
import { sum } from '../../../../core/aggregates.ts'
import { formatPaymentDescription } from '../../../../core/paymentDescription.ts'
import type { PaidInvoice } from '../../../../src/trading/vouchers/allocations.ts'
import type { VoucherAnswer } from '../../../../src/trading/vouchers/reading.ts'
import { getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import { roundDec } from '../../../frame/index.ts'
import { type Html, html, type Insert } from '../../../kit/index.ts'
import { remainingOf } from '../lists/state.ts'

/** The rest of the amount, which went to the party's account. */
const onAccountOf = ({ amount, paid_invoices: invoices }: VoucherAnswer): number =>
  roundDec(amount - sum(invoices, 'allocated_amount', getDecimalPlaces()))

/** Whether the amount was divided among invoices, or between an invoice and the party's account. */
export const isSplit = (voucher: VoucherAnswer): boolean => {
  const { length = 0 } = voucher.paid_invoices ?? []
  return length > 1 || (length === 1 && onAccountOf(voucher) > 0)
}

export const describeSplit = (voucher: VoucherAnswer): string =>
  formatPaymentDescription({
    ...voucher,
    resolved_invoice_number: voucher.paid_invoices.map(({ invoice_number }) => invoice_number).join('، '),
  })

/** The head and body of a table. The caller adds the table element, and may turn the numbers into links. */
export function paidInvoices(
  voucher: VoucherAnswer,
  nameOf = ({ invoice_number }: PaidInvoice): Insert => html`<bdi>${invoice_number}</bdi>`,
): Html {
  const onAccount = onAccountOf(voucher)
  return html`<thead><tr><th>الفواتير المسددة بالسند</th><th>تاريخ الفاتورة</th><th class="num">إجمالي الفاتورة</th><th class="num">المسدد بهذا السند</th
      ><th class="num">المتبقي المطلوب</th></tr></thead>
    <tbody>${voucher.paid_invoices.map(
      (invoice) => html`<tr><td>${nameOf(invoice)}</td><td><bdi>${invoice.invoice_date}</bdi></td>
        <td class="num">${moneyText(invoice.total_amount)}</td><td class="num"><b>${moneyText(invoice.allocated_amount)}</b></td>
        <td class="num">${moneyText(remainingOf(invoice))}</td></tr>`,
    )}
    ${onAccount > 0 && html`<tr><td colspan="3">دفعة على الحساب</td><td class="num"><b>${moneyText(onAccount)}</b></td><td></td></tr>`}</tbody>`
}
