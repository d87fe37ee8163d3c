import { randomUUID } from 'node:crypto'
import { nowUtc } from '../../core/dates.ts'
import { compare, reportTime } from '../../tests/bench.ts'
import { ADMIN, COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { localizeAuditEntry } from './readers.ts'
import { auditBy } from './recorder.ts'

const ctx = ctxOf()
insertRow('customers', { id: 'cust_1', company_id: COMPANY, code: 'CUST-0001', name: 'شركة الأمل للتوريدات' })

const change = {
  action: 'UPDATE_CUSTOMER',
  module: 'SALES',
  entityType: 'Customer',
  entityId: 'cust_1',
  oldValues: { credit_limit: 1000, phone: '0100' },
  newValues: { credit_limit: 2500.5, phone: '0101' },
}

function bareRow(): void {
  const customer = db.get<{ name: string; code: string }>(
    'SELECT name, code FROM customers WHERE id = ?',
    'cust_1',
  )
  db.run(
    `INSERT INTO audit_logs (id, company_id, user_id, user_name, action, module, entity_type, entity_id,
       entity_name, business_code, old_values, new_values, ip_address, user_agent, created_at, actor_timezone)
     VALUES (?, ?, (SELECT id FROM users WHERE id = ?), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    randomUUID(),
    COMPANY,
    ADMIN,
    ctx.user.name,
    change.action,
    change.module,
    change.entityType,
    change.entityId,
    customer?.name,
    customer?.code,
    JSON.stringify(change.oldValues),
    JSON.stringify(change.newValues),
    ctx.ipAddress,
    ctx.userAgent,
    nowUtc(),
    ctx.clientTimezone,
  )
}

// Services write their audit rows inside their own transactions.
db.transaction(() =>
  compare('an audit row with the name of its record', () => auditBy(ctx, change), bareRow, 2),
)

const rows = db.all('SELECT * FROM audit_logs LIMIT 200')
const times = Array.from({ length: 20 }, () => {
  const start = performance.now()
  for (const row of rows) localizeAuditEntry(row, COMPANY)
  return performance.now() - start
})
reportTime('a full page of 200 audit rows in words', times, 20)
