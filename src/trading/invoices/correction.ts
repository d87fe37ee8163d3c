import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureCogsPostingAccount } from '../../ledger/chart/guaranteed.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { costByMoves, costUnchangedSince } from '../../stock/costByMoves.ts'
import { moveWithLots } from '../../stock/lots/shares.ts'
import type { TradeSide } from '../sides.ts'
import { bookInvoice, unbookInvoice } from './effects.ts'
import { packsIn, productOf, quantityOf, updateLeavingQuantity } from './goods.ts'
import { type Invoice, type InvoiceLine, linesOf } from './invoices.ts'
import {
  compareGoods,
  type GoodsChange,
  type Portion,
  type PositionInDay,
  positionsInDay,
  takeFrom,
} from './portions.ts'

interface Correction {
  stored: Invoice
  edited: Invoice
  /** The lines before the correction. */
  before: readonly InvoiceLine[]
}

/**
 * Updates stock and ledger after a posted sale was edited. Only differences are written: goods that left the same
 * warehouse on the same day keep their moves, costs and lots, and an unchanged entry is kept. The new lines must
 * already be stored.
 */
export function correctBooks(ctx: Ctx, side: TradeSide, correction: Correction): void {
  const { stored, edited, before } = correction
  const goods = compareGoods(stored, edited, { before, now: linesOf(side, edited.id) })
  if (goods.comesBack.length + goods.leaves.length === 0 && hasSameEntry(side, correction)) return
  // The old entry is reversed on its own day, so that no month contains the sale twice. Both days must be open.
  assertOpenFor(ctx, side.invoices.type, stored.invoice_date)
  const postingPeriod = assertOpenFor(ctx, side.invoices.type, edited.invoice_date)
  const cost = moveChangedGoods(ctx, side, correction, goods)
  const reason = `عكس القيد لتعديل فاتورة ${side.word} رقم ${stored.invoice_number}`
  unbookInvoice(ctx, side, stored, { reason, date: stored.invoice_date })
  bookInvoice(ctx, side, edited, { cost, postingPeriod })
}

function hasSameEntry({ partyId }: TradeSide, { stored, edited }: Correction): boolean {
  const booked = ['invoice_date', 'warehouse_id', 'total_amount', 'discount_amount', 'tax_amount'] as const
  return [...booked, partyId].every((column) => stored[column] === edited[column])
}

/**
 * Moves the changed goods and returns the total cost of the sale's goods. Returned goods come back on the day they
 * left; new ones leave on the day of the edited sale. All take the position of the original moves within their day, so
 * that later counts keep their result. Their cost is that at the time of the sale, by all moves known now.
 */
function moveChangedGoods(
  ctx: Ctx,
  { invoices, word }: TradeSide,
  { stored, edited }: Correction,
  { staysOut, comesBack, leaves }: GoodsChange,
): number {
  const { companyId } = ctx
  const { id, invoice_number: number, invoice_date } = stored
  const decimals = bookDecimals(companyId)
  const worthOf = (portions: readonly Pick<Portion, 'quantity' | 'unitCost'>[]) =>
    sum(portions, ({ quantity, unitCost }) => round(quantity * unitCost, decimals), decimals)
  const placeInDay = positionsInDay(stored)
  const changed = new Set([
    ...comesBack.map(({ productId }) => productId),
    ...leaves.map(({ line }) => line.product_id),
  ])
  const unchanged = unchangedCosts(stored, changed, placeInDay)
  const costs = costsAtSale(stored, changed, unchanged)
  const booked = bookedCost(stored) || worthOf([...staysOut, ...comesBack])

  for (const portion of comesBack) {
    const move = {
      type: 'IN' as const,
      referenceType: `${invoices.type}_EDIT`,
      referenceId: id,
      notes: `تسوية مخزنية لإعادة الكميات السابقة لتعديل فاتورة ${word} رقم ${number}`,
      date: invoice_date,
      inPlaceOf: placeInDay(portion.productId),
      firstIssueId: null,
    }
    moveWithLots(ctx, { ...portion, ...move }, [id])
  }

  const cameBack = comesBack.map((portion) => ({ ...portion }))
  const issued = leaves.flatMap(({ line: sold, quantity: wanted }) => {
    const line = updateLeavingQuantity(edited, sold, wanted)
    const quantity = round(wanted + quantityOf(line) - quantityOf(sold), 4)
    const { product_id: productId } = line
    const warehouseId = line.warehouse_id || edited.warehouse_id
    const returned = takeFrom(cameBack, { productId }, quantity)
    const added = round(quantity - sum(returned, 'quantity', 4), 4)
    const additional = added > 0 ? [{ quantity: added, unitCost: productOf(ctx, line).cost_price }] : []
    const portions = [...returned, ...additional].map((portion) => {
      const unitCost = costs.get(productId) || portion.unitCost
      return { ...portion, productId, warehouseId, unitCost }
    })
    const isWhole = portions.length === 1 && quantity === quantityOf(line)
    for (const portion of portions) {
      const move = {
        type: 'OUT' as const,
        referenceType: invoices.type,
        referenceId: id,
        notes: `صرف مخزني لتعديل فاتورة ${word} رقم ${number}${isWhole ? packsIn(line) : ''}`,
        date: edited.invoice_date,
        inPlaceOf: placeInDay(productId),
      }
      moveWithLots(ctx, { ...portion, ...move })
    }
    return portions
  })
  if (staysOut.length + issued.length === 0) return 0
  const stays = staysOut.map((portion) => {
    return { ...portion, unitCost: costs.get(portion.productId) || portion.unitCost }
  })
  const before = worthOf([...comesBack, ...staysOut])
  return Math.max(0, round(booked - before + worthOf([...issued, ...stays]), decimals))
}

/**
 * Costs of products that have not changed since the sale. For these, the sale itself cannot have influenced the cost.
 */
function unchangedCosts(
  { company_id, invoice_date: day }: Invoice,
  productIds: Iterable<string>,
  placeInDay: PositionInDay,
): ReadonlyMap<string, number> {
  const yearId = resolveFiscalYearIdForDate(company_id, day)
  const costs = [...productIds].map(
    (one) => [one, costUnchangedSince(company_id, yearId, one, { day, moveId: placeInDay(one) })] as const,
  )
  return new Map(costs.filter((one): one is [string, number] => one[1] !== undefined))
}

/** The unit cost of each product when the sale took it, by all moves known now. */
function costsAtSale(
  { company_id, id, invoice_date }: Invoice,
  productIds: Iterable<string>,
  unchanged: ReadonlyMap<string, number>,
): ReadonlyMap<string, number> {
  const yearId = resolveFiscalYearIdForDate(company_id, invoice_date)
  const costThen = (one: string) =>
    unchanged.get(one) ?? costByMoves(company_id, yearId, one, { document: id })
  return new Map([...productIds].map((one) => [one, costThen(one)]))
}

/** The cost of goods that the sale's entry has booked. */
function bookedCost({ id, company_id }: Invoice): number {
  const booked = db.get<{ cost: number }>(
    `SELECT TOTAL(debit - credit) AS cost FROM journal_lines JOIN journal_entries entry ON entry.id = entry_id
     WHERE company_id = ? AND reference_id = ? AND reference_type = 'SALES' AND status = 'POSTED' AND account_id = ?`,
    company_id,
    id,
    ensureCogsPostingAccount(company_id).id,
  )
  return booked?.cost ?? 0
}
