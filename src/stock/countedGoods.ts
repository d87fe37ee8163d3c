import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { ensureInventoryPostingAccount } from '../ledger/chart/guaranteed.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { lineOf } from './costChange.ts'
import type { Count } from './days.ts'
import { FOUND, getPostingAcc, LOST, resolveWarehouseAccount } from './documents/accounts.ts'
import { causeOf, expectDifference, isUnbookedKind, keepPlace } from './settlement.ts'
import { isByHand, knownUser, type NewStockMove, type StockChange } from './writer.ts'

/** Goods that have moved before a count, and the count as it was by then. */
interface CountedGoods extends StockChange {
  ctx: Ctx
  productId: string
  unitCost: number
  count: Count
}

const EXCHANGED = {}

/** What a transaction changes of each count, if its goods take the place of others. */
const exchange = () =>
  db.throughout(
    EXCHANGED,
    () => ({ isMeant: false, goods: new Map<string, CountedGoods>() }),
    () => {},
  )

/** At the end of a transaction, brings the ledger to what counts find after such an exchange. */
export function bookExchangedGoods(): void {
  const goods = [...exchange().goods.values()]
  for (const { ctx, count } of goods) keepPlace(causeOf(ctx, count.move_date))
  goods.forEach(bookDifference)
}

/**
 * Called before goods are put into the place of others: a count that has known both finds no more and no less than their
 * numbers differ by, and what they cost more or less is no matter of counting.
 */
export function exchangeGoods(): void {
  exchange().isMeant = true
}

/**
 * A document that is dated before a count changes what the books expected of it, and not what was found. The ledger
 * follows on the day of the count, as it does with any other difference: what the count has lost is taken back before
 * anything is gained, and the other way round. A count by hand has no entry: what it has found stays unexplained, also where a
 * count document had found and booked it before.
 */
export function bookCountedGoods(
  ctx: Ctx,
  { productId, unitCost, date, referenceType }: NewStockMove,
  { place, change }: StockChange,
  count: Count,
): void {
  const goods = { ctx, productId, unitCost, place, change, count }
  const isCountedByHand = isByHand(count.reference_type)
  if (isByHand(referenceType) || isUnbookedKind(ctx.companyId, referenceType)) {
    // A document takes back what it had found, and no other entry explains it.
    if (!isCountedByHand) expectUnbooked(ctx, date, place, -bookDifference(goods))
  } else if (isCountedByHand) expectUnbooked(ctx, date, place, -change * (count.unit_cost ?? unitCost))
  else if (exchange().isMeant) exchange().goods.set(count.id, netOf(exchange().goods.get(count.id), goods))
  else bookDifference(goods)
}

/** Tells the settlement that no document books what the goods in a place are worth more. */
export function expectUnbooked(ctx: Ctx, day: string, place: string | null, worth: number): void {
  if (!worth) return
  const { companyId } = ctx
  const { id } = resolveWarehouseAccount(companyId, place) ?? ensureInventoryPostingAccount(companyId)
  expectDifference(causeOf(ctx, day), { worth: round(worth, bookDecimals(companyId)), inStock: id })
}

/** By how much goods differ from the others whose place they take, at the cost of those that are more. */
function netOf(others: CountedGoods | undefined, goods: CountedGoods): CountedGoods {
  if (!others) return goods
  const change = round(others.change + goods.change, 4)
  const { unitCost } = change * goods.change > 0 ? goods : others
  return { ...others, change, unitCost }
}

/** Brings the ledger to what a count finds now, and gives how much more that is worth. */
function bookDifference({ ctx, productId, unitCost, place, change, count }: CountedGoods): number {
  const { companyId, user } = ctx
  const author = knownUser(user.id) ?? null
  const decimals = bookDecimals(companyId)
  const { found, lost } = worthOfDifference(count, change, unitCost)
  const worth = round(found - lost, decimals)
  if (!worth) return 0
  ensureChart(companyId)
  const stock = resolveWarehouseAccount(companyId, place)
  const gain = round(found, decimals)
  const others = [
    { account: getPostingAcc(companyId, FOUND), amount: gain },
    { account: getPostingAcc(companyId, LOST), amount: round(worth - gain, decimals) },
  ].filter(({ amount }) => amount)
  if (!stock || others.some(({ account }) => !account || account.id === stock.id)) return 0
  const product = db.get<{ name: string }>('SELECT name FROM products WHERE id = ?', productId)
  const memo = `فرق جرد ${product?.name} عن حركة مؤرخة قبل الجرد`
  insertEntry(
    {
      company_id: companyId,
      entry_number: generateCountedEntryNumber(companyId, 'JE-WD-'),
      date: count.move_date,
      description: memo,
      reference_type: 'WAREHOUSE_DOCUMENT',
      reference_id: count.reference_type === 'WAREHOUSE_DOCUMENT' ? count.reference_id : null,
      created_by: author,
      posted_by: author,
    },
    [
      lineOf(stock.id, worth, memo),
      ...others.map(({ account, amount }) => lineOf(account?.id as string, -amount, memo)),
    ],
    'je_wd_',
  )
  return worth
}

/**
 * How much more a count has found and lost for a move before it. What it had found or lost itself counts at the cost of then,
 * and all else at that of the goods that have moved.
 */
function worthOfDifference({ stock_change: before, found, unit_cost }: Count, change: number, cost: number) {
  const worth = (sign: 1 | -1) => {
    const [from, to, own] = [before, before - change, found].map((one) => Math.max(0, sign * one)) as [
      number,
      number,
      number,
    ]
    const known = Math.min(to, own) - Math.min(from, own)
    return known * (unit_cost ?? cost) + (to - from - known) * cost
  }
  return { found: worth(1), lost: worth(-1) }
}
