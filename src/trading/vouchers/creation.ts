import { firstOf } from '../../../core/audit/values.ts'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { type InternalApproval, requireApproval } from '../../access/approval.ts'
import { assertHasAnyKey } from '../../access/rights.ts'
import { auditBy } from '../../audit/recorder.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { choosePaymentAccount, validatePaymentAccount } from '../../ledger/chart/paymentAccounts.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { authorOf } from '../../ledger/journal/audit.ts'
import { writeDocumentEntry } from '../entries.ts'
import { nextNumberInSeries } from '../numbers.ts'
import { partyAccount } from '../parties.ts'
import { type Allocation, invoiceColumns, writeAllocations } from './allocations.ts'
import { addEntryToPartyBalances } from './balances.ts'
import { type Counterpart, findCounterpart, isCoveredBySide } from './counterpart.ts'
import { assertVoucherRight, findKind, partyTypeOf, type VoucherKind } from './kinds.ts'
import { getPayment, type StoredVoucher, type Voucher } from './reading.ts'
import { applyPaymentAllocationsToInvoices } from './settlement.ts'

/** A checked request, before anything is written. */
interface CheckedRequest {
  kind: VoucherKind
  amount: number
  date: string
  method: string
  /** The cash or bank account. */
  accountId: string
  counterpart: Counterpart
  /** Created together with the invoice that it pays. */
  isAtOnce: boolean
}

/**
 * Records and books a payment. Pass `internal` if the voucher belongs to a document that was already approved, and call
 * this in its transaction.
 */
export function createPayment(
  ctx: Ctx,
  data: RequestData,
  internal?: InternalApproval,
  { isAtOnce = false } = {},
): Voucher {
  const { companyId } = ctx
  const date = businessDate(data.date) ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'VOUCHER', date)
  const act = { action: 'CREATE_PAYMENT_VOUCHER', entityType: 'PaymentVoucher', entityId: null }
  const kind = requestedKind(data)
  if (!internal) assertVoucherRight(ctx, kind, 'create')
  requireApproval(ctx, act, internal)

  const amount = round(data.amount, getCompanyLocalizationConfig(companyId).decimals)
  if (amount <= 0) throw new Refusal('مبلغ السند يجب أن يكون أكبر من الصفر.')
  const method = textOf(data.payment_method) || 'CASH'
  const named = firstOf('account_id accountId', data)
  const { id: accountId } = named
    ? validatePaymentAccount(companyId, named)
    : choosePaymentAccount(companyId, method)
  const counterpart = findCounterpart(companyId, kind, data)
  const { party, account, invoice } = counterpart
  if (account?.id === accountId)
    throw new Refusal(
      `الطرف المقابل هو الخزينة أو البنك نفسه (${account.name_ar}). يرجى اختيار الحساب الذي قُبض منه المبلغ أو صُرف له.`,
    )
  const isCovered = invoice || (account ? isCoveredBySide(kind, account) : party)
  if (!internal && !isCovered) assertHasAnyKey(ctx, ['accounting.journal.create'])
  const request = { kind, amount, date, method, accountId, counterpart, isAtOnce }
  return db.transaction(() => writeVoucher(ctx, data, request))
}

function requestedKind({ type, return_type, party_type }: RequestData): VoucherKind {
  const kind = findKind({
    type: textOf(type),
    return_type: textOf(return_type),
    party_type: textOf(party_type),
  })
  if (kind) return kind
  throw new Refusal(
    'نوع السند غير صالح. يجب أن يكون سند قبض (CUSTOMER_RECEIPT) أو سند صرف (SUPPLIER_PAYMENT).',
  )
}

