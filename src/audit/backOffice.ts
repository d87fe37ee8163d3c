import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { CENTRAL_DB_PATH, platformInquiriesDb } from '../db/central.ts'
import { centralDb, hasOwnPlatformFile, onBothFiles } from '../db/connections.ts'
import { insertion } from '../db/sql.ts'
import { type AuditEntry, asText, type Facts, factsOf, type LogRow, rowOf, writeRow } from './rows.ts'

/** An action of a platform administrator. */
export type SuperAdminAuditEntry = AuditEntry & { status?: string | null; details?: unknown }

/** Modules for the companies' own work, which does not belong in the log of the back office. */
const CUSTOMER_ERP_MODULES: ReadonlySet<string> = new Set(
  `ACCOUNTING SALES PURCHASING INVENTORY MANUFACTURING HR CUSTOMERS SUPPLIERS WAREHOUSE EXPENSES REPORTS PAYROLL POS
   BRANCHES TREASURY FIXED_ASSETS JOURNAL INVOICES RETURNS TENANT`.split(/\s+/),
)

/**
 * Records an action in the back office. The row is copied into the company file and the vendor's central file
 * under the same id, which is returned. An error is only logged.
 */
export function logSuperAdminAudit(entry: SuperAdminAuditEntry): string | null {
  const defaults = { user_name: 'Super Admin', module: 'SUPER_ADMIN', entity_type: 'Platform' }
  const facts = factsOf(entry, defaults)
  const module = facts.module?.toUpperCase() ?? ''
  if (CUSTOMER_ERP_MODULES.has(module)) {
    console.warn(
      `[Audit] Blocked attempt to write customer ERP operational event (${module}.${facts.action}) to Super Admin audit log.`,
    )
    return null
  }
  try {
    const row: LogRow = {
      ...rowOf(`saud_${randomUUID()}`, facts, centralDb),
      status: hasFailed({ action: facts.action, status: entry.status }) ? 'FAILED' : 'SUCCESS',
      details: asText(entry.details),
    }
    onBothFiles((file) => writeRow(file, 'superadmin_audit_logs', row), centralDb)
    copyToCentralFile(row)
    return row.id
  } catch (error) {
    console.warn('Super Admin audit logging error:', (error as Error).message)
    return null
  }
}

/** Whether an action has failed, according to its code or its status. */
export const hasFailed = ({ action, status }: { action: string; status?: string | null }): boolean =>
  /FAIL|BLOCKED|REJECT/.test(action) || status === 'FAILED'

/**
 * A restore of the platform file loses the actions since the backup. This adds them again from their copies
 * in the central file.
 */
export function restoreMissingActions(): void {
  if (hasOwnPlatformFile() || !existsSync(CENTRAL_DB_PATH)) return
  const knownIds = new Set(
    centralDb.all<{ id: string }>('SELECT id FROM superadmin_audit_logs').map(({ id }) => id),
  )
  const acts = platformInquiriesDb.all<LogRow & Facts>(
    'SELECT * FROM central_audit_logs ORDER BY created_at, rowid',
  )
  centralDb.transaction(() => {
    for (const act of acts.filter(({ id }) => !knownIds.has(id))) {
      const named = rowOf(act.id, factsOf(act, {}), centralDb)
      writeRow(centralDb, 'superadmin_audit_logs', { ...named, ...act })
    }
  })
}

/** The central file has no columns for the name and the code of a record. */
function copyToCentralFile({ entity_name, business_code, ...row }: LogRow): void {
  try {
    const { sql, params } = insertion('central_audit_logs', row)
    platformInquiriesDb.run(sql, ...params)
  } catch (error) {
    console.warn('[Audit] Central DB replica sync notice:', (error as Error).message)
  }
}
