/** Splits the materials of an order into good material, packaging and scrap. */
import { type ClassifiedProduct, isPackagingItem } from '../../../core/reportMatching.ts'
import { TOLERANCE } from '../requests.ts'
import type { PlannedMaterial } from './plan.ts'

/** Costs stored on the order, used if it has no records of its own. */
export interface ClassifiedOrder {
  actual_scrap_cost: number | null
  scrap_cost: number | null
  actual_material_cost: number | null
  material_cost: number | null
}

/** A product with the fields that order costing needs. */
export interface Material {
  id: string
  name: string
  sku: string | null
  unit: string | null
  /** Per base unit, in the requested year. */
  cost_price: number
  item_type: string | null
  isPackaging: boolean
}

/** A component with its quantity for one batch. */
export interface BillComponent {
  material: Material
  quantity: number
  unit: string | null
  scrap_percentage: number
  item_category: string | null
  notes: string | null
}

/** A stored material line of an order. */
export interface MaterialLine {
  id: string
  material: Material
  item_category: string | null
  notes: string | null
  /** `planned_base_quantity` plus `planned_scrap_quantity`. */
  planned_quantity: number
  planned_base_quantity: number
  planned_scrap_quantity: number
  planned_unit_cost: number
  issued_quantity: number
  returned_quantity: number
  scrap_quantity: number
  /** Average cost per unit of what was issued; the planned cost before the first issue. */
  unit_cost: number
}

export interface ScrapLog {
  product_id: string | null
  quantity: number
  scrap_cost: number
  is_recoverable: number | null
  recoverable_value: number | null
}

/** A material line, split into good consumption and scrap. */
export interface ClassifiedMaterialIssue {
  line: MaterialLine
  isPackaging: boolean
  scrapPercentage: number
  basePlannedQty: number
  plannedScrapQty: number
  netIssuedQty: number
  goodConsumedQty: number
  scrapQty: number
  unitCost: number
  /** Cost of the good part only; `scrapCost` comes on top. */
  totalCost: number
  scrapCost: number
}

const exceeds = (value: number, than = 0): boolean => value > than + TOLERANCE
const isEqual = (one: number, other: number): boolean => Math.abs(one - other) <= TOLERANCE

/** Costs that differ by no more than this are the same cost, recorded in two places. */
const COST_TOLERANCE = 0.01

/**
 * Splits an order's materials into good material, packaging and scrap, planned and issued. Scrap that is
 * recorded in several places (material lines, scrap logs, allocations) counts once. `allocatedScrap` is the sum
 * of the scrap allocations: negative if scrap was recovered, undefined if there are none.
 */
export function classifyOrderMaterialIssues(
  order: ClassifiedOrder,
  plan: readonly PlannedMaterial[] = [],
  materialIssues: readonly MaterialLine[] = [],
  scrapLogs: readonly ScrapLog[] = [],
  allocatedScrap?: number,
) {
  const logged = readScrapLogs(scrapLogs)
  const hasOtherScrap = !isEqual(allocatedScrap ?? 0, 0)
  const lines = materialIssues.map((line) =>
    classifyLine(line, logged.byProduct.get(line.material.id), hasOtherScrap),
  )
  const planned = costOfPlan(plan)
  const issued = {
    material: sumOf(lines, ({ isPackaging, totalCost }) => (isPackaging ? 0 : totalCost)),
    packaging: sumOf(lines, ({ isPackaging, totalCost }) => (isPackaging ? totalCost : 0)),
    scrap: sumOf(lines, ({ scrapCost }) => scrapCost),
    scrapQuantity: sumOf(lines, ({ scrapQty }) => scrapQty) + scrapOfUnissued(lines, logged.byProduct),
  }

  // The scrap cost stored on the order was computed by this function, so it counts only if nothing else is
  // recorded.
  const hasRecords = lines.length + scrapLogs.length > 0 || allocatedScrap !== undefined
  const storedScrap = hasRecords ? 0 : order.actual_scrap_cost || order.scrap_cost || 0
  const recorded = recordedScrap(logged, allocatedScrap, issued.scrap)
  const knownScrap = recorded.abnormal + recorded.recoverable || storedScrap
  if (containsScrap(issued, planned.material, knownScrap)) moveToScrap(issued, lines, knownScrap)
  if (lines.length === 0) issued.material = storedMaterialCost(order, planned.material, knownScrap)

  const scrap = finalScrap(recorded, issued.scrap, storedScrap)
  return {
    plannedDirectMaterialCost: planned.material,
    plannedPackagingCost: planned.packaging,
    plannedScrapCost: planned.scrap,
    plannedScrapQuantity: planned.scrapQuantity,
    actualDirectMaterialCost: issued.material,
    actualPackagingIssuesCost: issued.packaging,
    actualScrapQuantity: issued.scrapQuantity,
    materialIssuesScrapCost: issued.scrap,
    actualScrapCost: scrap.cost,
    recoverableScrap: recorded.recoverable,
    abnormalScrap: scrap.abnormal,
    loggedAbnormalScrap: logged.abnormal,
    classifiedIssues: lines,
  }
}

