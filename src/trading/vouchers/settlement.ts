import { tolerances } from '../../../core/invoice.ts'
import { BOOKED_INVOICE, UNPAID_INVOICE } from '../../../core/invoiceStates.ts'
import { round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import type { Invoice } from '../invoices/invoices.ts'
import type { TradingParty } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { type Allocation, allocationsOf } from './allocations.ts'
import { isOwed, openInvoices } from './openInvoices.ts'
import type { StoredVoucher } from './reading.ts'

interface Money {
  amount: number
  /** The invoice that is to be paid first. */
  invoice?: Invoice
  /** Whose other open invoices are paid with the rest. */
  party?: TradingParty
}

/**
 * Pays invoices with the money of a voucher: the one that is named, then those of the party, the oldest first. What
 * is left stays on the party's account.
 */
export function applyPaymentAllocationsToInvoices(
  companyId: string,
  side: TradeSide,
  { amount, invoice, party }: Money,
): Allocation[] {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const { tiny, zero } = tolerances(decimals)
  const allocations: Allocation[] = []
  let left = amount
  const pay = (invoice: Invoice) => {
    const paid = round(Math.min(left, invoice.remaining_amount), decimals)
    if (paid <= tiny) return
    const paid_amount = round(invoice.paid_amount + paid, decimals)
    const remaining_amount = remainderOf(invoice, paid_amount, decimals)
    const status = remaining_amount <= zero ? 'PAID' : 'POSTED'
    updateRow(side.invoices.table, invoice.id, { paid_amount, remaining_amount, status })
    left = round(left - paid, decimals)
    const { id: invoiceId, invoice_number: invoiceNumber } = invoice
    allocations.push({ invoiceId, invoiceNumber, type: side.invoiceEntry, amount: paid })
  }

  if (invoice) {
    assertPayable(invoice, decimals)
    pay(invoice)
  }
  if (!party || left <= tiny) return allocations
  for (const open of openInvoices(companyId, side, party.id)) {
    if (left <= tiny) break
    if (open.id !== invoice?.id) pay(open)
  }
  return allocations
}

function assertPayable(invoice: Invoice, decimals: number): void {
  const { status, remaining_amount: remaining } = invoice
  if (!isAmong(UNPAID_INVOICE, status) && !isOwed(invoice, decimals))
    throw new Refusal(`لا يمكن سداد فاتورة بحالة (${status}). يجب أن تكون الفاتورة مرحلة.`)
  if (round(remaining, decimals) <= 0) throw new Refusal('هذه الفاتورة مسددة بالكامل بالفعل.')
}

const isAmong = (states: readonly string[], status: string): boolean => states.includes(status)

/** Gives invoices back what a voucher has paid of them. Those that have been voided since stay as they are. */
export function reversePaymentInvoiceAllocations(side: TradeSide, { id, company_id }: StoredVoucher): void {
  const { decimals } = getCompanyLocalizationConfig(company_id)
  for (const { invoice_id, amount } of allocationsOf(id)) {
    const invoice = findOwned<Invoice>(side.invoices.table, company_id, invoice_id)
    if (!invoice || !isAmong(BOOKED_INVOICE, invoice.status)) continue
    const paid_amount = Math.max(0, round(invoice.paid_amount - amount, decimals))
    const remaining_amount = remainderOf(invoice, paid_amount, decimals)
    updateRow(side.invoices.table, invoice.id, { paid_amount, remaining_amount, status: 'POSTED' })
  }
}

const remainderOf = ({ total_amount }: Invoice, paid: number, decimals: number): number =>
  Math.max(0, round(round(total_amount, decimals) - paid, decimals))
