import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Data, Filters } from '../requests.ts'
import type { TradeSide } from '../sides.ts'

// Signatures that the routes call. The bodies follow.
const notYet = (): never => {
  throw new Refusal('غير متاح بعد.')
}

export const searchInvoicesForReturn = (_companyId: string, _side: TradeSide, _filters: Filters): object[] =>
  notYet()
export const getInvoiceReturnableItems = (_companyId: string, _side: TradeSide, _invoice: string): object =>
  notYet()
export const getReturns = (_companyId: string, _side: TradeSide, _filters: Filters): object[] => notYet()
export const getReturn = (_companyId: string, _side: TradeSide, _id: string): object | undefined => notYet()
export const createReturn = (_ctx: Ctx, _side: TradeSide, _data: Data): object => notYet()
export const postReturn = (_ctx: Ctx, _side: TradeSide, _id: string): object => notYet()
export const cancelReturn = (_ctx: Ctx, _side: TradeSide, _id: string, _reason: unknown): object => notYet()
