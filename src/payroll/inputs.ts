/** Reads everything from which the pay of a month is computed. */
import { numberOrZero } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { and, equal, type SqlClause } from '../db/sql.ts'
import { DEPARTMENT_NAME, IS_EMPLOYED, ORGANISATION_JOINS, TITLE } from '../hr/people.ts'
import { unpaidDays } from './absence.ts'
import { type Eligibility, type EmployeeTraits, isEligible } from './assignments/eligibility.ts'
import type { AssignedComponent, CompanyWideComponent, DueInstallment, PayInputs } from './engine.ts'

/** The month that is paid, and the range of days that counts for it. */
export interface PayPeriod {
  month: number
  year: number
  start: string
  end: string
}

/** Which employees are paid; all current ones by default. */
interface Scope {
  department?: string | null
  employee?: string | null
  /** Selects those who were employed on this day, instead of the current ones. */
  employedOn?: string
  /** Selects those in this payroll run, unless they had left before `employedOn`. */
  runId?: string
  /** Whether days of absence are deducted. */
  withAbsence?: boolean
}

export interface PaidEmployee extends EmployeeTraits {
  id: string
  code: string
  name: string
  basic_salary: number | null
}

/** An instalment with data of its advance, for lists. */
export interface PayrollInstallment extends DueInstallment {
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
  inputs: PayInputs<PayrollInstallment>
}

interface EmployeeReference {
  employee_id: string
}

/** Everything that the pay of a month is computed from, by employee code. */
export function loadPayInputs(companyId: string, period: PayPeriod, scope: Scope = {}): Payee[] {
  const ofEmployee = equal('employee_id', scope.employee)
  const assigned = assignedComponents(companyId, period, ofEmployee)
  const installments = byEmployee(dueInstallments(companyId, period, scope.employee))
  const unpaid = scope.withAbsence ? unpaidDays(companyId, period, scope.employee) : undefined
  const companyWide = companyWideComponents(companyId, period)
  const decimals = bookDecimals(companyId)
  return selectEmployees(companyId, scope).map((employee) => ({
    employee,
    inputs: {
      basic: numberOrZero(employee.basic_salary),
      assigned: assigned.get(employee.id) ?? [],
      companyWide: companyWide.filter((component) => isEligible(employee, component)),
      installments: installments.get(employee.id) ?? [],
      unpaidDays: unpaid?.get(employee.id) ?? 0,
      decimals,
    },
  }))
}

const byEmployee = <Row extends EmployeeReference>(rows: readonly Row[]): Map<string, Row[]> =>
  Map.groupBy(rows, ({ employee_id }) => employee_id)

function selectEmployees(companyId: string, { department, employee, ...scope }: Scope): PaidEmployee[] {
  const { sql, params } = and(
    { sql: 'employee.company_id = ?', params: [companyId] },
    equal('employee.department_id', department),
    equal('employee.id', employee),
    isToBePaid(scope),
  )
  return db.all<PaidEmployee>(
    `SELECT employee.id, employee.code, employee.name, employee.basic_salary, employee.department_id,
       employee.position_id, employee.employment_type, ${DEPARTMENT_NAME} AS department_name,
       ${TITLE.register} AS job_title
     FROM employees employee ${ORGANISATION_JOINS} WHERE ${sql} ORDER BY employee.code`,
    ...params,
  )
}

function isToBePaid({ employedOn, runId }: Scope): SqlClause {
  if (employedOn === undefined) return { sql: IS_EMPLOYED, params: [] }
  return runId === undefined ? wasEmployedOn(employedOn) : isInRun(runId, employedOn)
}

/** Includes employees who have left since, because a month is often paid after its end. */
const wasEmployedOn = (day: string): SqlClause => ({
  sql: `COALESCE(hire_date, '') <= ? AND (${IS_EMPLOYED} OR (employee.status = 'TERMINATED' AND termination_date >= ?))`,
  params: [day, day],
})

/** Includes employees who were suspended after the calculation, because they had worked in the month. */
const isInRun = (runId: string, day: string): SqlClause => ({
  sql: `employee.id IN (SELECT employee_id FROM payroll_records WHERE payroll_run_id = ?)
    AND NOT (employee.status = 'TERMINATED' AND COALESCE(NULLIF(termination_date, ''), '9999') < ?)`,
  params: [runId, day],
})

/**
 * Condition for components and assignments that are in effect on any day of the period. An empty date leaves
 * that end open.
 */
export const inEffect = (alias: string, { start, end }: Pick<PayPeriod, 'start' | 'end'>): SqlClause => ({
  sql: `COALESCE(${alias}.effective_from, '') <= ?
    AND COALESCE(NULLIF(${alias}.effective_to, ''), '9999') >= ?`,
  params: [end, start],
})

/**
 * If an assignment replaces another one within the month, only the later one is paid, because months are not
 * split.
 */
