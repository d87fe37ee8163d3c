import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { isReferenced } from '../../db/schema.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { cancellationDay, type DocumentToUndo } from '../../ledger/fiscal/cancellationDay.ts'
import { availableOn, positionOfReversal } from '../../stock/days.ts'
import { shortage } from '../../stock/leftBehind.ts'
import type { ProductLot } from '../../stock/lots/lots.ts'
import type { Serial } from '../../stock/lots/serials.ts'
import { changeLotQuantity } from '../../stock/lots/shares.ts'
import { writeStockMove } from '../../stock/writer.ts'
import type { FinishedGoodsReceipt } from '../records.ts'
import { quantityText, readOptionalAmount, readTextField, TOLERANCE } from '../requests.ts'
import { eventsOf, replayEvents } from './materialHistory.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import type { ProductionOrderDetails } from './orders.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { addToWip } from './wip.ts'

interface WrongReceipt {
  receipt: FinishedGoodsReceipt
  /** How many pieces were really ready. They are received instead; 0 for none. */
  correctQuantity: number
  lot: ProductLot | undefined
  serials: Serial[]
  reason: string
}

/** What `cancellationDay` needs to know about the latest receipt of an order. */
export const receiptToUndo = (
  { id, receipts: [latest] }: ProductionOrderDetails,
  today: string,
): DocumentToUndo => ({ id, date: latest?.receipt_date ?? today, gate: 'PRODUCTION_ORDER' })

const REVERSAL: Movement<WrongReceipt, object> = {
  operation: 'FG_REVERSAL',
  statuses: ['PARTIALLY_COMPLETED', 'IN_PROGRESS', 'COMPLETED'],
  wrongStatus: ({ status }) => `لا يمكن عكس استلام منتج تام لأمر إنتاج بحالة (${status}).`,
  defaultDate: (order, ctx) => cancellationDay(ctx, receiptToUndo(order, ctx.clientLocalDate)),
  read(_ctx, order, data) {
    const receipt = latestReceipt(order, data)
    const quantity = readOptionalAmount(data, 'quantity') ?? 0
    if (quantity >= receipt.quantity)
      throw new Refusal(`الكمية الصحيحة يجب أن تكون أقل من المستلمة (${quantityText(receipt.quantity)}).`)
    const lot = lotOf(receipt)
    const serials = serialsOf(receipt)
    if ((lot && lot.quantity_available < receipt.quantity - TOLERANCE) || serials.some(hasLeft))
      throw new Refusal('لا يمكن عكس الاستلام: خرجت وحدات من تشغيلته أو من أرقامه التسلسلية.')
    return {
      receipt,
      correctQuantity: quantity,
      lot,
      serials,
      reason: readTextField(data, 'reason') || 'استلام مسجل بالخطأ',
    }
  },
  write(ctx, order, mistake, date) {
    const { receipt, correctQuantity, reason } = mistake
    const { quantity, total_cost: amount, warehouse_id: warehouseId, receipt_date: receivedOn } = receipt
    if (receivedOn && date < receivedOn)
      throw new Refusal(`تاريخ العكس (${date}) لا يمكن أن يسبق تاريخ الاستلام (${receivedOn}).`)
    const day = removeFromStock(ctx, order, mistake, date)
    deleteUnits(mistake)
    recomputeUsedCost(order)
    addToWip(ctx, order, { event: 'FG_REVERSAL', amount, date, warehouseId })
    reopen(ctx, order, date)
    db.run('DELETE FROM production_finished_goods_receipts WHERE id = ?', receipt.id)
    const produced_quantity = Math.max(0, round(order.produced_quantity - quantity, 4))
    const status = produced_quantity > TOLERANCE ? 'PARTIALLY_COMPLETED' : 'IN_PROGRESS'
    updateRow('production_orders', order.id, {
      produced_quantity,
      status,
      completed_at: null,
      ended_on: null,
    })
    if (correctQuantity > 0) {
      const { lot_number: lotNumber, notes } = receipt
      // An order that was closed before it was complete is closed again.
      const markAsCompleted =
        order.status === 'COMPLETED' && order.produced_quantity < order.target_quantity - TOLERANCE
      const instead = { quantity: correctQuantity, warehouseId, lotNumber, notes, date: day, markAsCompleted }
      receiveFinishedGoods(ctx, order.id, instead)
    }
    return { quantity, amount, receivedOn, reason }
  },
  event: 'PROD_FG_REVERSAL',
  details: (reversed) => reversed,
  changesCosts: true,
}

/**
 * Reverses a wrong receipt: its goods leave stock, and their cost returns to work in progress. If fewer
 * pieces were ready, these are received instead, because they may already be sold.
 */
export const reverseFinishedGoodsReceipt = (
  ctx: Ctx,
  orderId: string,
  data: RequestData,
): ProductionOrderDetails => postOrderMovement(ctx, orderId, REVERSAL, data)

