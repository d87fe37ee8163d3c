import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { existingUserId } from '../company/users.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { isUnbookedKind } from '../ledger/documentKinds.ts'
import { generatePrefixedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { entryLine } from './costChange.ts'
import type { Count } from './days.ts'
import { isManualMove } from './documentKinds.ts'
import {
  COUNT_GAIN_ACCOUNTS,
  COUNT_LOSS_ACCOUNTS,
  getPostingAcc,
  resolveWarehouseAccount,
} from './documents/accounts.ts'
import { expectUnbookedDifference } from './transactionChanges.ts'
import type { NewStockMove, StockChange } from './writer.ts'

/*
 * Corrects the ledger after a move that is dated before a stock count.
 *
 * A count keeps the quantity that was found. A move dated before it therefore changes the difference between the books
 * and the count, and with it the gain or loss that was booked. Example: the books said 10 and the count found 8, so a
 * loss of 2 was booked. Now a sale of 1 is entered, dated before the count. The loss was really 1, so the value of one
 * piece is taken back from the losses on the day of the count.
 */

/** A stock change dated before a count, and the count as it was before that change. */
interface ChangeBeforeCount extends StockChange {
  ctx: Ctx
  productId: string
  unitCost: number
  count: Count
}

const REPLACEMENT_KEY = {}

/** Changes to each count while one document replaces another, by the id of the count. */
const replacement = () =>
  db.perTransaction(
    REPLACEMENT_KEY,
    () => ({ isActive: false, goods: new Map<string, ChangeBeforeCount>() }),
    () => {},
  )

/**
 * The differences collected by `bookChangeBeforeCount` after `beginReplacement`, to be booked at the end of the
 * transaction.
 */
export const changesByReplacement = (): ChangeBeforeCount[] => [...replacement().goods.values()]

/**
 * Call this before replacing a document, such as a corrected purchase. A later count has then found only the net
 * difference between the old and the new goods, so both are collected and booked together. A mere difference in price
 * is no counting difference.
 */
export function beginReplacement(): void {
  replacement().isActive = true
}

/**
 * Books how a back-dated move changes the result of the next count, on the day of the count. Gains reduce an earlier
 * loss first, and losses an earlier gain. Manual counts have no entry, so nothing is booked for them; the difference
 * stays unexplained.
 */
export function bookChangeBeforeCount(
  ctx: Ctx,
  { productId, unitCost, date, referenceType }: NewStockMove,
  { warehouseId, change }: StockChange,
  count: Count,
): void {
  const goods = { ctx, productId, unitCost, warehouseId, change, count }
  const isManualCount = isManualMove(count.reference_type)
  if (isManualMove(referenceType) || isUnbookedKind(ctx.companyId, referenceType)) {
    // The move has no entry of its own, so the difference corrected here remains unexplained.
    if (!isManualCount) expectUnbookedDifference(ctx, date, warehouseId, -bookDifference(goods))
  } else if (isManualCount)
    expectUnbookedDifference(ctx, date, warehouseId, -change * (count.unit_cost ?? unitCost))
  else if (replacement().isActive)
    replacement().goods.set(count.id, netDifference(replacement().goods.get(count.id), goods))
  else bookDifference(goods)
}

/** The net difference between goods and those that they replace, at the unit cost of the larger side. */
function netDifference(others: ChangeBeforeCount | undefined, goods: ChangeBeforeCount): ChangeBeforeCount {
  if (!others) return goods
  const change = round(others.change + goods.change, 4)
  const { unitCost } = change * goods.change > 0 ? goods : others
  return { ...others, change, unitCost }
}

/** Books the changed result of a count and returns by how much its value has grown. */
export function bookDifference(goods: ChangeBeforeCount): number {
  const { ctx, productId, unitCost, warehouseId, change, count } = goods
  const { companyId, user } = ctx
  const author = existingUserId(user.id) ?? null
  const decimals = bookDecimals(companyId)
  const { found, lost } = worthOfDifference(count, change, unitCost)
  const worth = round(found - lost, decimals)
  if (!worth) return 0
  ensureChart(companyId)
  const stock = resolveWarehouseAccount(companyId, warehouseId)
  const gain = round(found, decimals)
  const others = [
    { account: getPostingAcc(companyId, COUNT_GAIN_ACCOUNTS), amount: gain },
    { account: getPostingAcc(companyId, COUNT_LOSS_ACCOUNTS), amount: round(worth - gain, decimals) },
  ].filter(({ amount }) => amount)
  if (!stock || others.some(({ account }) => !account || account.id === stock.id)) return 0
  const product = db.get<{ name: string }>('SELECT name FROM products WHERE id = ?', productId)
  const memo = `فرق جرد ${product?.name} عن حركة مؤرخة قبل الجرد`
  insertEntry(
    {
      company_id: companyId,
      entry_number: generatePrefixedEntryNumber(companyId, 'JE-WD-'),
      date: count.move_date,
      description: memo,
      reference_type: 'WAREHOUSE_DOCUMENT',
      reference_id: count.reference_type === 'WAREHOUSE_DOCUMENT' ? count.reference_id : null,
      created_by: author,
      posted_by: author,
    },
    [
      entryLine(stock.id, worth, memo),
      ...others.map(({ account, amount }) => entryLine(account?.id as string, -amount, memo)),
    ],
    'je_wd_',
  )
  return worth
}

/**
 * By how much the count's gain (`found`) and loss (`lost`) change in value. The quantity that the count itself had
 * found or lost is valued at the cost of that time, everything beyond it at the cost of the moved goods.
 */
function worthOfDifference({ stock_change: before, found, unit_cost }: Count, change: number, cost: number) {
  const worth = (sign: 1 | -1) => {
    const from = Math.max(0, sign * before)
    const to = Math.max(0, sign * (before - change))
    const own = Math.max(0, sign * found)
    const known = Math.min(to, own) - Math.min(from, own)
    return known * (unit_cost ?? cost) + (to - from - known) * cost
  }
  return { found: worth(1), lost: worth(-1) }
}
