/** How an invoice stands, as lists, views and papers tell it. */
import { isVoid } from '../../../../core/invoiceStates.ts'
import { leadingNumber } from '../../../../core/numbers.ts'
import type { Word } from '../../../frame/index.ts'

/** What has to be known of an invoice for that. */
export interface Settled {
  status: string
  total_amount: number
  paid_amount?: number | null
  remaining_amount?: number | null
}

export type InvoiceState = 'VOID' | 'DRAFT' | 'PAID' | 'PARTIAL' | 'DUE'

export const INVOICE_WORDS: Record<InvoiceState, Word> = {
  VOID: { table: 'ملغاة', tone: 'quiet' },
  PAID: { table: 'مسددة بالكامل', tone: 'info' },
  PARTIAL: { table: 'مسددة جزئياً', tone: 'success' },
  DUE: { table: 'مرحلة (مستحقة)', tone: 'warning' },
  DRAFT: { table: 'مسودة', tone: 'warning' },
}

export const paidOf = ({ paid_amount }: Settled): number => leadingNumber(paid_amount) ?? 0

/** Files of every age: some invoices lack the amount that remains. */
export function remainingOf(invoice: Settled): number {
  const { remaining_amount: remaining, total_amount: total } = invoice
  return leadingNumber(remaining) ?? Math.max(0, (leadingNumber(total) ?? 0) - paidOf(invoice))
}

/** A draft is one whatever remains of it. What remains up to `nothing` counts as nothing. */
export function invoiceState(invoice: Settled, nothing = 0): InvoiceState {
  if (isVoid(invoice)) return 'VOID'
  if (invoice.status === 'PAID') return 'PAID'
  if (invoice.status !== 'POSTED') return 'DRAFT'
  if (remainingOf(invoice) <= nothing) return 'PAID'
  return paidOf(invoice) > 0 ? 'PARTIAL' : 'DUE'
}

/** Whether it stands in the books. */
export const isInBooks = (invoice: Settled): boolean => !['VOID', 'DRAFT'].includes(invoiceState(invoice))
