import { db } from '../../db/connections.ts'
import { addToPartyBalance } from '../parties.ts'
import { SIDES } from '../sides.ts'
import type { StoredVoucher } from './reading.ts'

/**
 * Changes the balances of customers and suppliers by the amounts that the voucher's entry has booked to their accounts,
 * so that both always agree. `factor` -1 undoes it.
 */
export function addEntryToPartyBalances(
  {
    company_id,
    party_id,
    journal_entry_id,
  }: Pick<StoredVoucher, 'company_id' | 'party_id' | 'journal_entry_id'>,
  factor: 1 | -1,
): void {
  const lines = db.all<{ account_id: string; debit: number }>(
    'SELECT account_id, debit - credit AS debit FROM journal_lines WHERE entry_id = ?',
    journal_entry_id,
  )
  for (const { account_id, debit } of lines)
    for (const side of Object.values(SIDES)) {
      // In old databases, several parties can share an account.
      const holder = db.get<{ id: string }>(
        `SELECT id FROM ${side.parties} WHERE company_id = ? AND account_id = ? ORDER BY id = ? DESC LIMIT 1`,
        company_id,
        account_id,
        party_id,
      )
      addToPartyBalance(company_id, side, holder?.id, factor * (side.name === 'sales' ? debit : -debit))
    }
}
