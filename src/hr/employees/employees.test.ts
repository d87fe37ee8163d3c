import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { clearCalendar } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_ADMIN } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { deletedAccountCodes } from '../../ledger/chart/codes.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { DEPARTMENTS, POSITIONS } from '../organisation/lists.ts'
import { createMaster } from '../organisation/masters.ts'
import { getEmployeeRegisterReport } from '../reports/staff.ts'
import { getEmployee, getEmployees } from './employees.ts'
import { createEmployee, deleteEmployee, toggleEmployeeActive, updateEmployee } from './maintenance.ts'

const ctx = ctxOf()

beforeEach(() => {
  const tables = `attendance_records journal_lines journal_entries employees positions departments work_shifts
    accounts deleted_account_codes`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
})

const hire = (data: RequestData = {}) => createEmployee(ctx, { name: 'منى أحمد سالم', ...data })
const refused = (work: () => unknown, message: string | RegExp) => assert.throws(work, { message })

describe('a new employee', () => {
  it('gets a code, an account and default values', () => {
    const { status, is_active, employment_type, department, position, work_location, ...mona } = hire()
    assert.deepEqual(
      [mona.code, mona.account_code, mona.account_name],
      ['EMP-0001', '235001', 'منى أحمد سالم'],
    )
    assert.deepEqual([mona.first_name, mona.last_name], ['منى', 'أحمد سالم'])
    assert.deepEqual(
      [status, is_active, employment_type, department, position, work_location],
      ['ACTIVE', 1, 'FULL_TIME', 'عام', 'موظف', 'المقر الرئيسي'],
    )
    const omar = hire({ name: '', first_name: 'عمر', last_name: 'علي', employment_type: 'PART_TIME' })
    assert.deepEqual([omar.name, omar.code, omar.employment_type], ['عمر علي', 'EMP-0002', 'PART_TIME'])
  })

  it('is linked to its department and position by name or code, but not to employees of other companies', () => {
    const sales = createMaster(ctx, DEPARTMENTS, { name: 'المبيعات' })
    const clerk = createMaster(ctx, POSITIONS, { title: 'بائع' })
    const theirs = createEmployee(ctxOf(OTHER_ADMIN), { name: 'غريب' })
    const mona = hire({ department: sales.code, position_id: clerk.id, manager_id: theirs.id })
    assert.deepEqual([mona.department_id, mona.department_name], [sales.id, 'المبيعات'])
    assert.deepEqual([mona.position_title, mona.manager_id], ['بائع', null])
    assert.equal(getEmployee(COMPANY, theirs.id), undefined)
  })

  it('is not saved with invalid or duplicate data', () => {
    hire({ national_id: '299', code: 'A1' })
    refused(() => hire({ name: ' ' }), 'يرجى إدخال اسم الموظف واسم العائلة.')
    refused(() => hire({ code: 'A1' }), 'كود الموظف (A1) مسجل مسبقاً في الشركة.')
    refused(
      () => hire({ national_id: ' 299' }),
      'الرقم القومي / الهوية (299) مسجل مسبقاً للموظف منى أحمد سالم (A1).',
    )
    const contract = { contract_start_date: '2026-02-01', contract_end_date: '2026-01-31' }
    refused(() => hire(contract), 'تاريخ نهاية العقد لا يمكن أن يسبق تاريخ بداية العقد.')
    assert.equal(getEmployees(COMPANY).length, 1)
  })
})

