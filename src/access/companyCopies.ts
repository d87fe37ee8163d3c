import { nowUtc } from '../../core/dates.ts'
import { freeSlug } from '../company/slugs.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from '../db/connections.ts'
import { insertIfMissing } from '../db/schema.ts'
import { inList, insertion, type Row } from '../db/sql.ts'
import { inPlatformFile } from './accounts.ts'
import { isDeleted } from './deletedCompanies.ts'
import type { Company } from './types.ts'

/** What a copy says where the company itself says nothing. */
const USUAL = {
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
 * Sees to it that both files know a company as soon as one of its people signs in: the platform's administrators
 * work with the one, the company with the other.
 */
export function keepInBothFiles(company: Company, userId: string): void {
  if (!hasOwnPlatformFile()) return
  if (!db.get("SELECT 1 FROM companies WHERE id = ? AND status <> 'DELETED'", company.id))
    mirrorCompany(company as StoredCompany)
  const isKnown = 'SELECT 1 FROM users WHERE id = ? AND company_id = ?'
  if (!inPlatformFile((file) => file.get(isKnown, userId, company.id))) healTenantToCentral(company.id)
}

/** Lets a company that only the platform has entered so far begin its books here. */
export function beginBooks(companyId: string): void {
  if (!hasOwnPlatformFile()) return
  const company = centralDb.get<StoredCompany>('SELECT * FROM companies WHERE id = ?', companyId)
  if (company) mirrorCompany(company)
}

/** Brings a company that only the platform file knows into the company file. */
function mirrorCompany(company: StoredCompany): void {
  try {
    const copy = copyOf(company)
    write(db, 'companies', copy, Object.keys(copy))
  } catch (error) {
    console.warn('[Database] Company not copied to the company file:', (error as Error).message)
  }
}

/**
 * Brings a company with its people into the platform file, or what has changed of them since. Whether they may work
 * is the platform's own word there, which only the platform takes back: everybody starts as active.
 */
export function healTenantToCentral(companyId: string): void {
  const company = db.get<StoredCompany>('SELECT * FROM companies WHERE id = ?', companyId)
  if (!company || isDeleted(companyId)) return
  inPlatformFile((file) =>
    file.transaction(() => {
      const isNew = !file.get('SELECT 1 FROM companies WHERE id = ?', companyId)
      const slug = freeSlug(file, company.slug || company.id, company.id)
      const changing = ['name', 'legal_name', 'slug', 'email', 'updated_at']
      write(file, 'companies', { ...copyOf(company), slug }, changing)
      copyUsers(file, companyId)
      if (isNew) console.log(`[Database] Company "${company.name}" copied to the platform file.`)
    }),
  )
}

/**
 * Brings people into the company file whom support has added while that was closed. They could sign in otherwise, and nobody in
 * the company could see or stop them.
 */
export function welcomeNewPeople(companyId: string): void {
  const known = 'SELECT * FROM users WHERE company_id = ? AND COALESCE(is_super_admin, 0) = 0'
  const people = inPlatformFile((file) => file.all<Row & { id: string }>(known, companyId)) ?? []
  for (const user of people) {
    if (!insertIfMissing(db, 'users', user)) continue
    const link = centralDb.get<Row & { role_id: string }>(
      'SELECT * FROM user_roles WHERE user_id = ?',
      user.id,
    )
    if (link && db.get('SELECT 1 FROM roles WHERE id = ?', link.role_id))
      insertIfMissing(db, 'user_roles', link)
  }
}

/** Lets the platform know of a session in the company file, for it ends the sessions of those whom it shuts out. */
export function copySession(token: string): void {
  const session = db.get<Row>(
    `SELECT id, user_id, company_id, token, ip_address, user_agent, expires_at FROM sessions WHERE token = ?`,
    token,
  )
  inPlatformFile((file) => session && insertIfMissing(file, 'sessions', session))
}

/** The platform's administrators are at home in its file, and never come from that of a company. */
function copyUsers(file: Db, companyId: string): void {
  const users = db.all<Row & { id: string }>(
    `SELECT id, company_id, name, email, username, password_hash, phone, 'ACTIVE' AS status, created_at, updated_at
     FROM users WHERE company_id = ? AND COALESCE(is_super_admin, 0) = 0`,
    companyId,
  )
  const changing = ['company_id', 'name', 'email', 'username', 'password_hash', 'updated_at']
  for (const user of users) {
    if (file.get('SELECT 1 FROM users WHERE id = ? AND is_super_admin = 1', user.id)) continue
    write(file, 'users', user, changing)
    if (!file.get('SELECT 1 FROM user_roles WHERE user_id = ?', user.id)) copyRole(file, user.id)
  }
}

/** Roles that a company has made itself are unknown to the platform. */
function copyRole(file: Db, userId: string): void {
  const links = db.all<Row & { role_id: string }>(
    'SELECT id, user_id, role_id, assigned_at FROM user_roles WHERE user_id = ?',
    userId,
  )
  const known = links.find(({ role_id }) => file.get('SELECT 1 FROM roles WHERE id = ?', role_id))
  if (known) insertIfMissing(file, 'user_roles', known)
}

function copyOf(company: StoredCompany): Row {
  const { id, name, legal_name, created_at, updated_at } = company
  const details = Object.entries(USUAL).map(([column, usual]) => [
    column,
    company[column as keyof typeof USUAL] || usual,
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

/** The companies that have their books here, and not only a record. A database that is damaged tells of none. */
export function companiesWithBooks(): string[] {
  try {
    return db.all<{ id: string }>('SELECT DISTINCT company_id AS id FROM branches').map(({ id }) => id)
  } catch {
    return []
  }
}

/**
 * Removes the copies of people whom the books of their own company do not know any more, as after a restore. They could
 * go on working there, and nobody in the company could see or stop them. Of the companies that had their books in the
 * file before, those that it has lost are forgotten, so that they can sign up again; a closed one stays closed.
 */
export function forgetUnknownPeople(before: readonly string[]): void {
  const idsIn = (table: string) =>
    new Set(db.all<{ id: string }>(`SELECT id FROM ${table}`).map(({ id }) => id))
  const [companies, users] = [idsIn('companies'), idsIn('users')]
  const lost = before.filter((id) => !companies.has(id))
  const known = new Set([...companies, ...lost])
  inPlatformFile((file) => {
    const unknown = file
      .all<{ id: string; company_id: string | null }>(
        'SELECT id, company_id FROM users WHERE COALESCE(is_super_admin, 0) = 0',
      )
      .filter(({ id, company_id }) => known.has(company_id ?? '') && !users.has(id))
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

/** Inserts a row, or gives the one with its id the new values of some columns. */
function write(file: Db, table: string, row: Row, changing: readonly string[]): void {
  const { sql, params } = insertion(table, row)
  const changes = changing.map((column) => `${column} = excluded.${column}`).join(', ')
  file.run(`${sql} ON CONFLICT (id) DO UPDATE SET ${changes}`, ...params)
}
