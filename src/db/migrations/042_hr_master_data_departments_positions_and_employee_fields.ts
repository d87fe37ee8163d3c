import { repairColumns } from '../columnRepairs.ts'
import { ensureIndexes } from '../schema.ts'
import { ADMINISTRATOR, addRights, GENERAL_MANAGER, HR } from './rights.ts'
import { withFailureLog } from './withFailureLog.ts'

export const v42 = withFailureLog({
  version: 42,
  name: '042_hr_master_data_departments_positions_and_employee_fields',
  description: 'Departments, positions and the full record of employees',
  up(connection) {
    // `departments` and `positions` exist by now, so the columns of `employees` that
    // refer to them can be added.
    repairColumns(connection)
    ensureIndexes(connection, { name: 'departments', indexes: ['idx_departments_mgr (manager_id)'] })
    ensureIndexes(connection, {
      name: 'employees',
      indexes: [
        'idx_employees_dept (department_id)',
        'idx_employees_pos (position_id)',
        'idx_employees_mgr (manager_id)',
        'idx_employees_nat (company_id, national_id)',
      ],
    })
    addRights(
      connection,
      {
        'hr.position.view': 'Grants permission to view job positions within HR',
        'hr.position.create': 'Grants permission to create job positions within HR',
        'hr.position.edit': 'Grants permission to edit job positions within HR',
        'hr.position.delete': 'Grants permission to delete job positions within HR',
        'hr.employee.print': 'Grants permission to print employee records and dossier in HR',
      },
      [ADMINISTRATOR, GENERAL_MANAGER, HR],
    )
  },
})
