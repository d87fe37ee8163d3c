import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { COST_IN_YEAR } from '../../stock/yearCosts.ts'
import type { Bom, BomItem } from '../records.ts'
import { stockOf } from '../stock.ts'
import { type BomStandardCost, calculateBomAuthoritativeCosting, standardCostsOf } from './standardCost.ts'

/** A component with the current data of its product. */
export interface BomLine extends BomItem {
  raw_material_name: string
  raw_material_sku: string | null
  raw_material_unit: string | null
  raw_material_item_type: string
  standard_cost: number
  /** In base units, over all warehouses. */
  current_stock: number
}

interface StoredBill extends Bom {
  finished_product_name: string
  finished_product_sku: string | null
  finished_product_unit: string | null
}

interface NamedBill extends StoredBill {
  finished_product_cost: number
  finished_product_sale_price: number
  finished_product_item_type: string
  cost_center_name: string | null
  cost_center_code: string | null
}

interface ListedBill extends StoredBill {
  finished_product_type: string
  finished_product_barcode: string | null
  items_count: number
}

export type BomView = NonNullable<ReturnType<typeof getBom>>

export interface BomFilters {
  productId?: string
  /** `ACTIVE` or `INACTIVE`; any other value is compared with the stored status. */
  status?: string
  isActive?: boolean
  search?: string
}

const PRODUCT = `product.name AS finished_product_name, product.sku AS finished_product_sku,
  product.unit AS finished_product_unit`

/** Leaves out bills whose product was deleted. */
const FROM_BILLS = `FROM boms bom
  JOIN products product ON product.id = bom.finished_product_id AND product.company_id = bom.company_id`

/** A bill with its components and its cost in the effective fiscal year. */
export function getBom(companyId: string, id: string) {
  const yearId = getEffectiveFiscalYear(companyId)?.id
  const bill = db.get<NamedBill>(
    `SELECT bom.*, ${PRODUCT}, ${COST_IN_YEAR('product')} AS finished_product_cost,
       product.sale_price AS finished_product_sale_price, product.item_type AS finished_product_item_type,
       center.name AS cost_center_name, center.code AS cost_center_code
     ${FROM_BILLS}
     LEFT JOIN cost_centers center ON center.id = bom.cost_center_id AND center.company_id = bom.company_id
     WHERE bom.company_id = ? AND bom.id = ?`,
    yearId,
    companyId,
    id,
  )
  if (!bill) return undefined
  const items = linesOfBill(companyId, id, yearId)
  const costing = calculateBomAuthoritativeCosting(companyId, {
    ...bill,
    items: items.map((item) => ({ ...item })),
  })
  return { ...withCost(bill, costing), items }
}

/** Materials first, then packaging, each in the order of entry. */
function linesOfBill(companyId: string, bomId: string, yearId: string | undefined): BomLine[] {
  const lines = db.all<BomLine>(
    `SELECT item.*, product.name AS raw_material_name, product.sku AS raw_material_sku,
       product.unit AS raw_material_unit, product.item_type AS raw_material_item_type,
       ${COST_IN_YEAR('product')} AS standard_cost
     FROM bom_items item JOIN products product ON product.id = item.raw_material_id AND product.company_id = ?
     WHERE item.bom_id = ? ORDER BY item.item_category IS 'PACKAGING', item.rowid`,
    yearId,
    companyId,
    bomId,
  )
  const stock = stockOf(
    companyId,
    lines.map(({ raw_material_id }) => raw_material_id),
  )
  return lines.map((line) => ({ ...line, current_stock: stock(line.raw_material_id) }))
}

/** Without components, the latest first. */
export function getBoms(companyId: string, filters: BomFilters = {}) {
  const { sql, params } = and(
    { sql: 'bom.company_id = ?', params: [companyId] },
    equal('bom.finished_product_id', filters.productId),
    withStatus(textOf(filters.status)),
    filters.isActive === undefined ? undefined : { sql: 'bom.is_active = ?', params: [filters.isActive] },
    containing(
      ['bom.code', 'bom.name', 'product.name', 'product.sku', 'product.barcode'],
      textOf(filters.search),
    ),
  )
  const bills = db.all<ListedBill>(
    `SELECT bom.*, ${PRODUCT}, product.item_type AS finished_product_type,
       product.barcode AS finished_product_barcode,
       (SELECT COUNT(*) FROM bom_items WHERE bom_id = bom.id) AS items_count
     ${FROM_BILLS} WHERE ${sql} ORDER BY bom.created_at DESC, bom.rowid DESC`,
    ...params,
  )
  const costs = standardCostsOf(
    companyId,
    bills.map(({ id }) => id),
    getEffectiveFiscalYear(companyId),
  )
  return bills.map((bill) => withCost(bill, costs.get(bill.id) as BomStandardCost))
}

function withStatus(status: string): SqlClause | undefined {
  if (!status) return undefined
  const isActive = { ACTIVE: 1, INACTIVE: 0 }[status.toUpperCase()]
  return isActive === undefined
    ? { sql: 'bom.status = ? OR bom.is_active = ?', params: [status, status === '1'] }
    : { sql: 'bom.is_active = ?', params: [isActive] }
}

/**
 * All costs are computed for the year, except the stored `raw_material_cost`, `total_cost` and `unit_cost`.
 */
function withCost<Bill extends Bom>(bill: Bill, cost: BomStandardCost) {
  const output_unit = bill.output_unit || 'kg'
  return {
    ...bill,
    output_unit,
    yield_unit: output_unit,
    direct_materials_cost: cost.rawMaterialCost,
    plannedMaterialCost: cost.rawMaterialCost,
    rawMaterialCost: cost.rawMaterialCost,
    directMaterialsCost: cost.rawMaterialCost,
    materialCost: cost.rawMaterialCost,
    packaging_cost: cost.packagingCost,
    packagingCost: cost.packagingCost,
    scrap_cost: cost.scrapCost,
    scrapCost: cost.scrapCost,
    plannedScrapCost: cost.scrapCost,
    plannedScrapQuantity: cost.scrapQuantity,
    direct_labor_cost: cost.directLaborCost,
    laborCost: cost.directLaborCost,
    manufacturing_overhead_cost: cost.manufacturingOverheadCost,
    overheadCost: cost.manufacturingOverheadCost,
    other_costs: cost.otherEligibleProductionCost,
    totalEstimatedCost: cost.totalCost,
    unitCost: cost.unitCost,
    costSyncWarning: cost.warning,
  }
}
