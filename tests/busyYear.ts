import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { reckonStockDays } from '../src/db/stockDays.ts'
import { insertAccount } from '../src/ledger/chart/accounts.ts'
import { COMPANY } from './company.ts'

const INVOICES = 100_000
const LINES_OF_ENTRY = 5
const ACCOUNTS = 200
const CUSTOMERS = 500
const PRODUCTS = 5000

/** Inserts as many rows for the company as are asked for; each value is an expression of the row's number `i`. */
function insertMany(rows: number, table: string, values: Readonly<Record<string, string>>): void {
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${rows})
     INSERT INTO ${table} (${Object.keys(values)}) SELECT ${Object.values(values)} FROM n`,
  )
}

const company_id = `'${COMPANY}'`
const dayOf = (rows: number) => `DATE('2026-01-01', (i * 364 / ${rows}) || ' days')`

/**
 * Gives the company the year 2026 with 100,000 sales invoices. Each has an entry of five lines and a stock move; one
 * in fifty is not paid yet. One entry in fifty is written by hand, and one in a thousand is a draft.
 */
export function fillYear(): void {
  db.transaction(() => {
    const [start_date, end_date] = ['2026-01-01', '2026-12-31']
    insertRow('fiscal_years', {
      id: 'fy_2026',
      company_id: COMPANY,
      name: '2026',
      start_date,
      end_date,
      is_active: 1,
    })
    for (let i = 0; i < ACCOUNTS; i++) {
      const account = { id: `acc_${i}`, code: `${900000 + i}`, name_ar: `حساب ${i}`, category: null }
      insertAccount(COMPANY, { ...account, type: i % 5 ? 'REVENUE' : 'ASSET' })
    }
    insertMany(CUSTOMERS, 'customers', {
      id: "'cust_' || i",
      company_id,
      name: "'عميل ' || i",
      account_id: `'acc_' || (i % ${ACCOUNTS})`,
    })
    insertMany(PRODUCTS, 'products', {
      id: "'prd_' || i",
      company_id,
      sku: "'P-' || i",
      name: "'صنف ' || i",
      cost_price: 'i % 90',
      stock_quantity: 'i % 200',
      min_quantity: '5',
    })
    insertMany(INVOICES, 'sales_invoices', {
      id: "'sinv_' || i",
      company_id,
      invoice_number: "'INV-' || i",
      invoice_date: dayOf(INVOICES),
      due_date: dayOf(INVOICES),
      customer_name: "'عميل ' || (i % 500)",
      total_amount: 'i % 1000 + 1',
      remaining_amount: 'IIF(i % 50, 0, i % 1000 + 1)',
      status: "IIF(i % 50, 'PAID', 'POSTED')",
    })
    insertMany(INVOICES, 'journal_entries', {
      id: "'je_' || i",
      company_id,
      entry_number: "'JE-SALES-' || i",
      date: dayOf(INVOICES),
      description: "'قيد فاتورة مبيعات رقم INV-' || i",
      reference_type: "IIF(i % 50, 'SALES', 'MANUAL')",
      reference_id: "IIF(i % 50, 'sinv_' || i, NULL)",
      status: "IIF(i % 1000, 'POSTED', 'DRAFT')",
      fiscal_year_id: "'fy_2026'",
    })
    insertMany(INVOICES * LINES_OF_ENTRY, 'journal_lines', {
      id: "'jl_' || i",
      entry_id: `'je_' || ((i - 1) / ${LINES_OF_ENTRY} + 1)`,
      account_id: `'acc_' || (i * 7 % ${ACCOUNTS})`,
      debit: `IIF(i % ${LINES_OF_ENTRY}, 0, 400)`,
      credit: `IIF(i % ${LINES_OF_ENTRY}, 100, 0)`,
    })
    insertMany(INVOICES, 'stock_moves', {
      id: "'sm_' || i",
      company_id,
      move_number: "'SM-' || i",
      product_id: `'prd_' || (i % ${PRODUCTS} + 1)`,
      type: "IIF(i % 2, 'OUT', 'IN')",
      quantity: 'i % 40 + 1',
      reference_type: "IIF(i % 2, 'SALES_INVOICE', 'MANUAL')",
      reference_id: "'sinv_' || i",
      move_date: dayOf(INVOICES),
      fiscal_year_id: "'fy_2026'",
    })
    reckonStockDays(db)
  })
}
