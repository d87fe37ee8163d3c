import { companiesWithBooks } from '../access/companyCopies.ts'
import { Refusal } from '../http/refusal.ts'
import { initDatabase } from './bootstrap.ts'
import { companiesIn, deleteCompanies, PLATFORM_RECORDS } from './companyDeletion.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from './connections.ts'
import { and, inList, not } from './sql.ts'

export interface KeptRecords {
  companies: readonly string[]
  users: readonly string[]
}

/**
 * Deletes all companies and users except the given ones, to remove what was only entered to try out the
 * program. Platform administrators are always kept.
 */
export function cleanDatabase({ companies, users }: KeptRecords): void {
  console.log('--- Cleaning QORVELIUM Database (Preserving Real Companies & SuperAdmin) ---')
  assertExist({ companies, users })
  const kept = new Set(companies)
  const withBooks = companiesWithBooks()
  const isRemoved = (id: string) => !kept.has(id)
  deleteCompanies(db, companiesIn(db).filter(isRemoved), usersExcept(db, users))
  // The copies in the platform database must go too, because they would keep the names taken. Companies there
  // that have their books elsewhere stay.
  if (hasOwnPlatformFile()) {
    deleteCompanies(centralDb, withBooks.filter(isRemoved), usersExcept(centralDb, users, withBooks))
    deletePlatformRecords(companies)
  }
  reopenCompanies(companies)
  console.log('--- All demo and test companies, users, and transactions safely removed ---')
  console.log('--- Real companies, accounts, users, and platform SuperAdmins preserved ---')
}

/** The kept companies may be given their file, so it must not name other customers of the platform. */
function deletePlatformRecords(keptCompanies: readonly string[]): void {
  const { sql, params } = not(inList('company_id', keptCompanies))
  for (const table of PLATFORM_RECORDS) db.run(`DELETE FROM ${table} WHERE ${sql}`, ...params)
}

/**
 * Ends suspensions of the kept companies, so that a company can open its own data on its own computer. Only a platform
 * administrator can end a suspension otherwise, so nothing changes if a file has one.
 */
function reopenCompanies(ids: readonly string[]): void {
  const files = [db, centralDb]
  if (files.some((file) => file.get('SELECT 1 FROM users WHERE is_super_admin = 1'))) return
  const { sql, params } = inList('id', ids)
  // The next restore of a backup takes the status from the platform file.
  for (const file of files)
    file.run(`UPDATE companies SET status = 'ACTIVE' WHERE status <> 'DELETED' AND ${sql}`, ...params)
}

/** The id and name of each company, followed by the ids, user names and names of its users, as lines of text. */
export function listIds(): string {
  initDatabase()
  const lines = db.all<{ line: string }>(
    `SELECT id AS company, 0 AS is_user, id || '  ' || COALESCE(name, '') AS line FROM companies
     UNION ALL
     SELECT company_id, 1, CONCAT_WS('  ', '  ' || id, username, NULLIF(name, username)) FROM users
     WHERE company_id IS NOT NULL
     ORDER BY company, is_user, line`,
  )
  return lines.map(({ line }) => line).join('\n')
}

/** The ids of all users of the given companies. */
export function usersOf(companies: readonly string[]): string[] {
  initDatabase()
  const { sql, params } = inList('company_id', companies)
  return db.all<{ id: string }>(`SELECT id FROM users WHERE ${sql}`, ...params).map(({ id }) => id)
}

/** The names of kept companies that would be left without an active administrator. */
export function companiesWithoutAdmin({ companies, users }: KeptRecords): string[] {
  const company = inList('c.id', companies)
  const user = inList('u.id', users)
  return db
    .all<{ name: string }>(
      `SELECT COALESCE(c.name, c.id) AS name FROM companies c WHERE ${company.sql} AND NOT EXISTS (
         SELECT 1 FROM users u JOIN user_roles held ON held.user_id = u.id JOIN roles ON roles.id = held.role_id
         WHERE u.company_id = c.id AND u.status = 'ACTIVE' AND roles.code = 'COMPANY_ADMIN' AND ${user.sql})`,
      ...company.params,
      ...user.params,
    )
    .map(({ name }) => name)
}

/** Guards against a mistyped id, which would delete the very record that was to be kept. */
export function assertExist({ companies, users }: KeptRecords): void {
  initDatabase()
  assertIdsExist('companies', companies)
  assertIdsExist('users', users)
}

function assertIdsExist(table: 'companies' | 'users', ids: readonly string[]): void {
  const unknown = ids.filter((id) => !db.get(`SELECT 1 FROM ${table} WHERE id = ?`, id))
  if (unknown.length > 0)
    throw new Refusal(`Nothing was removed: there are no ${table} ${unknown.join(', ')}.`)
}

function usersExcept(file: Db, kept: readonly string[], companies?: readonly string[]): string[] {
  const { sql, params } = and(not(inList('id', kept)), companies && inList('company_id', companies))
  const users = file.all<{ id: string }>(
    `SELECT id FROM users WHERE id <> 'user_superadmin' AND ${sql}
       AND (company_id IS NOT NULL OR COALESCE(is_super_admin, 0) = 0)`,
    ...params,
  )
  return users.map(({ id }) => id)
}
