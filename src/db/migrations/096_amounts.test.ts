/*
 * Gives one employee six salary components, runs migration 96 and checks which amounts it marks as
 * fixed. The employee now earns 10000 but was once paid on the basis of 6000, so an amount may
 * result from either salary.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v96 } from './096_amounts_fixed_by_overrides.ts'

it('migration 96 marks the amount of an overridden component as fixed only if it does not result from the salary', () => {
  insertRow('employees', { id: 'mona', company_id: COMPANY, code: 'E1', name: 'منى', basic_salary: 10000 })
  insertRow('payroll_records', {
    id: 'paid',
    company_id: COMPANY,
    employee_id: 'mona',
    month: 1,
    year: 2026,
    basic_salary: 6000,
    net_salary: 6000,
  })
  // The last two values are `is_overridden` and the expected mark. 20 percent gives 2000 or 1200
  // depending on the salary, and 6000 / 240 * 1.5 * 10 hours gives 375. No salary here gives 1500,
  // but the mark also needs an override.
  const rows = [
    ['as the salary is', 'PERCENT_OF_BASIC', 20, 2000, 1, 0],
    ['as it was when he was paid', 'PERCENT_OF_BASIC', 20, 1200, 1, 0],
    ['by hours', 'HOURLY_RATE_MULTIPLIER', 1.5, 375, 1, 0],
    ['an allowance', 'FIXED_AMOUNT', 300, 300, 1, 0],
    ['a named amount', 'PERCENT_OF_BASIC', 20, 1500, 1, 1],
    ['never changed', 'PERCENT_OF_BASIC', 20, 1500, 0, 0],
  ] as const
  for (const [id, calculation_method, value, calculated_amount, is_overridden] of rows) {
    insertRow('salary_components', { id, company_id: COMPANY, code: id, name: id })
    insertRow('employee_salary_components', {
      id,
      company_id: COMPANY,
      employee_id: 'mona',
      component_id: id,
      units_count: 10,
      calculation_method,
      value,
      calculated_amount,
      is_overridden,
    })
  }
  db.transaction(() => v96.up(db.getDatabase()))
  // The order of insertion lines the results up with `rows`.
  assert.deepEqual(
    db.all('SELECT id, is_amount_fixed FROM employee_salary_components ORDER BY rowid'),
    rows.map(([id, , , , , is_amount_fixed]) => ({ id, is_amount_fixed })),
  )
})
