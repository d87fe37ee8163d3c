/** Creates tables, columns and indexes from their definitions. Existing tables and columns are never changed. */
import type { Connection } from './connection.ts'
import { insertion, type Row } from './sql.ts'

export interface Table extends Indexes {
  /** Columns and constraints, as between the parentheses of CREATE TABLE. */
  columns: string
}

/** Indexes of a table, each written as its name and columns: `idx_products_sku (sku)`. */
export interface Indexes {
  /** The table's name. */
  name: string
  indexes?: readonly string[]
  uniqueIndexes?: readonly string[]
}

/** Columns to add: for each name the type with default and reference. */
export type Columns = Readonly<Record<string, string>>

export type OnError = 'raise' | 'log' | 'ignore'

/** The column for the company that owns a row. The row is deleted with the company. */
export const COMPANY = 'company_id TEXT NOT NULL REFERENCES companies(id) ON DELETE CASCADE'

/** Column type for the time of creation, in UTC. */
export const NOW = "TEXT NOT NULL DEFAULT (datetime('now'))"

/** Column type for the date of creation, in UTC. */
export const TODAY = "TEXT NOT NULL DEFAULT (date('now'))"

/** Column type for amounts of money, goods or time. */
export const AMOUNT = 'REAL NOT NULL DEFAULT 0.0'

/** The two indexes for a column of sequential codes: one finds a code, the other the highest code in use. */
export const codeIndexes = (table: string, column = 'code'): string[] => [
  `idx_${table}_company_${column} (company_id, ${column})`,
  `idx_${table}_last_${column} (company_id, LENGTH(${column}), ${column})`,
]

export function ensureTable(connection: Connection, table: Table): void {
  connection.exec(`CREATE TABLE IF NOT EXISTS ${table.name} (${table.columns});`)
  ensureIndexes(connection, table)
}

export function ensureIndexes(
  connection: Connection,
  { name, indexes = [], uniqueIndexes = [] }: Indexes,
): void {
  const create = (kind: string) => (index: string) => `CREATE ${kind} IF NOT EXISTS ${onTable(name, index)};`
  connection.exec([...indexes.map(create('INDEX')), ...uniqueIndexes.map(create('UNIQUE INDEX'))].join('\n'))
}

const onTable = (table: string, index: string): string => index.replace(' (', ` ON ${table} (`)

/**
 * Drops indexes that an earlier version has defined differently, so that `ensureIndexes` creates them anew. Unique
 * indexes stay, because the data might not allow the new one.
 */
export function dropOutdatedIndexes(connection: Connection, current: readonly Indexes[]): void {
  const withoutSpaces = (sql: string) => sql.replace(/\s/g, '')
  const definitions = new Map(
    current.flatMap(({ name, indexes = [] }) =>
      indexes.map((index) => [index.split(' ')[0], withoutSpaces(`CREATE INDEX ${onTable(name, index)}`)]),
    ),
  )
  const stored = connection.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND sql LIKE 'CREATE INDEX %'",
  )
  for (const { name, sql } of stored)
    if (withoutSpaces(sql) !== (definitions.get(name) ?? withoutSpaces(sql)))
      connection.exec(`DROP INDEX ${name}`)
}

/**
 * Adds missing columns to a table, if the table exists. A column that refers to a missing table is left for a
 * later call, because SQLite would then refuse every insert.
 */
