import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, before, describe, it } from 'node:test'
import { BASE_TABLES } from '../baseSchema.ts'
import { initDatabase } from '../bootstrap.ts'
import { BUILT_IN_TABLES } from '../builtInTables.ts'
import type { Connection } from '../connection.ts'
import { db } from '../connections.ts'
import { appPaths } from '../paths.ts'
import { ensureTable } from '../schema.ts'
import { migrationEngine } from './engine.ts'
import { MIGRATIONS } from './registry.ts'

/** Only columns that exist in every version. */
const ROWS = `
  INSERT INTO companies (id, name) VALUES ('a', 'شركة النيل'), ('b', 'شركة بلا قيود');
  INSERT INTO users (id, company_id, name, email, status) VALUES ('u', 'a', 'Mona Ali', 'Mona@nile.example', 'ACTIVE');
  INSERT INTO accounts (id, company_id, code, name_ar, type, balance) VALUES
    ('assets', 'a', '1', 'الأصول', 'ASSET', 0), ('current', 'a', '12', 'أصول متداولة', 'ASSET', 0),
    ('cash', 'a', '121007', 'صندوق', 'ASSET', 0), ('till', 'a', '121001', 'خزينة', 'ASSET', 70),
    ('goods', 'a', '1200', 'المخزون', 'ASSET', 0), ('debtors', 'a', '122', 'العملاء', 'ASSET', 44),
    ('local', 'a', '122000', 'عملاء محليون', 'ASSET', 0), ('buyer', 'a', '1220001', 'عميل', 'ASSET', 0),
    ('unused', 'a', '1220002', 'عميل', 'ASSET', 0), ('staff', 'a', '235', 'الموظفين', 'LIABILITY', 0),
    ('clerk', 'a', '235004', 'سلمى', 'LIABILITY', 0), ('rent', 'a', '3240010', 'إيجار', 'EXPENSE', 0);
  INSERT INTO fiscal_years (id, company_id, name, start_date, end_date) VALUES
    ('year', 'a', 'السنة', DATE('now', '-3 months'), DATE('now', '+9 months'));
  INSERT INTO customers (id, company_id, code, name) VALUES ('c1', 'a', 'C-1', 'هالة'), ('c2', 'a', 'C-2', 'كريم');
  INSERT INTO suppliers (id, company_id, code, name) VALUES ('s', 'a', 'S-1', 'مورد');
  INSERT INTO warehouses (id, company_id, code, name, is_default) VALUES
    ('w1', 'a', 'WH-01', 'المستودع الرئيسي', 1), ('w2', 'a', 'WH-02', 'مخزن الدلتا', 0);
  INSERT INTO products (id, company_id, sku, name) VALUES ('p', 'a', 'P-1', 'قلم');
  INSERT INTO stock_moves (id, company_id, product_id, warehouse_id, type, quantity) VALUES
    ('m', 'a', 'p', 'w2', 'IN', 5);
  INSERT INTO employees (id, company_id, code, name) VALUES ('e', 'a', 'EMP-0001', 'سلمى');
  INSERT INTO sales_invoices (id, company_id, invoice_number, invoice_date, customer_id, tax_amount, total_amount, status)
    VALUES ('i', 'a', 'INV-1', DATE('now'), 'c1', 14, 114, 'PAID');
  INSERT INTO erp_payments (id, company_id, voucher_number, type, party_id, party_name, account_id, amount) VALUES
    ('v', 'a', 'REC-1', 'CUSTOMER_RECEIPT', 'c1', 'هالة', 'cash', 114);
  INSERT INTO journal_entries (id, company_id, entry_number, date, reference_type, status) VALUES
    ('j', 'a', 'JE-1', DATE('now'), 'MANUAL', 'POSTED');
  INSERT INTO journal_lines (id, entry_id, account_id, debit, credit) VALUES
    ('l1', 'j', 'till', 70, 0), ('l2', 'j', 'debtors', 0, 70);
  CREATE INDEX idx_form_answers_created ON form_answers (created_at);`

function makeTables(connection: Connection): void {
  for (const table of [...BASE_TABLES, ...BUILT_IN_TABLES]) ensureTable(connection, table)
}

/** Creates a file as the program left it before this version. */
function makeOldFile(connection: Connection, version: number): void {
  makeTables(connection)
  migrationEngine.initMigrationTable(connection)
  for (const migration of MIGRATIONS.filter((known) => known.version < version)) {
    migration.up(connection)
    const sql = 'INSERT INTO schema_migrations (version, name) VALUES (?, ?)'
    connection.run(sql, migration.version, migration.name)
  }
  connection.exec(ROWS)
}

