import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { Data } from './requests.ts'

// Signatures that the routes call. The bodies follow.
const notYet = (): never => {
  throw new Refusal('غير متاح بعد.')
}

export const getExpenses = (_companyId: string): object[] => notYet()
export const createExpense = (_ctx: Ctx, _data: Data): object => notYet()
