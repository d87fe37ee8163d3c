/**
 * The users of all companies, as the console lists and shows them. If a company has a file of its own, the
 * latest sign-in and the role are read from there.
 */
import { companiesInScope } from '../../../core/administrators.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, inList, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { inScope, LIVE_COMPANY, pageClause, pagination, readPage } from '../frame.ts'
import { EFFECTIVE_STATUS, queryUsers, USERS_WITH_STATUS } from './userStatus.ts'

interface Account {
  id: string
  name: string
  username: string | null
  email: string | null
  phone: string | null
  status: string
  is_super_admin: number
  /** Null for accounts of the platform itself. */
  company_id: string | null
  last_login_at: string | null
  created_at: string
  company_name: string | null
  company_status: string | null
  role_id: string | null
  role_name: string | null
  role_code: string | null
  /** The number of permissions that the role grants. */
  permissions_count: number
}

export interface PlatformUserRow extends Account {
  is_primary_super_admin: number
  company_access_scope: string | null
  company_slug: string | null
}

export interface PlatformUserDetails extends Account {
  updated_at: string
  password_changed_at: string | null
  must_change_password: number
  has_password: number
}

/** Columns that are up to date only in the company's own file, if it has one. */
const COMPANY_COLUMNS = `u.last_login_at, r.id AS role_id, r.name AS role_name, r.code AS role_code,
  (SELECT COUNT(*) FROM role_permissions WHERE role_id = r.id) AS permissions_count`

/** A user with several roles is shown with the first one. */
const WITH_ROLE =
  'LEFT JOIN roles r ON r.id = (SELECT role_id FROM user_roles WHERE user_id = u.id ORDER BY rowid LIMIT 1)'

const ACCOUNT_COLUMNS = `u.id, u.name, u.username, u.email, u.phone, ${EFFECTIVE_STATUS} AS status, u.is_super_admin, u.company_id,
  u.created_at, c.name AS company_name, c.status AS company_status, ${COMPANY_COLUMNS}`

const ACCOUNTS = `${USERS_WITH_STATUS} LEFT JOIN companies c ON c.id = u.company_id`

/** The users of all companies that the administrator may access, newest first. */
export function listAllUsers({ user, query }: Ctx) {
  const page = readPage(query, 500)
  const { sql, params } = and(
    condition(`u.company_id IS NULL OR ${LIVE_COMPANY}`),
    equal(EFFECTIVE_STATUS, query.status) ?? condition(`${EFFECTIVE_STATUS} IS NOT 'DELETED'`),
    inScope('u.company_id', companiesInScope(user)),
    query.includeSuperAdmin === 'false' ? condition('u.is_super_admin IS NOT 1') : undefined,
    containing(['u.name', 'u.email', 'u.username', 'c.name'], textOf(query.search)),
    ['unassigned', 'none'].includes(query.companyId ?? '')
      ? condition("COALESCE(u.company_id, '') = ''")
      : equal('u.company_id', query.companyId),
  )
  const [counted] = queryUsers<{ total: number }>(
    `SELECT COUNT(*) AS total FROM ${ACCOUNTS} WHERE ${sql}`,
    ...params,
  )
  const range = pageClause(page)
  const newestFirst = 'ORDER BY datetime(u.created_at) DESC, u.rowid DESC'
  // Roles and permissions are looked up only for the rows of this page: there may be tens of thousands of
  // users.
  const users = queryUsers<PlatformUserRow>(
    `SELECT ${ACCOUNT_COLUMNS}, u.is_primary_super_admin, u.company_access_scope, c.slug AS company_slug
     FROM ${ACCOUNTS} ${WITH_ROLE}
     WHERE u.id IN (SELECT u.id FROM ${ACCOUNTS} WHERE ${sql} ${newestFirst} ${range.sql}) ${newestFirst}`,
    ...params,
    ...range.params,
  )
  return { users: withCompanyData(users), pagination: pagination(counted?.total ?? 0, page) }
}

type CompanyData = Pick<
  Account,
  'id' | 'last_login_at' | 'role_id' | 'role_name' | 'role_code' | 'permissions_count'
>

function withCompanyData<User extends Account>(users: readonly User[]): User[] {
  const among = inList(
    'u.id',
    users.map(({ id }) => id),
  )
  const own = db.all<CompanyData>(
    `SELECT u.id, ${COMPANY_COLUMNS} FROM users u ${WITH_ROLE} WHERE u.is_super_admin IS NOT 1 AND ${among.sql}`,
    ...among.params,
  )
  const companyDataById = new Map(own.map((work) => [work.id, work]))
  return users.map((user) => ({ ...user, ...companyDataById.get(user.id) }))
}

const condition = (sql: string): SqlClause => ({ sql, params: [] })

export function getUserDetails(id: string): PlatformUserDetails {
  const [user] = queryUsers<PlatformUserDetails>(
    `SELECT ${ACCOUNT_COLUMNS}, u.updated_at, u.password_changed_at,
       COALESCE(u.must_change_password, 0) AS must_change_password,
       COALESCE(u.password_hash, '') <> '' AS has_password
     FROM ${ACCOUNTS} ${WITH_ROLE} WHERE u.id = ?`,
    id,
  )
  if (!user) throw new Refusal('المستخدم غير موجود.')
  return withCompanyData([user])[0] ?? user
}

/** What a user signs in with, without the password hash. */
export function getUserCredentials(user: PlatformUserDetails) {
  const { id, name, username, email, phone, company_id, company_name, role_id, status, created_at } = user
  return {
    id,
    name,
    username,
    email,
    phone,
    company_id,
    company_name,
    role_id,
    role_name: user.role_name || user.role_code || 'مستخدم تطبيق',
    status,
    has_password: Boolean(user.has_password),
    password_changed_at: user.password_changed_at || null,
    must_change_password: Boolean(user.must_change_password),
    last_login_at: user.last_login_at || null,
    created_at,
  }
}

export type UserLoginDetails = ReturnType<typeof getUserCredentials>
