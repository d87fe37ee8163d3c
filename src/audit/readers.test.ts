import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ADMIN, CLERK, COMPANY, OTHER_COMPANY } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { localizeAuditEntry } from './readers.ts'
import { logAudit } from './recorder.ts'
import { resolveAuditEntityInfo } from './resolution.ts'

insertRow('customers', { id: 'cust_1', company_id: COMPANY, code: 'CUST-0001', name: 'شركة الأمل' })
insertRow('customers', { id: 'cust_2', company_id: OTHER_COMPANY, code: 'SECRET', name: 'عميل الدلتا' })
insertRow('customers', { id: 'cust_3', company_id: COMPANY, code: 'CUST-0003', name: 'متوقف', is_active: 0 })
insertRow('fiscal_years', { id: 'fy_1', company_id: COMPANY, name: '2025', is_closed: 1 })
insertRow('accounting_periods', {
  id: 'per_1',
  company_id: COMPANY,
  fiscal_year_id: 'fy_1',
  name: 'يناير',
  status: 'LOCKED',
})
for (const status of ['DRAFT', 'POSTED', 'VOID'])
  insertRow('sales_invoices', { id: status, company_id: COMPANY, invoice_number: `INV-${status}`, status })

/** Writes rows about a customer that does not exist. */
function logActions(id: string, ...acts: [action: string, values?: object][]): void {
  for (const [action, newValues] of acts)
    logAudit({ companyId: COMPANY, action, module: 'SALES', entityType: 'Customer', entityId: id, newValues })
}
logActions('cust_deleted', ['CREATE_CUSTOMER', { name: 'عميل قديم', code: 'C-7' }], ['DELETE_CUSTOMER'])
logActions('cust_purged', ['PURGE_CUSTOMER', { name: 'بلا أثر' }])

test('finds the name, the code and the status of the record in a row', () => {
  const cases: [action: string, type: string, id: string, status: string, name: string, code: string][] = [
    ['UPDATE_CUSTOMER', 'Customer', 'cust_1', 'ACTIVE', 'شركة الأمل', 'CUST-0001'],
    ['UPDATE_CUSTOMER', 'customers', 'cust_3', 'INACTIVE', 'متوقف', 'CUST-0003'],
    ['UPDATE_FISCAL_YEAR', 'FiscalYear', 'fy_1', 'CLOSED', '2025', ''],
    ['UPDATE_ACCOUNTING_PERIOD', 'AccountingPeriod', 'per_1', 'ACTIVE', 'يناير', ''],
    ['UPDATE_SALES_INVOICE', 'sales_invoice', 'DRAFT', 'INACTIVE', 'فاتورة مبيعات (INV-DRAFT)', 'INV-DRAFT'],
    ['POST_SALES_INVOICE', 'SalesInvoice', 'POSTED', 'ACTIVE', 'فاتورة مبيعات (INV-POSTED)', 'INV-POSTED'],
    ['POST_SALES_INVOICE', 'SalesInvoice', 'VOID', 'DELETED', 'فاتورة مبيعات (INV-VOID)', 'INV-VOID'],
    ['UPDATE_CUSTOMER', 'Customer', 'cust_deleted', 'DELETED', 'عميل قديم', 'C-7'],
    ['UPDATE_CUSTOMER', 'Customer', 'cust_purged', 'HARD_DELETED', 'بلا أثر', ''],
    ['UPDATE_CUSTOMER', 'Customer', 'cust_unheard', 'ACTIVE', '', ''],
    ['CALL_CUSTOMER', 'Customer', 'cust_unheard', 'UNKNOWN', '', ''],
    ['UPDATE_SOMETHING', 'Something', 'x', 'ACTIVE', '', ''],
    ['DELETE_BACKUP', 'Backup', 'file', 'ACTIVE', '', ''],
    ['DELETE_CUSTOMER', 'Customer', '', 'ACTIVE', '', ''],
    ['UNAUTHORIZED_ATTEMPT', 'PermissionCheck', 'sales.invoice.post', 'ACTIVE', 'sales.invoice.post', ''],
    // Records of other companies are not shown.
    ['CALL_CUSTOMER', 'Customer', 'cust_2', 'UNKNOWN', '', ''],
  ]
  for (const [action, entity_type, entity_id, ...wanted] of cases) {
    const info = resolveAuditEntityInfo({ action, entity_type, entity_id }, COMPANY)
    const found = [info.entity_status, info.resolved_entity_name, info.business_code]
    assert.deepEqual(found, wanted, `${action} ${entity_id}`)
    assert.equal(info.is_deleted, /DELETED/.test(info.entity_status))
  }
  const ofBackOffice = resolveAuditEntityInfo({
    action: 'CALL',
    entity_type: 'Customer',
    entity_id: 'cust_2',
  })
  assert.equal(ofBackOffice.resolved_entity_name, 'عميل الدلتا')
  assert.equal(resolveAuditEntityInfo(null).entity_status, 'UNKNOWN')
})

