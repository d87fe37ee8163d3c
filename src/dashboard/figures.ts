import { BOOKED_INVOICE, UNPAID_INVOICE } from '../../core/invoiceStates.ts'
import { numberOrZero } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { and, type SqlClause } from '../db/sql.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { readBooks } from '../ledger/chart/balances.ts'
import { buildDateColumnFyClause, buildJournalFyClause } from '../ledger/fiscal/context.ts'
import { computeProductStockMapForFy, partnerBalances } from '../ledger/fiscal/maps.ts'
import { WRITTEN_BY_USERS } from '../ledger/journal/families.ts'
import { normalSide } from '../ledger/journal/writer.ts'
import { isLow, LEAST_QUANTITY } from '../stock/products/lowStock.ts'
import { inCents } from './rounding.ts'
import { treasuryAccounts } from './treasury.ts'

const ACTIVE_ORDER = ['DRAFT', 'RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED']
const RUNNING_ORDER = ['IN_PROGRESS', 'PARTIALLY_COMPLETED']
/** An order that has not been planned yet counts from the day on which it was written. */
const ORDER_DATE = "COALESCE(NULLIF(start_date, ''), SUBSTR(created_at, 1, 10))"

const among = (states: readonly string[]): string => `status IN ('${states.join("', '")}')`
const total = (amounts: Iterable<number>): number => [...amounts].reduce((a, b) => a + b, 0)

export type FiscalFigures = ReturnType<typeof fiscalFigures>

/**
 * All that the dashboard counts and adds up: what belongs to the fiscal year in effect or, in a company without one,
 * everything. Whatever is asked for is read then, and once, however many figures are made of it.
 */
export function fiscalFigures(companyId: string) {
  const ofCompany: SqlClause = { sql: 'company_id = ?', params: [companyId] }
  const read = <Row>(columns: string, table: string, where: SqlClause): Row =>
    db.get<Row>(`SELECT ${columns} FROM ${table} WHERE ${where.sql}`, ...where.params) as Row
  const count = (table: string, where = ofCompany) =>
    read<{ count: number }>('COUNT(*) AS count', table, where).count
  const sum = (column: string, table: string, where: SqlClause) =>
    read<{ total: number }>(`TOTAL(${column}) AS total`, table, where).total

  const books = once(() => readBooks(companyId))
  const inYear = (date: string) => and(ofCompany, buildDateColumnFyClause(books().year, date))
  const entries = (condition: string) =>
    count(
      'journal_entries je',
      and(ofCompany, { sql: condition, params: [] }, buildJournalFyClause(books().year)),
    )

  const sales = once(() =>
    read<{ count: number; revenue: number; unpaid: number }>(
      `COUNT(*) AS count, TOTAL(total_amount) FILTER (WHERE ${among(BOOKED_INVOICE)}) AS revenue,
       COUNT(*) FILTER (WHERE ${among(UNPAID_INVOICE)} AND remaining_amount > 0) AS unpaid`,
      'sales_invoices',
      inYear('invoice_date'),
    ),
  )
  const orders = once(() =>
    read<{ active: number; running: number }>(
      `COUNT(*) FILTER (WHERE ${among(ACTIVE_ORDER)}) AS active,
       COUNT(*) FILTER (WHERE ${among(RUNNING_ORDER)}) AS running`,
      'production_orders',
      inYear(ORDER_DATE),
    ),
  )

  const partners = once(() => {
    const { year, movements } = books()
    return year && partnerBalances(companyId, movements)
  })
  const owed = (table: 'customers' | 'suppliers') => {
    const ofYear = partners()
    if (!ofYear) return sum('balance', table, and(ofCompany, { sql: 'balance > 0', params: [] }))
    const balances = table === 'customers' ? ofYear.customerBalanceMap : ofYear.supplierBalanceMap
    return inCents(total(balances.values().filter((balance) => balance > 0)))
  }

  const products = once(() => measuredProducts(companyId, books().year))
  const treasury = once(() => treasuryAccounts(companyId))
  const balance = ({ id, type, balance: kept }: Account) => {
    const { year, movements } = books()
    const { debit = 0, credit = 0 } = movements.get(id) ?? {}
    return year ? inCents(normalSide(type, debit, credit)) : numberOrZero(kept)
  }
  const worth = (accounts: readonly Account[]) => inCents(total(accounts.map(balance)))

  return {
    /** The year with all that its accounts have moved. */
    books,
    /** How many rows the company has in a table. */
    count,
    revenue: () => sales().revenue,
    salesInvoices: () => sales().count,
    unpaidInvoices: () => sales().unpaid,
    purchaseInvoices: () => count('purchase_invoices', inYear('invoice_date')),
    receivables: () => owed('customers'),
    payables: () => owed('suppliers'),
    expenses: () => sum('amount', 'expenses', inYear('date')),
    vouchers: () => count('erp_payments', inYear('date')),
    stockValue: () => inCents(total(products().map(({ quantity, cost }) => quantity * cost))),
    lowProducts: () => products().filter(({ isActive, quantity, least }) => isActive && isLow(quantity, least)).length,
    pendingDocuments: () =>
      count('warehouse_documents', and({ sql: among(['DRAFT', 'APPROVED']), params: [] }, inYear('document_date'))),
    cash: () => worth(treasury().cash),
    bank: () => worth(treasury().bank),
    draftEntries: once(() => entries("status = 'DRAFT'")),
    writtenEntries: () => entries(WRITTEN_BY_USERS('je')),
    allEntries: () => entries('TRUE'),
    activeOrders: () => orders().active,
    runningOrders: () => orders().running,
    workInProgress: () =>
      worth(db.all<Account>("SELECT * FROM accounts WHERE company_id = ? AND code = '1250'", companyId)),
  }
}
