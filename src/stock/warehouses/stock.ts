/** What is in stock in a warehouse, for its stock report and for the forms of its documents. */
import { sum } from '../../../core/aggregates.ts'
import { addDays } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { and, containing, inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import {
  type FiscalYear,
  getEffectiveFiscalYear,
  resolveFiscalYearIdForDate,
} from '../../ledger/fiscal/context.ts'
import { expectedByCounts, undoneQuantitiesAfter } from '../days.ts'
import { goodsLeftBehind } from '../leftBehind.ts'
import { KEEPS_STOCK } from '../products/lowStock.ts'
import { NEGLIGIBLE_QUANTITY } from '../products/productWarehouses.ts'
import { availableStock, balancesBefore, stockOfYear } from '../reading.ts'
import { withCostsOfYear } from '../yearCosts.ts'
import { namedWarehouses } from './warehouses.ts'

interface Product {
  id: string
  name: string
  sku: string | null
  barcode: string | null
  category: string | null
  unit: string | null
  pack_unit: string | null
  pieces_per_pack: number
  cost_price: number
  sale_price: number
  min_quantity: number
  /** Whether the product is assigned to the warehouse. */
  is_assigned: number
  /** The stored total over all fiscal years; null if the product was never in the warehouse. */
  stored_total: number | null
  keeps_stock: number
}

interface Held {
  quantity: number
  last_move?: Move
}

interface Move {
  id: string
  created_at: string
  move_number: string | null
  type: string
}

const STATES = {
  OUT_OF_STOCK: 'نفد من المخزون',
  LOW_STOCK: 'رصيد منخفض',
  IN_STOCK: 'متوفر',
} as const

/** Decimals of the total quantity, in which products of different units are added up. */
const UNITS_DECIMALS = 2

/**
 * All products that are, were or should be in a warehouse, in the viewed fiscal year or in that of `date`.
 * `held_on_day` is the quantity that a count of `date` should find.
 */
export function getWarehouseStock(companyId: string, warehouseId: string, date?: string) {
  const warehouse = namedWarehouses(companyId).find(({ id }) => id === warehouseId)
  if (!warehouse) throw new Refusal('المستودع غير موجود.')
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const heldOf = stockLookup(companyId, warehouseId, year)
  const leftOf = leftBehindLookup(companyId, warehouseId, year)
  const heldOnDay = date && year && stockOnDayLookup(companyId, warehouseId, year, date)
  const decimals = bookDecimals(companyId)
  const items = productsOf(companyId, warehouseId, year)
    .filter((product) => isListed(product, heldOf(product)))
    .map((product) => ({
      ...stockLine(product, heldOf(product), decimals),
      left_stock: leftOf(product)?.quantity ?? 0,
      held_on_day: heldOnDay ? heldOnDay(product) : heldOf(product).quantity,
    }))
  const countOf = (status: keyof typeof STATES) => items.filter((item) => item.stock_status === status).length
  return {
    warehouse: {
      ...warehouse,
      products_count: items.filter(({ quantity }) => quantity > NEGLIGIBLE_QUANTITY).length,
      total_stock_quantity: sum(items, 'quantity', 4),
    },
    items,
    summary: {
      itemsCount: items.length,
      totalQuantity: sum(items, 'quantity', UNITS_DECIMALS),
      totalValue: sum(items, 'total_value', decimals),
      inStockCount: countOf('IN_STOCK'),
      lowStockCount: countOf('LOW_STOCK'),
      outOfStockCount: countOf('OUT_OF_STOCK'),
    },
  }
}

/** Whether the list shows a product. Services appear only if some stock is left from before they became services. */
const isListed = (
  { is_assigned, stored_total, keeps_stock }: Product,
  { quantity, last_move }: Held,
): boolean => (keeps_stock ? Boolean(is_assigned || stored_total !== null || last_move) : quantity !== 0)

function stockLine(product: Product, { quantity, last_move }: Held, decimals: number) {
  const { min_quantity, cost_price } = product
  const isLow = min_quantity > 0 && quantity <= min_quantity
  const stock_status = quantity <= 0 ? 'OUT_OF_STOCK' : isLow ? 'LOW_STOCK' : 'IN_STOCK'
  return {
    product_id: product.id,
    product_sku: product.sku,
    barcode: product.barcode,
    product_name: product.name,
    product_category: product.category,
    product_unit: product.unit,
    cost_price,
    sale_price: product.sale_price,
    min_quantity,
    quantity,
    total_value: round(Math.max(0, quantity) * cost_price, decimals),
    stock_status,
    stock_status_label: STATES[stock_status],
    last_movement_date: last_move?.created_at ?? null,
    last_movement_ref: last_move?.move_number ?? null,
    last_movement_type: last_move?.type ?? null,
  }
}

/** The products to choose from for a receipt or an issue. An issue offers only those available on its day. */
export function getWarehouseVoucherProducts(
  companyId: string,
  warehouseId: string,
  { type = 'RECEIPT', search = '', date }: { type?: string; search?: string; date?: string } = {},
) {
  if (!findOwned('warehouses', companyId, warehouseId)) throw new Refusal('المستودع المحدد غير موجود.')
  const offered = and(
    { sql: 'product.is_active = 1', params: [] },
    containing(['product.name', 'product.sku', 'product.barcode'], search.trim()),
  )
  const year = getEffectiveFiscalYear(companyId, date && resolveFiscalYearIdForDate(companyId, date))
  const heldOf = stockLookup(companyId, warehouseId, year)
  const expected = date ? expectedByCounts(companyId, warehouseId, date) : undefined
  const isIssue = ['ISSUE', 'PROD_ISSUE'].includes(type.toUpperCase())
  const leftOf = leftBehindLookup(companyId, warehouseId, year)
  const goods = productsOf(companyId, warehouseId, year, offered).filter(
    (product) => product.keeps_stock || heldOf(product).quantity !== 0,
  )
  const products = goods.map((product) => ({
    id: product.id,
    name: product.name,
    sku: product.sku,
    barcode: product.barcode,
    category: product.category,
    unit: product.unit,
    pack_unit: product.pack_unit,
    pieces_per_pack: product.pieces_per_pack,
    // Receipts bring in goods left from the previous year first, at the cost that they had in that year.
    cost_price: (isIssue ? undefined : leftOf(product)?.cost) ?? product.cost_price,
    sale_price: product.sale_price,
    available_stock: Math.max(heldOf(product).quantity, expected?.get(product.id) ?? -Infinity),
    left_stock: leftOf(product)?.quantity ?? 0,
  }))
  return isIssue ? products.filter(({ available_stock }) => available_stock > NEGLIGIBLE_QUANTITY) : products
}

/** The quantity of a product in a warehouse, in the fiscal year of `date` or in the viewed one. */
export const getProductWarehouseStock = (
  companyId: string,
  warehouseId: string,
  productId: string,
  date?: string,
): number =>
  warehouseId && productId ? availableStock(companyId, { productId, warehouseId, dateInYear: date }) : 0

function productsOf(
  companyId: string,
  warehouseId: string,
  year: FiscalYear | undefined,
  condition = and(),
): readonly Product[] {
  const products = db.all<Product>(
    `SELECT product.id, product.name, product.sku, product.barcode, product.category, product.unit,
       product.pack_unit, product.pieces_per_pack,
       COALESCE(product.cost_price, 0) AS cost_price, COALESCE(product.sale_price, 0) AS sale_price,
       COALESCE(product.min_quantity, 0) AS min_quantity, assigned.id IS NOT NULL AS is_assigned, stock.quantity AS stored_total,
       ${KEEPS_STOCK} AS keeps_stock
     FROM products product
     LEFT JOIN product_warehouses assigned ON assigned.product_id = product.id AND assigned.warehouse_id = ?
     LEFT JOIN warehouse_stock stock
       ON stock.company_id = product.company_id AND stock.warehouse_id = ? AND stock.product_id = product.id
     WHERE product.company_id = ? AND ${condition.sql} ORDER BY product.name`,
    warehouseId,
    warehouseId,
    companyId,
    ...condition.params,
  )
  return withCostsOfYear(year, products)
}

/** Returns a lookup by product for what the previous year has left in a warehouse and no receipt has brought in yet. */
function leftBehindLookup(companyId: string, warehouseId: string, year: FiscalYear | undefined) {
  const left = goodsLeftBehind(companyId, year?.id, { warehouseId })
  const byProduct = new Map(left.map((goods) => [goods.product_id, goods]))
  return ({ id }: Product) => byProduct.get(id)
}

/** Returns a lookup by product for the quantity that a count of a day should find in a warehouse. */
function stockOnDayLookup(companyId: string, warehouseId: string, year: FiscalYear, day: string) {
  const goods = balancesBefore(companyId, addDays(day, 1), year, { warehouseId })
  const quantities = new Map(goods.map(({ product_id, quantity }) => [product_id, quantity]))
  const undone = undoneQuantitiesAfter(companyId, warehouseId, day)
  return ({ id }: Product): number => round((quantities.get(id) ?? 0) + (undone.get(id) ?? 0), 4)
}

/** Returns a lookup by product for the quantity in a warehouse and the last move. */
function stockLookup(
  companyId: string,
  warehouseId: string,
  year: FiscalYear | undefined,
): (product: Product) => Held {
  const held = new Map(
    stockOfYear(companyId, year, { warehouseId }).map((quantity) => [quantity.product_id, quantity]),
  )
  const latest = inList(
    'id',
    [...held.values()].flatMap(({ last_move_id }) => last_move_id ?? []),
  )
  const moves = db.all<Move>(
    `SELECT id, created_at, move_number, type FROM stock_moves WHERE ${latest.sql}`,
    ...latest.params,
  )
  const lastMoves = new Map(moves.map((move) => [move.id, move]))
  return ({ id, stored_total }) => {
    const found = held.get(id)
    const quantity = year ? found?.quantity : stored_total
    return { quantity: round(quantity ?? 0, 4), last_move: lastMoves.get(found?.last_move_id ?? '') }
  }
}
