import { addDays, isRealDate } from '../../../core/dates.ts'
import { addMonths } from '../../../core/months.ts'
import { round } from '../../../core/numbers.ts'
import { Refusal } from '../../http/refusal.ts'
import type { AdvanceInstallment } from './book.ts'

export const MAX_INSTALLMENTS = 60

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
  /** Decimal places of amounts. */
  decimals: number
}

/** The monthly instalments of an advance. */
export function buildAdvanceInstallmentSchedule({
  principalAmount,
  installmentsCount = 1,
  repaymentStartDate,
  decimals,
}: AdvancePlan): PlannedInstallment[] {
  const principal = round(principalAmount, decimals)
  if (principal <= 0) throw new Refusal('مبلغ السلفة الأساسي يجب أن يكون أكبر من الصفر.')
  if (!isSupportedStart(repaymentStartDate))
    throw new Refusal('صيغة تاريخ بداية السداد غير صحيحة (YYYY-MM-DD).')
  return splitAmount(principal, installmentsCount, decimals).map((amount, index) => {
    const month = addMonths(repaymentStartDate.slice(0, 7), index)
    return {
      installment_number: index + 1,
      ...dueIn(month, repaymentStartDate, amount),
    }
  })
}

/** An instalment for a month, due on the same day of the month as `agreedDate`. */
export const dueIn = (month: string, agreedDate: string, amount: number) => ({
  due_date: sameDayIn(month, agreedDate),
  payroll_month: Number(month.slice(5)),
  payroll_year: Number(month.slice(0, 4)),
  scheduled_amount: amount,
  paid_amount: 0,
  remaining_amount: amount,
  status: 'SCHEDULED' as const,
})

/** Payroll supports the years from 2000 to 2100, in which the last instalment must lie as well. */
const isSupportedStart = (start: string): boolean => isRealDate(start) && start >= '2000' && start < '2096'

/** The same day in another month, or the last day of that month if it is shorter. */
function sameDayIn(month: string, date: string): string {
  const day = month + date.slice(7)
  return isRealDate(day) ? day : addDays(`${addMonths(month, 1)}-01`, -1)
}

/**
 * Splits an amount into equal parts, rounded down; the last part takes the remainder. Does not use `round`,
 * whose correction of binary fractions would change some parts: 4.35 in five parts starts with 0.86.
 */
export function splitAmount(amount: number, count: number, decimals: number): number[] {
  const unitsInOne = 10 ** decimals
  const part = Math.floor((amount / count) * unitsInOne) / unitsInOne
  const parts = Array<number>(count - 1).fill(part)
  const rest = parts.reduce((left, taken) => round(left - taken, decimals), amount)
  return [...parts, rest]
}
