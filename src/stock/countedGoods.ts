import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { lineOf } from './costChange.ts'
import type { StockChange, WrittenCount } from './days.ts'
import { FOUND, getPostingAcc, LOST, resolveWarehouseAccount } from './documents/accounts.ts'
import type { NewStockMove } from './writer.ts'
import { COST_IN_YEAR } from './yearCosts.ts'

/**
 * A document that is dated before a count changes what the books expected of it, and not what was found. The ledger
 * follows on the day of the count, as it does with any other difference: what the count has lost is taken back before
 * anything is gained, and the other way round.
 */
export function bookCountedGoods(move: NewStockMove, counted: StockChange): void {
  const { companyId, productId, createdBy } = move
  const { place, change, countedOn, count } = counted
  const product = db.get<{ name: string; cost: number }>(
    `SELECT name, ${COST_IN_YEAR('products')} AS cost FROM products WHERE id = ?`,
    resolveFiscalYearIdForDate(companyId, countedOn),
    productId,
  )
  const decimals = bookDecimals(companyId)
  const cost = product?.cost ?? 0
  const worth = round(-change * cost, decimals)
  if (!worth) return
  ensureChart(companyId)
  const gain = round(gainOf(counted) * cost, decimals)
  const others = [
    { account: getPostingAcc(companyId, FOUND), amount: gain },
    { account: getPostingAcc(companyId, LOST), amount: round(worth - gain, decimals) },
  ].filter(({ amount }) => amount)
  const stock = resolveWarehouseAccount(companyId, place)
  if (!stock || others.some(({ account }) => !account || account.id === stock.id)) return
  const memo = `فرق جرد ${product?.name} عن حركة مؤرخة قبل الجرد`
  insertEntry(
    {
      company_id: companyId,
      entry_number: generateCountedEntryNumber(companyId, 'JE-WD-'),
      date: countedOn as string,
      description: memo,
      reference_type: 'WAREHOUSE_DOCUMENT',
      reference_id: count?.reference_type === 'WAREHOUSE_DOCUMENT' ? count.reference_id : null,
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

/** How much more a count has gained for a move before it, all else being lost less. */
function gainOf({ change, count }: StockChange): number {
  const before = count ? bookedDifference(count, round(count.difference + change, 4)) : 0
  return Math.max(0, before - change) - Math.max(0, before)
}

/** How much of a difference stands in the ledger: nothing of what was found by hand, or by a document that is taken back. */
function bookedDifference({ reference_id, stock_change }: WrittenCount, difference: number): number {
  const isBooked = db.get(
    "SELECT 1 FROM warehouse_documents WHERE id = ? AND COALESCE(reversal_document_id, '') = ''",
    reference_id,
  )
  return isBooked ? difference : difference - (stock_change ?? difference)
}
