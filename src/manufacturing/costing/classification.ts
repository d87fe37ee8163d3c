import { namesPackaging } from '../../../core/reportMatching.ts'
import { TOLERANCE } from '../requests.ts'
import type { PlannedMaterial } from './plan.ts'

/** What an order says of itself, as far as its materials go. */
export interface ClassifiedOrder {
  actual_scrap_cost: number | null
  scrap_cost: number | null
  actual_material_cost: number | null
  material_cost: number | null
}

/** A product as the materials of orders see it. */
export interface Material {
  id: string
  name: string
  sku: string | null
  unit: string | null
  /** What one of it costs in the year that is meant. */
  cost_price: number
  item_type: string | null
  isPackaging: boolean
}

/** A component of a bill, for one batch. */
export interface BillComponent {
  material: Material
  quantity: number
  unit: string | null
  scrap_percentage: number
  item_category: string | null
  notes: string | null
}

/** A material line of an order, as it is stored. */
export interface MaterialIssue {
  id: string
  material: Material
  item_category: string | null
  notes: string | null
  /** The sum of the two after it. */
  planned_quantity: number
  planned_base_quantity: number
  planned_scrap_quantity: number
  planned_unit_cost: number
  issued_quantity: number
  returned_quantity: number
  scrap_quantity: number
  /** What one of it has cost on average, as far as any was issued. */
  unit_cost: number
}

export interface ScrapLog {
  product_id: string | null
  quantity: number
  scrap_cost: number
  is_recoverable: number | null
  recoverable_value: number | null
}

/** An issued material, split into what became goods and what became scrap. */
export interface ClassifiedMaterialIssue {
  issue: MaterialIssue
  isPackaging: boolean
  scrapPercentage: number
  basePlannedQty: number
  plannedScrapQty: number
  netIssuedQty: number
  goodConsumedQty: number
  scrapQty: number
  unitCost: number
  /** That of the good part; what was issued has cost this and the scrap. */
  totalCost: number
  scrapCost: number
}

const isMore = (value: number, than = 0): boolean => value > than + TOLERANCE
const isSame = (one: number, other: number): boolean => Math.abs(one - other) <= TOLERANCE

/** Costs that differ by no more than a cent are the same cost, noted in two places. */
const CENT = 0.01

/**
 * Splits the materials of an order into good material, packaging and scrap, as planned and as issued. The same scrap may
 * stand in the issues, in the scrap logs and in the allocations; it counts once. `allocatedScrap` is what the allocations
 * come to, below 0 where scrap was recovered, and missing where there are none.
 */
export function classifyOrderMaterialIssues(
  order: ClassifiedOrder,
  plan: readonly PlannedMaterial[] = [],
  materialIssues: readonly MaterialIssue[] = [],
  scrapLogs: readonly ScrapLog[] = [],
  allocatedScrap?: number,
) {
  const logged = readScrapLogs(scrapLogs)
  const hasOtherScrap = !isSame(allocatedScrap ?? 0, 0)
  const issues = materialIssues.map((issue) =>
    classifyIssue(issue, logged.byProduct.get(issue.material.id), hasOtherScrap),
  )
  const planned = costOfPlan(plan)
  const issued = {
    material: total(issues, ({ isPackaging, totalCost }) => (isPackaging ? 0 : totalCost)),
    packaging: total(issues, ({ isPackaging, totalCost }) => (isPackaging ? totalCost : 0)),
    scrap: total(issues, ({ scrapCost }) => scrapCost),
    scrapQuantity: total(issues, ({ scrapQty }) => scrapQty) + scrapBeside(issues, logged.byProduct),
  }

  // What the order keeps of its scrap was computed here. It tells something only where nothing else does.
  const hasRecords = issues.length + scrapLogs.length > 0 || allocatedScrap !== undefined
  const kept = hasRecords ? 0 : order.actual_scrap_cost || order.scrap_cost || 0
  const noted = notedScrap(logged, allocatedScrap, issued.scrap)
  const candidate = noted.abnormal + noted.recoverable || kept
  if (containsScrap(issued, planned.material, candidate)) moveToScrap(issued, issues, candidate)
  if (issues.length === 0) issued.material = keptMaterial(order, planned.material, candidate)

  const scrap = settledScrap(noted, issued.scrap, kept)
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
    recoverableScrap: noted.recoverable,
    abnormalScrap: scrap.abnormal,
    loggedAbnormalScrap: logged.abnormal,
    classifiedIssues: issues,
  }
}

function total<Item>(list: readonly Item[], value: (item: Item) => number): number {
  let sum = 0
  for (const item of list) sum += value(item)
  return sum
}

/** Whether a product is packaging by its kind, or by what its category is called. */
export const isPackagingCheck = (product: { item_type: string | null; category: string | null }): boolean =>
  product.item_type?.toUpperCase() === 'PACKAGING' || namesPackaging(product.category)

const isPackaged = ({ material, item_category }: Pick<PlannedMaterial, 'material' | 'item_category'>) =>
  material.isPackaging || item_category === 'PACKAGING'