export function ensureColumns(
  connection: Connection,
  table: string,
  columns: Columns,
  onError: OnError = 'raise',
): void {
  const existing = columnsOf(connection, table)
  if (existing.size === 0) return
  for (const [column, type] of Object.entries(columns)) {
    if (existing.has(column) || !canRefer(connection, type)) continue
    try {
      connection.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type};`)
    } catch (error) {
      if (onError === 'raise') throw error
      if (onError === 'log') {
        console.error(`Failed to add column ${column} to ${table}:`, (error as Error).message)
      }
    }
  }
}

export function hasTable(connection: Pick<Connection, 'get'>, table: string): boolean {
  return Boolean(connection.get("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?", table))
}

export function columnsOf(connection: Pick<Connection, 'all'>, table: string): Set<string> {
  const rows = connection.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
  return new Set(rows.map(({ name }) => name))
}

function canRefer(connection: Connection, type: string): boolean {
  const target = /\bREFERENCES\s+(\w+)/i.exec(type)?.[1]
  return !target || hasTable(connection, target)
}

/** Inserts a row unless that violates a unique constraint. Returns whether it was inserted. */
export function insertIfMissing(file: Pick<Connection, 'run'>, table: string, row: Row): boolean {
  const { sql, params } = insertion(table, row)
  return file.run(`${sql} ON CONFLICT DO NOTHING`, ...params).changes > 0
}

/**
 * Columns that refer to a row without a declared foreign key, by the table referred to. A migration that adds
 * such a column must list it here.
 */
const UNDECLARED_REFERENCES: Readonly<Record<string, readonly [child: string, column: string][]>> = {
  branches: [['warehouses', 'branch_id']],
  warehouses: [
    ['stock_moves', 'destination_warehouse_id'],
    ['sales_invoice_lines', 'warehouse_id'],
    ['purchase_invoice_lines', 'warehouse_id'],
    ['serial_lifecycle_events', 'from_warehouse_id'],
    ['serial_lifecycle_events', 'to_warehouse_id'],
    ['sales_returns', 'warehouse_id'],
    ['purchase_returns', 'warehouse_id'],
    ['sales_return_lines', 'warehouse_id'],
    ['purchase_return_lines', 'warehouse_id'],
  ],
  accounts: [
    ['sales_returns', 'refund_account_id'],
    ['purchase_returns', 'refund_account_id'],
  ],
  products: [
    ['sales_return_lines', 'product_id'],
    ['purchase_return_lines', 'product_id'],
  ],
  customers: [
    ['erp_payments', 'party_id'],
    ['sales_returns', 'customer_id'],
  ],
  suppliers: [
    ['erp_payments', 'party_id'],
    ['purchase_returns', 'supplier_id'],
  ],
  sales_invoices: [
    ['erp_payments', 'invoice_id'],
    ['voucher_allocations', 'invoice_id'],
    ['sales_returns', 'original_invoice_id'],
  ],
  purchase_invoices: [
    ['erp_payments', 'invoice_id'],
    ['voucher_allocations', 'invoice_id'],
    ['purchase_returns', 'original_invoice_id'],
  ],
  product_lots: [
    ['warehouse_document_items', 'lot_id'],
    ['stock_moves', 'lot_id'],
  ],
  cost_centers: [['journal_lines', 'cost_center_id']],
  payroll_records: [
    ['employee_advance_installments', 'payroll_record_id'],
    ['employee_advance_transactions', 'payroll_record_id'],
  ],
}

/** Whether any row of another table refers to this row. The tables in `except` are ignored. */
export function isReferenced(
  connection: Pick<Connection, 'all' | 'get'>,
  table: string,
  id: string,
  except: readonly string[] = [],
): boolean {
  const declared = connection.all<{ child: string; column: string }>(
    `SELECT child.name AS child, reference."from" AS column
     FROM sqlite_schema child JOIN pragma_foreign_key_list(child.name) reference
     WHERE child.type = 'table' AND reference."table" = ?`,
    table,
  )
  // Migrations also call this on files that lack later tables and columns.
  const undeclared = (UNDECLARED_REFERENCES[table] ?? [])
    .map(([child, column]) => ({ child, column }))
    .filter(({ child, column }) => columnsOf(connection, child).has(column))
  return [...declared, ...undeclared].some(
    ({ child, column }) =>
      !except.includes(child) &&
      connection.get(`SELECT 1 FROM "${child}" WHERE "${column}" = ?`, id) !== undefined,
  )
}
