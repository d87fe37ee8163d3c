import { sum } from '../../core/aggregates.ts'
import { textOf } from '../../core/text.ts'
import { db } from '../db/connections.ts'
import { findOwned, requireOwned } from '../db/owned.ts'
import { type Account, getAccount, getKnownAccount, getOrCreateAccount } from '../ledger/chart/accounts.ts'
import { ensureAccount } from '../ledger/chart/guaranteed.ts'
import { KINDS } from '../ledger/chart/holders.ts'
import { ensureLinkedAccount } from '../ledger/chart/linked.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { CUSTOMERS, type Party, SUPPLIERS } from '../parties/kinds.ts'
import { balanceOf, getParty } from '../parties/parties.ts'
import type { TradeSide } from './sides.ts'

/** The stored customer or supplier of a document. */
export interface TradingParty {
  id: string
  name: string
  account_id: string | null
  /** Owed by a customer, or to a supplier, over all years. */
  balance: number
}

/** The party named in a request, if any. Refuses unknown ids. */
export function namedParty(
  companyId: string,
  { parties, missingParty }: TradeSide,
  id: unknown,
): TradingParty | undefined {
  return textOf(id) ? requireOwned<TradingParty>(parties, companyId, id, missingParty) : undefined
}

const PARTIES = { customer: CUSTOMERS, supplier: SUPPLIERS }

/** The customer or supplier with the same balances as in their list. */
export const listedParty = (companyId: string, { party }: TradeSide, partyId: string): Party | undefined =>
  getParty(companyId, PARTIES[party], partyId)

/** Owed by a customer, or to a supplier, in the viewed fiscal year. */
export const balanceInViewedYear = (
  companyId: string,
  side: TradeSide,
  partyId: string | null | undefined,
): number | null => (partyId ? balanceOf(companyId, PARTIES[side.party], partyId) : undefined) ?? null

/**
 * Adds to the stored balance of a party, which covers all years. Invoices and refunds increase it; payments and returns
 * reduce it.
 */
export function addToPartyBalance(
  companyId: string,
  side: Pick<TradeSide, 'parties'>,
  partyId: string | null | undefined,
  amount: number,
): void {
  if (!partyId) return
  db.run(
    `UPDATE ${side.parties} SET balance = COALESCE(balance, 0) + ?, updated_at = datetime('now')
     WHERE id = ? AND company_id = ?`,
    amount,
    partyId,
    companyId,
  )
}

/**
 * The ledger account of a party, or the shared account for documents without one. Call this before changing the party's
 * balance, because a newly created account starts with that balance.
 */
export function partyAccount(
  companyId: string,
  { party, parties, sharedAccountCodes }: Pick<TradeSide, 'party' | 'parties' | 'sharedAccountCodes'>,
  partyId: string | null | undefined,
): Account {
  const holder = findOwned<TradingParty>(parties, companyId, partyId)
  const own =
    holder && (getAccount(companyId, holder.account_id) ?? ensureLinkedAccount(companyId, party, holder.id))
  return (
    own ?? firstAccount(companyId, sharedAccountCodes, () => ensureAccount(companyId, sharedAccountCodes[0]))
  )
}

/**
 * The balance of the shared accounts for documents without a party, including sundry suppliers, to whom goods received
 * without an invoice are owed.
 */
export function owedWithoutParty(
  companyId: string,
  {
    name,
    party,
    parties,
    sharedAccountCodes,
  }: Pick<TradeSide, 'name' | 'party' | 'parties' | 'sharedAccountCodes'>,
): number {
  const shared = sharedAccountCodes.map((code) => getKnownAccount(companyId, code)).find(Boolean)
  const sundry = KINDS[party].excluded.map((code) => getKnownAccount(companyId, code))
  const accountIds = [shared, ...sundry]
    .flatMap((account) => account?.id ?? [])
    // In old databases, the shared account can belong to a party.
    .filter((id) => !db.get(`SELECT 1 FROM ${parties} WHERE account_id = ?`, id))
  if (accountIds.length === 0) return 0
  const moved = [...accountMovements(companyId, { accountIds }).values()]
  const owed = sum(moved, ({ debit, credit }) => debit - credit, 4)
  return name === 'sales' ? owed : 0 - owed
}

/** The first of these accounts that exists, or a new one. */
export function firstAccount(companyId: string, codes: readonly string[], make: () => Account): Account {
  for (const code of codes) {
    const account = getKnownAccount(companyId, code)
    if (account) return account
  }
  return make()
}

/** The account for tax on sales or on purchases. */
export const taxAccount = (companyId: string, { taxAccounts: { codes, toCreate } }: TradeSide): Account =>
  firstAccount(companyId, codes, () => getOrCreateAccount(companyId, toCreate))
