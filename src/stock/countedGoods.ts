import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { lineOf } from './costChange.ts'
import type { Count } from './days.ts'
import { FOUND, getPostingAcc, LOST, resolveWarehouseAccount } from './documents/accounts.ts'
import { causeOf, expectDifference } from './settlement.ts'
import { knownUser, type NewStockMove, type StockChange } from './writer.ts'

const EXCHANGED = {}

/** Whether the goods of a transaction take the place of others. */
const exchange = () =>
  db.throughout(
    EXCHANGED,
    () => ({ isMeant: false }),
    () => {},
  )

/**
 * Said by whoever puts goods into the place of others: a count that has known both has found nothing by that, and what they
 * cost more or less is no matter of counting.
 */
export function exchangeGoods(): void {
  exchange().isMeant = true
}

/**
 * A document that is dated before a count changes what the books expected of it, and not what was found. The ledger
 * follows on the day of the count, as it does with any other difference: what the count has lost is taken back before
 * anything is gained, and the other way round. Of a count by hand it knows nothing: that has found as much less or more that
 * nobody explains.
 */
export function bookCountedGoods(
  ctx: Ctx,
  { productId, unitCost, date }: NewStockMove,
  { place, change }: StockChange,
  count: Count,
): void {
  const { companyId, user } = ctx
  const author = knownUser(user.id) ?? null
  const decimals = bookDecimals(companyId)
  const stock = resolveWarehouseAccount(companyId, place)
  if (count.reference_type === 'MANUAL') {
    const worth = round(-change * (count.unit_cost ?? unitCost), decimals)
    if (stock) expectDifference(causeOf(ctx, date), { worth, inStock: stock.id })
    return
  }
  if (exchange().isMeant) return
  const { found, lost } = worthOfDifference(count, change, unitCost)
  const worth = round(found - lost, decimals)
  if (!worth) return
  ensureChart(companyId)
  const gain = round(found, decimals)
  const others = [
    { account: getPostingAcc(companyId, FOUND), amount: gain },
    { account: getPostingAcc(companyId, LOST), amount: round(worth - gain, decimals) },
  ].filter(({ amount }) => amount)
  if (!stock || others.some(({ account }) => !account || account.id === stock.id)) return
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
