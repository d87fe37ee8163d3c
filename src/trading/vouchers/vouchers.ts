import type { InternalApproval } from '../../access/approval.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Data } from '../requests.ts'

// Signatures that the routes and the invoices call. The bodies follow.
const notYet = (): never => {
  throw new Refusal('غير متاح بعد.')
}

export interface Voucher {
  id: string
  voucher_number: string
  [fact: string]: unknown
}

export const getPayments = (_companyId: string, _type?: string): Voucher[] => notYet()
export const getPayment = (_companyId: string, _id: string): Voucher | undefined => notYet()
/** With an internal approval the voucher follows from a document that has been approved already. */
export const createPayment = (_ctx: Ctx, _data: Data, _internal?: InternalApproval): Voucher => notYet()
export const voidPayment = (
  _ctx: Ctx,
  _id: string,
  _reason: unknown,
  _internal?: InternalApproval,
): Voucher => notYet()
