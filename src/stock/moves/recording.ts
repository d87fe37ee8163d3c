import { storedInstant } from '../../../core/dates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { type ConversionRule, canConvertUnits, getUnitArabicLabel } from '../../../core/units.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import { defaultWarehouse } from '../../ledger/chart/linked.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { expectedByCount, firstCountAfter, positionOfReversal } from '../days.ts'
import { quantityLeaving } from '../lastPack.ts'
import { shortage } from '../leftBehind.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { assertMovable } from '../products/goods.ts'
import { MISSING_PRODUCT, type Product, requireProductWithFreshCost } from '../products/products.ts'
import { readCounted } from '../quantities.ts'
import { availableStock, heldIn, stockHoldings, stockOfYear } from '../reading.ts'
import { assertActiveWarehouse, type Warehouse } from '../warehouses/warehouses.ts'
import { type MoveType, type NewStockMove, type WrittenStockMove, writeStockMove } from '../writer.ts'
import { withCostInYearOf } from '../yearCosts.ts'

/** A move as sent by a page or a trading document. Quantity and cost are per base unit of the product. */
export interface StockMoveData {
  productId?: unknown
  /** "IN", "OUT", "ADJUSTMENT" or "TRANSFER". */
  type?: unknown
  quantity?: unknown
  /** Defaults to the product's cost. */
  unitCost?: unknown
  /** Defaults to the company's default warehouse. */
  warehouseId?: unknown
  destinationWarehouseId?: unknown
  referenceType?: unknown
  referenceId?: unknown
  notes?: unknown
  /** The unit of the quantity. It must be convertible to the product's unit, but the quantity is not converted. */
  unit?: unknown
  conversionRules?: unknown
  lotId?: string | null
  /** As in `NewStockMove`. Documents that correct earlier moves set them. */
  inPlaceOf?: string | null
  firstIssueId?: string | null
  undoes?: string | null
  /**
   * Skips the check for sufficient stock. The caller writes further moves of the same goods and checks the result
   * itself.
   */
  isCheckedLater?: boolean
  date?: unknown
  createdAt?: unknown
}

const MOVE_TYPES: readonly MoveType[] = ['IN', 'OUT', 'ADJUSTMENT', 'TRANSFER']

/** Records a move entered by a user. Moves of documents can only be created by their documents. */
export function createManualMove(ctx: Ctx, data: StockMoveData): WrittenStockMove {
  const reference = textOf(data.referenceType) || 'MANUAL'
  if (reference !== 'MANUAL')
    throw new Refusal(
      `لا يمكن تسجيل حركة يدوية بمرجع من نوع (${reference}). تُسجل حركات المستندات من مستنداتها.`,
    )
  const product = findOwned<Product>('products', ctx.companyId, data.productId)
  if (product) assertMovable(product)
  assertActiveWarehouse(warehouseOf(ctx.companyId, data.warehouseId))
  assertActiveWarehouse(findOwned<Warehouse>('warehouses', ctx.companyId, data.destinationWarehouseId))
  // Only documents may set these fields, so they replace any values in the request.
  const documentFields = {
    lotId: null,
    inPlaceOf: null,
    firstIssueId: null,
    undoes: null,
    isCheckedLater: false,
  }
  return createStockMove(ctx, { ...data, ...documentFields })
}

/** Records one move after all checks. Trading documents move their goods through this function too. */
export function createStockMove(ctx: Ctx, data: StockMoveData): WrittenStockMove {
  const { companyId } = ctx
  const day = businessDate(data.date) ?? businessDate(data.createdAt) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'STOCK', day)
  // Read the stored row: `requireProductWithFreshCost` could reset the cost to that of the bill of materials, although
  // the document has just set another one.
  const product = requireOwned<Product>('products', companyId, data.productId, 'Product not found.')
  assertSameMeasure(product, data)
  const type = readType(data.type)
  const sentQuantity = type === 'ADJUSTMENT' ? readCounted(data.quantity) : readMoved(data.quantity)
  const warehouse = warehouseOf(companyId, data.warehouseId)
  const goods = { productId: product.id, warehouseId: warehouse?.id ?? null, quantity: sentQuantity }
  // If a count covers the reversed move, the reversal does not change the current stock either.
  const isCounted = positionOfReversal(companyId, data.undoes, day) !== undefined
  const leaves = (type === 'OUT' || type === 'TRANSFER') && !isCounted
  const move: NewStockMove = {
    productId: product.id,
    type,
    quantity: leaves ? quantityLeaving(companyId, goods, day) : sentQuantity,
    isCount: type === 'ADJUSTMENT',
    unitCost: numberOrZero(
      data.unitCost ??
        firstCountAfter(companyId, goods, day)?.unit_cost ??
        withCostInYearOf(companyId, day, requireProductWithFreshCost(companyId, product.id, MISSING_PRODUCT))
          .cost_price,
    ),
    warehouseId: warehouse?.id ?? null,
    destinationWarehouseId: type === 'TRANSFER' ? destinationOf(data, warehouse).id : null,
    date: day,
    fiscalYearId: resolveFiscalYearIdForDate(companyId, day),
    referenceType: textOf(data.referenceType) || 'MANUAL',
    referenceId: textOf(data.referenceId) || null,
    notes: textOf(data.notes),
    lotId: data.lotId,
    inPlaceOf: data.inPlaceOf,
    firstIssueId: data.firstIssueId,
    undoes: data.undoes,
    createdAt: storedInstant(data.createdAt),
  }
  if (isCounted || data.isCheckedLater || allowsNegativeStock(companyId, 'stockMove'))
    return writeStockMove(ctx, move)
  assertInStock(companyId, move, product, warehouse)
  return type === 'ADJUSTMENT' ? writeAdjustment(ctx, move) : writeStockMove(ctx, move)
}

