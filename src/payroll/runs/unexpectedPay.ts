/** Finds employees whose pay in a calculated run is missing or unexpected, for the notes of the run. */
import { addMonths } from '../../../core/months.ts'
import { db } from '../../db/connections.ts'
import { paidByHand } from './paidByHand.ts'
import { readBreakdown } from './records.ts'
import type { NamedRecord, PayrollRun } from './runs.ts'

/** Employees in another run of the month, such as that of their department. */
export function paidInOtherRuns({ id, company_id, payroll_year, payroll_month }: PayrollRun): Set<string> {
  const elsewhere = db.all<{ employee_id: string }>(
    `SELECT record.employee_id FROM payroll_records record JOIN payroll_runs run ON run.id = payroll_run_id
     WHERE record.company_id = ? AND record.year = ? AND record.month = ? AND run.id <> ?
       AND run.status <> 'REVERSED'`,
    company_id,
    payroll_year,
    payroll_month,
    id,
  )
  return new Set(elsewhere.map(({ employee_id }) => employee_id))
}

interface FormerPay {
  employee_id: string
  name: string
  net_salary: number
  code: string
  department_id: string | null
}

/** The pay of each employee in the last reversed run of the month. */
function reversedPay({ company_id, payroll_year, payroll_month }: PayrollRun): Map<string, FormerPay> {
  const records = db.all<FormerPay>(
    `SELECT record.employee_id, employee.name, record.net_salary, run.code, run.department_id
     FROM payroll_runs run JOIN payroll_records record ON record.payroll_run_id = run.id
     JOIN employees employee ON employee.id = record.employee_id
     WHERE run.company_id = ? AND payroll_year = ? AND payroll_month = ? AND run.status = 'REVERSED'
     ORDER BY run.rowid`,
    company_id,
    payroll_year,
    payroll_month,
  )
  return new Map(records.map((record) => [record.employee_id, record]))
}

/**
 * Employees who worked in the month and belong to this run, or to another run of the month that is already
 * calculated. The database does not store when an employee was suspended. Suspended employees therefore count
 * if they were hired in the month, have a check-in in it, or were paid the month before (or if no pay was
 * recorded for that month).
 */
function presentStaff(run: PayrollRun): { id: string; name: string }[] {
  const { id, company_id, payroll_year, payroll_month, pay_period_start: start, pay_period_end: end } = run
  const [year, month] = addMonths(start.slice(0, 7), -1).split('-').map(Number)
  return db.all(
    `WITH last_paid AS (SELECT employee_id FROM payroll_records
       WHERE company_id = ? AND year = ? AND month = ? AND status <> 'REVERSED')
     SELECT id, name FROM employees employee
     WHERE company_id = ? AND COALESCE(hire_date, '') <= ? AND CASE
         WHEN status = 'TERMINATED' AND termination_date <> '' THEN termination_date >= ?
         WHEN is_active = 1 AND status IS NOT 'TERMINATED' THEN TRUE
         ELSE hire_date >= ? OR id IN last_paid OR NOT EXISTS (SELECT 1 FROM last_paid)
           OR id IN (SELECT employee_id FROM attendance_records
             WHERE company_id = employee.company_id AND attendance_date BETWEEN ? AND ?
               AND is_active = 1 AND check_in IS NOT NULL) END
       AND EXISTS (SELECT 1 FROM payroll_runs run WHERE run.company_id = employee.company_id
         AND payroll_year = ? AND payroll_month = ? AND (run.id = ? OR run.status NOT IN ('DRAFT', 'REVERSED'))
         AND (run.department_id IS NULL OR run.department_id = employee.department_id))
     ORDER BY code`,
    company_id,
    year,
    month,
    company_id,
    end,
    start,
    start,
    start,
    end,
    payroll_year,
    payroll_month,
    id,
  )
}

/** Names the employees who may expect pay that they do not get, or another amount. */
export function unexpectedPayNotes(
  run: PayrollRun,
  records: readonly Pick<
    NamedRecord,
    'employee_id' | 'employee_name' | 'basic_salary' | 'net_salary' | 'breakdown_json'
  >[],
): string[] {
  // Months have no salaries of their own. A new calculation therefore also pays a raise that is meant for the next month.
  const newSalaryNotes = records.flatMap((record) => {
    const { employee_name, basic_salary } = record
    const first = readBreakdown(record)?.first_basic ?? basic_salary
    return first === basic_salary
      ? []
      : [
          `الموظف (${employee_name}): راتبه الأساسي (${basic_salary}) بدلاً من (${first}) عند أول احتساب. إن كان يسري من شهر لاحق فأعد راتبه السابق ثم أعد احتساب المسير، وسجّل الراتب الجديد بعد ذلك.`,
        ]
  })
  const before = reversedPay(run)
  const changedNotes = records.flatMap(({ employee_id, employee_name, net_salary }) => {
    const former = before.get(employee_id)
    return former && former.net_salary !== net_salary
      ? [
          `الموظف (${employee_name}): صافي راتبه (${net_salary}) بدلاً من (${former.net_salary}) في المسير المعكوس (${former.code}).`,
        ]
      : []
  })
  const byHand = paidByHand(run)
  const reducedNotes = records.flatMap(({ employee_id, employee_name }) => {
    const amount = byHand.get(employee_id)
    return amount
      ? [
          `الموظف (${employee_name}): خُصم من راتبه ما صُرف له عن الشهر نفسه خارج المسير (${amount}). إن كان زيادة على راتبه فأضفه بتسوية.`,
        ]
      : []
  })
  const paid = new Set([
    ...records.map(({ employee_id }) => employee_id),
    ...paidInOtherRuns(run),
    ...byHand.keys(),
  ])
  const reversedInScope = [...before.values()].filter(
    ({ department_id }) => department_id === run.department_id,
  )
  const missing = new Map([
    ...presentStaff(run).map(({ id, name }): [string, string] => [id, name]),
    ...reversedInScope.map(({ employee_id, name }): [string, string] => [employee_id, name]),
  ])
  const unpaid = [...missing]
    .filter(([id]) => !paid.has(id))
    .map(([id, name]) => {
      const former = before.get(id)
      return former
        ? `الموظف (${name}): كان راتبه (${former.net_salary}) في المسير المعكوس (${former.code})، ولا يشمله هذا المسير.`
        : `الموظف (${name}): كان على رأس العمل خلال الشهر، ولا يشمله أي مسير عنه.`
    })
  return [...newSalaryNotes, ...changedNotes, ...reducedNotes, ...unpaid]
}
