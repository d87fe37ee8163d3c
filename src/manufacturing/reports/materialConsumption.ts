import { and, equal, type SqlClause } from '../../db/sql.ts'
import { findOneByOne } from '../../http/turns.ts'
import { atWorkIn } from '../orders/atWork.ts'
import { chosen } from './filters.ts'
import { LINE_COLUMNS, type LineFigures, lineFigures, selectMaterialLines } from './materialLines.ts'
import { ofStatus } from './orders.ts'
import { buildRow, byText, columnsOf, rowIfFound, totals } from './rows.ts'
import type { ReportRun } from './run.ts'

const COLUMNS = columnsOf<LineFigures>()(
  ...LINE_COLUMNS,
  ['isPackaging', null, 'isPackaging'],
  ['warehouseId', null, ({ line }) => line.warehouse_id],
  ['warehouseName', null, ({ line }) => line.warehouse_name || '-'],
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

/** What orders have been issued, and what became of it, the latest first. */
export async function getActualMaterialConsumption(run: ReportRun) {
  const { filters, range } = run
  const conditions = and(
    { sql: 'line.issued_quantity > 0', params: [] },
    ofStatus(filters),
    equal('own.product_id', filters.finishedProductId),
    ofLineWarehouse(run),
    atWorkIn(range),
  )
  const lines = await selectMaterialLines(run, conditions)
  lines.sort((a, b) => byText(b.order_number, a.order_number) || a.row - b.row)
  const rows = await findOneByOne(lineFigures(run, lines), (figures) =>
    rowIfFound(buildRow(run, COLUMNS, figures), filters.search, [
      'orderNumber',
      'finishedProductName',
      'finishedProductSku',
      'rawMaterialName',
      'rawMaterialSku',
      'warehouseName',
      'notes',
    ]),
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

/** A line is also found by the warehouses that are meant to keep its material, or have some of it. */
function ofLineWarehouse({ companyId, filters }: ReportRun): SqlClause | undefined {
  const id = chosen(filters.warehouseId)
  return id === undefined
    ? undefined
    : {
        sql: `? IN (line.warehouse_id, own.source_warehouse_id) OR line.product_id IN (
          SELECT product_id FROM product_warehouses WHERE warehouse_id = ? AND company_id = ?
          UNION SELECT product_id FROM warehouse_stock WHERE warehouse_id = ? AND company_id = ?)`,
        params: [id, id, companyId, id, companyId],
      }
}
