/** The audit log of the back office, as the console shows it. */
import { canAccessCompany, companiesInScope, PRIMARY_ADMIN_ID } from '../../../core/administrators.ts'
import { hasFailed } from '../../audit/backOffice.ts'
import { type LocalizedAuditEntry, localizeAuditEntry } from '../../audit/readers.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { centralDb } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { forbidden, inScope, pageClause, pagination, readPage } from '../frame.ts'

/** An audit entry with its user and company. */
interface AuditLogRow {
  id: string
  company_id: string | null
  user_id: string | null
  user_name: string | null
  action: string
  module: string
  entity_type: string
  entity_id: string | null
  entity_name: string | null
  business_code: string | null
  old_values: string | null
  new_values: string | null
  ip_address: string | null
  user_agent: string | null
  created_at: string
  actor_timezone: string | null
  status: string
  details: string | null
  company_name: string | null
  company_slug: string | null
  role_name: string | null
  role_code: string | null
  u_is_super_admin: number | null
}

export type AuditLogEntry = LocalizedAuditEntry<AuditLogRow> & {
  user_role: string
  outcome: 'SUCCESS' | 'FAILED'
  outcome_label: string
}

export type AuditLogDetails = AuditLogEntry & {
  u_email: string | null
  user_email: string | null
  target_entity_name: string | null
}

export interface AuditLogPage {
  logs: AuditLogEntry[]
  pagination: ReturnType<typeof pagination>
  availableModules: { module: string; count: number }[]
  availableActions: { action: string; count: number }[]
  stats: { totalLogs: number; superAdminLogs: number; authLogs: number; failedLogs: number }
}

const LOG = `superadmin_audit_logs log LEFT JOIN companies company ON company.id = log.company_id`

/** A user with several roles is shown with one of them. */
const ACTOR = `LEFT JOIN users actor ON actor.id = log.user_id
  LEFT JOIN roles role ON role.id = (SELECT role_id FROM user_roles WHERE user_id = log.user_id LIMIT 1)`

const COLUMNS = `log.*, company.name AS company_name, company.slug AS company_slug,
  role.name AS role_name, role.code AS role_code, actor.is_super_admin AS u_is_super_admin`

const OF_NO_COMPANY = "COALESCE(log.company_id, '') = ''"

/**
 * The company of an entry. Once a company is deleted, only entries about the company itself still have its
 * id.
 */
const COMPANY = `COALESCE(NULLIF(log.company_id, ''), IIF(log.entity_type = 'Company', log.entity_id, NULL))`

const HAS_FAILED = `(log.status = 'FAILED' OR log.action LIKE '%FAIL%' OR log.action LIKE '%BLOCKED%'
  OR log.action LIKE '%REJECT%')`

const SORTABLE_COLUMNS = ['created_at', 'action', 'module', 'user_name']
const SEARCHED_COLUMNS = [
  'company.name',
  'log.action',
  'log.user_name',
  'log.entity_type',
  'log.entity_id',
  'log.entity_name',
  'log.business_code',
  'log.details',
  'log.id',
  'log.ip_address',
]

/** One page of the log, with the modules and actions of the whole log as filter choices. */
export function getGlobalAuditLogs(ctx: Ctx): AuditLogPage {
  const page = readPage(ctx.query, 25, 200)
  const { sql, params } = conditionsOf(ctx)
  const found = centralDb.get<{ total: number }>(
    `SELECT COUNT(*) AS total FROM ${LOG} WHERE ${sql}`,
    ...params,
  )
  const part = pageClause(page)
  const rows = centralDb.all<AuditLogRow>(
    `SELECT ${COLUMNS} FROM ${LOG} ${ACTOR} WHERE ${sql} ${orderOf(ctx.query)} ${part.sql}`,
    ...params,
    ...part.params,
  )
  return {
    logs: rows.map(withLabels),
    pagination: pagination(found?.total ?? 0, page),
    availableModules: mostFrequent('module', -1),
    availableActions: mostFrequent('action', 50),
    stats: countEntries(),
  }
}

function conditionsOf({ user, query }: Ctx): SqlClause {
  return and(
    accessibleTo(user),
    equal('log.module', query.module),
    equal('log.action', query.action),
    ofCompany(query.companyId),
    query.startDate ? { sql: 'log.created_at >= ?', params: [query.startDate] } : undefined,
    query.endDate ? upTo(query.endDate) : undefined,
    withOutcome(query.outcome),
    containing(SEARCHED_COLUMNS, query.search ?? ''),
  )
}

/** Entries about the administrator's companies or about the platform itself. */
function accessibleTo(user: Ctx['user']): SqlClause | undefined {
  const own = inScope(COMPANY, companiesInScope(user))
  if (!own) return undefined
  return {
    sql: `${own.sql} OR (${COMPANY} IS NULL AND log.id NOT IN (SELECT value FROM json_each(?)))`,
    params: [...own.params, JSON.stringify(entriesOfDeletedCompanies())],
  }
}

