/** How an invoice stands, as lists, views and papers tell it. */
import { tolerances } from '../../../../core/invoice.ts'
import { isPosted, isVoid } from '../../../../core/invoiceStates.ts'
import { leadingNumber } from '../../../../core/numbers.ts'
import { getDecimalPlaces } from '../../../engines/index.ts'
import { roundDec, type Tone, type Word } from '../../../frame/index.ts'

/** What has to be known of an invoice for that. */
export interface Settled {
  status: string
  total_amount: number
  paid_amount?: number | null
  remaining_amount?: number | null
}

export type InvoiceState = 'VOID' | 'DRAFT' | 'PAID' | 'RETURNED' | 'PARTIAL' | 'DUE'

/** What a state is called on screen and on paper. Workbooks hold its code. */
export const stateWord = (name: string, tone: Tone): Word => ({ table: name, print: name, tone })

export const INVOICE_WORDS: Record<InvoiceState, Word> = {
  VOID: stateWord('ملغاة', 'quiet'),
  PAID: stateWord('مسددة بالكامل', 'info'),
  RETURNED: stateWord('مردودة بالكامل', 'quiet'),
  PARTIAL: stateWord('مسددة جزئياً', 'success'),
  DUE: stateWord('مرحلة (مستحقة)', 'warning'),
  DRAFT: stateWord('مسودة', 'warning'),
}

export const paidOf = ({ paid_amount }: Settled): number => leadingNumber(paid_amount) ?? 0

/** Nobody owes anything of a void invoice. Files of every age: some invoices lack the amount that remains. */
export function remainingOf(invoice: Settled): number {
  if (isVoid(invoice)) return 0
  const { remaining_amount: remaining, total_amount: total } = invoice
  return leadingNumber(remaining) ?? Math.max(0, (leadingNumber(total) ?? 0) - paidOf(invoice))
}

/** What remains up to this is less than the company counts in. */
export const leastOpen = (): number => tolerances(getDecimalPlaces()).tiny

/** What returns have credited to the account of the party, as far as it was still to be paid. */
export const returnedOf = (invoice: Settled): number =>
  isPosted(invoice)
    ? Math.max(
        0,
        roundDec((leadingNumber(invoice.total_amount) ?? 0) - paidOf(invoice) - remainingOf(invoice)),
      )
    : 0

/** A draft is one whatever remains of it. What remains up to `nothing` counts as nothing, and need not have been paid. */
export function invoiceState(invoice: Settled, nothing = 0): InvoiceState {
  if (isVoid(invoice)) return 'VOID'
  if (!isPosted(invoice)) return 'DRAFT'
  if (invoice.status === 'PAID') return 'PAID'
  if (remainingOf(invoice) <= nothing)
    return paidOf(invoice) > 0 || !returnedOf(invoice) ? 'PAID' : 'RETURNED'
  return paidOf(invoice) > 0 ? 'PARTIAL' : 'DUE'
}
