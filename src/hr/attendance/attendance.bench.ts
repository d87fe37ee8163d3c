/** Lists a month of attendance of 500 employees. */
import { compare } from '../../../tests/bench.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getAttendanceRecords } from './records.ts'

db.transaction(() => {
  for (let person = 0; person < 500; person++) {
    const id = `emp_${person}`
    insertRow('employees', { id, company_id: COMPANY, code: id, name: `موظف ${person}`, status: 'ACTIVE' })
    for (let day = 1; day <= 22; day++) {
      const attendance_date = `2026-03-${String(day).padStart(2, '0')}`
      const record = { id: `att_${person}_${day}`, company_id: COMPANY, code: `ATT-${person * 22 + day}` }
      insertRow('attendance_records', { ...record, employee_id: id, attendance_date, check_in: '09:00' })
    }
  }
})

const ctx = ctxOf()
const month = { date_from: '2026-03-01', date_to: '2026-03-31' }

/** The plain query reads neither departments nor shifts. */
compare(
  'The attendance of 500 employees in a month',
  () => getAttendanceRecords(ctx, month),
  () => {
    db.all(
      `SELECT * FROM attendance_records WHERE company_id = ? AND attendance_date BETWEEN ? AND ?
       ORDER BY attendance_date DESC`,
      COMPANY,
      month.date_from,
      month.date_to,
    )
  },
  3,
)
