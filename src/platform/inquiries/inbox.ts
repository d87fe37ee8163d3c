/** The inbox in which the vendor's administrators answer inquiries of visitors. */
import { nowUtc } from '../../../core/dates.ts'
import {
  INQUIRY_CATEGORIES,
  INQUIRY_STATUSES,
  type InquiryStatus,
  isInquiryCategory,
  isInquiryStatus,
} from '../../../core/inquiries.ts'
import { wholeNumber } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { centralDb } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Inquiry } from './intake.ts'

interface StoredInquiry extends Inquiry {
  id: string
  status: InquiryStatus
  ip_address: string | null
  user_agent: string | null
  admin_notes: string | null
  /** The id and the name of the administrator who last changed it. */
  assigned_to: string | null
  updated_by: string | null
  /** The first time that it was answered and closed. */
  replied_at: string | null
  closed_at: string | null
  created_at: string
  updated_at: string
}

export type CustomerInquiry = StoredInquiry & { category_label: string; status_label: string }
export type ListedInquiry = Omit<CustomerInquiry, 'user_agent' | 'assigned_to' | 'updated_by'>

export interface InquiryStats {
  total: number
  newCount: number
  inProgressCount: number
  repliedCount: number
  closedCount: number
  unreadCount: number
  totalInquiries: number
  newInquiries: number
  inProgressInquiries: number
  repliedInquiries: number
  closedInquiries: number
}

export interface InquiryList {
  items: ListedInquiry[]
  /** The same list under its second name. */
  inquiries: ListedInquiry[]
  pagination: { total: number; page: number; limit: number; pages: number; totalPages: number }
  stats: InquiryStats
}

interface Actor {
  id?: string
  email?: string | null
  username?: string | null
}

const LISTED_COLUMNS = `id, full_name, email, phone, company_name, category, subject, message, promo_code, status, ip_address,
  admin_notes, replied_at, closed_at, created_at, updated_at`

const SEARCHED_COLUMNS = ['full_name', 'email', 'phone', 'company_name', 'subject', 'message', 'promo_code']

/**
 * Hides the inquiries of deleted companies. Those under a name or mail address that another company shares
 * stay visible, and so do those that were sent after the deletion.
 */
function notOfDeletedCompany(): SqlClause {
  const living = centralDb.all<{ name: string | null; email: string | null }>(
    "SELECT LOWER(TRIM(name)) AS name, LOWER(TRIM(email)) AS email FROM companies WHERE status IS NOT 'DELETED'",
  )
  const isOwn = (column: string) => `LOWER(TRIM(${column})) NOT IN (SELECT value FROM json_each(?))`
  const values = (column: 'name' | 'email') => JSON.stringify(living.map((one) => one[column] ?? ''))
  return {
    sql: `NOT EXISTS (SELECT 1 FROM company_deletion_tombstones gone
      WHERE ((gone.company_name = inquiry.company_name AND ${isOwn('gone.company_name')})
          OR (gone.company_email = inquiry.email AND ${isOwn('gone.company_email')}))
        AND julianday(inquiry.created_at) < julianday(gone.deleted_at))`,
    params: [values('name'), values('email')],
  }
}

export function listInquiries(wanted: RequestData): InquiryList {
  const page = countOf(wanted.page, 1)
  const limit = countOf(wanted.limit, 20)
  const status = textOf(wanted.status).toUpperCase()
  const category = textOf(wanted.category).toUpperCase()
  const { sql, params } = and(
    equal('status', isInquiryStatus(status) ? status : ''),
    equal('category', isInquiryCategory(category) ? category : ''),
    containing(SEARCHED_COLUMNS, textOf(wanted.search)),
    notOfDeletedCompany(),
  )
  const from = `FROM customer_inquiries inquiry WHERE ${sql}`
  const total =
    platformInquiriesDb.get<{ total: number }>(`SELECT COUNT(*) AS total ${from}`, ...params)?.total ?? 0
  const items = platformInquiriesDb
    .all<StoredInquiry>(
      `SELECT ${LISTED_COLUMNS} ${from} ORDER BY created_at DESC, rowid DESC LIMIT ? OFFSET ?`,
      ...params,
      limit,
      (page - 1) * limit,
    )
    .map(withLabels)
  const pages = Math.max(1, Math.ceil(total / limit))
  return {
    items,
    inquiries: items,
    pagination: { total, page, limit, pages, totalPages: pages },
    stats: getInquiryStats(),
  }
}