function sumOf<Item>(list: readonly Item[], value: (item: Item) => number): number {
  let sum = 0
  for (const item of list) sum += value(item)
  return sum
}

/** Packaging by item type or, without one, by the name of the category. */
export const isPackagingCheck = ({
  item_type,
  category,
}: Pick<ClassifiedProduct, 'item_type' | 'category'>): boolean => isPackagingItem({ item_type, category })

const isPackagingMaterial = ({
  material,
  item_category,
}: Pick<PlannedMaterial, 'material' | 'item_category'>) =>
  material.isPackaging || item_category === 'PACKAGING'

function costOfPlan(plan: readonly PlannedMaterial[]) {
  const planned = { material: 0, packaging: 0, scrap: 0, scrapQuantity: 0 }
  for (const material of plan) {
    const { planned_base_quantity, planned_scrap_quantity, planned_unit_cost } = material
    planned[isPackagingMaterial(material) ? 'packaging' : 'material'] +=
      planned_base_quantity * planned_unit_cost
    planned.scrap += planned_scrap_quantity * planned_unit_cost
    planned.scrapQuantity += planned_scrap_quantity
  }
  return planned
}

interface LoggedScrap {
  quantity: number
  cost: number
}

function readScrapLogs(logs: readonly ScrapLog[]) {
  const byProduct = new Map<string | null, LoggedScrap>()
  let recoverable = 0
  let abnormal = 0
  for (const { product_id, quantity, scrap_cost, is_recoverable, recoverable_value } of logs) {
    const known = byProduct.get(product_id) ?? { quantity: 0, cost: 0 }
    byProduct.set(product_id, { quantity: known.quantity + quantity, cost: known.cost + scrap_cost })
    if (is_recoverable) recoverable += recoverable_value || scrap_cost
    else abnormal += scrap_cost
  }
  return { byProduct, recoverable, abnormal }
}

/** Logged scrap quantity of products that were never issued to the order. */
function scrapOfUnissued(
  lines: readonly ClassifiedMaterialIssue[],
  logged: ReadonlyMap<string | null, LoggedScrap>,
): number {
  let quantity = 0
  for (const [productId, scrap] of logged)
    if (!lines.some(({ line }) => line.material.id === productId)) quantity += scrap.quantity
  return quantity
}

interface Scrap {
  abnormal: number
  recoverable: number
}

/**
 * Scrap from logs and allocations. An allocation that equals the scrap of the material lines records the same
 * loss, so it is left out.
 */
function recordedScrap(logged: Scrap, allocated = 0, scrapOfLines: number): Scrap {
  const isInLines = exceeds(scrapOfLines) && Math.abs(scrapOfLines - allocated) <= COST_TOLERANCE
  return {
    abnormal: logged.abnormal + (isInLines ? 0 : Math.max(0, allocated)),
    recoverable: logged.recoverable + Math.max(0, -allocated),
  }
}

/**
 * The final scrap cost: the larger of the recorded scrap and the scrap of the material lines, otherwise the
 * cost stored on the order.
 */
