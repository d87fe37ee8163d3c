/** Deductions for advances, from the calculation of pay to its posting. */
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { repayAdvance } from '../advances/repayment.ts'
import { type PayrollRecord, readBreakdown } from './records.ts'

type RecordWithDeductions = Pick<PayrollRecord, 'id' | 'advance_deductions' | 'breakdown_json'>

function advancesOf(record: RecordWithDeductions) {
  if (record.advance_deductions <= 0) return []
  const breakdown = readBreakdown(record)
  if (!breakdown) throw new Error(`Payroll record ${record.id} does not say what it has deducted.`)
  return breakdown.advances
}

/**
 * Refuses pay whose instalments were repaid since its calculation, in cash or by another month. The refusal
 * names the employee, because a run can have hundreds, and `remedy` says what to do.
 */
export function assertStillOwed(
  records: readonly (RecordWithDeductions & { employee_name: string })[],
  remedy: string,
): void {
  const taken = records.flatMap(advancesOf)
  if (taken.length === 0) return
  const { sql, params } = inList(
    'installment.id',
    taken.map(({ installment_id }) => installment_id),
  )
  const open = db.all<{ id: string; remaining_amount: number }>(
    `SELECT installment.id, remaining_amount FROM employee_advance_installments installment
     JOIN employee_advances advance ON advance.id = advance_id
     WHERE ${sql} AND advance.status IN ('DISBURSED', 'PARTIALLY_REPAID')`,
    ...params,
  )
  const owed = new Map(open.map(({ id, remaining_amount }) => [id, remaining_amount]))
  const paid = records.find((record) =>
    advancesOf(record).some(({ installment_id, amount }) => amount > (owed.get(installment_id) ?? 0)),
  )
  if (paid)
    throw new Refusal(
      `${paid.employee_name}: تم سداد أقساط من سلفته منذ احتساب راتبه. يمنع النظام ازدواجية الاستقطاع، لذلك ${remedy}`,
    )
}

/** Records the deductions of a payroll record as repayments of the advances. */
export function repayFromPay(
  ctx: Ctx,
  record: RecordWithDeductions,
  others: { repayment_date: string; reference_code?: string; notes?: string },
): void {
  for (const { advance_id, installment_id, amount } of advancesOf(record))
    repayAdvance(ctx, advance_id, {
      installment_id,
      amount,
      transaction_type: 'PAYROLL_DEDUCTION',
      payroll_record_id: record.id,
      ...others,
    })
}
