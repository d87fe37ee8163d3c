import { firstOf } from '../../../core/audit/values.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { type Account, getAccount } from '../../ledger/chart/accounts.ts'
import { KINDS as HOLDERS, type Kind as HolderKind } from '../../ledger/chart/holders.ts'
import { findInvoice, type Invoice } from '../invoices/invoices.ts'
import type { TradingParty } from '../parties.ts'
import type { TradeSide } from '../sides.ts'
import type { VoucherKind } from './kinds.ts'

/** The other side of a payment: a party, an account, or both. */
export interface Counterpart {
  name: string
  party?: TradingParty
  /** The account chosen by the user. If missing, that of the party is used. */
  account?: Account
  /** The id of the party, or that of an account named instead. */
  partyId: string | null
  /** The invoice to pay first. */
  invoice?: Invoice
}

/** Finds the party, account and invoice of a payment. A request may name any of them, and the others follow from it. */
export function findCounterpart(companyId: string, kind: VoucherKind, data: RequestData): Counterpart {
  const { side, paysInvoices, missing } = kind
  const sent = firstOf('party_id partyId customerId supplierId', data)
  const chosen = firstOf('counter_account_id counterAccountId target_account_id targetAccountId', data)
  const sentParty = findOwned<TradingParty>(side.parties, companyId, sent)
  const sentAccount = getAccount(companyId, sent)
  if (sent && !sentParty && !sentAccount) throw new Refusal(side.missingParty)
  const named = getAccount(companyId, chosen) ?? sentAccount
  const invoice = paysInvoices ? invoiceToPay(companyId, side, data, named) : undefined

  const invoiceParty = partyOf(companyId, side, invoice)
  const requestedParty = sentParty ?? holderOf(companyId, side, named) ?? invoiceParty
  if (invoiceParty && invoiceParty.id !== requestedParty?.id)
    throw new Refusal('الفاتورة المحددة لا تخص الطرف المسجل بالسند.')
  // A payment for an invoice is booked where the invoice was: on the account of its party, or on the shared one.
  const party = invoice ? invoiceParty : requestedParty
  const account = invoice && !isAccountOf(invoiceParty, named) ? undefined : named
  const name =
    firstOf('party_name partyName', data) ||
    account?.name_ar ||
    requestedParty?.name ||
    (invoice && (invoice[side.partyName] || side.unknownParty))
  if (!name) throw new Refusal(missing)
  const partyId = party?.id ?? (invoice ? null : (sentAccount?.id ?? null))
  return { name, party, account, partyId, invoice }
}

/**
 * Whether the right for the voucher's side covers a voucher that books this account: that of a customer or supplier of
 * the side, or revenue for receipts. The request chooses the side, so the right alone would allow paying wages as the
 * refund of a customer. All other accounts require the right to journal entries.
 */
export const isCoveredBySide = (
  { side, paysInvoices }: Pick<VoucherKind, 'side' | 'paysInvoices'>,
  { id, company_id, type }: Account,
): boolean =>
  (paysInvoices && side.name === 'sales' && type === 'REVENUE') ||
  Object.values<HolderKind>(HOLDERS).some(
    ({ table, link }) =>
      table === side.parties &&
      db.get(`SELECT 1 FROM ${table} WHERE company_id = ? AND ${link} = ?`, company_id, id) !== undefined,
  )

/**
 * The invoice to pay. An `invoice_id` must exist. A number in the reference counts only if the chosen account, if any,
 * belongs to the party of that invoice.
 */
function invoiceToPay(
  companyId: string,
  side: TradeSide,
  data: RequestData,
  account: Account | undefined,
): Invoice | undefined {
  const named = firstOf('invoice_id invoiceId', data)
  const invoice = findInvoice(companyId, side, named || firstOf('invoice_number reference', data) || '')
  if (named && !invoice) throw new Refusal(`فاتورة ال${side.word} المرتبطة غير موجودة.`)
  const isMeant = named || !account || isAccountOf(partyOf(companyId, side, invoice), account)
  return isMeant ? invoice : undefined
}

const partyOf = (companyId: string, { parties, partyId }: TradeSide, invoice: Invoice | undefined) =>
  findOwned<TradingParty>(parties, companyId, invoice?.[partyId])

const isAccountOf = (party: TradingParty | undefined, account: Account | undefined): boolean =>
  account !== undefined && party?.account_id === account.id

const holderOf = (companyId: string, { parties }: TradeSide, account: Account | undefined) =>
  account &&
  db.get<TradingParty>(
    `SELECT * FROM ${parties} WHERE company_id = ? AND account_id = ? ORDER BY rowid`,
    companyId,
    account.id,
  )
