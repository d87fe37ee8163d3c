import { wholeNumber } from '../../core/numbers.ts'
import { hasAnyKey } from '../../core/permissions.ts'
import { type LocalizedAuditEntry, localizeAuditEntry } from '../audit/readers.ts'
import { db } from '../db/connections.ts'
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

/** A row for everybody: what was done, but not with which values. */
export type AuditNotice = Omit<AuditLogEntry, Detail>

const USUAL_COUNT = 50
const MOST_ROWS = 200
const MOST_NOTICES = 5

/** The latest acts in a company. Values may be salaries, so whoever does not look after the company sees none. */
export function getAuditLogs(ctx: Ctx): AuditNotice[] {
  const { query } = ctx
  const asked = wholeNumber(query.limit) ?? 0
  const count = asked > 0 ? asked : USUAL_COUNT
  if (hasAnyKey(ctx, ['settings.company.view'])) return latestActs(ctx, Math.min(count, MOST_ROWS))
  return latestActs(ctx, Math.min(count, MOST_NOTICES)).map(
    ({ old_values, new_values, breakdown, ip_address, ...notice }) => notice,
  )
}

function latestActs({ companyId, company }: Ctx, count: number): AuditLogEntry[] {
  const rows = db.all<AuditRow>(
    `SELECT log.id, log.user_name, log.action, log.module, log.entity_type, log.entity_id, log.entity_name,
       log.business_code, log.old_values, log.new_values, log.ip_address, log.created_at, log.user_id,
       log.company_id, company.name AS company_name
     FROM audit_logs log LEFT JOIN companies company ON company.id = log.company_id
     WHERE log.company_id = ? ORDER BY log.created_at DESC, log.rowid DESC LIMIT ?`,
    companyId,
    count,
  )
  return rows.map((row) => localizeAuditEntry(row, companyId, company?.timezone))
}
