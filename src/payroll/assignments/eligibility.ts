import type { Employee } from '../../hr/employees/employees.ts'
import { Refusal } from '../../http/refusal.ts'
import type { SalaryComponent } from '../components/components.ts'
import type { EligibilityScope } from '../components/kinds.ts'

/** The data of an employee that decides on eligibility. */
export type EmployeeTraits = Pick<
  Employee,
  'department_id' | 'department_name' | 'position_id' | 'job_title' | 'employment_type'
>

export type Eligibility = Pick<SalaryComponent, 'eligibility_scope' | 'eligibility_filter_value'>

interface Rule {
  /** The filter values of a component for which this employee is eligible. */
  matches(employee: EmployeeTraits): readonly (string | null)[]
  refusal(employee: string, component: string): string
}

/** The scopes that exclude employees. All others allow every assignment. */
const RULES: Partial<Record<EligibilityScope, Rule>> = {
  DEPARTMENT: {
    matches: ({ department_id, department_name }) => [department_id, department_name],
    refusal: (employee, component) =>
      `الموظف (${employee}) لا ينتمي للقسم المؤهل لهذا المكون (${component}). يمكنك استخدام خيار الاستثناء الموثق عند الحاجة.`,
  },
  POSITION: {
    matches: ({ position_id, job_title }) => [position_id, job_title],
    refusal: (employee, component) =>
      `المسمى الوظيفي للموظف (${employee}) غير مؤهل لهذا المكون (${component}).`,
  },
  EMPLOYMENT_TYPE: {
    matches: ({ employment_type }) => [employment_type],
    refusal: (employee, component) => `نوع توظيف الموظف (${employee}) غير مؤهل لهذا المكون (${component}).`,
  },
}

/** The rule that excludes the employee from the component, if there is one. */
function violatedRule(employee: EmployeeTraits, component: Eligibility): Rule | undefined {
  const { eligibility_scope, eligibility_filter_value: wanted } = component
  const rule = RULES[eligibility_scope]
  return wanted && !rule?.matches(employee).includes(wanted) ? rule : undefined
}

export const isEligible = (employee: EmployeeTraits, component: Eligibility): boolean =>
  !violatedRule(employee, component)

export function assertEligible(employee: Employee, component: SalaryComponent): void {
  const rule = violatedRule(employee, component)
  if (rule) throw new Refusal(rule.refusal(employee.name, component.name))
}
