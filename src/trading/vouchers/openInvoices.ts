import { sum } from '../../../core/aggregates.ts'
import { tolerances } from '../../../core/invoice.ts'
import { POSTED_INVOICE, UNPAID_INVOICE } from '../../../core/invoiceStates.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { inList, type SqlClause } from '../../db/sql.ts'
import type { Invoice } from '../invoices/invoices.ts'
import type { TradeSide } from '../sides.ts'

/**
 * Whether an invoice has an amount left to pay. An invoice counts as paid when only a rounding remainder is left, but
 * that remainder is still owed.
 */
export function isOwed({ status, remaining_amount: remaining }: Invoice, decimals: number): boolean {
  const { tiny, zero } = tolerances(decimals)
  const isUnpaid =
    UNPAID_INVOICE.some((state) => state === status) || (status === 'PAID' && remaining <= zero)
  return isUnpaid && remaining > tiny
}

/** No limit, in SQL. */
const ALL = -1

/**
 * The open invoices of a party over all years, the oldest first. Remainders of a few cents of paid invoices come last,
 * so that a payment of exactly one invoice pays it completely. `most` limits the number of invoices.
 */
export function openInvoices(companyId: string, side: TradeSide, partyId: string, most = ALL): Invoice[] {
  const { tiny, zero } = tolerances(getCompanyLocalizationConfig(companyId).decimals)
  const read = ({ sql, params }: SqlClause, count: number) =>
    db.all<Invoice>(
      `SELECT * FROM ${side.invoices.table}
       WHERE +company_id = ? AND ${side.partyId} = ? AND remaining_amount > 0 AND remaining_amount > ? AND ${sql}
       ORDER BY invoice_date, created_at, invoice_number, rowid LIMIT ?`,
      companyId,
      partyId,
      tiny,
      ...params,
      count,
    )
  // The unary plus makes SQLite use the index of the party's open amounts, which is in this order.
  const unpaid = read(inList('+status', UNPAID_INVOICE), most)
  const lastCents = { sql: "status = 'PAID' AND remaining_amount <= ?", params: [zero] }
  return [...unpaid, ...read(lastCents, most === ALL ? ALL : most - unpaid.length)]
}

/** The open invoices of a party, the oldest first, up to at least the given amount. */
export function oldestOpenInvoices(
  companyId: string,
  side: TradeSide,
  partyId: string,
  amount: number,
): Invoice[] {
  for (let most = 10; ; most *= 10) {
    const open = openInvoices(companyId, side, partyId, most)
    if (open.length < most || sum(open, 'remaining_amount', 6) >= amount) return open
  }
}

/** The open amount of all invoices of a party or, given `from`, of that invoice and the later ones. */
export function openAmount(side: TradeSide, partyId: string, from?: Invoice): number {
  const { sql, params } = inList('status', POSTED_INVOICE)
  const order = 'invoice_date, created_at, invoice_number, rowid'
  const fromThere = `AND (${order}) >= (SELECT ${order} FROM ${side.invoices.table} WHERE id = ?)`
  // No condition on the company, which the party implies: without it, the index alone answers the query.
  const open = db.get<{ amount: number }>(
    `SELECT TOTAL(remaining_amount) AS amount FROM ${side.invoices.table}
     WHERE ${side.partyId} = ? AND remaining_amount > 0 AND ${sql} ${from ? fromThere : ''}`,
    partyId,
    ...params,
    ...(from ? [from.id] : []),
  )
  return open?.amount ?? 0
}
