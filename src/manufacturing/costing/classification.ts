import { namesPackaging } from '../../../core/reportMatching.ts'
import { TOLERANCE } from '../requests.ts'

/** What an order says of itself, as far as its materials go. */
export interface ClassifiedOrder {
  target_quantity: number | null
  bom_yield_quantity: number | null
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
  /** What one of it costs now. */
  cost_price: number
  isPackaging: boolean
}

/** A component of a bill, for one batch. */
export interface BillComponent {
  material: Material
  quantity: number
  scrap_percentage: number
  item_category: string | null
}

/** A material line of an order. */
export interface MaterialIssue {
  /** That of the line; missing where nothing is stored. */
  id?: string
  material: Material
  /** With the planned scrap. */
  planned_quantity: number
  issued_quantity: number
  returned_quantity: number
  scrap_quantity: number
  unit_cost: number
}

export interface ScrapLog {
  product_id: string | null
  quantity: number
  scrap_cost: number
  is_recoverable: number | null
  recoverable_value: number | null
}

/** What a bill plans of one product for a whole order, over all lines on which it stands. */
interface ProductPlan {
  base: number
  scrap: number
  cost: number
  isPackaging: boolean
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
  /** That of the good part. */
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
  components: readonly BillComponent[] = [],
  materialIssues: readonly MaterialIssue[] = [],
  scrapLogs: readonly ScrapLog[] = [],
  allocatedScrap?: number,
) {
  const ratio = (order.target_quantity || 1) / (order.bom_yield_quantity || 1)
  const plans = planProducts(components, ratio)
  const logged = readScrapLogs(scrapLogs)
  const hasOtherScrap = !isSame(allocatedScrap ?? 0, 0)
  const issues = materialIssues.map((issue) => {
    const { id } = issue.material
    return classifyIssue(issue, plans.get(id), logged.quantities.get(id) ?? 0, hasOtherScrap)
  })
  const planned = components.length > 0 ? planOfBill(plans.values()) : planOfIssues(issues)
  const issued = {
    material: total(issues, ({ isPackaging, totalCost }) => (isPackaging ? 0 : totalCost)),
    packaging: total(issues, ({ isPackaging, totalCost }) => (isPackaging ? totalCost : 0)),
    scrap: total(issues, ({ scrapCost }) => scrapCost),
    scrapQuantity: total(issues, ({ scrapQty }) => scrapQty) + scrapBeside(issues, logged.quantities),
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
    ratio,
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

function planProducts(components: readonly BillComponent[], ratio: number): Map<string, ProductPlan> {
  const plans = new Map<string, ProductPlan>()
  for (const { material, quantity, scrap_percentage, item_category } of components) {
    const { id, cost_price: cost, isPackaging } = material
    const plan = plans.get(id) ?? { base: 0, scrap: 0, cost, isPackaging }
    const base = quantity * ratio
    plan.base += base
    plan.scrap += (base * scrap_percentage) / 100
    plan.isPackaging ||= item_category === 'PACKAGING'
    plans.set(id, plan)
  }
  return plans
}

interface Planned {
  material: number
  packaging: number
  scrap: number
  scrapQuantity: number
}

function planOfBill(plans: Iterable<ProductPlan>): Planned {
  const planned = { material: 0, packaging: 0, scrap: 0, scrapQuantity: 0 }
  for (const { base, scrap, cost, isPackaging } of plans) {
    planned[isPackaging ? 'packaging' : 'material'] += base * cost
    planned.scrap += scrap * cost
    planned.scrapQuantity += scrap
  }
  return planned
}

/** An order whose bill is empty by now was planned as its materials were. */
function planOfIssues(issues: readonly ClassifiedMaterialIssue[]): Planned {
  const planned = { material: 0, packaging: 0, scrap: 0, scrapQuantity: 0 }
  for (const { isPackaging, basePlannedQty, unitCost } of issues)
    planned[isPackaging ? 'packaging' : 'material'] += basePlannedQty * unitCost
  return planned
}

function readScrapLogs(logs: readonly ScrapLog[]) {
  const quantities = new Map<string | null, number>()
  let recoverable = 0
  let abnormal = 0
  for (const { product_id, quantity, scrap_cost, is_recoverable, recoverable_value } of logs) {
    quantities.set(product_id, (quantities.get(product_id) ?? 0) + quantity)
    if (is_recoverable) recoverable += recoverable_value || scrap_cost
    else abnormal += scrap_cost
  }
  return { quantities, recoverable, abnormal }
}

/** The logged scrap of what was never issued to the order. */
function scrapBeside(
  issues: readonly ClassifiedMaterialIssue[],
  logged: ReadonlyMap<string | null, number>,
): number {
  let quantity = 0
  for (const [productId, scrap] of logged)
    if (!issues.some(({ issue }) => issue.material.id === productId)) quantity += scrap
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
  plan: ProductPlan | undefined,
  loggedScrap: number,
  hasOtherScrap: boolean,
): ClassifiedMaterialIssue {
  const isPackaging = plan?.isPackaging || issue.material.isPackaging
  const scrapPercentage = plan && plan.base > 0 ? (plan.scrap / plan.base) * 100 : 0
  const { basePlannedQty, plannedScrapQty } = planOfIssue(issue.planned_quantity, plan, scrapPercentage)
  const netIssuedQty = Math.max(0, issue.issued_quantity - issue.returned_quantity)
  // Then scrap that is noted elsewhere came on top of what was issued.
  const isNetNeed = basePlannedQty > 0 && isSame(netIssuedQty, basePlannedQty)

  let goodConsumedQty = netIssuedQty
  let scrapQty = 0
  if (!isPackaging && (issue.scrap_quantity > 0 || loggedScrap > 0)) {
    scrapQty = issue.scrap_quantity > 0 ? issue.scrap_quantity : loggedScrap
    const cameOnTop = !(issue.scrap_quantity > 0) && isNetNeed && plannedScrapQty > 0
    if (!cameOnTop) goodConsumedQty = Math.max(0, netIssuedQty - scrapQty)
  } else if (!isPackaging && scrapPercentage > 0 && !(hasOtherScrap && isNetNeed)) {
    goodConsumedQty = netIssuedQty / (1 + scrapPercentage / 100)
    scrapQty = netIssuedQty - goodConsumedQty
  }
  const unitCost = issue.unit_cost || plan?.cost || 0
  return {
    issue,
    isPackaging,
    scrapPercentage,
    basePlannedQty,
    plannedScrapQty,
    netIssuedQty,
    goodConsumedQty,
    scrapQty,
    unitCost,
    totalCost: goodConsumedQty * unitCost,
    scrapCost: scrapQty * unitCost,
  }
}

/** The planned quantity contains the planned scrap; an order's plan may differ from what the bill says by now. */
function planOfIssue(planned: number, plan: ProductPlan | undefined, scrapPercentage: number) {
  if (!plan || plan.base <= 0) return { basePlannedQty: planned, plannedScrapQty: 0 }
  const lacksScrap = plan.scrap > 0 && isSame(planned, plan.base)
  if (lacksScrap || planned <= 0) return { basePlannedQty: plan.base, plannedScrapQty: plan.scrap }
  const basePlannedQty = planned / (1 + scrapPercentage / 100)
  return { basePlannedQty, plannedScrapQty: Math.max(0, planned - basePlannedQty) }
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
