import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import type { AnyRow } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Actor } from '../access.ts'
import { EMPLOYEE_LIST_COLUMNS, type EmployeeRow } from '../employees/employees.ts'
import { ORGANISATION_JOINS } from '../people.ts'
import { unlessAll } from '../requests.ts'
import { buildReport, type ReportFilters, shareOf, sumOf } from './report.ts'

/** An employee with the data of linked records; null if there are none. */
export interface RegisteredEmployee extends EmployeeRow {
  department_name: string | null
  department_code: string | null
  position_title: string | null
  account_code: string | null
  account_name: string | null
  account_balance: number
  manager_name: string | null
}

export function getEmployeeRegisterReport(companyId: string, filters: ReportFilters = {}, actor?: Actor) {
  return buildReport(companyId, 'getEmployeeRegisterReport', actor, (decimals) => {
    const searched = ['name', 'code', 'national_id', 'phone'].map((column) => `employee.${column}`)
    const employees = readRegister(
      companyId,
      and(
        equal('employee.status', unlessAll(filters.status)),
        equal('employee.department_id', filters.department_id),
        equal('employee.position_id', filters.position_id),
        equal('employee.employment_type', unlessAll(filters.employment_type)),
        containing([...searched, 'account.code'], textOf(filters.search)),
      ),
    )
    const { active_count, on_leave_count, terminated_count } = countStates(employees)
    const total = sumOf(employees, 'basic_salary')
    const summary = {
      total_count: employees.length,
      active_count,
      on_leave_count,
      terminated_count,
      total_basic_salary: round(total, decimals),
      average_basic_salary: employees.length > 0 ? round(total / employees.length, decimals) : 0,
    }
    return { employees, summary, filters }
  })
}

function readRegister(companyId: string, condition: SqlClause): RegisteredEmployee[] {
  const { sql, params } = and({ sql: 'employee.company_id = ?', params: [companyId] }, condition)
  return db.all<RegisteredEmployee>(
    `SELECT ${EMPLOYEE_LIST_COLUMNS}, department.name AS department_name, department.code AS department_code,
       position.title AS position_title, account.code AS account_code, account.name_ar AS account_name,
       COALESCE(account.balance, 0) AS account_balance, manager.name AS manager_name
     FROM employees employee ${ORGANISATION_JOINS}
     LEFT JOIN accounts account ON account.id = employee.account_id
     LEFT JOIN employees manager ON manager.id = employee.manager_id
     WHERE ${sql} ORDER BY employee.code`,
    ...params,
  )
}

/** An employee's salary components, payroll records, advances, leave and audit log. */
export function getEmployeeHistoryReport(companyId: string, employeeId: string, actor?: Actor) {
  return buildReport(companyId, 'getEmployeeHistoryReport', actor, () => {
    const [found] = readRegister(companyId, { sql: 'employee.id = ?', params: [employeeId] })
    if (!found) throw new Refusal('الموظف غير موجود.')
    const { department_code, ...employee } = found
    const readOf = (sql: string) => db.all(sql, companyId, employeeId)
    const components = readOf(
      `SELECT own.*, component.name AS component_name, component.code AS component_code,
         component.component_type, component.nature
       FROM employee_salary_components own LEFT JOIN salary_components component ON component.id = own.component_id
       WHERE own.company_id = ? AND own.employee_id = ? ORDER BY own.created_at DESC, own.rowid DESC`,
    )
    const payroll = readOf(
      `SELECT record.*, run.code AS run_code, run.title AS run_title, run.status AS run_status,
         run.payment_date AS run_payment_date
       FROM payroll_records record JOIN payroll_runs run ON run.id = record.payroll_run_id
       WHERE record.company_id = ? AND record.employee_id = ? ORDER BY record.year DESC, record.month DESC`,
    )
    const leaves = readOf(
      `SELECT request.*, type.name AS leave_type_name
       FROM leave_requests request LEFT JOIN leave_types type ON type.id = request.leave_type_id
       WHERE request.company_id = ? AND request.employee_id = ? ORDER BY request.start_date DESC LIMIT 20`,
    )
    const logs = readOf(
      `SELECT * FROM hr_compensation_audit_logs WHERE company_id = ? AND ? IN (employee_id, entity_id)
       ORDER BY created_at DESC, rowid DESC LIMIT 30`,
    )
    return {
      employee,
      compensation_profile: { basic_salary: employee.basic_salary },
      components,
      salary_components: components,
      advances: advancesOf(companyId, employeeId),
      payrollHistory: payroll,
      payroll_records: payroll,
      leaves,
      auditLogs: logs,
      audit_logs: logs,
    }
  })
}

