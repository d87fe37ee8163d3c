import { FINISHED_GOODS, matchesProductCategory, OWN_CATEGORY } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import type { StoredLine } from '../costing/inputs.ts'
import type { CostedMaterial } from '../costing/orderCosting.ts'
import type { ProductionOrder } from '../records.ts'
import { filterValue } from './filters.ts'
import { columnsOf } from './rows.ts'
import type { ReportProduct, ReportRun } from './run.ts'

/** A material with the data that category filters check. */
export interface UsedMaterial {
  material: ReportProduct
  /** The category on the bill. */
  item_category: string | null | undefined
  /** The finished product that the material is used for. */
  product: ReportProduct
}

/**
 * Whether a material matches the category filter. A filter for finished goods checks only the finished
 * product; a category named by the company may match the material or the finished product.
 */
export function lineMatchesCategory(
  { material, item_category, product }: UsedMaterial,
  category: string | null,
): boolean {
  const wanted = filterValue(category)
  if (!wanted) return true
  const isProductWanted = () => matchesProductCategory(product, wanted)
  if (FINISHED_GOODS.includes(wanted.toUpperCase())) return isProductWanted()
  return (
    matchesProductCategory({ ...material, item_category }, wanted) ||
    (wanted.startsWith(OWN_CATEGORY) && isProductWanted())
  )
}

export type ConsumingOrder = Pick<
  ProductionOrder,
  | 'id'
  | 'order_number'
  | 'status'
  | 'product_id'
  | 'source_warehouse_id'
  | 'destination_warehouse_id'
  | 'warehouse_id'
>

interface ConsumedLine extends Pick<UsedMaterial, 'material' | 'product'> {
  order: ConsumingOrder
  line: StoredLine
}

/** The orders that match all conditions, by number. The alias of the order is `own`. */
export function consumingOrders(
  run: ReportRun,
  direction: 'ASC' | 'DESC',
  ...conditions: (SqlClause | undefined)[]
): ConsumingOrder[] {
  const { companyId, filters } = run
  const { sql, params } = and(
    { sql: 'own.company_id = ?', params: [companyId] },
    equal('own.id', filters.orderId),
    ...conditions,
  )
  const orders = db.all<ConsumingOrder>(
    `SELECT id, order_number, status, product_id, source_warehouse_id, destination_warehouse_id, warehouse_id
     FROM production_orders own WHERE ${sql} ORDER BY order_number ${direction}, rowid`,
    ...params,
  )
  run.expectOrders(orders)
  return orders
}

/** Figures that are reduced to the share of a material that was used in the report's range of days. */
const SCALED_FIGURES = [
  'issued',
  'returned',
  'discharged',
  'planned',
  'plannedScrap',
  'gross',
  'scrap',
  'consumed',
  'plannedCost',
  'plannedScrapCost',
  'materialCost',
  'scrapCost',
] as const

/**
 * Planned and actual quantities and costs of each material of an order, reduced to the share used in the
 * report's range of days. Leaves out deleted materials. Empty if the order's product was deleted.
 */
export function lineFigures(
  run: ReportRun,
  order: ConsumingOrder,
  isIncluded: (line: StoredLine) => boolean,
): LineFigures[] {
  const { productId, rawMaterialId } = run.filters
  const product = run.product(order.product_id)
  if (!product) return []
  const costed = run.costedMaterials(order.id)
  return run.materialLines(order.id).flatMap((line) => {
    const { product_id: materialId } = line
    if (rawMaterialId && materialId !== rawMaterialId) return []
    if (productId && productId !== materialId && productId !== order.product_id) return []
    const material = run.product(materialId)
    if (!material || !isIncluded(line) || !isOfCategory(run, { order, line, material, product })) return []
    const { share, day } = run.usedInRange(order.id, materialId)
    if (share === 0) return []
    const component = costed.find(({ lineId }) => lineId === line.id)
    const figures = figuresOf({ order, line, material, product }, component, day)
    if (share !== 1) for (const figure of SCALED_FIGURES) figures[figure] *= share
    return [figures]
  })
}

function isOfCategory(run: ReportRun, { order, material, product }: ConsumedLine): boolean {
  const { category } = run.filters
  if (!filterValue(category)) return true
  const planned = run.plan(order.id).find((need) => need.material.id === material.id)
  return lineMatchesCategory({ material, product, item_category: planned?.item_category }, category)
}

function figuresOf(consumed: ConsumedLine, component: CostedMaterial | undefined, day: string) {
  const { line } = consumed
  const issued = line.issued_quantity || 0
  const returned = line.returned_quantity || 0
  const discharged = Math.max(0, issued - returned)
  const unitCost = line.unit_cost || component?.unitCost || 0
  const shared = { ...consumed, day, issued, returned, discharged, unitCost }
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
  // The order's bill was deleted, so its planned scrap is unknown.
  const planned = line.planned_quantity || 0
  const scrap = line.scrap_quantity || 0
  const good = Math.max(0, discharged - scrap)
  return {
    ...shared,
    isPackaging: false,
    planned,
    plannedScrap: 0,
    gross: planned,
    scrap,
    consumed: good,
    plannedCost: planned * unitCost,
    plannedScrapCost: 0,
    materialCost: good * unitCost,
    scrapCost: scrap * unitCost,
  }
}

export type LineFigures = ReturnType<typeof figuresOf>

/** The members that both consumption reports search. */
export const SEARCHED_FIELDS = [
  'orderNumber',
  'finishedProductName',
  'finishedProductSku',
  'rawMaterialName',
  'rawMaterialSku',
] as const

/** The first columns of both consumption reports. */
export const LINE_COLUMNS = columnsOf<LineFigures>()(
  ['id', null, ({ line }) => line.id],
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['orderStatus', null, ({ order }) => order.status],
  ['finishedProductName', null, ({ product }) => product.name],
  ['finishedProductSku', null, ({ product }) => product.sku],
  ['rawMaterialId', null, ({ material }) => material.id],
  ['rawMaterialName', null, ({ material }) => material.name],
  ['rawMaterialSku', null, ({ material }) => material.sku],
  ['unit', null, ({ material }) => material.unit],
)
