import { nowUtc } from '../../core/dates.ts'
import { freeSlug } from '../company/slugs.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from '../db/connections.ts'
import { insertIfMissing } from '../db/schema.ts'
import { inList, insertion, type Row } from '../db/sql.ts'
import { inPlatformFile } from './accounts.ts'
import { isDeleted } from './deletedCompanies.ts'
import type { Company } from './types.ts'

/** Defaults for columns that are empty in the company's own row. */
const DEFAULTS = {
  slug: 'company',
  company_type: 'Corporation',
  country: 'Egypt',
  currency: 'EGP',
  timezone: 'Africa/Cairo',
  phone: '',
  email: '',
  address: '',
  tax_number: '',
  logo: '',
  storage_used_mb: 0,
  status: 'ACTIVE',
}

type StoredCompany = Company & { storage_used_mb: number; created_at: string; updated_at: string }

/**
 * Makes sure that both files contain a company when one of its users signs in, because platform
 * administrators work with one file and the company with the other.
 */
export function ensureInBothFiles(company: Company, userId: string): void {
  if (!hasOwnPlatformFile()) return
  if (!db.get("SELECT 1 FROM companies WHERE id = ? AND status <> 'DELETED'", company.id))
    mirrorCompany(company as StoredCompany)
  const isKnown = 'SELECT 1 FROM users WHERE id = ? AND company_id = ?'
  if (!inPlatformFile((file) => file.get(isKnown, userId, company.id))) healTenantToCentral(company.id)
}

/**
 * Adds a company that only the platform file contains to the company file, so that it can start its books.
 */
export function startBooks(companyId: string): void {
  if (!hasOwnPlatformFile()) return
  const company = centralDb.get<StoredCompany>('SELECT * FROM companies WHERE id = ?', companyId)
  if (company) mirrorCompany(company)
}

/** Copies a company from the platform file into the company file. An error is only logged. */
function mirrorCompany(company: StoredCompany): void {
  try {
    const copy = copyOf(company)
    upsert(db, 'companies', copy, Object.keys(copy))
  } catch (error) {
    console.warn('[Database] Company not copied to the company file:', (error as Error).message)
  }
}

/**
 * Copies a company and its users into the platform file, or updates their copies, and records there where the
 * books are. Statuses there belong to the platform: a new copy is active, and an existing one keeps its status.
 */
export function healTenantToCentral(companyId: string): void {
  const company = db.get<StoredCompany>('SELECT * FROM companies WHERE id = ?', companyId)
  if (!company || isDeleted(companyId)) return
  inPlatformFile((file) =>
    file.transaction(() => {
      const isNew = !file.get('SELECT 1 FROM companies WHERE id = ?', companyId)
      const slug = freeSlug(file, company.slug || company.id, company.id)
      const changing = ['name', 'legal_name', 'slug', 'email', 'updated_at']
      upsert(file, 'companies', { ...copyOf(company), slug }, changing)
      copyUsers(file, companyId)
      file.run('REPLACE INTO latest_books (company_id, path) VALUES (?, ?)', companyId, db.getActivePath())
      if (isNew) console.log(`[Database] Company "${company.name}" copied to the platform file.`)
    }),
  )
}

/**
 * Adds users to the company file whom the vendor's support has created while that file was closed. Otherwise
 * they could sign in, but the company could not see or block them.
 */
export function addUsersCreatedBySupport(companyId: string): void {
  for (const user of usersInPlatformFile(companyId))
    if (insertIfMissing(db, 'users', user)) copyRoles(centralDb, db, user.id)
}

/** The platform file has no passwords of users whom their company has blocked. */
function usersInPlatformFile(companyId: string): (Row & { id: string })[] {
  const sql = 'SELECT * FROM users WHERE company_id = ? AND COALESCE(is_super_admin, 0) = 0'
  const users = inPlatformFile((file) => file.all<Row & { id: string }>(sql, companyId)) ?? []
  return users.map((user) => (user.password_hash ? user : { ...user, status: 'DISABLED' }))
}

/**
 * Copies a session into the platform file, because the platform ends the sessions of users whom it blocks.
 */
export function copySession(token: string): void {
  const session = db.get<Row>(
    `SELECT id, user_id, company_id, token, ip_address, user_agent, expires_at FROM sessions WHERE token = ?`,
    token,
  )
  inPlatformFile((file) => session && insertIfMissing(file, 'sessions', session))
}

/**
 * Platform administrators are left out, because the platform file itself is authoritative for them. Users whom the
 * company has blocked get no password there. Otherwise `addUsersCreatedBySupport` would readmit them once older books are
 * opened.
 */