function assertSameMeasure(product: Product, { unit, conversionRules }: StockMoveData): void {
  const rules = Array.isArray(conversionRules) ? (conversionRules as ConversionRule[]) : null
  if (!unit || canConvertUnits(product.unit || 'piece', unit, rules)) return
  throw new Refusal(
    `لا يمكن تسجيل حركة مخزنية بوحدة (${getUnitArabicLabel(unit)}) غير متوافقة مع وحدة المنتج (${getUnitArabicLabel(product.unit)}) لعدم وجود قاعدة تحويل.`,
  )
}

function readMoved(value: unknown): number {
  const quantity = round(value, 4)
  if (quantity > 0) return quantity
  throw new Refusal('كمية الحركة المخزنية يجب أن تكون أكبر من الصفر.')
}

function readType(value: unknown): MoveType {
  const type = MOVE_TYPES.find((known) => known === value)
  if (!type) throw new Refusal(`نوع الحركة المخزنية غير صالح. الأنواع المقبولة: ${MOVE_TYPES.join('، ')}.`)
  return type
}

function warehouseOf(companyId: string, id: unknown): Warehouse | undefined {
  return id
    ? requireOwned<Warehouse>('warehouses', companyId, id, 'المستودع غير موجود.')
    : defaultWarehouse<Warehouse>(companyId)
}

function destinationOf(data: StockMoveData, source: Warehouse | undefined): Warehouse {
  if (!source || !data.destinationWarehouseId) throw new Refusal('يجب تحديد مستودع المصدر ومستودع الوجهة.')
  if (source.id === data.destinationWarehouseId)
    throw new Refusal('لا يمكن التحويل لنفس المستودع. اختر مستودع وجهة مختلف.')
  return requireOwned<Warehouse>(
    'warehouses',
    source.company_id,
    data.destinationWarehouseId,
    'مستودع الوجهة غير موجود.',
  )
}

/** Writes a count or an adjustment. A back-dated one is refused if it makes the current stock negative. */
export function writeAdjustment(ctx: Ctx, move: NewStockMove): WrittenStockMove {
  const { companyId } = ctx
  const { productId, warehouseId, date, fiscalYearId } = move
  const held = () => availableStock(companyId, { productId, warehouseId, dateInYear: date, fiscalYearId })
  return db.transaction(() => {
    const before = held()
    const written = writeStockMove(ctx, move)
    const left = held()
    if (left >= 0 || left >= before) return written
    const { name } = requireProductWithFreshCost(companyId, productId, MISSING_PRODUCT)
    throw new Refusal(
      `لا يمكن تسجيل الجرد أو التسوية للصنف (${name}) بتاريخ ${move.date}، لأن رصيده الحالي سيصبح سالباً (${left}).`,
    )
  })
}

/**
 * Refuses to issue more than the warehouse has and, if the goods leave the company, more than all warehouses have
 * together. For a move dated before a count, the quantity that the books said before the count is enough.
 */
function assertInStock(
  companyId: string,
  move: NewStockMove,
  { name }: Product,
  warehouse: Warehouse | undefined,
): void {
  const { productId, type, quantity, fiscalYearId, date, inPlaceOf } = move
  if (type === 'IN' || type === 'ADJUSTMENT') return
  const goods = { productId, warehouseId: warehouse?.id ?? null }
  const holdings = fiscalYearId
    ? stockOfYear(companyId, { id: fiscalYearId }, { productId })
    : stockHoldings(companyId, { productId })
  const assertEnough = (available: number, where: string, warehouseId?: string) => {
    if (available >= quantity || (expectedByCount(companyId, goods, date, inPlaceOf) ?? 0) >= quantity) return
    throw shortage(
      companyId,
      { productId, fiscalYearId, warehouseId },
      `الرصيد المتاح من الصنف (${name})${where} غير كافٍ لإتمام العملية (الرصيد الحالي: ${available}، المطلوب: ${quantity}).`,
    )
  }
  if (warehouse)
    assertEnough(heldIn(holdings, warehouse.id), ` في (${warehouse.name || 'المستودع'})`, warehouse.id)
  if (type === 'OUT') assertEnough(heldIn(holdings), '')
}
