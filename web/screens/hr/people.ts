/** The employees that a dialog can be about. */
import type { Employee } from '../../../src/hr/employees/employees.ts'
import { createPicker, loadRows, type Picker } from '../../kit/index.ts'
import { missingRight } from '../../shell/lists.ts'
import { isActive } from './lists.ts'

/** Those who work here. A list that cannot be loaded counts as empty. */
export async function loadStaff(): Promise<Employee[]> {
  const rows = await loadRows<Employee>('employees')
  return rows.filter((employee) => isActive(employee) && employee.status !== 'TERMINATED')
}

export const employeePicker = (
  rows: readonly Employee[],
  onChoose?: (employee: Employee | null) => void,
): Picker<Employee> =>
  createPicker<Employee>({
    id: 'employee_id',
    placeholder: 'اضغط للبحث بكود الموظف (EMP-...) أو الاسم (عربي / English)...',
    nothing: missingRight('tenant/employees') ?? 'لا يوجد موظفون مطابقون للبحث',
    rows,
    show: ({ id, name, code, name_en, department_name, position_title, phone }) => ({
      id,
      name,
      code,
      note: [name_en, department_name, position_title, phone].filter(Boolean).join(' | '),
    }),
    onChoose,
  })

export const NOBODY = 'يرجى اختيار الموظف أولاً.'
