import { isPosted, isVoid } from '../../../core/invoiceStates.ts'
import { round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { findOwned } from '../../db/owned.ts'
import { fiscalYears } from '../../ledger/fiscal/context.ts'
import { debtsOf } from '../../ledger/fiscal/earlierYears.ts'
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

  const owed = debtsOf(year, side.party, [party.id]).get(party.id) ?? 0

  // A draft is not booked yet, so all open invoices come before it.
  const thisAndLater = isPosted(invoice) ? openAmount(side, party.id, invoice) : 0
  const { decimals } = getCompanyLocalizationConfig(company_id)
  return Math.max(0, round(thisAndLater - owed, decimals))
}
