/** How rows that are about an employee find him, his department and his position. */
export const employeeJoins = (employeeId: string): string =>
  `JOIN employees employee ON employee.id = ${employeeId} ${PLACE_JOINS}`

export const PLACE_JOINS = `LEFT JOIN departments department ON department.id = employee.department_id
  LEFT JOIN positions position ON position.id = employee.position_id`

export const DEPARTMENT_NAME = "COALESCE(department.name, NULLIF(employee.department, ''), 'عام')"

/** The register goes by the title that a person bears, attendance and leave by the position that he holds. */
export const TITLE = {
  register: "COALESCE(NULLIF(employee.job_title, ''), position.title, NULLIF(employee.position, ''), 'موظف')",
  attendance:
    "COALESCE(position.title, NULLIF(employee.position, ''), NULLIF(employee.job_title, ''), 'موظف')",
}

/** What lists of attendance and leave say of the employee. */
export interface EmployeeColumns {
  employee_name: string
  employee_name_en: string | null
  employee_code: string
  department_id: string | null
  department_name: string
  position_title: string
}

/** The same in a query that has `employeeJoins`. */
export const EMPLOYEE_COLUMNS = `employee.name AS employee_name, employee.name_en AS employee_name_en,
  employee.code AS employee_code, employee.department_id, ${DEPARTMENT_NAME} AS department_name,
  ${TITLE.attendance} AS position_title`
