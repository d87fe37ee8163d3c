import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Data } from '../requests.ts'
import type { TradeSide } from '../sides.ts'
import type { InvoiceAnswer } from './reading.ts'

const notYet = (): never => {
  throw new Refusal('غير متاح بعد.')
}

export const postInvoice = (_ctx: Ctx, _side: TradeSide, _name: string, _data: Data): InvoiceAnswer =>
  notYet()
