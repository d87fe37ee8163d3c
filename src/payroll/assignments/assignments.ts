import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, type SqlClause } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import { EMPLOYEE_COLUMNS, type EmployeeColumns, employeeJoins } from '../../hr/people.ts'
import { unlessAll } from '../../hr/requests.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureDefaultSalaryComponents, type SalaryComponent } from '../components/components.ts'
import type { CalculationMethod, Frequency } from '../components/kinds.ts'

/** A salary component assigned to an employee, with a value of its own. */
export interface AssignmentRow {
  id: string
  company_id: string
  employee_id: string
  component_id: string
  calculation_method: CalculationMethod
  value: number
  units_count: number
  calculated_amount: number
  frequency: Frequency
  payroll_month: number | null
  payroll_year: number | null
  effective_from: string | null
  effective_to: string | null
  status: AssignmentStatus
  is_overridden: number
  is_amount_fixed: number
  override_reason: string | null
  overridden_by: string | null
  overridden_at: string | null
  notes: string | null
  is_active: number
  created_by: string | null
  created_at: string
  updated_at: string
}

/** Payroll pays active assignments. Suspended ones can be resumed; reversed ones are history. */
export const ASSIGNMENT_STATUSES = ['ACTIVE', 'SUSPENDED', 'REVERSED'] as const
export type AssignmentStatus = (typeof ASSIGNMENT_STATUSES)[number]

type ComponentColumns = Pick<
  SalaryComponent,
  | 'component_type'
  | 'nature'
  | 'is_variable'
  | 'is_taxable'
  | 'is_statutory'
  | 'expense_account_id'
  | 'expense_account_code'
  | 'expense_account_name'
  | 'liability_account_id'
  | 'liability_account_code'
  | 'liability_account_name'
>

export interface Assignment extends AssignmentRow, EmployeeColumns, ComponentColumns {
  employee_basic_salary: number
  component_code: string
  component_name: string
  component_name_en: string | null
}

const SEARCHED = [
  'employee.name',
  'employee.name_en',
  'employee.code',
  'component.name',
  'component.code',
  'assignment.notes',
]

/** Assignments by employee. Reversed ones are included only on request. */
export function getEmployeeSalaryComponents(ctx: Ctx, filters: Ctx['query']): Assignment[] {
  checkHrPermission(ctx, 'getEmployeeSalaryComponents')
  ensureDefaultSalaryComponents(ctx.companyId)
  const { employee_id, department_id, component_id, component_type, nature, status, search } = filters
  const present = { sql: "assignment.is_active = 1 AND assignment.status <> 'REVERSED'", params: [] }
  return readAssignments(
    ctx.companyId,
    and(
      filters.include_reversed === '1' ? undefined : present,
      equal('assignment.employee_id', employee_id),
      equal('employee.department_id', department_id),
      equal('assignment.component_id', component_id),
      equal('component.component_type', unlessAll(component_type)),
      equal('component.nature', unlessAll(nature)),
      equal('assignment.status', unlessAll(status)),
      containing(SEARCHED, textOf(search)),
    ),
  )
}

export const getEmployeeSalaryComponent = (companyId: string, id: string): Assignment | undefined =>
  readAssignments(companyId, { sql: 'assignment.id = ?', params: [id] })[0]

function readAssignments(companyId: string, condition: SqlClause): Assignment[] {
  const { sql, params } = and(equal('assignment.company_id', companyId), condition)
  return db.all<Assignment>(
    `SELECT assignment.*, ${EMPLOYEE_COLUMNS}, employee.basic_salary AS employee_basic_salary,
       component.code AS component_code, component.name AS component_name,
       component.name_en AS component_name_en, component.component_type, component.nature,
       component.is_variable, component.is_taxable, component.is_statutory,
       component.expense_account_id, expense.code AS expense_account_code,
       expense.name_ar AS expense_account_name, component.liability_account_id,
       liability.code AS liability_account_code, liability.name_ar AS liability_account_name
     FROM employee_salary_components assignment ${employeeJoins('assignment.employee_id')}
     JOIN salary_components component ON component.id = assignment.component_id
     LEFT JOIN accounts expense ON expense.id = component.expense_account_id
     LEFT JOIN accounts liability ON liability.id = component.liability_account_id
     WHERE ${sql}
     ORDER BY employee.code, component.sort_order, assignment.created_at DESC, assignment.rowid DESC`,
    ...params,
  )
}
