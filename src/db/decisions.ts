/**
 * What the platform's administrators have decided on who may work here. An older copy of a database knows nothing of it,
 * and would let everybody in again.
 */
import { Refusal } from '../http/refusal.ts'
import { deleteCompanies } from './companyDeletion.ts'
import { centralDb, db, hasOwnPlatformFile } from './connections.ts'
import { insertRow, putRow } from './rows.ts'
import { hasTable, insertIfMissing } from './schema.ts'
import { inList, type Row } from './sql.ts'

type Standing = Row & { id: string; status: string | null }

/** The records of deletions, and what administrators have been granted: each table after those that it refers to. */
const DELETIONS = ['company_deletion_tombstones', 'device_wipe_tombstones', 'pending_local_wipes']
const GRANTS = ['admin_permissions', 'admin_company_assignments']

export interface Decisions {
  /** Whether nobody has worked here yet. */
  isNew: boolean
  companies: Standing[]
  /** People of companies whom the platform has shut out. */
  shutOut: Standing[]
  administrators: Standing[]
  deletions: Record<string, Row[]>
  grants: Record<string, Row[]>
  /** Where administrators have signed in: nobody can lock them out there. */
  signIns: Row[]
}

/** To be read while the database is still the present one. */
export function readDecisions(): Decisions | undefined {
  try {
    const rowsOf = (tables: readonly string[]) =>
      Object.fromEntries(tables.map((table) => [table, rowsIn(table)]))
    const companies = centralDb.all<Standing>("SELECT * FROM companies WHERE id <> 'system'")
    return {
      isNew: companies.length === 0 && !hasBooks(),
      administrators: centralDb.all('SELECT * FROM users WHERE is_super_admin = 1'),
      companies,
      shutOut: centralDb.all(
        "SELECT * FROM users WHERE status IN ('SUSPENDED', 'DISABLED') AND is_super_admin IS NOT 1",
      ),
      deletions: rowsOf(DELETIONS),
      grants: rowsOf(GRANTS),
      signIns: centralDb.all('SELECT * FROM admin_login_attempts WHERE success = 1'),
    }
  } catch (error) {
    console.warn('[Database] Decisions of the platform not read:', (error as Error).message)
    return undefined
  }
}

/** Whether the company's own file has a company. One that cannot be read had one. */
function hasBooks(): boolean {
  try {
    return db.get("SELECT 1 FROM companies WHERE id <> 'system'") !== undefined
  } catch {
    return true
  }
}

const rowsIn = (table: string): Row[] =>
  hasTable(centralDb, table) ? centralDb.all<Row>(`SELECT * FROM ${table}`) : []

/**
 * Has them hold in the company's file that is open by now. One that fails does not keep the others from holding, but for
 * who administers the platform: a copy that could make somebody its administrator is not taken.
 */
export function upholdDecisions(decisions: Decisions): void {
  const isShared = !hasOwnPlatformFile()
  db.transaction(() => {
    forgetOtherAdministrators(decisions)
    keepAdministrators(decisions)
  })
  // Without administrators in its file a company decides alone.
  if (isShared && decisions.administrators.length === 0) return
  const ofSharedFile = [keepDeleted, purgeDeleted, keepGrants]
  for (const uphold of [keepClosed, takePasswords, ...(isShared ? ofSharedFile : [])]) {
    try {
      db.transaction(() => uphold(decisions))
    } catch (error) {
      console.warn('[Database] Decisions of the platform not kept:', (error as Error).message)
    }
  }
}

/**
 * Companies are open or closed as the platform has it. People whom it has shut out stay out, and come back once it lets them
 * in; the others are as their company left them, which may have reasons of its own.
 */
function keepClosed({ companies, shutOut }: Decisions): void {
  // A platform that has lost its file knows nobody, and lets nobody in by that.
  for (const { id } of db.all<{ id: string }>('SELECT id FROM users WHERE is_shut_out = 1'))
    if (centralDb.get('SELECT 1 FROM users WHERE id = ?', id))
      db.run("UPDATE users SET status = 'ACTIVE', is_shut_out = 0 WHERE id = ?", id)
  for (const { id, status, is_shut_out } of shutOut)
    db.run(
      'UPDATE users SET status = ?, is_shut_out = ? WHERE id = ? AND status IS NOT ?',
      status,
      hasOwnPlatformFile() || is_shut_out ? 1 : 0,
      id,
      status,
    )
  for (const { id, status } of companies)
    db.run('UPDATE companies SET status = ? WHERE id = ? AND status IS NOT ?', status, id, status)
  // A closed company that the copy does not know could otherwise sign up anew.
  if (!hasOwnPlatformFile())
    for (const company of companies)
      if (company.status !== 'ACTIVE') insertIfMissing(db, 'companies', company)
}

