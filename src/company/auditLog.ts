/** The audit log of a company, as its own users may see it. */
import { translateAction, translateModule } from '../../core/audit/vocabulary.ts'
import { wholeNumber } from '../../core/numbers.ts'
import { hasAnyKey } from '../../core/permissions.ts'
import { type LocalizedAuditEntry, localizeAuditEntry } from '../audit/readers.ts'
import { db } from '../db/connections.ts'
import { type Figures, LongList } from '../db/longList.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'
import { and, limitTo, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'

interface AuditRow {
  id: string
  user_name: string | null
  action: string
  module: string | null
  entity_type: string | null
  entity_id: string | null
  entity_name: string | null
  business_code: string | null
  old_values: string | null
  new_values: string | null
  ip_address: string | null
  created_at: string
  user_id: string | null
  company_id: string
  company_name: string | null
}

export type AuditLogEntry = LocalizedAuditEntry<AuditRow>

type Detail = 'old_values' | 'new_values' | 'breakdown' | 'ip_address'

/** An audit row without its recorded values. */
export type AuditNotice = Omit<AuditLogEntry, Detail>

const DEFAULT_COUNT = 50
const MAX_ROWS = 200
const MAX_NOTICES = 5

/** The right that shows users the actions on each type of record. */
export const VIEW_KEYS: Readonly<Record<string, PermissionKey>> = {
  JournalEntry: 'accounting.journal.view',
  // The log does not tell wages from payments to suppliers.
  PaymentVoucher: 'accounting.journal.view',
  Expense: 'accounting.journal.view',
  FiscalYear: 'accounting.journal.view',
  AccountingPeriod: 'accounting.journal.view',
  Account: 'accounting.account.view',
  ChartOfAccounts: 'accounting.account.view',
  Customer: 'sales.customer.view',
  SalesInvoice: 'sales.invoice.view',
  SalesReturn: 'sales.invoice.view',
  Supplier: 'purchasing.supplier.view',
  PurchaseInvoice: 'purchasing.invoice.view',
  PurchaseReturn: 'purchasing.invoice.view',
  Product: 'inventory.product.view',
  Warehouse: 'inventory.warehouse.view',
  WarehouseDocument: 'inventory.receipt.view',
  StockMove: 'inventory.transfer.view',
  Bom: 'manufacturing.bom.view',
  bom: 'manufacturing.bom.view',
  ProductionOrder: 'manufacturing.order.view',
  production_order: 'manufacturing.order.view',
  // Bills of materials write this one when they set the cost of their product.
  product: 'manufacturing.bom.view',
  Employee: 'hr.employee.view',
  Department: 'hr.department.view',
  Position: 'hr.position.view',
  WorkShift: 'hr.shift.view',
  AttendanceRecord: 'hr.attendance.view',
  LeaveRequest: 'hr.leave.view',
  LeaveType: 'hr.leave.view',
  EmployeeLeaveBalance: 'hr.leave.view',
}

/**
 * The latest actions in a company, or the whole log with `limit=all`. Recorded values may contain salaries, so users who
 * may not view the company's settings get only a few rows, without values: their own actions, and those on records that
 * they may see.
 */
export function getAuditLogs(ctx: Ctx): AuditNotice[] | LongList<AuditNotice> {
  const { query } = ctx
  const requestedCount = wholeNumber(query.limit) ?? 0
  const count = requestedCount > 0 ? requestedCount : DEFAULT_COUNT
  if (!hasAnyKey(ctx, ['settings.company.view']))
    return readActs(ctx, latestVisible(ctx), limitTo({ limit: Math.min(count, MAX_NOTICES) })).map(noticeOf)
  if (query.limit === 'all') return auditTrail(ctx)
  return readActs(ctx, ofCompany(ctx), limitTo({ limit: Math.min(count, MAX_ROWS) }))
}

export const getAuditLog = (ctx: Ctx): AuditLogEntry | undefined =>
  readActs(ctx, and(ofCompany(ctx), { sql: 'log.id = ?', params: [ctx.params.id] }))[0]

const noticeOf = ({ old_values, new_values, breakdown, ip_address, ...notice }: AuditLogEntry): AuditNotice =>
  notice

/**
 * The latest actions by the user, and the latest on each type of record that he may see. Each is searched by an index,
 * because users who may see little would otherwise read the whole log.
 */
function latestVisible(ctx: Ctx): SqlClause {
  const visible = Object.entries(VIEW_KEYS).filter(([, key]) => hasAnyKey(ctx, [key]))
  const latest = (condition: string) => `SELECT rowid FROM audit_logs WHERE company_id = ? AND ${condition}
    ORDER BY created_at DESC, rowid DESC LIMIT ${MAX_NOTICES}`
  return {
    sql: `log.rowid IN (
      SELECT rowid FROM (${latest('user_id = ?')}) UNION ALL
      SELECT act.rowid FROM json_each(?) type
      CROSS JOIN audit_logs act ON act.rowid IN (${latest('entity_type = type.value')}))`,
    params: [ctx.companyId, ctx.user.id, JSON.stringify(visible.map(([type]) => type)), ctx.companyId],
  }
}

const ofCompany = ({ companyId }: Ctx): SqlClause => ({ sql: 'log.company_id = ?', params: [companyId] })

/**
 * All actions of the company, without recorded values: these make up most of the log, and few are ever looked
 * at.
 */
const auditTrail = (ctx: Ctx): LongList<AuditNotice> =>
  new LongList({
    table: 'audit_logs log',
    by: 'log.created_at',
    scope: ofCompany(ctx),
    size: 80,
    read: (where) => readActs(ctx, where).map(noticeOf),
    sums: countActs,
  })

/**
 * Counts the actions, also separately for each name of a module or action, because these names are the
 * filters of the list.
 */
function countActs({ sql, params }: SqlClause): Figures {
  const kinds = db.all<Record<'module' | 'action' | 'entity_type', string | null> & { count: number }>(
    `SELECT log.module, log.action, log.entity_type, COUNT(*) AS count FROM audit_logs log WHERE ${sql}
     GROUP BY log.module, log.action, log.entity_type ORDER BY MAX(log.created_at) DESC`,
    ...params,
  )
  const figures: Record<string, number> = {}
  for (const { module, action, entity_type, count } of kinds)
    for (const name of [
      'count',
      `module_label:${translateModule(module)}`,
      `action_label:${translateAction(action, entity_type)}`,
    ])
      figures[name] = (figures[name] ?? 0) + count
  return figures
}

/** `where` has to select rows of the company. */
function readActs(
  { companyId, company }: Ctx,
  where: SqlClause,
  page: SqlClause = { sql: '', params: [] },
): AuditLogEntry[] {
  const rows = db.all<AuditRow>(
    `SELECT log.id, log.user_name, log.action, log.module, log.entity_type, log.entity_id, log.entity_name,
       log.business_code, log.old_values, log.new_values, log.ip_address, log.created_at, log.user_id,
       log.company_id, company.name AS company_name
     FROM audit_logs log LEFT JOIN companies company ON company.id = log.company_id
     WHERE ${where.sql} ORDER BY log.created_at DESC, log.rowid DESC ${page.sql}`,
    ...where.params,
    ...page.params,
  )
  return rows.map((row) => localizeAuditEntry(row, companyId, company?.timezone))
}
