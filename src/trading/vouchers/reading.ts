import { formatPaymentDescription } from '../../../core/paymentDescription.ts'
import { db } from '../../db/connections.ts'
import { type Figures, LongList } from '../../db/longList.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import { ensureFiscalStockColumns } from '../../ledger/fiscal/columns.ts'
import { buildDateColumnFyClause, getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { computePartnerBalancesForFy } from '../../ledger/fiscal/maps.ts'
import { balanceInViewedYear } from '../parties.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { invoicesPaidBy, type PaidInvoice } from './allocations.ts'
import { partyTypeOf } from './kinds.ts'

export interface StoredVoucher {
  id: string
  company_id: string
  voucher_number: string
  type: TradeSide['voucher']
  /** A customer, a supplier, or an account named in their place. */
  party_id: string | null
  party_name: string
  /** The first invoice that it paid. */
  invoice_id: string | null
  /** The numbers of all invoices that it paid. */
  invoice_number: string | null
  /** The cash or bank account. */
  account_id: string
  amount: number
  payment_method: string
  date: string
  reference: string | null
  notes: string | null
  status: 'POSTED' | 'VOID' | 'CANCELLED'
  /** Null only in very old vouchers. */
  journal_entry_id: string | null
  created_by: string | null
  created_at: string
  updated_at: string
  /** The account on the other side, if the user has chosen one. */
  target_account_id: string | null
  /** `Allocation[]` as JSON, for other programs. This program uses `voucher_allocations`. */
  applied_allocations: string | null
  return_id: string | null
  return_number: string | null
  return_type: string | null
  party_type: string | null
  /** 1 if it was created together with its invoice. */
  paid_at_once: number
}

/** A voucher as shown in lists. If it paid several invoices, the first one is shown. */
export interface Voucher extends StoredVoucher {
  payment_number: string
  account_code: string | null
  account_name: string | null
  counter_account_code: string | null
  counter_account_name: string | null
  journal_entry_number: string | null
  journal_entry_status: string | null
  /** The present name of the party, if it differs from the one on the voucher. */
  current_party_name: string | null
  party_code: string | null
  party_phone: string | null
  party_tax: string | null
  party_address: string | null
  party_balance: number | null
  resolved_invoice_id: string | null
  resolved_invoice_number: string | null
  invoice_date: string | null
  invoice_total_amount: number | null
  invoice_paid_amount: number | null
  invoice_remaining_amount: number | null
  invoice_status: string | null
  /** Whether the right for its side suffices to void it. The rule is that of `isCoveredBySide` for new vouchers. */
  is_of_side: 0 | 1
  /** Whether the money came from or went to an account, such as wages or another till, and no customer or supplier. */
  names_account: 0 | 1
  display_description: string
}

/** A single voucher with all invoices that it paid. */
export interface VoucherAnswer extends Voucher {
  paid_invoices: PaidInvoice[]
}

interface ReadVoucher extends Omit<Voucher, 'display_description' | 'payment_number'> {
  effective_party_type: string
}

/** The vouchers of the viewed fiscal year, optionally of one type and only the visible ones, the latest first. */
export function paymentList(companyId: string, type?: string, visible?: SqlClause): LongList<Voucher> {
  const year = getEffectiveFiscalYear(companyId)
  let balances: ReturnType<typeof computePartnerBalancesForFy> | undefined
  const withBalance = (voucher: ReadVoucher): Voucher => {
    if (!year) return answerOf(voucher)
    balances ??= computePartnerBalancesForFy(companyId, year)
    const isCustomer = voucher.effective_party_type === partyTypeOf(SIDES.sales)
    const ofSide = isCustomer ? balances.customerBalanceMap : balances.supplierBalanceMap
    return answerOf({ ...voucher, party_balance: ofSide.get(voucher.party_id ?? '') ?? 0 })
  }
  return new LongList({
    table: 'erp_payments payment',
    by: 'payment.date',
    scope: and(
      { sql: 'payment.company_id = ?', params: [companyId] },
      buildDateColumnFyClause(year, 'payment.date'),
    ),
    filters: [equal('payment.type', type), visible],
    read: (where) => readVouchers(companyId, where).map(withBalance),
    sums: voucherTotals,
  })
}

/** The number of vouchers and the amounts received and paid. */
const voucherTotals = ({ sql, params }: SqlClause): Figures =>
  db.get<Figures>(
    `SELECT COUNT(*) AS count, TOTAL(amount) FILTER (WHERE status = 'POSTED' AND type = 'CUSTOMER_RECEIPT') AS received,
       TOTAL(amount) FILTER (WHERE status = 'POSTED' AND type = 'SUPPLIER_PAYMENT') AS paid
     FROM erp_payments payment WHERE ${sql}`,
    ...params,
  ) as Figures

export const getPayments = (...asked: Parameters<typeof paymentList>): Voucher[] =>
  paymentList(...asked).all()

export function getPayment(companyId: string, id: string, visible?: SqlClause): VoucherAnswer | undefined {
  const [found] = readVouchers(companyId, and({ sql: 'payment.id = ?', params: [id] }, visible))
  if (!found) return undefined
  const side = found.effective_party_type === partyTypeOf(SIDES.sales) ? SIDES.sales : SIDES.purchases
  const party_balance = balanceInViewedYear(companyId, side, found.party_id)
  return { ...answerOf({ ...found, party_balance }), paid_invoices: invoicesPaidBy(found) }
}

function answerOf({ effective_party_type, ...read }: ReadVoucher): Voucher {
  const isNamed = read.party_name && read.party_name !== 'حساب مالي'
  const voucher = {
    ...read,
    payment_number: read.voucher_number,
    party_name: (isNamed ? undefined : read.counter_account_name) ?? read.party_name,
    invoice_id: read.resolved_invoice_id,
    invoice_number: read.resolved_invoice_number,
  }
  return { ...voucher, display_description: formatPaymentDescription(voucher) }
}

export const PARTY_TYPE = `COALESCE(NULLIF(payment.party_type, ''),
  CASE payment.type WHEN 'CUSTOMER_RECEIPT' THEN 'CUSTOMER' ELSE 'SUPPLIER' END)`

/** SQL for a column of the customer or supplier, or of the sales or purchase invoice. A voucher never has both. */
const columnOfEither = (table: 'party' | 'invoice', column: string): string =>
  `COALESCE(sales_${table}.${column}, purchases_${table}.${column})`

const JOINED = Object.values(SIDES)
  .map(
    (side) => `
      LEFT JOIN ${side.parties} ${side.name}_party ON ${side.name}_party.id = payment.party_id
        AND ${side.name}_party.company_id = payment.company_id AND ${PARTY_TYPE} = '${partyTypeOf(side)}'
      LEFT JOIN ${side.invoices.table} ${side.name}_invoice ON ${side.name}_invoice.id = ${linkedInvoice(side)}`,
  )
  .join('')

/**
 * SQL for the invoice that a voucher refers to: by id, by number, or only in its reference. Each is a separate
 * subquery, so that it can use its index.
 */
function linkedInvoice({ voucher, invoices }: TradeSide): string {
  const find = (column: 'id' | 'invoice_number', name: string) =>
    `(SELECT id FROM ${invoices.table}
      WHERE company_id = payment.company_id AND ${column} = NULLIF(payment.${name}, ''))`
  return `CASE WHEN payment.type = '${voucher}' AND COALESCE(payment.return_id, '') = '' THEN COALESCE(
    ${find('id', 'invoice_id')}, ${find('invoice_number', 'invoice_number')},
    CASE WHEN COALESCE(payment.invoice_id, '') = ''
      THEN COALESCE(${find('invoice_number', 'reference')}, ${find('id', 'reference')}) END) END`
}

/**
 * SQL for vouchers that the right for their side covers even if they name no party: refunds of returns and, on the side of
 * customers, received revenue and advance payments.
 */
export const COVERED_WITHOUT_PARTY = `payment.return_id > '' OR (${PARTY_TYPE} = '${partyTypeOf(SIDES.sales)}' AND (
    payment.target_account_id IN (SELECT advance_account_id FROM customers)
    OR (payment.type = '${SIDES.sales.voucher}' AND 'REVENUE' =
      (SELECT type FROM accounts WHERE id = COALESCE(payment.target_account_id, payment.party_id)))))`

/** SQL for `is_of_side`. */
const IS_OF_SIDE = `payment.target_account_id IS NULL
  OR payment.target_account_id = ${columnOfEither('party', 'account_id')} OR ${COVERED_WITHOUT_PARTY}`

function readVouchers(companyId: string, condition: SqlClause): ReadVoucher[] {
  ensureFiscalStockColumns()
  const { sql, params } = and({ sql: 'payment.company_id = ?', params: [companyId] }, condition)
  return db.all<ReadVoucher>(
    `SELECT payment.*, ${PARTY_TYPE} AS effective_party_type,
       account.code AS account_code, account.name_ar AS account_name,
       counter.code AS counter_account_code, counter.name_ar AS counter_account_name,
       entry.entry_number AS journal_entry_number, entry.status AS journal_entry_status,
       NULLIF(${columnOfEither('party', 'name')}, payment.party_name) AS current_party_name,
       COALESCE(${columnOfEither('party', 'code')}, counter.code) AS party_code,
       ${columnOfEither('party', 'phone')} AS party_phone, ${columnOfEither('party', 'tax_number')} AS party_tax,
       ${columnOfEither('party', 'address')} AS party_address, ${columnOfEither('party', 'balance')} AS party_balance,
       COALESCE(${columnOfEither('invoice', 'id')}, payment.invoice_id) AS resolved_invoice_id,
       COALESCE(${columnOfEither('invoice', 'invoice_number')}, payment.invoice_number) AS resolved_invoice_number,
       ${columnOfEither('invoice', 'invoice_date')} AS invoice_date,
       ${columnOfEither('invoice', 'total_amount')} AS invoice_total_amount,
       ${columnOfEither('invoice', 'paid_amount')} AS invoice_paid_amount,
       ${columnOfEither('invoice', 'remaining_amount')} AS invoice_remaining_amount,
       ${columnOfEither('invoice', 'status')} AS invoice_status, COALESCE(${IS_OF_SIDE}, 0) AS is_of_side,
       ${columnOfEither('party', 'id')} IS NULL AND counter.id IS NOT NULL AS names_account
     FROM erp_payments payment
     LEFT JOIN accounts account ON account.id = payment.account_id
     LEFT JOIN accounts counter ON counter.id = COALESCE(payment.target_account_id, payment.party_id)
       AND counter.company_id = payment.company_id
     LEFT JOIN journal_entries entry ON entry.id = payment.journal_entry_id
     ${JOINED}
     WHERE ${sql} ORDER BY payment.date DESC, payment.created_at DESC, payment.rowid DESC`,
    ...params,
  )
}
