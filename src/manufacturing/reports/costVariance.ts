import { oneByOne } from '../../http/turns.ts'
import type { ProductionOrderFigures } from '../costing/orderCosting.ts'
import { TOLERANCE } from '../requests.ts'
import {
  ALL_BUT_CANCELLED,
  COST_STATES,
  type CostedOrder,
  costedOrders,
  countedRows,
  isCancelled,
  isUnstarted,
  netVariance,
  PLANNED_COSTS,
  PLANNED_TOTALS,
  unlessCancelled,
} from './costedOrders.ts'
import { buildRow, columnsOf, percent, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

interface Judged extends CostedOrder {
  judgement: ReturnType<typeof judge>
}

/** How a part of the costs differs from its plan, once there is anything to compare. */
const sinceStart =
  (read: (costing: ProductionOrderFigures) => number) =>
  ({ costing }: CostedOrder): number =>
    isCancelled(costing) || isUnstarted(costing) ? 0 : read(costing)

const COLUMNS = columnsOf<Judged>()(
  ['orderId', null, ({ costing }) => costing.orderId],
  ['orderNumber', null, ({ costing }) => costing.orderNumber],
  ['productName', null, ({ costing }) => costing.productName],
  ['productSku', null, ({ costing }) => costing.productSku],
  ['status', null, ({ costing }) => costing.status],
  ...PLANNED_COSTS,
  [
    ['actualMaterialCost', 'actualDirectMaterialCost'],
    'money',
    unlessCancelled((costing) => costing.actualDirectMaterialCost),
  ],
  ['actualPackagingCost', 'money', unlessCancelled((costing) => costing.actualPackagingCost)],
  ['actualLaborCost', 'money', unlessCancelled((costing) => costing.actualLaborCost)],
  ['actualOtherDirectCost', 'money', unlessCancelled((costing) => costing.actualOtherDirectCost)],
  ['actualScrapCost', 'money', unlessCancelled((costing) => costing.actualScrapCost)],
  [
    ['actualOverheadCost', 'actualTotalOverheadCost'],
    'money',
    unlessCancelled((costing) => costing.actualTotalOverheadCost),
  ],
  [
    ['actualCost', 'actualTotalCost'],
    'money',
    unlessCancelled((costing) => costing.totalActualProductionCost),
  ],
  ['varianceCost', 'money', ({ judgement }) => judgement.variance],
  ['variancePercentage', 'percent', ({ judgement }) => judgement.percentage],
  ['materialVariance', 'money', sinceStart((costing) => costing.materialVariance)],
  ['packagingVariance', 'money', sinceStart((costing) => costing.packagingVariance)],
  ['laborVariance', 'money', sinceStart((costing) => costing.laborVariance)],
  ['overheadVariance', 'money', sinceStart((costing) => costing.overheadVariance)],
  ['otherDirectVariance', 'money', sinceStart((costing) => costing.otherDirectVariance)],
  ['scrapVariance', 'money', sinceStart((costing) => costing.scrapVariance)],
  [['costPerGoodUnit', 'unitCost'], 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ...COST_STATES,
  ['efficiencyStatus', null, ({ judgement }) => judgement.efficiencyStatus],
  ['evaluationNotes', null, ({ judgement }) => judgement.evaluationNotes],
)

type Verdict = readonly [
  efficiencyStatus: 'FAVORABLE' | 'UNFAVORABLE' | 'PENDING' | 'CANCELLED',
  evaluationNotes: string,
]

function judge(costing: ProductionOrderFigures) {
  const { totalActualProductionCost: actual, plannedTotalCost: planned } = costing
  const hasBegun = !isCancelled(costing) && !isUnstarted(costing)
  const variance = hasBegun ? actual - planned : 0
  const [efficiencyStatus, evaluationNotes] = verdictOn(costing, variance)
  return { variance, percentage: percent(variance, planned), efficiencyStatus, evaluationNotes }
}

/** Below its plan an order has saved something only if all its costs are there and all is made. */
function verdictOn(costing: ProductionOrderFigures, variance: number): Verdict {
  const { plannedLaborCost, actualLaborCost, plannedOverheadCost, actualTotalOverheadCost } = costing
  const lacksConversion =
    (plannedLaborCost > 0 && actualLaborCost <= 0) ||
    (plannedOverheadCost > 0 && actualTotalOverheadCost <= 0)
  const isPartial = costing.status !== 'COMPLETED' && costing.producedQuantity < costing.targetQuantity
  if (isCancelled(costing)) return ['CANCELLED', 'أمر ملغي']
  if (isUnstarted(costing)) return ['PENDING', 'لم يبدأ التشغيل بعد']
  if (variance > TOLERANCE) return ['UNFAVORABLE', 'تجاوز في التكلفة']
  if (lacksConversion) return ['PENDING', 'أجور أو أعباء غير مسجلة']
  if (isPartial) return ['PENDING', 'إنتاج جزئي قيد التشغيل']
  return ['FAVORABLE', variance < -TOLERANCE ? 'وفر في التكلفة' : 'مطابق للتكلفة المخططة']
}

/** What orders were planned to cost and what they have cost, part by part. */
export async function getPlannedVsActualProductionCost(run: ReportRun) {
  const rows = await oneByOne(await costedOrders(run, ALL_BUT_CANCELLED), (costed) =>
    buildRow(run, COLUMNS, { ...costed, judgement: judge(costed.costing) }),
  )
  const counted = countedRows(run, rows)
  const sums = totals(
    run,
    counted,
    ...PLANNED_TOTALS,
    ['totalActualCost', 'money', 'actualCost'],
    ['totalActualMaterialCost', 'money', 'actualMaterialCost'],
    ['totalActualPackagingCost', 'money', 'actualPackagingCost'],
    ['totalActualLaborCost', 'money', 'actualLaborCost'],
    ['totalActualOverheadCost', 'money', 'actualOverheadCost'],
    ['totalActualOtherDirectCost', 'money', 'actualOtherDirectCost'],
    ['totalScrapCost', 'money', 'actualScrapCost'],
    ['materialVariance', 'money', 'materialVariance'],
    ['packagingVariance', 'money', 'packagingVariance'],
    ['laborVariance', 'money', 'laborVariance'],
    ['overheadVariance', 'money', 'overheadVariance'],
    ['otherDirectVariance', 'money', 'otherDirectVariance'],
    ['scrapVariance', 'money', 'scrapVariance'],
  )
  return { summary: { ordersCount: counted.length, ...sums, ...netVariance(run, sums) }, rows }
}
