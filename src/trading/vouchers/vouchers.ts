/*
 * Receipts and payments. `creation.ts` records them: `counterpart.ts` finds party, account and invoice in the request,
 * and `settlement.ts` distributes the amount over open invoices. `voiding.ts` undoes both.
 */
export { createPayment } from './creation.ts'
export { getPayment, getPayments, paymentList, type Voucher } from './reading.ts'
export { voidPayment, voucherToUndo } from './voiding.ts'