function advancesOf(companyId: string, employeeId: string) {
  const advances = db.all<AnyRow & { id: string }>(
    `SELECT * FROM employee_advances WHERE company_id = ? AND employee_id = ?
     ORDER BY created_at DESC, rowid DESC`,
    companyId,
    employeeId,
  )
  const installments = Map.groupBy(
    db.all<AnyRow & { advance_id: string }>(
      `SELECT installment.* FROM employee_advances advance
       JOIN employee_advance_installments installment ON installment.advance_id = advance.id
       WHERE advance.company_id = ? AND advance.employee_id = ? ORDER BY installment.installment_number`,
      companyId,
      employeeId,
    ),
    ({ advance_id }) => advance_id,
  )
  return advances.map((advance) => ({ ...advance, installments: installments.get(advance.id) ?? [] }))
}

interface CountedEmployee {
  status: string
  employment_type: string | null
  basic_salary: number
  department_id: string | null
  department_name: string
  position_title: string
}

/** The number of employees by department, position and employment type. */
export function getHeadcountReport(companyId: string, _filters: ReportFilters = {}, actor?: Actor) {
  return buildReport(companyId, 'getHeadcountReport', actor, (decimals) => {
    const heads = db.all<CountedEmployee>(
      `SELECT employee.status, employee.employment_type, employee.basic_salary, employee.department_id,
         COALESCE(department.name, 'عام') AS department_name,
         COALESCE(position.title, employee.job_title, 'موظف') AS position_title
       FROM employees employee ${ORGANISATION_JOINS} WHERE employee.company_id = ? ORDER BY employee.code`,
      companyId,
    )
    const salaries = sumOf(heads, 'basic_salary')
    const departments = groupsOf(heads, ({ department_name }) => department_name)
      .map(([name, members]) =>
        departmentFigures(name, members, { headcount: heads.length, salaries, decimals }),
      )
      .sort((a, b) => b.headcount - a.headcount)
    const { active_count, on_leave_count, terminated_count } = countStates(heads)
    return {
      summary: {
        total_employees: heads.length,
        total_headcount: heads.length,
        departments_count: departments.length,
        active_headcount: active_count,
        on_leave_headcount: on_leave_count,
        terminated_headcount: terminated_count,
        total_basic_salary: round(salaries, decimals),
        total_monthly_basic: round(salaries, decimals),
        average_salary: heads.length > 0 ? round(salaries / heads.length, decimals) : 0,
      },
      rows: departments,
      byDepartment: departments,
      byPosition: groupsOf(heads, ({ position_title }) => position_title)
        .map(([position_title, members]) => ({
          position_title,
          headcount: members.length,
          total_basic_salary: salariesOf(members, decimals),
          percentage: shareOf(members.length, heads.length),
        }))
        .sort((a, b) => b.headcount - a.headcount),
      byEmploymentType: groupsOf(heads, ({ employment_type }) => employment_type || 'FULL_TIME').map(
        ([employment_type, members]) => ({
          employment_type,
          count: members.length,
          percentage: shareOf(members.length, heads.length),
        }),
      ),
    }
  })
}

const groupsOf = (
  heads: readonly CountedEmployee[],
  key: (head: CountedEmployee) => string,
): [string, CountedEmployee[]][] => [...Map.groupBy(heads, key)]

/** Rounded after each employee, as amounts are stored. */
const salariesOf = (members: readonly CountedEmployee[], decimals: number): number =>
  members.reduce((sum, { basic_salary }) => round(sum + numberOrZero(basic_salary), decimals), 0)

/** Totals over all employees. */
interface CompanyTotals {
  headcount: number
  salaries: number
  decimals: number
}

function departmentFigures(
  name: string,
  members: CountedEmployee[],
  { headcount, salaries, decimals }: CompanyTotals,
) {
  const total_basic_salary = salariesOf(members, decimals)
  const percentage = shareOf(members.length, headcount)
  return {
    department_name: name,
    department_id: members[0]?.department_id ?? null,
    total_headcount: members.length,
    headcount: members.length,
    ...countStates(members),
    total_basic_salary,
    total_basic: total_basic_salary,
    percentage,
    headcount_percentage: percentage,
    salary_percentage: shareOf(total_basic_salary, salaries),
  }
}

function countStates(people: readonly { status: string }[]) {
  const count = (state: string) => people.filter(({ status }) => status === state).length
  return {
    active_count: count('ACTIVE'),
    on_leave_count: count('ON_LEAVE'),
    terminated_count: count('TERMINATED'),
  }
}