/** Only the latest receipt can be reversed, because each takes its cost from what earlier ones left. */
function latestReceipt({ receipts }: ProductionOrderDetails, data: RequestData): FinishedGoodsReceipt {
  const [latest] = receipts
  const id = readTextField(data, 'receiptId')
  if (!latest) throw new Refusal('لا يوجد استلام لمنتج تام على هذا الأمر لعكسه.')
  if (id && id !== latest.id) {
    const isKnown = receipts.some((receipt) => receipt.id === id)
    throw new Refusal(isKnown ? 'اعكس الاستلام الأحدث أولاً.' : 'الاستلام المحدد غير موجود على هذا الأمر.')
  }
  return latest
}

const lotOf = ({ company_id, product_id, production_order_id, lot_number }: FinishedGoodsReceipt) =>
  db.get<ProductLot>(
    `SELECT * FROM product_lots WHERE company_id = ? AND product_id = ? AND production_order_id = ? AND lot_number = ?`,
    company_id,
    product_id,
    production_order_id,
    lot_number,
  )

/** Serial numbers registered with the receipt or after it. */
const serialsOf = ({ company_id, production_order_id, received_at }: FinishedGoodsReceipt): Serial[] =>
  db.all<Serial>(
    `SELECT * FROM product_serials WHERE company_id = ? AND production_order_id = ?
       AND unixepoch(created_at) >= unixepoch(?) - 1`,
    company_id,
    production_order_id,
    received_at,
  )

const hasLeft = ({ status }: Serial): boolean => status !== 'IN_STOCK'

/**
 * Returns the day for the receipt of the correct quantity: the wrong receipt's own day if a later stock count
 * already included its goods, otherwise the day of the reversal.
 */
function removeFromStock(
  ctx: Ctx,
  order: ProductionOrderDetails,
  { receipt, correctQuantity, reason }: WrongReceipt,
  date: string,
): string {
  const { companyId } = ctx
  const {
    product_id: productId,
    warehouse_id: warehouseId,
    quantity,
    unit_cost,
    stock_move_id: undoes,
  } = receipt
  const goods = { productId, warehouseId }
  const available = availableOn(companyId, goods, date)
  const counted = positionOfReversal(companyId, undoes, date)?.date
  if (!counted && available < quantity - correctQuantity - TOLERANCE)
    throw shortage(
      companyId,
      { ...goods, dateInYear: date },
      `لا يمكن عكس الاستلام: المتاح في المستودع من المنتج (${quantityText(available)}) أقل من الكمية المستلمة (${quantityText(quantity)}).`,
    )
  writeStockMove(ctx, {
    type: 'OUT',
    productId,
    warehouseId,
    quantity,
    unitCost: unit_cost,
    date,
    referenceType: 'FINISHED_GOODS_REVERSAL',
    referenceId: order.id,
    undoes,
    notes: `عكس استلام منتج تام من أمر الإنتاج ${order.order_number}: ${reason}`,
  })
  return counted ?? date
}

/**
 * Deletes the lot, serial numbers and inspection of goods that were never made, because the correct receipt
 * may use the same numbers.
 */
function deleteUnits({ receipt, lot, serials }: WrongReceipt): void {
  for (const { id } of serials) {
    db.run('DELETE FROM serial_lifecycle_events WHERE serial_id = ?', id)
    db.run('DELETE FROM product_serials WHERE id = ?', id)
  }
  if (receipt.rejected_quantity > 0)
    db.run(
      `DELETE FROM qc_inspections WHERE id = (SELECT id FROM qc_inspections WHERE production_order_id = ?
         AND accepted_quantity = ? AND rejected_quantity = ? ORDER BY inspected_at DESC, rowid DESC LIMIT 1)`,
      receipt.production_order_id,
      receipt.quantity,
      receipt.rejected_quantity,
    )
  if (!lot) return
  if (isReferenced(db, 'product_lots', lot.id)) changeLotQuantity(lot.id, -receipt.quantity)
  else db.run('DELETE FROM product_lots WHERE id = ?', lot.id)
}

/** Recomputes `used_cost` without the reversed receipt. */
function recomputeUsedCost(order: ProductionOrderDetails): void {
  for (const line of order.materialIssues) {
    const { used_cost } = replayEvents(order, line, eventsOf(order, line.product_id)).line
    updateRow('production_material_issues', line.id, { used_cost })
  }
}

/** Returns the cost written off at closing to work in progress, and deletes the recorded variances. */
function reopen(ctx: Ctx, order: ProductionOrderDetails, date: string): void {
  const closings = db.all<{ flushed_cost: number }>(
    'DELETE FROM production_cost_variances WHERE production_order_id = ? RETURNING flushed_cost',
    order.id,
  )
  for (const { flushed_cost: amount } of closings)
    addToWip(ctx, order, { event: 'VARIANCE_REVERSAL', amount, date })
}
