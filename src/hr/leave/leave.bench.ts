/** Lists the leave balances of 200 employees. */
import { compare } from '../../../tests/bench.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getEmployeeLeaveBalances } from './balances.ts'
import { getLeaveTypes } from './types.ts'

const ctx = ctxOf()
const types = getLeaveTypes(ctx, {})

db.transaction(() => {
  for (let person = 0; person < 200; person++) {
    const employee_id = `emp_${person}`
    const employee = { code: employee_id, name: `موظف ${person}`, status: 'ACTIVE' }
    insertRow('employees', { id: employee_id, company_id: COMPANY, ...employee })
    for (const [index, { id }] of types.entries()) {
      const code = `LVR-${person * types.length + index}`
      const day = `2026-0${index + 1}-10`
      const request = { code, employee_id, leave_type_id: id, start_date: day, end_date: day }
      insertRow('leave_requests', { id: code, company_id: COMPANY, status: 'APPROVED', ...request })
    }
  }
})

/** The plain query creates no balances and counts no requests. */
compare(
  'The leave balances of 200 employees',
  () => getEmployeeLeaveBalances(ctx, { year: '2026' }),
  () => {
    db.all(
      `SELECT balance.*, employee.name, type.name AS type FROM employee_leave_balances balance
       JOIN employees employee ON employee.id = balance.employee_id
       JOIN leave_types type ON type.id = balance.leave_type_id
       WHERE balance.company_id = ? AND balance.year = 2026 ORDER BY employee.code, type.code`,
      COMPANY,
    )
  },
  6,
)
