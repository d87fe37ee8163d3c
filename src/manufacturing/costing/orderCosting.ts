import { sum } from '../../../core/aggregates.ts'
import {
  numberOrZero,
  PERCENT_DECIMALS,
  positiveOrZero,
  round,
  roundWithoutEpsilon,
  safeDivide,
} from '../../../core/numbers.ts'
import { basisOf } from '../bills/standardCost.ts'
import type { CostAllocationType, ProductionOrderStatus } from '../records.ts'
import { TOLERANCE } from '../requests.ts'
import { type ClassifiedMaterialIssue, classifyOrderMaterialIssues } from './classification.ts'
import { type CostedOrder, type OrderCostingInput, requireCostingInput } from './inputs.ts'

/*
 * Computes the planned and actual costs of production orders. `inputs.ts` reads the stored data, `plan.ts`
 * derives the planned materials from the bill, and `classification.ts` splits the issued ones into good
 * material, packaging and scrap.
 */

export type ProductionOrderCosting = ReturnType<typeof costOrder>

/** `costOrder` without materials and allocations. */
export type ProductionOrderFigures = ReturnType<typeof costFigures>

/** Quantities and costs of one material: planned, issued, consumed and scrapped. */
export type CostedMaterial = ReturnType<typeof toCostedMaterial>

export const calculateProductionOrderCosting = (companyId: string, orderId: string): ProductionOrderCosting =>
  costOrder(requireCostingInput(companyId, orderId))

const COST_STATUSES: Readonly<Record<ProductionOrderStatus, readonly [status: string, label: string]>> = {
  DRAFT: ['PENDING_START', 'معلق (بانتظار البدء)'],
  RELEASED: ['PENDING_MATERIALS', 'معلق بانتظار صرف الخامات'],
  IN_PROGRESS: ['IN_PROGRESS', 'قيد التشغيل وتجميع التكاليف آلياً'],
  PARTIALLY_COMPLETED: ['PARTIAL_CALCULATED', 'إنتاج جزئي - تم الحساب آلياً'],
  COMPLETED: ['FINALIZED', 'مكتمل ومرحل للمخزون والحسابات'],
  CANCELLED: ['CANCELLED', 'أمر ملغي'],
}

/**
 * In these statuses an order costs the labour and overhead that its bill plans, unless actual ones are
 * recorded.
 */
const STATUSES_SINCE_RELEASE: readonly ProductionOrderStatus[] = [
  'RELEASED',
  'IN_PROGRESS',
  'PARTIALLY_COMPLETED',
  'COMPLETED',
]
const STATUSES_WITH_OUTPUT: readonly ProductionOrderStatus[] = ['PARTIALLY_COMPLETED', 'COMPLETED']

/** All figures of an order, with its materials and allocations. */
export function costOrder(input: OrderCostingInput) {
  const materials = classifyMaterials(input)
  return {
    ...withAnswerNames(costFigures(input, materials)),
    materialComponents: costMaterials(input, materials),
    costAllocations: input.allocations,
  }
}

/** Only the materials, for reports that need no other figures. */
export const costMaterials = (
  { decimals }: OrderCostingInput,
  { classifiedIssues }: ClassifiedMaterials,
): CostedMaterial[] => classifiedIssues.map((classified) => toCostedMaterial(classified, decimals))

export type ClassifiedMaterials = ReturnType<typeof classifyMaterials>

export const classifyMaterials = ({ order, plan, lines, scrapLogs, allocations }: OrderCostingInput) =>
  classifyOrderMaterialIssues(order, plan, lines, scrapLogs, sumAllocations(allocations).get('SCRAP'))

