import { sum } from '../../core/aggregates.ts'
import { BOOKED_INVOICE, isVoid, UNPAID_INVOICE } from '../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { LongList } from '../db/longList.ts'
import { equal, inList } from '../db/sql.ts'
import { allOf, gathered } from '../http/turns.ts'
import { getEffectiveFiscalYear } from '../ledger/fiscal/context.ts'
import { computePartnerBalancesForFy } from '../ledger/fiscal/maps.ts'
import { companyOf } from './company.ts'
import { reconcileSales } from './salesReconciliation.ts'
import type { SalesCustomer, SalesFilters, SalesInvoice, SalesReport } from './types.ts'
import { reportWindow } from './window.ts'

/** An invoice with what is known of its customer and warehouse. */
interface SoldInvoice extends Omit<SalesInvoice, 'customer_code' | 'due_date' | 'warehouse_name'> {
  due_date: string | null
  customer_code: string | null
  warehouse_name: string | null
}

interface CustomerRecord {
  id: string
  code: string | null
  name: string | null
  phone: string | null
  /** As it is stored, over all years. */
  balance: number
}

const NATURES = {
  DEBIT: { balance_nature_ar: 'مدين', balance_color: '#15803D' },
  CREDIT: { balance_nature_ar: 'دائن', balance_color: '#DC2626' },
  ZERO: { balance_nature_ar: 'متزن', balance_color: '#64748B' },
}

/** What a document was worth before tax. The prices of some contain it, so that `subtotal` does not tell. */
export const netOf = (invoice: Pick<SalesInvoice, 'total_amount' | 'tax_amount'>): number =>
  numberOrZero(invoice.total_amount) - numberOrZero(invoice.tax_amount)

