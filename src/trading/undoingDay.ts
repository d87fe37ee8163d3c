import type { Ctx } from '../http/context.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { contains } from '../ledger/fiscal/ranges.ts'

/**
 * Documents are undone today. In January, while a company still works on its old year, that would leave the goods and
 * the debts of this year as they are; what belongs to it is then undone on its own day, if that is open.
 */
export function undoingDay(
  ctx: Ctx,
  documentDate: string,
  assertOpen?: (ctx: Ctx, day: string) => unknown,
): string {
  const { companyId, clientLocalDate: today } = ctx
  const year = getEffectiveFiscalYear(companyId)
  if (!year || contains(year, today) || !contains(year, documentDate)) return today
  assertOpen?.(ctx, documentDate)
  return documentDate
}