/** The planned and actual costs of an order, not yet rounded. */
function sumCosts(input: OrderCostingInput, materials: ClassifiedMaterials) {
  const { order } = input
  const allocated = sumAllocations(input.allocations)
  const planned = {
    material: materials.plannedDirectMaterialCost,
    packaging: materials.plannedPackagingCost,
    scrap: materials.plannedScrapCost,
    labor: order.planned_labor_cost,
    overhead: order.planned_overhead_cost,
    other: 0,
  }
  const { machine, overhead } = overheadOf(input, allocated)
  const actual = {
    material: materials.actualDirectMaterialCost,
    packaging: packagingOf(input, allocated, materials.actualPackagingIssuesCost),
    scrap: materials.actualScrapCost,
    labor: laborOf(input, allocated),
    overhead: overhead + machine,
    other: allocated.get('OTHER_DIRECT') || positiveOrZero(order.other_direct_cost),
  }
  const plannedTotal = totalOf(planned)
  const actualTotal = Math.max(0, totalOf(actual) - materials.recoverableScrap)
  const variancePercentage = plannedTotal > 0 ? ((actualTotal - plannedTotal) / plannedTotal) * 100 : 0
  // Scrap recorded as an amount adds no cost: it is a part of what the issued materials cost.
  const spent = totalOf({ ...actual, scrap: materials.materialIssuesScrapCost })
  const lost = lostCostOf(input, spent, allocated.get('SCRAP'))
  return { planned, actual, machine, overhead, plannedTotal, actualTotal, variancePercentage, lost }
}

/**
 * The figures without materials and allocations, each under one name. Everything is computed from unrounded
 * values and rounded once in the result.
 */
export function costFigures(input: OrderCostingInput, materials = classifyMaterials(input)) {
  const { order, decimals } = input
  const money = (amount: number) => round(amount, decimals)
  const costs = sumCosts(input, materials)
  const { planned, actual, plannedTotal, actualTotal } = costs
  const target = order.target_quantity || 1
  const produced = numberOrZero(order.produced_quantity)
  const plannedUnitCost = plannedTotal / target
  const actualUnitCost = unitCostOf(input, actualTotal)
  const [costStatus, costStatusLabel] = COST_STATUSES[order.status] ?? COST_STATUSES.DRAFT
  return {
    orderId: order.id,
    orderNumber: order.order_number,
    productName: order.product_name,
    productSku: order.product_sku,
    status: order.status,
    costStatus,
    costStatusLabel,
    bomVersion: order.bom_version,
    bomOutputUnit: order.bom_output_unit || 'kg',
    targetQuantity: target,
    producedQuantity: produced,
    rejectedQuantity: input.received.rejected,
    yieldPercentage: (produced / target) * 100,

    plannedDirectMaterialCost: money(planned.material),
    plannedPackagingCost: money(planned.packaging),
    plannedScrapCost: money(planned.scrap),
    plannedMaterialWithPackaging: money(planned.material + planned.packaging),
    plannedLaborCost: money(planned.labor),
    plannedOverheadCost: money(planned.overhead),
    plannedOtherDirectCost: 0,
    plannedTotalCost: money(plannedTotal),
    plannedUnitCost: round(plannedUnitCost, 4),
    estimatedBomMaterialCost: money(planned.material + planned.packaging + planned.scrap),

    actualDirectMaterialCost: money(actual.material),
    actualPackagingCost: money(actual.packaging),
    actualMaterialWithPackaging: money(actual.material + actual.packaging),
    actualLaborCost: money(actual.labor),
    actualMachineCost: money(costs.machine),
    actualTotalOverheadCost: money(actual.overhead),
    actualOtherDirectCost: money(actual.other),
    actualScrapCost: money(actual.scrap),
    recoverableScrapCost: money(materials.recoverableScrap),
    abnormalScrapCost: money(materials.abnormalScrap),
    totalActualProductionCost: money(actualTotal),
    additionalProductionCosts: money(Math.max(0, actualTotal - actual.material)),
    costPerGoodFinishedUnit: round(actualUnitCost, 4),
    wipValue: money(order.wip_cost),
    lostCost: money(costs.lost),

    materialVariance: money(actual.material - planned.material),
    packagingVariance: money(actual.packaging - planned.packaging),
    laborVariance: money(actual.labor - planned.labor),
    overheadVariance: money(actual.overhead - planned.overhead),
    otherDirectVariance: money(actual.other),
    scrapVariance: money(actual.scrap - planned.scrap),
    costVariance: money(actualTotal - plannedTotal),
    variancePercentage: round(costs.variancePercentage, PERCENT_DECIMALS),
    plannedScrapQuantity: round(materials.plannedScrapQuantity, 4),
    actualScrapQuantity: round(materials.actualScrapQuantity, 4),
    scrapQuantityVariance: round(materials.actualScrapQuantity - materials.plannedScrapQuantity, 4),

    ...configurationOf(order, planned, actual),
    breakdown: breakdownOf(input, materials, costs),
    unitCost: {
      planned: round(plannedUnitCost, 4),
      actual: round(actualUnitCost, 4),
      difference: round(actualUnitCost - plannedUnitCost, 4),
    },
  }
}

