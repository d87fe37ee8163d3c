/*
 * Checks that `localizeAuditEntry` can describe an audit row from the row alone, without a
 * database. The first test covers where name, code and status come from, the second the labels
 * used when a row names no role or company.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { localizeAuditEntry } from './entries.ts'
import type { Values } from './values.ts'

test('takes name, code and status of the record from the row itself', () => {
  const cases: [row: Values, name: string, code: string, status: string][] = [
    [
      { action: 'UPDATE_CUSTOMER', entity_name: 'الأمل', new_values: '{"name":"غيره","code":"C-1"}' },
      'الأمل',
      'C-1',
      'نشط',
    ],
    [{ action: 'DELETE_POSITION', oldValues: { title: 'محاسب' } }, 'محاسب', '', 'محذوف'],
    [{ action: 'VOID_SALES_INVOICE', new_values: { invoice_number: 'INV-1' } }, '', 'INV-1', 'محذوف'],
    [{ action: 'PURGE_CUSTOMER' }, '', '', 'محذوف نهائيًا'],
    [{ action: 'DELETE_CUSTOMER', entity_status: 'CLOSED' }, '', '', 'مغلقة'],
  ]
  for (const [row, ...wanted] of cases) {
    const entry = localizeAuditEntry(row)
    assert.deepEqual([entry?.resolved_entity_name, entry?.business_code, entry?.entity_status_label], wanted)
    // The flag must agree with the label: both kinds of deletion set it, while the recorded status
    // CLOSED outranks the `DELETE_CUSTOMER` action and leaves it false.
    assert.equal(entry?.is_deleted, /محذوف/.test(wanted[2] ?? ''))
  }
  assert.equal(localizeAuditEntry(null), null)
})

test('describes a row without role, company or values', () => {
  const entry = localizeAuditEntry({ action: 'MANAGER_AUTH_FAILED', module: 'SECURITY' })
  assert.deepEqual(
    [entry?.user_role_label, entry?.company_name, entry?.result_badge_label, entry?.breakdown],
    ['مدير النظام', 'الشركة الحالية', 'فشلت', []],
  )
})
