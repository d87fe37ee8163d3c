import type { Employee } from '../../hr/employees/employees.ts'
import { Refusal } from '../../http/refusal.ts'
import type { SalaryComponent } from '../components/components.ts'
import type { EligibilityScope } from '../components/kinds.ts'

interface Rule {
  /** What the component may name for this employee to be meant. */
  matches(employee: Employee): readonly (string | null)[]
  refusal(employee: string, component: string): string
}

/** The scopes that leave somebody out. The others let everybody have what he is given. */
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

export function assertEligible(employee: Employee, component: SalaryComponent): void {
  const { eligibility_scope, eligibility_filter_value: wanted, name } = component
  const rule = RULES[eligibility_scope]
  if (!rule || !wanted || rule.matches(employee).includes(wanted)) return
  throw new Refusal(rule.refusal(employee.name, name))
}