/** Planned and actual costs side by side, by kind. */
function breakdownOf(
  { order, decimals }: OrderCostingInput,
  materials: ClassifiedMaterials,
  costs: ReturnType<typeof sumCosts>,
) {
  const { planned, actual } = costs
  const { plannedScrapQuantity, actualScrapQuantity } = materials
  const money = (amount: number) => roundWithoutEpsilon(amount, decimals)
  const quantity = (amount: number) => roundWithoutEpsilon(amount, 3)
  const compare = (planned: number, actual: number) => ({
    planned: money(planned),
    actual: money(actual),
    variance: money(actual - planned),
  })
  return {
    materials: compare(planned.material, actual.material),
    labor: {
      ...compare(planned.labor, actual.labor),
      actualHours: numberOrZero(order.actual_labor_hours),
    },
    machineAndOverhead: {
      planned: money(planned.overhead),
      actualMachine: money(costs.machine),
      actualMachineHours: numberOrZero(order.actual_machine_hours),
      actualOverhead: money(costs.overhead),
      actualTotal: money(actual.overhead),
      variance: money(actual.overhead - planned.overhead),
    },
    packaging: compare(planned.packaging, actual.packaging),
    otherDirectCosts: compare(planned.other, actual.other),
    scrapAndLoss: {
      ...compare(planned.scrap, actual.scrap),
      recoverableScrap: money(materials.recoverableScrap),
      abnormalScrap: money(materials.abnormalScrap),
      plannedQuantity: quantity(plannedScrapQuantity),
      actualQuantity: quantity(actualScrapQuantity),
      varianceQuantity: quantity(actualScrapQuantity - plannedScrapQuantity),
    },
    total: {
      ...compare(costs.plannedTotal, costs.actualTotal),
      variancePercentage: roundWithoutEpsilon(costs.variancePercentage, PERCENT_DECIMALS),
    },
  }
}

/**
 * Adds the further names under which answers give some figures. They are for other programs that read answers;
 * the type leaves them out, so that this program uses one name for each figure.
 */
export function withAnswerNames(figures: ProductionOrderFigures): ProductionOrderFigures {
  const {
    bomOutputUnit,
    producedQuantity,
    plannedDirectMaterialCost,
    plannedTotalCost,
    actualDirectMaterialCost,
    actualTotalOverheadCost,
    totalActualProductionCost,
    costPerGoodFinishedUnit,
    costVariance,
    variancePercentage,
  } = figures
  const answer = {
    ...figures,
    bom_output_unit: bomOutputUnit,
    actualGoodOutput: producedQuantity,
    plannedMaterialCost: plannedDirectMaterialCost,
    plannedProductionCost: plannedTotalCost,
    plannedCost: plannedTotalCost,
    direct_materials_cost: actualDirectMaterialCost,
    actualMaterialCost: actualDirectMaterialCost,
    packaging_cost: figures.actualPackagingCost,
    scrap_cost: figures.actualScrapCost,
    direct_labor_cost: figures.actualLaborCost,
    manufacturing_overhead_cost: actualTotalOverheadCost,
    actualOverheadCost: actualTotalOverheadCost,
    other_costs: figures.actualOtherDirectCost,
    actualTotalCost: totalActualProductionCost,
    actualCost: totalActualProductionCost,
    netCapitalizedCost: totalActualProductionCost,
    actualUnitCost: costPerGoodFinishedUnit,
    costPerGoodUnit: costPerGoodFinishedUnit,
    costPerUnit: costPerGoodFinishedUnit,
    varianceCost: costVariance,
    totalVariance: costVariance,
    costVariancePercentage: variancePercentage,
  }
  return answer
}

