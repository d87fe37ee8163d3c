import { sum } from '../../../core/aggregates.ts'
import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { and, containing, equal, inList } from '../../db/sql.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { stockOfYear } from '../reading.ts'
import { atCostOf } from '../yearCosts.ts'
import { hasMoved } from './history.ts'
import { refreshMadeCosts } from './madeCosts.ts'
import { placesOf } from './places.ts'

export const ITEM_TYPES = ['FINISHED_GOODS', 'RAW_MATERIAL', 'SEMI_FINISHED', 'PACKAGING', 'SERVICE'] as const

export type ItemType = (typeof ITEM_TYPES)[number]

/** A product as it is stored. Quantities and prices are those of its base unit. */
export interface Product {
  id: string
  company_id: string
  sku: string
  name: string
  barcode: string | null
  category: string | null
  item_type: ItemType
  unit: string
  cost_price: number
  sale_price: number
  /** All that has come in over the years, less what has gone out. */
  stock_quantity: number
  min_quantity: number
  /** A pack is a second unit for trade; without one its name and prices are missing. */
  pack_unit: string | null
  pieces_per_pack: number
  pack_sale_price: number | null
  pack_cost_price: number | null
  manufacturing_notes: string | null
  is_active: number
  reorder_point: number
  safety_stock: number
  lead_time_days: number
  max_stock_level: number
  has_lots: number
  has_serials: number
  expiry_warning_days: number
  created_at: string
  updated_at: string
}

/** A product as pages show it: with what there is of it, and what it costs, in the year that the company works in or looks at. */
export interface ProductAnswer extends Product {
  /** The quantity over all years, which `stock_quantity` is of a stored product. */
  raw_stock_quantity: number
  assigned_warehouses: ProductWarehouse[]
  warehouse_ids: string[]
  /** Whether its unit is final. Lists do not say. */
  has_moved?: boolean
}

/** A warehouse that is meant to keep a product, or has some of it. */
export interface ProductWarehouse {
  id: string
  code: string
  name: string
  is_default: number
  quantity: number
}

export interface ProductFilter {
  /** A part of the name, the code or the barcode. */
  search?: string
  category?: string
  /** One or more, with commas between them. */
  itemTypes?: string
}

export const MISSING_PRODUCT = 'المنتج غير موجود.'

/** So many are looked at in one turn. */
const PORTION = 500

/** The products of a company, the latest first. */
export const getProducts = (companyId: string, filter?: ProductFilter): ProductAnswer[] =>
  [...productPortions(companyId, filter)].flat()

/** The same for whoever lets others be served in between. */
export function* productPortions(companyId: string, filter: ProductFilter = {}): Generator<ProductAnswer[]> {
  const types = textOf(filter.itemTypes).toUpperCase().split(',').map(textOf).filter(Boolean)
  const { sql, params } = and(
    { sql: 'company_id = ?', params: [companyId] },
    containing(['name', 'sku', 'barcode'], textOf(filter.search)),
    equal('category', filter.category),
    types.length > 0 ? inList('item_type', types) : undefined,
  )
  const products = db.all<Product>(
    `SELECT * FROM products WHERE ${sql} ORDER BY created_at DESC, rowid DESC`,
    ...params,
  )
  for (let i = 0; i < products.length; i += PORTION) {
    const portion = products.slice(i, i + PORTION)
    const ids = portion.map(({ id }) => id)
    yield withStock(companyId, portion, ids)
  }
}

export function getProduct(companyId: string, id: string): ProductAnswer | undefined {
  const product = findOwned<Product>('products', companyId, id)
  const [answer] = product ? withStock(companyId, [product], id) : []
  return answer && { ...answer, has_moved: hasMoved(id) }
}

/** The stored product at the cost that holds for it, without counting what there is; or the refusal. */
export function requireProduct(companyId: string, id: unknown, missing: string): Product {
  const product = requireOwned<Product>('products', companyId, id, missing)
  refreshMadeCosts(companyId, [product])
  return product
}

function withStock(
  companyId: string,
  products: Product[],
  asked: string | readonly string[],
): ProductAnswer[] {
  refreshMadeCosts(companyId, products)
  const year = getEffectiveFiscalYear(companyId)
  const productIds = products.map(({ id }) => id)
  const ofYear = year && Map.groupBy(stockOfYear(companyId, year, { productIds }), (held) => held.product_id)
  const places = Map.groupBy(placesOf(companyId, asked), (place) => place.product_id)
  return atCostOf(year, products).map((product) => {
    const held = ofYear?.get(product.id) ?? []
    const assigned_warehouses = (places.get(product.id) ?? []).map(
      ({ id, code, name, is_default, quantity }) => ({ id, code, name, is_default, quantity }),
    )
    return {
      ...product,
      raw_stock_quantity: numberOrZero(product.stock_quantity),
      stock_quantity: ofYear ? sum(held, 'quantity', 4) : product.stock_quantity,
      assigned_warehouses,
      warehouse_ids: assigned_warehouses.map(({ id }) => id),
    }
  })
}