/** All columns, foreign keys and indexes, independent of the order of their creation. */
function schema(): Record<string, unknown> {
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
  const parts = {
    columns: 'SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info(?) ORDER BY name',
    references: 'SELECT "from", "table", "to", on_delete FROM pragma_foreign_key_list(?) ORDER BY "from"',
    indexes: "SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? ORDER BY name",
  }
  const read = (name: string) =>
    Object.fromEntries(Object.entries(parts).map(([part, sql]) => [part, db.all(sql, name)]))
  return Object.fromEntries(tables.map(({ name }) => [name, read(name)]))
}

function contents(): Record<string, unknown> {
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table'")
  return Object.fromEntries(tables.map(({ name }) => [name, db.all(`SELECT * FROM ${name}`)]))
}

const open = (name: string) => db.switchPath(join(appPaths().home, `${name}.db`))

it('versions are ascending, and each name begins with its version', () => {
  const sorted = [...new Set(MIGRATIONS)].sort((a, b) => a.version - b.version)
  assert.deepEqual(MIGRATIONS, sorted)
  for (const { version, name } of MIGRATIONS) assert.match(name, new RegExp(`^0*${version}_[a-z0-9_]+$`))
})

/** The tables that existing files have, with their number of columns. */
const TABLES = `accounting_periods 8, accounts 11, audit_logs 13, bom_items 5, boms 11, branches 10, companies 17,
  company_settings 7, customers 13, departments 11, employees 14, entered_costs 6, expenses 10, fiscal_years 6,
  form_answers 8, journal_entries 15, journal_lines 7, latest_books 5, notifications 9, password_resets 5,
  payroll_records 12,
  permissions 6, positions 12, product_costs 5, product_warehouses 5, production_orders 13, products 13, projects 13,
  purchase_invoice_lines 9, purchase_invoices 19, role_permissions 3, roles 6, sale_cost_changes 4,
  sales_invoice_lines 9, sales_invoices 19, sessions 9, stock_days 10, stock_fractions 4, stock_moves 12, suppliers 12,
  user_menu_preferences 5, user_permissions 5, user_roles 4, users 12, warehouse_stock 6, warehouses 10`

it('existing tables get new columns by a migration, not by their definition', () => {
  makeTables(open('tables'))
  const tables = db.all<{ name: string; columns: number }>(
    `SELECT made.name, COUNT(*) AS columns FROM sqlite_schema made, pragma_table_info(made.name)
     WHERE made.type = 'table' GROUP BY made.name ORDER BY made.name`,
  )
  db.close()
  // A new table has to be added here.
  assert.deepEqual(
    tables.map(({ name, columns }) => `${name} ${columns}`),
    TABLES.split(/,\s+/),
  )
})

describe('the database of an old version', () => {
  let current: Record<string, unknown>
  before(() => {
    open('new')
    initDatabase()
    current = schema()
  })
  after(() => db.close())

  for (const version of [6, 16, 20, 30, 46]) {
    it(`from before version ${version} gets the schema of a new one and keeps its data`, () => {
      makeOldFile(open(`before-${version}`), version)
      initDatabase()
      assert.ok(migrationEngine.getMigrationStatus(db.getDatabase()).isUpToDate)
      assert.deepEqual(schema(), current)
      assert.deepEqual(db.all('PRAGMA foreign_key_check'), [])
      assert.deepEqual(db.all('PRAGMA integrity_check'), [{ integrity_check: 'ok' }])

      const kept = `SELECT (SELECT COUNT(*) FROM customers) + (SELECT COUNT(*) FROM stock_moves)
        + (SELECT COUNT(*) FROM erp_payments) + (SELECT COUNT(*) FROM sales_invoices) AS documents,
        (SELECT SUM(debit) FROM journal_lines WHERE account_id = 'till') AS cash`
      assert.deepEqual(db.get(kept), { documents: 5, cash: 70 })
      assert.deepEqual(db.all('SELECT company_id, code FROM accounts GROUP BY 1, 2 HAVING COUNT(*) > 1'), [])
      assert.deepEqual(
        db.all('SELECT entry_id FROM journal_lines GROUP BY 1 HAVING ABS(SUM(debit) - SUM(credit)) > 0.001'),
        [],
      )

      const before = contents()
      db.close()
      initDatabase()
      assert.deepEqual(contents(), before)
    })
  }
})
