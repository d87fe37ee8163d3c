import { storedNow } from '../../../core/dates.ts'
import { readNumber, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { existingUserId } from '../../company/users.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { createLot } from '../../stock/lots/lots.ts'
import { registerSerial } from '../../stock/lots/serials.ts'
import type { Warehouse } from '../../stock/warehouses/warehouses.ts'
import { type WrittenStockMove, writeStockMove } from '../../stock/writer.ts'
import { type FinishedGoodsReceipt, newRecordId, type ProductionOrderStatus } from '../records.ts'
import { quantityText, readField, readOptionalAmount, readTextField, TOLERANCE } from '../requests.ts'
import { ensureAutomaticCostAllocations } from './costSync.ts'
import { closeWith } from './ending.ts'
import { costUsedFor, remainingInProduction } from './materials.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import type { ProductionOrderDetails } from './orders.ts'
import { heldInWip, takeFromWip } from './wip.ts'

interface Receipt {
  quantity: number
  rejected: number
  warehouseId: string
  isFinal: boolean
  data: RequestData
}

interface Received {
  quantity: number
  rejectedQuantity: number
  newProducedQuantity: number
  status: ProductionOrderStatus
  warehouseId: string
}

const NOTHING_ISSUED =
  'لا يمكن استلام المنتج التام قبل صرف المواد الخام المطلوبة. يرجى صرف الخامات لأمر الإنتاج أولاً.'

const RECEIPT: Movement<Receipt, Received> = {
  operation: 'FG_RECEIPT',
  statuses: ['IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: ({ status }) =>
    status === 'DRAFT' || status === 'RELEASED'
      ? NOTHING_ISSUED
      : `لا يمكن استلام منتج تام لأمر إنتاج بحالة (${status}). يجب أن يكون الأمر قيد التشغيل (IN_PROGRESS) أو مكتمل جزئياً (PARTIALLY_COMPLETED).`,
  dateFields: ['date', 'receiptDate'],
  read({ companyId }, order, data) {
    const quantity = readQuantity(order, data)
    const rejected = readOptionalAmount(data, 'rejectedQuantity') ?? 0
    const warehouseId = readTextField(data, 'warehouseId') || order.destination_warehouse_id
    if (!warehouseId) throw new Refusal('يجب تحديد مستودع استلام المنتج التام.')
    const missing = 'مستودع استلام المنتج التام المحدد غير موجود.'
    requireOwned<Warehouse>('warehouses', companyId, warehouseId, missing)
    const isFinal = Boolean(data.markAsCompleted || data.isFinalReceipt)
    return { quantity, rejected, warehouseId, isFinal, data }
  },
  write(ctx, order, receipt, date) {
    const { quantity, rejected, warehouseId, isFinal } = receipt
    // Before `absorbCost`, so that the goods take their share of labour and overhead as well.
    ensureAutomaticCostAllocations(ctx, order.id, date)
    const cost = absorbCost(order, quantity)
    const unitCost = cost / quantity
    const { id: stock_move_id } = enterStock(ctx, order, receipt, unitCost, date)
    const lotId = registerUnits(ctx, order, receipt)
    if (rejected > 0) recordRejected(ctx, order, receipt, lotId)
    insertReceipt(ctx, order, receipt, cost, { receipt_date: date, stock_move_id })

    const newProducedQuantity = round(order.produced_quantity + quantity, 4)
    const isDone = isFinal || newProducedQuantity >= order.target_quantity - TOLERANCE
    const status = isDone ? 'COMPLETED' : 'PARTIALLY_COMPLETED'
    updateRow('production_orders', order.id, {
      produced_quantity: newProducedQuantity,
      unit_cost: unitCost,
      status,
      completed_at: isDone ? storedNow() : undefined,
    })
    takeFromWip(ctx, order, { event: 'FG_RECEIPT', amount: cost, date, warehouseId })
    if (isFinal) closeWith(ctx, order.id, date)
    return { quantity, rejectedQuantity: rejected, newProducedQuantity, status, warehouseId }
  },
  event: 'PROD_FG_RECEIPT',
  details: (received) => received,
  changesCosts: true,
}

/** Receives finished goods into stock, at their share of the order's cost so far. */
export const receiveFinishedGoods = (ctx: Ctx, orderId: string, data: RequestData): ProductionOrderDetails =>
  postOrderMovement(ctx, orderId, RECEIPT, data)

/** Refuses more than the issued materials are enough for. */
function readQuantity(order: ProductionOrderDetails, data: RequestData): number {
  const { materialIssues, has_issued_materials, wip_cost, produced_quantity, max_authorized_produced } = order
  const hasStarted = materialIssues.length > 0 ? has_issued_materials : wip_cost > TOLERANCE
  if (!hasStarted) throw new Refusal(NOTHING_ISSUED)
  const quantity = readNumber(data.quantity)
  if (!(quantity > 0)) throw new Refusal('الكمية المستلمة من الإنتاج التام يجب أن تكون رقماً أكبر من الصفر.')
  const needsMaterials = materialIssues.some(({ planned_quantity }) => planned_quantity > 0)
  const receivable = max_authorized_produced - produced_quantity
  // The refusal may round this up, and what it names must be accepted.
  const shown = Math.max(0, receivable).toFixed(2)
  if (needsMaterials && quantity > Math.max(receivable + TOLERANCE, Number(shown)))
    throw new Refusal(
      `الكمية المطلوب استلامها (${quantityText(quantity)}) تتجاوز الكمية المغطاة بالمواد الخام المنصرفة حالياً (${shown}). يرجى صرف كميات إضافية من المواد الخام أولاً.`,
    )
  return quantity
}

/**
 * Returns the cost that received goods take out of work in progress, and adds their share of each material to
 * its `used_cost`. The cost of a material is spread over the pieces that the issued quantity is enough for,
 * all other costs over the pieces still to be made. The last goods take everything that is left, and `used_cost` stays as
 * it is.
 */
function absorbCost(order: ProductionOrderDetails, quantity: number): number {
  const held = heldInWip(order.id)
  const remaining = order.target_quantity - order.produced_quantity
  if (quantity >= remaining - TOLERANCE) return held
  let ofMaterials = 0
  let ofOtherCosts = held
  for (const line of order.materialIssues) {
    const used = costUsedFor(order, line, quantity)
    if (used > 0) updateRow('production_material_issues', line.id, { used_cost: line.used_cost + used })
    ofMaterials += used
    ofOtherCosts -= remainingInProduction(order, line).cost
  }
  const share = ofMaterials + (ofOtherCosts * quantity) / remaining
  return round(Math.min(held, Math.max(0, share)), bookDecimals(order.company_id))
}

function enterStock(
  ctx: Ctx,
  order: ProductionOrderDetails,
  { quantity, warehouseId }: Receipt,
  unitCost: number,
  date: string,
): WrittenStockMove {
  return writeStockMove(ctx, {
    type: 'IN',
    productId: order.product_id,
    quantity,
    unitCost,
    warehouseId,
    date,
    referenceType: 'PRODUCTION_ORDER',
    referenceId: order.id,
    notes: `استلام منتج تام من أمر الإنتاج ${order.order_number}`,
  })
}

/** Creates the lot and the serial numbers sent with the receipt. Returns the id of the lot. */
function registerUnits(ctx: Ctx, order: ProductionOrderDetails, receipt: Receipt): string | null {
  const { quantity, warehouseId, data } = receipt
  const { product_id: productId, id: productionOrderId, order_number } = order
  const lotNumber = readTextField(data, 'lotNumber')
  const origin = { productId, warehouseId, productionOrderId }
  const lotId = lotNumber
    ? createLot(ctx, {
        ...origin,
        lotNumber,
        expDate: readField(data, 'expDate'),
        initialQuantity: quantity,
        notes: `تشغيلة إنتاج تام من أمر الإنتاج ${order_number}`,
      }).id
    : null
  const serialNumbers = readField(data, 'serialNumbers')
  for (const serialNumber of Array.isArray(serialNumbers) ? serialNumbers : []) {
    registerSerial(ctx, {
      ...origin,
      serialNumber,
      lotId,
      notes: `رقم تسلسلي منتج تام من أمر ${order_number}`,
    })
  }
  return lotId
}

function recordRejected(
  ctx: Ctx,
  order: ProductionOrderDetails,
  receipt: Receipt,
  lotId: string | null,
): void {
  const { quantity, rejected, data } = receipt
  insertRow('qc_inspections', {
    id: newRecordId('qc_inspections'),
    company_id: ctx.companyId,
    production_order_id: order.id,
    lot_id: lotId,
    product_id: order.product_id,
    inspected_quantity: quantity + rejected,
    accepted_quantity: quantity,
    rejected_quantity: rejected,
    defect_category: readTextField(data, 'defectCategory') || 'PRODUCTION_DEFECT',
    status: 'PARTIAL',
    notes:
      readTextField(data, 'rejectedNotes') ||
      `وحدات معيبة تالفة أثناء استلام أمر الإنتاج ${order.order_number}`,
    inspector_id: existingUserId(ctx.user.id),
  })
}

function insertReceipt(
  ctx: Ctx,
  order: ProductionOrderDetails,
  receipt: Receipt,
  cost: number,
  moved: Pick<FinishedGoodsReceipt, 'receipt_date' | 'stock_move_id'>,
): void {
  const { quantity, rejected, warehouseId, data } = receipt
  const lotNumber = readField(data, 'lotNumber')
  insertRow('production_finished_goods_receipts', {
    id: newRecordId('production_finished_goods_receipts'),
    company_id: ctx.companyId,
    production_order_id: order.id,
    warehouse_id: warehouseId,
    product_id: order.product_id,
    quantity,
    rejected_quantity: rejected,
    unit_cost: cost / quantity,
    total_cost: cost,
    lot_number: typeof lotNumber === 'string' && lotNumber ? lotNumber : null,
    notes: textOf(data.notes) || null,
    received_by: existingUserId(ctx.user.id),
    ...moved,
  })
}
