import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { TradeSide } from '../sides.ts'
import type { StoredVoucher } from './reading.ts'

/** What a voucher has paid of one invoice, as the list says it that other programs read with the voucher. */
export interface Allocation {
  invoiceId: string
  invoiceNumber: string
  type: TradeSide['invoiceEntry']
  amount: number
}

/** A voucher that has paid something of an invoice, with its cash box or bank account. */
export interface InvoicePayment extends StoredVoucher {
  account_name: string | null
  account_code: string | null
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

/** The vouchers that have paid something of an invoice, the latest first; void ones too. */
export function paymentsOf(invoiceId: string): InvoicePayment[] {
  return db.all<InvoicePayment>(
    `SELECT payment.*, account.name_ar AS account_name, account.code AS account_code
     FROM voucher_allocations paid JOIN erp_payments payment ON payment.id = paid.voucher_id
       LEFT JOIN accounts account ON account.id = payment.account_id
     WHERE paid.invoice_id = ?
     ORDER BY payment.date DESC, payment.created_at DESC, payment.rowid DESC`,
    invoiceId,
  )
}