function writeVoucher(ctx: Ctx, data: RequestData, request: CheckedRequest): Voucher {
  const { companyId } = ctx
  const { kind, amount, date, method, accountId, counterpart } = request
  const { name, partyId, account } = counterpart
  const allocations = kind.paysInvoices ? settle(companyId, data, request) : []
  const voucher = {
    id: newRowId('pmt_', 'erp_payments'),
    company_id: companyId,
    voucher_number: nextNumber(companyId, kind, date),
    type: kind.type,
    party_id: partyId,
    party_name: name,
    party_type: partyTypeOf(kind.side),
    account_id: accountId,
    target_account_id: account?.id ?? null,
    amount,
    payment_method: method,
    date,
    reference: textOf(data.reference),
    notes: textOf(data.notes),
    ...invoiceColumns(allocations),
    ...refundedReturn(companyId, kind, data),
    paid_at_once: Number(request.isAtOnce),
    created_by: authorOf(ctx),
  }
  const booked = { ...voucher, journal_entry_id: writeEntry(ctx, kind, voucher) }
  insertRow('erp_payments', booked)
  writeAllocations(voucher, allocations)
  addEntryToPartyBalances(booked, 1)
  auditCreation(ctx, kind, voucher)
  return getPayment(companyId, voucher.id) as Voucher
}

/**
 * Pays open invoices, unless the request excludes it or the money is booked to another account than that of the party.
 */
function settle(
  companyId: string,
  data: RequestData,
  { kind, amount, counterpart }: CheckedRequest,
): Allocation[] {
  const { party, account, invoice } = counterpart
  const paysNoOthers =
    data.skip_auto_settle || data.skipAutoSettle || (account && account.id !== party?.account_id)
  return applyPaymentAllocationsToInvoices(companyId, kind.side, {
    amount,
    invoice,
    party: paysNoOthers ? undefined : party,
  })
}

/** The return that a refund belongs to. Vouchers that pay invoices have none. */
function refundedReturn(companyId: string, { side, paysInvoices }: VoucherKind, data: RequestData) {
  const id = paysInvoices ? undefined : firstOf('return_id', data)
  const { table, type } = side.returns
  const missing = `مردود ال${side.word} غير موجود.`
  const returned = id && requireOwned<{ return_number: string }>(table, companyId, id, missing)
  if (!returned) return { return_id: null, return_number: null, return_type: null }
  return { return_id: id, return_number: returned.return_number, return_type: type }
}

/** Receipts and payments are numbered separately. The prefix tells them apart, because its column has an index. */
function nextNumber(companyId: string, { prefix }: VoucherKind, date: string): string {
  const among = { sql: 'voucher_number BETWEEN ? AND ?', params: [prefix, `${prefix}~`] }
  return nextNumberInSeries(
    companyId,
    { table: 'erp_payments', column: 'voucher_number', prefix, among },
    date,
  )
}

type NewVoucher = Omit<StoredVoucher, 'status' | 'journal_entry_id' | 'created_at' | 'updated_at'>

function writeEntry(ctx: Ctx, kind: VoucherKind, voucher: NewVoucher): string {
  const { type, side } = kind
  const { id, voucher_number: number, amount, date, account_id, target_account_id, party_id } = voucher
  const money = { id: account_id }
  const other = target_account_id ? { id: target_account_id } : partyAccount(ctx.companyId, side, party_id)
  const [debited, credited] = type === 'CUSTOMER_RECEIPT' ? [money, other] : [other, money]
  const memo = entryDescription(kind, voucher)
  const { entryId } = writeDocumentEntry(ctx, {
    type,
    number,
    documentId: id,
    date,
    description: memo,
    lines: [
      { account: debited, debit: amount, memo },
      { account: credited, credit: amount, memo },
    ],
  })
  return entryId
}

function entryDescription({ entryTitle, paysInvoices }: VoucherKind, voucher: NewVoucher): string {
  const { voucher_number, return_number, invoice_number, party_name, notes } = voucher
  if (!paysInvoices) return `${entryTitle} رقم ${return_number ?? ''} - ${party_name}`
  const invoices = invoice_number ? ` - فاتورة ${invoice_number}` : ''
  return `${entryTitle} رقم ${voucher_number}${invoices} - ${party_name}${notes && ` (${notes})`}`
}

function auditCreation(ctx: Ctx, { type, module }: VoucherKind, voucher: NewVoucher): void {
  const { id, voucher_number: voucherNumber, party_name: partyName, amount, invoice_number } = voucher
  auditBy(ctx, {
    action: `CREATE_${type}`,
    module,
    entityType: 'PaymentVoucher',
    entityId: id,
    newValues: { voucherNumber, partyName, amount, invoiceNumber: invoice_number },
  })
}
