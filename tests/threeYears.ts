/**
 * A large company with three fiscal years, for benchmarks. Services write the documents of one day, which are
 * then copied to earlier days.
 */
import { recomputeAccountDays } from '../src/db/accountDays.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { createBom } from '../src/manufacturing/bills/maintenance.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { createProductionOrder } from '../src/manufacturing/orders/planning.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { createWarehouse } from '../src/stock/warehouses/maintenance.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { createPayment } from '../src/trading/vouchers/creation.ts'
import { insertMany } from './busyYear.ts'
import { COMPANY } from './company.ts'
import { addYear } from './fiscal.ts'
import { recomputeStoredStock } from './storedStock.ts'
import { ctxOf } from './users.ts'

export const PRODUCTS = 5000
const CUSTOMERS = 5000
const SUPPLIERS = 500
const SALES = 300
/** The number of earlier days to which the model day is copied. */
const DAYS = 360
const MODEL_DAY = '2026-03-14'

const ctx = ctxOf()
const company_id = `'${COMPANY}'`

/**
 * The warehouses of the company. In the last one, nearly half of a year's stock is not taken over into the
 * next year.
 */
export const warehouses: string[] = []

/** Creates the first fiscal year, the master data and the opening stock. */
export function createFirstYear(): void {
  openYear(2026, { is_active: 1 })
  seedDefaultAccounts(COMPANY)
  for (const name of ['الرئيسي', 'المعرض', 'الإسكندرية', 'طنطا', 'المنصورة'])
    warehouses.push(createWarehouse(ctx, { name }).id)
  addParties('customers', CUSTOMERS, '122000')
  addParties('suppliers', SUPPLIERS, '211000')
  insertMany(PRODUCTS, 'products', {
    id: "'prd_' || i",
    company_id,
    sku: "'P-' || i",
    name: "'صنف ' || i",
    unit: "'piece'",
    cost_price: '5 + i % 90',
    min_quantity: '5',
  })
  fillWarehouses(2026)
  recomputeStoredStock()
}

/** Adds a fiscal year with a single period, which has the same id. */
function openYear(year: number, more = {}): void {
  const fiscal_year_id = addYear(year, more)
  const [start_date, end_date] = [`${year}-01-01`, `${year}-12-31`]
  insertRow('accounting_periods', {
    id: fiscal_year_id,
    company_id: COMPANY,
    fiscal_year_id,
    name: `${year}`,
    start_date,
    end_date,
  })
}

/** Adds customers or suppliers, each with an account. */
function addParties(table: 'customers' | 'suppliers', rows: number, parentCode: string): void {
  const parent = getAccountByCode(COMPANY, parentCode)
  const account_id = `'acc_${table}_' || i`
  const name = `'${table} ' || i`
  insertMany(rows, 'accounts', {
    id: account_id,
    company_id,
    code: `'${parentCode}' || PRINTF('%04d', i)`,
    name_ar: name,
    type: `'${parent?.type}'`,
    parent_id: `'${parent?.id}'`,
  })
  insertMany(rows, table, { id: `'${table}_' || i`, company_id, code: `'${table}-' || i`, name, account_id })
}

function fillWarehouses(year: number): void {
  const day = `${year}-01-01`
  for (const [i, shop] of warehouses.entries()) {
    const id = `opening_${year}_${i}`
    insertRow('warehouse_documents', {
      id,
      company_id: COMPANY,
      document_number: id,
      doc_type: 'RECEIPT',
      status: 'POSTED',
      destination_warehouse_id: shop,
      document_date: day,
    })
    insertMany(PRODUCTS, 'stock_moves', {
      id: `'${id}_' || i`,
      company_id,
      move_number: `'${id}_' || i`,
      product_id: "'prd_' || i",
      warehouse_id: `'${shop}'`,
      type: "'IN'",
      quantity: shop === warehouses.at(-1) ? 'IIF(i % 2, 1, 90000)' : '90000',
      unit_cost: '5 + i % 90',
      reference_type: "'WAREHOUSE_DOCUMENT'",
      reference_id: `'${id}'`,
      move_date: `'${day}'`,
      fiscal_year_id: `'fy_${year}'`,
    })
  }
}

/**
 * One customer, one supplier and some products occur far more often than all others. That customer never
 * pays.
 */
const customer = (i: number) => `customers_${i % 10 ? 1 + ((i * 31) % CUSTOMERS) : 1}`
const supplier = (i: number) => `suppliers_${i % 3 ? 1 + ((i * 31) % SUPPLIERS) : 1}`
const product = (i: number) => `prd_${1 + (i % 5 ? (i * 37) % PRODUCTS : i % 50)}`

/** Document lines for `count` different products. */
export const productLines = <Line>(
  count: number,
  from: number,
  line: Line,
): ({ product_id: string } & Line)[] =>
  Array.from({ length: count }, (_, i) => ({ product_id: product(from * count + i), ...line }))

