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

interface Described {
  product_item_type: string | null
  product_category: string | null
}

/** A component of a bill, for one batch. */
export interface BillComponent extends Described {
  raw_material_id: string
  quantity: number
  scrap_percentage: number
  item_category: string | null
  /** What one of it costs now. */
  standard_cost: number
}

export interface MaterialIssue extends Described {
  id: string
  product_id: string
  /** With the planned scrap. */
  planned_quantity: number
  issued_quantity: number
  returned_quantity: number
  scrap_quantity: number
  unit_cost: number
  status: string
  notes: string | null
  created_at: string
  updated_at: string | null
  raw_material_name: string
  raw_material_sku: string | null
  raw_material_unit: string | null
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
interface SplitIssue {
  issue: MaterialIssue
  isPackaging: boolean
  scrapPercentage: number
  base: number
  plannedScrap: number
  net: number
  good: number
  scrap: number
  unitCost: number
  /** The cost of the good part. */
  goodCost: number
  scrapCost: number
}

export type MaterialClassification = ReturnType<typeof classifyOrderMaterialIssues>
export type ClassifiedMaterialIssue = ReturnType<typeof classifiedIssue>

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
    const { product_id } = issue
    return splitIssue(issue, plans.get(product_id), logged.quantities.get(product_id) ?? 0, hasOtherScrap)
  })
  const planned = components.length > 0 ? planOfBill(plans.values()) : planOfIssues(issues)
  const issued = {
    material: total(issues, ({ isPackaging, goodCost }) => (isPackaging ? 0 : goodCost)),
    packaging: total(issues, ({ isPackaging, goodCost }) => (isPackaging ? goodCost : 0)),
    scrap: total(issues, ({ scrapCost }) => scrapCost),
    scrapQuantity: total(issues, ({ scrap }) => scrap) + scrapBeside(issues, logged.quantities),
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
    classifiedIssues: issues.map(classifiedIssue),
  }
}

function total<Item>(list: readonly Item[], value: (item: Item) => number): number {
  let sum = 0
  for (const item of list) sum += value(item)
  return sum
}

const PACKAGING = /تعبئة|تغليف|تعبئه|كرتون|packaging|packing/i

function isPackagingCheck({ product_item_type, product_category }: Described, lineCategory?: string | null) {
  return (
    lineCategory?.toUpperCase() === 'PACKAGING' ||
    product_item_type?.toUpperCase() === 'PACKAGING' ||
    PACKAGING.test(product_category ?? '')
  )
}

