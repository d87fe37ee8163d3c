import { nowUtc } from '../../core/dates.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { businessDate } from '../http/dates.ts'
import { Refusal } from '../http/refusal.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { type ManufacturingAuditEvent, recordEvent } from './audit.ts'
import {
  checkIdempotency,
  type IdempotentOperationType,
  keyOf,
  saveAnswer,
  saveIdempotency,
} from './idempotency.ts'
import type { ProductionOrder, ProductionOrderStatus } from './records.ts'
import { type Data, sent } from './requests.ts'

export const MISSING_ORDER = 'أمر الإنتاج غير موجود.'

/** What sets one movement of production orders apart from the others. */
export interface OrderMovement<Order, Input, Result> {
  /** Only where a page may send the movement twice. */
  operation?: IdempotentOperationType
  missing?: string
  /** The states in which an order takes the movement, and what is said in any other. */
  statuses: readonly ProductionOrderStatus[]
  wrongStatus(order: Order): string
  /** Fields that may name its day, in camel case, before `date`. */
  dateFields?: readonly string[]
  /** Its day where none is sent, if that is not the day on which the order starts. */
  defaultDate?(order: Order, ctx: Ctx, input: Input): string | null
  /** Reads and checks the request. All refusals belong here, before the first write. */
  read(ctx: Ctx, order: Order, data: Data): Input
  /** Writes stock, order, rows and entry, in one transaction. */
  write(ctx: Ctx, order: Order, input: Input, date: string): Result
  event?: ManufacturingAuditEvent
  /** What the audit trail keeps of it. */
  details?(result: Result, order: Order): object
  /** Whether the order's costs follow from it. */
  changesCosts?: boolean
}

/** What the movements ask of the orders, which stand above this frame. */
export interface Orders<Order> {
  getProductionOrder(companyId: string, id: string): Order | undefined
  /** Never raises: by then the movement is booked. The date is that of the movement. */
  syncProductionOrderCosts(ctx: Ctx, orderId: string, date: string): unknown
}

/**
 * Makes the one road that all movements of orders take. A request that was booked before gets its first answer
 * again, whatever has become of the order since.
 */
export function movementsOf<Order extends ProductionOrder>(orders: Orders<Order>) {
  return function postOrderMovement<Input, Result>(
    ctx: Ctx,
    orderId: string,
    movement: OrderMovement<Order, Input, Result>,
    data: Data = ctx.body,
  ): Order {
    const { companyId } = ctx
    const { event, missing = MISSING_ORDER } = movement
    const view = () => orders.getProductionOrder(companyId, orderId)
    const order = view()
    if (!order) throw new Refusal(missing)

    const key = keyOf(companyId, orderId, movement.operation, data)
    const booked = key && checkIdempotency<Order>(key)
    if (booked) return booked.answer ?? order

    if (!movement.statuses.includes(order.status)) throw new Refusal(movement.wrongStatus(order))
    const input = movement.read(ctx, order, data)
    const date = movementDate(ctx, order, input, data, movement)
    assertOpenFor(ctx, 'PRODUCTION_ORDER', date)
    db.transaction(() => {
      if (key) saveIdempotency(key)
      const result = movement.write(ctx, order, input, date)
      if (event) recordEvent(ctx, event, 'production_order', orderId, movement.details?.(result, order) ?? {})
    })

    if (movement.changesCosts) orders.syncProductionOrderCosts(ctx, orderId, date)
    const answer = view() ?? order
    if (key) saveAnswer(key, answer)
    return answer
  }
}

/** The day of a movement: the one that is sent, else as a rule that on which the order starts, else today in UTC. */
function movementDate<Order extends ProductionOrder, Input>(
  ctx: Ctx,
  order: Order,
  input: Input,
  data: Data,
  {
    dateFields = [],
    defaultDate = ({ start_date }) => start_date,
  }: Pick<OrderMovement<Order, Input, never>, 'dateFields' | 'defaultDate'>,
): string {
  return (
    businessDate(sent(data, ...dateFields, 'date')) ??
    businessDate(defaultDate(order, ctx, input)) ??
    nowUtc().slice(0, 10)
  )
}
