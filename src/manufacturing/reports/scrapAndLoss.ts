import { round } from '../../../core/numbers.ts'
import { FINISHED_GOODS, matchesProductCategory, matchesSearch } from '../../../core/reportMatching.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import type { CostedMaterial } from '../costing/orderCosting.ts'
import type { PlannedMaterial } from '../costing/plan.ts'
import { TOLERANCE } from '../requests.ts'
import { filterValue } from './filters.ts'
import { lossIncidents } from './lossIncidents.ts'
import { lineMatchesCategory } from './materialLines.ts'
import {
  LATEST_FIRST,
  matchesProductAndCategory,
  NOT_CANCELLED,
  type SelectedOrder,
  selectOrders,
} from './orderSelection.ts'
import { buildRow, columnsOf, percent, type RowOf, rowIfFound, shownPercent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

const STATUSES = {
  CANCELLED: 'أمر ملغي',
  PENDING: 'قيد التشغيل',
  OVER_ALLOWANCE: 'تجاوز في الهالك',
  SAVINGS: 'وفر في الهالك',
  MATCHED: 'ضمن النسبة المخططة',
}

type ScrapStatus = keyof typeof STATUSES

/** The scrap of one material in an order, compared with what its bill allows. */
interface Scrap {
  id: string
  order: SelectedOrder
  material: { id: string | null; name: string; sku: string | null; unit: string | null }
  base: number
  percentage: number
  allowedQuantity: number
  allowedCost: number
  quantity: number
  cost: number
  variancePercentage: number
  unitCost: number
  status: ScrapStatus
  statusLabel: string
}

/**
 * Orders that are cancelled or have not begun are not compared with their allowance, because they have saved
 * nothing.
 */
const isComparable = ({ status }: Pick<Scrap, 'status'>): boolean =>
  status !== 'PENDING' && status !== 'CANCELLED'

const COLUMNS = columnsOf<Scrap>()(
  ['id', null, 'id'],
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['orderStatus', null, ({ order }) => order.status],
  [
    'orderDate',
    null,
    ({ order }) => order.start_date || order.planned_start_date || order.created_at.slice(0, 10),
  ],
  ['finishedProductName', null, ({ order }) => order.product_name],
  ['finishedProductSku', null, ({ order }) => order.product_sku],
  ['bomCode', null, ({ order }) => order.bom_code],
  ['bomName', null, ({ order }) => order.bom_name],
  ['rawMaterialId', null, ({ material }) => material.id],
  ['rawMaterialName', null, ({ material }) => material.name],
  ['rawMaterialSku', null, ({ material }) => material.sku],
  ['unit', null, ({ material }) => material.unit],
  ['warehouseName', null, ({ order }) => order.source_warehouse_name || '-'],
  ['basePlannedQuantity', 4, 'base'],
  ['plannedScrapPercentage', 'percent', 'percentage'],
  ['plannedScrapQuantity', 4, 'allowedQuantity'],
  ['plannedScrapCost', 'money', 'allowedCost'],
  ['actualScrapQuantity', 4, 'quantity'],
  ['actualScrapCost', 'money', 'cost'],
  ['scrapQuantityVariance', 4, (scrap) => (isComparable(scrap) ? scrap.quantity - scrap.allowedQuantity : 0)],
  ['scrapCostVariance', 'money', (scrap) => (isComparable(scrap) ? scrap.cost - scrap.allowedCost : 0)],
  ['scrapVariancePercentage', 'percent', 'variancePercentage'],
  ['unitCost', 4, 'unitCost'],
  ['scrapStatus', null, 'status'],
  ['scrapStatusLabel', null, 'statusLabel'],
)

type ScrapRow = RowOf<Scrap, typeof COLUMNS>

const SCALED_FIGURES = ['base', 'allowedQuantity', 'allowedCost', 'quantity', 'cost'] as const

/** The scrap of materials used in the report's range of days, and a list of the recorded losses. */
export async function getScrapAndLossReport(run: ReportRun) {
  const { search } = run.filters
  const selected = selectOrders(run, {
    join: ['product', 'bom'],
    defaultStatuses: NOT_CANCELLED,
    ignoresStatusForOrderId: true,
    warehouse: 'own',
    sort: LATEST_FIRST,
  })
  const orders = await flatMapInTurns(selected, (order) =>
    matchesProductAndCategory(run, order) ? [order] : [],
  )
  run.expectOrders(orders)
  const rows = await flatMapInTurns(orders, (order) =>
    scrapOf(run, order).flatMap((scrap) => {
      const { id } = scrap.material
      const share = id ? run.usedShare(order.id, id) : run.receivedInRange(order.id).share
      if (share === 0) return []
      if (share !== 1) for (const figure of SCALED_FIGURES) scrap[figure] *= share
      return rowIfFound(buildRow(run, COLUMNS, scrap), search, [
        'orderNumber',
        'finishedProductName',
        'finishedProductSku',
        'rawMaterialName',
        'rawMaterialSku',
        'bomCode',
        'warehouseName',
      ])
    }),
  )
  const incidents = await lossIncidents(run)
  const incidentRows = incidents.filter((row) =>
    matchesSearch(row, search, [
      'orderNumber',
      'productName',
      'productSku',
      'bomCode',
      'warehouseName',
      'reason',
      'notes',
    ]),
  )
  return { summary: { ...summaryOf(run, rows), totalLossIncidents: incidentRows.length }, rows, incidentRows }
}

/** The order's scrap is split over all its materials before the filters apply. */
function scrapOf(run: ReportRun, order: SelectedOrder): Scrap[] {
  const materials = run.costedMaterials(order.id)
  const costed = byMaterial(materials)
  const allowed = new Map(run.plan(order.id).map((need) => [need.material.id, need]))
  const unplanned = [...costed.values()].filter(
    ({ rawMaterialId, scrapQty, scrapCost }) =>
      !allowed.has(rawMaterialId) && (scrapQty > 0 || scrapCost > 0),
  )
  return [
    ...[...allowed.values()]
      .filter((need) => matchesPlanned(run, order, need))
      .map((need) => plannedScrap(run, order, need, costed.get(need.material.id))),
    ...unplanned
      .filter(({ rawMaterialId }) => matchesUnplanned(run, order, rawMaterialId))
      .map((material) => unplannedScrap(order, material)),
    ...lossesOfOrder(run, order, materials),
  ]
}

/** Adds up lines of the same material, which orders of older versions may have. */
function byMaterial(lines: readonly CostedMaterial[]): Map<string, CostedMaterial> {
  const costed = new Map<string, CostedMaterial>()
  for (const line of lines) {
    const known = costed.get(line.rawMaterialId)
    costed.set(line.rawMaterialId, known ? addUp(known, line) : line)
  }
  return costed
}

const addUp = (one: CostedMaterial, other: CostedMaterial): CostedMaterial => ({
  ...one,
  plannedQty: one.plannedQty + other.plannedQty,
  plannedScrapQty: one.plannedScrapQty + other.plannedScrapQty,
  plannedScrapCost: one.plannedScrapCost + other.plannedScrapCost,
  scrapQty: one.scrapQty + other.scrapQty,
  scrapCost: one.scrapCost + other.scrapCost,
})

const matchesProduct = ({ filters }: ReportRun, order: SelectedOrder, materialId: string): boolean =>
  !filters.productId || [order.product_id, materialId].includes(filters.productId)

function matchesPlanned(
  run: ReportRun,
  order: SelectedOrder,
  { material: { id }, item_category }: PlannedMaterial,
): boolean {
  const product = run.product(order.product_id)
  const material = run.product(id)
  return (
    product !== undefined &&
    material !== undefined &&
    matchesProduct(run, order, id) &&
    lineMatchesCategory({ material, item_category, product }, run.filters.category)
  )
}

/** A material that is not on the bill matches only by its own category. */
function matchesUnplanned(run: ReportRun, order: SelectedOrder, materialId: string): boolean {
  const category = filterValue(run.filters.category)
  const isOfOrder = !category || FINISHED_GOODS.includes(category.toUpperCase())
  return (
    matchesProduct(run, order, materialId) &&
    (isOfOrder || matchesProductCategory(run.product(materialId) ?? {}, category))
  )
}

/** `costed` is undefined for a component that was added to a draft's bill after the order was created. */
function plannedScrap(
  run: ReportRun,
  order: SelectedOrder,
  need: PlannedMaterial,
  costed: CostedMaterial | undefined,
): Scrap {
  const { material, planned_base_quantity: base, planned_scrap_quantity: scrap } = need
  const unitCost = costed?.unitCost ?? need.planned_unit_cost
  const allowedQuantity = costed?.plannedScrapQty ?? scrap
  const allowedCost = costed?.plannedScrapCost ?? allowedQuantity * unitCost
  const quantity = costed?.scrapQty ?? 0
  const cost = costed?.scrapCost ?? 0
  const status = statusOf(run, order, cost - allowedCost)
  const variancePercentage = allowedCost > 0 ? percent(cost - allowedCost, allowedCost) : cost > 0 ? 100 : 0
  const { id, name, sku } = material
  return {
    id: `${order.id}_${id}`,
    order,
    material: { id, name, sku, unit: need.unit || material.unit },
    base: costed?.plannedQty ?? base,
    percentage: percent(scrap, base),
    allowedQuantity,
    allowedCost,
    quantity,
    cost,
    variancePercentage: isComparable({ status }) ? variancePercentage : 0,
    unitCost,
    status,
    statusLabel: STATUSES[status],
  }
}

function statusOf(run: ReportRun, order: SelectedOrder, variance: number): ScrapStatus {
  if (order.status === 'CANCELLED') return 'CANCELLED'
  if (!run.hasBegun(order.id)) return 'PENDING'
  if (variance > TOLERANCE) return 'OVER_ALLOWANCE'
  return variance < -TOLERANCE ? 'SAVINGS' : 'MATCHED'
}

const NOT_ALLOWED = {
  base: 0,
  percentage: 0,
  allowedQuantity: 0,
  allowedCost: 0,
  variancePercentage: 100,
  status: 'OVER_ALLOWANCE',
} as const

const unplannedScrap = (order: SelectedOrder, costed: CostedMaterial): Scrap => ({
  ...NOT_ALLOWED,
  id: `${order.id}_${costed.rawMaterialId}`,
  order,
  material: { id: costed.rawMaterialId, name: costed.name, sku: costed.sku, unit: 'وحدة' },
  quantity: costed.scrapQty,
  cost: costed.scrapCost,
  unitCost: costed.unitCost,
  statusLabel: 'هالك غير مخطط (تجاوز)',
})

/**
 * Losses of the order besides the scrap of its materials: other scrap costs, and the cost of pieces that were
 * never made. Amounts that can come from rounding each material to half a cent are ignored.
 */
function lossesOfOrder(run: ReportRun, order: SelectedOrder, materials: readonly CostedMaterial[]): Scrap[] {
  if (order.status === 'CANCELLED') return []
  const { actualScrapCost, lostCost } = run.requireCosting(order.id)
  const { shared } = totals(run, materials, ['shared', null, 'scrapCost'])
  const cent = 10 ** -run.decimals
  const rounding = Math.max(cent, round((cent / 2) * (materials.length + 1), run.decimals + 1))
  const losses = [
    { kind: 'scrap', name: 'هالك محمل على أمر الإنتاج', cost: run.money(actualScrapCost - shared) },
    { kind: 'loss', name: 'تكلفة وحدات لم تُنتج', cost: lostCost },
  ]
  return losses
    .filter(({ cost }) => cost > rounding)
    .map(({ kind, name, cost }) => ({
      ...NOT_ALLOWED,
      id: `${order.id}_order_${kind}`,
      order,
      material: { id: null, name, sku: '-', unit: 'وحدة' },
      quantity: 1,
      cost,
      unitCost: cost,
      statusLabel: STATUSES.OVER_ALLOWANCE,
    }))
}

function summaryOf(run: ReportRun, rows: readonly ScrapRow[]) {
  const active = rows.filter(({ orderStatus }) => orderStatus !== 'CANCELLED')
  const byStatus = Map.groupBy(active, ({ scrapStatus }) => scrapStatus)
  const countOf = (status: ScrapStatus) => byStatus.get(status)?.length ?? 0
  const sums = totals(
    run,
    active,
    // Orders that have not begun do not count here, because they have saved nothing.
    ['totalPlannedScrapCost', 'money', (row) => row.actualScrapCost - row.scrapCostVariance],
    [['totalActualScrapCost', 'totalFinancialLoss'], 'money', 'actualScrapCost'],
    ['totalPlannedScrapQuantity', 4, (row) => row.actualScrapQuantity - row.scrapQuantityVariance],
    [['totalActualScrapQuantity', 'totalScrapQuantity'], 4, 'actualScrapQuantity'],
    ['netScrapCostVariance', 'money', 'scrapCostVariance'],
    ['netScrapQuantityVariance', 4, 'scrapQuantityVariance'],
  )
  return {
    totalOrdersEvaluated: new Set(rows.map(({ orderId }) => orderId)).size,
    totalLinesCount: rows.length,
    ...sums,
    scrapCostVariancePercentage: shownPercent(sums.netScrapCostVariance, sums.totalPlannedScrapCost),
    overAllowanceCount: countOf('OVER_ALLOWANCE'),
    withinAllowanceCount: countOf('SAVINGS') + countOf('MATCHED'),
  }
}
