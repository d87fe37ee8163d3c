/** Measures sales in a company with 5,000 products, at first and after 100,000 invoices in five years. */
import { compare, reportTime } from '../../../tests/bench.ts'
import { COMPANY, TODAY } from '../../../tests/company.ts'
import { recomputeStoredStock } from '../../../tests/storedStock.ts'
import { ctxOf } from '../../../tests/users.ts'
import { newRowId } from '../../db/codes.ts'
import type { AnyRow } from '../../db/connection.ts'
import { analyzeTables, checkpointWal, db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { ensureFiscalStockColumns } from '../../ledger/fiscal/columns.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { SIDES } from '../sides.ts'
import { createInvoice } from './creation.ts'
import { getInvoices } from './reading.ts'

const PRODUCTS = 5000
const INVOICES = 100_000
const LINES = 5

const ctx = ctxOf()
const numbers = (count: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${count - 1})`
const YEARS = [2026, 2025, 2024, 2023, 2022]
/** SQL for the date of row `i` of `count`, spread evenly from 2022 until yesterday. */
const day = (count: number) =>
  `DATE('2022-01-01', CAST(i * (JULIANDAY('${TODAY}') - JULIANDAY('2022-01-01')) / ${count} AS INTEGER) || ' days')`

// In real use, opening a page with stock has already done this.
ensureFiscalStockColumns()
for (const year of YEARS)
  createFiscalYear(ctx, { name: `${year}`, start_date: `${year}-01-01`, end_date: `${year}-12-31` })
insertRow('warehouses', { id: 'wh_1', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
insertRow('customers', { id: 'cust_1', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })
db.transaction(() => {
  db.run(
    `${numbers(PRODUCTS)} INSERT INTO products (id, company_id, sku, name, unit, cost_price)
     SELECT 'prd_' || i, ?, 'P-' || i, 'صنف ' || i, 'piece', 6 FROM n`,
    COMPANY,
  )
  db.run(
    `${numbers(PRODUCTS)} INSERT INTO stock_moves (id, company_id, move_number, product_id, warehouse_id, type,
       quantity, reference_type, move_date, fiscal_year_id)
     SELECT 'sm_' || i, ?, 'SM-' || i, 'prd_' || i, 'wh_1', 'IN', 1000000, 'OPENING', '2026-01-01',
       (SELECT id FROM fiscal_years WHERE name = '2026') FROM n`,
    COMPANY,
  )
})
recomputeStoredStock()

let sold = 0
const sell = () =>
  createInvoice(ctx, SIDES.sales, {
    customer_id: 'cust_1',
    auto_post: true,
    items: Array.from({ length: LINES }, () => ({
      product_id: `prd_${(sold++ * 7919) % PRODUCTS}`,
      quantity: 2,
      unit_price: 10,
    })),
  })

/** The rows that one sale writes. The baseline inserts copies of them. */
const { id, journal_entry_id: entryId } = sell()
const written = (table: string, column: string, value: unknown) =>
  db.all<Row>(`SELECT * FROM ${table} WHERE ${column} = ?`, value as string)
const rows = {
  sales_invoices: written('sales_invoices', 'id', id),
  sales_invoice_lines: written('sales_invoice_lines', 'invoice_id', id),
  stock_moves: written('stock_moves', 'reference_id', id),
  journal_entries: written('journal_entries', 'id', entryId),
  journal_lines: written('journal_lines', 'entry_id', entryId),
  audit_logs: written('audit_logs', 'entity_id', id),
}

function bare(): void {
  db.transaction(() => {
    for (const [table, copies] of Object.entries(rows))
      for (const row of copies) insertRow(table, { ...row, id: newRowId('x_', table) })
    for (const { product_id } of rows.stock_moves as AnyRow[]) {
      db.run('UPDATE products SET stock_quantity = stock_quantity - 2 WHERE id = ?', product_id as string)
      db.run('UPDATE warehouse_stock SET quantity = quantity - 2 WHERE product_id = ?', product_id as string)
    }
    for (const { account_id } of rows.journal_lines as AnyRow[])
      db.run('UPDATE accounts SET balance = balance + 1 WHERE id = ?', account_id as string)
    db.run("UPDATE customers SET balance = balance + 1 WHERE id = 'cust_1'")
  })
}

/** Adds the invoices of several years, with their stock moves and entries. */
function grow(): void {
  const copy = (table: string, count: number, changes: Record<string, string>) => {
    const [row] = rows[table as keyof typeof rows]
    const columns = Object.keys(row as Row)
    db.run(
      `${numbers(count)} INSERT INTO ${table} (${columns.join(', ')})
       SELECT ${columns.map((column) => changes[column] ?? `source.${column}`).join(', ')}
       FROM n, (SELECT * FROM ${table} WHERE id = ?) source`,
      row?.id,
    )
  }
  db.transaction(() => {
    copy('sales_invoices', INVOICES, {
      id: "'sinv_' || i",
      invoice_number: "'INV-2025-' || i",
      invoice_date: day(INVOICES),
    })
    copy('sales_invoice_lines', INVOICES * LINES, {
      id: "'sil_' || i",
      invoice_id: `'sinv_' || (i / ${LINES})`,
      product_id: `'prd_' || (i * 7919 % ${PRODUCTS})`,
    })
    copy('stock_moves', INVOICES * LINES, {
      id: "'smv_' || i",
      move_number: "'SM-1' || i",
      reference_id: `'sinv_' || (i / ${LINES})`,
      product_id: `'prd_' || (i * 7919 % ${PRODUCTS})`,
      move_date: day(INVOICES * LINES),
      fiscal_year_id: `(SELECT id FROM fiscal_years WHERE name = SUBSTR(${day(INVOICES * LINES)}, 1, 4))`,
    })
    copy('journal_entries', INVOICES, {
      id: "'je_' || i",
      entry_number: "'JE-SALES-INV-2025-' || i",
      reference_id: "'sinv_' || i",
      date: day(INVOICES),
    })
    copy('journal_lines', INVOICES * LINES, { id: "'jl_' || i", entry_id: `'je_' || (i / ${LINES})` })
  })
}

compare('Creating and posting a sale of five products', sell, bare, 4)
grow()
recomputeStoredStock()
// Merge the log first, as would have happened over the years.
checkpointWal()
analyzeTables({ isAtRest: true })
compare('The same after 100,000 invoices', sell, bare, 4)

const times = Array.from({ length: 20 }, () => {
  const start = performance.now()
  getInvoices(COMPANY, SIDES.sales, { limit: '20' })
  return performance.now() - start
})
reportTime('The first page of 100,000 invoices', times, 50)
