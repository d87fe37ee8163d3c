import { companiesInScope } from '../../../core/administrators.ts'
import { textOf } from '../../../core/text.ts'
import { effectiveStatus } from '../../access/accounts.ts'
import type { Company } from '../../access/types.ts'
import type { AnyRow } from '../../db/connection.ts'
import { centralDb } from '../../db/connections.ts'
import { and, containing, equal } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { inScope, pageClause, pagination, readPage } from '../frame.ts'
import { fileOf } from '../people/userStatus.ts'
import { reconcileStaleTombstones } from './deletion/records.ts'

/** A company's row in the platform file. */
export interface CompanyRecord extends Company {
  storage_used_mb: number | null
  created_at: string
  updated_at: string
}

/**
 * One page of the companies that the administrator may access, newest first. Companies whose deletion has
 * failed are included, so that the deletion can be repeated or undone.
 */
export function listCompanies({ user, query }: Ctx) {
  reconcileStaleTombstones()
  const page = readPage(query)
  const where = and(
    inScope('c.id', companiesInScope(user)),
    containing(['c.name', 'c.legal_name', 'c.email', 'c.slug'], textOf(query.search)),
    equal('c.status', query.status),
  )
  const found = centralDb.get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM companies c WHERE ${where.sql}`,
    ...where.params,
  )
  const limit = pageClause(page)
  const companies = centralDb.all<CompanyRecord & { user_count: number }>(
    `SELECT c.*, (SELECT COUNT(*) FROM users WHERE company_id = c.id) AS user_count
     FROM companies c WHERE ${where.sql} ORDER BY datetime(c.created_at) DESC, c.rowid DESC ${limit.sql}`,
    ...where.params,
    ...limit.params,
  )
  return { companies, pagination: pagination(found?.count ?? 0, page) }
}

export const findCompany = (id: string): CompanyRecord | undefined =>
  centralDb.get<CompanyRecord>('SELECT * FROM companies WHERE id = ?', id)

export function requireCompany(id: string): CompanyRecord {
  const company = findCompany(id)
  if (!company) throw new Refusal('الشركة المستهدفة غير موجودة.')
  return company
}

interface CompanyUser {
  id: string
  name: string
  email: string | null
  phone: string | null
  status: string
  last_login_at: string | null
  created_at: string
  role_name: string | null
}

/**
 * Reads users, branches and warehouses from the company's own file if that is open. A user with several roles
 * appears once for each.
 */
export function getCompanyDetails(id: string) {
  const company = findCompany(id)
  if (!company) throw new Refusal('Company not found.')
  const file = fileOf(id)
  const users = file.all<CompanyUser>(
    `SELECT u.id, u.name, u.email, u.phone, u.status, u.last_login_at, u.created_at, role.name AS role_name
     FROM users u LEFT JOIN user_roles held ON held.user_id = u.id LEFT JOIN roles role ON role.id = held.role_id
     WHERE u.company_id = ? ORDER BY u.created_at, u.rowid`,
    id,
  )
  const rowsOf = (table: 'branches' | 'warehouses') =>
    file.all<AnyRow>(`SELECT * FROM ${table} WHERE company_id = ?`, id)
  const people = users.map((user) => ({ ...user, status: effectiveStatus(user) }))
  return { company, users: people, branches: rowsOf('branches'), warehouses: rowsOf('warehouses') }
}