const isLatest = ({ end }: PayPeriod): SqlClause => ({
  sql: `NOT EXISTS (SELECT 1 FROM employee_salary_components later
    WHERE later.company_id = assignment.company_id AND later.employee_id = assignment.employee_id
      AND later.component_id = assignment.component_id AND later.frequency = 'MONTHLY_RECURRING'
      AND later.is_active = 1 AND later.status = 'ACTIVE'
      AND later.effective_from > COALESCE(assignment.effective_from, '') AND later.effective_from <= ?)`,
  params: [end],
})

/** The assigned components that apply in a month, by employee id. */
export function assignedComponents(
  companyId: string,
  period: PayPeriod,
  condition?: SqlClause,
): Map<string, AssignedComponent[]> {
  const everyMonth = and(
    { sql: "assignment.frequency = 'MONTHLY_RECURRING'", params: [] },
    inEffect('assignment', period),
    isLatest(period),
  )
  const { sql, params } = and(
    {
      sql: "assignment.company_id = ? AND assignment.is_active = 1 AND assignment.status = 'ACTIVE'",
      params: [companyId],
    },
    {
      // One-time payments belong to their month, regardless of their dates.
      sql: `(${everyMonth.sql}) OR assignment.frequency IN ('ONE_TIME', 'ATTENDANCE_LINKED')
        AND payroll_month = ? AND payroll_year = ?`,
      params: [...everyMonth.params, period.month, period.year],
    },
    condition,
  )
  // Method and value are those of the assignment, because the component may have changed since.
  const assigned = db.all<AssignedComponent & EmployeeReference>(
    `SELECT assignment.employee_id, assignment.id AS assignment_id, component_id, component.code, component.name,
       component_type, nature, assignment.calculation_method, assignment.value, units_count, calculated_amount,
       is_overridden, is_amount_fixed, override_reason
     FROM employee_salary_components assignment
     JOIN salary_components component ON component.id = component_id AND component.is_active = 1
     WHERE ${sql} ORDER BY assignment.created_at, assignment.rowid`,
    ...params,
  )
  return byEmployee(assigned)
}

/** Taxes and insurance that apply without an assignment, at the rates set by the company. */
function companyWideComponents(companyId: string, period: PayPeriod) {
  const { sql, params } = inEffect('component', period)
  return db.all<CompanyWideComponent & Eligibility>(
    `SELECT NULL AS assignment_id, id AS component_id, code, name, component_type, nature, calculation_method,
       default_value AS value, statutory_policy_notes AS policy_notes, eligibility_scope, eligibility_filter_value
     FROM salary_components component
     WHERE company_id = ? AND is_active = 1 AND default_value > 0
       AND component_type IN ('STATUTORY_DEDUCTION', 'EMPLOYER_CONTRIBUTION')
       AND nature IN ('DEDUCTION', 'EMPLOYER_COST') AND eligibility_scope <> 'ASSIGNED_ONLY' AND ${sql}
     ORDER BY sort_order, code`,
    companyId,
    ...params,
  )
}

/**
 * The instalments of advances that are due by the end of a month, overdue ones included. Deferred ones are
 * left out. An employee who has left by then owes all remaining instalments.
 */
export const dueInstallments = (
  companyId: string,
  { month, year, end }: PayPeriod,
  employee?: string | null,
) =>
  openInstallments(companyId, employee, {
    sql: `auto_deduct_from_payroll = 1 AND (
      (payroll_year, payroll_month) <= (?, ?)
        AND installment.status IN ('SCHEDULED', 'PENDING_PAYROLL_REVIEW', 'PARTIALLY_PAID')
      OR installment.employee_id IN (SELECT id FROM employees
        WHERE company_id = ? AND status = 'TERMINATED' AND COALESCE(termination_date, '') <= ?))`,
    params: [year, month, companyId, end],
  })

/** Unpaid instalments of advances that were paid out. */
export function openInstallments(companyId: string, employee?: string | null, condition?: SqlClause) {
  const { sql, params } = and(
    equal('installment.company_id', companyId),
    equal('installment.employee_id', employee),
    condition,
  )
  return db.all<PayrollInstallment & EmployeeReference>(
    `SELECT installment.*, advance.code AS advance_code, advance_type, principal_amount,
       remaining_balance AS advance_remaining_balance, auto_deduct_from_payroll
     FROM employee_advance_installments installment JOIN employee_advances advance ON advance.id = advance_id
     WHERE ${sql} AND remaining_amount > 0 AND advance.is_active = 1
       AND advance.status IN ('DISBURSED', 'PARTIALLY_REPAID')
     ORDER BY advance.code, installment_number`,
    ...params,
  )
}

const DEFAULT_MULTIPLIER = 1.5

/** The factor for the pay of an hour of overtime. */
export function overtimeMultiplier(companyId: string): number {
  const component = db.get<{ default_value: number }>(
    `SELECT default_value FROM salary_components
     WHERE company_id = ? AND component_type = 'OVERTIME' AND is_active = 1 ORDER BY sort_order, code`,
    companyId,
  )
  return numberOrZero(component?.default_value) || DEFAULT_MULTIPLIER
}
