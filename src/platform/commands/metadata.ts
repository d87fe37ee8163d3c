/** The data of a company and its users that workstations synchronize. */
import { createHash } from 'node:crypto'
import { nowUtc, parseToUtcDate } from '../../../core/dates.ts'
import { CLOSED_COMPANY, fileOfUser } from '../../access/sessions.ts'
import type { SessionUser } from '../../access/types.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'

interface CompanyRecord {
  id: string
  name: string
  legal_name: string | null
  slug: string | null
  email: string | null
  phone: string | null
  company_type: string | null
  country: string | null
  currency: string | null
  timezone: string | null
  address: string | null
  tax_number: string | null
  status: string
  updated_at: string | null
}

interface CompanyUser {
  id: string
  name: string
  username: string | null
  email: string | null
  phone: string | null
  status: string
  updated_at: string | null
  role_id: string | null
  role_name: string | null
  role_code: string | null
}

/** A user in one of his roles. A user with two roles has two rows. */
export interface UserRow extends CompanyUser {
  is_super_admin: number
  last_login_at: string | null
  created_at: string
  /** The number of permissions that this role grants. */
  permissions_count: number
}

/** The company data that a workstation keeps. */
export interface SyncPayload {
  notModified: false
  versionHash: string
  serverTime: string
  company: CompanyRecord
  currentUser: CompanyUser & { permissions: string[] }
  users: UserRow[]
  totalUsersCount: number
  activeUsersCount: number
}

export interface SyncRequest {
  callerUser?: SessionUser | null
  requestedCompanyId?: string | null
  /** The version that the workstation already has. */
  ifNoneMatch?: string | null
}

export type SyncAnswer = SyncPayload | { notModified: true; versionHash: string }

/** Returns the company with its users, or only the version if the workstation already has that one. */
export function getSyncPayload({ callerUser, requestedCompanyId, ifNoneMatch }: SyncRequest): SyncAnswer {
  if (!callerUser) throw refusal('Authentication required.', 'UNAUTHORIZED', 401)
  const company = requireOpenCompany(requestedCompany(callerUser, requestedCompanyId))
  const caller = requireActiveCaller(callerUser.id)
  const users = usersOf(company.id)

  const versionHash = versionOf(company, users)
  if (ifNoneMatch === versionHash || ifNoneMatch === `"${versionHash}"`)
    return { notModified: true, versionHash }
  return {
    notModified: false,
    versionHash,
    serverTime: nowUtc(),
    company,
    currentUser: { ...caller, permissions: callerUser.permissions },
    users,
    totalUsersCount: countUsers(users),
    activeUsersCount: countUsers(users.filter(({ status }) => status === 'ACTIVE')),
  }
}

const refusal = (message: string, code: string, status: number, details?: Record<string, unknown>) =>
  new Refusal(message, { code, status, details })

const countUsers = (users: readonly UserRow[]): number => new Set(users.map(({ id }) => id)).size

function requestedCompany(caller: SessionUser, requested: string | null | undefined): string {
  const companyId = requested || caller.company_id
  if (!caller.is_super_admin && (!companyId || companyId !== caller.company_id))
    throw refusal(
      'Access Denied: You do not have permission to sync another company data.',
      'TENANT_ISOLATION_VIOLATION',
      403,
    )
  if (!companyId) throw refusal('Company ID is required for synchronization.', 'COMPANY_ID_REQUIRED', 400)
  return companyId
}

function requireOpenCompany(id: string): CompanyRecord {
  const company = db.get<CompanyRecord>(
    `SELECT id, name, legal_name, slug, email, phone, company_type, country, currency, timezone, address, tax_number,
       status, updated_at
     FROM companies WHERE id = ?`,
    id,
  )
  if (!company) throw refusal('Company record not found.', 'COMPANY_NOT_FOUND', 404)
  const { status } = company
  if (CLOSED_COMPANY.includes(status))
    throw refusal(
      `تم إيقاف حساب المؤسسة من قبل الإدارة المركزية (الحالة: ${status}).`,
      'COMPANY_SUSPENDED',
      403,
      { companyStatus: status },
    )
  return company
}

const ROLE = 'role.id AS role_id, role.name AS role_name, role.code AS role_code'
const ROLES = `LEFT JOIN user_roles held ON held.user_id = users.id LEFT JOIN roles role ON role.id = held.role_id`

function requireActiveCaller(id: string): CompanyUser {
  const caller = fileOfUser(id).get<CompanyUser>(
    `SELECT users.id, users.name, users.username, users.email, users.phone, users.status, ${ROLE}, users.updated_at
     FROM users ${ROLES} WHERE users.id = ? LIMIT 1`,
    id,
  )
  if (!caller) throw refusal('User not found.', 'USER_NOT_FOUND', 401)
  const { status } = caller
  if (['SUSPENDED', 'DISABLED'].includes(status))
    throw refusal(`تم إيقاف حساب المستخدم (الحالة: ${status}).`, 'USER_SUSPENDED', 403, {
      userStatus: status,
    })
  return caller
}

function usersOf(companyId: string): UserRow[] {
  return db.all(
    `SELECT users.id, users.name, users.username, users.email, users.phone, users.status, users.is_super_admin,
       users.last_login_at, users.created_at, users.updated_at, ${ROLE},
       (SELECT COUNT(*) FROM role_permissions WHERE role_id = role.id) AS permissions_count
     FROM users ${ROLES} WHERE users.company_id = ? ORDER BY users.created_at, users.rowid, held.rowid`,
    companyId,
  )
}

/** Changes with the company and its users, but not with the permissions of their roles. */
function versionOf({ id, name, status, updated_at }: CompanyRecord, users: readonly UserRow[]): string {
  const changes = users.map((user) => parseToUtcDate(user.updated_at)?.getTime() ?? 0)
  const latest = changes.reduce((last, change) => Math.max(last, change), 0)
  const facts = [id, name, status, updated_at ?? '', users.length, latest]
  return createHash('sha256').update(facts.join('|')).digest('hex').slice(0, 16)
}