describe('changing an employee', () => {
  it('updates only the submitted fields, and renames the account', () => {
    const { id } = hire({ position: 'بائع', job_title: 'بائع أول', basic_salary: 5000, department: 'الفرع' })
    updateEmployee(ctx, id, { phone: '0100' })
    const stored = db.get('SELECT position, job_title, department, basic_salary, phone FROM employees')
    assert.deepEqual(stored, {
      position: 'بائع',
      job_title: 'بائع أول',
      department: 'الفرع',
      basic_salary: 5000,
      phone: '0100',
    })
    const renamed = updateEmployee(ctx, id, { name: 'منى سالم', department_id: null, employment_type: 'x' })
    assert.deepEqual(
      [renamed.account_name, renamed.last_name, renamed.department, renamed.employment_type],
      ['منى سالم', 'سالم', 'عام', 'FULL_TIME'],
    )
    refused(() => updateEmployee(ctx, id, { manager_id: id }), 'لا يمكن للموظف أن يكون مديراً لنفسه.')
    refused(() => updateEmployee(ctx, id, { code: '' }), 'كود الموظف مطلوب ولا يمكن تركه فارغاً.')
  })

  it('keeps status and active flag consistent', () => {
    const { id } = hire()
    const toggled = (body: Record<string, unknown> = {}) => {
      const { status, is_active } = toggleEmployeeActive(ctxOf(undefined, body), id)
      return [status, is_active]
    }
    assert.deepEqual(toggled(), ['SUSPENDED', 0])
    assert.equal(updateEmployee(ctx, id, { phone: '1', status: 'SUSPENDED' }).status, 'SUSPENDED')
    assert.deepEqual(toggled(), ['ACTIVE', 1])
    assert.equal(updateEmployee(ctx, id, { status: 'TERMINATED', is_active: true }).is_active, 0)
    assert.deepEqual(toggled({ is_active: 0 }), ['TERMINATED', 0])
    assert.deepEqual(toggled(), ['ACTIVE', 1])
  })

  it('forgets the last working day when the employee comes back', () => {
    const { id } = hire()
    const comeBack = [
      () => toggleEmployeeActive(ctxOf(), id),
      () => updateEmployee(ctx, id, { status: 'ACTIVE', is_active: true }),
    ]
    for (const act of comeBack) {
      updateEmployee(ctx, id, {
        status: 'TERMINATED',
        termination_date: '2026-02-10',
        termination_reason: 'x',
      })
      const { status, termination_date, termination_reason } = act()
      assert.deepEqual([status, termination_date, termination_reason], ['ACTIVE', null, null])
    }
  })
})

it('creates a missing account when the employee is read', () => {
  const { id, account_id } = hire()
  db.run('DELETE FROM accounts WHERE id = ?', account_id)
  const [listed] = getEmployees(COMPANY, '235')
  assert.match(listed?.account_code ?? '', /^235/)
  assert.equal(getEmployee(COMPANY, id)?.account_id, listed?.account_id)
})

it('counts the debt of last year once, although the opening entry repeats it in the new year', (t) => {
  t.after(clearCalendar)
  seedDefaultAccounts(COMPANY)
  const { id, account_id } = hire()
  const owe = (year: number) => {
    const range = { start_date: `${year}-01-01`, end_date: `${year}-12-31` }
    createFiscalYear(ctx, { name: `${year}`, ...range, is_active: true })
    const lines = [
      { account_id: getAccountByCode(COMPANY, '211000')?.id as string, debit: 6000 },
      { account_id: account_id as string, credit: 6000 },
    ]
    createJournalEntry(ctx, { date: range.start_date, status: 'POSTED', lines })
  }
  for (const year of [2025, 2026]) owe(year)
  assert.deepEqual(
    [getEmployee(COMPANY, id), ...getEmployees(COMPANY)].map((one) => one?.account_balance),
    [6000, 6000],
  )
})

it('does not return a new column until the queries name it', () => {
  const { id } = hire()
  db.exec("ALTER TABLE employees ADD COLUMN warnings TEXT DEFAULT 'x'")
  const returned = [
    getEmployee(COMPANY, id),
    ...getEmployees(COMPANY),
    ...getEmployeeRegisterReport(COMPANY).employees,
  ]
  assert.deepEqual(
    returned.map((one) => one && 'warnings' in one),
    [false, false, false],
  )
  db.exec('ALTER TABLE employees DROP COLUMN warnings')
})

describe('deleting an employee', () => {
  it('also deletes the account', () => {
    const { id, account_code } = hire()
    deleteEmployee(ctx, id)
    assert.equal(getAccountByCode(COMPANY, account_code ?? ''), undefined)
    assert.deepEqual(deletedAccountCodes(COMPANY), [account_code])
    assert.equal(hire().code, 'EMP-0001')
  })

  it('is refused while other records refer to the employee', () => {
    const { id, name, account_id, account_code } = hire()
    const about = { company_id: COMPANY, employee_id: id }
    updateRow('accounts', account_id ?? '', { balance: 0.01 })
    refused(() => deleteEmployee(ctx, id), /رصيداً قائماً \(0.01\)/)
    // A managed department can be handed over, so its message gives way to those of records that stay.
    createMaster(ctx, DEPARTMENTS, { name: 'المبيعات', manager_id: id })
    refused(() => deleteEmployee(ctx, id), /كمدير لـ \(1\) قسم/)
    insertRow('journal_entries', { id: 'je_1', company_id: COMPANY, status: 'DRAFT' })
    insertRow('journal_lines', { id: 'jl_1', entry_id: 'je_1', account_id })
    refused(() => deleteEmployee(ctx, id), new RegExp(`\\(1\\) حركة محاسبية .+\\(${account_code}\\)`))
    insertRow('attendance_records', { ...about, id: 'att_1', code: 'x', attendance_date: '2026-03-01' })
    refused(() => deleteEmployee(ctx, id), new RegExp(`\\(${name}\\) لوجود \\(1\\) سجل حضور`))
  })
})
