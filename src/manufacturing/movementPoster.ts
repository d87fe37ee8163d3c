import { nowUtc } from '../../core/dates.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { businessDate } from '../http/dates.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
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
import { readField } from './requests.ts'

export const MISSING_ORDER = 'أمر الإنتاج غير موجود.'

/*
 * A movement changes the stock or the costs of a production order: an issue of materials, a return, a receipt
 * and so on. Each one is an `OrderMovement` in one of the files of `orders/`, and `postOrderMovement`
 * (`orders/movement.ts`) runs them all.
 */

/** What differs between the movements. */
export interface OrderMovement<Order, Input, Result> {
  /** Set only if a page may send the movement twice; the request then carries an idempotency key. */
  operation?: IdempotentOperationType
  /** The refusal if the order does not exist. */
  missing?: string
  /** Statuses in which the order accepts the movement. In all others it is refused with `wrongStatus`. */
  statuses: readonly ProductionOrderStatus[]
  wrongStatus(order: Order): string
  /** Request fields for the date, in camel case; they take precedence over `date`. */
  dateFields?: readonly string[]
  /** Date if the request has none; by default the order's start date. */
  defaultDate?(order: Order, ctx: Ctx, input: Input): string | null
  /** Reads and checks the request. Refuse here, before anything is written. */
  read(ctx: Ctx, order: Order, data: RequestData): Input
  /** Writes stock, order, rows and journal entry, inside one transaction. */
  write(ctx: Ctx, order: Order, input: Input, date: string): Result
  event?: ManufacturingAuditEvent
  /** Details for the audit trail. */
  details?(result: Result, order: Order): object
  /** Whether the order's costs must be recomputed afterwards. */
  changesCosts?: boolean
}

/** Functions of `orders/`, passed in because that folder imports this module. */
export interface OrderAccess<Order> {
  getProductionOrder(companyId: string, id: string): Order | undefined
  /** Must not throw, because the movement is already booked. `date` is the movement's. */
  syncProductionOrderCosts(ctx: Ctx, orderId: string, date: string): unknown
}

/**
 * Creates the function that posts every movement of an order. It checks status, date and idempotency key,
 * then writes in one transaction. A repeated request gets the first answer again, even if the order has
 * changed since.
 */
export function createMovementPoster<Order extends ProductionOrder>(orders: OrderAccess<Order>) {
  return function postOrderMovement<Input, Result>(
    ctx: Ctx,
    orderId: string,
    movement: OrderMovement<Order, Input, Result>,
    data: RequestData = ctx.body,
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

/** The date from the request, otherwise the movement's default, otherwise today in UTC. */
function movementDate<Order extends ProductionOrder, Input>(
  ctx: Ctx,
  order: Order,
  input: Input,
  data: RequestData,
  {
    dateFields = [],
    defaultDate = ({ start_date }) => start_date,
  }: Pick<OrderMovement<Order, Input, never>, 'dateFields' | 'defaultDate'>,
): string {
  return (
    businessDate(readField(data, ...dateFields, 'date')) ??
    businessDate(defaultDate(order, ctx, input)) ??
    nowUtc().slice(0, 10)
  )
}
