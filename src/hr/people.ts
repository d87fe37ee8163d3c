/** SQL joins from a row to its employee, and to the employee's department and position. */
export const employeeJoins = (employeeId: string): string =>
  `JOIN employees employee ON employee.id = ${employeeId} ${ORGANISATION_JOINS}`

export const ORGANISATION_JOINS = `LEFT JOIN departments department ON department.id = employee.department_id
  LEFT JOIN positions position ON position.id = employee.position_id`

export const IS_EMPLOYED = "employee.is_active = 1 AND employee.status IS NOT 'TERMINATED'"

export const DEPARTMENT_NAME = "COALESCE(department.name, NULLIF(employee.department, ''), 'عام')"

/**
 * SQL for an employee's title. `register` prefers the personal job title, `attendance` that of the position.
 */
export const TITLE = {
  register: "COALESCE(NULLIF(employee.job_title, ''), position.title, NULLIF(employee.position, ''), 'موظف')",
  attendance:
    "COALESCE(position.title, NULLIF(employee.position, ''), NULLIF(employee.job_title, ''), 'موظف')",
}

/** Data of the employee in lists of attendance and leave. */
export interface EmployeeColumns {
  employee_name: string
  employee_name_en: string | null
  employee_code: string
  department_id: string | null
  department_name: string
  position_title: string
}

/** SQL for `EmployeeColumns`; the query needs `employeeJoins`. */
export const EMPLOYEE_COLUMNS = `employee.name AS employee_name, employee.name_en AS employee_name_en,
  employee.code AS employee_code, employee.department_id, ${DEPARTMENT_NAME} AS department_name,
  ${TITLE.attendance} AS position_title`
