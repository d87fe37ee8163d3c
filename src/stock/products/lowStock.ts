import { round } from '../../../core/numbers.ts'
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import { getActiveFiscalYearRecord } from '../../ledger/fiscal/context.ts'
import { goodsLeftBehind, quantitiesLeftBehind } from '../leftBehind.ts'
import { currentStockSql } from '../reading.ts'
import { withCostsOfYear } from '../yearCosts.ts'
import type { Product } from './products.ts'

type Shown =
  | 'id'
  | 'sku'
  | 'barcode'
  | 'name'
  | 'category'
  | 'unit'
  | 'cost_price'
  | 'sale_price'
  | 'min_quantity'
  | 'is_active'

interface Measured extends Pick<Product, Shown> {
  current_quantity: number
}

interface Scarce extends Measured {
  /** Quantity that the previous year has left and no receipt has brought into the current one yet. */
  left_quantity: number
}

export interface LowStockProduct extends Scarce {
  /** The warehouses of the product, with their quantities. */
  warehouse_names: string
  status: keyof typeof STATES
  status_label: string
}

const STATES = { OUT_OF_STOCK: 'نفد المخزون', LOW_STOCK: 'منخفض (إعادة طلب)' } as const

const byName = new Intl.Collator('ar')

/** SQL for the minimum quantity of a product. */
export const MIN_QUANTITY = 'COALESCE(min_quantity, reorder_point, 0)'

/** The SQL counterpart of `keepsStock`: services have no stock. */
export const KEEPS_STOCK = "COALESCE(item_type, '') <> 'SERVICE'"

export const isLow = (quantity: number, minimum: number): boolean => quantity <= Math.max(0, minimum)

/** Active products at or below their minimum, counting also what the previous year has left of them. */
export function scarceProducts(companyId: string): Scarce[] {
  const low = measuredProducts(companyId).filter(({ current_quantity, min_quantity }) =>
    isLow(current_quantity, min_quantity),
  )
  const left = quantitiesLeftBehind(
    companyId,
    low.map(({ id }) => id),
  )
  return low
    .map((product) => {
      const left_quantity = left.get(product.id) ?? 0
      return {
        ...product,
        left_quantity,
        current_quantity: round(product.current_quantity + left_quantity, 4),
      }
    })
    .filter(({ current_quantity, min_quantity }) => isLow(current_quantity, min_quantity))
}

/** The same products with their warehouses, the lowest quantity first. */
export function getLowStockProducts(companyId: string): LowStockProduct[] {
  const scarce = scarceProducts(companyId).sort(
    (a, b) => a.current_quantity - b.current_quantity || byName.compare(a.name, b.name),
  )
  const warehouseNames = warehouseNamesOf(
    companyId,
    scarce.map(({ id }) => id),
  )
  return scarce.map((product) => {
    const status = product.current_quantity <= 0 ? 'OUT_OF_STOCK' : 'LOW_STOCK'
    const warehouse_names = warehouseNames.get(product.id) ?? 'المستودع الرئيسي'
    return { ...product, warehouse_names, status, status_label: STATES[status] }
  })
}

function measuredProducts(companyId: string): readonly Measured[] {
  const held = currentStockSql(companyId, { product: 'products.id', storedTotal: 'stock_quantity' })
  const products = db.all<Measured>(
    `SELECT id, sku, barcode, name, category, unit, cost_price, sale_price, is_active,
       ${MIN_QUANTITY} AS min_quantity, ${held.sql} AS current_quantity
     FROM products WHERE company_id = ? AND is_active = 1 AND ${KEEPS_STOCK}`,
    ...held.params,
    companyId,
  )
  return withCostsOfYear(getActiveFiscalYearRecord(companyId), products)
}

/** For each product, the names of its warehouses with the quantity in each. */
function warehouseNamesOf(companyId: string, productIds: readonly string[]): Map<string, string> {
  const held = currentStockSql(companyId, {
    product: 'stock.product_id',
    warehouse: 'stock.warehouse_id',
    storedTotal: 'stock.quantity',
  })
  const { sql, params } = inList('stock.product_id', productIds)
  const stocks = db.all<{ product_id: string; warehouse_id: string; name: string; quantity: number }>(
    `SELECT stock.product_id, stock.warehouse_id, warehouse.name, ${held.sql} AS quantity
     FROM warehouse_stock stock JOIN warehouses warehouse ON warehouse.id = stock.warehouse_id WHERE ${sql}`,
    ...held.params,
    ...params,
  )
  const yearId = getActiveFiscalYearRecord(companyId)?.id
  const left = new Map(
    goodsLeftBehind(companyId, yearId, { productIds }).map((goods) => [
      `${goods.product_id} ${goods.warehouse_id}`,
      goods.quantity,
    ]),
  )
  const textOf = ({ product_id, warehouse_id, name, quantity }: (typeof stocks)[number]) =>
    `${name} (${round(quantity + (left.get(`${product_id} ${warehouse_id}`) ?? 0), 4)})`
  const byProduct = Map.groupBy(stocks, ({ product_id }) => product_id)
  return new Map([...byProduct].map(([id, ofProduct]) => [id, ofProduct.map(textOf).join('، ')]))
}
