import { storedNow } from '../../../core/dates.ts'
import { existingUserId } from '../../company/users.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { nearestDayInYears } from '../../ledger/fiscal/missingYear.ts'
import { recomputeCost } from '../../stock/cost.ts'
import { productsMovedBy } from '../../stock/products/goods.ts'
import { recordEvent } from '../audit.ts'
import { calculateProductionOrderCosting, type ProductionOrderCosting } from '../costing/orderCosting.ts'
import { newRecordId, type ProductionCostAllocation } from '../records.ts'
import { readTextField, TOLERANCE } from '../requests.ts'
import { AUTOMATIC_ID_PREFIX, variancesOf } from './costSync.ts'
import { issueMoves, takeIssueBack } from './issueReversal.ts'
import { storedLine } from './lines.ts'
import { hasReturnsOrScrap, netWithoutScrap } from './materials.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import { addToOrder, type ProductionOrderDetails, requireProductionOrder } from './orders.ts'
import { averageIssueCost } from './returns.ts'
import { heldInWip, takeFromWip } from './wip.ts'

const NO_COSTS = {
  wip_cost: 0,
  material_cost: 0,
  packaging_cost: 0,
  labor_cost: 0,
  machine_cost: 0,
  overhead_cost: 0,
  other_direct_cost: 0,
  scrap_cost: 0,
  total_cost: 0,
  unit_cost: 0,
  variance_cost: 0,
}