function costOfPlan(plan: readonly PlannedMaterial[]) {
  const planned = { material: 0, packaging: 0, scrap: 0, scrapQuantity: 0 }
  for (const material of plan) {
    const { planned_base_quantity, planned_scrap_quantity, planned_unit_cost } = material
    planned[isPackaged(material) ? 'packaging' : 'material'] += planned_base_quantity * planned_unit_cost
    planned.scrap += planned_scrap_quantity * planned_unit_cost
    planned.scrapQuantity += planned_scrap_quantity
  }
  return planned
}

/** What the logs say of one product. */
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

/** The logged scrap of what was never issued to the order. */
function scrapBeside(
  issues: readonly ClassifiedMaterialIssue[],
  logged: ReadonlyMap<string | null, LoggedScrap>,
): number {
  let quantity = 0
  for (const [productId, scrap] of logged)
    if (!issues.some(({ issue }) => issue.material.id === productId)) quantity += scrap.quantity
  return quantity
}

interface Scrap {
  abnormal: number
  recoverable: number
}

/** The scrap of the logs and the allocations. An allocation of what the issues have lost is that same loss. */
function notedScrap(logged: Scrap, allocated = 0, issuesScrap: number): Scrap {
  const isInIssues = isMore(issuesScrap) && Math.abs(issuesScrap - allocated) <= CENT
  return {
    abnormal: logged.abnormal + (isInIssues ? 0 : Math.max(0, allocated)),
    recoverable: logged.recoverable + Math.max(0, -allocated),
  }
}

/** What scrap has cost in the end: the larger of what is noted and what the issues have lost, else what was kept. */
function settledScrap({ abnormal, recoverable }: Scrap, issuesScrap: number, kept: number) {
  const noted = abnormal + recoverable
  if (isMore(issuesScrap) && noted <= issuesScrap + CENT)
    return { cost: issuesScrap, abnormal: Math.max(abnormal, issuesScrap - recoverable) }
  if (isMore(noted)) return { cost: noted, abnormal }
  return isMore(kept) ? { cost: kept, abnormal: kept } : { cost: 0, abnormal }
}

function classifyIssue(
  issue: MaterialIssue,
  logged: LoggedScrap = { quantity: 0, cost: 0 },
  hasOtherScrap: boolean,
): ClassifiedMaterialIssue {
  const { planned_base_quantity: basePlannedQty, planned_scrap_quantity: plannedScrapQty } = issue
  const { unit_cost: unitCost } = issue
  const isPackaging = isPackaged(issue)
  const scrapPercentage = basePlannedQty > 0 ? (plannedScrapQty / basePlannedQty) * 100 : 0
  const netIssuedQty = Math.max(0, issue.issued_quantity - issue.returned_quantity)
  // Then scrap that is noted elsewhere came on top of what was issued.
  const isNetNeed = basePlannedQty > 0 && isSame(netIssuedQty, basePlannedQty)

  let scrapQty = issue.scrap_quantity || logged.quantity
  const cameOnTop = !issue.scrap_quantity && scrapQty > 0 && isNetNeed && plannedScrapQty > 0
  // Without a record of it, scrap is what was planned.
  if (!scrapQty && !isPackaging && !(hasOtherScrap && isNetNeed))
    scrapQty = netIssuedQty - netIssuedQty / (1 + scrapPercentage / 100)
  const scrapCost = scrapQty * (logged.quantity > 0 ? logged.cost / logged.quantity : unitCost)
  return {
    issue,
    isPackaging,
    scrapPercentage,
    basePlannedQty,
    plannedScrapQty,
    netIssuedQty,
    goodConsumedQty: Math.max(0, netIssuedQty - (cameOnTop ? 0 : scrapQty)),
    scrapQty,
    unitCost,
    totalCost: Math.max(0, netIssuedQty * unitCost - (cameOnTop ? 0 : scrapCost)),
    scrapCost,
  }
}

interface Issued {
  material: number
  scrap: number
  scrapQuantity: number
}

/** Whether scrap that is noted elsewhere was issued together with the good material. */
function containsScrap({ material, scrap }: Issued, planned: number, noted: number): boolean {
  if (isMore(scrap) || !isMore(noted) || !isMore(material)) return false
  return isMore(planned) ? material >= planned + noted - CENT : material > noted
}

/** Takes scrap out of the good material: out of each issue as much as it has cost of the whole. */
function moveToScrap(issued: Issued, issues: readonly ClassifiedMaterialIssue[], noted: number): void {
  const cost = Math.min(issued.material, noted)
  let quantity = 0
  for (const classified of issues) {
    const { isPackaging, totalCost, unitCost, goodConsumedQty } = classified
    if (isPackaging || totalCost <= 0) continue
    const share = (cost * totalCost) / issued.material
    const pieces = share / unitCost
    classified.totalCost = Math.max(0, totalCost - share)
    classified.scrapCost += share
    classified.goodConsumedQty = Math.max(0, goodConsumedQty - pieces)
    classified.scrapQty += pieces
    quantity += pieces
  }
  if (!isMore(issued.scrapQuantity)) issued.scrapQuantity += quantity
  issued.material -= cost
  issued.scrap = cost
}

/** What an order without issues keeps of its materials, with the scrap taken out where they contain it. */
function keptMaterial(order: ClassifiedOrder, planned: number, scrap: number): number {
  const cost = Math.max(0, order.actual_material_cost || order.material_cost || 0)
  const contains = scrap > 0 && planned > 0 && cost >= planned + scrap - CENT
  return contains ? Math.max(0, cost - scrap) : cost
}