function planProducts(components: readonly BillComponent[], ratio: number): Map<string, ProductPlan> {
  const plans = new Map<string, ProductPlan>()
  for (const component of components) {
    const { raw_material_id, quantity, scrap_percentage, standard_cost, item_category } = component
    const plan = plans.get(raw_material_id) ?? { base: 0, scrap: 0, cost: 0, isPackaging: false }
    const base = quantity * ratio
    plan.base += base
    plan.scrap += (base * scrap_percentage) / 100
    plan.cost ||= standard_cost
    plan.isPackaging ||= isPackagingCheck(component, item_category)
    plans.set(raw_material_id, plan)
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
function planOfIssues(issues: readonly SplitIssue[]): Planned {
  const planned = { material: 0, packaging: 0, scrap: 0, scrapQuantity: 0 }
  for (const { isPackaging, base, unitCost } of issues)
    planned[isPackaging ? 'packaging' : 'material'] += base * unitCost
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
function scrapBeside(issues: readonly SplitIssue[], logged: ReadonlyMap<string | null, number>): number {
  let quantity = 0
  for (const [productId, scrap] of logged)
    if (!issues.some(({ issue }) => issue.product_id === productId)) quantity += scrap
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

function splitIssue(
  issue: MaterialIssue,
  plan: ProductPlan | undefined,
  loggedScrap: number,
  hasOtherScrap: boolean,
): SplitIssue {
  const isPackaging = plan?.isPackaging || isPackagingCheck(issue)
  const scrapPercentage = plan && plan.base > 0 ? (plan.scrap / plan.base) * 100 : 0
  const { base, plannedScrap } = planOfIssue(issue.planned_quantity, plan, scrapPercentage)
  const net = Math.max(0, issue.issued_quantity - issue.returned_quantity)
  const ownScrap = issue.scrap_quantity > 0 ? issue.scrap_quantity : loggedScrap
  /** Only the net need was issued, so scrap that is noted elsewhere came on top of it. */
  const isNetNeed = base > 0 && isSame(net, base)

  let good = net
  let scrap = 0
  if (isPackaging) {
    // Packaging has no scrap of its own.
  } else if (ownScrap > 0) {
    scrap = ownScrap
    const cameOnTop = !(issue.scrap_quantity > 0) && isNetNeed && plannedScrap > 0
    good = cameOnTop ? net : Math.max(0, net - scrap)
  } else if (scrapPercentage > 0 && !(hasOtherScrap && isNetNeed)) {
    good = net / (1 + scrapPercentage / 100)
    scrap = net - good
  }
  const unitCost = issue.unit_cost || plan?.cost || 0
  return {
    issue,
    isPackaging,
    scrapPercentage,
    base,
    plannedScrap,
    net,
    good,
    scrap,
    unitCost,
    goodCost: good * unitCost,
    scrapCost: scrap * unitCost,
  }
}

/** The planned quantity contains the planned scrap; an order's plan may differ from what the bill says by now. */
function planOfIssue(planned: number, plan: ProductPlan | undefined, scrapPercentage: number) {
  if (!plan || plan.base <= 0) return { base: planned, plannedScrap: 0 }
  const isWithoutScrap = plan.scrap > 0 && isSame(planned, plan.base)
  if (isWithoutScrap || planned <= 0) return { base: plan.base, plannedScrap: plan.scrap }
  const base = planned / (1 + scrapPercentage / 100)
  return { base, plannedScrap: Math.max(0, planned - base) }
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
function moveToScrap(issued: Issued, issues: readonly SplitIssue[], noted: number): void {
  const cost = Math.min(issued.material, noted)
  let quantity = 0
  for (const split of issues) {
    if (split.isPackaging || split.goodCost <= 0) continue
    const share = (cost * split.goodCost) / issued.material
    const pieces = split.unitCost ? share / split.unitCost : 0
    split.goodCost = Math.max(0, split.goodCost - share)
    split.scrapCost += share
    split.good = Math.max(0, split.good - pieces)
    split.scrap += pieces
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

function classifiedIssue(split: SplitIssue) {
  const { issue, isPackaging, base, plannedScrap, good, scrap, unitCost, goodCost, scrapCost } = split
  return {
    issueId: issue.id,
    productId: issue.product_id,
    rawMaterialId: issue.product_id,
    name: issue.raw_material_name,
    sku: issue.raw_material_sku,
    unit: issue.raw_material_unit || 'وحدة',
    warehouseName: null,
    status: issue.status,
    notes: issue.notes,
    createdAt: issue.created_at,
    updatedAt: issue.updated_at,
    isPackaging,
    scrapPercentage: split.scrapPercentage,
    grossPlannedQty: issue.planned_quantity,
    basePlannedQty: base,
    plannedQty: base,
    plannedScrapQty: plannedScrap,
    issuedQty: issue.issued_quantity,
    returnedQty: issue.returned_quantity,
    netIssuedQty: split.net,
    scrapQty: scrap,
    goodConsumedQty: good,
    netConsumedQty: good,
    varianceQty: good - base,
    scrapVarianceQty: scrap - plannedScrap,
    unitCost,
    basePlannedCost: base * unitCost,
    plannedScrapCost: plannedScrap * unitCost,
    directMaterialCost: isPackaging ? 0 : goodCost,
    packagingCost: isPackaging ? goodCost : 0,
    scrapCost,
    totalCost: goodCost,
    grossDischargedCost: goodCost + scrapCost,
  }
}
