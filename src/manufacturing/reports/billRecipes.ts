import { matchesSearch } from '../../../core/reportMatching.ts'
import { db } from '../../db/connections.ts'
import { and, type SqlClause } from '../../db/sql.ts'
import { activeWithin } from '../orders/activeOrders.ts'
import type { Bom } from '../records.ts'
import { type DateRange, filterValue } from './filters.ts'
import {
  type DateRule,
  matchesProductAndCategory,
  statusCondition,
  warehouseCondition,
  within,
} from './orderSelection.ts'
import { buildRow, byText, columnsOf, type RowOf, totals } from './rows.ts'
import type { BillLine, ReportProduct, ReportRun } from './run.ts'

/** The need and cost of a component for one batch, at today's costs and not rounded. */
function componentOf(line: BillLine) {
  const { quantity, scrap_percentage, material } = line
  const scrap = (quantity * scrap_percentage) / 100
  const cost = material.cost_price
  return {
    line,
    material,
    scrap,
    baseCost: quantity * cost,
    scrapCost: scrap * cost,
    isPackaging: line.item_category ? line.item_category === 'PACKAGING' : PACKAGING_NAME.test(material.name),
  }
}

type Component = ReturnType<typeof componentOf>

/** Recognises packaging on lines of earlier versions, which have no category. */
const PACKAGING_NAME = /تعبئة|تغليف|تعبئه|packaging/i

const COMPONENT_COLUMNS = columnsOf<Component>()(
  ['id', null, ({ line }) => line.id],
  ['rawMaterialId', null, ({ material }) => material.id],
  ['rawMaterialName', null, ({ material }) => material.name],
  ['rawMaterialSku', null, ({ material }) => material.sku],
  ['unit', null, ({ line, material }) => line.unit || material.unit],
  ['itemCategory', null, ({ line }) => line.item_category || 'RAW_MATERIAL'],
  ['quantity', 4, ({ line }) => line.quantity],
  ['scrapPercentage', 'percent', ({ line }) => line.scrap_percentage],
  ['scrapQuantity', 4, 'scrap'],
  ['effectiveQuantity', 4, ({ line, scrap }) => line.quantity + scrap],
  ['standardUnitCost', 4, ({ material }) => material.cost_price],
  ['baseMaterialCost', 'money', 'baseCost'],
  ['scrapCost', 'money', 'scrapCost'],
  ['lineTotalCost', 'money', ({ baseCost, scrapCost }) => baseCost + scrapCost],
  ['notes', null, ({ line }) => line.notes || ''],
)

type Bill = Omit<Bom, 'status'> & { status: string | null }

/** A bill with the costs of one batch. */
interface Recipe {
  bill: Bill
  product: ReportProduct
  components: readonly Component[]
  items: readonly RowOf<Component, typeof COMPONENT_COLUMNS>[]
  material: number
  packaging: number
  scrap: number
  scrapQuantity: number
  labor: number
  overhead: number
  yieldQuantity: number
}

const batchCost = ({ material, packaging, scrap, labor, overhead }: Recipe): number =>
  material + packaging + scrap + labor + overhead

const COLUMNS = columnsOf<Recipe>()(
  ['id', null, ({ bill }) => bill.id],
  ['code', null, ({ bill }) => bill.code],
  ['name', null, ({ bill }) => bill.name],
  ['version', null, ({ bill }) => bill.version || '1.0'],
  ['isActive', null, ({ bill }) => bill.is_active === 1],
  ['status', null, ({ bill }) => bill.status || (bill.is_active ? 'ACTIVE' : 'DRAFT')],
  ['finishedProductId', null, ({ product }) => product.id],
  ['finishedProductName', null, ({ product }) => product.name],
  ['finishedProductSku', null, ({ product }) => product.sku],
  ['finishedProductUnit', null, ({ product }) => product.unit],
  ['currentProductWac', 4, ({ product }) => product.cost_price],
  ['yieldQuantity', null, 'yieldQuantity'],
  [['outputUnit', 'yieldUnit'], null, ({ bill }) => bill.output_unit || 'kg'],
  ['standardLaborHours', null, ({ bill }) => bill.standard_labor_hours || 0],
  ['standardMachineHours', null, ({ bill }) => bill.standard_machine_hours || 0],
  [
    ['direct_materials_cost', 'rawMaterialCost', 'totalMaterialCost', 'totalDirectMaterialsCost'],
    'money',
    'material',
  ],
  [['packaging_cost', 'packagingCost'], 'money', 'packaging'],
  ['totalMaterialsWithPackagingCost', 'money', ({ material, packaging }) => material + packaging],
  [['scrap_cost', 'scrapCost', 'plannedScrapCost'], 'money', 'scrap'],
  ['plannedScrapQuantity', 4, 'scrapQuantity'],
  [['direct_labor_cost', 'laborCost'], 'money', 'labor'],
  [['manufacturing_overhead_cost', 'overheadCost'], 'money', 'overhead'],
  // Bills have no other costs, but pages expect the member.
  [['other_costs', 'otherCost'], 'money', () => 0],
  ['totalBatchCost', 'money', batchCost],
  [
    'standardUnitCost',
    4,
    (recipe) => (recipe.yieldQuantity > 0 ? batchCost(recipe) / recipe.yieldQuantity : 0),
  ],
  ['itemsCount', null, ({ components }) => components.length],
  ['items', null, 'items'],
  ['notes', null, ({ bill }) => bill.notes || ''],
  ['packagingNotes', null, ({ bill }) => bill.packaging_notes || ''],
)

