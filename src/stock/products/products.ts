import { sum } from '../../../core/aggregates.ts'
import type { ITEM_TYPES } from '../../../core/choices.ts'
import { numberOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { and, containing, equal, inList } from '../../db/sql.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { stockOfYear } from '../reading.ts'
import { withCostsOfYear } from '../yearCosts.ts'
import { refreshMadeCosts } from './madeCosts.ts'
import { productWarehouses } from './productWarehouses.ts'
import { hasMoved } from './usage.ts'

export type ItemType = keyof typeof ITEM_TYPES

/** A stored product. Quantities and prices are per base unit. */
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
  /** The total over all fiscal years. */
  stock_quantity: number
  min_quantity: number
  /** A pack is a second unit for trading. Products without one have null here and in the pack prices. */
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

/** A product as shown to users, with quantity and cost of the viewed fiscal year. */
export interface ProductAnswer extends Product {
  /** The stored `stock_quantity`, over all fiscal years. */
  raw_stock_quantity: number
  assigned_warehouses: ProductWarehouse[]
  warehouse_ids: string[]
  /** Once a product has moved, its unit can only be converted, not corrected. Missing in lists. */
  has_moved?: boolean
}

/** A warehouse that a product is assigned to or in stock at. */
export interface ProductWarehouse {
  id: string
  code: string
  name: string
  is_default: number
  quantity: number
}

export interface ProductFilter {
  /** Part of the name, code or barcode. */
  search?: string
  category?: string
  /** Item types, separated by commas. */
  itemTypes?: string
}

export const MISSING_PRODUCT = 'المنتج غير موجود.'

/** Products read at a time. */
const PRODUCTS_PER_PORTION = 500

/** The products of a company, the latest first. */
export const getProducts = (companyId: string, filter?: ProductFilter): ProductAnswer[] =>
  [...productPortions(companyId, filter)].flat()

/** Yields the same products in portions, so that the server can handle other requests in between. */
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
  for (let i = 0; i < products.length; i += PRODUCTS_PER_PORTION) {
    const portion = products.slice(i, i + PRODUCTS_PER_PORTION)
    const ids = portion.map(({ id }) => id)
    yield withStock(companyId, portion, ids)
  }
}

export function getProduct(companyId: string, id: string): ProductAnswer | undefined {
  const product = findOwned<Product>('products', companyId, id)
  const [answer] = product ? withStock(companyId, [product], id) : []
  return answer && { ...answer, has_moved: hasMoved(id) }
}

/**
 * Returns the stored product, without computing its quantities. If it is manufactured, its cost is updated from the
 * bill of materials first. `missing` is the text of the refusal.
 */
export function requireProductWithFreshCost(companyId: string, id: unknown, missing: string): Product {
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
  const warehouses = Map.groupBy(productWarehouses(companyId, asked), ({ product_id }) => product_id)
  return withCostsOfYear(year, products).map((product) => {
    const held = ofYear?.get(product.id) ?? []
    const assigned_warehouses = (warehouses.get(product.id) ?? []).map(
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
