import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY, ctxOf, OTHER_ADMIN } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { getCompensationAuditLogs } from '../auditLog.ts'
import { getSalaryComponents } from '../components/components.ts'
import { toggleSalaryComponentStatus, updateSalaryComponent } from '../components/maintenance.ts'
import { getEmployeeSalaryComponents } from './assignments.ts'
import {
  assignEmployeeSalaryComponent,
  deactivateEmployeeSalaryComponent,
  overrideEmployeeSalaryComponent,
} from './maintenance.ts'

const ctx = ctxOf()
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

seedDefaultAccounts(COMPANY)

beforeEach(() => {
  const tables =
    'employee_salary_components salary_components hr_compensation_audit_logs employees departments'
  for (const table of tables.split(' ')) db.run(`DELETE FROM ${table}`)
  insertRow('departments', { id: 'store', company_id: COMPANY, code: 'D1', name: 'المخازن' })
  const employee = { company_id: COMPANY, status: 'ACTIVE', employment_type: 'FULL_TIME' }
  insertRow('employees', { id: 'mona', code: 'E1', name: 'منى', basic_salary: 6000, ...employee })
  insertRow('employees', { id: 'omar', code: 'E2', name: 'عمر', department_id: 'store', ...employee })
})

const componentId = (code: string) => getSalaryComponents(ctx, {}).find((one) => one.code === code)?.id ?? ''

const march = { payroll_month: 3, payroll_year: '2026' }

const assign = (code: string, data: RequestData = {}) =>
  assignEmployeeSalaryComponent(ctx, { employee_id: 'mona', component_id: componentId(code), ...data })

