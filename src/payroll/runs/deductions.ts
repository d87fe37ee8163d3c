/** What pay is cut by for advances, from the day on which it is worked out until it is booked. */
import { db } from '../../db/connections.ts'
import { inList } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { repayAdvance } from '../advances/repayment.ts'
import { type PayrollRecord, readBreakdown } from './records.ts'

type CutRecord = Pick<PayrollRecord, 'id' | 'advance_deductions' | 'breakdown_json'>

function advancesOf(record: CutRecord) {
  if (record.advance_deductions <= 0) return []
  const breakdown = readBreakdown(record)
  if (!breakdown) throw new Error(`Payroll record ${record.id} does not say what it has deducted.`)
  return breakdown.advances
}

/**
 * Refuses pay whose instalments have been paid since it was worked out, in cash or with another month. Among hundreds of
 * employees nobody would find the one whom it is about, so it names him, and says what has to be done.
 */
export function assertStillOwed(
  records: readonly (CutRecord & { employee_name: string })[],
  remedy: string,
): void {
  const taken = records.flatMap(advancesOf)
  if (taken.length === 0) return
  const { sql, params } = inList(
    'instalment.id',
    taken.map(({ installment_id }) => installment_id),
  )
  const open = db.all<{ id: string; remaining_amount: number }>(
    `SELECT instalment.id, remaining_amount FROM employee_advance_installments instalment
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

/** Notes in the book of advances what a record of pay has brought. */
export function repayFromPay(
  ctx: Ctx,
  record: CutRecord,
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