function postModelDay(): void {
  const date = MODEL_DAY
  for (let i = 1; i <= SALES; i++) {
    const { id, lines } = createInvoice(ctx, SIDES.sales, {
      customer_id: customer(i),
      warehouse_id: warehouses[i % 4],
      invoice_date: date,
      auto_post: true,
      items: productLines(3, i, { quantity: 1, unit_price: 100, tax_rate: 0 }),
      paid_amount: i % 10 && i % 31 ? 300 : 0,
    })
    if (i % 50) continue
    const items = lines.slice(0, 1).map((line) => ({ ...line, invoice_line_id: line.id }))
    createReturn(ctx, SIDES.sales, { invoice_id: id, return_date: date, auto_post: true, items })
  }
  const bomId = addBill('prd_1')
  for (let i = 1; i <= SALES / 15; i++) {
    createInvoice(ctx, SIDES.purchases, {
      supplier_id: supplier(i),
      warehouse_id: warehouses[i % 4],
      invoice_date: date,
      auto_post: true,
      items: productLines(5, i, { quantity: 10, unit_cost: 40 }),
    })
    createPayment(ctx, { type: 'SUPPLIER_PAYMENT', party_id: supplier(i), amount: 2000, date })
    const order = addReleasedOrder(bomId, date)
    issueMaterialsToProduction(ctx, order, { date })
    receiveFinishedGoods(ctx, order, { quantity: 2, date, markAsCompleted: true })
  }
}

export const addBill = (finishedProductId: string): string =>
  createBom(ctx, {
    name: 'وصفة',
    finishedProductId,
    yieldQuantity: 1,
    outputUnit: 'piece',
    items: ['prd_100', 'prd_200', 'prd_300'].map((rawMaterialId) => ({ rawMaterialId, quantity: 2 })),
  }).id

/** Creates and releases an order, without issuing its materials. */
export function addReleasedOrder(bomId: string, date: string): string {
  const { id } = createProductionOrder(ctx, {
    bomId,
    quantity: 2,
    startDate: date,
    sourceWarehouseId: warehouses[0],
    destinationWarehouseId: warehouses[0],
  })
  releaseProductionOrder(ctx, id)
  return id
}

/** The tables that a day's documents are written to, apart from master data and stored balances. */
const DOCUMENT_TABLES = [
  'sales_invoices',
  'sales_invoice_lines',
  'purchase_invoices',
  'purchase_invoice_lines',
  'sales_returns',
  'sales_return_lines',
  'erp_payments',
  'voucher_allocations',
  'production_orders',
  'production_material_issues',
  'production_finished_goods_receipts',
  'production_cost_allocations',
  'journal_entries',
  'journal_lines',
  'stock_moves',
  'audit_logs',
]

/** Adds two full past years, and the current one until today. */
export function addPastYears(): void {
  for (const year of [2024, 2025]) {
    openYear(year)
    fillWarehouses(year)
  }
  const before = DOCUMENT_TABLES.map((table) => [table, lastRow(table)] as const)
  postModelDay()
  // Without this, SQLite would check every reference and repeatedly write pages that don't fit into its
  // cache.
  db.exec('PRAGMA foreign_keys = OFF; PRAGMA cache_size = -2000000')
  db.transaction(() => {
    db.run(
      `CREATE TEMP TABLE past AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${DAYS})
       SELECT i, DATE('${MODEL_DAY}', (-2.2 * i) || ' days') AS day FROM n`,
    )
    for (const [table, row] of before) copyToPastDays(table, row)
    db.run('DROP TABLE past')
    recomputeStoredStock()
    recomputeAccountDays(db)
  })
  db.exec('PRAGMA foreign_keys = ON; PRAGMA cache_size = -65536')
}

const lastRow = (table: string): number =>
  db.get<{ row: number }>(`SELECT IFNULL(MAX(rowid), 0) AS row FROM ${table}`)?.row ?? 0

function copyToPastDays(table: string, since: number): void {
  const columns = db.all<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
  const names = columns.map(({ name }) => name)
  db.run(
    `INSERT INTO ${table} (${names}) SELECT ${names.map(valueOnPastDay)} FROM past CROSS JOIN ${table} WHERE ${table}.rowid > ?`,
    since,
  )
}

const DOCUMENT_ID_COLUMNS =
  /^(id|reference_id|entity_id|in_place_of|out_since|undoes|replaces|(.*_)?(invoice|entry|line|return|document|voucher|order)_id)$/

/** The SQL expression for the value of a column on a past day. */
function valueOnPastDay(name: string): string {
  if (DOCUMENT_ID_COLUMNS.test(name)) return `past.i || '_' || ${name}`
  if (/^(fiscal_year|period)_id$/.test(name))
    return `IIF(${name} IS NULL, NULL, 'fy_' || SUBSTR(past.day, 1, 4))`
  if (/(^|_)(date|at)$/.test(name)) return `IIF(${name} <> '', past.day || SUBSTR(${name}, 11), ${name})`
  if (!/(?<!serial|lot)_number$/.test(name)) return name
  const start = `RTRIM(${name}, '0123456789')`
  return `${start} || (SUBSTR(${name}, LENGTH(${start}) + 1) + past.i * 10000)`
}