/** What support has set for somebody while his company's file was closed, or since the copy was made, opens his account. */
function takePasswords(): void {
  if (!hasOwnPlatformFile()) return
  const accounts = centralDb.all<Row>(
    `SELECT id, password_hash AS hash, password_changed_at AS time, must_change_password AS isTemporary FROM users
     WHERE password_changed_at > '' AND is_super_admin IS NOT 1`,
  )
  for (const { id, hash, time, isTemporary } of accounts)
    db.run(
      `UPDATE users SET password_hash = ?, password_changed_at = ?, must_change_password = ?, failed_login_attempts = 0,
         locked_until = NULL
       WHERE id = ? AND COALESCE(password_changed_at, '') < ?`,
      ...[hash, time, isTemporary, id, time].map((value) => value ?? null),
    )
}

/**
 * Nobody becomes one of the platform's administrators by a copy: whoever was none goes on in his company without the mark.
 * One who has no company has been dismissed, or never was one. A platform that begins with this copy takes over all of them.
 */
function forgetOtherAdministrators({ isNew, administrators }: Decisions): void {
  if (isNew && (!hasOwnPlatformFile() || administrators.length === 0)) return
  const known = inList(
    'id',
    administrators.map(({ id }) => id),
  )
  db.run(
    `UPDATE users SET is_super_admin = 0, is_primary_super_admin = 0
     WHERE (is_super_admin IS NOT 0 OR is_primary_super_admin IS NOT 0) AND company_id IS NOT NULL AND NOT ${known.sql}`,
    ...known.params,
  )
  // Marked or not: the next start could take one of them for the primary administrator.
  const others = db.all<{ id: string }>(
    `SELECT id FROM users WHERE company_id IS NULL AND NOT ${known.sql}`,
    ...known.params,
  )
  if (others.length > 0)
    deleteCompanies(
      db,
      [],
      others.map(({ id }) => id),
    )
  assertNobodyElse(administrators)
}

/** Tables that somebody has prepared may have the marks stay, or say "0", which counts as one. */
function assertNobodyElse(administrators: readonly Standing[]): void {
  const known = new Set(administrators.map(({ id }) => id))
  const marks = 'is_super_admin AS mark, is_primary_super_admin AS primaryMark'
  for (const { id, mark, primaryMark } of db.all<Row & { id: string }>(`SELECT id, ${marks} FROM users`))
    if (!known.has(id) && (mark !== 0 || primaryMark !== 0))
      throw new Refusal('تجعل هذه النسخة من غير مديري المنصة مديرين لها')
}

/** A company that was deleted for good is deleted in the copy as well. */
function keepDeleted(decisions: Decisions): void {
  const { companies, deletions } = decisions
  const gone = deletedIn(decisions)
  const { sql, params } = inList('company_id', [...companies.map(({ id }) => id), ...gone])
  for (const [table, rows] of Object.entries(deletions)) {
    db.run(`DELETE FROM ${table} WHERE ${sql}`, ...params)
    for (const row of rows) insertRow(table, row)
  }
  const closed = inList('id', gone)
  db.run(`UPDATE companies SET status = 'DELETED' WHERE ${closed.sql}`, ...closed.params)
}

/** The companies of which the present database has no more than the record of their deletion. */
function deletedIn({ companies, deletions }: Decisions): string[] {
  const present = new Set(companies.map(({ id }) => id))
  const deleted = (deletions.company_deletion_tombstones ?? []).map(({ company_id }) => String(company_id))
  return deleted.filter((id) => !present.has(id))
}

/** What the copy has brought back of them goes once more. */
function purgeDeleted(decisions: Decisions): void {
  const { sql, params } = inList('id', deletedIn(decisions))
  const back = db.all<{ id: string }>(`SELECT id FROM companies WHERE ${sql}`, ...params)
  if (back.length > 0)
    deleteCompanies(
      db,
      back.map(({ id }) => id),
    )
}

/**
 * Administrators keep the names and passwords that they have today. Where their platform has a file of its own, the copy
 * may still know them, and must not pass them off as people of a company: whoever leads that could give them a password.
 */
function keepAdministrators({ administrators }: Decisions): void {
  for (const administrator of administrators) {
    if (hasOwnPlatformFile() && !db.get('SELECT 1 FROM users WHERE id = ?', administrator.id)) continue
    // One who has a company outlives it.
    const company = db.get<{ id: string }>('SELECT id FROM companies WHERE id = ?', administrator.company_id)
    putRow('users', { ...administrator, company_id: company?.id ?? null })
  }
}

/** So they do their rights. */
function keepGrants({ administrators, grants, signIns }: Decisions): void {
  const { sql, params } = inList(
    'admin_id',
    administrators.map(({ id }) => id),
  )
  for (const signIn of signIns) insertIfMissing(db, 'admin_login_attempts', signIn)
  for (const [table, rows] of Object.entries(grants)) {
    db.run(`DELETE FROM ${table} WHERE ${sql}`, ...params)
    for (const row of rows)
      if (!row.company_id || db.get('SELECT 1 FROM companies WHERE id = ?', row.company_id))
        insertRow(table, row)
  }
}
