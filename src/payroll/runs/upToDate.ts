import { Refusal } from '../../http/refusal.ts'
import { loadPayInputs, overtimeMultiplier } from '../inputs.ts'
import { adjustmentsIn } from './calculation.ts'
import { assertStillOwed } from './deductions.ts'
import { paidByHand } from './paidByHand.ts'
import { type PayrollBreakdown, type PayrollRecord, readBreakdown, recordedPay } from './records.ts'
import { type NamedRecord, type PayrollRun, paidPeriod } from './runs.ts'

const CALCULATE_AGAIN_TEXT = 'يلزم إعادة احتساب المسير.'

/**
 * Refuses a run if a new calculation would pay one of its employees differently, for example because an
 * absence was corrected since. A new basic salary does not count: it applies from the next month.
 */
export function assertUpToDate(run: PayrollRun, records: readonly NamedRecord[]): void {
  assertStillOwed(records, CALCULATE_AGAIN_TEXT)
  const withAbsence = run.include_attendance_deductions === 1
  const scope = { runId: run.id, employedOn: run.pay_period_end, withAbsence }
  const payees = loadPayInputs(run.company_id, paidPeriod(run), scope)
  const inputsOf = new Map(payees.map(({ employee, inputs }) => [employee.id, inputs]))
  const byHand = paidByHand(run)
  const adjustments = adjustmentsIn(run)
  const multiplier = overtimeMultiplier(run.company_id)
  const changed = records.find((record) => {
    const { employee_id: id, basic_salary: basic } = record
    const inputs = inputsOf.get(id)
    if (!inputs) return true
    const now = { ...inputs, basic, paidByHand: byHand.get(id) }
    return itemsOf(record) !== itemsOf(recordedPay(now, adjustments.get(id) ?? [], multiplier))
  })
  if (changed)
    throw new Refusal(
      `${changed.employee_name}: تغيرت بنود راتبه عن هذا الشهر منذ احتساب المسير، لذلك ${CALCULATE_AGAIN_TEXT}`,
    )
}

/** The parts of the pay in a form that can be compared, because their names and order may change. */
function itemsOf(record: Pick<PayrollRecord, 'breakdown_json'>): string {
  const breakdown: Partial<PayrollBreakdown> = readBreakdown(record) ?? {}
  const { earnings = [], deductions = [], employer_costs = [] } = breakdown
  return [...earnings, ...deductions, ...employer_costs]
    .map((line) => `${line.component_id ?? line.installment_id ?? line.code} ${line.amount}`)
    .sort()
    .join()
}
