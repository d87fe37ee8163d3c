import { positiveOrZero, round } from '../../../core/numbers.ts'
import { requireApproval } from '../../access/approval.ts'
import { assertHasAnyKey } from '../../access/rights.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { findOwned, requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { authorOf } from '../../ledger/journal/audit.ts'
import { type JournalEntry, writeReversal } from '../../ledger/journal/writer.ts'
import { OPENING_CANCEL } from '../documentKinds.ts'
import {
  baseUnitCost,
  requireDocument,
  type WarehouseDocument,
  warehouseIdOf,
} from '../documents/documents.ts'
import { insertDocument } from '../documents/drafts.ts'
import { postDocument } from '../documents/posting.ts'
import { reverseDocument } from '../documents/reversal.ts'
import { allowsNegativeStock } from '../negativeStock.ts'
import { availableStock } from '../reading.ts'
import { writeStockMove } from '../writer.ts'
import { type OpeningGoods, type OpeningGoodsFilter, openingGoods } from './openingGoods.ts'
import { enterOpeningStock } from './openingStock.ts'
import { MISSING_PRODUCT, type Product } from './products.ts'

/*
 * Corrects opening stock that was entered with a wrong quantity or cost. The wrong goods are reversed and the right
 * ones entered, both on their original day.
 */

interface Corrected {
  id: string
  quantity: number
  unit_cost: number
}

/**
 * Reverses opening stock and enters it with the corrected quantity and cost, on its original day. The difference is
 * booked against capital, and goods sold since then get the corrected cost.
 */
export function correctOpeningGoods(ctx: Ctx, asked: OpeningGoodsFilter, sent: unknown): OpeningGoods[] {
  const { companyId } = ctx
  const goods = openingGoods(companyId, asked)
  const corrected = readCorrections(goods, sent)
  const ofDocuments = new Set(goods.flatMap(({ document_id }) => document_id ?? []))
  return db.transaction(() => {
    for (const id of ofDocuments) correctReceipt(ctx, id, goods, corrected)
    for (const one of goods) {
      const change = corrected.get(one.id)
      if (change && !one.document_id) correctMove(ctx, one, change)
    }
    for (const one of goods) if (corrected.has(one.id)) assertEnough(companyId, one)
    return openingGoods(companyId, asked)
  })
}

/** The rows of the request whose quantity or cost differs from the stored one, by move id. */
function readCorrections(goods: readonly OpeningGoods[], sent: unknown): Map<string, Corrected> {
  const corrected = new Map<string, Corrected>()
  for (const line of Array.isArray(sent) ? sent : []) {
    const { id, quantity, unit_cost }: Partial<Record<keyof Corrected, unknown>> = Object(line)
    const stored = goods.find((one) => one.id === id)
    if (!stored) throw new Refusal('الرصيد الافتتاحي المطلوب تصحيحه غير موجود أو سبق إلغاؤه.')
    const read = {
      id: stored.id,
      quantity: round(positiveOrZero(quantity ?? stored.quantity), 4),
      unit_cost: positiveOrZero(unit_cost ?? stored.unit_cost),
    }
    if (read.quantity !== stored.quantity || read.unit_cost !== stored.unit_cost)
      corrected.set(stored.id, read)
  }
  if (corrected.size === 0) throw new Refusal('لم يتغير شيء في الرصيد الافتتاحي.')
  return corrected
}

/** Corrects stock that was entered together with its product. */
function correctMove(ctx: Ctx, goods: OpeningGoods, { quantity, unit_cost }: Corrected): void {
  const { companyId } = ctx
  const { id, product_id, product_name, warehouse_id, date } = goods
  assertOpenFor(ctx, 'STOCK', date)
  const act = { action: 'CORRECT_OPENING_STOCK', entityType: 'Product', entityId: product_id }
  requireApproval(ctx, act)
  // Goods without value have no entry, so their own id becomes the reference.
  const reference = goods.reference_id ?? id
  updateRow('stock_moves', id, { reference_id: reference })
  const inPlaceOf = firstMoveOf(id)
  writeStockMove(ctx, {
    productId: product_id,
    type: 'OUT',
    quantity: goods.quantity,
    unitCost: goods.unit_cost,
    warehouseId: warehouse_id,
    date,
    undoes: id,
    inPlaceOf,
    referenceType: OPENING_CANCEL,
    referenceId: reference,
    notes: 'تصحيح رصيد مخزني افتتاحي',
  })
  const entry = findOwned<JournalEntry>('journal_entries', companyId, reference)
  if (entry && !entry.reversal_entry_id)
    writeReversal(entry, { date, reason: 'تصحيح رصيد مخزني افتتاحي', authorizedBy: authorOf(ctx) })
  if (quantity > 0) {
    const product = requireOwned<Product>('products', companyId, product_id, MISSING_PRODUCT)
    enterOpeningStock(ctx, {
      product: { ...product, cost_price: unit_cost },
      quantity,
      warehouseId: warehouse_id,
      data: { opening_date: date },
      inPlaceOf,
    })
  }
  const oldValues = { quantity: goods.quantity, unit_cost: goods.unit_cost }
  const newValues = { quantity, unit_cost }
  auditBy(ctx, { ...act, module: 'INVENTORY', entityName: product_name, oldValues, newValues })
}

