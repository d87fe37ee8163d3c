import { round } from '../../core/numbers.ts'
import type { Side } from '../../core/statements.ts'
import { db } from '../db/connections.ts'
import { findOneByOne } from '../http/turns.ts'
import { readAccounts } from '../ledger/chart/tree.ts'
import { COST_IN_YEAR } from '../stock/yearCosts.ts'
import { compareControl, onSide } from './amounts.ts'
import { sumByCode, sumLines } from './journal.ts'
import type { ReconciliationAudit, UnbalancedEntry } from './types.ts'

const MOST_ENTRIES = 50

/** Sets the ledger against the books beside it, over the whole history of the company. */
export async function reconciliationAudit(companyId: string, decimals: number): Promise<ReconciliationAudit> {
  const unbalancedEntries = await unbalancedEntriesOf(companyId)
  // What is compared is read at one moment.
  const accounts = readAccounts(companyId)
  const movements = sumLines(companyId, {})
  const control = (prefix: string, side: Side) =>
    round(
      onSide(
        side,
        sumByCode(accounts, movements, (code) => code.startsWith(prefix)),
      ),
      decimals,
    )
  const compare = (glControlBalance: number, books: Books) => {
    const total = round(books.total, decimals)
    return { ...compareControl(glControlBalance, total, decimals), glControlBalance, total }
  }

  const customers = booksOf('customers', companyId)
  const suppliers = booksOf('suppliers', companyId)
  const products = goodsOf(companyId)
  const { total: owedByCustomers, ...ofCustomers } = compare(control('122', 'DEBIT'), customers)
  const { total: owedToSuppliers, ...ofSuppliers } = compare(control('231', 'CREDIT'), suppliers)
  const { total: operationalValuation, ...ofStock } = compare(control('123', 'DEBIT'), products)
  return {
    isReconciled:
      unbalancedEntries.length === 0 &&
      [ofCustomers, ofSuppliers, ofStock].every(({ status }) => status === 'RECONCILED'),
    unbalancedEntriesCount: unbalancedEntries.length,
    unbalancedEntries,
    customerReconciliation: {
      ...ofCustomers,
      subsidiaryTotal: owedByCustomers,
      customerCount: customers.count,
    },
    supplierReconciliation: {
      ...ofSuppliers,
      subsidiaryTotal: owedToSuppliers,
      supplierCount: suppliers.count,
    },
    inventoryReconciliation: {
      ...ofStock,
      operationalValuation,
      productCount: products.count,
      note: 'Operational movements must not affect financial Trial Balance unless posted via journal entries.',
    },
  }
}

interface Books {
  total: number
  count: number
}

const booksOf = (table: 'customers' | 'suppliers', companyId: string) =>
  db.get<Books>(
    `SELECT TOTAL(balance) AS total, COUNT(*) AS count FROM ${table} WHERE company_id = ?`,
    companyId,
  ) as Books

/** What all years have left of the products in use, at what these cost in each of them. */
const goodsOf = (companyId: string): Books =>
  db.get<Books>(
    `SELECT (SELECT TOTAL(held_in_year * ${COST_IN_YEAR('product', 'stock.fiscal_year_id')})
         FROM stock_days stock JOIN products product ON product.id = product_id AND product.is_active = 1
         WHERE stock.company_id = own.id AND is_latest) AS total,
       (SELECT COUNT(*) FROM products WHERE company_id = own.id AND is_active = 1) AS count
     FROM companies own WHERE id = ?`,
    companyId,
  ) ?? { total: 0, count: 0 }

/** So many lines are added up at once. */
const LINES = 5000

/**
 * Each entry by itself: two that are off by the same may make up for each other. The lines are added up in the order of their
 * index, before any entry is looked at, since hardly one is left; CROSS keeps it so.
 */
async function unbalancedEntriesOf(companyId: string): Promise<UnbalancedEntry[]> {
  const found = await findOneByOne(entriesInPortions(), ([after, last]) =>
    db.all<UnbalancedEntry>(
      `SELECT je.id, entry_number, date, description, reference_type, sum_debit, sum_credit, diff
       FROM (
         SELECT entry_id, SUM(debit) AS sum_debit, SUM(credit) AS sum_credit,
           ROUND(ABS(SUM(debit) - SUM(credit)), 4) AS diff
         FROM journal_lines WHERE entry_id > ? AND entry_id <= ? GROUP BY entry_id HAVING diff > 0.005
       ) CROSS JOIN journal_entries je ON je.id = entry_id
       WHERE je.company_id = ? AND je.status = 'POSTED'`,
      after,
      last,
      companyId,
    ),
  )
  return found.sort((a, b) => b.date.localeCompare(a.date)).slice(0, MOST_ENTRIES)
}

/** The ids after which portions begin, and with which they end. */
function* entriesInPortions(): Generator<[after: string, last: string]> {
  let after = ''
  while (true) {
    const { last } = db.get<{ last: string | null }>(
      `SELECT COALESCE(
         (SELECT entry_id FROM journal_lines WHERE entry_id > ? ORDER BY entry_id LIMIT 1 OFFSET ${LINES}),
         (SELECT MAX(entry_id) FROM journal_lines WHERE entry_id > ?)) AS last`,
      after,
      after,
    ) as { last: string | null }
    if (last === null) return
    yield [after, last]
    after = last
  }
}
