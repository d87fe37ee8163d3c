/** Keeps the costs that are stored with an order up to date after each movement. */
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { existingUserId } from '../../company/users.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { loadOrderCostingInputs, type OrderCostingInput } from '../costing/inputs.ts'
import {
  calculateProductionOrderCosting,
  costOrder,
  type ProductionOrderCosting,
} from '../costing/orderCosting.ts'
import type { CostAllocationType, ProductionOrder, ProductionOrderStatus } from '../records.ts'
import { addToWip } from './wip.ts'
import type { WipEvent } from './wipEntries.ts'

const STARTED_STATUSES: readonly ProductionOrderStatus[] = ['IN_PROGRESS', 'PARTIALLY_COMPLETED', 'COMPLETED']

/** Prefix of the ids of allocations that the system created itself. */
export const AUTOMATIC_ID_PREFIX = 'pca_auto_'

/** A cost that is allocated automatically, unless an allocation of one of the types in `unless` exists. */
interface AutomaticCost {
  idPrefix: string
  type: CostAllocationType
  unless: readonly CostAllocationType[]
  event: WipEvent
  amount(costing: ProductionOrderCosting): number
  /** Hours behind the amount, if the cost is based on hours. */
  hours?(order: ProductionOrder): number
  description: string
  notes: string
}

const AUTOMATIC_COSTS: readonly AutomaticCost[] = [
  {
    idPrefix: `${AUTOMATIC_ID_PREFIX}lab_`,
    type: 'LABOR',
    unless: ['LABOR'],
    event: 'DIRECT_LABOR',
    amount: ({ actualLaborCost }) => actualLaborCost,
    hours: ({ actual_labor_hours }) => actual_labor_hours,
    description: 'تحميل تكلفة الأجور المباشرة آلياً',
    notes: 'تحميل آلي من محرك التكاليف ومعايير التشغيل',
  },
  {
    idPrefix: `${AUTOMATIC_ID_PREFIX}ovh_`,
    type: 'OVERHEAD',
    unless: ['OVERHEAD', 'MACHINE'],
    event: 'OVERHEAD',
    amount: ({ actualTotalOverheadCost }) => actualTotalOverheadCost,
    description: 'تحميل الأعباء الصناعية غير المباشرة آلياً',
    notes: 'تحميل آلي من محرك التكاليف ومراكز التكلفة',
  },
]

/**
 * Updates the costs stored on an order; its work in progress is changed only by movements. Never throws,
 * because the movement that it follows is already booked.
 */
export function syncProductionOrderCosts(
  ctx: Ctx,
  orderId: string,
  date: string,
): ProductionOrderCosting | undefined {
  try {
    ensureAutomaticCostAllocations(ctx, orderId, date, STARTED_STATUSES)
    const costing = calculateProductionOrderCosting(ctx.companyId, orderId)
    updateRow('production_orders', orderId, costColumns(costing))
    return costing
  } catch (error) {
    console.error('[Manufacturing] Error syncing production order costs:', error)
    return undefined
  }
}

/**
 * Updates the stored costs of orders, and the variances recorded at their closing, after the cost of their
 * materials was corrected.
 */
export function refreshCosts(companyId: string, orderIds: readonly string[]): void {
  for (const [id, input] of loadOrderCostingInputs(companyId, orderIds)) {
    const costing = costOrder(input)
    updateRow('production_orders', id, costColumns(costing))
    const closings = db.all<{ id: string }>(
      'SELECT id FROM production_cost_variances WHERE production_order_id = ?',
      id,
    )
    for (const closing of closings)
      updateRow('production_cost_variances', closing.id, variancesOf(input.order, costing))
  }
}

/** Variances from the plan, as recorded when an order is closed. */
export const variancesOf = (
  { order_number }: Pick<ProductionOrder, 'order_number'>,
  costing: ProductionOrderCosting,
) => {
  const { materialVariance, laborVariance, overheadVariance, scrapVariance, costVariance } = costing
  return {
    material_usage_variance: materialVariance,
    labor_rate_variance: laborVariance,
    overhead_variance: overheadVariance,
    scrap_variance: scrapVariance,
    total_variance: costVariance,
    explanation: `إقفال أمر التصنيع ${order_number}: انحراف خامات (${materialVariance}) وهالك (${scrapVariance}) وإجمالي (${costVariance})`,
  }
}

const costColumns = (costing: ProductionOrderCosting) => ({
  material_cost: costing.actualDirectMaterialCost,
  actual_material_cost: costing.actualDirectMaterialCost,
  packaging_cost: costing.actualPackagingCost,
  labor_cost: costing.actualLaborCost,
  actual_labor_cost: costing.actualLaborCost,
  machine_cost: costing.actualMachineCost,
  actual_machine_cost: costing.actualMachineCost,
  overhead_cost: costing.actualTotalOverheadCost,
  actual_overhead_cost: costing.actualTotalOverheadCost,
  other_direct_cost: costing.actualOtherDirectCost,
  scrap_cost: costing.actualScrapCost,
  actual_scrap_cost: costing.actualScrapCost,
  total_cost: costing.totalActualProductionCost,
  total_actual_cost: costing.totalActualProductionCost,
  unit_cost: costing.costPerGoodFinishedUnit,
  final_unit_cost: costing.costPerGoodFinishedUnit,
  variance_cost: costing.costVariance,
})

/**
 * Allocates labour and overhead to an order that has none, by its bill and cost centre. An allocation that
 * cannot be booked is rolled back, and the next movement tries again.
 */
export function ensureAutomaticCostAllocations(
  ctx: Ctx,
  orderId: string,
  date: string,
  statuses: readonly ProductionOrderStatus[] = ['RELEASED', ...STARTED_STATUSES],
): void {
  const input = loadOrderCostingInputs(ctx.companyId, [orderId]).get(orderId)
  if (!input || !statuses.includes(input.order.status)) return
  const costing = costOrder(input)
  for (const cost of AUTOMATIC_COSTS) {
    const amount = cost.amount(costing)
    if (amount <= 0 || isAllocated(input, cost)) continue
    try {
      db.savepoint(() => allocate(ctx, input.order, cost, amount, date))
    } catch (error) {
      console.error(`[Manufacturing] Could not post auto ${cost.type} GL entry:`, (error as Error).message)
    }
  }
}

const isAllocated = ({ allocations }: OrderCostingInput, { unless }: AutomaticCost): boolean =>
  unless.some(
    (type) =>
      allocations
        .filter(({ cost_type }) => cost_type.toUpperCase() === type)
        .reduce((sum, { amount }) => sum + amount, 0) > 0,
  )

function allocate(ctx: Ctx, order: ProductionOrder, cost: AutomaticCost, amount: number, date: string): void {
  const { idPrefix, type, event, description, notes } = cost
  const quantity = cost.hours?.(order) || 1
  insertRow('production_cost_allocations', {
    id: newRowId(idPrefix, 'production_cost_allocations', 8),
    company_id: ctx.companyId,
    production_order_id: order.id,
    cost_type: type,
    description,
    quantity,
    rate: round(amount / quantity, bookDecimals(ctx.companyId)),
    amount,
    cost_center_id: order.cost_center_id,
    journal_entry_id: addToWip(ctx, order, { event, amount, date }),
    notes,
    allocated_by: existingUserId(ctx.user.id),
  })
}
