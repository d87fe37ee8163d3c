/** The permissions of an administrator, and the companies to which he is limited. */
import { textOf } from '../../../core/text.ts'
import { centralDb, type Db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { grantableKeys } from './catalogue.ts'

export interface Grant {
  keys: readonly string[]
  scope: 'ALL' | 'SELECTED'
  /** Empty if the scope is ALL. */
  companies: readonly string[]
}

export function readGrant({ body }: Ctx): Grant {
  const keys = grantableKeys(body.permissions)
  if (new Set(keys).size < keys.length) throw new Refusal('تتضمن قائمة الصلاحيات صلاحية مكررة.')
  const scope = body.companyAccessScope || body.company_access_scope || 'ALL'
  if (scope === 'ALL') return { keys, scope, companies: [] }
  // A misspelt scope must not count as ALL, which would open every company to the administrator.
  if (scope !== 'SELECTED')
    throw new Refusal('نطاق الوصول إلى الشركات غير صالح. يجب أن يكون ALL أو SELECTED.')
  return { keys, scope, companies: readCompanies(body.assignedCompanyIds || body.assigned_company_ids) }
}

function readCompanies(sent: unknown): string[] {
  const ids = Array.isArray(sent) ? sent.map(textOf) : []
  const { sql, params } = inList('id', ids)
  const known = centralDb.all(`SELECT id FROM companies WHERE ${sql}`, ...params)
  if (known.length < new Set(ids).size) throw new Refusal('تتضمن القائمة شركة غير موجودة على المنصة.')
  return ids
}

/** Replaces all permissions and assigned companies of an administrator. */
export function writeGrant(file: Db, adminId: string, { keys, scope, companies }: Grant, by: string): void {
  updateRow('users', adminId, { company_access_scope: scope }, file)
  file.run('DELETE FROM admin_permissions WHERE admin_id = ?', adminId)
  file.run('DELETE FROM admin_company_assignments WHERE admin_id = ?', adminId)
  file.run(
    `INSERT INTO admin_permissions (admin_id, permission_key, granted_by)
     SELECT ?, value, ? FROM json_each(?)`,
    adminId,
    by,
    JSON.stringify(keys),
  )
  // The company file lacks the companies whose books are elsewhere, so they are left out there.
  const assigned = inList('id', companies)
  file.run(
    `INSERT INTO admin_company_assignments (admin_id, company_id, assigned_by)
     SELECT ?, id, ? FROM companies WHERE ${assigned.sql}`,
    adminId,
    by,
    ...assigned.params,
  )
}
