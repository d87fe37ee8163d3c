/*
 * Builds the sales report of one company for a window of dates. Customer records are loaded once
 * into a map, invoices are read in turns and completed from that map, and the invoices that are
 * not void are then grouped into one row per customer. The money in the summary is added up from
 * those rows, while its counts come from the full list of invoices, void ones included. Amounts
 * are rounded on each invoice first, so every later sum works on the figures that are shown.
 */
import { sum } from '../../core/aggregates.ts'
import { isVoid, POSTED_INVOICE, UNPAID_INVOICE } from '../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { LongList } from '../db/longList.ts'
import { equal, inList } from '../db/sql.ts'
import { collectInTurns, readAll } from '../http/turns.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { computePartnerBalancesForFy } from '../ledger/fiscal/maps.ts'
import { companyOf } from './company.ts'
import { reconcileSales } from './salesReconciliation.ts'
import type { SalesCustomer, SalesFilters, SalesInvoice, SalesReport } from './types.ts'
import { reportWindow } from './window.ts'

interface CustomerRecord {
  id: string
  code: string | null
  name: string | null
  phone: string | null
  /** The stored balance over all years. Replaced by that of the effective year before it is shown. */
  balance: number
}

/**
 * The keys must match the values of `balance_nature` in `customerRow`, which spreads the chosen
 * entry into the row.
 */
const NATURES = {
  DEBIT: { balance_nature_ar: 'مدين', balance_color: '#15803D' },
  CREDIT: { balance_nature_ar: 'دائن', balance_color: '#DC2626' },
  ZERO: { balance_nature_ar: 'متزن', balance_color: '#64748B' },
}

/** The value before tax. Prices may include tax, so `subtotal` cannot be used. */
export const netOf = (invoice: Pick<SalesInvoice, 'total_amount' | 'tax_amount'>): number =>
  numberOrZero(invoice.total_amount) - numberOrZero(invoice.tax_amount)

/**
 * The filters for customer and status narrow the invoices, and through them the rows and the
 * summary. The reconciliation is passed the window and the currency only, so those two filters do
 * not reach it.
 */
export async function getSalesAndCustomersReport(
  companyId: string,
  filters: SalesFilters,
): Promise<SalesReport> {
  const { from, to } = reportWindow(companyId, filters, 'undated')
  const company = companyOf(companyId)
  const decimals = bookDecimals(companyId)
  const customers = withBalanceOfYear(
    companyId,
    db.all('SELECT id, code, name, phone, balance FROM customers WHERE company_id = ?', companyId),
  )
  // Every customer of the company is loaded, even if one is requested, because completing an
  // invoice and building a row both look up customers here.
  const records: CustomerRecords = new Map(customers.map((customer) => [customer.id, customer]))
  const invoices = await readAll(invoicesOf(companyId, filters, { from, to, decimals, records }))
  // Void invoices stay in the returned list and in `totalInvoices`, but add nothing to the
  // customer rows or the money. The difference between the two lengths is the number of cancelled
  // ones.
  const valid = invoices.filter((invoice) => !isVoid(invoice))
  const byState = Map.groupBy(invoices, ({ status }) => status)
  const inState = (...states: readonly string[]) => sum(states, (state) => byState.get(state)?.length, 0)
  const buyers = await customerRows(valid, records, filters.customerId, decimals)
  // Adds up rounded rows instead of the invoices, so the summary agrees with the table of
  // customers.
  const total = (column: keyof SalesCustomer) => sum(buyers, column, decimals)
  return {
    company,
    filters: { ...filters, dateFrom: from, dateTo: to },
    summary: {
      totalInvoices: invoices.length,
      postedInvoices: inState(...POSTED_INVOICE),
      draftInvoices: inState('DRAFT'),
      paidInvoices: inState('PAID'),
      cancelledInvoices: invoices.length - valid.length,
      grossSales: total('gross_sales'),
      discounts: total('discounts'),
      netSales: total('net_sales'),
      taxes: total('taxes'),
      totalInvoiced: total('total_amount'),
      totalPaid: total('paid_amount'),
      totalOutstanding: total('remaining_amount'),
    },
    reconciliation: await reconcileSales(companyId, { from, to, decimals, currency: company.currency }),
    customers: buyers,
    invoices,
  }
}

/** Customers with their balance in the effective year, as in the list of customers. */
function withBalanceOfYear(
  companyId: string,
  customers: readonly CustomerRecord[],
): readonly CustomerRecord[] {
  const year = getEffectiveFiscalYear(companyId)
  // Without an effective year the stored balances are kept.
  if (!year) return customers
  const { customerBalanceMap } = computePartnerBalancesForFy(companyId, year)
  // A customer who is missing from the map gets 0, not the stored balance, which covers other
  // years too.
  return customers.map((customer) => ({ ...customer, balance: customerBalanceMap.get(customer.id) ?? 0 }))
}

/** Filters that match several stored statuses. */
const STATUSES_OF_FILTER = new Map<string | null | undefined, readonly string[]>([
  ['CANCELLED', ['CANCELLED', 'VOID']],
  ['POSTED', UNPAID_INVOICE],
])

/**
 * The key may be null so that an invoice without a customer can be looked up directly. It finds no
 * record, because the keys put into the map are customer ids.
 */
type CustomerRecords = ReadonlyMap<string | null, CustomerRecord>

