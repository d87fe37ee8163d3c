import { type AuditWords, describeRow } from '../../core/audit/entries.ts'
import { firstOf, type Values } from '../../core/audit/values.ts'
import { translateRole } from '../../core/audit/vocabulary.ts'
import { withoutSecrets } from '../../core/audit/wording.ts'
import { inEitherFile } from '../access/accounts.ts'
import { findEntity, tryQuery } from './entities.ts'
import { type AuditEntityInfo, resolveAuditEntityInfo } from './resolution.ts'

export type LocalizedAuditEntry<Row = Values> = Row &
  AuditEntityInfo &
  AuditWords & {
    company_name: string
    user_role_label: string
  }

/**
 * Adds the texts that users see to a stored row. Times are shown in `timeZone`, by default the host's.
 * Without a company, as in the back office, the records of all companies are named.
 */
export function localizeAuditEntry<Row extends object>(
  entry: Row,
  companyId?: string | null,
  timeZone?: string | null,
): LocalizedAuditEntry<Row>
export function localizeAuditEntry(entry: null | undefined, companyId?: string | null): null
export function localizeAuditEntry<Row extends object>(
  entry: Row | null | undefined,
  companyId?: string | null,
  timeZone?: string | null,
): LocalizedAuditEntry<Row> | null {
  if (!entry) return null
  const row: Values = { ...(entry as object) }
  const company = companyId || firstOf('company_id', row)
  const info = resolveAuditEntityInfo(row, company)
  return {
    ...entry,
    ...info,
    company_name: companyName(row, company),
    user_role_label: roleLabel(row),
    ...describeRow({ ...row, ...info }, { find: (kind, id) => findEntity(kind, id, company), timeZone }),
    old_values: withoutSecrets(row.old_values),
    new_values: withoutSecrets(row.new_values),
  }
}

function companyName(row: Values, companyId: string | undefined): string {
  const named = firstOf('company_name', row)
  if (named) return named
  if (!companyId) return 'منصة QORVELIUM'
  const company = tryQuery(() =>
    inEitherFile((file) => file.get<Values>('SELECT name FROM companies WHERE id = ?', companyId)),
  )
  return firstOf('name', company ?? {}) ?? 'الشركة الحالية'
}

function roleLabel(row: Values): string {
  const label = firstOf('user_role_label', row)
  if (label) return label
  const role = firstOf('user_role role', row)
  if (role) return translateRole(role)
  const userId = firstOf('user_id', row)
  if (userId === 'user_superadmin') return 'المشرف العام'
  return (userId && tryQuery(() => storedRole(userId))) || 'مستخدم نظام'
}

/** A user without a role is an administrator of the company or of the platform. */
function storedRole(userId: string): string {
  const user = inEitherFile((file) =>
    file.get<{ is_super_admin: number; role: string | null }>(
      `SELECT users.is_super_admin, COALESCE(NULLIF(roles.name, ''), roles.code) AS role
       FROM users LEFT JOIN user_roles ON user_roles.user_id = users.id LEFT JOIN roles ON roles.id = role_id
       WHERE users.id = ? LIMIT 1`,
      userId,
    ),
  )
  if (user?.role) return translateRole(user.role)
  return user?.is_super_admin ? 'المشرف العام' : 'مدير النظام'
}
