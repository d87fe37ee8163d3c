import { FINISHED_GOODS, matchesProductCategory, OWN_CATEGORY } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import { allOf, findOneByOne } from '../../http/turns.ts'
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
  /** Its place among all that were written. */
  row: number
  order_number: string
  order_status: ProductionOrderStatus
  warehouse_name: string | null
}

type StoredLine = Omit<ConsumedLine, keyof UsedMaterial> & { made_product_id: string | null }

/**
 * The lines of orders, as far as they, as `line`, and their orders, as `own`, meet the conditions. Where their material or
 * the product of the order is gone, they are left out. Whoever shows them sorts them.
 */
export async function selectMaterialLines(run: ReportRun, conditions: SqlClause): Promise<ConsumedLine[]> {
  const stored = await allOf(linesByOrder(run, conditions))
  run.about(stored.map(({ production_order_id: id }) => ({ id })))
  return findOneByOne(stored, (line) =>
    named(run, line).filter((consumed) => lineMatchesCategory(consumed, run.filters.category)),
  )
}

/** They are read order by order, each with all its lines. */
function linesByOrder({ companyId, filters }: ReportRun, conditions: SqlClause): LongList<StoredLine> {
  const { orderId, productId, rawMaterialId } = filters
  return new LongList({
    table: 'production_orders own',
    by: 'own.order_number',
    scope: and({ sql: 'own.company_id = ?', params: [companyId] }, equal('own.id', orderId)),
    filters: [
      equal('line.product_id', rawMaterialId),
      productId ? { sql: '? IN (own.product_id, line.product_id)', params: [productId] } : undefined,
      conditions,
    ],
    size: 100,
    read: ({ sql, params }) =>
      db.all<StoredLine>(
        `SELECT line.*, line.rowid AS row, own.order_number, own.status AS order_status,
           own.product_id AS made_product_id, warehouse.name AS warehouse_name
         FROM production_orders own
         JOIN production_material_issues line ON line.production_order_id = own.id
         LEFT JOIN warehouses warehouse
           ON warehouse.id = line.warehouse_id AND warehouse.company_id = own.company_id
         WHERE ${sql} ORDER BY own.order_number DESC, line.rowid DESC`,
        ...params,
      ),
  })
}

function named(run: ReportRun, line: StoredLine): ConsumedLine[] {
  const material = run.product(line.product_id)
  const product = run.product(line.made_product_id)
  if (!material || !product) return []
  const planned = run.plan(line.production_order_id).find((need) => need.material.id === material.id)
  return [Object.assign(line, { material, product, item_category: planned?.item_category })]
}

const PARTED = [
  ...(['issued', 'returned', 'discharged', 'planned', 'plannedScrap', 'gross', 'scrap', 'consumed'] as const),
  ...(['plannedCost', 'plannedScrapCost', 'materialCost', 'scrapCost'] as const),
] as const

/** What was planned of each line, what became of it, and what that has cost: as far as it was used on the days of the report. */
export function* lineFigures(run: ReportRun, lines: readonly ConsumedLine[]): Generator<LineFigures> {
  let orderId: string | undefined
  let costed: readonly CostedMaterial[] = []
  for (const line of lines) {
    // The lines of an order stand together, so that each order is reckoned once.
    if (line.production_order_id !== orderId) costed = run.costedMaterials(line.production_order_id)
    orderId = line.production_order_id
    const component = costed.find(({ lineId }) => lineId === line.id)
    const { share, day } = run.used(line.production_order_id, line.product_id)
    if (share === 0) continue
    const figures = figuresOf(line, component)
    if (share !== 1) for (const figure of PARTED) figures[figure] *= share
    yield Object.assign(figures, { day })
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

export type LineFigures = ReturnType<typeof figuresOf> & { day: string }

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