/** Invalid numbers of pages or rows count as missing. */
function countOf(value: unknown, usual: number): number {
  const count = wholeNumber(value) ?? 0
  return count > 0 && count < 1e9 ? count : usual
}

const withLabels = (inquiry: StoredInquiry): CustomerInquiry => ({
  ...inquiry,
  category_label: INQUIRY_CATEGORIES[inquiry.category]?.label ?? inquiry.category,
  status_label: INQUIRY_STATUSES[inquiry.status] ?? inquiry.status,
})

export function getInquiryById(id: string): CustomerInquiry | null {
  const found = platformInquiriesDb.get<StoredInquiry>('SELECT * FROM customer_inquiries WHERE id = ?', id)
  return found ? withLabels(found) : null
}

export function requireInquiry(id: string, message = 'طلب الاستفسار غير موجود.'): CustomerInquiry {
  const found = getInquiryById(id)
  if (!found) throw new Refusal(message, { status: 404, code: 'NOT_FOUND' })
  return found
}

/** Changes the status, the notes or both. Missing values stay as they are. */
export function updateInquiryStatus(
  id: string,
  given: { status?: unknown; adminNotes?: unknown },
  actor: Actor,
): CustomerInquiry {
  const before = requireInquiry(id)
  const status = textOf(given.status).toUpperCase() || before.status
  if (!isInquiryStatus(status)) throw new Refusal('حالة الاستفسار غير صالحة.', { code: 'INVALID_STATUS' })
  const notes = given.adminNotes ?? before.admin_notes
  const now = nowUtc()
  platformInquiriesDb.run(
    `UPDATE customer_inquiries SET status = ?, admin_notes = ?, assigned_to = COALESCE(?, assigned_to), updated_by = ?,
       replied_at = COALESCE(replied_at, ?), closed_at = COALESCE(closed_at, ?), updated_at = datetime('now')
     WHERE id = ?`,
    status,
    notes === null ? null : textOf(notes),
    actor.id,
    nameOf(actor),
    status === 'REPLIED' ? now : null,
    status === 'CLOSED' ? now : null,
    id,
  )
  const after = requireInquiry(id)
  const facts = ({ status, admin_notes }: CustomerInquiry) => ({ status, adminNotes: admin_notes })
  recordAction('UPDATE_INQUIRY_STATUS', id, actor, { oldValues: facts(before), newValues: facts(after) })
  return after
}

export function deleteInquiry(
  id: string,
  actor: Actor,
): { success: true; id: string; message: string; stats: InquiryStats } {
  const inquiry = requireInquiry(id, 'طلب الاستفسار غير موجود أو تم حذفه مسبقاً.')
  platformInquiriesDb.run('DELETE FROM customer_inquiries WHERE id = ?', id)
  const { full_name: fullName, company_name: companyName, email, phone, category, subject, status } = inquiry
  recordAction('DELETE_INQUIRY', id, actor, {
    oldValues: { fullName, email, phone, companyName, category, subject, status },
  })
  return { success: true, id, message: 'تم حذف طلب الاستفسار بنجاح.', stats: getInquiryStats() }
}

const nameOf = ({ email, username }: Actor): string => email || username || 'SuperAdmin'

function recordAction(
  action: string,
  entityId: string,
  actor: Actor,
  values: { oldValues: object; newValues?: object },
): void {
  const about = { module: 'INQUIRIES', entityType: 'CustomerInquiry', entityId }
  logSuperAdminAudit({ action, ...about, userId: actor.id, userName: nameOf(actor), ...values })
}

/** Includes the inquiries of deleted companies, which `listInquiries` hides. */
export function getInquiryStats(): InquiryStats {
  const rows = platformInquiriesDb.all<{ status: string; count: number }>(
    'SELECT status, COUNT(*) AS count FROM customer_inquiries GROUP BY status',
  )
  const countIn = (wanted: InquiryStatus) => rows.find(({ status }) => status === wanted)?.count ?? 0
  const total = rows.reduce((sum, { count }) => sum + count, 0)
  const newCount = countIn('NEW')
  const inProgressCount = countIn('IN_PROGRESS')
  const repliedCount = countIn('REPLIED')
  const closedCount = countIn('CLOSED')
  return {
    total,
    newCount,
    inProgressCount,
    repliedCount,
    closedCount,
    unreadCount: newCount,
    totalInquiries: total,
    newInquiries: newCount,
    inProgressInquiries: inProgressCount,
    repliedInquiries: repliedCount,
    closedInquiries: closedCount,
  }
}
