import { round } from '../../core/numbers.ts'
import type { Side } from '../../core/statements.ts'
import { db } from '../db/connections.ts'
import { readAccounts } from '../ledger/chart/tree.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import { compareControl, netDebit, onSide } from './amounts.ts'
import { sumByCode, sumLines } from './journal.ts'
import type { ReconciliationAudit, UnbalancedEntry } from './types.ts'

const MOST_ENTRIES = 50

/** Sets the ledger against the books beside it, over the whole history of the company. */
export function reconciliationAudit(companyId: string, decimals: number): ReconciliationAudit {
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

  const customers = booksOf('customers', 'balance', companyId)
  const suppliers = booksOf('suppliers', 'balance', companyId)
  const products = booksOf('products', 'stock_quantity * cost_price', companyId, 'AND is_active = 1')
  const { total: owedByCustomers, ...ofCustomers } = compare(control('122', 'DEBIT'), customers)
  const { total: owedToSuppliers, ...ofSuppliers } = compare(control('231', 'CREDIT'), suppliers)
  const { total: operationalValuation, ...ofStock } = compare(control('123', 'DEBIT'), products)
  const unbalancedEntries = isEven(companyId, movements) ? [] : unbalancedEntriesOf(companyId)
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

const booksOf = (
  table: 'customers' | 'suppliers' | 'products',
  worth: string,
  companyId: string,
  more = '',
) =>
  db.get<Books>(
    `SELECT TOTAL(${worth}) AS total, COUNT(*) AS count FROM ${table} WHERE company_id = ? ${more}`,
    companyId,
  ) as Books

/** Whether neither the ledger as a whole nor what any entry says of itself is off: then no lines need be added up. */
function isEven(companyId: string, movements: ReadonlyMap<string, Movement>): boolean {
  const difference = [...movements.values()].reduce((sum, movement) => sum + netDebit(movement), 0)
  const uneven = db.get(
    `SELECT 1 FROM journal_entries
     WHERE company_id = ? AND status = 'POSTED' AND ABS(total_debit - total_credit) > 0.004`,
    companyId,
  )
  return Math.abs(difference) < 0.004 && !uneven
}

/** The lines are added up in the order of their index, before any entry is looked at: hardly one is left. */
const unbalancedEntriesOf = (companyId: string): UnbalancedEntry[] =>
  db.all<UnbalancedEntry>(
    `SELECT je.id, entry_number, date, description, reference_type, sum_debit, sum_credit, diff
     FROM (
       SELECT entry_id, SUM(debit) AS sum_debit, SUM(credit) AS sum_credit,
         ROUND(ABS(SUM(debit) - SUM(credit)), 4) AS diff
       FROM journal_lines GROUP BY entry_id HAVING diff > 0.005
     ) JOIN journal_entries je ON je.id = entry_id
     WHERE je.company_id = ? AND je.status = 'POSTED' ORDER BY date DESC, entry_number LIMIT ${MOST_ENTRIES}`,
    companyId,
  )
