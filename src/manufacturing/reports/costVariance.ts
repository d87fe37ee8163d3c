import { mapInTurns } from '../../http/turns.ts'
import { TOLERANCE } from '../requests.ts'
import {
  ALL_BUT_CANCELLED,
  COST_STATES,
  type CostedOrder,
  costedOrders,
  countedRows,
  isCancelled,
  netVariance,
  ORDER,
  PLANNED_COSTS,
  PLANNED_TOTALS,
  sinceBegun,
  unlessCancelled,
  varianceOf,
  variancePercentageOf,
} from './costedOrders.ts'
import { buildRow, columnsOf, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

interface Judged extends CostedOrder {
  judgement: ReturnType<typeof judge>
}

const COLUMNS = columnsOf<Judged>()(
  ...ORDER,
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
  ['variancePercentage', 'percent', variancePercentageOf],
  ['materialVariance', 'money', sinceBegun((costing) => costing.materialVariance)],
  ['packagingVariance', 'money', sinceBegun((costing) => costing.packagingVariance)],
  ['laborVariance', 'money', sinceBegun((costing) => costing.laborVariance)],
  ['overheadVariance', 'money', sinceBegun((costing) => costing.overheadVariance)],
  ['otherDirectVariance', 'money', sinceBegun((costing) => costing.otherDirectVariance)],
  ['scrapVariance', 'money', sinceBegun((costing) => costing.scrapVariance)],
  [['costPerGoodUnit', 'unitCost'], 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ...COST_STATES,
  ['efficiencyStatus', null, ({ judgement }) => judgement.efficiencyStatus],
  ['evaluationNotes', null, ({ judgement }) => judgement.evaluationNotes],
)

type Verdict = readonly [
  efficiencyStatus: 'FAVORABLE' | 'UNFAVORABLE' | 'PENDING' | 'CANCELLED',
  evaluationNotes: string,
]

function judge(costed: CostedOrder) {
  const variance = varianceOf(costed)
  const [efficiencyStatus, evaluationNotes] = verdictOn(costed, variance)
  return { variance, efficiencyStatus, evaluationNotes }
}

/**
 * An order within its planned cost is favourable only if labour and overhead are recorded, production has
 * ended and the unit cost is not above plan.
 */
function verdictOn({ costing, hasBegun }: CostedOrder, variance: number): Verdict {
  const { plannedLaborCost, actualLaborCost, plannedOverheadCost, actualTotalOverheadCost } = costing
  const lacksConversion =
    (plannedLaborCost > 0 && actualLaborCost <= 0) ||
    (plannedOverheadCost > 0 && actualTotalOverheadCost <= 0)
  const isPartial = costing.status !== 'COMPLETED' && costing.producedQuantity < costing.targetQuantity
  if (isCancelled(costing)) return ['CANCELLED', 'أمر ملغي']
  if (!hasBegun) return ['PENDING', 'لم يبدأ التشغيل بعد']
  if (variance > TOLERANCE) return ['UNFAVORABLE', 'تجاوز في التكلفة']
  if (lacksConversion) return ['PENDING', 'أجور أو أعباء غير مسجلة']
  if (isPartial) return ['PENDING', 'إنتاج جزئي قيد التشغيل']
  if (costing.producedQuantity < costing.targetQuantity && costing.unitCost.difference > TOLERANCE)
    return ['UNFAVORABLE', 'تجاوز في تكلفة الوحدة']
  return ['FAVORABLE', variance < -TOLERANCE ? 'وفر في التكلفة' : 'مطابق للتكلفة المخططة']
}

/** Planned and actual costs of orders by type. */
export async function getPlannedVsActualProductionCost(run: ReportRun) {
  const rows = await mapInTurns(await costedOrders(run, ALL_BUT_CANCELLED), (costed) =>
    buildRow(run, COLUMNS, { ...costed, judgement: judge(costed) }),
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
  return { summary: { ordersCount: counted.length, ...sums, ...netVariance(run, counted) }, rows }
}
