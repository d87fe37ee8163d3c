import { randomUUID } from 'node:crypto'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { broadcast } from '../http/events.ts'
import { logSuperAdminAudit } from './backOffice.ts'
import { type AuditEntry, type AuditRecord, type Facts, factsOf, rowOf, writeRow } from './rows.ts'

/**
 * Writes one row for one change, tells the company's open pages of it, and gives the row's id. It never raises: a
 * record that fails must not undo the act. What the platform's administrators do goes to a log of their own.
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

/** Records what the user of a request has done. */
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

/** Tells the company's open pages of a change that leaves no row. */
export function announceBy(
  { user }: Ctx,
  change: Pick<AuditRecord, 'action' | 'module'> & Partial<Pick<AuditRecord, 'entityType' | 'entityId'>>,
): void {
  announce(factsOf({ companyId: user.company_id, userName: user.name || user.username, ...change }, {}))
}

const isBackOfficeAct = ({ module, action }: Facts): boolean =>
  module === 'SUPER_ADMIN' || module === 'PLATFORM' || /^(SUPER_)?ADMIN_/.test(action)

/** Pages reload what they show. A refused access has changed nothing, and a page that caused it would never rest. */
function announce({ company_id, action, module }: Facts): void {
  // What belongs to no company concerns none.
  if (!company_id || action === 'UNAUTHORIZED_ATTEMPT') return
  try {
    broadcast(company_id, { type: 'RECORD_MUTATED', module, action, companyId: company_id })
  } catch (error) {
    console.warn('[Audit] LAN broadcast warning:', (error as Error).message)
  }
}
