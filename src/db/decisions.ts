/**
 * Decisions of the platform's administrators on who may work here: closed companies, suspended users,
 * deletions, and the administrators' own accounts. A restored backup lacks the latest of them and would give
 * access again, so they are read before a restore and applied to the restored database.
 */
import { Refusal } from '../http/refusal.ts'
import { deleteCompanies } from './companyDeletion.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from './connections.ts'
import { insertRow, upsertRow } from './rows.ts'
import { hasTable, insertIfMissing } from './schema.ts'
import { inList, type Row } from './sql.ts'

type RowWithStatus = Row & { id: string; status: string | null }

/** Each table comes after those that it refers to. */
const DELETIONS = ['company_deletion_tombstones', 'device_wipe_tombstones', 'pending_local_wipes']
const GRANTS = ['admin_permissions', 'admin_company_assignments']

export interface Decisions {
  /** Whether the platform had no company yet. */
  isNew: boolean
  companies: RowWithStatus[]
  /** Company users whom the platform has suspended. */
  suspendedUsers: RowWithStatus[]
  administrators: RowWithStatus[]
  deletions: Record<string, Row[]>
  grants: Record<string, Row[]>
  /** Successful sign-ins of administrators, by which their usual addresses are exempt from lockouts. */
  signIns: Row[]
}

