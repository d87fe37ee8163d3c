import { storedNow } from '../../../core/dates.ts'
import { keepsStock } from '../../../core/itemTypes.ts'
import { readNumber, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { unitName } from '../../../core/units.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { availableOn } from '../../stock/days.ts'
import { quantityLeaving } from '../../stock/lastPack.ts'
import { shortage } from '../../stock/leftBehind.ts'
import { allowsNegativeStock } from '../../stock/negativeStock.ts'
import type { Product } from '../../stock/products/products.ts'
import { causeOf, rememberStockBefore } from '../../stock/transactionChanges.ts'
import type { Warehouse } from '../../stock/warehouses/warehouses.ts'
import { writeStockMove } from '../../stock/writer.ts'
import { withCostInYearOf } from '../../stock/yearCosts.ts'
import { productsNamed } from '../products.ts'
import { newRecordId, type ProductionOrder } from '../records.ts'
import { linesOf, quantityText, readOptionalAmount, readTextField, TOLERANCE } from '../requests.ts'
import { changeLine, storedLine } from './lines.ts'
import { takeFromLot } from './lots.ts'
import { type Movement, postOrderMovement } from './movement.ts'
import { addToOrder, type ProductionOrderDetails } from './orders.ts'
import { addToWip } from './wip.ts'

interface Item {
  product: Product
  quantity: number
  unitCost: number
  isCostSaid: boolean
  lotId: string
  notes: string
}

interface Issue {
  warehouse: Warehouse
  items: (Omit<Item, 'unitCost' | 'isCostSaid'> & { unitCost?: number })[]
  allowsNegative: boolean
}

const ISSUE: Movement<Issue, { totalIssuedCost: number; itemsCount: number }> = {
  operation: 'MATERIAL_ISSUE',
  statuses: ['RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
  wrongStatus: ({ status }) =>
    `لا يمكن صرف خامات لأمر إنتاج بحالة (${status}). يجب أن يكون الأمر مطلقاً (RELEASED) أو قيد التشغيل (IN_PROGRESS).`,
  dateFields: ['date', 'issueDate'],
  read({ companyId }, order, data) {
    const warehouseId = readTextField(data, 'warehouseId') || order.source_warehouse_id
    if (!warehouseId) throw new Refusal('يجب تحديد مستودع صرف الخامات.')
    return {
      warehouse: requireOwned<Warehouse>(
        'warehouses',
        companyId,
        warehouseId,
        'مستودع صرف الخامات المحدد غير موجود.',
      ),
      items: readItems(order, data),
      allowsNegative: allowsNegativeStock(companyId, 'stockMove'),
    }
  },
  write(ctx, order, issue, date) {
    const { warehouse, allowsNegative } = issue
    if (!allowsNegative) assertAvailable(issue, date)
    const items = issue.items.map(({ unitCost, ...item }) => ({
      ...item,
      unitCost: unitCost ?? withCostInYearOf(ctx.companyId, date, item.product).cost_price,
      isCostSaid: unitCost !== undefined,
    }))
    for (const item of items) issueItem(ctx, order, item, issue, date)
    const total = items.reduce((sum, { quantity, unitCost }) => sum + quantity * unitCost, 0)
    addToOrder(order.id, { material_cost: total })
    updateRow('production_orders', order.id, {
      status: 'IN_PROGRESS',
      started_at: order.started_at ?? storedNow(),
    })
    addToWip(ctx, order, { event: 'MATERIAL_ISSUE', amount: total, date, warehouseId: warehouse.id })
    return { totalIssuedCost: total, itemsCount: items.length }
  },
  event: 'PROD_MATERIAL_ISSUE',
  details: (issued) => issued,
  changesCosts: true,
}

/** Issues materials to an order: the listed items, or everything that it still lacks. */
export const issueMaterialsToProduction = (
  ctx: Ctx,
  orderId: string,
  data: RequestData,
): ProductionOrderDetails => postOrderMovement(ctx, orderId, ISSUE, data)

function readItems(order: ProductionOrderDetails, data: RequestData): Issue['items'] {
  const lines = linesOf(data.items)
  const wanted = lines.length > 0 ? lines.map(wantedItem) : missingItems(order)
  const products = productsNamed(
    order.company_id,
    wanted.map(({ productId }) => productId),
  )
  const items = wanted
    .filter(({ quantity }) => quantity > 0)
    .map(({ productId, ...item }) => {
      const product = products.get(productId)
      if (!product) throw new Refusal(`المادة الخام (${productId}) غير مسجلة في قائمة المنتجات.`)
      return { ...item, product }
    })
  if (items.length === 0) throw new Refusal('لا توجد مواد أو كميات مطلوب صرفها لأمر الإنتاج.')
  return items
}

function wantedItem(line: RequestData) {
  const quantity = readNumber(line.quantity)
  if (!(quantity >= 0)) throw new Refusal('كميات المواد المطلوب صرفها يجب أن تكون أرقاماً موجبة.')
  return {
    productId: readTextField(line, 'productId', 'rawMaterialId'),
    quantity,
    unitCost: readOptionalAmount(line, 'unitCost'),
    lotId: readTextField(line, 'lotId'),
    notes: textOf(line.notes),
  }
}

const missingItems = ({ materialIssues }: ProductionOrderDetails) =>
  materialIssues
    .filter(({ remaining_to_issue }) => remaining_to_issue > TOLERANCE)
    .map(({ product_id, remaining_to_issue }) => ({
      productId: product_id,
      quantity: remaining_to_issue,
      unitCost: undefined,
      lotId: '',
      notes: 'صرف تلقائي للمتبقي من الخامات المخططة',
    }))

/** Deducts each item before checking the next, because several may name the same product. */
function assertAvailable({ items, warehouse }: Issue, date: string): void {
  const { company_id, id: warehouseId } = warehouse
  const products = new Set(items.map(({ product }) => product.id))
  const left = new Map(
    [...products].map((productId) => [productId, availableOn(company_id, { productId, warehouseId }, date)]),
  )
  for (const { product, quantity } of items.filter(({ product }) => keepsStock(product))) {
    const { id, name } = product
    const unit = unitName(product.unit)
    const available = left.get(id) ?? 0
    const leaves = quantityLeaving(company_id, { productId: id, warehouseId, quantity }, date)
    if (leaves > available + TOLERANCE) {
      throw shortage(
        company_id,
        { productId: id, warehouseId, dateInYear: date },
        `الرصيد المتاح من (${name}) في مستودع (${warehouse.name}) غير كافٍ لإتمام عملية الصرف. الرصيد الحالي: ${quantityText(available)} ${unit}، الكمية المطلوب صرفها: ${quantityText(quantity)} ${unit}.`,
      )
    }
    left.set(id, available - quantity)
  }
}

function issueItem(
  ctx: Ctx,
  order: ProductionOrder,
  item: Item,
  { warehouse, allowsNegative }: Issue,
  date: string,
): void {
  const { product, quantity, unitCost, isCostSaid, lotId } = item
  if (lotId) takeFromLot(product, lotId, quantity, allowsNegative)
  // Also for services: they have no stock move, but their issue credits the stock account. The settlement
  // corrects that account for products that are registered here.
  rememberStockBefore(causeOf(ctx, date), product.id)
  const goods = { productId: product.id, warehouseId: warehouse.id, quantity }
  if (keepsStock(product))
    writeStockMove(ctx, {
      ...goods,
      type: 'OUT',
      quantity: quantityLeaving(ctx.companyId, goods, date),
      unitCost,
      isCostSaid,
      date,
      referenceType: 'PRODUCTION_ORDER',
      referenceId: order.id,
      notes: `صرف خامات لأمر الإنتاج ${order.order_number}`,
      lotId: lotId || null,
    })
  const cost = quantity * unitCost
  const line = storedLine(order.id, product.id)
  if (line) {
    // Until the first issue, `total_cost` holds the planned cost.
    const planned = line.issued_quantity > 0 ? 0 : line.total_cost
    changeLine(line, {
      issued_quantity: quantity,
      consumed_quantity: quantity,
      total_cost: cost - planned,
    })
  } else insertUnplanned(order, item, warehouse)
}

const insertUnplanned = (order: ProductionOrder, item: Item, warehouse: Warehouse): void =>
  insertRow('production_material_issues', {
    id: newRecordId('production_material_issues'),
    production_order_id: order.id,
    product_id: item.product.id,
    warehouse_id: warehouse.id,
    planned_quantity: 0,
    issued_quantity: round(item.quantity, 4),
    consumed_quantity: round(item.quantity, 4),
    unit_cost: item.unitCost,
    total_cost: item.quantity * item.unitCost,
    status: 'COMPLETED',
    notes: item.notes || 'صرف إضافي',
  })
