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

/** The same, and after them those of whom it is known until when they worked: attendance is recorded up to that day. */
export async function loadAttendants(): Promise<Employee[]> {
  const rows = await loadRows<Employee>('employees')
  const hasLeft = ({ status }: Employee) => status === 'TERMINATED'
  const leavers = rows.filter((employee) => hasLeft(employee) && employee.termination_date)
  return [...rows.filter((employee) => isActive(employee) && !hasLeft(employee)), ...leavers]
}

const lastDay = ({ status, termination_date }: Employee): string | null =>
  status === 'TERMINATED' && termination_date ? `آخر يوم عمل: ${termination_date}` : null

export const employeePicker = (
  rows: readonly Employee[],
  onChoose?: (employee: Employee | null) => void,
): Picker<Employee> =>
  createPicker<Employee>({
    id: 'employee_id',
    placeholder: 'اضغط للبحث بكود الموظف (EMP-...) أو الاسم (عربي / English)...',
    nothing: missingRight('tenant/employees') ?? 'لا يوجد موظفون مطابقون للبحث',
    rows,
    show: (employee) => {
      const { id, name, code, name_en, department_name, position_title, phone, national_id } = employee
      const notes = [lastDay(employee), name_en, department_name, position_title, phone]
      return { id, name, code, numbers: [phone, national_id], note: notes.filter(Boolean).join(' | ') }
    },
    onChoose,
  })

export const NOBODY = 'يرجى اختيار الموظف أولاً.'