const CANCELLATION: Movement<string, string> = {
  statuses: ['DRAFT', 'RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: () => 'لا يمكن إلغاء أمر إنتاج مكتمل ومغلق نهائياً.',
  dateFields: ['date', 'cancellationDate'],
  // Today, or the nearest day in a fiscal year if today lies in none.
  defaultDate: (_order, { companyId, clientLocalDate }) => nearestDayInYears(companyId, clientLocalDate),
  read(_ctx, { produced_quantity }, data) {
    if (produced_quantity > 0)
      throw new Refusal('لا يمكن إلغاء أمر الإنتاج بعد استلام كميات مصنعة تامة الصنع.')
    return readTextField(data, 'reason', 'cancellationReason') || 'إلغاء أمر الإنتاج بناء على طلب المستخدم'
  },
  write(ctx, order, reason, date) {
    returnMaterials(ctx, order, reason, date)
    undoAutomaticCosts(ctx, order, date)
    // The remaining cost produced nothing, so it becomes an expense.
    takeFromWip(ctx, order, { event: 'VARIANCE_FLUSH', amount: heldInWip(order.id), date })
    updateRow('production_orders', order.id, {
      ...NO_COSTS,
      status: 'CANCELLED',
      cancelled_at: storedNow(),
      ended_on: date,
      cancelled_by: existingUserId(ctx.user.id) ?? null,
      cancellation_reason: reason,
    })
    // Materials returned earlier do not move here, but their cost must now be computed as if they had never
    // been issued.
    const moved = productsMovedBy(ctx.companyId, order.id)
    for (const { product_id: productId } of order.materialIssues)
      if (moved.has(productId)) recomputeCost(ctx, { productId, date })
    return reason
  },
  event: 'PROD_ORDER_CANCEL',
  details: (reason, { order_number: orderNumber }) => ({ orderNumber, reason }),
}

/** Cancels an order that has produced nothing. Unused materials go back to their warehouses. */
export function cancelProductionOrder(ctx: Ctx, orderId: string, data: RequestData): ProductionOrderDetails {
  const order = requireProductionOrder(ctx.companyId, orderId)
  return order.status === 'CANCELLED' ? order : postOrderMovement(ctx, orderId, CANCELLATION, data)
}

/** Reverses the rest of each issue, as far as its material was neither returned nor scrapped. */
function returnMaterials(ctx: Ctx, order: ProductionOrderDetails, reason: string, date: string): void {
  for (const move of issueMoves(order.company_id, [order.id])) {
    const line = storedLine(order.id, move.product_id)
    const quantity = line ? Math.min(move.quantity - move.reversed, netWithoutScrap(line)) : 0
    if (!line || quantity <= TOLERANCE) continue
    if (hasReturnsOrScrap(line)) move.unit_cost = averageIssueCost(order, move.product_id)
    const reversal = {
      move,
      line,
      quantity,
      reason: `إلغاء أمر الإنتاج ${order.order_number}: ${reason}`,
      wasAway: true,
    }
    const reversed = takeIssueBack(ctx, order, reversal, date)
    recordEvent(ctx, 'PROD_MATERIAL_REVERSAL', 'production_order', order.id, reversed)
  }
  db.run(
    `UPDATE production_material_issues SET issued_quantity = 0, consumed_quantity = 0, total_cost = 0,
       status = 'PENDING', updated_at = datetime('now') WHERE production_order_id = ?`,
    order.id,
  )
}

/** Removes the labour and overhead that the system allocated itself. Allocations entered by users stay. */
function undoAutomaticCosts(ctx: Ctx, order: ProductionOrderDetails, date: string): void {
  const automatic = db.all<ProductionCostAllocation>(
    'DELETE FROM production_cost_allocations WHERE production_order_id = ? AND id GLOB ? RETURNING *',
    order.id,
    `${AUTOMATIC_ID_PREFIX}*`,
  )
  for (const { amount, journal_entry_id } of automatic) {
    if (journal_entry_id) takeFromWip(ctx, order, { event: 'ALLOCATION_REVERSAL', amount, date })
    else addToOrder(order.id, { wip_cost: -amount })
  }
}

const closingDetails = (
  { costVariance: totalVariance }: ProductionOrderCosting,
  { order_number: orderNumber, produced_quantity: producedQuantity }: ProductionOrderDetails,
) => ({ orderNumber, totalVariance, producedQuantity })

const CLOSING: Movement<ProductionOrderCosting, ProductionOrderCosting> = {
  missing: 'أمر التصنيع غير موجود.',
  statuses: ['COMPLETED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: ({ status }) => `لا يمكن إقفال أمر تصنيع بحالة (${status}).`,
  dateFields: ['date', 'closeDate'],
  defaultDate: ({ end_date, start_date }) => end_date || start_date,
  read({ companyId }, { id, status, produced_quantity }) {
    if (status !== 'COMPLETED' && produced_quantity <= 0)
      throw new Refusal('لا يمكن إقفال أمر التصنيع قبل استلام أي كمية من المنتج التام المصنع.')
    return calculateProductionOrderCosting(companyId, id)
  },
  write(ctx, order, costing, date) {
    insertRow('production_cost_variances', {
      id: newRecordId('production_cost_variances'),
      production_order_id: order.id,
      company_id: ctx.companyId,
      ...variancesOf(order, costing),
      flushed_cost: heldInWip(order.id),
    })
    // Take out the exact remainder, because the ledger would keep any difference for good.
    takeFromWip(ctx, order, { event: 'VARIANCE_FLUSH', amount: heldInWip(order.id), date })
    updateRow('production_orders', order.id, {
      status: 'COMPLETED',
      wip_cost: 0,
      variance_cost: costing.costVariance,
      completed_at: order.completed_at ?? storedNow(),
      // The first closing has written off the materials. A later one only adds costs that came in since.
      ended_on: order.ended_on ?? date,
    })
    return costing
  },
  event: 'PROD_ORDER_CLOSE',
  details: closingDetails,
}

/** Closes an order inside the movement that completes it. */
export function closeWith(ctx: Ctx, orderId: string, date: string): void {
  const order = requireProductionOrder(ctx.companyId, orderId)
  const costing = CLOSING.write(ctx, order, order.costing, date)
  recordEvent(ctx, 'PROD_ORDER_CLOSE', 'production_order', orderId, closingDetails(costing, order))
}

/**
 * Closes an order whose production has ended: records its variances and expenses what is left in work in
 * progress.
 */
export const closeProductionOrder = (
  ctx: Ctx,
  orderId: string,
  data: RequestData = {},
): ProductionOrderDetails => postOrderMovement(ctx, orderId, CLOSING, data)
