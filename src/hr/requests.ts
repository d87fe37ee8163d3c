import { nowIn } from '../../core/dates.ts'
import { wholeNumber } from '../../core/numbers.ts'
import { getSystemTimezone, isValidTimezone } from '../../core/timezones.ts'
import type { Ctx } from '../http/context.ts'

/** What a form or another program sends. What is missing was not on the form. */
export type Data = Readonly<Record<string, unknown>>

/** What a filter of a list demands: `ALL` stands for nothing. */
export const unlessAll = (value: string | null | undefined) => (value === 'ALL' ? undefined : value)

/** Day and time of day of the company, of one and the same instant. */
export const companyNow = ({ clientTimezone }: Pick<Ctx, 'clientTimezone'>) =>
  nowIn(isValidTimezone(clientTimezone) ? clientTimezone : getSystemTimezone())

/** The year that a request names, else the one that the company's calendar shows. */
export function companyYear(ctx: Pick<Ctx, 'clientTimezone'>, named?: unknown): number {
  const year = wholeNumber(named)
  // No date lies in a year that is not written with four digits.
  return year !== null && year >= 1000 && year <= 9999 ? year : Number(companyNow(ctx).date.slice(0, 4))
}
