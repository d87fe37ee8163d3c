import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v189 } from './189_absence_in_payroll_runs.ts'

it('migration 189 marks the payroll runs that deduct absence, even if no one was absent', () => {
  insertRow('employees', { id: 'mona', company_id: COMPANY, code: 'E1', name: 'منى', basic_salary: 6000 })
  const runs = [
    ['deducted', 200, null, 1],
    ['no one absent', 0, '{"absent_days":0}', 1],
    ['not asked for', 0, '{}', 0],
  ] as const
  for (const [id, total_absence_deductions, breakdown_json] of runs) {
    const month = { pay_period_start: '2026-01-01', pay_period_end: '2026-01-31', payroll_month: 1 }
    const run = { id, company_id: COMPANY, code: id, title: id, payroll_year: 2026, ...month }
    insertRow('payroll_runs', { ...run, total_absence_deductions })
    const record = { id, company_id: COMPANY, employee_id: 'mona', month: 1, year: 2026, payroll_run_id: id }
    insertRow('payroll_records', { ...record, basic_salary: 6000, net_salary: 6000, breakdown_json })
  }
  db.transaction(() => v189.up(db.getDatabase()))
  assert.deepEqual(
    db.all('SELECT id, include_attendance_deductions FROM payroll_runs ORDER BY rowid'),
    runs.map(([id, , , include_attendance_deductions]) => ({ id, include_attendance_deductions })),
  )
})
