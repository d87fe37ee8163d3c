import type { Db } from './connections.ts'
import { hasTable } from './schema.ts'
import { inList, type SqlClause } from './sql.ts'

type DbFile = Pick<Db, 'get' | 'all' | 'run' | 'exec' | 'transaction'>

/** Records of the platform, which outlast the company. */
export const PLATFORM_RECORDS = [
  'superadmin_audit_logs',
  'company_deletion_tombstones',
  'device_wipe_tombstones',
  'pending_local_wipes',
  'local_processed_commands',
]

/** Tables with a `company_id` whose rows are not deleted with the company. Companies and users are deleted last. */
const NOT_OWNED = new Set(['companies', 'users', ...PLATFORM_RECORDS])

interface Reference {
  child: string
  column: string
  parent: string
  /** What SQLite does with the child row when the parent row is deleted. */
  onDelete: 'CASCADE' | 'SET NULL' | 'RESTRICT' | 'NO ACTION'
  /**
   * Whether the child column has no index, so that SQLite scans the whole child table for
   * each deleted parent row.
   */
  isSlow?: number
}

/** References that are not declared as foreign keys. */
const UNDECLARED: readonly Reference[] = [
  { child: 'notification_reads', column: 'notification_id', parent: 'notifications', onDelete: 'CASCADE' },
  { child: 'notification_reads', column: 'user_id', parent: 'users', onDelete: 'CASCADE' },
]

/**
 * Deletes companies with all their data, and the given users (by default those of the
 * companies), in one transaction.
 */
export function deleteCompanies(
  file: DbFile,
  companyIds: readonly string[],
  userIds: readonly string[] = usersOf(file, companyIds),
): void {
  const references = referencesIn(file)
  file.transaction(() =>
    withIndexes(file, references, () => {
      for (const { table, rows } of ownedRows(file, references, companyIds)) deleteRows(file, table, rows)
      forgetUsers(file, references, userIds)
      for (const [table, ids] of Object.entries({ users: userIds, companies: companyIds }))
        deleteRows(file, table, inList('id', ids))
    }),
  )
}

const ROWS_PER_STEP = 1000

/**
 * Deletes the rows of a large company in steps, between which the server can handle other requests. `deleteCompanies`
 * then deletes the company itself with what is left, which takes a moment. An interrupted deletion can only be completed,
 * not undone: `updateCompanyStatus` recognizes it by the branches, which go first.
 */
export function* deletionSteps(file: DbFile, companyId: string): Generator<void> {
  deleteSomeRows(file, companyId, 'branches')
  const references = referencesIn(file)
  for (const reference of references.filter(({ isSlow }) => isSlow)) yield addIndex(file, reference)
  const tables = companyTables(file)
  for (const table of tables) {
    const lines = references.filter(
      ({ child, parent, onDelete }) => parent === table && onDelete === 'CASCADE' && !tables.includes(child),
    )
    while (deleteSomeRows(file, companyId, table, lines) === ROWS_PER_STEP) yield
    yield
  }
}

/** Deletes rows with their lines. References between rows of the company are not checked, because all of them go. */
function deleteSomeRows(
  file: DbFile,
  companyId: string,
  table: string,
  lines: readonly Reference[] = [],
): number {
  const found = file.all<{ id: number }>(
    `SELECT rowid AS id FROM "${table}" WHERE company_id = ? LIMIT ${ROWS_PER_STEP}`,
    companyId,
  )
  if (found.length === 0) return 0
  const some = inList(
    'rowid',
    found.map(({ id }) => id),
  )
  file.exec('PRAGMA foreign_keys = OFF')
  try {
    file.transaction(() => {
      for (const { child, column } of lines)
        deleteRows(file, child, {
          sql: `"${column}" IN (SELECT id FROM "${table}" WHERE ${some.sql})`,
          params: some.params,
        })
      deleteRows(file, table, some)
    })
  } finally {
    file.exec('PRAGMA foreign_keys = ON')
  }
  return found.length
}

/** Deletes a company's rows from the given tables only. Tables that the file lacks are skipped. */
export function emptyTables(file: DbFile, companyId: string, tables: readonly string[]): void {
  const references = referencesIn(file)
  const toEmptied = references.filter(({ parent }) => tables.includes(parent))
  file.transaction(() =>
    withIndexes(file, toEmptied, () => {
      for (const { table, rows } of ownedRows(file, references, [companyId]))
        if (tables.includes(table)) deleteRows(file, table, rows)
    }),
  )
}

function deleteRows(file: DbFile, table: string, { sql, params }: SqlClause): void {
  file.run(`DELETE FROM "${table}" WHERE ${sql}`, ...params)
}

