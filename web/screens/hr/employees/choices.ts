/** The options in the form of an employee. */
import { EMPLOYEE_STATES, EMPLOYMENT_TYPES } from '../../../../core/choices.ts'
import type { Employee } from '../../../../src/hr/employees/employees.ts'
import type { Master } from '../../../../src/hr/organisation/lists.ts'
import type { WorkShift } from '../../../../src/hr/shifts/shifts.ts'
import {
  type Choice,
  codedChoices,
  type Html,
  loadRows,
  namedChoices,
  type Picker,
  selectOptions,
} from '../../../kit/index.ts'
import { isActive } from '../lists.ts'
import { employeePicker, loadPeople, type Person } from '../people.ts'

/** The types that the server knows. Other types that are already stored are kept. */
export const EMPLOYMENT_CHOICES = namedChoices(EMPLOYMENT_TYPES)

export const employmentText = (type: string | null): string =>
  type ? (EMPLOYMENT_CHOICES.find(({ id }) => id === type)?.name ?? type) : 'دوام كامل'

export const CONTRACT_TYPES: readonly Choice[] = [
  { id: 'محدد المدة', name: 'عقد محدد المدة' },
  { id: 'غير محدد المدة', name: 'عقد غير محدد المدة' },
  { id: 'موسمي / إنجاز مهمة', name: 'موسمي / إنجاز مهمة' },
]

export const STATUSES = codedChoices(EMPLOYEE_STATES)

export type Link = 'department_id' | 'position_id' | 'shift_id'

/** The options of each select, and the picker for the manager. */
export type Offered = Record<Link, Html> & { manager: Picker<Person> }

/**
 * The current links of an employee stay selectable, even if the user may not read the lists that they belong
 * to.
 */
export async function loadChoices(stored?: Employee): Promise<Offered> {
  const [departments, positions, employees, shifts] = await Promise.all([
    loadRows<Master>('departments'),
    loadRows<Master>('positions'),
    loadPeople(),
    loadRows<WorkShift>('work-shifts'),
  ])
  const offer = <T extends { id: string; is_active?: unknown }>(
    rows: T[],
    name: (row: T) => string,
    chosen: string | null | undefined,
    storedName: string | null | undefined,
    none: string,
  ) =>
    selectOptions(
      rows
        .filter((row) => isActive(row) || row.id === chosen)
        .map((row) => ({ id: row.id, name: name(row) })),
      { stored: chosen, storedName: storedName ?? undefined, none },
    )
  const times = ({ start_time, end_time }: WorkShift) => `(${start_time || '09:00'} - ${end_time || '17:00'})`
  const ownShift = stored ? stored.shift_id : shifts.find((shift) => shift.is_default && isActive(shift))?.id
  return {
    department_id: offer(
      departments,
      ({ name, code }) => `${name} (${code})`,
      stored?.department_id,
      stored?.department_name,
      stored ? '-- عام / بدون قسم --' : '-- اختر القسم الإداري --',
    ),
    position_id: offer(
      positions,
      ({ title, code }) => `${title} (${code})`,
      stored?.position_id,
      stored?.position_title,
      stored ? '-- غير محدد --' : '-- اختر المسمى الوظيفي --',
    ),
    manager: employeePicker(
      employees.filter((employee) => isActive(employee) && employee.id !== stored?.id),
      undefined,
      {
        id: 'manager_id',
        placeholder: '-- بدون مدير مباشر --',
        stored: stored?.manager_id ? { id: stored.manager_id, name: stored.manager_name ?? '' } : null,
      },
    ),
    shift_id: offer(
      shifts,
      (shift) => `${shift.name} ${times(shift)}`,
      ownShift,
      stored?.shift_name,
      stored ? '-- الوردية الافتراضية --' : '-- الوردية الافتراضية للشركة --',
    ),
  }
}