describe('an assigned salary component', () => {
  it('is calculated from the salary by its method, and keeps its units', () => {
    const cases: [code: string, data: RequestData, amount: number, units: number][] = [
      ['CMP-003', {}, 0, 1],
      ['CMP-005', { units_count: 10, ...march }, 375, 10],
      ['CMP-004', { value: '300.126', ...march }, 300.13, 1],
      ['CMP-002', { calculation_method: 'DAILY_RATE_MULTIPLIER', value: 1, units_count: 2 }, 400, 2],
    ]
    for (const [code, data, amount, units] of cases) {
      const { calculated_amount, units_count, effective_from } = assign(code, data)
      assert.deepEqual([calculated_amount, units_count, effective_from], [amount, units, '2026-03-15'])
    }
    refused(() => assign('CMP-006', { value: 'مئة' }), /^قيمة الحقل/)
    refused(() => assign('CMP-006', { payroll_month: 13 }), 'قيمة الحقل (شهر الراتب) غير صحيحة: 13')
    refused(() => assign('CMP-006', { frequency: 'WEEKLY' }), /WEEKLY/)
  })

  it('is refused twice for the same month, except for single payments with different notes', () => {
    const { id } = assign('CMP-002')
    refused(() => assign('CMP-002'), /^هذا المكون المتكرر \(بدل انتقالات ثابت\) مخصص بالفعل للموظف \(منى\)/)
    deactivateEmployeeSalaryComponent(ctx, id, {})
    assign('CMP-002')

    for (const code of ['CMP-004', 'CMP-005']) {
      assign(code, march)
      refused(() => assign(code, { ...march, notes: ' ' }), /في شهر \(3\/2026\) مسبقاً/)
      assign(code, { ...march, notes: 'مبيعات' })
    }
  })

  it('is refused if no payroll run would ever pay it', () => {
    for (const code of ['CMP-004', 'CMP-005', 'CMP-006'])
      for (const month of [{}, { payroll_month: 3 }, { payroll_year: 2026 }])
        refused(() => assign(code, month), /^يرجى تحديد شهر الراتب وسنته للبند/)
    refused(() => assign('CMP-007', march), /^أقساط السلف تُستقطع تلقائياً من جدول السلفة/)
    assert.equal(getEmployeeSalaryComponents(ctx, {}).length, 0)
  })

  it('is limited to eligible employees, unless a reason is given', () => {
    updateSalaryComponent(ctx, componentId('CMP-002'), {
      eligibility_scope: 'DEPARTMENT',
      eligibility_filter_value: 'المخازن',
    })
    const message = /^الموظف \(منى\) لا ينتمي للقسم المؤهل لهذا المكون/
    refused(() => assign('CMP-002'), message)
    refused(() => assign('CMP-002', { is_overridden: true }), /^يرجى إدخال سبب الاستثناء \(Override Reason\)/)
    assert.equal(assign('CMP-002', { employee_id: 'omar' }).department_name, 'المخازن')
    const exception = assign('CMP-002', { is_overridden: 1, override_reason: 'تكليف' })
    assert.match(exception.overridden_at ?? '', /T.*Z$/)
    assert.equal(getCompensationAuditLogs(ctx, { entity_id: exception.id })[0]?.action, 'OVERRIDE')

    updateSalaryComponent(ctx, componentId('CMP-002'), { eligibility_filter_value: 'عام' })
    refused(() => assign('CMP-002', { employee_id: 'omar' }), /لا ينتمي للقسم/)
  })

  it('is refused for former employees and inactive components', () => {
    refused(() => assign('', {}), 'يرجى تحديد الموظف ومكون الراتب.')
    refused(() => assign('CMP-002', { employee_id: 'x' }), 'الموظف غير موجود.')
    toggleSalaryComponentStatus(ctx, componentId('CMP-002'))
    refused(() => assign('CMP-002'), 'مكون الراتب (بدل انتقالات ثابت) غير نشط حالياً.')
    db.run("UPDATE employees SET status = 'TERMINATED'")
    refused(() => assign('CMP-003'), 'لا يمكن تخصيص بنود راتب للموظف (منى) لأن حالته غير نشطة.')
  })

  it('changes only with a reason, and follows the salary unless an amount is set', () => {
    const { id } = assign('CMP-005', { units_count: 10, ...march })
    const override = (data: RequestData) =>
      overrideEmployeeSalaryComponent(ctx, id, { reason: 'قرار', ...data })
    refused(() => override({ reason: '' }), /^يرجى إدخال سبب الاستثناء \/ التعديل/)
    assert.equal(override({ calculated_amount: 500 }).calculated_amount, 500)
    db.run("UPDATE employees SET basic_salary = 12000 WHERE id = 'mona'")
    assert.equal(override({ effective_to: '2026-12-31', value: '' }).calculated_amount, 500)
    assert.equal(override({ value: 2 }).calculated_amount, 1000)
    refused(() => override({ effective_to: '2026-03-14' }), /^تاريخ نهاية السريان/)
    refused(() => override({ calculated_amount: 'x' }), /^قيمة الحقل/)
    refused(() => override({ status: 'GONE' }), /GONE/)
    assert.equal(override({ status: 'SUSPENDED' }).status, 'SUSPENDED')
    assert.equal(override({ status: 'ACTIVE', notes: 'مؤقت' }).notes, 'مؤقت')
    const stranger = ctxOf(OTHER_ADMIN)
    refused(() => overrideEmployeeSalaryComponent(stranger, id, {}), 'سجل تخصيص مكون الراتب غير موجود.')
  })

  it('cannot be reactivated beside its replacement', () => {
    const { id } = assign('CMP-002')
    const override = (status: string) => overrideEmployeeSalaryComponent(ctx, id, { reason: 'قرار', status })
    override('SUSPENDED')
    const { id: other } = assign('CMP-002')
    refused(() => override('ACTIVE'), /^هذا المكون المتكرر \(بدل انتقالات ثابت\) مخصص بالفعل للموظف \(منى\)/)
    deactivateEmployeeSalaryComponent(ctx, other, {})
    assert.equal(override('ACTIVE').status, 'ACTIVE')
  })

  it('stays in the history after it ends', () => {
    const { id } = assign('CMP-002')
    const end = () => deactivateEmployeeSalaryComponent(ctx, id, { reason: 'انتهى' })
    end()
    assert.deepEqual([end().status, end().override_reason], ['REVERSED', 'انتهى'])
    refused(
      () => overrideEmployeeSalaryComponent(ctx, id, { reason: 'x' }),
      'لا يمكن تعديل تخصيص ملغى / معكوس.',
    )
    const listed = (filters = {}) => getEmployeeSalaryComponents(ctx, filters).length
    assert.deepEqual([listed(), listed({ status: 'REVERSED' }), listed({ include_reversed: '1' })], [0, 0, 1])
    assert.equal(getCompensationAuditLogs(ctx, { entity_id: id }).length, 4)
  })
})
