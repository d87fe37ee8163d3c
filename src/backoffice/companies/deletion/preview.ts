import { centralDb } from '../../../db/connections.ts'
import { Refusal } from '../../../http/refusal.ts'
import { EFFECTIVE_STATUS, queryUsers, USERS_WITH_STATUS } from '../../people/userStatus.ts'
import { findCompany } from '../reading.ts'
import { type Tombstone, tombstoneOf } from './records.ts'

const IS_OF_COMPANY = 'company_id = (SELECT id FROM company)'

/** The counts shown before a deletion. Platform administrators do not count as users of a company. */
const FIGURES = {
  companyUsersCount: 'people',
  rolesCount: `roles WHERE ${IS_OF_COMPANY}`,
  sessionsCount: `sessions WHERE ${IS_OF_COMPANY} OR user_id IN people`,
  accountsCount: `accounts WHERE ${IS_OF_COMPANY}`,
  journalsCount: `journal_entries WHERE ${IS_OF_COMPANY}`,
  salesCount: `sales_invoices WHERE ${IS_OF_COMPANY}`,
  purchasesCount: `purchase_invoices WHERE ${IS_OF_COMPANY}`,
  manufacturingCount: `(SELECT company_id FROM production_orders UNION ALL SELECT company_id FROM boms) WHERE ${IS_OF_COMPANY}`,
  warehouseDocsCount: `warehouse_documents WHERE ${IS_OF_COMPANY}`,
  preservedAuditLogsCount: `superadmin_audit_logs WHERE ${IS_OF_COMPANY} OR user_id IN people`,
}

export type CompanyContents = Record<keyof typeof FIGURES, number>

export function countContents(companyId: string): CompanyContents {
  const counts = Object.entries(FIGURES).map(([name, rows]) => `(SELECT COUNT(*) FROM ${rows}) AS ${name}`)
  return centralDb.get<CompanyContents>(
    `WITH company AS (SELECT ? AS id),
       people AS (SELECT id FROM users WHERE ${IS_OF_COMPANY} AND COALESCE(is_super_admin, 0) = 0)
     SELECT ${counts.join(', ')}`,
    companyId,
  ) as CompanyContents
}

interface CompanyUser {
  id: string
  name: string
  username: string | null
  email: string | null
  status: string
  is_super_admin: number
}

/** Shows what the deletion of a company would remove and keep. Changes nothing. */
export function getCompanyDeletionPreview(companyId: string) {
  const company = findCompany(companyId)
  if (!company) return previewOfDeleted(companyId)
  const users = queryUsers<CompanyUser>(
    `SELECT u.id, u.name, u.username, u.email, ${EFFECTIVE_STATUS} AS status, u.is_super_admin FROM ${USERS_WITH_STATUS}
     WHERE u.company_id = ? AND COALESCE(u.is_super_admin, 0) = 0`,
    companyId,
  )
  const figures = countContents(companyId)
  const { companyUsersCount: usersCount, ...others } = figures
  const stats = { usersCount, ...others }
  const { id, name, legal_name: legalName, slug, email, status, created_at: createdAt } = company
  return {
    company: { id, name, legalName, slug, email, status, createdAt },
    stats,
    summary: { companyName: name, companyId, companySlug: slug, ...stats },
    ...figures,
    users,
  }
}

function previewOfDeleted(companyId: string) {
  const tombstone = tombstoneOf(companyId)
  if (!tombstone)
    throw new Refusal(`الشركة غير موجودة أو تم حذفها مسبقاً (معرف: ${companyId}).`, {
      status: 404,
      code: 'COMPANY_NOT_FOUND',
    })
  return {
    company: companyOf(tombstone),
    stats: { usersCount: 0, sessionsCount: 0 },
    summary: {
      companyName: tombstone.company_name,
      companyId,
      companySlug: tombstone.company_slug,
      alreadyDeleted: true,
      tombstoneId: tombstone.id,
      tombstoneStatus: tombstone.status,
    },
    companyUsersCount: 0,
    sessionsCount: 0,
    users: [],
    alreadyDeleted: true,
  }
}

const companyOf = (tombstone: Tombstone) => ({
  id: tombstone.company_id,
  name: tombstone.company_name,
  legalName: tombstone.company_name,
  slug: tombstone.company_slug,
  email: tombstone.company_email,
  status: 'DELETED',
  createdAt: tombstone.deleted_at,
})
