import { flatMapInTurns } from '../../http/turns.ts'
import type { StoredLine } from '../costing/inputs.ts'
import { activeWithin } from '../orders/activeOrders.ts'
import { TOLERANCE } from '../requests.ts'
import { filterValue } from './filters.ts'
import {
  type ConsumingOrder,
  consumingOrders,
  LINE_COLUMNS,
  type LineFigures,
  lineFigures,
  SEARCHED_FIELDS,
} from './materialLines.ts'
import { NOT_CANCELLED, statusCondition } from './orderSelection.ts'
import { buildRow, byText, columnsOf, percent, type RowOf, rowIfFound, shownPercent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

type EfficiencyStatus = 'FAVORABLE' | 'UNFAVORABLE' | 'PENDING' | 'CANCELLED'

interface Evaluation {
  quantityVariance: number
  costVariance: number
  scrapQuantityVariance: number
  scrapCostVariance: number
  variancePercentage: number
  status: EfficiencyStatus
}

type EvaluatedLine = LineFigures & { evaluation: Evaluation }

const COLUMNS = columnsOf<EvaluatedLine>()(
  ...LINE_COLUMNS,
  ['plannedQuantity', 4, 'planned'],
  ['plannedScrapQuantity', 4, 'plannedScrap'],
  ['grossPlannedQuantity', 4, 'gross'],
  ['issuedQuantity', 4, 'issued'],
  ['returnedQuantity', 4, 'returned'],
  ['scrapQuantity', 4, 'scrap'],
  [['goodConsumedQuantity', 'netConsumedQuantity'], 4, 'consumed'],
  ['quantityVariance', 4, ({ evaluation }) => evaluation.quantityVariance],
  ['scrapQuantityVariance', 4, ({ evaluation }) => evaluation.scrapQuantityVariance],
  ['variancePercentage', 'percent', ({ evaluation }) => evaluation.variancePercentage],
  ['unitCost', 4, 'unitCost'],
  [['plannedCost', 'plannedMaterialCost'], 'money', 'plannedCost'],
  ['plannedScrapCost', 'money', 'plannedScrapCost'],
  [['actualCost', 'actualMaterialCost'], 'money', 'materialCost'],
  ['actualScrapCost', 'money', 'scrapCost'],
  ['costVariance', 'money', ({ evaluation }) => evaluation.costVariance],
  ['scrapCostVariance', 'money', ({ evaluation }) => evaluation.scrapCostVariance],
  ['efficiencyStatus', null, ({ evaluation }) => evaluation.status],
)

type PlannedConsumptionRow = RowOf<EvaluatedLine, typeof COLUMNS>

/** Planned and actual material consumption of orders. */
export async function getPlannedVsActualMaterialConsumption(run: ReportRun) {
  const { filters, range } = run
  const orders = consumingOrders(
    run,
    'ASC',
    statusCondition(filters, { defaultStatuses: NOT_CANCELLED, ignoresStatusForOrderId: true }),
    activeWithin(range),
  )
  const warehouse = filterValue(filters.warehouseId)
  const rows = await flatMapInTurns(orders, (order) =>
    lineFigures(run, order, (line) => !warehouse || warehousesOf(order, line).includes(warehouse))
      .sort((a, b) => byText(a.material.name, b.material.name))
      .flatMap((figures) =>
        rowIfFound(
          buildRow(run, COLUMNS, { ...figures, evaluation: evaluate(run, figures) }),
          filters.search,
          SEARCHED_FIELDS,
        ),
      ),
  )
  return { summary: summaryOf(run, rows), rows }
}

const warehousesOf = (order: ConsumingOrder, line: StoredLine): readonly (string | null)[] => [
  line.warehouse_id,
  order.source_warehouse_id,
  order.destination_warehouse_id,
  order.warehouse_id,
]

const NO_VARIANCE = {
  quantityVariance: 0,
  costVariance: 0,
  scrapQuantityVariance: 0,
  scrapCostVariance: 0,
  variancePercentage: 0,
}

function evaluate(run: ReportRun, figures: LineFigures): Evaluation {
  const { order, planned, consumed, plannedCost, materialCost } = figures
  const { status } = order
  if (status === 'CANCELLED') return { ...NO_VARIANCE, status }
  if (!run.hasBegun(order.id)) return { ...NO_VARIANCE, status: 'PENDING' }
  const quantityVariance = consumed - planned
  const costVariance = materialCost - plannedCost
  return {
    quantityVariance,
    costVariance,
    scrapQuantityVariance: figures.scrap - figures.plannedScrap,
    scrapCostVariance: figures.scrapCost - figures.plannedScrapCost,
    variancePercentage: percent(quantityVariance, planned),
    status: costVariance <= TOLERANCE ? 'FAVORABLE' : 'UNFAVORABLE',
  }
}

function summaryOf(run: ReportRun, rows: readonly PlannedConsumptionRow[]) {
  const active = rows.filter(({ orderStatus }) => orderStatus !== 'CANCELLED')
  const countOf = (status: EfficiencyStatus) =>
    active.filter(({ efficiencyStatus }) => efficiencyStatus === status).length
  const sums = totals(
    run,
    active,
    [
      ['totalPlannedCost', 'totalPlannedMaterialCost', 'totalPlannedDirectMaterialsCost'],
      'money',
      'plannedCost',
    ],
    [['totalActualCost', 'totalActualMaterialCost'], 'money', 'actualCost'],
    ['totalPlannedScrapCost', 'money', 'plannedScrapCost'],
    ['totalActualScrapCost', 'money', 'actualScrapCost'],
    ['netVarianceCost', 'money', 'costVariance'],
    ['netScrapCostVariance', 'money', 'scrapCostVariance'],
  )
  return {
    itemsEvaluated: active.length,
    ...sums,
    overallVariancePercentage: shownPercent(sums.netVarianceCost, sums.totalPlannedCost),
    favorableCount: countOf('FAVORABLE'),
    unfavorableCount: countOf('UNFAVORABLE'),
    pendingCount: countOf('PENDING'),
  }
}
