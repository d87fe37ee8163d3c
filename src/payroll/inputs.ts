import { numberOrZero } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, equal, type SqlClause } from '../db/sql.ts'
import type { AssignedComponent, CompanyWideComponent, DueInstalment, PayInputs } from './engine.ts'

/** The month that is paid, and the days that it covers. */
export interface PayPeriod {
  month: number
  year: number
  start: string
  end: string
}

/** Whose pay is asked for: all who work here, unless something is said. */
interface Scope {
  department?: string | null
  employee?: string | null
  /** Leaves out who was hired later. */
  hiredBy?: string
  /** Whether days of absence count. */
  withAbsence?: boolean
}

export interface PaidEmployee {
  id: string
  code: string
  name: string
  department_id: string | null
  basic_salary: number | null
}

/** An instalment with what the lists say of its advance. */
export interface PayrollInstalment extends DueInstalment {
  installment_number: number
  due_date: string
  status: string
  advance_code: string
  advance_type: string
  principal_amount: number
  auto_deduct_from_payroll: number
}

export interface Payee {
  employee: PaidEmployee
  inputs: PayInputs<PayrollInstalment>
}

interface OfEmployee {
  employee_id: string
}

/** All that decides what people earn in a month, in the order of their codes. */
export function loadPayInputs(companyId: string, period: PayPeriod, scope: Scope = {}): Payee[] {
  const one = equal('employee_id', scope.employee)
  const assigned = byEmployee(assignments(companyId, period, one))
  const instalments = byEmployee(dueInstalments(companyId, period, scope.employee))
  const absences = byEmployee(scope.withAbsence ? absentDays(companyId, period, one) : [])
  const companyWide = companyWideComponents(companyId, period)
  return staff(companyId, scope).map((employee) => ({
    employee,
    inputs: {
      basic: numberOrZero(employee.basic_salary),
      assigned: assigned.get(employee.id) ?? [],
      companyWide,
      instalments: instalments.get(employee.id) ?? [],
      absentDays: absences.get(employee.id)?.[0]?.days ?? 0,
    },
  }))
}

const byEmployee = <Row extends OfEmployee>(rows: readonly Row[]): Map<string, Row[]> =>
  Map.groupBy(rows, ({ employee_id }) => employee_id)

function staff(companyId: string, { department, employee, hiredBy }: Scope): PaidEmployee[] {
  const { sql, params } = and(
    { sql: "company_id = ? AND is_active = 1 AND status IS NOT 'TERMINATED'", params: [companyId] },
    equal('department_id', department),
    equal('id', employee),
    hiredBy === undefined ? undefined : { sql: "COALESCE(hire_date, '') <= ?", params: [hiredBy] },
  )
  return db.all<PaidEmployee>(
    `SELECT id, code, name, department_id, basic_salary FROM employees WHERE ${sql} ORDER BY code`,
    ...params,
  )
}

/** Holds components and assignments to those whose dates touch the period. An open end has no date. */
const inEffect = (alias: string, { start, end }: PayPeriod): SqlClause => ({
  sql: `COALESCE(${alias}.effective_from, '') <= ?
    AND COALESCE(NULLIF(${alias}.effective_to, ''), '9999') >= ?`,
  params: [end, start],
})

function assignments(companyId: string, period: PayPeriod, one?: SqlClause) {
  const { sql, params } = and(
    {
      sql: "assignment.company_id = ? AND assignment.is_active = 1 AND assignment.status = 'ACTIVE'",
      params: [companyId],
    },
    inEffect('assignment', period),
    {
      sql: `assignment.frequency = 'MONTHLY_RECURRING'
        OR assignment.frequency = 'ONE_TIME' AND payroll_month = ? AND payroll_year = ?`,
      params: [period.month, period.year],
    },
    one,
  )
  // The component may carry other values by now: what was agreed with the employee stands in the assignment.
  return db.all<AssignedComponent & OfEmployee>(
    `SELECT assignment.employee_id, assignment.id AS assignment_id, component_id, component.code, component.name,
       component_type, nature, assignment.calculation_method, assignment.value, units_count, calculated_amount,
       is_overridden, override_reason
     FROM employee_salary_components assignment
     JOIN salary_components component ON component.id = component_id AND component.is_active = 1
     WHERE ${sql} ORDER BY assignment.created_at, assignment.rowid`,
    ...params,
  )
}

/** Taxes and insurance that everybody pays, at the rates that the company has set. */
function companyWideComponents(companyId: string, period: PayPeriod): CompanyWideComponent[] {
  const { sql, params } = inEffect('component', period)
  return db.all<CompanyWideComponent>(
    `SELECT NULL AS assignment_id, id AS component_id, code, name, component_type, nature, calculation_method,
       default_value AS value, statutory_policy_notes AS policy_notes
     FROM salary_components component
     WHERE company_id = ? AND is_active = 1 AND default_value > 0
       AND component_type IN ('STATUTORY_DEDUCTION', 'EMPLOYER_CONTRIBUTION')
       AND nature IN ('DEDUCTION', 'EMPLOYER_COST') AND ${sql}
     ORDER BY sort_order, code`,
    companyId,
    ...params,
  )
}

/** What falls due of advances that have been paid out. Instalments that were put off have a status of their own. */
function dueInstalments(companyId: string, { month, year }: PayPeriod, employee?: string | null) {
  const { sql, params } = and(
    {
      sql: 'instalment.company_id = ? AND payroll_month = ? AND payroll_year = ?',
      params: [companyId, month, year],
    },
    equal('instalment.employee_id', employee),
  )
  return db.all<PayrollInstalment & OfEmployee>(
    `SELECT instalment.*, advance.code AS advance_code, advance_type, principal_amount,
       remaining_balance AS advance_remaining_balance, auto_deduct_from_payroll
     FROM employee_advance_installments instalment JOIN employee_advances advance ON advance.id = advance_id
     WHERE ${sql} AND instalment.status IN ('SCHEDULED', 'PENDING_PAYROLL_REVIEW', 'PARTIALLY_PAID')
       AND remaining_amount > 0 AND advance.is_active = 1 AND auto_deduct_from_payroll = 1
       AND advance.status IN ('DISBURSED', 'PARTIALLY_REPAID')
     ORDER BY advance.code, installment_number`,
    ...params,
  )
}

function absentDays(companyId: string, { start, end }: PayPeriod, one?: SqlClause) {
  const { sql, params } = and(
    { sql: 'company_id = ? AND attendance_date BETWEEN ? AND ?', params: [companyId, start, end] },
    one,
  )
  return db.all<{ days: number } & OfEmployee>(
    `SELECT employee_id, COUNT(*) AS days FROM attendance_records
     WHERE ${sql} AND status = 'ABSENT' AND is_active = 1 GROUP BY employee_id`,
    ...params,
  )
}

const USUAL_MULTIPLIER = 1.5

/** By how much an hour of overtime is worth more than another one. */
export function overtimeMultiplier(companyId: string): number {
  const component = db.get<{ default_value: number }>(
    `SELECT default_value FROM salary_components
     WHERE company_id = ? AND component_type = 'OVERTIME' AND is_active = 1 ORDER BY sort_order, code`,
    companyId,
  )
  return numberOrZero(component?.default_value) || USUAL_MULTIPLIER
}