type BomRecipeRow = RowOf<Recipe, typeof COLUMNS>

/** Bills of materials with today's costs of one batch. */
export function getBomRecipeReport(run: ReportRun) {
  const rows = selectBills(run)
    .flatMap((bill) => {
      const product = run.product(bill.finished_product_id)
      return product && matchesFilters(run, bill)
        ? [buildRow(run, COLUMNS, recipeOf(run, bill, product))]
        : []
    })
    .filter((row) => isFound(row, run.filters.search))
  const sums = totals(
    run,
    rows,
    ['totalComponents', null, 'itemsCount'],
    ['totalDirectMaterialCost', 'money', 'rawMaterialCost'],
    ['totalScrapCost', 'money', 'scrapCost'],
    ['totalBatchCost', 'money', 'totalBatchCost'],
  )
  const summary = {
    totalBoms: rows.length,
    activeBomsCount: rows.filter(({ isActive }) => isActive).length,
    ...sums,
    averageBatchCost: run.money(sums.totalBatchCost / (rows.length || 1)),
  }
  return { summary, rows, boms: rows }
}

/** The filters for status, dates and warehouse also match a bill through the orders made by it. */
function selectBills(run: ReportRun): Bill[] {
  const { companyId, filters, range } = run
  const usedIn = (orders: SqlClause): SqlClause => ({
    sql: `bom.id IN (SELECT own.bom_id FROM production_orders own WHERE own.company_id = ? AND (${orders.sql}))`,
    params: [companyId, ...orders.params],
  })
  const datedBy = (end: Partial<DateRange>) => either(within(end, BILL_CREATED), usedIn(activeWithin(end)))
  const status = statusCondition(filters)
  const warehouse = warehouseCondition(run, 'own')
  const { sql, params } = and(
    { sql: 'bom.company_id = ?', params: [companyId] },
    status && usedIn(status),
    warehouse && either(usedIn(warehouse), stockedIn(companyId, filterValue(filters.warehouseId))),
    // Two separate conditions, because a different order may match each end of the range.
    datedBy({ dateFrom: range.dateFrom }),
    datedBy({ dateTo: range.dateTo }),
  )
  return db.all<Bill>(
    `SELECT bom.* FROM boms bom WHERE ${sql} ORDER BY bom.code, bom.version DESC`,
    ...params,
  )
}

const BILL_CREATED: DateRule = { columns: ['bom.created_at'], skipEmpty: false }

const either = (one: SqlClause, other: SqlClause): SqlClause => ({
  sql: `(${one.sql}) OR (${other.sql})`,
  params: [...one.params, ...other.params],
})

/** Bills whose product, or any component, has stock in the warehouse. */
function stockedIn(companyId: string, warehouseId: string | undefined): SqlClause {
  const stocked = 'IN (SELECT product_id FROM warehouse_stock WHERE company_id = ? AND warehouse_id = ?)'
  return {
    sql: `bom.finished_product_id ${stocked}
      OR bom.id IN (SELECT bom_id FROM bom_items WHERE raw_material_id ${stocked})`,
    params: [companyId, warehouseId, companyId, warehouseId],
  }
}

function matchesFilters(run: ReportRun, { id, finished_product_id }: Bill): boolean {
  const products = [finished_product_id, ...run.bomLines(id).map(({ raw_material_id }) => raw_material_id)]
  const isHere =
    !filterValue(run.filters.warehouseId) || products.some((one) => run.warehouseProducts.has(one))
  return isHere && matchesProductAndCategory(run, { product_id: finished_product_id, bom_id: id })
}

function recipeOf(run: ReportRun, bill: Bill, product: ReportProduct): Recipe {
  const components = run
    .bomLines(bill.id)
    .toSorted((a, b) => byText(a.item_category, b.item_category) || byText(a.material.name, b.material.name))
    .map(componentOf)
  return {
    bill,
    product,
    components,
    items: components.map((component) => buildRow(run, COMPONENT_COLUMNS, component)),
    ...totals(
      run,
      components,
      ['material', null, ({ isPackaging, baseCost }) => (isPackaging ? 0 : baseCost)],
      ['packaging', null, ({ isPackaging, baseCost }) => (isPackaging ? baseCost : 0)],
      ['scrap', null, 'scrapCost'],
      ['scrapQuantity', null, 'scrap'],
    ),
    labor: bill.labor_cost || 0,
    overhead: bill.overhead_cost || 0,
    yieldQuantity: bill.yield_quantity || 1,
  }
}

/** Searches the bill, its product and its components. */
const isFound = (row: BomRecipeRow, search: string | null): boolean =>
  matchesSearch(row, search, ['code', 'name', 'finishedProductName', 'finishedProductSku', 'notes']) ||
  row.items.some((item) => matchesSearch(item, search, ['rawMaterialName', 'rawMaterialSku', 'notes']))