/** Latest first. */
function invoicesOf(
  companyId: string,
  { customerId, status }: SalesFilters,
  { from, to, decimals, records }: { from: string; to: string; decimals: number; records: CustomerRecords },
): LongList<SalesInvoice> {
  // A status outside the map stands for itself, and a missing one becomes 'ALL', which adds no
  // condition below. For example, 'CANCELLED' matches both 'CANCELLED' and 'VOID', but 'PAID'
  // matches only 'PAID'.
  const states = STATUSES_OF_FILTER.get(status) ?? [status ?? 'ALL']
  return new LongList({
    table: 'sales_invoices invoice',
    by: 'invoice.invoice_date',
    scope: { sql: 'invoice.company_id = ? AND invoice_date BETWEEN ? AND ?', params: [companyId, from, to] },
    filters: [
      equal('invoice.customer_id', customerId),
      states.includes('ALL') ? undefined : inList('status', states),
    ],
    // The two columns selected as NULL reserve their place in the row and are filled by
    // `completeInvoice`. The subtotal is total minus tax, the same rule as `netOf`. The order
    // matters beyond display: `customerRow` takes the first invoice of a group as the latest.
    read: ({ sql, params }) =>
      db
        .all<SalesInvoice>(
          `SELECT invoice.id, invoice_number, customer_id, NULL AS customer_code, customer_name, NULL AS current_customer_name,
             invoice_date, due_date,
             warehouse.name AS warehouse_name, invoice.status, COALESCE(total_amount, 0) - COALESCE(tax_amount, 0) AS subtotal, tax_amount,
             discount_amount, total_amount, paid_amount, remaining_amount
           FROM sales_invoices invoice
           LEFT JOIN warehouses warehouse ON warehouse.id = invoice.warehouse_id
           WHERE ${sql} ORDER BY invoice_date DESC, invoice.created_at DESC`,
          ...params,
        )
        .map((invoice) => completeInvoice(invoice, records.get(invoice.customer_id), decimals)),
  })
}

/**
 * Gross sales are the net value with the discount added back. With a total of 115, a tax of 15 and
 * a discount of 10, net sales are 100 and gross sales 110.
 */
const totalsOf = (invoices: readonly SalesInvoice[], decimals: number) => ({
  gross_sales: sum(invoices, (invoice) => netOf(invoice) + numberOrZero(invoice.discount_amount), decimals),
  discounts: sum(invoices, 'discount_amount', decimals),
  net_sales: sum(invoices, netOf, decimals),
  taxes: sum(invoices, 'tax_amount', decimals),
  total_amount: sum(invoices, 'total_amount', decimals),
  paid_amount: sum(invoices, 'paid_amount', decimals),
  remaining_amount: sum(invoices, 'remaining_amount', decimals),
})

/** Ordered by total, highest first. Invoices without a customer share one row. */
async function customerRows(
  invoices: readonly SalesInvoice[],
  records: CustomerRecords,
  requestedId: string | null,
  decimals: number,
): Promise<SalesCustomer[]> {
  // An empty customer id becomes null, so that it falls into the same group as a missing one.
  const bought = Map.groupBy(invoices, ({ customer_id }) => customer_id || null)
  // A requested customer who bought nothing still gets a row, with zero totals and the balance. An
  // id that is not among the records gets none.
  if (requestedId && records.has(requestedId) && !bought.has(requestedId)) bought.set(requestedId, [])
  // The mapping is lazy: each row is computed only when `collectInTurns` takes it, so the work is
  // spread over its turns.
  const rows = bought.entries().map(([id, own]) => customerRow(id, own, records.get(id), decimals))
  return (await collectInTurns(rows)).sort((a, b) => b.total_amount - a.total_amount)
}

function customerRow(
  id: string | null,
  invoices: readonly SalesInvoice[],
  record: CustomerRecord | undefined,
  decimals: number,
): SalesCustomer {
  // Grouping keeps the order of the query, so the first invoice is the latest one. It is undefined
  // for a requested customer without invoices, whose name then comes from the record.
  const [latest] = invoices
  const balance = round(record?.balance, decimals)
  // The sign is tested after rounding. A balance of 0.004 at two decimals therefore counts as ZERO
  // and not as DEBIT.
  const balance_nature = balance > 0 ? 'DEBIT' : balance < 0 ? 'CREDIT' : 'ZERO'
  return {
    id,
    code: record?.code || '—',
    name: latest ? latest.customer_name || 'عميل نقدي / غير مسجل' : record?.name || '—',
    current_name: latest?.current_customer_name ?? null,
    phone: record?.phone || '—',
    invoices_count: invoices.length,
    ...totalsOf(invoices, decimals),
    current_ledger_balance: balance,
    current_ledger_balance_abs: Math.abs(balance),
    balance_nature,
    ...NATURES[balance_nature],
  }
}

const AMOUNTS = [
  'subtotal',
  'tax_amount',
  'discount_amount',
  'total_amount',
  'paid_amount',
  'remaining_amount',
] as const

/** Completes the row in place instead of copying it, because there may be very many. */
function completeInvoice(
  invoice: SalesInvoice,
  customer: CustomerRecord | undefined,
  decimals: number,
): SalesInvoice {
  invoice.customer_code = customer?.code || '—'
  // The current name is set only if it differs from the name stored on the invoice. Otherwise it
  // stays null, as selected.
  if (customer?.name !== invoice.customer_name) invoice.current_customer_name = customer?.name ?? null
  invoice.due_date ||= '—'
  invoice.warehouse_name ||= 'المستودع الرئيسي'
  for (const amount of AMOUNTS) invoice[amount] = round(invoice[amount], decimals)
  return invoice
}
