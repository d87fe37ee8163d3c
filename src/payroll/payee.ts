import { type Employee, getEmployee } from '../hr/employees/employees.ts'
import { Refusal } from '../http/refusal.ts'

interface PayeeRefusals {
  missing: string
  /** The refusal for an employee who no longer works for the company. */
  inactive(name: string): string
}

/**
 * Refuses an employee who is not active. The returned one has a ledger account, because `getEmployee` creates
 * a missing one.
 */
export function activePayee(companyId: string, id: string, { missing, inactive }: PayeeRefusals): Employee {
  const employee = getEmployee(companyId, id)
  if (!employee) throw new Refusal(missing)
  if (employee.status === 'TERMINATED' || !employee.is_active) throw new Refusal(inactive(employee.name))
  return employee
}
