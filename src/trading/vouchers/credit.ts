import { sum } from '../../../core/aggregates.ts'
import { isPosted, isVoid } from '../../../core/invoiceStates.ts'
import { round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { findOwned } from '../../db/owned.ts'
import { fiscalYears } from '../../ledger/fiscal/context.ts'
import { customerAdvances, movementsNotBroughtForward } from '../../ledger/fiscal/earlierYears.ts'
import { accountMovements } from '../../ledger/journal/days.ts'
import type { Invoice } from '../invoices/invoices.ts'
import type { TradingParty } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import { openAmount } from './openInvoices.ts'

/**
 * The credit of a party that can pay an open invoice, such as an advance payment. Older invoices use the credit first,
 * as in `applyPaymentAllocationsToInvoices`.
 */
export function creditFor(side: TradeSide, invoice: Invoice): number {
  const { company_id, remaining_amount } = invoice
  if (remaining_amount <= 0 || isVoid(invoice)) return 0
  const party = findOwned<TradingParty>(side.parties, company_id, invoice[side.partyId])
  // Invoices of all years can be open, so the balance has to include the latest year, even if another one is active.
  const [year] = fiscalYears(company_id)
  if (!party?.account_id || !year) return 0

  const accountIds = [party.account_id]
  const ofYear = accountMovements(company_id, { year, accountIds }).values()
  const moved = [...ofYear, ...movementsNotBroughtForward(year, accountIds).values()]
  const debit = sum(moved, 'debit', 6) - sum(moved, 'credit', 6)
  const owed =
    side.name === 'sales' ? debit + (customerAdvances(year, [party.id]).get(party.id) ?? 0) : -debit

  // A draft is not booked yet, so all open invoices come before it.
  const thisAndLater = isPosted(invoice) ? openAmount(side, party.id, invoice) : 0
  const { decimals } = getCompanyLocalizationConfig(company_id)
  return Math.max(0, round(thisAndLater - owed, decimals))
}
