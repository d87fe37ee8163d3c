import { countGrantable, isPrimary } from '../../../core/administrators.ts'
import { textOf } from '../../../core/text.ts'
import { centralDb } from '../../db/connections.ts'
import { and, containing, equal, inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { getPermissionCatalog } from './catalogue.ts'

export interface AdministratorRow {
  id: string
  name: string
  username: string | null
  email: string | null
  phone: string | null
  status: string
  is_super_admin: number
  is_primary_super_admin: number
  company_access_scope: string | null
  last_login_at: string | null
  created_at: string
  updated_at: string
}

export interface AssignedCompany {
  id: string
  name: string
  slug: string | null
  status: string
}

/**
 * The permissions and companies of an administrator. The primary one has the permission "*" and no assigned
 * companies.
 */
interface Rights {
  permissions: string[]
  permissions_count: number
  total_available_permissions: number
  assigned_companies: AssignedCompany[]
  assigned_company_ids: string[]
}

const COLUMNS = `id, name, username, email, phone, status, is_super_admin,
  COALESCE(is_primary_super_admin, 0) AS is_primary_super_admin, company_access_scope, last_login_at,
  created_at, updated_at`

/** The primary administrator comes first, then the others from the oldest on. */
export function listAdmins({ query }: Ctx) {
  const { sql, params } = and(
    equal('status', query.status),
    containing(['name', 'email', 'username'], textOf(query.search)),
  )
  const rows = centralDb.all<AdministratorRow>(
    `SELECT ${COLUMNS} FROM users WHERE is_super_admin = 1 AND ${sql}
     ORDER BY COALESCE(is_primary_super_admin, 0) DESC, datetime(created_at), rowid`,
    ...params,
  )
  const rightsOf = loadRights(rows)
  return { admins: rows.map((row) => summarize(row, rightsOf(row))) }
}

export type AdministratorSummary = ReturnType<typeof summarize>

function summarize(row: AdministratorRow, rights: Rights) {
  const { id, name, email, status, last_login_at, created_at } = row
  const isPrimaryAdmin = isPrimary(row)
  const companies = rights.assigned_companies.length
  return {
    id,
    name,
    email,
    status,
    last_login_at,
    created_at,
    username: row.username ?? '',
    phone: row.phone ?? '',
    is_super_admin: 1,
    is_primary_super_admin: isPrimaryAdmin ? 1 : 0,
    admin_role_label: isPrimaryAdmin ? 'المسؤول العام الرئيسي للمنصة' : 'مسؤول إداري مفوض',
    company_access_scope: row.company_access_scope || 'ALL',
    company_scope_label:
      isPrimaryAdmin || row.company_access_scope === 'ALL'
        ? 'كافة الشركات (غير مقيد)'
        : `${companies} شركات مخصصة`,
    ...rights,
    permissions_summary: isPrimaryAdmin
      ? 'كامل صلاحيات المنصة'
      : `${rights.permissions_count} / ${rights.total_available_permissions} صلاحيات ممنوحة`,
    assigned_companies_count: companies,
  }
}

/** Includes all companies, so that the form can assign them. */
export function getAdminDetails(id: string) {
  const row = findAdministrator(id)
  if (!row) throw new Refusal('حساب المسؤول المطلوب غير موجود.', { status: 404 })
  const rights = loadRights([row])(row)
  const all_companies = centralDb.all<AssignedCompany & { tax_number: string | null }>(
    'SELECT id, name, tax_number, slug, status FROM companies ORDER BY name',
  )
  return {
    admin: { ...row, is_primary_super_admin: isPrimary(row) ? 1 : 0, ...rights },
    ...rights,
    all_companies,
  }
}

export type AdministratorDetails = ReturnType<typeof getAdminDetails>

export const findAdministrator = (id: string): AdministratorRow | undefined =>
  centralDb.get(`SELECT ${COLUMNS} FROM users WHERE id = ? AND is_super_admin = 1`, id)

/** Loads the rights of all these administrators with two queries. */
function loadRights(rows: readonly AdministratorRow[]): (row: AdministratorRow) => Rights {
  const { sql, params } = inList(
    'admin_id',
    rows.map(({ id }) => id),
  )
  const grants = centralDb.all<{ admin_id: string; permission_key: string }>(
    `SELECT admin_id, permission_key FROM admin_permissions WHERE ${sql}`,
    ...params,
  )
  const assignments = centralDb.all<AssignedCompany & { admin_id: string }>(
    `SELECT admin_id, c.id, c.name, c.slug, c.status
     FROM admin_company_assignments JOIN companies c ON c.id = company_id WHERE ${sql}`,
    ...params,
  )
  const keys = Map.groupBy(grants, ({ admin_id }) => admin_id)
  const companies = Map.groupBy(assignments, ({ admin_id }) => admin_id)
  const available = countGrantable(getPermissionCatalog())

  return (row) => {
    const isPrimaryAdmin = isPrimary(row)
    const held = (keys.get(row.id) ?? []).map(({ permission_key }) => permission_key)
    const isConfined = !isPrimaryAdmin && row.company_access_scope === 'SELECTED'
    const assigned = isConfined ? (companies.get(row.id) ?? []) : []
    return {
      permissions: isPrimaryAdmin ? ['*'] : held,
      permissions_count: isPrimaryAdmin ? available : held.length,
      total_available_permissions: available,
      assigned_companies: assigned.map(({ id, name, slug, status }) => ({ id, name, slug, status })),
      assigned_company_ids: assigned.map(({ id }) => id),
    }
  }
}
