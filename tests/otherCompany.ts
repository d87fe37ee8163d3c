/**
 * Test data of the caller's company and of another one, and checks that requests don't cross between them.
 */
import { db } from '../src/db/connections.ts'
import { insertIfMissing } from '../src/db/schema.ts'
import { ADMIN, COMPANY, OTHER_COMPANY } from './company.ts'
import { pathWithId } from './companyRoutes.ts'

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

/** Caches a result until any process writes to the database. */
function cachedUntilWrite<T>(read: () => T): () => T {
  let known: { version: string; value: T } | undefined
  return () => {
    const version = JSON.stringify([db.get('PRAGMA data_version'), db.get('SELECT total_changes()')])
    if (known?.version !== version) known = { version, value: read() }
    return known.value
  }
}

/**
 * Returns a function that reads all rows of tables, as JSON by table. It runs a single query, because tests call it for
 * each route.
 */
export function rowsReader(names: readonly string[], condition = ''): () => Record<string, string> {
  const queries = names.map((table) => {
    const members = columnsOf(table).map(({ name }) => `'${name}', "${name}"`)
    return `SELECT '${table}' AS name, json_group_array(json_object(${members})) AS rows FROM "${table}" ${condition}`
  })
  const query = queries.join(' UNION ALL ')
  return cachedUntilWrite(() =>
    Object.fromEntries(db.all<{ name: string; rows: string }>(query).map(({ name, rows }) => [name, rows])),
  )
}

const firstOf = (table: string, companyId = OTHER_COMPANY) =>
  db.get<{ id?: string }>(`SELECT * FROM "${table}" WHERE company_id = ? ORDER BY rowid LIMIT 1`, companyId)

/** All rows that `fillTables` adds for a company have this id, so one request can find them in any table. */
export const filledId = (companyId: string) => `${companyId}_record`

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
        : `id = '${filledId(companyId)}'`
      return `SELECT '${table}' AS name, '${companyId}' AS companyId WHERE NOT EXISTS (SELECT 1 FROM "${table}" WHERE ${own})`
    }),
  )
  .join(' UNION ALL ')

const switchableTables = companyTables.filter((table) => hasColumn(table, 'is_active'))

/**
 * Adds a row of each company to every table in which it has none, so that each route finds a record, and
 * could also reach the wrong one. If a table rejects such a row, add a case to `fillTable`. Also reactivates
 * what earlier requests have deactivated, because documents may not refer to it.
 */
export function fillTables(): void {
  db.transaction(() => {
    // Rows may refer to others that are inserted after them.
    db.exec('PRAGMA defer_foreign_keys = ON')
    for (const { name, companyId } of db.all<EmptyTable>(FIND_EMPTY_TABLES)) fillTable(name, companyId)
    for (const table of switchableTables) db.run(`UPDATE "${table}" SET is_active = 1 WHERE is_active = 0`)
  })
}

const TEXT_COLUMNS = /(^|_)(name|name_ar|title|description|code|number)$/

function fillTable(table: string, companyId: string): void {
  const name = companyId === OTHER_COMPANY ? 'مؤسسة الدلتا' : 'شركة النيل'
  const values = columnsOf(table).map(({ name: column, required }) => {
    const reference = references.find((known) => known.child === table && known.column === column)
    if (column === 'id') return [column, filledId(companyId)]
    if (column === 'company_id') return [column, companyId]
    if (column === 'action') return [column, 'UPDATE']
    if (column === 'permission_id') return [column, 'accounting.journal.view']
    if (reference && reference.parent !== table)
      return [column, firstOf(reference.parent, companyId)?.id ?? filledId(companyId)]
    // The fiscal year must contain the dates of requests.
    if (column === 'end_date') return [column, '2026-12-31']
    if (column.endsWith('_date') || column === 'date') return [column, '2026-03-01']
    return [column, required || TEXT_COLUMNS.test(column) ? name : undefined]
  })
  insertIfMissing(db, table, Object.fromEntries(values))
}

fillTables()

/** The ids of the other company's first row in each table. Most tables have the same one. */
export const otherCompanyIds = [...new Set(companyTables.flatMap((table) => firstOf(table)?.id ?? []))]

const camelCase = (column: string) => column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())

/** The tables to which rows of companies refer. */
export const referredTables = [...new Set(references.map(({ parent }) => parent))]

/**
 * A body with all foreign keys, in both spellings. Those to the given tables name rows of the other company, all others
 * rows of the caller's company.
 */
export const referencesToOther = (otherTables: readonly string[]) =>
  Object.fromEntries(
    references.flatMap(({ column, parent }) => {
      const id = firstOf(parent, otherTables.includes(parent) ? OTHER_COMPANY : COMPANY)?.id
      return [column, camelCase(column)].map((name) => [name, id])
    }),
  )

/**
 * All rows of the other company, by table. Its tombstones are left out, because the back office deletes them
 * once it finds that the company exists.
 */
export const readOtherCompanyRows = rowsReader(
  companyTables.filter((table) => !table.endsWith('_tombstones')),
  `WHERE company_id = '${OTHER_COMPANY}'`,
)

/** All rows that contain a text, by table. */
export function rowsContaining(name: string): Record<string, unknown[]> {
  const found = tables.map((table) => {
    const rows = db.all(`SELECT * FROM "${table}"`).filter((row) => JSON.stringify(row).includes(name))
    return [table, rows] as const
  })
  return Object.fromEntries(found.filter(([, rows]) => rows.length > 0))
}

const FIND_CROSS_REFERENCES = references
  .flatMap(({ child, column, parent }) => {
    const owner = companyTables.includes(child) ? undefined : ownerOf(child)
    if (!owner && !companyTables.includes(child)) return []
    const own = owner
      ? `"${child}" line JOIN "${owner.parent}" own ON own.id = line."${owner.column}"`
      : `"${child}" own`
    return `SELECT '${child}.${column}' AS name WHERE EXISTS (
      SELECT 1 FROM ${own} JOIN "${parent}" theirs ON theirs.id = ${owner ? 'line' : 'own'}."${column}"
      WHERE own.company_id = '${COMPANY}' AND theirs.company_id = '${OTHER_COMPANY}')`
  })
  .join(' UNION ALL ')

/** The columns in which a row of the caller's company refers to one of the other company. */
export const findCrossReferences = cachedUntilWrite((): string[] =>
  db.all<{ name: string }>(FIND_CROSS_REFERENCES).map(({ name }) => name),
)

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
