/**
 * Test data of the caller's company and of another one, and checks that requests don't cross between them.
 */
import { db } from '../src/db/connections.ts'
import { insertIfMissing } from '../src/db/schema.ts'
import { ADMIN, COMPANY, OTHER_COMPANY } from './company.ts'

interface Reference {
  child: string
  column: string
  parent: string
  /** 1 if deleting the parent deletes the child, as an invoice owns its lines. */
  owns: number
}

interface Column {
  name: string
  required: number
}

const tables = db
  .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
  .map(({ name }) => name)

/** Cached, because tests look at all tables for each route. */
const columns = new Map(
  tables.map((table) => [
    table,
    db.all<Column>(
      'SELECT name, ("notnull" OR pk) AND dflt_value IS NULL AS required FROM pragma_table_info(?)',
      table,
    ),
  ]),
)
const columnsOf = (table: string) => columns.get(table) ?? []
const hasColumn = (table: string, column: string) => columnsOf(table).some(({ name }) => name === column)

export const companyTables = tables.filter((table) => hasColumn(table, 'company_id'))

/** The foreign keys that refer to rows of companies. */
const references = tables.flatMap((child) =>
  db
    .all<Reference>(
      `SELECT "from" AS column, "table" AS parent, on_delete = 'CASCADE' AS owns
       FROM pragma_foreign_key_list(?)`,
      child,
    )
    .filter(({ parent }) => companyTables.includes(parent))
    .map((reference) => ({ ...reference, child })),
)

/** Lines have no company of their own: they belong to that of the document which owns them. */
const ownerOf = (table: string) => references.find(({ child, owns }) => child === table && owns)

function rowsOf(table: string, companyId = OTHER_COMPANY): { id?: string }[] {
  return db.all(`SELECT * FROM "${table}" WHERE company_id = ? ORDER BY rowid`, companyId)
}

/** Caches a result until any process writes to the database. */
export function cachedUntilWrite<T>(read: () => T): () => T {
  let known: { version: string; value: T } | undefined
  return () => {
    const version = JSON.stringify([db.get('PRAGMA data_version'), db.get('SELECT total_changes()')])
    if (known?.version !== version) known = { version, value: read() }
    return known.value
  }
}

const firstOf = (table: string, companyId = OTHER_COMPANY) =>
  db.get<{ id?: string }>(`SELECT * FROM "${table}" WHERE company_id = ? ORDER BY rowid LIMIT 1`, companyId)

const filledId = (table: string, companyId: string) => `${companyId}_${table}`

interface EmptyTable {
  name: string
  companyId: string
}

/**
 * Finds the tables in which one of the companies has no row. A single query, because tests run it before each
 * request.
 */
const FIND_EMPTY_TABLES = tables
  .filter((table) => hasColumn(table, 'id') && (companyTables.includes(table) || ownerOf(table)))
  .flatMap((table) =>
    [COMPANY, OTHER_COMPANY].map((companyId) => {
      const own = companyTables.includes(table)
        ? `company_id = '${companyId}'`
        : `id = '${filledId(table, companyId)}'`
      return `SELECT '${table}' AS name, '${companyId}' AS companyId WHERE NOT EXISTS (SELECT 1 FROM "${table}" WHERE ${own})`
    }),
  )
  .join(' UNION ALL ')

/**
 * Adds a row of each company to every table in which it has none, so that each route finds a record, and
 * could also reach the wrong one. If a table rejects such a row, add a case to `fillTable`.
 */
export function fillTables(): void {
  db.transaction(() => {
    // Rows may refer to others that are inserted after them.
    db.exec('PRAGMA defer_foreign_keys = ON')
    for (const { name, companyId } of db.all<EmptyTable>(FIND_EMPTY_TABLES)) fillTable(name, companyId)
  })
}

const TEXT_COLUMNS = /(^|_)(name|name_ar|title|description|code|number)$/

