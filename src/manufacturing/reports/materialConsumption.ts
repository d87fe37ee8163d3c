import { db } from '../../db/connections.ts'
import { equal } from '../../db/sql.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import type { StoredLine } from '../costing/inputs.ts'
import { activeWithin } from '../orders/activeOrders.ts'
import { filterValue } from './filters.ts'
import {
  type ConsumingOrder,
  consumingOrders,
  LINE_COLUMNS,
  type LineFigures,
  lineFigures,
  SEARCHED_FIELDS,
} from './materialLines.ts'
import { statusCondition } from './orderSelection.ts'
import { buildRow, byText, columnsOf, rowIfFound, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

const COLUMNS = columnsOf<LineFigures & { warehouseName: string }>()(
  ...LINE_COLUMNS,
  ['isPackaging', null, 'isPackaging'],
  ['warehouseId', null, ({ line }) => line.warehouse_id],
  ['warehouseName', null, 'warehouseName'],
  ['plannedQuantity', 4, 'planned'],
  ['grossPlannedQuantity', 4, 'gross'],
  ['plannedScrapQuantity', 4, 'plannedScrap'],
  ['issuedQuantity', 4, 'issued'],
  ['returnedQuantity', 4, 'returned'],
  ['scrapQuantity', 4, 'scrap'],
  [['goodConsumedQuantity', 'netConsumedQuantity'], 4, 'consumed'],
  ['totalDischargedQuantity', 4, 'discharged'],
  ['unitCost', 4, 'unitCost'],
  ['plannedCost', 'money', 'plannedCost'],
  ['plannedScrapCost', 'money', 'plannedScrapCost'],
  ['directMaterialCost', 'money', 'materialCost'],
  ['scrapCost', 'money', 'scrapCost'],
  ['actualCost', 'money', 'materialCost'],
  ['totalDischargedCost', 'money', ({ materialCost, scrapCost }) => materialCost + scrapCost],
  ['consumedDate', null, 'day'],
  ['notes', null, ({ line }) => line.notes || ''],
)

/** Materials issued to orders and how they were used, the latest first. */
export async function getActualMaterialConsumption(run: ReportRun) {
  const { filters, range } = run
  const orders = consumingOrders(
    run,
    'DESC',
    statusCondition(filters),
    equal('own.product_id', filters.finishedProductId),
    activeWithin(range),
  )
  const warehouses = warehouseNames(run)
  const isOfWarehouse = warehouseFilter(run)
  const rows = await flatMapInTurns(orders, (order) =>
    lineFigures(run, order, (line) => line.issued_quantity > 0 && isOfWarehouse(order, line)).flatMap(
      (figures) => {
        const warehouseName = warehouses.get(figures.line.warehouse_id) || '-'
        return rowIfFound(buildRow(run, COLUMNS, { ...figures, warehouseName }), filters.search, [
          ...SEARCHED_FIELDS,
          'warehouseName',
          'notes',
        ])
      },
    ),
  )
  rows.sort((a, b) => byText(b.consumedDate, a.consumedDate))
  const sums = totals(
    run,
    rows,
    [['totalNetConsumedQuantity', 'totalGoodConsumedQuantity'], 4, 'goodConsumedQuantity'],
    ['totalScrapQuantity', 4, 'scrapQuantity'],
    ['totalPlannedCost', 'money', 'plannedCost'],
    [['totalActualCost', 'totalDirectMaterialCost'], 'money', 'directMaterialCost'],
    ['totalScrapCost', 'money', 'scrapCost'],
    ['totalDischargedCost', 'money', 'totalDischargedCost'],
  )
  const netVariance = run.money(sums.totalActualCost - sums.totalPlannedCost)
  return { summary: { totalIssuesCount: rows.length, ...sums, netVariance }, rows }
}

const warehouseNames = ({ companyId }: ReportRun): ReadonlyMap<string | null, string | null> =>
  new Map(
    db
      .all<{ id: string; name: string | null }>(
        'SELECT id, name FROM warehouses WHERE company_id = ?',
        companyId,
      )
      .map(({ id, name }) => [id, name]),
  )

/** Also matches lines whose material is assigned to the warehouse or has stock there. */
function warehouseFilter({ companyId, filters }: ReportRun) {
  const id = filterValue(filters.warehouseId)
  if (id === undefined) return () => true
  const kept = db.all<{ product_id: string }>(
    `SELECT product_id FROM product_warehouses WHERE warehouse_id = ? AND company_id = ?
     UNION SELECT product_id FROM warehouse_stock WHERE warehouse_id = ? AND company_id = ?`,
    id,
    companyId,
    id,
    companyId,
  )
  const products = new Set(kept.map(({ product_id }) => product_id))
  return ({ source_warehouse_id }: ConsumingOrder, { warehouse_id, product_id }: StoredLine) =>
    warehouse_id === id || source_warehouse_id === id || products.has(product_id)
}
