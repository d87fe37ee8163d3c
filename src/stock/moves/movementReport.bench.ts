/** Checks that the movement report stays fast with 20,000 products and three years of moves. */
import { reportTime } from '../../../tests/bench.ts'
import { insertMany } from '../../../tests/busyYear.ts'
import { COMPANY } from '../../../tests/company.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { recomputeStoredStock } from '../../../tests/storedStock.ts'
import { analyzeTables, db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { getWarehouseMovementReport, type MovementFilters } from './movementReport.ts'

const PRODUCTS = 20_000
const MOVES_A_YEAR = 150_000
const LIMIT_MS = 1000

const move = {
  company_id: `'${COMPANY}'`,
  warehouse_id: "'wh'",
  // Every product is bought and sold, because the remainder changes from one round of all products to the next.
  product_id: `'prd_' || (1 + (i * 7919 + i / ${PRODUCTS}) % ${PRODUCTS})`,
  unit_cost: '5 + i % 90',
}

seedDefaultAccounts(COMPANY)
insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
insertMany(PRODUCTS, 'products', {
  id: "'prd_' || i",
  company_id: move.company_id,
  sku: "'P-' || i",
  name: "'صنف ' || i",
  cost_price: '5 + i % 90',
})
db.transaction(() => {
  for (const year of [2024, 2025, 2026]) {
    const fiscal_year_id = `'${addYear(year, { is_active: Number(year === 2026) })}'`
    insertMany(PRODUCTS, 'stock_moves', {
      ...move,
      id: `'opening_${year}_' || i`,
      move_number: `'OP-${year}-' || i`,
      type: "'IN'",
      quantity: '500',
      reference_type: "'OPENING'",
      move_date: `'${year}-01-01'`,
      fiscal_year_id,
    })
    // One move in four is a purchase.
    insertMany(MOVES_A_YEAR, 'stock_moves', {
      ...move,
      id: `'${year}_' || i`,
      move_number: `'SM-${year}-' || i`,
      type: "IIF(i % 4, 'OUT', 'IN')",
      quantity: 'IIF(i % 4, 1, 5) * (1 + i % 9)',
      reference_type: "IIF(i % 4, 'SALES_INVOICE', 'PURCHASE_INVOICE')",
      reference_id: `'inv_${year}_' || (i / 4)`,
      move_date: `DATE('${year}-01-02', (i * 363 / ${MOVES_A_YEAR}) || ' days')`,
      fiscal_year_id,
    })
  }
  recomputeStoredStock()
})
analyzeTables({ isAtRest: true })

/** CPU time, so that other programs on the machine hardly affect it. */
async function timesOf(filters: MovementFilters): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < 7; round++) {
    const before = process.threadCpuUsage()
    await getWarehouseMovementReport(COMPANY, { ...filters, sumsOnly: true })
    const { user, system } = process.threadCpuUsage(before)
    times.push((user + system) / 1000)
  }
  return times
}

const RANGES: Readonly<Record<string, MovementFilters>> = {
  'a month': { dateFrom: '2026-06-01', dateTo: '2026-06-30' },
  'the latest month': { dateFrom: '2026-12-01', dateTo: '2026-12-31' },
  'a month of an earlier year': { fiscalYearId: 'fy_2025', dateFrom: '2025-06-01', dateTo: '2025-06-30' },
  'a whole year': {},
}
for (const [name, filters] of Object.entries(RANGES))
  reportTime(`The movement report of ${name}`, await timesOf(filters), LIMIT_MS)
