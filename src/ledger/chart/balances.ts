import { numberOrZero, round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { type FiscalYear, getEffectiveFiscalYear } from '../fiscal/context.ts'
import { computeAccountMovementsMapForFy } from '../fiscal/maps.ts'
import { amountOnNormalSide } from '../journal/writer.ts'
import type { Account } from './accounts.ts'

/** Movements of a company's accounts in one year, or over all years. */
export interface Books {
  year: FiscalYear | undefined
  movements: ReadonlyMap<string, { debit: number; credit: number }>
  /** Balances of customers and suppliers by account. Filled only if no year applies. */
  parties: ReadonlyMap<string, number>
}

/** Reads the given year, or else the effective one. `ALL` reads all years. */
export function readBooks(companyId: string, yearId?: string, asOfDate?: string): Books {
  const year = getEffectiveFiscalYear(companyId, yearId)
  const movements = computeAccountMovementsMapForFy(companyId, year, asOfDate)
  return { year, movements, parties: year ? new Map() : partyBalances(companyId) }
}

/**
 * If a customer and a supplier share an account, the customer's balance counts: later rows replace earlier
 * ones.
 */
function partyBalances(companyId: string): Map<string, number> {
  const rows = db.all<{ account_id: string; balance: unknown }>(
    `SELECT account_id, balance FROM suppliers WHERE company_id = ? AND account_id IS NOT NULL
     UNION ALL SELECT account_id, balance FROM customers WHERE company_id = ? AND account_id IS NOT NULL`,
    companyId,
    companyId,
  )
  return new Map(rows.map(({ account_id, balance }) => [account_id, numberOrZero(balance)]))
}

/** The balance of an account on the normal side of its type. */
export function balanceIn(
  { movements, parties }: Books,
  { id, type }: Pick<Account, 'id' | 'type'>,
  decimals: number,
): number {
  const { debit = 0, credit = 0 } = movements.get(id) ?? {}
  return round(parties.get(id) ?? amountOnNormalSide(type, debit, credit), decimals)
}

/** Corrects the stored balances of all accounts from the journal of all years. */
export function reconcileAccountBalances(companyId: string) {
  const books = readBooks(companyId, 'ALL')
  const accounts = db.all<Pick<Account, 'id' | 'type' | 'balance'>>(
    'SELECT id, type, balance FROM accounts WHERE company_id = ?',
    companyId,
  )
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const wrong = accounts
    .map((account) => {
      const due = balanceIn(books, account, decimals)
      return { id: account.id, due, difference: Math.abs(due - account.balance) }
    })
    .filter(({ difference }) => difference > 10 ** -(decimals + 1))
  db.transaction(() => {
    for (const { id, due } of wrong) db.run('UPDATE accounts SET balance = ? WHERE id = ?', due, id)
  })
  return { success: true, reconciledCount: wrong.length }
}

/**
 * Runs a repair before a list is read. If the repair fails, only its own writes are rolled back and the list
 * shows the stored data.
 */
export function repairOrWarn(what: string, repair: () => void): void {
  try {
    db.savepoint(repair)
  } catch (error) {
    console.warn(`[Accounts] ${what} failed:`, error)
  }
}