function fillTable(table: string, companyId: string): void {
  const name = companyId === OTHER_COMPANY ? 'مؤسسة الدلتا' : 'شركة النيل'
  const values = columnsOf(table).map(({ name: column, required }) => {
    const reference = references.find((known) => known.child === table && known.column === column)
    if (column === 'id') return [column, filledId(table, companyId)]
    if (column === 'company_id') return [column, companyId]
    if (column === 'action') return [column, 'UPDATE']
    if (column === 'permission_id') return [column, 'accounting.journal.view']
    if (reference && reference.parent !== table)
      return [column, firstOf(reference.parent, companyId)?.id ?? filledId(reference.parent, companyId)]
    if (column.endsWith('_date') || column === 'date') return [column, '2026-03-01']
    return [column, required || TEXT_COLUMNS.test(column) ? name : undefined]
  })
  insertIfMissing(db, table, Object.fromEntries(values))
}

fillTables()

/** The id of one row of the other company in each table. */
export const otherCompanyIds = companyTables.flatMap((table) => firstOf(table)?.id ?? [])

const camelCase = (column: string) => column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())

/**
 * For each table that others refer to: a body with all foreign keys, in both spellings. Those to this table
 * name a row of the other company. All others name rows of the caller's company, so that nothing else is
 * refused.
 */
export const otherCompanyReferences = [...new Set(references.map(({ parent }) => parent))].map(
  (foreignTable) =>
    Object.fromEntries(
      references.flatMap(({ column, parent }) => {
        const id = firstOf(parent, parent === foreignTable ? OTHER_COMPANY : COMPANY)?.id
        return [column, camelCase(column)].map((name) => [name, id])
      }),
    ),
)

/**
 * All rows of the other company, by table. Its tombstones are left out, because the back office deletes them
 * once it finds that the company exists.
 */
export const readOtherCompanyRows = cachedUntilWrite((): Record<string, string> => {
  const lasting = companyTables.filter((table) => !table.endsWith('_tombstones'))
  return Object.fromEntries(lasting.map((table) => [table, JSON.stringify(rowsOf(table))]))
})

/** All rows that contain a text, by table. */
export function rowsContaining(name: string): Record<string, unknown[]> {
  const found = tables.map((table) => {
    const rows = db.all(`SELECT * FROM "${table}"`).filter((row) => JSON.stringify(row).includes(name))
    return [table, rows] as const
  })
  return Object.fromEntries(found.filter(([, rows]) => rows.length > 0))
}

/** The columns in which a row of the caller's company refers to one of the other company. */
export const findCrossReferences = cachedUntilWrite((): string[] =>
  references
    .filter(({ child, column, parent }) => {
      const owner = companyTables.includes(child) ? undefined : ownerOf(child)
      if (!owner && !companyTables.includes(child)) return false
      const own = owner
        ? `"${child}" line JOIN "${owner.parent}" own ON own.id = line."${owner.column}"`
        : `"${child}" own`
      return db.get(
        `SELECT 1 FROM ${own} JOIN "${parent}" theirs ON theirs.id = ${owner ? 'line' : 'own'}."${column}"
         WHERE own.company_id = ? AND theirs.company_id = ?`,
        COMPANY,
        OTHER_COMPANY,
      )
    })
    .map(({ child, column }) => `${child}.${column}`),
)

/**
 * The path of a request for a route, with the first alternative in brackets and with `id` for each parameter.
 */
export const pathWithId = (path: string, id: string): string =>
  path.replace(/\(([^|)]+)[^)]*\)/g, '$1').replace(/:\w+/g, id)

/**
 * Like `pathWithId`, but with an existing record of the caller's company, so that the service reads the body.
 */
export function pathWithOwnRecord(path: string): string {
  const table = path.split('/')[0]?.replaceAll('-', '_') ?? ''
  if (table === 'companies') return pathWithId(path, COMPANY)
  const row = companyTables.includes(table)
    ? db.get<{ id: string }>(`SELECT id FROM "${table}" WHERE company_id = ? AND id <> ?`, COMPANY, ADMIN)
    : undefined
  return pathWithId(path, row?.id ?? 'none')
}
