import { flatMapInTurns, mapInTurns } from '../../http/turns.ts'
import { lineMatchesCategory, type UsedMaterial } from './materialLines.ts'
import { type SelectedOrder, selectOrders } from './orderSelection.ts'
import { buildRow, byText, columnsOf, percent, type RowOf, rowIfFound, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

/** The quantity of one material that an order needs, and what was issued of it. */
interface Requirement extends UsedMaterial {
  order: SelectedOrder
  unit: string | null
  base: number
  scrap: number
  issued: number
}

const gross = ({ base, scrap }: Requirement): number => base + scrap
const remaining = (need: Requirement): number => Math.max(0, gross(need) - need.issued)

const COLUMNS = columnsOf<Requirement>()(
  ['orderId', null, ({ order }) => order.id],
  ['orderNumber', null, ({ order }) => order.order_number],
  ['orderStatus', null, ({ order }) => order.status],
  ['finishedProductName', null, ({ product }) => product.name],
  ['finishedProductSku', null, ({ product }) => product.sku],
  ['plannedStartDate', null, ({ order }) => order.planned_start_date || '-'],
  ['plannedCompletionDate', null, ({ order }) => order.planned_completion_date || '-'],
  ['sourceWarehouseId', null, ({ order }) => order.source_warehouse_id],
  ['sourceWarehouseName', null, ({ order }) => order.source_warehouse_name || '-'],
  ['rawMaterialId', null, ({ material }) => material.id],
  ['rawMaterialName', null, ({ material }) => material.name],
  ['rawMaterialSku', null, ({ material }) => material.sku],
  ['unit', null, 'unit'],
  ['itemCategory', null, 'item_category'],
  ['baseRequiredQty', 4, 'base'],
  ['plannedScrapQty', 4, 'scrap'],
  ['plannedScrapPercentage', 'percent', ({ base, scrap }) => percent(scrap, base)],
  ['grossRequiredQty', 4, gross],
  ['alreadyIssuedQty', 4, 'issued'],
  ['remainingRequiredQty', 4, remaining],
  ['unitCost', 4, ({ material }) => material.cost_price],
  ['baseRequiredCost', 'money', ({ base, material }) => base * material.cost_price],
  ['plannedScrapCost', 'money', ({ scrap, material }) => scrap * material.cost_price],
  ['totalGrossCost', 'money', (need) => gross(need) * need.material.cost_price],
  ['totalRemainingCost', 'money', (need) => remaining(need) * need.material.cost_price],
)

type MaterialRequirementRow = RowOf<Requirement, typeof COLUMNS>

/** What open orders still need of their materials, for each order and summed up by material. */
export async function getMaterialRequirementsReport(run: ReportRun) {
  const { search, category } = run.filters
  const orders = selectOrders(run, {
    join: ['product', 'bom'],
    defaultStatuses: ['DRAFT', 'RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED'],
    ignoresStatusForOrderId: true,
    warehouse: 'links',
    sort: 'own.order_number, own.rowid',
  })
  const rows = await flatMapInTurns(orders, (order) =>
    requirementsOf(run, order)
      .filter((need) => matchesProducts(run, need) && lineMatchesCategory(need, category))
      .flatMap((need) =>
        rowIfFound(buildRow(run, COLUMNS, need), search, [
          'orderNumber',
          'finishedProductName',
          'finishedProductSku',
          'rawMaterialName',
          'rawMaterialSku',
          'sourceWarehouseName',
        ]),
      ),
  )
  const byMaterial = Map.groupBy(rows, ({ rawMaterialId }) => rawMaterialId)
  const materialSummary = await mapInTurns([...byMaterial.values()], (lines) => summaryOfMaterial(run, lines))
  const summary = {
    totalRequirementsLines: rows.length,
    distinctMaterialsCount: materialSummary.length,
    ...totals(
      run,
      rows,
      [['totalDirectMaterialCost', 'totalBaseRequiredCost'], 'money', 'baseRequiredCost'],
      ['totalPlannedScrapCost', 'money', 'plannedScrapCost'],
      ['totalGrossEstimatedCost', 'money', 'totalGrossCost'],
      ['totalNetRemainingCost', 'money', 'totalRemainingCost'],
    ),
  }
  return { summary, materialSummary, rows }
}

function requirementsOf(run: ReportRun, order: SelectedOrder): Requirement[] {
  const product = run.product(order.product_id)
  if (!product) return []
  const lines = run.materialLines(order.id)
  const needs = run.plan(order.id).flatMap((need): Requirement[] => {
    const material = run.product(need.material.id)
    if (!material) return []
    const { issued, returned } = totals(
      run,
      lines.filter(({ product_id }) => product_id === material.id),
      ['issued', null, 'issued_quantity'],
      ['returned', null, 'returned_quantity'],
    )
    return [
      {
        order,
        product,
        material,
        unit: need.unit || material.unit,
        item_category: need.item_category,
        base: need.planned_base_quantity,
        scrap: need.planned_scrap_quantity,
        issued: Math.max(0, issued - returned),
      },
    ]
  })
  return needs.sort((a, b) => byText(a.material.name, b.material.name))
}

function matchesProducts({ filters }: ReportRun, { product, material }: Requirement): boolean {
  const { productId, rawMaterialId } = filters
  return (
    (!productId || [product.id, material.id].includes(productId)) &&
    (!rawMaterialId || material.id === rawMaterialId)
  )
}

export type RequiredMaterial = ReturnType<typeof summaryOfMaterial>

/** Sums the needs of all orders. Their lines may differ in unit; the first one's is shown. */
function summaryOfMaterial(run: ReportRun, rows: readonly MaterialRequirementRow[]) {
  const { rawMaterialId, rawMaterialName, rawMaterialSku, unit, unitCost } = rows[0] as MaterialRequirementRow
  return {
    rawMaterialId,
    rawMaterialName,
    rawMaterialSku,
    unit,
    unitCost,
    ...totals(
      run,
      rows,
      ['totalBaseRequiredQty', 4, 'baseRequiredQty'],
      ['totalPlannedScrapQty', 4, 'plannedScrapQty'],
      ['totalGrossRequiredQty', 4, 'grossRequiredQty'],
      ['totalAlreadyIssuedQty', 4, 'alreadyIssuedQty'],
      ['totalRemainingRequiredQty', 4, 'remainingRequiredQty'],
      ['totalBaseRequiredCost', 'money', 'baseRequiredCost'],
      ['totalPlannedScrapCost', 'money', 'plannedScrapCost'],
      ['totalRemainingCost', 'money', 'totalRemainingCost'],
    ),
  }
}
