/** Stores notifications and decides which users see them. */
import { nowUtc, toCanonicalUtc } from '../../../core/dates.ts'
import { wholeNumber } from '../../../core/numbers.ts'
import { hasRoleOrKey, type Rights } from '../../../core/permissions.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { PermissionKey } from '../../db/permissionCatalogue.ts'
import { insertRow } from '../../db/rows.ts'
import { inList } from '../../db/sql.ts'

export interface Notification {
  id: string
  company_id: string
  /** Null if the notification is for all users of the company. */
  user_id: string | null
  type: string
  title: string
  message: string
  /** The address of the screen that it opens. */
  link: string | null
  module: string | null
  record_id: string | null
  priority: 'NORMAL' | 'HIGH'
  /** Identifies the condition that it reports. Each condition has at most one notification. */
  dedup_key: string | null
  created_at: string
  /** When the requesting user has read it. */
  read_at: string | null
}

export interface NewNotification {
  companyId: string
  userId?: string | null
  type: string
  title: string
  message: string
  link?: string | null
  module?: string | null
  recordId?: string | null
  priority?: Notification['priority']
  dedupKey?: string | null
}

/** Returns the id of the new notification, or of the existing one with the same `dedupKey`. */
export function createNotification(notification: NewNotification): string {
  const { companyId: company_id, dedupKey: dedup_key } = notification
  const existing = db.get<{ id: string }>(
    'SELECT id FROM notifications WHERE company_id = ? AND dedup_key = ?',
    company_id,
    dedup_key,
  )
  if (existing) return existing.id

  const id = newRowId('ntf_', 'notifications')
  const { userId, type, title, message, link, module, recordId, priority } = notification
  const target = { company_id, user_id: userId, link, module, record_id: recordId, dedup_key }
  insertRow('notifications', { id, ...target, type, title, message, priority, created_at: nowUtc() })
  return id
}

export function resolveByDedupKey(companyId: string, ...dedupKeys: readonly string[]): void {
  const { sql, params } = inList('dedup_key', dedupKeys)
  db.run(`DELETE FROM notifications WHERE company_id = ? AND ${sql}`, companyId, ...params)
}

interface Subject {
  module: string
  type: string
  roles: readonly string[]
  key: PermissionKey
}

/**
 * Notifications of these modules or types are visible to these roles and holders of this permission only. All
 * others are visible to every user.
 */
const SUBJECTS: readonly Subject[] = [
  { module: 'inventory', type: 'INVENTORY', roles: ['WAREHOUSE'], key: 'inventory.product.view' },
  { module: 'sales', type: 'RECEIVABLE', roles: ['SALES', 'ACCOUNTANT'], key: 'sales.customer.view' },
  {
    module: 'purchasing',
    type: 'PAYABLE',
    roles: ['PURCHASING', 'ACCOUNTANT'],
    key: 'purchasing.supplier.view',
  },
  { module: 'accounting', type: 'ACCOUNTING', roles: ['ACCOUNTANT'], key: 'accounting.journal.view' },
  { module: 'hr', type: 'HR', roles: ['HR'], key: 'hr.employee.view' },
]

/** The notifications that a user may see. Unread ones come first, then the newest. */
export function getNotificationsForUser(
  companyId: string,
  reader: Rights & { user: { id: string } },
  { limit }: { limit?: number } = {},
): Notification[] {
  const notifications = db.all<Notification>(
    `SELECT notification.*, COALESCE(notification.read_at, mark.read_at) AS read_at
     FROM notifications notification LEFT JOIN notification_reads mark
       ON mark.notification_id = notification.id AND mark.user_id = ?
     WHERE company_id = ? AND (notification.user_id = ? OR (notification.user_id IS NULL AND ${visibleTo(reader)}))
     ORDER BY COALESCE(notification.read_at, mark.read_at) IS NOT NULL, created_at DESC, notification.rowid DESC
     LIMIT ?`,
    reader.user.id,
    companyId,
    reader.user.id,
    Math.min(100, Math.max(1, wholeNumber(limit) || 50)),
  )
  return notifications.map((notification) => ({
    ...notification,
    created_at: canonical(notification.created_at),
    read_at: notification.read_at && canonical(notification.read_at),
  }))
}

const canonical = (time: string): string => toCanonicalUtc(time) ?? time

function visibleTo(reader: Rights): string {
  const rules = SUBJECTS.map(({ module, type, roles, key }) => {
    const isSeen = hasRoleOrKey(reader, ['GENERAL_MANAGER', ...roles], [key])
    return `WHEN LOWER(module) = '${module}' OR UPPER(type) = '${type}' THEN ${isSeen}`
  })
  return `CASE ${rules.join(' ')} ELSE TRUE END`
}

/** Returns false if the company has no such notification. */
export function markNotificationRead(companyId: string, userId: string, notificationId: string): boolean {
  const notification = findOwned<Notification>('notifications', companyId, notificationId)
  if (!notification) return false
  if (notification.user_id === userId)
    db.run('UPDATE notifications SET read_at = ? WHERE id = ?', nowUtc(), notificationId)
  else markForUser(userId, 'id = ?', notificationId)
  return true
}

export function markAllNotificationsRead(companyId: string, userId: string): void {
  db.transaction(() => {
    db.run(
      'UPDATE notifications SET read_at = ? WHERE company_id = ? AND user_id = ? AND read_at IS NULL',
      nowUtc(),
      companyId,
      userId,
    )
    markForUser(userId, 'company_id = ? AND user_id IS NULL', companyId)
  })
}

/** A notification for all users is marked as read for each of them separately. */
function markForUser(userId: string, which: string, param: string): void {
  db.run(
    `INSERT INTO notification_reads (notification_id, user_id, read_at)
     SELECT id, ?, ? FROM notifications WHERE ${which}
     ON CONFLICT (notification_id, user_id) DO UPDATE SET read_at = excluded.read_at`,
    userId,
    nowUtc(),
    param,
  )
}
