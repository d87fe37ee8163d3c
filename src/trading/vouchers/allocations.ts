import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import type { StoredVoucher } from './reading.ts'

/** The part of a voucher that paid one invoice. The voucher stores these as JSON for other programs. */
export interface Allocation {
  invoiceId: string
  invoiceNumber: string
  type: TradeSide['invoiceEntry']
  amount: number
}

/** A voucher that paid an invoice, with its cash or bank account. */
export interface InvoicePayment extends StoredVoucher {
  account_name: string | null
  account_code: string | null
  /** The part of its amount that paid this invoice. */
  allocated_amount: number
}

/** An invoice paid by a voucher, at least in part. */
export interface PaidInvoice {
  invoice_id: string
  invoice_number: string
  invoice_date: string
  status: string
  total_amount: number
  remaining_amount: number
  allocated_amount: number
}

export function writeAllocations(
  { id: voucher_id, company_id }: Pick<StoredVoucher, 'id' | 'company_id'>,
  allocations: readonly Allocation[],
): void {
  for (const { invoiceId: invoice_id, amount } of allocations)
    insertRow('voucher_allocations', { company_id, invoice_id, voucher_id, amount })
}

export const allocationsOf = (voucherId: string): { invoice_id: string; amount: number }[] =>
  db.all('SELECT invoice_id, amount FROM voucher_allocations WHERE voucher_id = ?', voucherId)

/** The vouchers that paid an invoice, including void ones, the latest first. */
export function paymentsOf(invoiceId: string): InvoicePayment[] {
  return db.all<InvoicePayment>(
    `SELECT payment.*, account.name_ar AS account_name, account.code AS account_code,
       paid.amount AS allocated_amount
     FROM voucher_allocations paid JOIN erp_payments payment ON payment.id = paid.voucher_id
       LEFT JOIN accounts account ON account.id = payment.account_id
     WHERE paid.invoice_id = ?
     ORDER BY payment.date DESC, payment.created_at DESC, payment.rowid DESC`,
    invoiceId,
  )
}

/** Moves the payments of an invoice to the one that replaces it. */
export function movePayments(invoiceId: string, otherId: string): void {
  for (const voucher of paymentsOf(invoiceId).filter(({ status }) => status === 'POSTED')) {
    db.run(
      'UPDATE voucher_allocations SET invoice_id = ? WHERE invoice_id = ? AND voucher_id = ?',
      otherId,
      invoiceId,
      voucher.id,
    )
    const allocations = invoicesPaidBy(voucher).map(
      ({ invoice_id: invoiceId, invoice_number: invoiceNumber, allocated_amount: amount }) => ({
        invoiceId,
        invoiceNumber,
        amount,
        type: sideOf(voucher).invoiceEntry,
      }),
    )
    updateRow('erp_payments', voucher.id, invoiceColumns(allocations))
  }
}

/** The columns in which a voucher itself names its invoices. */
export const invoiceColumns = (allocations: readonly Allocation[]) => ({
  invoice_id: allocations[0]?.invoiceId ?? null,
  invoice_number: allocations.map(({ invoiceNumber }) => invoiceNumber).join(', ') || null,
  applied_allocations: allocations.length > 0 ? JSON.stringify(allocations) : null,
})

const sideOf = ({ type }: Pick<StoredVoucher, 'type'>): TradeSide =>
  type === SIDES.sales.voucher ? SIDES.sales : SIDES.purchases

/** The invoices paid by a voucher, in the order of payment. */
export function invoicesPaidBy({ id, type }: Pick<StoredVoucher, 'id' | 'type'>): PaidInvoice[] {
  const { invoices } = sideOf({ type })
  return db.all<PaidInvoice>(
    `SELECT paid.invoice_id, invoice.invoice_number, invoice.invoice_date, invoice.status,
       invoice.total_amount, invoice.remaining_amount, paid.amount AS allocated_amount
     FROM voucher_allocations paid JOIN ${invoices.table} invoice ON invoice.id = paid.invoice_id
     WHERE paid.voucher_id = ? ORDER BY paid.rowid`,
    id,
  )
}
