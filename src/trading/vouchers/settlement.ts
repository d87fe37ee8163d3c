import { tolerances } from '../../../core/invoice.ts'
import { isPosted, UNPAID_INVOICE } from '../../../core/invoiceStates.ts'
import { round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import { accountMovements } from '../../ledger/journal/days.ts'
import type { Invoice } from '../invoices/invoices.ts'
import { listedParty, type TradingParty } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { type Allocation, allocationsOf } from './allocations.ts'
import { isOwed, oldestOpenInvoices, openAmount } from './openInvoices.ts'
import type { StoredVoucher } from './reading.ts'

interface Money {
  amount: number
  /** The invoice to pay first. */
  invoice?: Invoice
  /** The party whose other open invoices are paid with the rest. */
  party?: TradingParty
}

/**
 * Distributes the amount of a voucher: first to the given invoice, then to the party's debt from the opening entry,
 * then to its open invoices, the oldest first. The rest stays as a credit on the party's account.
 */
export function applyPaymentAllocationsToInvoices(
  companyId: string,
  side: TradeSide,
  { amount, invoice, party }: Money,
): Allocation[] {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const { tiny } = tolerances(decimals)
  const allocations: Allocation[] = []
  let left = amount
  const opened = party ? openingDebt(companyId, side, party.id) : 0
  const pay = (invoice: Invoice) => {
    const paid = round(Math.min(left, invoice.remaining_amount), decimals)
    if (paid <= tiny) return
    updateInvoiceBalance(side, { ...invoice, paid_amount: round(invoice.paid_amount + paid, decimals) })
    left = round(left - paid, decimals)
    const { id: invoiceId, invoice_number: invoiceNumber } = invoice
    allocations.push({ invoiceId, invoiceNumber, type: side.invoiceEntry, amount: paid })
  }

  if (invoice) {
    assertPayable(invoice, decimals)
    if (!invoice[side.partyId]) assertNotOverpaid(invoice, amount, decimals)
    pay(invoice)
  }
  left = round(left - opened, decimals)
  if (!party || left <= tiny) return allocations
  for (const open of oldestOpenInvoices(companyId, side, party.id, left)) {
    if (left <= tiny) break
    if (open.id !== invoice?.id) pay(open)
  }
  return allocations
}

/**
 * The open part of the debt that a party had when the books were opened, for which there is no invoice. Opening entries
 * of later years only repeat open invoices, so these are subtracted.
 */
function openingDebt(companyId: string, side: TradeSide, partyId: string): number {
  const { account_id, owed } = listedParty(companyId, side, partyId) ?? {}
  if (!account_id || !owed) return 0
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const types = { only: ['OPENING'] }
  const moved = accountMovements(companyId, { accountIds: [account_id], types }).get(account_id)
  const debit = moved ? moved.debit - moved.credit : 0
  const opened = side.name === 'sales' ? debit : -debit
  if (opened <= 0) return 0
  return Math.max(0, Math.min(opened, round(owed - openAmount(side, partyId), decimals)))
}

function assertPayable(invoice: Invoice, decimals: number): void {
  const { status, remaining_amount: remaining } = invoice
  if (!isAmong(UNPAID_INVOICE, status) && !isOwed(invoice, decimals))
    throw new Refusal(`لا يمكن سداد فاتورة بحالة (${status}). يجب أن تكون الفاتورة مرحلة.`)
  if (round(remaining, decimals) <= 0) throw new Refusal('هذه الفاتورة مسددة بالكامل بالفعل.')
}

/** Refuses to overpay an invoice without a party, because there is no account to keep the rest. */
function assertNotOverpaid(invoice: Invoice, amount: number, decimals: number): void {
  const { remaining_amount: remaining, total_amount: total } = invoice
  if (round(amount - remaining, decimals) <= tolerances(decimals).zero) return
  const most = remaining === total ? 'إجمالي الفاتورة' : 'المتبقي من الفاتورة'
  throw new Refusal(`مبلغ السداد المدخل (${amount}) أكبر من ${most} (${remaining}).`)
}

/**
 * Refuses a return that would credit an invoice without a party with more than is still unpaid. Without an account, the
 * rest has to be refunded in cash.
 */
export function assertCreditHasParty(side: TradeSide, invoice: Invoice, credited: number): void {
  const { decimals } = getCompanyLocalizationConfig(invoice.company_id)
  if (invoice[side.partyId] || credited - invoice.remaining_amount <= tolerances(decimals).zero) return
  const party = side.name === 'sales' ? 'عميل' : 'مورد'
  throw new Refusal(
    `الفاتورة (${invoice.invoice_number}) بلا ${party} مسجل، فلا حساب يُقيد عليه ما سُدد منها: يلزم رده نقداً مع المردود.`,
  )
}

const isAmong = (states: readonly string[], status: string): boolean => states.includes(status)

/** Subtracts the payments of a voucher from its invoices. Invoices voided since then stay as they are. */
export function reversePaymentInvoiceAllocations(side: TradeSide, { id, company_id }: StoredVoucher): void {
  const { decimals } = getCompanyLocalizationConfig(company_id)
  for (const { invoice_id, amount } of allocationsOf(id)) {
    const invoice = findOwned<Invoice>(side.invoices.table, company_id, invoice_id)
    if (!invoice || !isPosted(invoice)) continue
    updateInvoiceBalance(side, {
      ...invoice,
      paid_amount: Math.max(0, round(invoice.paid_amount - amount, decimals)),
    })
  }
}

/** Recomputes the remaining amount of an invoice after a return or its refund has changed. */
export function recomputeInvoiceBalance(companyId: string, side: TradeSide, invoiceId: string): void {
  const invoice = findOwned<Invoice>(side.invoices.table, companyId, invoiceId)
  if (invoice && isPosted(invoice)) updateInvoiceBalance(side, invoice)
}

function updateInvoiceBalance(side: TradeSide, invoice: Invoice): void {
  const { id, paid_amount } = invoice
  updateRow(side.invoices.table, id, { paid_amount, ...balanceAndStatus(side, invoice) })
}

/**
 * The remaining amount and status of an invoice after all payments and returns. An invoice settled by returns alone
 * does not get the status "paid".
 */
export function balanceAndStatus(
  side: TradeSide,
  invoice: Invoice,
): Pick<Invoice, 'remaining_amount' | 'status'> {
  const { decimals } = getCompanyLocalizationConfig(invoice.company_id)
  const { paid_amount: paid, status } = invoice
  const remaining_amount = remainderOf(invoice, decimals, creditedTo(side, invoice))
  const isPaid = paid > 0 && remaining_amount <= tolerances(decimals).zero
  return { remaining_amount, status: isPosted(invoice) ? (isPaid ? 'PAID' : 'POSTED') : status }
}

/** The total minus payments and credits for returned goods. */
export const remainderOf = (
  { total_amount: total, paid_amount: paid = 0 }: Pick<Invoice, 'total_amount'> & { paid_amount?: number },
  decimals: number,
  credited = 0,
): number => Math.max(0, round(round(total, decimals) - paid - credited, decimals))

/** The amount that returns have credited to the party's account, without refunds in cash. */
function creditedTo({ returns }: TradeSide, { id, company_id }: Invoice): number {
  const found = db.get<{ credited: number }>(
    `SELECT TOTAL(returned.total_amount - COALESCE(refund.amount, 0)) AS credited
     FROM ${returns.table} returned
       LEFT JOIN erp_payments refund ON refund.id = returned.payment_voucher_id AND refund.status = 'POSTED'
     WHERE original_invoice_id = ? AND +returned.company_id = ? AND +returned.status = 'POSTED'`,
    id,
    company_id,
  )
  return found?.credited ?? 0
}
