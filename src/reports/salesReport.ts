import { sum } from '../../core/aggregates.ts'
import { BOOKED_INVOICE, isVoid } from '../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, equal, inList } from '../db/sql.ts'
import { companyOf } from './company.ts'
import { reconcileSales } from './salesReconciliation.ts'
import type { SalesCustomer, SalesFilters, SalesInvoice, SalesReport } from './types.ts'
import { reportWindow } from './window.ts'

/** An invoice with what is known of its customer and warehouse. */
interface SoldInvoice extends Omit<SalesInvoice, 'customer_code' | 'due_date' | 'warehouse_name'> {
  due_date: string | null
  customer_code: string | null
  customer_phone: string | null
  warehouse_name: string | null
}

interface CustomerRecord {
  id: string
  code: string | null
  name: string | null
  phone: string | null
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
export function getSalesAndCustomersReport(companyId: string, filters: SalesFilters): SalesReport {
  const { from, to } = reportWindow(companyId, filters, 'undated')
  const company = companyOf(companyId)
  const invoices = invoicesOf(companyId, filters, from, to)
  const customers = db.all<CustomerRecord>(
    'SELECT id, code, name, phone, balance FROM customers WHERE company_id = ?',
    companyId,
  )
  const valid = invoices.filter((invoice) => !isVoid(invoice))
  const inState = (...states: readonly string[]) =>
    invoices.filter(({ status }) => states.includes(status)).length
  const { gross_sales, discounts, net_sales, taxes, total_amount, paid_amount, remaining_amount } =
    totalsOf(valid)
  return {
    company,
    filters: { ...filters, dateFrom: from, dateTo: to },
    summary: {
      totalInvoices: invoices.length,
      postedInvoices: inState(...BOOKED_INVOICE),
      draftInvoices: inState('DRAFT'),
      paidInvoices: inState('PAID'),
      cancelledInvoices: invoices.length - valid.length,
      grossSales: gross_sales,
      discounts,
      netSales: net_sales,
      taxes,
      totalInvoiced: total_amount,
      totalPaid: paid_amount,
      totalOutstanding: remaining_amount,
    },
    reconciliation: reconcileSales(companyId, { from, to, customers, currency: company.currency }),
    customers: customerRows(valid, customers, filters.customerId),
    invoices: invoices.map(invoiceRow),
  }
}

/** The latest first. */
function invoicesOf(
  companyId: string,
  { customerId, status }: SalesFilters,
  from: string,
  to: string,
): SoldInvoice[] {
  // Whoever looks for cancelled invoices means the voided ones.
  const states = status === 'CANCELLED' ? ['CANCELLED', 'VOID'] : [status ?? 'ALL']
  const { sql, params } = and(
    { sql: 'invoice.company_id = ? AND invoice_date BETWEEN ? AND ?', params: [companyId, from, to] },
    equal('invoice.customer_id', customerId),
    states.includes('ALL') ? undefined : inList('status', states),
  )
  return db.all<SoldInvoice>(
    `SELECT invoice.*, warehouse.name AS warehouse_name, customer.code AS customer_code,
       customer.phone AS customer_phone
     FROM sales_invoices invoice
     LEFT JOIN warehouses warehouse ON warehouse.id = invoice.warehouse_id
     LEFT JOIN customers customer ON customer.id = invoice.customer_id
     WHERE ${sql} ORDER BY invoice_date DESC, invoice.created_at DESC`,
    ...params,
  )
}

const totalsOf = (invoices: readonly SoldInvoice[]) => ({
  gross_sales: sum(invoices, (invoice) => netOf(invoice) + numberOrZero(invoice.discount_amount)),
  discounts: sum(invoices, 'discount_amount'),
  net_sales: sum(invoices, netOf),
  taxes: sum(invoices, 'tax_amount'),
  total_amount: sum(invoices, 'total_amount'),
  paid_amount: sum(invoices, 'paid_amount'),
  remaining_amount: sum(invoices, 'remaining_amount'),
})

/** Whoever has bought most stands first. Those who bought without an account share one row. */
function customerRows(
  invoices: readonly SoldInvoice[],
  customers: readonly CustomerRecord[],
  askedFor: string | null,
): SalesCustomer[] {
  const records = new Map(customers.map((customer) => [customer.id, customer]))
  const bought = Map.groupBy(invoices, ({ customer_id }) => customer_id || null)
  if (askedFor && records.has(askedFor) && !bought.has(askedFor)) bought.set(askedFor, [])
  return [...bought]
    .map(([id, own]) => customerRow(id, own, id === null ? undefined : records.get(id)))
    .sort((a, b) => b.total_amount - a.total_amount)
}

function customerRow(
  id: string | null,
  invoices: readonly SoldInvoice[],
  record: CustomerRecord | undefined,
): SalesCustomer {
  const [latest] = invoices
  const balance = round(record?.balance)
  const balance_nature = balance > 0 ? 'DEBIT' : balance < 0 ? 'CREDIT' : 'ZERO'
  return {
    id,
    code: record?.code || '—',
    name: latest ? latest.customer_name || 'عميل نقدي / غير مسجل' : record?.name || '—',
    phone: record?.phone || '—',
    invoices_count: invoices.length,
    ...totalsOf(invoices),
    current_ledger_balance: balance,
    current_ledger_balance_abs: Math.abs(balance),
    balance_nature,
    ...NATURES[balance_nature],
  }
}

const invoiceRow = (invoice: SoldInvoice): SalesInvoice => ({
  id: invoice.id,
  invoice_number: invoice.invoice_number,
  customer_id: invoice.customer_id,
  customer_code: invoice.customer_code || '—',
  customer_name: invoice.customer_name,
  invoice_date: invoice.invoice_date,
  due_date: invoice.due_date || '—',
  warehouse_name: invoice.warehouse_name || 'المستودع الرئيسي',
  status: invoice.status,
  subtotal: round(netOf(invoice)),
  tax_amount: round(invoice.tax_amount),
  discount_amount: round(invoice.discount_amount),
  total_amount: round(invoice.total_amount),
  paid_amount: round(invoice.paid_amount),
  remaining_amount: round(invoice.remaining_amount),
})