function copyUsers(file: Db, companyId: string): void {
  const users = db.all<Row & { id: string }>(
    `SELECT id, company_id, name, email, username, CASE status WHEN 'ACTIVE' THEN password_hash END AS password_hash,
       phone, 'ACTIVE' AS status, created_at, updated_at
     FROM users WHERE company_id = ? AND COALESCE(is_super_admin, 0) = 0`,
    companyId,
  )
  const changing = ['company_id', 'name', 'email', 'username', 'password_hash', 'updated_at']
  // Without platform administrators, the company itself has blocked these users, when this file contained its books.
  if (!file.get('SELECT 1 FROM users WHERE is_super_admin = 1')) changing.push('status')
  for (const user of users) {
    if (file.get('SELECT 1 FROM users WHERE id = ? AND is_super_admin = 1', user.id)) continue
    upsert(file, 'users', user, changing)
    copyRoles(db, file, user.id)
  }
}

/** Replaces a user's system roles. Those that a company has created itself do not exist in the platform file. */
function copyRoles(from: Db, to: Db, userId: string): void {
  to.run(
    'DELETE FROM user_roles WHERE user_id = ? AND role_id IN (SELECT id FROM roles WHERE company_id IS NULL)',
    userId,
  )
  const links = from.all<Row & { role_id: string }>(
    'SELECT id, user_id, role_id, assigned_at FROM user_roles WHERE user_id = ?',
    userId,
  )
  for (const link of links)
    if (to.get('SELECT 1 FROM roles WHERE id = ?', link.role_id)) insertIfMissing(to, 'user_roles', link)
}

function copyOf(company: StoredCompany): Row {
  const { id, name, legal_name, created_at, updated_at } = company
  const details = Object.entries(DEFAULTS).map(([column, usual]) => [
    column,
    company[column as keyof typeof DEFAULTS] || usual,
  ])
  return {
    id,
    name,
    legal_name: legal_name || name,
    ...Object.fromEntries(details),
    created_at: created_at || nowUtc(),
    updated_at: updated_at || nowUtc(),
  }
}

/** Copies all companies whose books the server has just opened, so that their place is recorded. */
export function copyOpenCompanies(): void {
  if (hasOwnPlatformFile()) for (const id of companiesWithBooks()) healTenantToCentral(id)
}

/** An SQL condition on `companies c`: their books are in this file. Mere copies have neither accounts nor branches. */
export const HAS_BOOKS = `(EXISTS (SELECT 1 FROM accounts WHERE company_id = c.id)
  OR EXISTS (SELECT 1 FROM branches WHERE company_id = c.id))`

/** The companies whose books are in the company file. Empty if the database is damaged. */
export function companiesWithBooks(): string[] {
  try {
    return db.all<{ id: string }>(`SELECT id FROM companies c WHERE ${HAS_BOOKS}`).map(({ id }) => id)
  } catch {
    return []
  }
}

/**
 * Whether the open file only has a copy of a company, in which its users must not work. The platform file is opened like this
 * if `config.json` or `QORVELIUM_DATA_DIR` no longer names the folder of the books.
 */
export const isOnlyCopy = (companyId: string): boolean =>
  !hasOwnPlatformFile() && !db.get(`SELECT 1 FROM companies c WHERE id = ? AND ${HAS_BOOKS}`, companyId)

/**
 * Deletes users from the platform file whom the books of their company no longer contain, as after a restore.
 * Otherwise they could continue to work, and the company could not see or block them. Companies in `before`,
 * which had their books in the file until now, are deleted too if they are gone, so that they can sign up
 * again; a company that the platform has closed stays closed.
 */
export function deleteUsersMissingInBooks(before: readonly string[]): void {
  const idsIn = (table: string) =>
    new Set(db.all<{ id: string }>(`SELECT id FROM ${table}`).map(({ id }) => id))
  const companies = idsIn('companies')
  const users = idsIn('users')
  const lost = before.filter((id) => !companies.has(id))
  const companyIds = new Set([...companies, ...lost])
  inPlatformFile((file) => {
    const unknown = file
      .all<{ id: string; company_id: string | null }>(
        'SELECT id, company_id FROM users WHERE COALESCE(is_super_admin, 0) = 0',
      )
      .filter(({ id, company_id }) => companyIds.has(company_id ?? '') && !users.has(id))
    const { sql, params } = inList('id', lost)
    const open = file.all<{ id: string }>(
      `SELECT id FROM companies WHERE status = 'ACTIVE' AND ${sql}`,
      ...params,
    )
    if (unknown.length + open.length > 0)
      deleteCompanies(
        file,
        open.map(({ id }) => id),
        unknown.map(({ id }) => id),
      )
  })
}

/** Inserts a row, or updates the `changing` columns of the row with the same id. */
function upsert(file: Db, table: string, row: Row, changing: readonly string[]): void {
  const { sql, params } = insertion(table, row)
  const changes = changing.map((column) => `${column} = excluded.${column}`).join(', ')
  file.run(`${sql} ON CONFLICT (id) DO UPDATE SET ${changes}`, ...params)
}
