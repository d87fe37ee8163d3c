import { textOf } from '../../../core/text.ts'
import { type InternalApproval, requireApproval } from '../../access/approval.ts'
import { assertHasAnyKey } from '../../access/rights.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { cancellationDay, type DocumentToUndo } from '../../ledger/fiscal/cancellationDay.ts'
import { addToAccountBalance } from '../../ledger/journal/writer.ts'
import { reverseDocumentEntries } from '../entries.ts'
import { findInvoice } from '../invoices/invoices.ts'
import { addToPartyBalance } from '../parties.ts'
import { addEntryToPartyBalances } from './balances.ts'
import { assertVoucherRight, findKind, type VoucherKind } from './kinds.ts'
import { getPayment, type StoredVoucher, type Voucher } from './reading.ts'
import {
  assertCreditHasParty,
  recomputeInvoiceBalance,
  reversePaymentInvoiceAllocations,
} from './settlement.ts'

/** What `cancellationDay` needs to know about a voucher. */
export const voucherToUndo = ({ id, date }: Pick<StoredVoucher, 'id' | 'date'>): DocumentToUndo => ({
  id,
  date,
  isMoney: true,
})

/**
 * Voids a voucher and reverses everything it has booked. Pass `internal` if the voucher is voided together with the
 * return that it refunded; the return then keeps the link. `date` is the day that the user has chosen, if any. Internal
 * callers determine the day themselves.
 */
export function voidPayment(
  ctx: Ctx,
  id: string,
  givenReason: unknown,
  internal?: InternalApproval,
  date?: string,
): Voucher {
  const { companyId } = ctx
  const act = { action: 'VOID_PAYMENT_VOUCHER', entityType: 'PaymentVoucher', entityId: id }
  const voucher = requireOwned<StoredVoucher>('erp_payments', companyId, id, 'سند القبض أو الصرف غير موجود.')
  const kind = findKind(voucher) as VoucherKind
  if (!internal) {
    assertVoucherRight(ctx, kind, 'cancel')
    if (!getPayment(companyId, id)?.is_of_side) assertHasAnyKey(ctx, ['accounting.journal.cancel'])
  }
  requireApproval(ctx, act, internal)
  if (voucher.status !== 'POSTED') throw new Refusal('السند ملغى بالفعل.')
  const day = (internal && date) || cancellationDay(ctx, { ...voucherToUndo(voucher), chosenDay: date })

  const reason = textOf(givenReason) || 'إلغاء سند مالي معتمد'
  db.transaction(() => {
    undoBalances(kind, voucher)
    if (kind.paysInvoices) reversePaymentInvoiceAllocations(kind.side, voucher)
    else if (!internal) creditInsteadOfRefund(kind, voucher)
    // The party's statement shows this text, so it contains the reason, such as a bounced cheque.
    const entryReason = `عكس القيد لإلغاء السند ${voucher.voucher_number}: ${reason}`
    reverseDocumentEntries(ctx, { entryId: voucher.journal_entry_id }, entryReason, day)
    db.run(
      `UPDATE erp_payments SET status = 'VOID', notes = COALESCE(notes, '') || ?, updated_at = datetime('now')
       WHERE id = ?`,
      ` [تم الإلغاء: ${reason}]`,
      id,
    )
    auditBy(ctx, { ...act, module: kind.module, newValues: { cancelled_at: day } })
  })
  return getPayment(companyId, id) as Voucher
}

/**
 * Reverses the changes to party balances. Account balances follow from reversing the entry, except for very old
 * vouchers, which have none.
 */
function undoBalances({ type, side, paysInvoices }: VoucherKind, voucher: StoredVoucher): void {
  const { company_id, party_id, account_id, amount, journal_entry_id } = voucher
  if (journal_entry_id) {
    addEntryToPartyBalances(voucher, -1)
    return
  }
  const [debit, credit] = type === 'CUSTOMER_RECEIPT' ? [0, amount] : [amount, 0]
  addToAccountBalance(account_id, debit, credit)
  addToPartyBalance(company_id, side, party_id, paysInvoices ? amount : -amount)
}

/** After the refund of a return is voided, credits its amount to the party's account instead. */
function creditInsteadOfRefund(
  { side }: VoucherKind,
  { id, company_id, return_id, amount }: StoredVoucher,
): void {
  const returned = findOwned<{ original_invoice_id: string }>(side.returns.table, company_id, return_id)
  if (!returned) return
  const invoice = findInvoice(company_id, side, returned.original_invoice_id)
  if (invoice) assertCreditHasParty(side, invoice, amount)
  db.run(
    `UPDATE ${side.returns.table} SET payment_voucher_id = NULL, refund_method = 'ON_ACCOUNT', refund_amount = 0,
       updated_at = datetime('now') WHERE id = ? AND company_id = ? AND payment_voucher_id = ?`,
    return_id,
    company_id,
    id,
  )
  recomputeInvoiceBalance(company_id, side, returned.original_invoice_id)
}
