import { FINISHED_GOODS, matchesProductCategory, OWN_CATEGORY } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import type { CostedMaterial } from '../costing/orderCosting.ts'
import type { ProductionMaterialLine, ProductionOrderStatus } from '../records.ts'
import { chosen } from './filters.ts'
import { columnsOf } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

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
export interface ConsumedLine extends Omit<ProductionMaterialLine, 'item_category'>, UsedMaterial {
  order_number: string
  order_status: ProductionOrderStatus
  warehouse_name: string | null
}

type StoredLine = Omit<ConsumedLine, keyof UsedMaterial> & { made_product_id: string | null }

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
    `SELECT line.*, own.order_number, own.status AS order_status, own.product_id AS made_product_id,
       warehouse.name AS warehouse_name
     FROM production_material_issues line
     JOIN production_orders own ON own.id = line.production_order_id
     JOIN products material ON material.id = line.product_id
     LEFT JOIN warehouses warehouse ON warehouse.id = line.warehouse_id AND warehouse.company_id = own.company_id
     WHERE ${sql} ORDER BY ${sort}`,
    ...params,
  )
  run.about(stored.map(({ production_order_id: id }) => ({ id })))
  return stored.flatMap((line) => named(run, line)).filter((line) => lineMatchesCategory(line, category))
}

function named(run: ReportRun, line: StoredLine): ConsumedLine[] {
  const material = run.product(line.product_id)
  const product = run.product(line.made_product_id)
  if (!material || !product) return []
  const planned = run.plan(line.production_order_id).find((need) => need.material.id === material.id)
  return [Object.assign(line, { material, product, item_category: planned?.item_category })]
}

/** What was planned of each line, what became of it, and what that has cost. */
export function* lineFigures(run: ReportRun, lines: readonly ConsumedLine[]): Generator<LineFigures> {
  let orderId: string | undefined
  let costed: readonly CostedMaterial[] = []
  for (const line of lines) {
    // The lines of an order stand together, so that each order is reckoned once.
    if (line.production_order_id !== orderId) costed = run.costedMaterials(line.production_order_id)
    orderId = line.production_order_id
    const component = costed.find(({ lineId }) => lineId === line.id)
    yield figuresOf(line, component)
  }
}

function figuresOf(line: ConsumedLine, component: CostedMaterial | undefined) {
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
  // The bill of the order is gone, and with it what was to be scrap.
  const planned = line.planned_quantity || 0
  const scrap = line.scrap_quantity || 0
  const consumed = Math.max(0, discharged - scrap)
  return {
    ...shared,
    isPackaging: false,
    planned,
    plannedScrap: 0,
    gross: planned,
    scrap,
    consumed,
    plannedCost: planned * unitCost,
    plannedScrapCost: 0,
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
