import { FINISHED_GOODS, matchesProductCategory, OWN_CATEGORY } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import type { CostedMaterial } from '../costing/orderCosting.ts'
import type { ProductionMaterialLine, ProductionOrderStatus } from '../records.ts'
import { chosen } from './filters.ts'
import { columnsOf } from './rows.ts'
import type { BillMaterial, ReportProduct, ReportRun } from './run.ts'

/** A material of an order, as far as filters look at it. */
export interface UsedMaterial {
  material: ReportProduct
  /** What the bill says of it. */
  item_category: string | null | undefined
  /** What is made of it. */
  product: ReportProduct
}

/**
 * Whether a material is of the category that is asked for. Finished goods stand for all that is used for them, and so
 * does a category as the company has named it.
 */
export function lineMatchesCategory(
  { material, item_category, product }: UsedMaterial,
  category: string | null,
): boolean {
  const wanted = chosen(category)
  if (!wanted) return true
  const makesWanted = () => matchesProductCategory(product, wanted)
  if (FINISHED_GOODS.includes(wanted.toUpperCase())) return makesWanted()
  return (
    matchesProductCategory({ ...material, item_category }, wanted) ||
    (wanted.startsWith(OWN_CATEGORY) && makesWanted())
  )
}

/** A stored material of an order with all that reports on consumption say of it. */
export interface ConsumedLine extends ProductionMaterialLine, UsedMaterial {
  order_number: string
  order_status: ProductionOrderStatus
  warehouse_name: string | null
  /** What the bill asks for; missing for what was issued beside it. */
  planned: BillMaterial | undefined
  /** How many batches of the bill the order makes. */
  batches: number
}

type StoredLine = Omit<ConsumedLine, keyof UsedMaterial | 'planned' | 'batches'> & {
  made_product_id: string | null
  bom_id: string | null
  target_quantity: number | null
  bom_yield_quantity: number | null
}

/**
 * The lines of orders, as `line`, with their orders, as `own`, and what they are of, as `material`. Where that or the
 * product of the order is gone, they are left out.
 */
export function selectMaterialLines(run: ReportRun, conditions: SqlClause, sort: string): ConsumedLine[] {
  const { productId, rawMaterialId, category } = run.filters
  const { sql, params } = and(
    { sql: 'own.company_id = ?', params: [run.companyId] },
    equal('own.id', run.filters.orderId),
    equal('line.product_id', rawMaterialId),
    productId ? { sql: '? IN (own.product_id, line.product_id)', params: [productId] } : undefined,
    conditions,
  )
  const stored = db.all<StoredLine>(
    `SELECT line.*, own.order_number, own.status AS order_status, own.product_id AS made_product_id, own.bom_id,
       own.target_quantity, bom.yield_quantity AS bom_yield_quantity, warehouse.name AS warehouse_name
     FROM production_material_issues line
     JOIN production_orders own ON own.id = line.production_order_id
     JOIN products material ON material.id = line.product_id
     LEFT JOIN boms bom ON bom.id = own.bom_id AND bom.company_id = own.company_id
     LEFT JOIN warehouses warehouse ON warehouse.id = line.warehouse_id AND warehouse.company_id = own.company_id
     WHERE ${sql} ORDER BY ${sort}`,
    ...params,
  )
  const lines = stored
    .flatMap((line) => named(run, line))
    .filter((line) => lineMatchesCategory(line, category))
  run.about(lines.map(({ production_order_id: id }) => ({ id })))
  return lines
}

function named(run: ReportRun, line: StoredLine): ConsumedLine[] {
  const material = run.product(line.product_id)
  const product = run.product(line.made_product_id)
  if (!material || !product) return []
  const planned = run.bomMaterials(line.bom_id).get(line.product_id)
  const batches = (line.target_quantity || 0) / (line.bom_yield_quantity || 1)
  return [Object.assign(line, { material, product, planned, item_category: planned?.item_category, batches })]
}

/** What was planned of a material, where the costs of its order cannot tell it. */
export interface PlannedQuantities {
  base: number
  scrap: number
  gross: number
}

/** What was planned of each line, what became of it, and what that has cost. */
export function* lineFigures(
  run: ReportRun,
  lines: readonly ConsumedLine[],
  fallback: (line: ConsumedLine) => PlannedQuantities,
): Generator<LineFigures> {
  let orderId: string | undefined
  let costed: readonly CostedMaterial[] = []
  for (const line of lines) {
    // The lines of an order stand together, so that each order is reckoned once.
    if (line.production_order_id !== orderId) costed = run.costedMaterials(line.production_order_id)
    orderId = line.production_order_id
    const component = costed.find(({ lineId }) => lineId === line.id)
    yield figuresOf(line, component, fallback)
  }
}

function figuresOf(
  line: ConsumedLine,
  component: CostedMaterial | undefined,
  fallback: (line: ConsumedLine) => PlannedQuantities,
) {
  const issued = line.issued_quantity || 0
  const returned = line.returned_quantity || 0
  const discharged = Math.max(0, issued - returned)
  const unitCost = line.unit_cost || component?.unitCost || 0
  const shared = { line, issued, returned, discharged, unitCost }
  if (component) {
    const { isPackaging, plannedQty, plannedScrapQty, grossPlannedQty, scrapQty, goodConsumedQty } = component
    return {
      ...shared,
      isPackaging,
      planned: plannedQty,
      plannedScrap: plannedScrapQty,
      gross: grossPlannedQty,
      scrap: scrapQty,
      consumed: goodConsumedQty,
      plannedCost: component.basePlannedCost,
      plannedScrapCost: component.plannedScrapCost,
      materialCost: isPackaging ? component.packagingCost : component.directMaterialCost,
      scrapCost: component.scrapCost,
    }
  }
  const plan = fallback(line)
  const scrap = line.scrap_quantity || 0
  const consumed = Math.max(0, discharged - scrap)
  return {
    ...shared,
    isPackaging: false,
    planned: plan.base,
    plannedScrap: plan.scrap,
    gross: plan.gross,
    scrap,
    consumed,
    plannedCost: plan.base * unitCost,
    plannedScrapCost: plan.scrap * unitCost,
    materialCost: consumed * unitCost,
    scrapCost: scrap * unitCost,
  }
}

export type LineFigures = ReturnType<typeof figuresOf>

/** With these members the rows of both reports on consumption begin. */
export const LINE_COLUMNS = columnsOf<LineFigures>()(
  ['id', null, ({ line }) => line.id],
  ['orderId', null, ({ line }) => line.production_order_id],
  ['orderNumber', null, ({ line }) => line.order_number],
  ['orderStatus', null, ({ line }) => line.order_status],
  ['finishedProductName', null, ({ line }) => line.product.name],
  ['finishedProductSku', null, ({ line }) => line.product.sku],
  ['rawMaterialId', null, ({ line }) => line.material.id],
  ['rawMaterialName', null, ({ line }) => line.material.name],
  ['rawMaterialSku', null, ({ line }) => line.material.sku],
  ['unit', null, ({ line }) => line.material.unit],
)
