import { and, type SqlClause } from '../../db/sql.ts'
import { findOneByOne } from '../../http/turns.ts'
import { atWorkIn } from '../orders/atWork.ts'
import { TOLERANCE } from '../requests.ts'
import { chosen } from './filters.ts'
import { LINE_COLUMNS, type LineFigures, lineFigures, selectMaterialLines } from './materialLines.ts'
import { NOT_CANCELLED, ofStatus } from './orders.ts'
import { buildRow, byText, columnsOf, percent, type RowOf, rowIfFound, shownPercent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

type EfficiencyStatus = 'FAVORABLE' | 'UNFAVORABLE' | 'PENDING' | 'CANCELLED'

interface Judgement {
  quantityVariance: number
  costVariance: number
  scrapQuantityVariance: number
  scrapCostVariance: number
  variancePercentage: number
  status: EfficiencyStatus
}

type Judged = LineFigures & { judgement: Judgement }

const COLUMNS = columnsOf<Judged>()(
  ...LINE_COLUMNS,
  ['plannedQuantity', 4, 'planned'],
  ['plannedScrapQuantity', 4, 'plannedScrap'],
  ['grossPlannedQuantity', 4, 'gross'],
  ['issuedQuantity', 4, 'issued'],
  ['returnedQuantity', 4, 'returned'],
  ['scrapQuantity', 4, 'scrap'],
  [['goodConsumedQuantity', 'netConsumedQuantity'], 4, 'consumed'],
  ['quantityVariance', 4, ({ judgement }) => judgement.quantityVariance],
  ['scrapQuantityVariance', 4, ({ judgement }) => judgement.scrapQuantityVariance],
  ['variancePercentage', 'percent', ({ judgement }) => judgement.variancePercentage],
  ['unitCost', 4, 'unitCost'],
  [['plannedCost', 'plannedMaterialCost'], 'money', 'plannedCost'],
  ['plannedScrapCost', 'money', 'plannedScrapCost'],
  [['actualCost', 'actualMaterialCost'], 'money', 'materialCost'],
  ['actualScrapCost', 'money', 'scrapCost'],
  ['costVariance', 'money', ({ judgement }) => judgement.costVariance],
  ['scrapCostVariance', 'money', ({ judgement }) => judgement.scrapCostVariance],
  ['efficiencyStatus', null, ({ judgement }) => judgement.status],
)

type PlannedConsumptionRow = RowOf<Judged, typeof COLUMNS>

/** What orders were planned to consume, against what they have consumed. */
export async function getPlannedVsActualMaterialConsumption(run: ReportRun) {
  const { filters, range } = run
  const conditions = and(
    ofStatus(filters, { defaultStatuses: NOT_CANCELLED, orderIdLifts: true }),
    ofAnyWarehouse(chosen(filters.warehouseId)),
    atWorkIn(range),
  )
  const lines = await selectMaterialLines(run, conditions)
  lines.sort(
    (a, b) =>
      byText(a.order_number, b.order_number) || byText(a.material.name, b.material.name) || a.row - b.row,
  )
  const rows = await findOneByOne(lineFigures(run, lines), (figures) =>
    rowIfFound(buildRow(run, COLUMNS, { ...figures, judgement: judge(run, figures) }), filters.search, [
      'orderNumber',
      'finishedProductName',
      'finishedProductSku',
      'rawMaterialName',
      'rawMaterialSku',
    ]),
  )
  return { summary: summaryOf(run, rows), rows }
}

const ofAnyWarehouse = (id: string | undefined): SqlClause | undefined =>
  id === undefined
    ? undefined
    : {
        sql: '? IN (line.warehouse_id, own.source_warehouse_id, own.destination_warehouse_id, own.warehouse_id)',
        params: [id],
      }

const NO_VARIANCE = {
  quantityVariance: 0,
  costVariance: 0,
  scrapQuantityVariance: 0,
  scrapCostVariance: 0,
  variancePercentage: 0,
}

function judge(
  run: ReportRun,
  { line, planned, consumed, plannedCost, materialCost, ...scrap }: LineFigures,
): Judgement {
  const status = line.order_status
  if (status === 'CANCELLED') return { ...NO_VARIANCE, status }
  if (!run.hasBegun(line.production_order_id)) return { ...NO_VARIANCE, status: 'PENDING' }
  const quantityVariance = consumed - planned
  const costVariance = materialCost - plannedCost
  return {
    quantityVariance,
    costVariance,
    scrapQuantityVariance: scrap.scrap - scrap.plannedScrap,
    scrapCostVariance: scrap.scrapCost - scrap.plannedScrapCost,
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
