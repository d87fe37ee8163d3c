import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { COMPANY } from './company.ts'

const EMPLOYEES = 1000
const ATTENDANCE = 250_000
const PAYMENTS = 66_000

const numbers = (last: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${last})`

/** Adds to a busy year its 66,000 vouchers, and the 250,000 days on which 1,000 employees have come to work. */
export function fillLists(): void {
  db.transaction(() => {
    for (let i = 0; i < EMPLOYEES; i++)
      insertRow('employees', {
        id: `emp_${i}`,
        company_id: COMPANY,
        code: `EMP-${String(i + 1).padStart(4, '0')}`,
        name: `موظف ${i}`,
        status: 'ACTIVE',
      })
    db.run(
      `${numbers(ATTENDANCE)} INSERT INTO attendance_records (id, company_id, code, employee_id, attendance_date,
         status, check_in, check_out, worked_minutes, worked_hours, late_minutes)
       SELECT 'att_' || i, ?, 'ATT-' || PRINTF('%04d', i), 'emp_' || (i % ${EMPLOYEES}),
         DATE('2026-01-01', (i / ${EMPLOYEES}) || ' days'), IIF(i % 9, 'PRESENT', 'LATE'), '09:00', '17:00', 480, 8,
         IIF(i % 9, 0, 20) FROM n`,
      COMPANY,
    )
    db.run(
      `${numbers(PAYMENTS)} INSERT INTO erp_payments (id, company_id, voucher_number, type, party_id, party_name,
         invoice_id, account_id, amount, payment_method, date, status, journal_entry_id)
       SELECT 'pay_' || i, ?, 'REC-' || i, 'CUSTOMER_RECEIPT', 'cust_' || (i % 500 + 1), 'عميل ' || (i % 500),
         'sinv_' || i, 'acc_0', i % 900 + 1, 'CASH', DATE('2026-01-01', (i * 364 / ${PAYMENTS}) || ' days'), 'POSTED',
         'je_' || i FROM n`,
      COMPANY,
    )
  })
}
