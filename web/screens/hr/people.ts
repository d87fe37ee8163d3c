/** Loads and offers the employees that a dialog can be about. */
import { isolateLeftToRight } from '../../../core/text.ts'
import type { Employee, EmployeeChoice } from '../../../src/hr/employees/employees.ts'
import { createPicker, loadRows, type Picker, type PickerSettings } from '../../kit/index.ts'
import { missingRight } from '../../shell/listRights.ts'
import { hasPermission } from '../../shell/session.ts'
import { isActive } from './lists.ts'

/** A user who may not see employees gets only the fields needed to choose one, and only current employees. */
export type Person = EmployeeChoice & Partial<Employee>

/** All employees that the user may choose from. */
export const loadPeople = (): Promise<Person[]> =>
  loadRows<Person>(hasPermission('hr.employee.view') ? 'employees' : 'employees/choices')

/** Current employees. A list that cannot be loaded counts as empty. */
export async function loadStaff(): Promise<Person[]> {
  const rows = await loadPeople()
  return rows.filter((employee) => isActive(employee) && employee.status !== 'TERMINATED')
}

/**
 * Current employees, followed by former ones with a known last working day, because attendance can be
 * recorded up to that day.
 */
export async function loadStaffWithLeavers(): Promise<Person[]> {
  const rows = await loadPeople()
  const hasLeft = ({ status }: Person) => status === 'TERMINATED'
  const leavers = rows.filter((employee) => hasLeft(employee) && employee.termination_date)
  return [...rows.filter((employee) => isActive(employee) && !hasLeft(employee)), ...leavers]
}

const lastDay = ({ status, termination_date }: Person): string | null =>
  status === 'TERMINATED' && termination_date ? `آخر يوم عمل: ${termination_date}` : null

export const employeePicker = (
  rows: readonly Person[],
  onChoose?: (employee: Person | null) => void,
  settings: Partial<PickerSettings<Person>> = {},
): Picker<Person> =>
  createPicker<Person>({
    id: 'employee_id',
    placeholder: `اضغط للبحث بكود الموظف (${isolateLeftToRight('EMP-...')}) أو الاسم (عربي / English)...`,
    noMatchText: missingRight('tenant/employees/choices') ?? 'لا يوجد موظفون مطابقون للبحث',
    rows,
    show: (employee) => {
      const { id, name, code, name_en, department_name, position_title, phone, national_id } = employee
      const notes = [lastDay(employee), name_en, department_name, position_title, phone]
      return { id, name, code, numbers: [phone, national_id], note: notes.filter(Boolean).join(' | ') }
    },
    onChoose,
    ...settings,
  })

export const EMPLOYEE_REQUIRED = 'يرجى اختيار الموظف أولاً.'
