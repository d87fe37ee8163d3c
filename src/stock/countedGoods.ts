import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { lineOf } from './costChange.ts'
import type { StockChange, WrittenCount } from './days.ts'
import { FOUND, getPostingAcc, LOST, resolveWarehouseAccount } from './documents/accounts.ts'
import type { NewStockMove } from './writer.ts'

/**
 * A document that is dated before a count changes what the books expected of it, and not what was found. The ledger
 * follows on the day of the count, as it does with any other difference: what the count has lost is taken back before
 * anything is gained, and the other way round.
 */
export function bookCountedGoods(move: NewStockMove, { place, change, countedOn, count }: StockChange): void {
  const { companyId, productId, createdBy, unitCost } = move
  const decimals = bookDecimals(companyId)
  const { found, lost } = count
    ? worthOfDifference(count, change, unitCost)
    : { found: 0, lost: change * unitCost }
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

/**
 * How much more a count has found and lost for a move before it. As far as it had booked that itself, it counts at the cost
 * of then, and all else at that of the goods that have moved.
 */
function worthOfDifference(count: WrittenCount, change: number, unitCost: number) {
  const isBooked = isInLedger(count)
  const { difference, stock_change, unit_cost } = count
  const written = stock_change ?? difference
  const after = isBooked ? difference : round(difference - written, 4)
  const before = round(after + change, 4)
  const worth = (sign: 1 | -1) => {
    const [from, to, own] = [before, after, isBooked ? written : 0].map((one) => Math.max(0, sign * one)) as [
      number,
      number,
      number,
    ]
    const booked = Math.min(to, own) - Math.min(from, own)
    return booked * (unit_cost ?? unitCost) + (to - from - booked) * unitCost
  }
  return { found: worth(1), lost: worth(-1) }
}

/** Nothing of what was found by hand stands in the ledger, nor of what a document has found that is taken back. */
const isInLedger = ({ reference_id }: WrittenCount): boolean =>
  db.get(
    "SELECT 1 FROM warehouse_documents WHERE id = ? AND COALESCE(reversal_document_id, '') = ''",
    reference_id,
  ) !== undefined