function finalScrap({ abnormal, recoverable }: Scrap, scrapOfLines: number, storedCost: number) {
  const recordedTotal = abnormal + recoverable
  if (exceeds(scrapOfLines) && recordedTotal <= scrapOfLines + COST_TOLERANCE)
    return { cost: scrapOfLines, abnormal: Math.max(abnormal, scrapOfLines - recoverable) }
  if (exceeds(recordedTotal)) return { cost: recordedTotal, abnormal }
  return exceeds(storedCost) ? { cost: storedCost, abnormal: storedCost } : { cost: 0, abnormal }
}

function classifyLine(
  line: MaterialLine,
  logged: LoggedScrap = { quantity: 0, cost: 0 },
  hasOtherScrap: boolean,
): ClassifiedMaterialIssue {
  const { planned_base_quantity: basePlannedQty, planned_scrap_quantity: plannedScrapQty } = line
  const { unit_cost: unitCost } = line
  const isPackaging = isPackagingMaterial(line)
  const scrapPercentage = basePlannedQty > 0 ? (plannedScrapQty / basePlannedQty) * 100 : 0
  const netIssuedQty = Math.max(0, line.issued_quantity - line.returned_quantity)
  // If the issue covers exactly the need without scrap, the scrap recorded elsewhere is not part of the
  // issue.
  const isNetNeed = basePlannedQty > 0 && isEqual(netIssuedQty, basePlannedQty)

  let scrapQty = line.scrap_quantity || logged.quantity
  const isScrapExtra = !line.scrap_quantity && scrapQty > 0 && isNetNeed && plannedScrapQty > 0
  // Without a record, the planned scrap percentage applies.
  if (!scrapQty && !isPackaging && !(hasOtherScrap && isNetNeed))
    scrapQty = netIssuedQty - netIssuedQty / (1 + scrapPercentage / 100)
  const scrapCost = scrapQty * (logged.quantity > 0 ? logged.cost / logged.quantity : unitCost)
  return {
    line,
    isPackaging,
    scrapPercentage,
    basePlannedQty,
    plannedScrapQty,
    netIssuedQty,
    goodConsumedQty: Math.max(0, netIssuedQty - (isScrapExtra ? 0 : scrapQty)),
    scrapQty,
    unitCost,
    totalCost: Math.max(0, netIssuedQty * unitCost - (isScrapExtra ? 0 : scrapCost)),
    scrapCost,
  }
}

interface Issued {
  material: number
  scrap: number
  scrapQuantity: number
}

/** Whether the cost of the issued good material contains the scrap that is recorded elsewhere. */
function containsScrap({ material, scrap }: Issued, planned: number, knownScrap: number): boolean {
  if (exceeds(scrap) || !exceeds(knownScrap) || !exceeds(material)) return false
  return exceeds(planned) ? material >= planned + knownScrap - COST_TOLERANCE : material > knownScrap
}

/** Moves the cost of scrap out of the good material, from each line in proportion to its cost. */
function moveToScrap(issued: Issued, lines: readonly ClassifiedMaterialIssue[], knownScrap: number): void {
  const cost = Math.min(issued.material, knownScrap)
  let quantity = 0
  for (const classified of lines) {
    const { isPackaging, totalCost, unitCost, goodConsumedQty } = classified
    if (isPackaging || totalCost <= 0) continue
    const share = (cost * totalCost) / issued.material
    const movedQuantity = share / unitCost
    classified.totalCost = Math.max(0, totalCost - share)
    classified.scrapCost += share
    classified.goodConsumedQty = Math.max(0, goodConsumedQty - movedQuantity)
    classified.scrapQty += movedQuantity
    quantity += movedQuantity
  }
  if (!exceeds(issued.scrapQuantity)) issued.scrapQuantity += quantity
  issued.material -= cost
  issued.scrap = cost
}

/** Material cost stored on an order without material lines, less the scrap that it contains. */
function storedMaterialCost(order: ClassifiedOrder, planned: number, scrap: number): number {
  const cost = Math.max(0, order.actual_material_cost || order.material_cost || 0)
  const contains = scrap > 0 && planned > 0 && cost >= planned + scrap - COST_TOLERANCE
  return contains ? Math.max(0, cost - scrap) : cost
}
