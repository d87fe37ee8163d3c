import { tolerances } from '../../../core/invoice.ts'
import { getDecimalPlaces, moneyText } from '../../engines/index.ts'
import { roundDec } from '../../frame/index.ts'
import type { Side } from './sides.ts'

const QUESTIONS: Record<Side, (unpaid: string) => string> = {
  sales: (unpaid) =>
    `لم تختر عميلاً، ولن يُقيد المتبقي من الفاتورة (${unpaid}) على أحد. هل تريد ترحيلها بلا عميل؟`,
  purchases: (unpaid) =>
    `لم تختر مورداً، ولن يُقيد المتبقي من الفاتورة (${unpaid}) لأحد. هل تريد ترحيلها بلا مورد؟`,
}

/** The question before posting an invoice that is not fully paid and names no party who could owe the rest. */
export function unpaidQuestion(
  side: Side,
  partyId: string | null | undefined,
  unpaid: number,
): string | undefined {
  const isPaid = roundDec(unpaid) <= tolerances(getDecimalPlaces()).zero
  return partyId || isPaid ? undefined : QUESTIONS[side](moneyText(unpaid))
}
