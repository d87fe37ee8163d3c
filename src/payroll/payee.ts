import { type Employee, getEmployee } from '../hr/employees/employees.ts'
import { Refusal } from '../http/refusal.ts'

interface PayeeRefusals {
  missing: string
  /** He no longer works here. */
  inactive(name: string): string
}

/** Somebody who is paid by the company today, or the refusal. He has an account in the books after this. */
export function activePayee(companyId: string, id: string, { missing, inactive }: PayeeRefusals): Employee {
  const employee = getEmployee(companyId, id)
  if (!employee) throw new Refusal(missing)
  if (employee.status === 'TERMINATED' || !employee.is_active) throw new Refusal(inactive(employee.name))
  return employee
}
