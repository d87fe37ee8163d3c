import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { generateCountedEntryNumber } from '../ledger/journal/numbers.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import type { StockChange } from './days.ts'
import { FOUND, getPostingAcc, LOST, resolveWarehouseAccount } from './documents/accounts.ts'
import type { NewStockMove } from './writer.ts'
import { COST_IN_YEAR } from './yearCosts.ts'

/**
 * A document that is dated before a count changes what the books expected of it, and not what was found. The ledger
 * follows on the day of the count, as it does with any other difference.
 */
export function bookCountedGoods(move: NewStockMove, { place, change, countedOn }: StockChange): void {
  const { companyId, productId, createdBy } = move
  const product = db.get<{ name: string; cost: number }>(
    `SELECT name, ${COST_IN_YEAR('products')} AS cost FROM products WHERE id = ?`,
    resolveFiscalYearIdForDate(companyId, countedOn),
    productId,
  )
  ensureChart(companyId)
  const worth = round(-change * (product?.cost ?? 0), bookDecimals(companyId))
  const other = worth && getPostingAcc(companyId, worth > 0 ? FOUND : LOST)
  const stock = other && resolveWarehouseAccount(companyId, place)
  if (!other || !stock || other.id === stock.id) return
  const memo = `فرق جرد ${product?.name} عن حركة مؤرخة قبل الجرد`
  const [amount, taking, giving] = worth > 0 ? [worth, stock, other] : [-worth, other, stock]
  insertEntry(
    {
      company_id: companyId,
      entry_number: generateCountedEntryNumber(companyId, 'JE-WD-'),
      date: countedOn as string,
      description: memo,
      reference_type: 'WAREHOUSE_DOCUMENT',
      reference_id: countOf(productId, place, countedOn),
      created_by: createdBy ?? null,
      posted_by: createdBy ?? null,
    },
    [
      { account_id: taking.id, debit: amount, memo },
      { account_id: giving.id, credit: amount, memo },
    ],
    'je_wd_',
  )
}

/** The document of the count; one that was entered by hand has none. */
const countOf = (productId: string, place: string | null, day: string | null): string | null =>
  db.get<{ reference_id: string | null }>(
    `SELECT reference_id FROM stock_moves WHERE product_id = ? AND warehouse_id IS ? AND move_date = ?
       AND type = 'ADJUSTMENT' AND reference_type = 'WAREHOUSE_DOCUMENT' ORDER BY rowid LIMIT 1`,
    productId,
    place,
    day,
  )?.reference_id ?? null
