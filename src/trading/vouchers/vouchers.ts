export { createPayment } from './creation.ts'
export { getPayment, getPayments, paymentList, type Voucher } from './reading.ts'
export { voidPayment } from './voiding.ts'
