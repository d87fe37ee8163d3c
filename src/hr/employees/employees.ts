import { nowUtc } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, containing, type SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { ensureEmployeeAccount } from '../../ledger/chart/linked.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { accountMovements } from '../../ledger/journal/days.ts'
import { DEPARTMENT_NAME, ORGANISATION_JOINS, TITLE } from '../people.ts'

export interface EmployeeRow {
  id: string
  company_id: string
  code: string
  name: string
  first_name: string | null
  last_name: string | null
  name_en: string | null
  national_id: string
  phone: string
  email: string
  address: string | null
  department_id: string | null
  department: string
  position_id: string | null
  position: string
  job_title: string
  manager_id: string | null
  shift_id: string | null
  account_id: string | null
  basic_salary: number
  hire_date: string
  employment_type: string
  contract_type: string
  contract_start_date: string | null
  contract_end_date: string | null
  work_location: string
  status: 'ACTIVE' | 'ON_LEAVE' | 'TERMINATED' | 'SUSPENDED'
  is_active: number
  termination_date: string | null
  termination_reason: string | null
  notes: string | null
  documents: string | null
  created_at: string
  updated_at: string
}

/**
 * The columns visible to everyone who may see employees. A column meant only for staff managers must not be
 * added.
 */
export const EMPLOYEE_LIST_COLUMNS =
  `id company_id code name national_id phone email department position basic_salary hire_date
  status created_at updated_at first_name last_name job_title account_id name_en address manager_id work_location
  employment_type contract_start_date contract_end_date contract_type termination_date termination_reason notes documents
  is_active department_id position_id shift_id`
    .split(/\s+/)
    .map((column) => `employee.${column}`)
    .join(', ')

/** An employee with the names of linked records. Title and department are never empty. */
export interface Employee extends EmployeeRow {
  employee_code: string
  position_title: string
  position_code: string | null
  department_name: string
  department_code: string | null
  manager_name: string | null
  manager_code: string | null
  shift_name: string | null
  shift_code: string | null
  shift_start_time: string | null
  shift_end_time: string | null
  account_code: string | null
  account_name: string | null
  /** What the company owes the employee in the effective fiscal year, by the ledger. */
  account_balance: number
}

const SEARCHED =
  `employee.name employee.name_en employee.code employee.national_id employee.phone employee.email
  employee.department department.name department.code employee.position position.title position.code
  account.code manager.name`.split(/\s+/)

/** All employees, the latest first, or those whose data contains a text. */
export function getEmployees(companyId: string, search?: string): Employee[] {
  linkAccounts(companyId)
  return readEmployees(companyId, containing(SEARCHED, textOf(search)))
}

/** For entering attendance and leave; also for users who may see no other data of employees. */
export type EmployeeChoice = Pick<Employee, 'id' | 'code' | 'name' | 'department_name' | 'shift_id'>

export const getEmployeeChoices = (companyId: string): EmployeeChoice[] =>
  db.all<EmployeeChoice>(
    `SELECT employee.id, employee.code, employee.name, ${DEPARTMENT_NAME} AS department_name, employee.shift_id
     FROM employees employee ${ORGANISATION_JOINS}
     WHERE employee.company_id = ? AND employee.is_active <> 0 AND employee.status <> 'TERMINATED'
     ORDER BY employee.name`,
    companyId,
  )

export function getEmployee(companyId: string, id: string): Employee | undefined {
  const condition = { sql: 'employee.id = ?', params: [id] }
  linkAccounts(companyId, condition)
  return readEmployees(companyId, condition)[0]
}

/** The data of an employee's printed file. */
export function getEmployeePrintData({ companyId, company }: Ctx, id: string) {
  const employee = getEmployee(companyId, id)
  if (!employee) throw new Refusal('سجل الموظف غير موجود.')
  return { company: company ?? {}, employee, generatedAt: nowUtc() }
}

/**
 * Creates missing ledger accounts of employees when they are read. If that fails, the employee is returned
 * without one.
 */
function linkAccounts(companyId: string, condition?: SqlClause): void {
  const { sql, params } = and({ sql: 'employee.company_id = ?', params: [companyId] }, condition)
  const unlinked = db.all<{ id: string }>(
    `SELECT employee.id FROM employees employee
     LEFT JOIN accounts account ON account.id = employee.account_id AND account.company_id = employee.company_id
     WHERE ${sql} AND account.id IS NULL`,
    ...params,
  )
  for (const { id } of unlinked) {
    try {
      db.savepoint(() => ensureEmployeeAccount(companyId, id))
    } catch (error) {
      console.warn(`[HR] Employee ${id} has got no account:`, error)
    }
  }
}

function readEmployees(companyId: string, condition?: SqlClause): Employee[] {
  const { sql, params } = and({ sql: 'employee.company_id = ?', params: [companyId] }, condition)
  const found = db.all<Omit<Employee, 'account_balance'>>(
    `SELECT ${EMPLOYEE_LIST_COLUMNS}, employee.code AS employee_code,
       ${TITLE.register} AS job_title, ${TITLE.register} AS position_title, ${TITLE.register} AS position,
       position.code AS position_code, department.code AS department_code,
       ${DEPARTMENT_NAME} AS department_name, ${DEPARTMENT_NAME} AS department,
       manager.name AS manager_name, manager.code AS manager_code,
       shift.name AS shift_name, shift.code AS shift_code,
       shift.start_time AS shift_start_time, shift.end_time AS shift_end_time,
       account.code AS account_code, account.name_ar AS account_name
     FROM employees employee ${ORGANISATION_JOINS}
     LEFT JOIN employees manager ON manager.id = employee.manager_id
     LEFT JOIN work_shifts shift ON shift.id = employee.shift_id
     LEFT JOIN accounts account ON account.id = employee.account_id
     WHERE ${sql} ORDER BY employee.created_at DESC, employee.code`,
    ...params,
  )
  const moved = accountMovements(companyId, {
    year: getEffectiveFiscalYear(companyId),
    accountIds: found.flatMap(({ account_id }) => account_id ?? []),
  })
  const decimals = bookDecimals(companyId)
  return found.map((employee) => {
    const { debit, credit } = moved.get(employee.account_id ?? '') ?? { debit: 0, credit: 0 }
    return { ...employee, ...namesOf(employee), account_balance: round(credit - debit, decimals) }
  })
}

/** Given and family name. If they are missing, the first word of the full name and the rest. */
export function namesOf({
  name,
  first_name,
  last_name,
}: Pick<EmployeeRow, 'name' | 'first_name' | 'last_name'>): { first_name: string; last_name: string } {
  const [first = '', ...others] = textOf(name).split(/\s+/)
  return { first_name: first_name || first, last_name: last_name || others.join(' ') }
}