/**
 * Cost per good piece. For a completed order: its total cost divided by the produced quantity. For others:
 * the average cost of the receipts, if there are any. Orders of earlier versions may have produced goods
 * without a receipt.
 */
function unitCostOf({ order, received }: OrderCostingInput, actualTotal: number): number {
  if (order.status !== 'COMPLETED' && received.quantity > 0) return received.cost / received.quantity
  return order.produced_quantity > 0 ? actualTotal / order.produced_quantity : 0
}

/**
 * The part of a completed order's cost that is neither in finished goods nor recorded as scrap. 0 if the
 * whole target was produced: the last receipt takes all remaining cost, so a difference comes from rounding.
 */
function lostCostOf({ order, received, scrapLogs }: OrderCostingInput, spent: number, scrap = 0): number {
  const isAllMade = order.produced_quantity >= order.target_quantity - TOLERANCE
  if (order.status !== 'COMPLETED' || received.quantity === 0 || isAllMade) return 0
  return Math.max(
    0,
    spent - received.cost - order.wip_cost - sum(scrapLogs, 'scrap_cost', 4) - Math.max(0, scrap),
  )
}

interface Costs {
  material: number
  packaging: number
  scrap: number
  labor: number
  overhead: number
  other: number
}

const totalOf = ({ material, packaging, scrap, labor, overhead, other }: Costs): number =>
  material + packaging + labor + overhead + other + scrap

type Allocated = ReadonlyMap<string, number>

/** Sums of the allocations by type. Types without allocations are missing. */
function sumAllocations(allocations: OrderCostingInput['allocations']): Allocated {
  const sums = new Map<string, number>()
  for (const { cost_type, amount } of allocations) {
    const type = cost_type.trim().toUpperCase() as CostAllocationType
    sums.set(type, round((sums.get(type) ?? 0) + amount, 4))
  }
  return sums
}

/** Orders of earlier versions store their packaging cost but have no material lines. */
function packagingOf({ order, lines }: OrderCostingInput, allocated: Allocated, issued: number): number {
  const cost = issued + (allocated.get('PACKAGING') ?? 0)
  return cost || (lines.length === 0 ? positiveOrZero(order.packaging_cost) : 0)
}

/**
 * The first of these that is not 0: allocated labour, recorded hours at their rate, labour planned by the
 * bill, labour stored on the order. A cancelled order has only its allocations.
 */
function laborOf({ order, costCenter }: OrderCostingInput, allocated: Allocated): number {
  if (order.status === 'CANCELLED') return allocated.get('LABOR') ?? 0
  const rate = positiveOrZero(costCenter?.hourly_labor_rate)
  const standardHours = positiveOrZero(order.planned_labor_hours)
  const standardCost = positiveOrZero(order.planned_labor_cost)
  const isReleased = STATUSES_SINCE_RELEASE.includes(order.status)
  return (
    allocated.get('LABOR') ||
    positiveOrZero(order.actual_labor_hours) * (rate || safeDivide(standardCost, standardHours)) ||
    (isReleased ? standardHours * rate || standardCost : 0) ||
    positiveOrZero(order.actual_labor_cost || order.labor_cost)
  )
}

/**
 * The first of these that is not 0: allocated costs, hours at the rates of the cost centre, overhead planned
 * by the bill, costs stored on the order. A cancelled order has only its allocations.
 */