/** Reverses a receipt and posts the corrected one in its place. */
function correctReceipt(
  ctx: Ctx,
  id: string,
  goods: readonly OpeningGoods[],
  corrected: ReadonlyMap<string, Corrected>,
): void {
  const document = requireDocument(ctx.companyId, id)
  const moves = goods.filter(({ document_id }) => document_id === id)
  if (!moves.some((move) => corrected.has(move.id))) return
  assertHasAnyKey(ctx, ['inventory.receipt.post'])
  const inPlaceOf = (productId: string) =>
    firstMoveOf(moves.find(({ product_id }) => product_id === productId)?.id)
  reverseDocument(ctx, id, 'تصحيح رصيد مخزني افتتاحي', { inPlaceOf })
  const lines = linesOf(document, moves, corrected)
  if (lines.length === 0) return
  const { company_id, doc_type, document_date, source_warehouse_id, purpose, reason, notes } = document
  const head = { company_id, doc_type, document_date, source_warehouse_id, purpose, reason, notes }
  const replacing = insertDocument(ctx, { ...head, destination_warehouse_id: warehouseIdOf(document) }, lines)
  postDocument(ctx, replacing.id, { allowNegativeStock: true, inPlaceOf })
}

/** The move whose position within the day the correction takes, so that a count later that day keeps its result. */
const firstMoveOf = (moveId: string | undefined): string | undefined =>
  db.get<{ id: string }>('SELECT COALESCE(in_place_of, id) AS id FROM stock_moves WHERE id = ?', moveId)?.id

/** The lines of the new receipt with the corrected values, in the units of the old one. */
function linesOf(
  document: WarehouseDocument,
  moves: readonly OpeningGoods[],
  corrected: ReadonlyMap<string, Corrected>,
) {
  const left = [...moves]
  return document.items.flatMap((item) => {
    const { product_id, unit, conversion_factor, system_quantity, lot_id, serial_number, notes } = item
    // Each line has one move, in the order of the lines.
    const index = left.findIndex((move) => move.product_id === product_id)
    const [move] = index < 0 ? [] : left.splice(index, 1)
    const { quantity: base_quantity, unit_cost } = (move && corrected.get(move.id)) ?? {
      quantity: item.base_quantity,
      unit_cost: baseUnitCost(item),
    }
    const factor = item.quantity ? item.base_quantity / item.quantity : 1
    const quantity = round(base_quantity / factor, 4)
    const line = { product_id, unit, conversion_factor, system_quantity, lot_id, serial_number, notes }
    return quantity > 0
      ? {
          ...line,
          quantity,
          base_quantity,
          difference_quantity: quantity,
          // Unit cost times quantity must give the exact value, even if the pieces don't fill a whole pack.
          unit_cost: (unit_cost * base_quantity) / quantity,
        }
      : []
  })
}

/** Refuses a correction after which more has left the warehouse than was ever in it. */
function assertEnough(
  companyId: string,
  { product_id: productId, product_name, warehouse_id, date }: OpeningGoods,
): void {
  const left = availableStock(companyId, { productId, warehouseId: warehouse_id, dateInYear: date })
  if (left >= 0 || allowsNegativeStock(companyId, 'warehouseDocument')) return
  throw new Refusal(
    `لا يمكن تصحيح الرصيد الافتتاحي للصنف (${product_name}) إلى هذه الكمية، لأن ما خرج منه بعد ذلك أكثر منها بمقدار (${-left}).`,
  )
}
