import { addDays, isRealDate } from '../../../core/dates.ts'
import { addMonths } from '../../../core/months.ts'
import { round } from '../../../core/numbers.ts'
import { Refusal } from '../../http/refusal.ts'
import type { AdvanceInstallment } from './book.ts'

export const MOST_INSTALLMENTS = 60

export type PlannedInstallment = Pick<
  AdvanceInstallment,
  | 'installment_number'
  | 'due_date'
  | 'payroll_month'
  | 'payroll_year'
  | 'scheduled_amount'
  | 'paid_amount'
  | 'remaining_amount'
  | 'status'
>

export interface AdvancePlan {
  principalAmount: number
  installmentsCount?: number
  repaymentStartDate: string
}

/** The instalments of an advance, a month apart. */
export function buildAdvanceInstallmentSchedule({
  principalAmount,
  installmentsCount = 1,
  repaymentStartDate,
}: AdvancePlan): PlannedInstallment[] {
  const principal = round(principalAmount)
  if (principal <= 0) throw new Refusal('مبلغ السلفة الأساسي يجب أن يكون أكبر من الصفر.')
  if (!isWithinReach(repaymentStartDate)) throw new Refusal('صيغة تاريخ بداية السداد غير صحيحة (YYYY-MM-DD).')
  return splitAmount(principal, installmentsCount).map((amount, index) => {
    const due_date = dueDate(repaymentStartDate, index)
    return {
      installment_number: index + 1,
      due_date,
      payroll_month: Number(due_date.slice(5, 7)),
      payroll_year: Number(due_date.slice(0, 4)),
      scheduled_amount: amount,
      paid_amount: 0,
      remaining_amount: amount,
      status: 'SCHEDULED',
    }
  })
}

/** Payroll knows the years from 2000 to 2100, which the last instalment has to lie in, too. */
const isWithinReach = (start: string): boolean => isRealDate(start) && start >= '2000' && start < '2096'

/** The same day so many months later, or the last one of a month that is too short for it. */
function dueDate(start: string, months: number): string {
  const month = addMonths(start.slice(0, 7), months)
  const day = month + start.slice(7)
  return isRealDate(day) ? day : addDays(`${addMonths(month, 1)}-01`, -1)
}

/**
 * Equal parts that are cut off after two decimals; the last one takes the rest. The quotient is cut as it stands,
 * without the nudge of the other roundings: 4.35 in five parts begins with 0.86.
 */
export function splitAmount(amount: number, count: number): number[] {
  const part = Math.floor((amount / count) * 100) / 100
  const parts = Array<number>(count - 1).fill(part)
  const rest = parts.reduce((left, taken) => round(left - taken), amount)
  return [...parts, rest]
}
