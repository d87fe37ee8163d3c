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
  unlessCancelled,
  unlessNotBegun,
  varianceOf,
  variancePercentageOf,
} from './costedOrders.ts'
import { buildRow, columnsOf, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

interface EvaluatedOrder extends CostedOrder {
  evaluation: ReturnType<typeof evaluate>
}

const COLUMNS = columnsOf<EvaluatedOrder>()(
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
  ['varianceCost', 'money', ({ evaluation }) => evaluation.variance],
  ['variancePercentage', 'percent', variancePercentageOf],
  ['materialVariance', 'money', unlessNotBegun((costing) => costing.materialVariance)],
  ['packagingVariance', 'money', unlessNotBegun((costing) => costing.packagingVariance)],
  ['laborVariance', 'money', unlessNotBegun((costing) => costing.laborVariance)],
  ['overheadVariance', 'money', unlessNotBegun((costing) => costing.overheadVariance)],
  ['otherDirectVariance', 'money', unlessNotBegun((costing) => costing.otherDirectVariance)],
  ['scrapVariance', 'money', unlessNotBegun((costing) => costing.scrapVariance)],
  [['costPerGoodUnit', 'unitCost'], 4, unlessCancelled((costing) => costing.costPerGoodFinishedUnit)],
  ...COST_STATES,
  ['efficiencyStatus', null, ({ evaluation }) => evaluation.efficiencyStatus],
  ['evaluationNotes', null, ({ evaluation }) => evaluation.evaluationNotes],
)

type Evaluation = readonly [
  efficiencyStatus: 'FAVORABLE' | 'UNFAVORABLE' | 'PENDING' | 'CANCELLED',
  evaluationNotes: string,
]

function evaluate(costed: CostedOrder) {
  const variance = varianceOf(costed)
  const [efficiencyStatus, evaluationNotes] = evaluationOf(costed, variance)
  return { variance, efficiencyStatus, evaluationNotes }
}

/**
 * An order within its planned cost is favourable only if labour and overhead are recorded, production has
 * ended and the unit cost is not above plan.
 */
function evaluationOf({ costing, hasBegun }: CostedOrder, variance: number): Evaluation {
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
    buildRow(run, COLUMNS, { ...costed, evaluation: evaluate(costed) }),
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
