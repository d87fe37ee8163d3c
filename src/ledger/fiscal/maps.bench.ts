import { compare } from '../../../tests/bench.ts'
import { fillYear, readAccountDays } from '../../../tests/busyYear.ts'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { computeProductStockMapForFy, computeWarehouseStatsMapForFy } from '../../stock/yearMaps.ts'
import { buildStockMoveFyClause, requireFiscalYear } from './context.ts'
import { computeAccountMovementsMapForFy, computePartnerBalancesForFy } from './maps.ts'

fillYear()
const year = requireFiscalYear(COMPANY, 'fy_2026')

compare(
  'Account movements of a year',
  () => computeAccountMovementsMapForFy(COMPANY, year),
  readAccountDays,
  4,
)
compare(
  'Balances of partners in a year',
  () => computePartnerBalancesForFy(COMPANY, year),
  readAccountDays,
  6,
)

/** The comparison sums quantities without considering the type of a move. */
const sumMoves = (worth: string, products: string, condition: string) => () => {
  const inYear = buildStockMoveFyClause(year)
  return db.all(
    `SELECT sm.product_id, sm.warehouse_id, SUM(sm.quantity)${worth} FROM stock_moves sm ${products}
     WHERE sm.company_id = ? AND (${inYear.sql}) AND ${condition} GROUP BY sm.product_id, sm.warehouse_id`,
    COMPANY,
    ...inYear.params,
  )
}
compare(
  'Stock of products in a year',
  () => computeProductStockMapForFy(COMPANY, year),
  sumMoves('', '', 'TRUE'),
  1.5,
)
compare(
  'Stock and stock value of warehouses in a year',
  () => computeWarehouseStatsMapForFy(COMPANY, year),
  sumMoves(' * product.cost_price', 'JOIN products product ON product.id = sm.product_id', 'TRUE'),
  1.5,
)
