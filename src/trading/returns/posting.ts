import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { writeDocumentEntry } from '../entries.ts'
import type { Invoice } from '../invoices/invoices.ts'
import { addToPartyBalance, partyAccount } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { assertCreditHasParty, recomputeInvoiceBalance } from '../vouchers/settlement.ts'
import { resolveWarehouse } from '../warehouses.ts'
import { assertInStock, moveGoods } from './goods.ts'
import { type ReturnAnswer, requireReturn } from './reading.ts'
import { assertNotTooEarly, requireInvoice } from './returnable.ts'
import { RETURNS } from './rules.ts'
import { amountCredited, issueReturnCashVoucher } from './settlement.ts'

/** Posts a draft. A return that is already posted stays as it is. */
export function postReturn(ctx: Ctx, side: TradeSide, id: string): ReturnAnswer {
  db.transaction(() => executePostReturn(ctx, side, id))
  return requireReturn(ctx.companyId, side, id)
}

/** Posts a return within the transaction of the caller. Only after its end do the products have their new costs. */
export function executePostReturn(ctx: Ctx, side: TradeSide, id: string): void {
  const { companyId } = ctx
  const { module, returns } = side
  const returned = requireReturn(companyId, side, id)
  if (returned.status === 'POSTED') return
  if (returned.status === 'CANCELLED') throw new Refusal('لا يمكن ترحيل مردود ملغي.')
  // The invoice may have been voided after the draft was written.
  const stored = findOwned<Invoice>(side.invoices.table, companyId, returned.original_invoice_id)
  const invoice = requireInvoice(side, stored)
  assertNotTooEarly(returned.return_date, invoice)
  assertCreditHasParty(side, invoice, amountCredited(returned))
  assertOpenFor(ctx, returns.type, returned.return_date)
  const warehouseId = resolveWarehouse(companyId, returned.warehouse_id)?.id
  if (RETURNS[side.name].goods === 'OUT') assertInStock(companyId, returned, warehouseId)

  db.run(
    `UPDATE ${returns.table} SET status = 'POSTED', posted_at = datetime('now'), updated_at = datetime('now')
     WHERE id = ?`,
    id,
  )
  applyReturn(ctx, side, returned, warehouseId)
  auditBy(ctx, { action: `POST_${returns.type}`, module, entityType: returns.entity, entityId: id })
}

/** The ids of a return's invoice and of all returns for it. */
const idsOfInvoiceAndReturns = (
  companyId: string,
  { returns }: TradeSide,
  { original_invoice_id: invoiceId }: ReturnAnswer,
): string[] => [
  invoiceId,
  ...db
    .all<{ id: string }>(
      `SELECT id FROM ${returns.table} WHERE company_id = ? AND original_invoice_id = ?`,
      companyId,
      invoiceId,
    )
    .map(({ id }) => id),
]

/**
 * Moves the goods, writes the entry, updates the balances of the party and the invoice, and refunds the amount if it is
 * not credited.
 */
function applyReturn(
  ctx: Ctx,
  side: TradeSide,
  returned: ReturnAnswer,
  warehouseId: string | undefined,
): void {
  const { companyId } = ctx
  const { word, partyId, returns } = side
  const { goods, unitCosts, texts, entryLines } = RETURNS[side.name]
  const { id, return_number: number, original_invoice_number: invoiceNumber, return_date: date } = returned
  const worth = moveGoods(ctx, returned, {
    type: goods,
    unitCost: unitCosts(returned),
    referenceType: returns.type,
    notes: texts.goodsMoved(number, invoiceNumber),
    date,
    documentsWithLots: goods === 'IN' ? idsOfInvoiceAndReturns(companyId, side, returned) : [],
    warehouseId,
  })

  const account = partyAccount(companyId, side, returned[partyId])
  const { entryId } = writeDocumentEntry(ctx, {
    type: returns.type,
    number,
    documentId: id,
    date,
    description: `قيد تسوية مردود ${word} رقم ${number} (فاتورة رقم ${invoiceNumber})`,
    lines: entryLines(companyId, returned, { partyAccount: account, warehouseId, worth }),
    recordsPosting: true,
  })
  updateRow(returns.table, id, { journal_entry_id: entryId })
  addToPartyBalance(companyId, side, returned[partyId], -returned.total_amount)
  issueReturnCashVoucher(ctx, side, returned, account)
  recomputeInvoiceBalance(companyId, side, returned.original_invoice_id)
}