/** What has been sold to whom in a window, and whether the ledger agrees. */
export async function getSalesAndCustomersReport(
  companyId: string,
  filters: SalesFilters,
): Promise<SalesReport> {
  const { from, to } = reportWindow(companyId, filters, 'undated')
  const company = companyOf(companyId)
  const decimals = bookDecimals(companyId)
  const customers = owingInYear(
    companyId,
    db.all('SELECT id, code, name, phone, balance FROM customers WHERE company_id = ?', companyId),
  )
  const invoices = await allOf(invoicesOf(companyId, filters, { from, to, decimals }))
  const valid = invoices.filter((invoice) => !isVoid(invoice))
  const byState = Map.groupBy(invoices, ({ status }) => status)
  const inState = (...states: readonly string[]) => sum(states, (state) => byState.get(state)?.length, 0)
  const buyers = await customerRows(valid, customers, filters.customerId, decimals)
  const total = (column: keyof SalesCustomer) => sum(buyers, column, decimals)
  return {
    company,
    filters: { ...filters, dateFrom: from, dateTo: to },
    summary: {
      totalInvoices: invoices.length,
      postedInvoices: inState(...BOOKED_INVOICE),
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

/** Customers with what they owe in the year that the company works in, as their list says it. */
function owingInYear(companyId: string, customers: readonly CustomerRecord[]): readonly CustomerRecord[] {
  const year = getEffectiveFiscalYear(companyId)
  if (!year) return customers
  const { customerBalanceMap } = computePartnerBalancesForFy(companyId, year)
  return customers.map((customer) => ({ ...customer, balance: customerBalanceMap.get(customer.id) ?? 0 }))
}

/** Whoever looks for cancelled invoices means the voided ones, and for posted ones also what is paid in part. */
const MEANT = new Map<string | null | undefined, readonly string[]>([
  ['CANCELLED', ['CANCELLED', 'VOID']],
  ['POSTED', UNPAID_INVOICE],
])

/** The latest first. */
function invoicesOf(
  companyId: string,
  { customerId, status }: SalesFilters,
  { from, to, decimals }: { from: string; to: string; decimals: number },
): LongList<SalesInvoice> {
  const states = MEANT.get(status) ?? [status ?? 'ALL']
  return new LongList({
    table: 'sales_invoices invoice',
    by: 'invoice.invoice_date',
    scope: { sql: 'invoice.company_id = ? AND invoice_date BETWEEN ? AND ?', params: [companyId, from, to] },
    filters: [
      equal('invoice.customer_id', customerId),
      states.includes('ALL') ? undefined : inList('status', states),
    ],
    read: ({ sql, params }) =>
      db
        .all<SoldInvoice>(
          `SELECT invoice.id, invoice_number, customer_id, customer_name, invoice_date, due_date, invoice.status,
             tax_amount, discount_amount, total_amount, paid_amount, remaining_amount,
             warehouse.name AS warehouse_name, customer.code AS customer_code
           FROM sales_invoices invoice
           LEFT JOIN warehouses warehouse ON warehouse.id = invoice.warehouse_id
           LEFT JOIN customers customer ON customer.id = invoice.customer_id
           WHERE ${sql} ORDER BY invoice_date DESC, invoice.created_at DESC`,
          ...params,
        )
        .map((invoice) => invoiceRow(invoice, decimals)),
  })
}

const totalsOf = (invoices: readonly SalesInvoice[], decimals: number) => ({
  gross_sales: sum(invoices, (invoice) => netOf(invoice) + numberOrZero(invoice.discount_amount), decimals),
  discounts: sum(invoices, 'discount_amount', decimals),
  net_sales: sum(invoices, netOf, decimals),
  taxes: sum(invoices, 'tax_amount', decimals),
  total_amount: sum(invoices, 'total_amount', decimals),
  paid_amount: sum(invoices, 'paid_amount', decimals),
  remaining_amount: sum(invoices, 'remaining_amount', decimals),
})

/** Whoever has bought most stands first. Those who bought without an account share one row. */
async function customerRows(
  invoices: readonly SalesInvoice[],
  customers: readonly CustomerRecord[],
  askedFor: string | null,
  decimals: number,
): Promise<SalesCustomer[]> {
  const records = new Map(customers.map((customer) => [customer.id, customer]))
  const bought = Map.groupBy(invoices, ({ customer_id }) => customer_id || null)
  if (askedFor && records.has(askedFor) && !bought.has(askedFor)) bought.set(askedFor, [])
  const rows = bought
    .entries()
    .map(([id, own]) => customerRow(id, own, id === null ? undefined : records.get(id), decimals))
  return (await gathered(rows)).sort((a, b) => b.total_amount - a.total_amount)
}

function customerRow(
  id: string | null,
  invoices: readonly SalesInvoice[],
  record: CustomerRecord | undefined,
  decimals: number,
): SalesCustomer {
  const [latest] = invoices
  const balance = round(record?.balance, decimals)
  const balance_nature = balance > 0 ? 'DEBIT' : balance < 0 ? 'CREDIT' : 'ZERO'
  return {
    id,
    code: record?.code || '—',
    name: latest ? latest.customer_name || 'عميل نقدي / غير مسجل' : record?.name || '—',
    phone: record?.phone || '—',
    invoices_count: invoices.length,
    ...totalsOf(invoices, decimals),
    current_ledger_balance: balance,
    current_ledger_balance_abs: Math.abs(balance),
    balance_nature,
    ...NATURES[balance_nature],
  }
}

const invoiceRow = (invoice: SoldInvoice, decimals: number): SalesInvoice => ({
  id: invoice.id,
  invoice_number: invoice.invoice_number,
  customer_id: invoice.customer_id,
  customer_code: invoice.customer_code || '—',
  customer_name: invoice.customer_name,
  invoice_date: invoice.invoice_date,
  due_date: invoice.due_date || '—',
  warehouse_name: invoice.warehouse_name || 'المستودع الرئيسي',
  status: invoice.status,
  subtotal: round(netOf(invoice), decimals),
  tax_amount: round(invoice.tax_amount, decimals),
  discount_amount: round(invoice.discount_amount, decimals),
  total_amount: round(invoice.total_amount, decimals),
  paid_amount: round(invoice.paid_amount, decimals),
  remaining_amount: round(invoice.remaining_amount, decimals),
})
