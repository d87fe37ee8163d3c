/** Reads what the requests of staff and payroll have in common. */
import { nowIn } from '../../core/dates.ts'
import { wholeNumber } from '../../core/numbers.ts'
import { getSystemTimezone, isValidTimezone } from '../../core/timezones.ts'
import type { Ctx } from '../http/context.ts'

/** In filters of lists, `ALL` means no restriction. */
export const unlessAll = (value: string | null | undefined) => (value === 'ALL' ? undefined : value)

/** Date and time of the same instant in the company's time zone. */
export const companyNow = ({ clientTimezone }: Pick<Ctx, 'clientTimezone'>) =>
  nowIn(isValidTimezone(clientTimezone) ? clientTimezone : getSystemTimezone())

/** The year named in a request, otherwise the current one in the company's time zone. */
export function companyYear(ctx: Pick<Ctx, 'clientTimezone'>, named?: unknown): number {
  const year = wholeNumber(named)
  // Dates have years of four digits.
  return year !== null && year >= 1000 && year <= 9999 ? year : Number(companyNow(ctx).date.slice(0, 4))
}