/**
 * Creates the missing indexes on referring columns while `work` deletes rows, so that SQLite does
 * not scan whole tables.
 */
function withIndexes(file: DbFile, references: readonly Reference[], work: () => void): void {
  const slow = references.filter(({ isSlow }) => isSlow)
  for (const reference of slow) addIndex(file, reference)
  work()
  for (const { child, column } of slow) file.run(`DROP INDEX IF EXISTS "deletion_${child}_${column}"`)
}

function addIndex(file: DbFile, { child, column }: Reference): void {
  file.run(`CREATE INDEX IF NOT EXISTS "deletion_${child}_${column}" ON "${child}" ("${column}")`)
}

/** The ids of all companies that have rows in a file, even if their row in `companies` is missing. */
export function companiesIn(file: DbFile): string[] {
  const named = companyTables(file).map((table) => `SELECT company_id FROM "${table}"`)
  const ids = file.all<{ id: string | null }>(['SELECT id FROM companies', ...named].join(' UNION '))
  return ids.flatMap(({ id }) => id ?? [])
}

/** Platform administrators are excluded: they may belong to a company, but outlast it. */
function usersOf(file: DbFile, companyIds: readonly string[]): string[] {
  const { sql, params } = inList('company_id', companyIds)
  const users = file.all<{ id: string }>(
    `SELECT id FROM users WHERE ${sql} AND COALESCE(is_super_admin, 0) = 0`,
    ...params,
  )
  return users.map(({ id }) => id)
}

function companyTables(file: DbFile): string[] {
  const tables = file.all<{ name: string }>(
    `SELECT found.name FROM sqlite_schema found JOIN pragma_table_info(found.name) column
     WHERE found.type = 'table' AND column.name = 'company_id'`,
  )
  return tables.map(({ name }) => name).filter((name) => !NOT_OWNED.has(name))
}

function referencesIn(file: DbFile): Reference[] {
  const declared = file.all<Reference>(
    `SELECT found.name AS child, reference."from" AS column, reference."table" AS parent,
       reference.on_delete AS onDelete, NOT EXISTS (
         SELECT 1 FROM pragma_index_list(found.name) list JOIN pragma_index_info(list.name) part
         WHERE part.seqno = 0 AND part.name = reference."from" AND NOT list.partial
           AND list.name NOT LIKE 'deletion_%') AS isSlow
     FROM sqlite_schema found JOIN pragma_foreign_key_list(found.name) reference
     WHERE found.type = 'table'`,
  )
  return [...declared, ...UNDECLARED.filter(({ child }) => hasTable(file, child))]
}

/** Conditions for the rows of these companies, table by table, in an order that violates no foreign key. */
function ownedRows(
  file: DbFile,
  references: readonly Reference[],
  companyIds: readonly string[],
): { table: string; rows: SqlClause }[] {
  const owners = new Set(companyTables(file))
  const ofCompanies = inList('company_id', companyIds)
  return childrenFirst([...owners], references).flatMap((table) => {
    if (owners.has(table)) return { table, rows: ofCompanies }
    // Document lines have no `company_id`. They belong to the company of their document.
    const owner = references.find(
      ({ child, parent, onDelete }) => child === table && onDelete === 'CASCADE' && owners.has(parent),
    )
    if (!owner) return []
    const sql = `"${owner.column}" IN (SELECT id FROM "${owner.parent}" WHERE ${ofCompanies.sql})`
    return { table, rows: { sql, params: ofCompanies.params } }
  })
}

/** Sorts tables so that referring tables come before the tables that they refer to. */
function childrenFirst(tables: readonly string[], references: readonly Reference[]): string[] {
  const seen = new Set<string>()
  const visit = (table: string): string[] => {
    if (seen.has(table)) return []
    seen.add(table)
    const children = references.filter(({ parent, onDelete }) => parent === table && onDelete !== 'SET NULL')
    return [...children.flatMap(({ child }) => visit(child)), table]
  }
  return tables.flatMap(visit)
}

/** Deletes what belongs to the users themselves and clears the references to them in all other rows. */
function forgetUsers(file: DbFile, references: readonly Reference[], userIds: readonly string[]): void {
  for (const { child, column, parent, onDelete } of references) {
    if (parent !== 'users') continue
    const { sql, params } = inList(`"${column}"`, userIds)
    if (onDelete === 'CASCADE') file.run(`DELETE FROM "${child}" WHERE ${sql}`, ...params)
    else file.run(`UPDATE "${child}" SET "${column}" = NULL WHERE ${sql}`, ...params)
  }
}
