/** The maps of a year with 100,000 stock moves and 500,000 journal lines. */
import { compare } from '../../../tests/bench.ts'
import { COMPANY } from '../../../tests/company.ts'
import { reckonAccountDays } from '../../db/accountDays.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { reckonStockDays } from '../../db/stockDays.ts'
import { computeProductStockMapForFy, computeWarehouseStatsMapForFy } from '../../stock/yearMaps.ts'
import { insertAccount } from '../chart/accounts.ts'
import { COUNTED_ENTRY } from '../journal/writer.ts'
import { buildStockMoveFyClause, requireFiscalYear } from './context.ts'
import { computeAccountMovementsMapForFy, computePartnerBalancesForFy } from './maps.ts'

const YEAR = 'fy_2026'
const [start_date, end_date] = ['2026-01-01', '2026-12-31']
const ACCOUNTS = 200

const numbers = (count: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${count - 1})`

/** The day of the i-th of so many rows that are written in the course of the year. */
const dayOf = (count: number) => `DATE('${start_date}', (i * 365 / ${count}) || ' days')`

db.transaction(() => {
  insertRow('fiscal_years', {
    id: YEAR,
    company_id: COMPANY,
    name: '2026',
    start_date,
    end_date,
    is_active: 1,
  })
  for (let i = 0; i < ACCOUNTS; i++) {
    const account = { id: `acc_${i}`, code: String(900000 + i), name_ar: `حساب ${i}` }
    insertAccount(COMPANY, { ...account, type: i % 2 ? 'ASSET' : 'LIABILITY', category: null })
    insertRow('customers', {
      id: `cust_${i}`,
      company_id: COMPANY,
      name: `عميل ${i}`,
      account_id: account.id,
    })
  }
  db.run(
    `${numbers(250_000)} INSERT INTO journal_entries (id, company_id, entry_number, date, status, fiscal_year_id)
     SELECT 'je_' || i, ?, 'JE-' || i, ${dayOf(250_000)}, 'POSTED', IIF(i % 2, '${YEAR}', NULL) FROM n`,
    COMPANY,
  )
  for (const side of ['debit', 'credit'])
    db.run(
      `${numbers(250_000)} INSERT INTO journal_lines (id, entry_id, account_id, ${side})
       SELECT 'jl_${side}_' || i, 'je_' || i, 'acc_' || (i * ${side.length} % ${ACCOUNTS}), i % 1000 FROM n`,
    )

  for (let i = 0; i < 5; i++)
    insertRow('warehouses', { id: `wh_${i}`, company_id: COMPANY, name: `مخزن ${i}` })
  db.run(
    `${numbers(2000)} INSERT INTO products (id, company_id, name, cost_price) SELECT 'prd_' || i, ?, i, i FROM n`,
    COMPANY,
  )
  db.run(
    `${numbers(25_000)} INSERT INTO sales_invoices (id, company_id, status)
     SELECT 'inv_' || i, ?, IIF(i % 50, 'POSTED', 'VOID') FROM n`,
    COMPANY,
  )
  // Of a hundred moves 75 are sales, 13 purchases by hand, 10 transfers and 2 counts.
  db.run(
    `${numbers(100_000)} INSERT INTO stock_moves (id, company_id, move_number, product_id, warehouse_id,
       destination_warehouse_id, type, quantity, reference_type, reference_id, move_date, fiscal_year_id)
     SELECT 'sm_' || i, ?, 'SM-' || i, 'prd_' || (i * 7919 % 2000), 'wh_' || (i % 5),
       IIF(i % 100 BETWEEN 88 AND 97, 'wh_' || ((i + 1) % 5), NULL),
       CASE WHEN i % 100 < 75 THEN 'OUT' WHEN i % 100 < 88 THEN 'IN' WHEN i % 100 < 98 THEN 'TRANSFER' ELSE 'ADJUSTMENT' END,
       i % 20 + 1, IIF(i % 100 < 75, 'SALES_INVOICE', 'MANUAL'), 'inv_' || (i / 4), ${dayOf(100_000)}, '${YEAR}' FROM n`,
    COMPANY,
  )
})

const year = requireFiscalYear(COMPANY, YEAR)
reckonStockDays(db)
reckonAccountDays(db)

const sumLines = () =>
  db.all(
    `SELECT line.account_id, SUM(line.debit), SUM(line.credit)
     FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
     WHERE je.company_id = ? AND ${COUNTED_ENTRY('je')} AND je.date BETWEEN ? AND ? GROUP BY line.account_id`,
    COMPANY,
    start_date,
    end_date,
  )
compare('Account movements of a year', () => computeAccountMovementsMapForFy(COMPANY, year), sumLines, 0.1)
compare('Balances of partners in a year', () => computePartnerBalancesForFy(COMPANY, year), sumLines, 0.1)

/** The bare sums add up quantities, without asking what a move does. */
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
  'What warehouses hold in a year, and its worth',
  () => computeWarehouseStatsMapForFy(COMPANY, year),
  sumMoves(' * product.cost_price', 'JOIN products product ON product.id = sm.product_id', 'TRUE'),
  1.5,
)
