import { normalizeLogin } from '../../core/text.ts'
import { type Db, db } from '../db/connections.ts'
import { findAccount, inPlatformFile } from './accounts.ts'
import { verifyPassword } from './passwords.ts'
import type { Role, SessionUser } from './types.ts'

/** A user who can approve sensitive operations. */
export interface Manager {
  id: string
  name: string
  username: string | null
  email: string | null
  company_id: string | null
  is_super_admin: number
  status: string
}

const ROLES = ['COMPANY_ADMIN', 'GENERAL_MANAGER']

const MANAGERS = `SELECT id, name, username, email, company_id, is_super_admin, status FROM users
  WHERE status = 'ACTIVE' AND (is_super_admin = 1 OR id IN (
    SELECT held.user_id FROM user_roles held JOIN roles ON roles.id = held.role_id
    WHERE roles.code IN ('${ROLES.join("', '")}')))`

/** Excludes platform administrators, who cannot approve operations for a company. */
const OF_COMPANY = 'is_super_admin = 0 AND company_id = ?'

export function isEligibleManager(user: SessionUser, roles: readonly Role[]): boolean {
  return Boolean(user.is_super_admin) || roles.some(({ code }) => ROLES.includes(code))
}

/**
 * Finds managers by a condition. Platform administrators come from the platform file, which is authoritative
 * for them.
 */
function managers(condition: string, value: string): Manager[] {
  const findIn = (file: Db) => file.all<Manager>(`${MANAGERS} AND (${condition})`, value)
  const inCompanyFile = findIn(db)
  const platform = inPlatformFile(findIn) ?? inCompanyFile
  return [
    ...inCompanyFile.filter((one) => !one.is_super_admin),
    ...platform.filter((one) => one.is_super_admin),
  ]
}

export const findManager = (id: string): Manager | undefined => managers('id = ?', id)[0]

/**
 * Finds the manager to whom a password belongs. With a sign-in name, only that manager is tried; without one,
 * each manager costs a key derivation.
 */
export function managerWithPassword(
  companyId: string,
  password: string,
  signInName: unknown,
): Manager | undefined {
  return managersNamed(companyId, signInName).find(({ id }) => verifyPassword(password, passwordHashOf(id)))
}

/**
 * The hashes against which `managerWithPassword` tests a password. Managers without a password need no key.
 */
export const managerHashes = (companyId: string, signInName: unknown): string[] =>
  managersNamed(companyId, signInName).flatMap(({ id }) => passwordHashOf(id) ?? [])

function managersNamed(companyId: string, signInName: unknown): Manager[] {
  const name = normalizeLogin(signInName)
  return managers(OF_COMPANY, companyId).filter(
    ({ username, email }) => !name || [username, email].map(normalizeLogin).includes(name),
  )
}

export function passwordHashOf(userId: string): string | null | undefined {
  return findAccount((file) =>
    file.get<{ is_super_admin: number; company_id: string | null; password_hash: string | null }>(
      'SELECT is_super_admin, company_id, password_hash FROM users WHERE id = ?',
      userId,
    ),
  )?.row.password_hash
}
