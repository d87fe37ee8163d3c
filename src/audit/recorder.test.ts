import assert from 'node:assert/strict'
import { cpSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { ADMIN, COMPANY, ctxOf, OTHER_COMPANY, PLATFORM_ADMIN } from '../../tests/harness.ts'
import { platformInquiriesDb } from '../db/central.ts'
import type { AnyRow } from '../db/connection.ts'
import { centralDb, db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { subscribe } from '../http/events.ts'
import { logSuperAdminAudit } from './backOffice.ts'
import { auditBy, logAudit } from './recorder.ts'

/** The events that an open page of the company has received. */
const events: AnyRow[] = []
const page = {
  writableLength: 0,
  writeHead: () => page,
  on: () => page,
  write: (frame: string) => frame.startsWith('data: ') && events.push(JSON.parse(frame.slice(6))),
}
subscribe(page as unknown as ServerResponse, COMPANY)
beforeEach(() => events.splice(0))

insertRow('customers', { id: 'cust_1', company_id: COMPANY, code: 'CUST-0001', name: 'شركة الأمل' })
insertRow('customers', { id: 'cust_2', company_id: OTHER_COMPANY, code: 'SECRET', name: 'عميل الدلتا' })
insertRow('sales_invoices', { id: 'sinv_1', company_id: COMPANY, invoice_number: 'INV-7' })

const change = { action: 'UPDATE_CUSTOMER', module: 'SALES', entityType: 'Customer', entityId: 'cust_1' }

/** The given columns of a stored row. */
function stored(id: string | null, ...columns: string[]): unknown[] {
  const row = db.get('SELECT * FROM audit_logs WHERE id = ?', id)
  assert.ok(row, 'nothing was recorded')
  return columns.map((column) => row[column])
}

test('records a change with its user and the name of its record', () => {
  const id = auditBy(ctxOf(), { ...change, oldValues: '{}', newValues: { phone: '0100' } })
  const columns = stored(
    id,
    'user_id',
    'company_id',
    'entity_name',
    'business_code',
    'old_values',
    'new_values',
  )
  assert.deepEqual(columns, [ADMIN, COMPANY, 'شركة الأمل', 'CUST-0001', '{}', '{"phone":"0100"}'])
  const [zone, at] = stored(id, 'actor_timezone', 'created_at')
  assert.equal(zone, 'Africa/Cairo')
  assert.match(String(at), /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/)
  const [{ timestamp, ...event } = {}] = events
  assert.deepEqual(event, {
    type: 'RECORD_MUTATED',
    companyId: COMPANY,
    module: change.module,
    action: change.action,
  })
})

test('takes names from the caller, from the recorded values, or from a record of the same company', () => {
  const cases: [facts: object, name: unknown, code: unknown][] = [
    [{ entityName: 'أ', businessCode: 'ب', newValues: { name: 'ج' } }, 'أ', 'ب'],
    [{ newValues: { name: 'الجديد' }, oldValues: '{"name":"القديم","code":"C-9"}' }, 'الجديد', 'C-9'],
    [{ entityName: 'أ', newValues: 'no record' }, 'أ', 'CUST-0001'],
    [{ newValues: { name: '  ' } }, '', 'CUST-0001'],
    [{ entityType: 'sales_invoice', entityId: 'sinv_1' }, 'فاتورة مبيعات (INV-7)', 'INV-7'],
    // A voucher also contains the number of the invoice that it pays.
    [
      { entityType: 'PaymentVoucher', newValues: { voucherNumber: 'REC-1', invoiceNumber: 'INV-7' } },
      null,
      'REC-1',
    ],
    [{ entityId: 'cust_2' }, null, null],
    [{ entityType: 'PermissionCheck' }, null, null],
  ]
  for (const [facts, name, code] of cases) {
    const id = logAudit({ companyId: COMPANY, ...change, ...facts })
    assert.deepEqual(stored(id, 'entity_name', 'business_code'), [name, code], JSON.stringify(facts))
  }
})

test('keeps given values even if they are empty, and has defaults for missing ones', () => {
  const cases: [facts: object, userName: unknown, type: unknown, oldValues: unknown][] = [
    [{ userId: 'nobody' }, 'System', 'TenantEntity', null],
    [{ userName: '', oldValues: 0 }, null, 'TenantEntity', null],
    [{ user_name: 'سلمى', entity_type: 'Customer', old_values: {} }, 'سلمى', 'Customer', '{}'],
    [{ userName: 'كريم', user_name: 'سلمى', user_id: ADMIN }, 'كريم', 'TenantEntity', null],
  ]
  for (const [facts, ...wanted] of cases) {
    const id = logAudit({ action: 'LOGIN', module: 'AUTH', ...facts })
    assert.deepEqual(stored(id, 'user_name', 'entity_type', 'old_values'), wanted)
  }
})

test('records a refused access without notifying open pages', () => {
  assert.ok(auditBy(ctxOf(), { action: 'UNAUTHORIZED_ATTEMPT', module: 'SECURITY' }))
  assert.deepEqual(events, [])
})

test('an error while recording does not undo the change, and a rollback removes the row', () => {
  const endless: { self?: unknown } = {}
  endless.self = endless
  db.transaction(() => {
    db.run("UPDATE customers SET phone = '0111' WHERE id = 'cust_1'")
    assert.equal(logAudit({ ...change, newValues: endless }), null)
  })
  assert.ok(db.get("SELECT 1 FROM customers WHERE phone = '0111'"))

  let id: string | null = null
  const rolledBack = () =>
    db.transaction(() => {
      id = logAudit(change)
      throw new Error('undone')
    })
  assert.throws(rolledBack, /undone/)
  assert.ok(id)
  assert.equal(db.get('SELECT 1 FROM audit_logs WHERE id = ?', id), undefined)
})

/** The files that contain a row of the back office with this id. */
function filesWith(id: string | null): string[] {
  const platform = centralDb.get('SELECT 1 FROM superadmin_audit_logs WHERE id = ?', id)
  const company = db.get('SELECT 1 FROM superadmin_audit_logs WHERE id = ?', id)
  const central = platformInquiriesDb.get('SELECT 1 FROM central_audit_logs WHERE id = ?', id)
  return Object.entries({ platform, company, central }).flatMap(([file, row]) => (row ? [file] : []))
}

test('records actions of the back office in their own log, with a copy in each file', () => {
  const act = {
    action: 'SUPER_ADMIN_LOGIN',
    userId: PLATFORM_ADMIN,
    entityType: 'Company',
    entityId: COMPANY,
  }
  const companyFile = join(process.env.QORVELIUM_HOME ?? '', 'company.db')
  db.checkpointWal()
  cpSync(db.getActivePath(), companyFile)
  db.switchPath(companyFile)
  after(() => db.switchPath(db.DEFAULT_DB_PATH))
  // The company file may not contain the platform administrators.
  db.run('DELETE FROM users WHERE id = ?', PLATFORM_ADMIN)

  const id = logAudit(act)
  assert.match(id ?? '', /^saud_/)
  assert.deepEqual(filesWith(id), ['platform', 'company', 'central'])
  assert.deepEqual(events, [])
  const row = centralDb.get('SELECT * FROM superadmin_audit_logs WHERE id = ?', id)
  assert.deepEqual(
    [row?.user_id, row?.module, row?.status, row?.entity_name, row?.business_code],
    [PLATFORM_ADMIN, 'SUPER_ADMIN', 'SUCCESS', 'شركة النيل للتجارة والتوزيع', 'nile'],
  )
})

test('the log of the back office refuses actions of companies and marks failures', () => {
  const count = () => centralDb.get('SELECT COUNT(*) AS count FROM superadmin_audit_logs')?.count
  const before = count()
  assert.equal(logSuperAdminAudit({ action: 'UPDATE_EMPLOYEE', module: 'hr' }), null)
  assert.equal(logAudit({ action: 'ADMIN_NOTE', module: 'SALES' }), null)
  assert.equal(count(), before)

  const cases: [action: string, given: string, stored: string][] = [
    ['MANAGER_AUTH_FAILED', 'SUCCESS', 'FAILED'],
    ['USER_UPDATED', 'FAILED', 'FAILED'],
    ['USER_UPDATED', 'SUSPENDED', 'SUCCESS'],
  ]
  for (const [action, status, wanted] of cases) {
    const id = logSuperAdminAudit({ action, module: 'USERS', status, details: { a: 1 } })
    const row = centralDb.get('SELECT status, details FROM superadmin_audit_logs WHERE id = ?', id)
    assert.deepEqual(row, { status: wanted, details: '{"a":1}' })
  }
})