test('a deletion is shown with the name that the record had', () => {
  const row = { action: 'DELETE_CUSTOMER', entity_type: 'Customer', entity_id: 'cust_1', company_id: COMPANY }
  const cases: [row: object, name: string][] = [
    [{ entity_name: 'الاسم وقتها', old_values: '{"name":"غيره"}' }, 'الاسم وقتها'],
    [{ old_values: '{"name":"من القيم"}' }, 'من القيم'],
    [{ entity_id: 'cust_deleted' }, 'عميل قديم'],
  ]
  for (const [facts, name] of cases)
    assert.equal(resolveAuditEntityInfo({ ...row, ...facts }).resolved_entity_name, name)
})

test('describes a stored row without showing its secrets', () => {
  const id = logAudit({
    companyId: COMPANY,
    userId: CLERK,
    action: 'UPDATE_CUSTOMER',
    module: 'SALES',
    entityType: 'Customer',
    entityId: 'cust_1',
    newValues: { account_id: 'acc_1', friend: 'cust_2', api: { token: 'abc' } },
  })
  const row = db.get('SELECT * FROM audit_logs WHERE id = ?', id) ?? {}
  const entry = localizeAuditEntry(row, COMPANY)
  assert.equal(entry.summary_ar, 'تعديل بيانات العميل: شركة الأمل (كود: CUST-0001).')
  assert.equal(entry.company_name, 'شركة النيل للتجارة والتوزيع')
  assert.deepEqual(
    [
      entry.user_role_label,
      entry.module_label,
      entry.entity_label,
      entry.action_label,
      entry.result_badge_label,
    ],
    ['المبيعات', 'المبيعات والعملاء', 'عميل', 'تعديل عميل', 'ناجحة'],
  )
  assert.deepEqual(
    entry.breakdown.map(({ newValue }) => newValue),
    ['حساب مالي مسجل', 'عميل مسجل', 'بيانات تفصيلية'],
  )
  assert.equal(entry.new_values, String(row.new_values).replace('abc', '•••••••• [محمي]'))
  assert.equal(localizeAuditEntry(null), null)
})

test('shows for which company and with which role a user acted', () => {
  db.run('DELETE FROM user_roles WHERE user_id = ?', ADMIN)
  const roles: [row: object, label: string][] = [
    [{ user_role_label: 'كما هو', role: 'hr' }, 'كما هو'],
    [{ role: 'sales_manager', user_id: CLERK }, 'مدير المبيعات'],
    [{ user_id: 'user_superadmin' }, 'المشرف العام'],
    [{ user_id: ADMIN }, 'مدير النظام'],
    [{}, 'مستخدم نظام'],
  ]
  for (const [row, label] of roles) assert.equal(localizeAuditEntry(row).user_role_label, label)

  assert.equal(localizeAuditEntry({}).company_name, 'منصة QORVELIUM')
  assert.equal(localizeAuditEntry({ company_id: 'comp_gone' }).company_name, 'الشركة الحالية')
  const failures = [{ action: 'MANAGER_AUTH_FAILED' }, { is_error: true }, { action: 'login_failed' }]
  assert.deepEqual(
    failures.map((row) => localizeAuditEntry(row).is_failed),
    [true, true, false],
  )
})
