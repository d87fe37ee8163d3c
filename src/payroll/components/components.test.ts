import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { CLERK, COMPANY, ctxOf, OTHER_ADMIN, OTHER_COMPANY } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { _logCompensationAudit, getCompensationAuditLogs } from '../auditLog.ts'
import { getSalaryComponent, getSalaryComponents } from './components.ts'
import {
  createSalaryComponent,
  deleteSalaryComponent,
  toggleSalaryComponentStatus,
  updateSalaryComponent,
} from './maintenance.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

seedDefaultAccounts(COMPANY)
seedDefaultAccounts(OTHER_COMPANY)

beforeEach(() => {
  for (const table of [
    'employee_salary_components',
    'salary_components',
    'hr_compensation_audit_logs',
    'employees',
  ])
    db.run(`DELETE FROM ${table}`)
})

const componentWith = (code: string) => {
  const found = getSalaryComponents(ctx, {}).find((component) => component.code === code)
  assert.ok(found, code)
  return found
}

describe('salary components', () => {
  it('start with nine defaults, whose accounts follow the chart of accounts', () => {
    const listed = () =>
      getSalaryComponents(ctx, {}).map((one) => [
        one.code,
        one.sort_order,
        one.assigned_count,
        one.expense_account_code,
        one.liability_account_code,
      ])
    const accounts = '321000 321001 321002 321000 321003 321004 235 321004 321000'.split(' ')
    const expected = accounts.map((expense, i) => [`CMP-00${i + 1}`, i + 1, 0, expense, '235'])
    assert.deepEqual(listed(), expected)
    db.run('UPDATE salary_components SET expense_account_id = NULL')
    assert.deepEqual(listed(), expected)
    assert.deepEqual(
      getSalaryComponents(ctx, { nature: 'DEDUCTION', frequency: 'ALL', search: 'advance' }).map(
        ({ code }) => code,
      ),
      ['CMP-007'],
    )
  })

  it('get codes above the highest code and above the number of components', () => {
    const add = (name: string, code?: string) => createSalaryComponent(ctx, { name, code }).code
    assert.equal(add('بدل هاتف'), 'CMP-010')
    add('بدل ملبس', 'A')
    add('بدل وجبة', 'B')
    assert.equal(add('بدل خطر'), 'CMP-013')
    add('بدل سفر', ' cmp-070')
    assert.equal(add('بدل ندرة'), 'CMP-071')
    refused(() => add('بدل سفر'), 'مكون الراتب (بدل سفر) مسجل مسبقاً.')
    refused(() => add('جديد', 'A'), 'كود مكون الراتب (A) مسجل مسبقاً.')
  })

  it('take defaults from their type for missing or invalid values', () => {
    const cases: [RequestData, ...(string | number)[]][] = [
      [{ component_type: 'GIFT', sort_order: 0 }, 'ALLOWANCE', 'EARNING', 0, 0, 20],
      [{ component_type: 'BONUS', default_value: -5 }, 'BONUS', 'EARNING', 1, 0, 20],
      [{ component_type: 'DEDUCTION', nature: 'EARNING' }, 'DEDUCTION', 'EARNING', 0, 0, 20],
      [{ component_type: 'DEDUCTION', nature: 'x' }, 'DEDUCTION', 'DEDUCTION', 0, 0, 20],
      [
        { component_type: 'STATUTORY_DEDUCTION', is_statutory: false },
        'STATUTORY_DEDUCTION',
        'DEDUCTION',
        0,
        1,
        20,
      ],
      [{ component_type: 'EMPLOYER_CONTRIBUTION' }, 'EMPLOYER_CONTRIBUTION', 'EMPLOYER_COST', 0, 1, 20],
    ]
    for (const [data, ...expected] of cases) {
      const made = createSalaryComponent(ctx, { name: JSON.stringify(data), ...data })
      const { component_type, nature, is_variable, is_statutory, sort_order, default_value } = made
      assert.deepEqual([component_type, nature, is_variable, is_statutory, sort_order], expected)
      assert.equal(default_value, 0)
    }
  })

  it('are refused with invalid values', () => {
    const refusals: [RequestData, string | RegExp][] = [
      [{ name: ' ' }, 'يرجى إدخال اسم مكون الراتب / البدل / الاستقطاع.'],
      [{ component_type: 'STATUTORY_DEDUCTION', default_value: 2 }, /يجب توثيق السياسة المعتمدة/],
      [{ effective_from: '2026-03-02', effective_to: '2026-03-01' }, /^تاريخ نهاية السريان/],
      [{ effective_from: '2026-02-30' }, /2026-02-30/],
      [{ default_value: '12x' }, 'قيمة الحقل (القيمة الافتراضية) غير صحيحة: 12x'],
      [{ expense_account_id: 'x' }, 'حساب المصروف/التكلفة المحدد غير موجود في شجرة الحسابات.'],
    ]
    for (const [data, message] of refusals)
      refused(() => createSalaryComponent(ctx, { name: 'بدل', ...data }), message)
    assert.equal(db.all('SELECT 1 FROM hr_compensation_audit_logs').length, 0)
  })

  it('keep fields that an update omits', () => {
    const { id, ...made } = createSalaryComponent(ctx, {
      name: 'بدل',
      default_value: 100,
      description: 'شهري',
    })
    const changed = updateSalaryComponent(ctx, id, { component_type: 'DEDUCTION', sort_order: 0, code: '' })
    const { updated_at } = changed
    assert.deepEqual(changed, { ...made, id, component_type: 'DEDUCTION', sort_order: 10, updated_at })
    refused(() => updateSalaryComponent(ctx, id, { calculation_method: 'GUESS' }), /GUESS/)
    refused(() => updateSalaryComponent(ctx, id, { name: '' }), 'اسم مكون الراتب مطلوب.')
    refused(() => updateSalaryComponent(ctx, id, { name: 'بدل سكن وإعاشة' }), /مسجل مسبقاً/)
    assert.equal(updateSalaryComponent(ctx, id, { description: '', default_value: 7.125 }).description, null)
    assert.equal(toggleSalaryComponentStatus(ctx, id).is_active, 0)
    const [latest] = getCompensationAuditLogs(ctx, { entity_id: id })
    assert.deepEqual(
      [latest?.action, latest?.reason, latest?.old_values_parsed?.default_value, latest?.new_values_parsed],
      [
        'UPDATE',
        'تحديث إعدادات مكون الراتب',
        100,
        { name: 'بدل', calculation_method: 'FIXED_AMOUNT', default_value: 7.13, is_active: 1 },
      ],
    )
  })

  it('cannot be deleted if they belong to the system or are assigned', () => {
    const system = componentWith('CMP-001').id
    const free = componentWith('CMP-002').id
    const used = componentWith('CMP-003').id
    const employee = { id: 'mona', company_id: COMPANY, code: 'mona', name: 'منى' }
    insertRow('employees', employee)
    const assignment = { id: 'a', company_id: COMPANY, employee_id: 'mona', component_id: used }
    insertRow('employee_salary_components', { ...assignment, status: 'REVERSED', is_active: 0 })
    refused(
      () => deleteSalaryComponent(ctx, system),
      /^لا يمكن حذف المكون الأساسي للنظام \(الراتب الأساسي التعاقدي\)/,
    )
    refused(() => deleteSalaryComponent(ctx, used), /لوجود \(1\) تخصيص/)
    assert.equal(deleteSalaryComponent(ctx, free).message, 'تم حذف مكون الراتب بنجاح.')
    refused(() => deleteSalaryComponent(ctx, free), 'مكون الراتب غير موجود.')
  })

  it('are accessible only within their company and with permission', () => {
    const { id } = componentWith('CMP-002')
    const [stranger, clerk] = [ctxOf(OTHER_ADMIN), ctxOf(CLERK)]
    assert.equal(getSalaryComponent(stranger, id), undefined)
    refused(() => updateSalaryComponent(stranger, id, { name: 'x' }), 'مكون الراتب غير موجود.')
    for (const work of [
      () => getSalaryComponents(clerk, {}),
      () => createSalaryComponent(clerk, { name: 'x' }),
    ])
      assert.throws(work, { status: 403 })
    const own = getSalaryComponents(stranger, {}).find(({ code }) => code === 'CMP-002')
    refused(
      () => updateSalaryComponent(ctx, id, { liability_account_id: own?.liability_account_id }),
      'حساب الالتزام/الاستحقاق المحدد غير موجود في شجرة الحسابات.',
    )
  })
})

it('the audit log returns the latest 200 entries, in sequence even within one second', () => {
  for (let i = 0; i <= 200; i++)
    _logCompensationAudit(ctx, {
      entityType: 'PayrollRun',
      entityId: 'run',
      action: 'APPROVE',
      reason: String(i),
    })
  db.run("UPDATE hr_compensation_audit_logs SET created_at = '2026-01-01', old_values = '{broken'")
  const rows = getCompensationAuditLogs(ctx, { entity_type: 'PayrollRun' })
  assert.deepEqual([rows.length, rows[0]?.reason, rows.at(-1)?.reason], [200, '200', '1'])
  assert.deepEqual([rows[0]?.old_values, rows[0]?.old_values_parsed], ['{broken', null])
})
