export { createPayment } from './creation.ts'
export { getPayment, getPayments, type Voucher } from './reading.ts'
export { voidPayment } from './voiding.ts'
