/** What belongs to the company that the caller of a test is not of, and how to see that it has been left alone. */
import { db } from '../src/db/connections.ts'
import { insertIfMissing } from '../src/db/schema.ts'
import { ADMIN, COMPANY, OTHER_COMPANY } from './company.ts'

interface Reference {
  child: string
  column: string
  parent: string
  /** The rows of the parent own those of the child, as an invoice owns its lines. */
  owns: number
}

interface Column {
  name: string
  required: number
}

const tables = db
  .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
  .map(({ name }) => name)

/** Read once: every route looks at all tables. */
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

/** The tables whose rows belong to companies. */
export const companyTables = tables.filter((table) => hasColumn(table, 'company_id'))

/** The columns by which rows name those of companies. */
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

/** Lines have no company of their own: it is that of the document which owns them. */
const ownerOf = (table: string) => references.find(({ child, owns }) => child === table && owns)

function rowsOf(table: string, companyId = OTHER_COMPANY): { id?: string }[] {
  return db.all(`SELECT * FROM "${table}" WHERE company_id = ? ORDER BY rowid`, companyId)
}

/** Reads again only when anybody has written since. */
export function readWhenWritten<T>(read: () => T): () => T {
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

interface Empty {
  name: string
  companyId: string
}

/** Where one of the companies has no row. Tests ask it before each request, so it is one question. */
const EMPTY = tables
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
 * Gives both companies a row in each table where they have none, so that every route has something to find, and
 * something to leave alone. A table that refuses such a row has to be told of here.
 */
export function fillTables(): void {
  db.transaction(() => {
    // A row may then name another one that comes after it.
    db.exec('PRAGMA defer_foreign_keys = ON')
    for (const { name, companyId } of db.all<Empty>(EMPTY)) fillTable(name, companyId)
  })
}

const SAID = /(^|_)(name|name_ar|title|description|code|number)$/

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
    return [column, required || SAID.test(column) ? name : undefined]
  })
  insertIfMissing(db, table, Object.fromEntries(values))
}

fillTables()

/** One row of each table. */
export const strangeIds = companyTables.flatMap((table) => firstOf(table)?.id ?? [])

const camelCase = (column: string) => column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())

/**
 * For each table that rows can name: all columns in which a body could do so, in both spellings. One of that table
 * is the other company's, the rest are the caller's own, so that nothing else stands in its way.
 */
export const strangeReferences = [...new Set(references.map(({ parent }) => parent))].map((strange) =>
  Object.fromEntries(
    references.flatMap(({ column, parent }) => {
      const id = firstOf(parent, parent === strange ? OTHER_COMPANY : COMPANY)?.id
      return [column, camelCase(column)].map((name) => [name, id])
    }),
  ),
)

/** All rows, by table. That a company has been deleted is forgotten as soon as the back office finds it there. */
export const strangeRows = readWhenWritten((): Record<string, string> => {
  const lasting = companyTables.filter((table) => !table.endsWith('_tombstones'))
  return Object.fromEntries(lasting.map((table) => [table, JSON.stringify(rowsOf(table))]))
})

/** The tables with a row that names something, and those rows. */
export function rowsNaming(name: string): Record<string, unknown[]> {
  const found = tables.map((table) => {
    const rows = db.all(`SELECT * FROM "${table}"`).filter((row) => JSON.stringify(row).includes(name))
    return [table, rows] as const
  })
  return Object.fromEntries(found.filter(([, rows]) => rows.length > 0))
}

/** Where a row of the caller's company has come to name one of the other. */
export const crossings = readWhenWritten((): string[] =>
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

/** The path of a row as a request has it: with the first of several words, and with an id for each variable. */
export const pathWith = (path: string, id: string): string =>
  path.replace(/\(([^|)]+)[^)]*\)/g, '$1').replace(/:\w+/g, id)

/** The same with something that `journal-entries/:id` can mean in the caller's company, so that bodies are read. */
export function ownPath(path: string): string {
  const table = path.split('/')[0]?.replaceAll('-', '_') ?? ''
  if (table === 'companies') return pathWith(path, COMPANY)
  const row = companyTables.includes(table)
    ? db.get<{ id: string }>(`SELECT id FROM "${table}" WHERE company_id = ? AND id <> ?`, COMPANY, ADMIN)
    : undefined
  return pathWith(path, row?.id ?? 'none')
}
