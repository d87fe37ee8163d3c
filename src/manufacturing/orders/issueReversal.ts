import { numberOrZero, round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { MOVE_DATE } from '../../db/stockDays.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { writeStockMove } from '../../stock/writer.ts'
import type { ProductionMaterialLine, ProductionOrder } from '../records.ts'
import { quantityText, readTextField, TOLERANCE } from '../requests.ts'
import { changeLine, storedLine } from './lines.ts'
import { giveBackToLot } from './lots.ts'
import { remainingInProduction } from './materials.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import { addToOrder, type ProductionOrderDetails } from './orders.ts'
import { takeFromWip } from './wip.ts'

/** A stock move that issued material to an order. */
export interface IssueMove {
  id: string
  /** The id of the order. */
  reference_id: string
  day: string
  move_number: string
  product_id: string
  warehouse_id: string
  quantity: number
  unit_cost: number
  lot_id: string | null
  /** The quantity already reversed. */
  reversed: number
}

interface Reversal {
  move: IssueMove
  line: ProductionMaterialLine
  quantity: number
  reason: string
  /** The order was cancelled. Otherwise the issue was a mistake, and its material never left. */
  wasAway?: boolean
}

/**
 * The notes of a reversal start with this text and the number of the reversed move. `issueMoves` finds
 * reversals by it.
 */
const REVERSAL_NOTE = 'عكس حركة صرف خامات رقم '
const ORDER_NOTE = ' لأمر الإنتاج'

const ISSUE_COLUMNS =
  'id, reference_id, day, move_number, product_id, warehouse_id, quantity, unit_cost, lot_id, reversed'

/**
 * Stock moves that issued material to orders, the oldest first. For many orders, name only the columns
 * needed.
 */
export function issueMoves<Row = IssueMove>(
  companyId: string,
  orderIds: readonly string[],
  columns = ISSUE_COLUMNS,
): Row[] {
  const { sql, params } = inList('reference_id', orderIds)
  const ofOrders = `company_id = ? AND ${sql} AND reference_type`
  return db.all<Row>(
    `WITH back AS MATERIALIZED (
       SELECT reference_id, notes, quantity FROM stock_moves WHERE ${ofOrders} = 'PRODUCTION_REVERSAL'
     ), issue AS (
       SELECT *, rowid AS written, ${MOVE_DATE('move')} AS day, (
           SELECT TOTAL(quantity) FROM back
           WHERE back.reference_id = move.reference_id AND INSTR(back.notes, ? || move.move_number || ?) = 1
         ) AS reversed
       FROM stock_moves move WHERE ${ofOrders} = 'PRODUCTION_ORDER' AND type = 'OUT'
     )
     SELECT ${columns} FROM issue ORDER BY created_at, written`,
    companyId,
    ...params,
    REVERSAL_NOTE,
    ORDER_NOTE,
    companyId,
    ...params,
  )
}

const REVERSAL: Movement<Reversal, object> = {
  operation: 'MATERIAL_REVERSAL',
  statuses: ['DRAFT', 'RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: ({ status }) => `لا يمكن عكس حركات صرف لأمر إنتاج بحالة (${status}).`,
  dateFields: ['date', 'reversalDate'],
  defaultDate: ({ start_date }, _ctx, { move: { day } }) =>
    start_date && start_date > day ? start_date : day,
  read(_ctx, order, data) {
    const move = namedMove(order, data)
    const asked = numberOrZero(data.quantity) || move.quantity
    if (asked < 0 || asked > move.quantity + TOLERANCE) {
      throw new Refusal(
        `كمية العكس (${quantityText(asked)}) غير صالحة. يجب أن تكون أكبر من الصفر ولا تتجاوز كمية الحركة الأصلية (${quantityText(move.quantity)}).`,
      )
    }
    const line = storedLine(order.id, move.product_id)
    const left = line && remainingInProduction(order, line)
    if (!left || asked > left.quantity + TOLERANCE)
      throw new Refusal('لا يمكن عكس كمية تتجاوز صافي الكمية المنصرفة حالياً لأمر الإنتاج.')
    // The part of the cost that is in finished goods is not returned.
    move.unit_cost = Math.min(move.unit_cost, round(left.cost / asked, 6))
    return { move, line, quantity: asked, reason: readTextField(data, 'reason') || 'عكس حركة صرف غير صحيحة' }
  },
  write(ctx, order, reversal, date) {
    const { day } = reversal.move
    if (date < day) throw new Refusal(`تاريخ العكس (${date}) لا يمكن أن يسبق تاريخ الصرف (${day}).`)
    return takeIssueBack(ctx, order, reversal, date)
  },
  event: 'PROD_MATERIAL_REVERSAL',
  details: (reversed) => reversed,
}

export function takeIssueBack(
  ctx: Ctx,
  order: ProductionOrder,
  { move, line, quantity, reason, wasAway }: Reversal,
  date: string,
): object {
  const { move_number, warehouse_id: warehouseId, lot_id } = move
  const unitCost = move.unit_cost
  writeStockMove(ctx, {
    type: 'IN',
    productId: move.product_id,
    quantity,
    unitCost,
    warehouseId,
    date,
    referenceType: 'PRODUCTION_REVERSAL',
    referenceId: order.id,
    notes: `${REVERSAL_NOTE}${move_number}${ORDER_NOTE} ${order.order_number}: ${reason}`,
    lotId: lot_id,
    undoes: move.id,
    wasAway,
  })
  giveBackToLot(lot_id, quantity)
  const revCost = quantity * unitCost
  changeLine(line, { issued_quantity: -quantity, consumed_quantity: -quantity, total_cost: -revCost })
  addToOrder(order.id, { material_cost: -revCost })
  takeFromWip(ctx, order, { event: 'MATERIAL_REVERSAL', amount: revCost, date, warehouseId })
  return { originalMoveNumber: move_number, reversedQuantity: quantity, revCost, reason }
}

/** Reverses a wrong issue with an opposite move. The issue itself stays recorded. */
export const reverseMaterialIssue = (ctx: Ctx, orderId: string, data: RequestData): ProductionOrderDetails =>
  postOrderMovement(ctx, orderId, REVERSAL, data)

/** The move named in the request, or the product's latest issue that was not reversed. */
function namedMove(order: ProductionOrder, data: RequestData): IssueMove {
  const moveId = readTextField(data, 'stockMoveId', 'moveId')
  const productId = readTextField(data, 'productId')
  const moves = issueMoves(order.company_id, [order.id])
  const move = moveId
    ? moves.find(({ id }) => id === moveId)
    : moves.findLast(({ product_id, reversed }) => product_id === productId && reversed === 0)
  if (!move) throw new Refusal('حركة صرف الخامات الأصلية المراد عكسها غير موجودة أو تم عكسها مسبقاً.')
  if (move.reversed > 0) throw new Refusal(`حركة الصرف (${move.move_number}) تم عكسها بالفعل مسبقاً.`)
  return move
}
