import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { existingUserId } from '../../company/users.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { productsMovedBy } from '../../stock/products/goods.ts'
import type { Product } from '../../stock/products/products.ts'
import { causeOf, rememberStockBefore } from '../../stock/transactionChanges.ts'
import type { Warehouse } from '../../stock/warehouses/warehouses.ts'
import { writeStockMove } from '../../stock/writer.ts'
import { determineReturnOrReversalValuation } from '../costing/returnValuation.ts'
import { productsNamed } from '../products.ts'
import { newRecordId, type ProductionMaterialLine, type ProductionOrder } from '../records.ts'
import { linesOf, quantityText, readOptionalAmount, readTextField, TOLERANCE } from '../requests.ts'
import { changeLine, storedLine } from './lines.ts'
import { giveBackToLot, lotsOfReturn } from './lots.ts'
import { remainingInProduction } from './materials.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import { addToOrder, type ProductionOrderDetails } from './orders.ts'
import { takeFromWip } from './wip.ts'

interface Item {
  product: Product
  quantity: number
  /** By default the cost at which the goods were issued. */
  unitCost: number | undefined
  notes: string
}

interface Return {
  warehouseId: string
  items: Item[]
}

const RETURN: Movement<Return, { totalReturnedCost: number; itemsCount: number }> = {
  operation: 'MATERIAL_RETURN',
  statuses: ['RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: ({ status }) => `لا يمكن إرجاع خامات لأمر إنتاج بحالة (${status}).`,
  dateFields: ['date', 'returnDate'],
  read({ companyId }, order, data) {
    const warehouseId = readTextField(data, 'warehouseId') || order.source_warehouse_id
    if (!warehouseId) throw new Refusal('يجب تحديد المستودع المستلم للمواد المرتجعة.')
    const missing = 'المستودع المحدد للمواد المرتجعة غير موجود.'
    requireOwned<Warehouse>('warehouses', companyId, warehouseId, missing)
    return { warehouseId, items: readItems(companyId, data) }
  },
  write(ctx, order, { items, warehouseId }, date) {
    const costs = items.map((item) => returnItem(ctx, order, item, warehouseId, date))
    const total = costs.reduce((sum, cost) => sum + cost, 0)
    addToOrder(order.id, { material_cost: -total })
    takeFromWip(ctx, order, { event: 'MATERIAL_RETURN', amount: total, date, warehouseId })
    return { totalReturnedCost: total, itemsCount: items.length }
  },
  event: 'PROD_MATERIAL_RETURN',
  details: (returned) => returned,
  changesCosts: true,
}

/** Returns unused materials to a warehouse. */
export const returnMaterialsFromProduction = (
  ctx: Ctx,
  orderId: string,
  data: RequestData,
): ProductionOrderDetails => postOrderMovement(ctx, orderId, RETURN, data)

function readItems(companyId: string, data: RequestData): Item[] {
  const lines = linesOf(data.items)
  const wanted = (lines.length > 0 ? lines : [data]).filter(({ quantity }) => numberOrZero(quantity) > 0)
  const nameOf = (line: RequestData) => readTextField(line, 'productId', 'rawMaterialId')
  if (wanted.length === 0 || (lines.length === 0 && !nameOf(data)))
    throw new Refusal('لا توجد مواد أو كميات محددة للإرجاع للمستودع.')
  const products = productsNamed(companyId, wanted.map(nameOf))
  return wanted.map((line) => {
    const product = products.get(nameOf(line))
    if (!product) throw new Refusal(`الصنف (${nameOf(line)}) غير مسجل في قائمة المنتجات.`)
    return {
      product,
      quantity: numberOrZero(line.quantity),
      unitCost: readOptionalAmount(line, 'unitCost'),
      notes: textOf(line.notes),
    }
  })
}

/** Returns the value of the returned goods. */
function returnItem(
  ctx: Ctx,
  order: ProductionOrderDetails,
  item: Item,
  warehouseId: string,
  date: string,
): number {
  const { product, quantity } = item
  const { line, cost: left } = returnableLine(order, item)
  const unitCost = item.unitCost ?? Math.min(averageIssueCost(order, product.id), round(left / quantity, 6))
  const isGoods = productsMovedBy(ctx.companyId, order.id).has(product.id)
  rememberStockBefore(causeOf(ctx, date), product.id)
  for (const { lot_id, quantity: share } of lotsOfReturn(order.id, product.id, quantity)) {
    const goods = {
      productId: product.id,
      quantity: share,
      unitCost,
      warehouseId,
      date,
      referenceType: 'PRODUCTION_RETURN',
      referenceId: order.id,
      notes: `إرجاع خامات غير مستخدمة من أمر الإنتاج ${order.order_number}`,
      lotId: lot_id,
    }
    const move = isGoods ? writeStockMove(ctx, { ...goods, type: 'IN' }) : undefined
    giveBackToLot(lot_id, share)
    insertRow('production_material_returns', {
      id: newRecordId('production_material_returns'),
      company_id: ctx.companyId,
      production_order_id: order.id,
      warehouse_id: warehouseId,
      product_id: product.id,
      quantity: share,
      unit_cost: unitCost,
      total_cost: share * unitCost,
      stock_move_id: move?.id,
      notes: item.notes || 'إرجاع خامات غير مستخدمة',
      returned_by: existingUserId(ctx.user.id),
    })
  }
  const cost = quantity * unitCost
  changeLine(line, { returned_quantity: quantity, consumed_quantity: -quantity, total_cost: -cost })
  return cost
}

/**
 * The material's line and the cost of what is left in production. Refuses more than that, because materials
 * in finished goods cannot be returned.
 */
function returnableLine(
  order: ProductionOrderDetails,
  { product, quantity }: Item,
): { line: ProductionMaterialLine; cost: number } {
  const line = storedLine(order.id, product.id)
  if (!line || line.issued_quantity <= 0)
    throw new Refusal(`لم يتم صرف أي كمية من الصنف (${product.name}) لأمر الإنتاج هذا ليتم إرجاعها.`)
  const { quantity: open, cost } = remainingInProduction(order, line)
  if (quantity <= open + TOLERANCE) return { line, cost }
  throw new Refusal(
    `لا يمكن إرجاع كمية (${quantityText(quantity)}) أكبر من صافي الكمية المنصرفة (${quantityText(open)}) للصنف (${product.name}) من أمر الإنتاج.`,
  )
}

/** Average unit cost of a material that is still in production. */
export const averageIssueCost = (
  { company_id, id }: Pick<ProductionOrder, 'company_id' | 'id'>,
  productId: string,
): number =>
  determineReturnOrReversalValuation(company_id, {
    referenceType: 'PRODUCTION_ORDER',
    referenceId: id,
    productId,
  }).unitCost
