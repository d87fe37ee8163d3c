/**
 * Writes the audit log of companies. Services call `auditBy`, or `auditChange` of `changes.ts`, which finds the
 * old and new values itself. Actions of platform administrators go to the log of `backOffice.ts`.
 */
import { randomUUID } from 'node:crypto'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { broadcast } from '../http/events.ts'
import { logSuperAdminAudit } from './backOffice.ts'
import { type AuditEntry, type AuditRecord, type Facts, factsOf, rowOf, writeRow } from './rows.ts'

/**
 * Records a change, notifies the open pages of the company, and returns the id of the row. An error is only
 * logged, because it must not undo the change.
 */
export function logAudit(entry: AuditEntry): string | null {
  const facts = factsOf(entry, { user_name: 'System', entity_type: 'TenantEntity' })
  if (isBackOfficeAct(facts)) return logSuperAdminAudit({ ...facts, module: facts.module ?? undefined })
  try {
    const row = rowOf(randomUUID(), facts, db, facts.company_id)
    writeRow(db, 'audit_logs', row)
    announce(facts)
    return row.id
  } catch (error) {
    console.warn('Audit logging error:', (error as Error).message)
    return null
  }
}

/** Records an action of the user who has sent the request. */
export function auditBy(
  { user, ipAddress, userAgent, clientTimezone }: Ctx,
  change: Omit<AuditRecord, 'companyId' | 'userId' | 'userName'>,
): string | null {
  return logAudit({
    companyId: user.company_id,
    userId: user.id,
    userName: user.name || user.username,
    ipAddress,
    userAgent,
    actorTimezone: clientTimezone,
    ...change,
  })
}

/** Notifies the open pages of the company of a change that is not recorded. */
export function announceBy(
  { user }: Ctx,
  change: Pick<AuditRecord, 'action' | 'module'> & Partial<Pick<AuditRecord, 'entityType' | 'entityId'>>,
): void {
  announce(factsOf({ companyId: user.company_id, userName: user.name || user.username, ...change }, {}))
}

const isBackOfficeAct = ({ module, action }: Facts): boolean =>
  module === 'SUPER_ADMIN' || module === 'PLATFORM' || /^(SUPER_)?ADMIN_/.test(action)

/**
 * Open pages load their data again. A refused access has changed nothing, and the page that has caused it
 * would load again without end.
 */
function announce({ company_id, action, module }: Facts): void {
  // Without a company there are no pages to notify.
  if (!company_id || action === 'UNAUTHORIZED_ATTEMPT') return
  try {
    broadcast(company_id, { type: 'RECORD_MUTATED', module, action, companyId: company_id })
  } catch (error) {
    console.warn('[Audit] LAN broadcast warning:', (error as Error).message)
  }
}
