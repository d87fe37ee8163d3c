import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { flatMapInTurns } from '../http/turns.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { agreementOf } from '../stock/agreement.ts'
import { owedWithoutParty } from '../trading/parties.ts'
import { SIDES, type TradeSide } from '../trading/sides.ts'
import { controlAccounts } from './controls.ts'
import type { ReconciliationAudit, UnbalancedEntry } from './types.ts'

const MAX_LISTED_ENTRIES = 50

/** Compares the ledger with the balances of customers, suppliers and stock, and lists unbalanced entries. */
export async function reconciliationAudit(companyId: string, decimals: number): Promise<ReconciliationAudit> {
  const unbalancedEntries = await unbalancedEntriesOf(companyId)
  // No other request is served between these reads, so that the compared figures belong together.
  const { balance, compare } = controlAccounts(companyId, decimals)
  const customers = partyTotals(companyId, SIDES.sales)
  const suppliers = partyTotals(companyId, SIDES.purchases)
  const { total: owedByCustomers, ...ofCustomers } = compare('122', 'DEBIT', customers.total)
  const { total: owedToSuppliers, ...ofSuppliers } = compare('231', 'CREDIT', suppliers.total)
  const ofStock = stockOf(companyId, balance('123', 'DEBIT'), decimals)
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
      productCount: productsInUse(companyId),
      note: 'Operational movements must not affect financial Trial Balance unless posted via journal entries.',
    },
  }
}

/**
 * Total balance and number of parties. Includes amounts owed without a party, which have an account of their
 * own.
 */
export function partyTotals(companyId: string, side: TradeSide): { total: number; count: number } {
  const { total, count } = db.get<{ total: number; count: number }>(
    `SELECT TOTAL(balance) AS total, COUNT(*) AS count FROM ${side.parties} WHERE company_id = ?`,
    companyId,
  ) ?? { total: 0, count: 0 }
  return { total: total + owedWithoutParty(companyId, side), count }
}

/** Compares the current stock value with the ledger of the same year, because each year has its own stock. */
function stockOf(companyId: string, booked: number, decimals: number) {
  const yearId = getEffectiveFiscalYear(companyId)?.id
  const { worth, agrees } = agreementOf({ companyId, yearId }, booked)
  return {
    status: agrees ? ('RECONCILED' as const) : ('DISCREPANCY' as const),
    difference: round(Math.abs(worth - booked), decimals),
    glControlBalance: round(booked, decimals),
    operationalValuation: worth,
  }
}

const productsInUse = (companyId: string): number =>
  db.get<{ count: number }>(
    'SELECT COUNT(*) AS count FROM products WHERE company_id = ? AND is_active = 1',
    companyId,
  )?.count ?? 0

/** Number of lines that are summed in one step. */
const LINES_PER_STEP = 5000

/**
 * Checks entries one by one, because two errors can cancel each other out. Lines are summed in index order
 * before they are joined with entries, since hardly any are left then. CROSS JOIN keeps that order.
 */
async function unbalancedEntriesOf(companyId: string): Promise<UnbalancedEntry[]> {
  const found = await flatMapInTurns(entryRanges(), ([after, last]) =>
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
  return found.sort((a, b) => b.date.localeCompare(a.date)).slice(0, MAX_LISTED_ENTRIES)
}

/** Yields ranges of entry ids, one per step. `after` is exclusive, `last` inclusive. */
function* entryRanges(): Generator<[after: string, last: string]> {
  let after = ''
  while (true) {
    const { last } = db.get<{ last: string | null }>(
      `SELECT COALESCE(
         (SELECT entry_id FROM journal_lines WHERE entry_id > ? ORDER BY entry_id LIMIT 1 OFFSET ${LINES_PER_STEP}),
         (SELECT MAX(entry_id) FROM journal_lines WHERE entry_id > ?)) AS last`,
      after,
      after,
    ) as { last: string | null }
    if (last === null) return
    yield [after, last]
    after = last
  }
}
