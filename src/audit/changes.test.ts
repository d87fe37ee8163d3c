import assert from 'node:assert/strict'
import { it } from 'node:test'
import { CLERK, COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { auditChange } from './changes.ts'

const ctx = ctxOf()
insertRow('customers', { id: 'cust_1', company_id: COMPANY, code: 'C-1', name: 'شركة الأمل', phone: '0100' })

const latest = () => {
  const row = db.get('SELECT * FROM audit_logs ORDER BY rowid DESC LIMIT 1') ?? {}
  const valuesOf = (text: unknown) => (text ? JSON.parse(String(text)) : null)
  return [row.entity_name, row.business_code, valuesOf(row.old_values), valuesOf(row.new_values)]
}

const changing = (entityType: string, entityId: string, related?: () => Record<string, unknown>) => ({
  action: 'UPDATE_RECORD',
  module: 'SALES',
  entityType,
  entityId,
  readRelated: related,
})

it('records only changed fields, with their old and new values', () => {
  let groups = ['جملة', 'تجزئة']
  const change = changing('Customer', 'cust_1', () => ({ groups, days: JSON.stringify(groups) }))
  auditChange(ctx, change, () => {
    updateRow('customers', 'cust_1', { phone: '0101', email: '', credit_limit: 500, balance: 70 })
    groups = ['تجزئة', 'تصدير']
  })
  const lists = (text: string) => ({ groups: text, days: text })
  assert.deepEqual(latest(), [
    'شركة الأمل',
    'C-1',
    { phone: '0100', credit_limit: 0, ...lists('جملة، تجزئة') },
    { phone: '0101', credit_limit: 500, ...lists('تجزئة، تصدير') },
  ])
  // For a long list, only removed and added elements are recorded.
  groups = Array.from({ length: 20 }, (_, i) => `مجموعة ${i}`)
  auditChange(ctx, change, () => {
    groups = [...groups.slice(1), 'جديدة']
  })
  assert.deepEqual(latest().slice(2), [lists('…، مجموعة 0'), lists('…، جديدة')])
  auditChange(ctx, changing('Customer', 'cust_1'), () => updateRow('customers', 'cust_1', { phone: '0101' }))
  assert.deepEqual(latest().slice(2), [null, null])
})

it('leaves out secrets, and records nothing if the change fails', () => {
  auditChange(
    ctx,
    changing('User', CLERK, () => ({ api_token: Math.random() })),
    () => updateRow('users', CLERK, { password_hash: 'new', phone: '0111' }),
  )
  assert.deepEqual(latest()[3], { phone: '0111' })
  const rows = () => db.get('SELECT COUNT(*) AS count FROM audit_logs')
  const before = rows()
  assert.throws(() =>
    auditChange(ctx, changing('Customer', 'cust_1'), () => {
      updateRow('customers', 'cust_1', { phone: '1' })
      throw new Error('no')
    }),
  )
  assert.deepEqual(
    [rows(), db.get("SELECT phone FROM customers WHERE id = 'cust_1'")],
    [before, { phone: '0101' }],
  )
})