/** Entries lose their `company_id` when the company is deleted. Their copies in the central file keep it. */
function entriesOfDeletedCompanies(): string[] {
  const companies = centralDb.all<{ id: string }>('SELECT id FROM companies').map(({ id }) => id)
  const entries = platformInquiriesDb.all<{ id: string }>(
    `SELECT id FROM central_audit_logs
     WHERE company_id <> '' AND company_id NOT IN (SELECT value FROM json_each(?))`,
    JSON.stringify(companies),
  )
  return entries.map(({ id }) => id)
}

const ofCompany = (id: string | undefined): SqlClause | undefined =>
  id === 'unassigned' || id === 'none' ? { sql: OF_NO_COMPANY, params: [] } : equal('log.company_id', id)

/**
 * Accepts a timestamp or a date. A date includes its whole day, because "T24" sorts after every time of that
 * day.
 */
const upTo = (end: string): SqlClause => ({
  sql: 'log.created_at <= ?',
  params: [end.includes('T') ? end : `${end.slice(0, 10)}T24`],
})

function withOutcome(outcome: string | undefined): SqlClause | undefined {
  if (outcome !== 'SUCCESS' && outcome !== 'FAILED') return undefined
  return { sql: `${HAS_FAILED} IS ${outcome === 'FAILED'}`, params: [] }
}

/** The rowid gives entries of the same moment a fixed order, so that none is skipped between two pages. */
function orderOf({ sortBy, sortOrder }: Ctx['query']): string {
  const column = SORTABLE_COLUMNS.find((name) => name === sortBy) ?? 'created_at'
  const direction = sortOrder?.toUpperCase() === 'ASC' ? 'ASC' : 'DESC'
  return `ORDER BY log.${column} ${direction}, log.rowid ${direction}`
}

const mostFrequent = <Column extends 'module' | 'action'>(column: Column, most: number) =>
  centralDb.all<Record<Column, string> & { count: number }>(
    `SELECT ${column}, COUNT(*) AS count FROM superadmin_audit_logs GROUP BY ${column} ORDER BY count DESC LIMIT ?`,
    most,
  )

const countEntries = () =>
  centralDb.get(
    `SELECT COUNT(*) AS totalLogs, COUNT(*) FILTER (WHERE module = 'SUPER_ADMIN') AS superAdminLogs,
       COUNT(*) FILTER (WHERE module = 'AUTH') AS authLogs, COUNT(*) FILTER (WHERE ${HAS_FAILED}) AS failedLogs
     FROM superadmin_audit_logs log`,
  ) as AuditLogPage['stats']

export function getAuditLogDetails(ctx: Ctx): AuditLogDetails {
  const row = centralDb.get<AuditLogRow & { u_email: string | null }>(
    `SELECT ${COLUMNS}, actor.email AS u_email FROM ${LOG} ${ACTOR} WHERE log.id = ?`,
    ctx.params.id,
  )
  if (!row) throw new Refusal('سجل التدقيق غير موجود.', { status: 404 })
  const { sql, params } = and(equal('log.id', row.id), accessibleTo(ctx.user))
  if (!centralDb.get(`SELECT 1 FROM superadmin_audit_logs log WHERE ${sql}`, ...params))
    throw forbidden('Access Denied: ليس لديك تصريح للوصول إلى بيانات هذه المنشأة.')
  return {
    ...withLabels(row),
    u_email: row.u_email,
    user_email: row.u_email,
    target_entity_name: targetOf(ctx, row),
  }
}

const TARGET_QUERIES: Readonly<Record<string, string>> = {
  User: `SELECT name || COALESCE(' (' || email || ')', '') AS name, company_id FROM users WHERE id = ?`,
  Company: 'SELECT name, id AS company_id FROM companies WHERE id = ?',
}

/** The current name of the affected record, if the reader may access its company. */
function targetOf({ user }: Ctx, { entity_type, entity_id }: AuditLogRow): string | null {
  const find = TARGET_QUERIES[entity_type]
  if (!find || !entity_id) return null
  const target = centralDb.get<{ name: string; company_id: string | null }>(find, entity_id)
  return target && canAccessCompany(user, target.company_id) ? target.name : null
}

function withLabels(row: AuditLogRow): AuditLogEntry {
  const failed = hasFailed(row)
  return {
    ...localizeAuditEntry({ ...row, user_role: roleOf(row) }),
    outcome: failed ? 'FAILED' : 'SUCCESS',
    outcome_label: failed ? 'فشل / مرفوض' : 'ناجح',
  }
}

function roleOf({ user_id, user_name, role_name, u_is_super_admin }: AuditLogRow): string {
  if (user_name === 'System' || user_id === 'system') return 'النظام الآلي الداخلي'
  if (role_name) return role_name
  return u_is_super_admin || user_id === PRIMARY_ADMIN_ID ? 'المسؤول العام للمنصة' : 'مستخدم نظام'
}