/** Must be called before the database is replaced. */
export function readDecisions(): Decisions | undefined {
  try {
    const rowsOf = (tables: readonly string[]) =>
      Object.fromEntries(tables.map((table) => [table, rowsIn(table)]))
    const companies = centralDb.all<RowWithStatus>("SELECT * FROM companies WHERE id <> 'system'")
    return {
      isNew: companies.length === 0,
      administrators: centralDb.all('SELECT * FROM users WHERE is_super_admin = 1'),
      companies,
      suspendedUsers: centralDb.all(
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

const rowsIn = (table: string): Row[] =>
  hasTable(centralDb, table) ? centralDb.all<Row>(`SELECT * FROM ${table}`) : []

/**
 * Applies the decisions to the restored company database: the open one, or a file that is to replace it. Most steps may
 * fail alone with a warning. Only the steps for the administrators throw, so that a backup which would make other users
 * platform administrators is refused.
 */
export function applyDecisions(decisions: Decisions, file: Db = db): void {
  const isShared = !hasOwnPlatformFile()
  file.transaction(() => {
    removeOtherAdministrators(decisions, file)
    restoreAdministrators(decisions, file)
  })
  // Without administrators, this installation is not governed by a platform.
  if (isShared && decisions.administrators.length === 0) return
  const stepsForSharedFile = [restoreDeletionRecords, purgeRestoredCompanies, restoreGrants]
  for (const apply of [applyStatuses, copyNewerPasswords, ...(isShared ? stepsForSharedFile : [])]) {
    try {
      file.transaction(() => apply(decisions, file))
    } catch (error) {
      console.warn('[Database] Decisions of the platform not kept:', (error as Error).message)
    }
  }
}

/**
 * Gives companies the status that the platform has for them. Suspended users stay suspended, and those whom
 * the platform has readmitted are active again. Suspensions by the company itself are kept.
 */
function applyStatuses({ companies, suspendedUsers }: Decisions, file: Db): void {
  const platform = hasOwnPlatformFile() ? centralDb : file
  // Users who are unknown to the platform stay suspended, because the platform may have lost its file.
  for (const { id } of file.all<{ id: string }>('SELECT id FROM users WHERE is_shut_out = 1'))
    if (platform.get('SELECT 1 FROM users WHERE id = ?', id))
      file.run("UPDATE users SET status = 'ACTIVE', is_shut_out = 0 WHERE id = ?", id)
  for (const { id, status, is_shut_out } of suspendedUsers)
    file.run(
      'UPDATE users SET status = ?, is_shut_out = ? WHERE id = ? AND status IS NOT ?',
      status,
      hasOwnPlatformFile() || is_shut_out ? 1 : 0,
      id,
      status,
    )
  for (const { id, status } of companies)
    file.run('UPDATE companies SET status = ? WHERE id = ? AND status IS NOT ?', status, id, status)
  // Without its row, a closed company that the backup does not contain could sign up again.
  if (!hasOwnPlatformFile())
    for (const company of companies)
      if (company.status !== 'ACTIVE') insertIfMissing(file, 'companies', company)
}

/**
 * Copies passwords that support has set while the company's file was closed, or after the backup was made.
 */
function copyNewerPasswords(_: Decisions, file: Db): void {
  if (!hasOwnPlatformFile()) return
  const accounts = centralDb.all<Row>(
    `SELECT id, password_hash AS hash, password_changed_at AS time, must_change_password AS isTemporary FROM users
     WHERE password_changed_at > '' AND password_hash > '' AND is_super_admin IS NOT 1`,
  )
  for (const { id, hash, time, isTemporary } of accounts)
    file.run(
      `UPDATE users SET password_hash = ?, password_changed_at = ?, must_change_password = ?, failed_login_attempts = 0,
         locked_until = NULL
       WHERE id = ? AND COALESCE(password_changed_at, '') < ?`,
      hash,
      time,
      isTemporary,
      id,
      time,
    )
}

/**
 * Removes administrator rights from all users who were no administrators before the restore. Those without a
 * company are deleted. If the platform is new, it takes over the administrators of the backup.
 */
function removeOtherAdministrators({ isNew, administrators }: Decisions, file: Db): void {
  if (isNew && (!hasOwnPlatformFile() || administrators.length === 0)) return
  const known = inList(
    'id',
    administrators.map(({ id }) => id),
  )
  file.run(
    `UPDATE users SET is_super_admin = 0, is_primary_super_admin = 0
     WHERE (is_super_admin IS NOT 0 OR is_primary_super_admin IS NOT 0) AND company_id IS NOT NULL AND NOT ${known.sql}`,
    ...known.params,
  )
  // Regardless of their flags, because the next start could choose one of them as the primary administrator.
  const others = file.all<{ id: string }>(
    `SELECT id FROM users WHERE company_id IS NULL AND NOT ${known.sql}`,
    ...known.params,
  )
  if (others.length > 0)
    deleteCompanies(
      file,
      [],
      others.map(({ id }) => id),
    )
  assertNoOtherAdministrators(administrators, file)
}

/**
 * A manipulated backup may have triggers that restore the flags, or store them as the text
 * "0", which counts as true.
 */
function assertNoOtherAdministrators(administrators: readonly RowWithStatus[], file: Db): void {
  const known = new Set(administrators.map(({ id }) => id))
  const marks = 'is_super_admin AS mark, is_primary_super_admin AS primaryMark'
  for (const { id, mark, primaryMark } of file.all<Row & { id: string }>(`SELECT id, ${marks} FROM users`))
    if (!known.has(id) && (mark !== 0 || primaryMark !== 0))
      throw new Refusal('تجعل هذه النسخة من غير مديري المنصة مديرين لها')
}

/**
 * Restores the records of deletions, and marks companies as deleted that the current
 * database no longer contains.
 */
function restoreDeletionRecords(decisions: Decisions, file: Db): void {
  const { companies, deletions } = decisions
  const gone = purgedCompanyIds(decisions)
  const { sql, params } = inList('company_id', [...companies.map(({ id }) => id), ...gone])
  for (const [table, rows] of Object.entries(deletions)) {
    file.run(`DELETE FROM ${table} WHERE ${sql}`, ...params)
    for (const row of rows) insertRow(table, row, file)
  }
  const closed = inList('id', gone)
  file.run(`UPDATE companies SET status = 'DELETED' WHERE ${closed.sql}`, ...closed.params)
}

/** Companies of which the current database only has the deletion record. */
function purgedCompanyIds({ companies, deletions }: Decisions): string[] {
  const present = new Set(companies.map(({ id }) => id))
  const deleted = (deletions.company_deletion_tombstones ?? []).map(({ company_id }) => String(company_id))
  return deleted.filter((id) => !present.has(id))
}

/** Deletes purged companies again, with all data that the backup has brought back. */
function purgeRestoredCompanies(decisions: Decisions, file: Db): void {
  const { sql, params } = inList('id', purgedCompanyIds(decisions))
  const back = file.all<{ id: string }>(`SELECT id FROM companies WHERE ${sql}`, ...params)
  if (back.length > 0)
    deleteCompanies(
      file,
      back.map(({ id }) => id),
    )
}

/**
 * Restores the current names and passwords of administrators. If the platform has its own file, the company's
 * file gets only those that the backup contains. Without this step they would be ordinary users there, whose
 * passwords the company's administrator can set.
 */
function restoreAdministrators({ administrators }: Decisions, file: Db): void {
  for (const administrator of administrators) {
    if (hasOwnPlatformFile() && !file.get('SELECT 1 FROM users WHERE id = ?', administrator.id)) continue
    // The company may be missing in the backup. An administrator's account outlasts it.
    const company = file.get<{ id: string }>(
      'SELECT id FROM companies WHERE id = ?',
      administrator.company_id,
    )
    upsertRow('users', { ...administrator, company_id: company?.id ?? null }, file)
  }
}

/** Restores the administrators' rights and sign-ins. */
function restoreGrants({ administrators, grants, signIns }: Decisions, file: Db): void {
  const { sql, params } = inList(
    'admin_id',
    administrators.map(({ id }) => id),
  )
  for (const signIn of signIns) insertIfMissing(file, 'admin_login_attempts', signIn)
  for (const [table, rows] of Object.entries(grants)) {
    file.run(`DELETE FROM ${table} WHERE ${sql}`, ...params)
    for (const row of rows)
      if (!row.company_id || file.get('SELECT 1 FROM companies WHERE id = ?', row.company_id))
        insertRow(table, row, file)
  }
}
