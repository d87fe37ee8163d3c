import { round } from '../../../core/numbers.ts'
import { companyDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, inList } from '../../db/sql.ts'
import { accountMovements } from '../journal/days.ts'
import type { Movement } from '../journal/scope.ts'
import { buildDateColumnFyClause, type FiscalYear } from './context.ts'

export interface PartnerBalances {
  customerBalanceMap: Map<string, number>
  supplierBalanceMap: Map<string, number>
}

/** A payment voucher without a journal entry, from older files. */
interface VoucherWithoutEntry {
  isReceipt: number
  amount: number
  paymentAccount: string | null
  partyAccount: string | null
}

/**
 * Movements of all accounts, or of one, within a year or over all years, up to a day. Not rounded. Includes
 * vouchers without a journal entry.
 */
export function computeAccountMovementsMapForFy(
  companyId: string,
  year: FiscalYear | undefined,
  asOfDate?: string | null,
  accountId?: string,
): Map<string, Movement> {
  const accountIds = accountId ? [accountId] : undefined
  const movements = accountMovements(companyId, { year, to: asOfDate, accountIds })
  const add = (account: string | null, debit: number, credit: number) => {
    if (!account) return
    const moved = movements.get(account) ?? { debit: 0, credit: 0 }
    movements.set(account, { debit: moved.debit + debit, credit: moved.credit + credit })
  }
  for (const { isReceipt, amount, paymentAccount, partyAccount } of vouchersWithoutEntry(
    companyId,
    year,
    asOfDate,
  )) {
    add(isReceipt ? paymentAccount : partyAccount, amount, 0)
    add(isReceipt ? partyAccount : paymentAccount, 0, amount)
  }
  return movements
}

function vouchersWithoutEntry(
  companyId: string,
  year: FiscalYear | undefined,
  asOfDate: string | null | undefined,
): VoucherWithoutEntry[] {
  const within = and(
    buildDateColumnFyClause(year, 'date'),
    asOfDate ? { sql: 'date <= ?', params: [asOfDate] } : undefined,
  )
  return db.all<VoucherWithoutEntry>(
    `SELECT type = 'CUSTOMER_RECEIPT' AS isReceipt, amount, account_id AS paymentAccount,
       CASE COALESCE(NULLIF(party_type, ''), IIF(type = 'SUPPLIER_PAYMENT', 'SUPPLIER', 'CUSTOMER'))
         WHEN 'SUPPLIER' THEN (SELECT account_id FROM suppliers WHERE id = party_id)
         ELSE (SELECT account_id FROM customers WHERE id = party_id) END AS partyAccount
     FROM erp_payments
     WHERE company_id = ? AND status = 'POSTED' AND COALESCE(journal_entry_id, '') = '' AND amount > 0
       AND type IN ('CUSTOMER_RECEIPT', 'SUPPLIER_PAYMENT') AND ${within.sql}`,
    companyId,
    ...within.params,
  )
}

/**
 * Balances of customers and suppliers from the movements of one year, optionally only for the holder of one
 * account.
 */
export function computePartnerBalancesForFy(
  companyId: string,
  year: FiscalYear,
  accountId?: string,
): PartnerBalances {
  return partnerBalances(
    companyId,
    computeAccountMovementsMapForFy(companyId, year, null, accountId),
    accountId ? [accountId] : undefined,
  )
}

export function partnerBalances(
  companyId: string,
  movements: ReadonlyMap<string, Movement>,
  accountIds?: readonly string[],
): PartnerBalances {
  const decimals = companyDecimals(companyId)
  const balances = (table: 'customers' | 'suppliers') => {
    const sign = table === 'customers' ? 1 : -1
    const { sql, params } = and(
      { sql: 'company_id = ?', params: [companyId] },
      accountIds && inList('account_id', accountIds),
    )
    const parties = db.all<{ id: string; account_id: string | null }>(
      `SELECT id, account_id FROM ${table} WHERE ${sql}`,
      ...params,
    )
    return new Map(
      parties.map(({ id, account_id }) => {
        const { debit, credit } = movements.get(account_id ?? '') ?? { debit: 0, credit: 0 }
        return [id, round(sign * (debit - credit), decimals)]
      }),
    )
  }
  return { customerBalanceMap: balances('customers'), supplierBalanceMap: balances('suppliers') }
}
