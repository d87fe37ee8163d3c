/** The state of an invoice and its open amount, as lists, views and printed documents show them. */
import { INVOICE_STATES } from '../../../../core/choices.ts'
import { tolerances } from '../../../../core/invoice.ts'
import { isPosted, isVoid } from '../../../../core/invoiceStates.ts'
import { leadingNumber } from '../../../../core/numbers.ts'
import { getDecimalPlaces } from '../../../engines/index.ts'
import { roundDec, type Tone, type Word } from '../../../frame/index.ts'

export interface InvoiceBalance {
  status: string
  total_amount: number
  paid_amount?: number | null
  remaining_amount?: number | null
}

export type InvoiceState = 'VOID' | 'DRAFT' | 'PAID' | 'RETURNED' | 'PARTIAL' | 'DUE'

/** Screen and paper show the name. Workbooks hold the code. */
export const stateWord = (name: string, tone: Tone): Word => ({ table: name, print: name, tone })

export const INVOICE_WORDS: Record<InvoiceState, Word> = {
  VOID: stateWord(INVOICE_STATES.VOID, 'quiet'),
  PAID: stateWord(INVOICE_STATES.PAID, 'info'),
  RETURNED: stateWord('مردودة بالكامل', 'quiet'),
  PARTIAL: stateWord(INVOICE_STATES.PARTIAL, 'success'),
  DUE: stateWord(INVOICE_STATES.POSTED, 'warning'),
  DRAFT: stateWord(INVOICE_STATES.DRAFT, 'warning'),
}

export const paidOf = ({ paid_amount }: InvoiceBalance): number => leadingNumber(paid_amount) ?? 0

/** A void invoice has nothing left to pay. Invoices of old files may lack the remaining amount. */
export function remainingOf(invoice: InvoiceBalance): number {
  if (isVoid(invoice)) return 0
  const { remaining_amount: remaining, total_amount: total } = invoice
  return leadingNumber(remaining) ?? Math.max(0, (leadingNumber(total) ?? 0) - paidOf(invoice))
}

/** Up to this, an open amount is smaller than the smallest unit of the company's currency. */
export const openAmountTolerance = (): number => tolerances(getDecimalPlaces()).tiny

/** The part of the total that returns on account have settled instead of payments. */
export const returnedOf = (invoice: InvoiceBalance): number =>
  isPosted(invoice)
    ? Math.max(
        0,
        roundDec((leadingNumber(invoice.total_amount) ?? 0) - paidOf(invoice) - remainingOf(invoice)),
      )
    : 0

/**
 * A remaining amount up to `tolerance` counts as 0. With nothing left, the invoice was either paid or returned on
 * account.
 */
export function invoiceState(invoice: InvoiceBalance, tolerance = 0): InvoiceState {
  if (isVoid(invoice)) return 'VOID'
  if (!isPosted(invoice)) return 'DRAFT'
  if (invoice.status === 'PAID') return 'PAID'
  if (remainingOf(invoice) <= tolerance)
    return paidOf(invoice) > 0 || !returnedOf(invoice) ? 'PAID' : 'RETURNED'
  return paidOf(invoice) > 0 ? 'PARTIAL' : 'DUE'
}
