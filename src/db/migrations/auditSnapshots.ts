/** Finds the names and codes of the records that old rows of the audit logs refer to, for migration 64. */
import type { Connection } from '../connection.ts'

/** A table, with SQL expressions for the name and code of its records. */
type Source = readonly [types: string, table: string, name: string, code: string]

export interface AuditLog {
  name: 'audit_logs' | 'superadmin_audit_logs'
  /** `types` are the values of `entity_type` in lower case without separators. */
  sources: readonly Source[]
  /** Keys in the old and new values of a row that can hold the name or code, in order of preference. */
  nameKeys: readonly string[]
  codeKeys: readonly string[]
  /** Whether other rows about the same record are searched as well. */
  searchesOtherRows: boolean
}

const USER_NAME = "COALESCE(NULLIF(name, ''), username)"

export const COMPANY_LOG: AuditLog = {
  name: 'audit_logs',
  sources: [
    ['customer customers', 'customers', 'name', 'code'],
    ['supplier suppliers', 'suppliers', 'name', 'code'],
    ['product products', 'products', 'name', "COALESCE(NULLIF(sku, ''), barcode)"],
    ['warehouse warehouses', 'warehouses', 'name', 'code'],
    ['account accounts chartofaccounts', 'accounts', "COALESCE(NULLIF(name_ar, ''), name_en)", 'code'],
    ['employee employees', 'employees', 'name', 'code'],
    ['department departments', 'departments', 'name', 'code'],
    ['position positions', 'positions', 'title', 'code'],
    ['role roles', 'roles', 'name', 'code'],
    ['branch branches', 'branches', 'name', 'code'],
    ['user users', 'users', USER_NAME, 'username'],
    ['workshift shift', 'work_shifts', 'name', 'code'],
    ['fiscalyear', 'fiscal_years', 'name', 'NULL'],
    ['accountingperiod', 'accounting_periods', 'name', 'period_number'],
    ['salesinvoice invoice', 'sales_invoices', numbered('فاتورة مبيعات', 'invoice_number'), 'invoice_number'],
    ['purchaseinvoice', 'purchase_invoices', numbered('فاتورة مشتريات', 'invoice_number'), 'invoice_number'],
    [
      'journalentry',
      'journal_entries',
      `COALESCE('قيد يومية: ' || NULLIF(description, ''), ${numbered('قيد يومية', 'entry_number')})`,
      'entry_number',
    ],
  ],
  nameKeys: [
    'name',
    'title',
    'displayName',
    'display_name',
    'companyName',
    'company_name',
    'narration',
    'userName',
    'user_name',
  ],
  codeKeys: [
    'code',
    'business_code',
    'sku',
    'barcode',
    'invoice_number',
    'invoiceNumber',
    'return_number',
    'return_code',
    'entry_number',
    'entryNumber',
    'bom_number',
    'order_number',
    'doc_number',
    'period_number',
  ],
  searchesOtherRows: true,
}

export const BACK_OFFICE_LOG: AuditLog = {
  name: 'superadmin_audit_logs',
  sources: [
    ['company companies', 'companies', 'name', 'slug'],
    ['user users superadminuser', 'users', USER_NAME, 'username'],
  ],
  nameKeys: ['companyName', 'name', 'title', 'userName'],
  codeKeys: ['code'],
  searchesOtherRows: false,
}

function numbered(label: string, column: string): string {
  return `'${label} (' || ${column} || ')'`
}

interface AuditRow {
  row: number
  id: string
  entity_type: string | null
  entity_id: string | null
  old_values: string | null
  new_values: string | null
}

interface Snapshot {
  name?: string
  code?: string
}

/** One way to find the name and code of the record that a row refers to. */
type Finder = (row: AuditRow) => Snapshot

/** Fills in missing names and codes in all rows of a log. */
export function fillSnapshots(connection: Connection, log: AuditLog): void {
  const finders = [
    inRecord(connection, log),
    inValues(log.nameKeys, log.codeKeys),
    ...(log.searchesOtherRows ? [inOtherRows(connection, log)] : []),
  ]
  for (const row of incompleteRows(connection, log)) {
    const { name, code } = firstFound(finders, row)
    if (!name && !code) continue
    connection.run(
      `UPDATE ${log.name} SET entity_name = COALESCE(entity_name, ?), business_code = COALESCE(business_code, ?)
       WHERE rowid = ?`,
      name,
      code,
      row.row,
    )
  }
}

/** Read in batches, because a log of several years does not fit into memory. */
function* incompleteRows(connection: Connection, { name }: AuditLog): Generator<AuditRow> {
  let last = 0
  let rows: AuditRow[]
  do {
    rows = connection.all<AuditRow>(
      `SELECT rowid AS row, id, entity_type, entity_id, old_values, new_values FROM ${name}
       WHERE rowid > ? AND (entity_name IS NULL OR business_code IS NULL) ORDER BY rowid LIMIT 1000`,
      last,
    )
    yield* rows
    last = rows.at(-1)?.row ?? last
  } while (rows.length > 0)
}

function firstFound(finders: readonly Finder[], row: AuditRow): Snapshot {
  const found: Snapshot = {}
  for (const find of finders) {
    const { name, code } = find(row)
    found.name ??= name
    found.code ??= code
    if (found.name && found.code) break
  }
  return found
}

function inRecord(connection: Connection, { sources }: AuditLog): Finder {
  const statements = new Map(
    sources.flatMap(([types, table, name, code]) =>
      types
        .split(' ')
        .map((type) => [type, `SELECT ${name} AS name, ${code} AS code FROM ${table} WHERE id = ?`]),
    ),
  )
  return ({ entity_type, entity_id }) => {
    const sql = statements.get((entity_type ?? '').toLowerCase().replace(/[-_]/g, ''))
    const record = sql ? connection.get(sql, entity_id) : undefined
    return { name: textOf(record?.name), code: textOf(record?.code) }
  }
}

function inValues(nameKeys: readonly string[], codeKeys: readonly string[]): Finder {
  return ({ new_values, old_values }) => {
    const records = [recordIn(new_values), recordIn(old_values)]
    const first = (keys: readonly string[]) =>
      keys.flatMap((key) => records.map((record) => textOf(record[key]))).find((text) => text)
    return { name: first(nameKeys), code: first(codeKeys) }
  }
}

/**
 * Searches the earliest other row that contains the name, which is mostly the one for the
 * creation of the record.
 */
function inOtherRows(connection: Connection, { name }: AuditLog): Finder {
  const read = inValues(['name', 'title'], ['code', 'sku'])
  const known = new Map<string, (Snapshot & { id: string })[]>()
  const namingRows = (entityId: string) =>
    connection
      .all<AuditRow>(
        `SELECT id, old_values, new_values FROM ${name}
         WHERE entity_id = ? AND (CONCAT(new_values, old_values) LIKE '%"name"%'
           OR CONCAT(new_values, old_values) LIKE '%"title"%')
         ORDER BY created_at LIMIT 2`,
        entityId,
      )
      .map((row) => ({ id: row.id, ...read(row) }))

  return ({ id, entity_id }) => {
    if (!entity_id || entity_id === '-') return {}
    const rows = known.get(entity_id) ?? namingRows(entity_id)
    known.set(entity_id, rows)
    return rows.find((row) => row.id !== id) ?? {}
  }
}

function recordIn(json: string | null): Readonly<Record<string, unknown>> {
  try {
    return Object(JSON.parse(json ?? ''))
  } catch {
    return {}
  }
}

function textOf(value: unknown): string | undefined {
  return (typeof value === 'string' || typeof value === 'number') && value ? String(value) : undefined
}