function overheadOf(
  { order, costCenter }: OrderCostingInput,
  allocated: Allocated,
): { machine: number; overhead: number } {
  const booked = { machine: allocated.get('MACHINE') ?? 0, overhead: allocated.get('OVERHEAD') ?? 0 }
  if (booked.machine || booked.overhead || order.status === 'CANCELLED') return booked

  const laborHours = positiveOrZero(order.actual_labor_hours) || order.planned_labor_hours
  const machineHours = positiveOrZero(order.actual_machine_hours) || order.planned_machine_hours
  const drivers: Readonly<Record<string, number>> = {
    LABOR_HOURS: laborHours,
    MACHINE_HOURS: machineHours,
    UNITS_PRODUCED: positiveOrZero(order.produced_quantity) || numberOrZero(order.target_quantity),
  }
  const rated = {
    machine: machineHours * positiveOrZero(costCenter?.hourly_machine_rate),
    overhead: (drivers[basisOf(costCenter ?? {})] ?? 0) * positiveOrZero(costCenter?.overhead_rate_per_hour),
  }
  if (rated.machine || rated.overhead) return rated

  const standard = STATUSES_SINCE_RELEASE.includes(order.status)
    ? positiveOrZero(order.planned_overhead_cost)
    : 0
  if (standard) return { machine: 0, overhead: standard }
  return {
    machine: numberOrZero(order.actual_machine_cost || order.machine_cost),
    overhead: numberOrZero(order.actual_overhead_cost || order.overhead_cost),
  }
}

/** For labour, overhead and packaging: whether the bill plans them and whether actual costs are recorded. */
function configurationOf(order: CostedOrder, planned: Costs, actual: Costs) {
  const isReleased = STATUSES_SINCE_RELEASE.includes(order.status)
  const laborConfigured = order.planned_labor_cost > 0
  const overheadConfigured = order.planned_overhead_cost > 0
  const packagingConfigured = planned.packaging > 0
  const [laborStatus, laborStatusLabel] = stateOf(actual.labor, laborConfigured, isReleased)
  const [overheadStatus, overheadStatusLabel] = stateOf(actual.overhead, overheadConfigured, isReleased, [
    'ALLOCATED',
    'محمل',
  ])
  const [packagingStatus, packagingStatusLabel] = stateOf(
    actual.packaging,
    packagingConfigured,
    STATUSES_WITH_OUTPUT.includes(order.status),
  )
  return {
    laborConfigured,
    overheadConfigured,
    packagingConfigured,
    laborStatus,
    laborStatusLabel,
    overheadStatus,
    overheadStatusLabel,
    packagingStatus,
    packagingStatusLabel,
  }
}

type State = readonly [status: string, label: string]

function stateOf(
  actual: number,
  isPlanned: boolean,
  isDue: boolean,
  done: State = ['RECORDED', 'مسجل'],
): State {
  if (actual > 0) return done
  if (!isPlanned) return ['UNCONFIGURED', 'غير مهيأ']
  return isDue ? ['PENDING_ALLOCATION', `غير ${done[1]} (0.00)`] : ['PENDING', 'معلق']
}

function toCostedMaterial(classified: ClassifiedMaterialIssue, decimals: number) {
  const money = (amount: number) => round(amount, decimals)
  const { line, isPackaging, unitCost, totalCost, scrapCost } = classified
  const { basePlannedQty, plannedScrapQty, goodConsumedQty, scrapQty } = classified
  const { id, name, sku } = line.material
  const good = round(goodConsumedQty, 4)
  return {
    lineId: line.id,
    rawMaterialId: id,
    name,
    sku,
    isPackaging,
    scrapPercentage: classified.scrapPercentage,
    plannedQty: round(basePlannedQty, 4),
    grossPlannedQty: round(line.planned_quantity, 4),
    plannedScrapQty: round(plannedScrapQty, 4),
    issuedQty: round(line.issued_quantity, 4),
    returnedQty: round(line.returned_quantity, 4),
    scrapQty: round(scrapQty, 4),
    goodConsumedQty: good,
    netConsumedQty: good,
    netIssuedQty: round(classified.netIssuedQty, 4),
    varianceQty: round(goodConsumedQty - basePlannedQty, 4),
    scrapVarianceQty: round(scrapQty - plannedScrapQty, 4),
    unitCost: round(unitCost, 4),
    basePlannedCost: money(basePlannedQty * line.planned_unit_cost),
    plannedScrapCost: money(plannedScrapQty * line.planned_unit_cost),
    directMaterialCost: isPackaging ? 0 : money(totalCost),
    packagingCost: isPackaging ? money(totalCost) : 0,
    scrapCost: money(scrapCost),
    totalCost: money(totalCost),
    grossDischargedCost: money(totalCost + scrapCost),
  }
}
