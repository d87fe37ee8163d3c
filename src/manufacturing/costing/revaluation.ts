import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { ensureAccount } from '../../ledger/chart/guaranteed.ts'
import type { FiscalYear } from '../../ledger/fiscal/context.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { generateCountedEntryNumber } from '../../ledger/journal/numbers.ts'
import { insertEntry, type NewLine } from '../../ledger/journal/writer.ts'
import { resolveWarehouseAccount } from '../../stock/documents/accounts.ts'
import type { Revaluation } from '../../stock/products/billCosting.ts'
import { knownUser } from '../../stock/writer.ts'
import '../documentKinds.ts'
import { ACCOUNTS } from '../orders/entries.ts'
import { postsManufacturing } from '../settings.ts'

/**
 * What goods in stock are worth more at a new cost is a variance of production: accounts and shelves then say the same
 * when the goods leave.
 */
export function bookRevaluation({ author, product, year, changes }: Revaluation): void {
  const { companyId, clientLocalDate, user } = author
  if (!postsManufacturing(companyId)) return
  const memo = `فرق تقييم مخزون ${product.name} بعد تغير تكلفته`
  const lines = linesOf(companyId, changes, memo)
  if (lines.length === 0) return

  const date = dayIn(year, clientLocalDate)
  const { fiscalYear, period } = assertOpenFor(author, 'PRODUCTION_ORDER', date)
  const writtenBy = knownUser(user?.id) ?? null
  insertEntry(
    {
      company_id: companyId,
      entry_number: generateCountedEntryNumber(companyId, 'JE-MFG-'),
      date,
      description: memo,
      reference_type: 'COST_CHANGE',
      reference_id: product.id,
      fiscal_year_id: fiscalYear?.id,
      period_id: period?.id,
      created_by: writtenBy,
      posted_by: writtenBy,
    },
    lines,
    'je_mfg_',
  )
}

/** What each warehouse has gained or lost, and against it the variance, unless they make up for each other. */
function linesOf(companyId: string, changes: Revaluation['changes'], memo: string): NewLine[] {
  const stock = changes.flatMap(({ warehouseId, worth }) => {
    const account = worth && resolveWarehouseAccount(companyId, warehouseId)
    return account ? [lineOf(account.id, worth, memo)] : []
  })
  const gained = round(sum(stock, 'debit') - sum(stock, 'credit'))
  if (!gained) return stock
  return [...stock, lineOf(ensureAccount(companyId, ACCOUNTS.variance).id, -gained, memo)]
}

const lineOf = (account_id: string, worth: number, memo: string): NewLine =>
  worth > 0 ? { account_id, debit: worth, memo } : { account_id, credit: -worth, memo }

/** Today, or the nearest day of the year whose goods they are: a company may still work on the old one in January. */
function dayIn(year: FiscalYear | undefined, today: string): string {
  if (!year) return today
  const { start_date, end_date } = year
  return today < start_date ? start_date : today > end_date ? end_date : today
}
