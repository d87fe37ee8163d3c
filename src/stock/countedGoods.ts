import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { lineOf } from './costChange.ts'
import type { Count, StockChange } from './days.ts'
import { FOUND, getPostingAcc, LOST, resolveWarehouseAccount } from './documents/accounts.ts'
import { expectDifference } from './settlement.ts'
import type { NewStockMove } from './writer.ts'

/**
 * A document that is dated before a count changes what the books expected of it, and not what was found. The ledger
 * follows on the day of the count, as it does with any other difference: what the count has lost is taken back before
 * anything is gained, and the other way round.
 */
export function bookCountedGoods(
  move: NewStockMove,
  { place, change, count }: StockChange & { count: Count },
): void {
  const { companyId, productId, createdBy, unitCost } = move
  const decimals = bookDecimals(companyId)
  const { found, lost, explained } = worthOfDifference(count, change, unitCost)
  const inStock = resolveWarehouseAccount(companyId, place)?.id
  if (explained && inStock)
    expectDifference({ companyId, day: move.date }, { worth: round(explained, decimals), inStock })
  const worth = round(found - lost, decimals)
  if (!worth) return
  ensureChart(companyId)
  const gain = round(found, decimals)
  const others = [
    { account: getPostingAcc(companyId, FOUND), amount: gain },
    { account: getPostingAcc(companyId, LOST), amount: round(worth - gain, decimals) },
  ].filter(({ amount }) => amount)
  const stock = resolveWarehouseAccount(companyId, place)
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
      created_by: createdBy ?? null,
      posted_by: createdBy ?? null,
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
 * and all else at that of the goods that have moved. Of a count by hand, the ledger does not know that first part.
 */
function worthOfDifference(count: Count, change: number, unitCost: number) {
  const { stock_change: before, found, unit_cost } = count
  const isByHand = count.reference_type === 'MANUAL'
  const worth = (sign: 1 | -1) => {
    const [from, to, own] = [before, before - change, found].map((one) => Math.max(0, sign * one)) as [
      number,
      number,
      number,
    ]
    const known = Math.min(to, own) - Math.min(from, own)
    const beyond = (to - from - known) * unitCost
    return isByHand
      ? { booked: beyond, known: known * unitCost }
      : { booked: beyond + known * (unit_cost ?? unitCost), known: 0 }
  }
  const [gained, missed] = [worth(1), worth(-1)]
  return { found: gained.booked, lost: missed.booked, explained: gained.known - missed.known }
}
