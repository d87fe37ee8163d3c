import { POSTED_INVOICE, UNPAID_INVOICE } from '../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { type Account, KNOWN_CODE } from '../ledger/chart/accounts.ts'
import { readBooks } from '../ledger/chart/balances.ts'
import { buildDateColumnFyClause, yearBefore } from '../ledger/fiscal/context.ts'
import { balancesNotBroughtForward } from '../ledger/fiscal/earlierYears.ts'
import { partnerBalances } from '../ledger/fiscal/maps.ts'
import { writtenByUsers } from '../ledger/journal/families.ts'
import { hasOpeningEntry } from '../ledger/journal/queries.ts'
import { amountOnNormalSide } from '../ledger/journal/writer.ts'
import { ordersOfYear } from '../manufacturing/orders/activeOrders.ts'
import { goodsLeftBehind } from '../stock/leftBehind.ts'
import { scarceProducts } from '../stock/products/lowStock.ts'
import { withCostsOfYear } from '../stock/yearCosts.ts'
import { computeProductStockMapForFy } from '../stock/yearMaps.ts'
import { notCancelled } from '../trading/expenses.ts'
import { total } from './amounts.ts'
import { inState, once, where, type YearReader, yearReader } from './reader.ts'
import { treasuryAccounts } from './treasury.ts'

export type FiscalFigures = ReturnType<typeof fiscalFigures>

/**
 * All figures of the dashboard, for the effective fiscal year or, without fiscal years, for all dates. Each
 * one is a function that computes its figure when called; shared queries run once.
 */
export function fiscalFigures(companyId: string) {
  const reader = yearReader(companyId)
  return {
    companyId,
    year: reader.year,
    count: (table: string) => reader.count(table),
    ...tradeFigures(reader),
    ...stockFigures(reader),
    ...productionFigures(reader),
    ...journalFigures(reader),
    ...accountFigures(reader),
    ...previousYearFigures(reader),
  }
}

/** Figures about the previous year, for as long as its balances have not been brought into this one. */
function previousYearFigures({ companyId, year, all, count }: YearReader) {
  const before = once(() => {
    const shown = year()
    return shown && yearBefore(shown)
  })
  const lacksOpening = once(() => {
    const shown = year()
    return shown !== undefined && before() !== undefined && !hasOpeningEntry(companyId, shown)
  })
  const balancesLeft = once(() => {
    const shown = year()
    return shown && balancesNotBroughtForward(shown)
  })
  const isOpen = (balances: ReadonlyMap<string, number> | undefined) =>
    balances?.values().some((balance) => balance > 0) ?? false
  return {
    lacksOpening,
    lacksCustomerBalances: () => isOpen(balancesLeft()?.customerBalanceMap),
    lacksSupplierBalances: () => isOpen(balancesLeft()?.supplierBalanceMap),
    lacksGoods: once(() => goodsLeftBehind(companyId, year()?.id).length > 0),
    /** Drafts of the previous year, which no list of this year shows. */
    previousYearDrafts: () => {
      const last = before()
      if (!last || last.is_closed) return 0
      const draftsIn = ([table, date]: readonly [string, string]) =>
        count(table, inState('DRAFT'), buildDateColumnFyClause(last, date))
      return total(DOCUMENTS.map(draftsIn))
    },
    /** Invoices stay in the year of their date, even if they are paid in a later one. */
    hasOlderUnpaidInvoices: () => {
      const isEarlier = { sql: 'invoice_date < ?', params: [year()?.start_date ?? ''] }
      return all('1', 'sales_invoices', [UNPAID, isEarlier], 'LIMIT 1').length > 0
    },
  }
}

/** Documents that can carry a payment while they are still drafts. */
const DOCUMENTS = [
  ['sales_invoices', 'invoice_date'],
  ['purchase_invoices', 'invoice_date'],
  ['sales_returns', 'return_date'],
  ['purchase_returns', 'return_date'],
] as const

const UNPAID = where(`${inState(...UNPAID_INVOICE).sql} AND remaining_amount > 0`)

function tradeFigures({ companyId, one, count, sum, dated }: YearReader) {
  const sales = once(() =>
    one<{ count: number; revenue: number; unpaid: number }>(
      `COUNT(*) AS count, TOTAL(total_amount) FILTER (WHERE ${inState(...POSTED_INVOICE).sql}) AS revenue,
       COUNT(*) FILTER (WHERE ${UNPAID.sql}) AS unpaid`,
      'sales_invoices',
      dated('invoice_date'),
    ),
  )
  return {
    salesInvoices: () => sales().count,
    revenue: () => sales().revenue,
    unpaidInvoices: () => sales().unpaid,
    purchaseInvoices: () => count('purchase_invoices', dated('invoice_date')),
    expenses: () => sum('amount', 'expenses', notCancelled(companyId), dated('date')),
  }
}

interface MeasuredProduct {
  id: string
  cost_price: unknown
  /** Stock in the effective fiscal year or, without fiscal years, in total. */
  quantity: number
}

function stockFigures({ companyId, year, all, count, dated, inDecimals }: YearReader) {
  const products = once(() => {
    const measured = all<MeasuredProduct>('id, cost_price, stock_quantity AS quantity', 'products', [])
    const fiscalYear = year()
    if (!fiscalYear) return measured
    const balances = computeProductStockMapForFy(companyId, fiscalYear)
    return withCostsOfYear(fiscalYear, measured).map((product) => ({
      ...product,
      quantity: balances.get(product.id) ?? 0,
    }))
  })
  return {
    /** Rounds each product by itself, as the list of products and the ledger do. */
    stockValue: () => {
      const decimals = bookDecimals(companyId)
      return inDecimals(
        total(
          products().map((product) => round(product.quantity * numberOrZero(product.cost_price), decimals)),
        ),
      )
    },
    /** Refers to today's stock, whichever year is being viewed. */
    lowProducts: once(() => scarceProducts(companyId).length),
    pendingDocuments: () =>
      count('warehouse_documents', inState('DRAFT', 'APPROVED'), dated('document_date')),
  }
}

const RUNNING = ['IN_PROGRESS', 'PARTIALLY_COMPLETED']

/** Uses the years of the production order list, where an order can belong to several years. */
function productionFigures({ count, year }: YearReader) {
  const orders = (...states: string[]) => {
    const fiscalYear = year()
    const ofThisYear = fiscalYear ? ordersOfYear(fiscalYear, 'production_orders') : where('TRUE')
    return count('production_orders', inState(...states), ofThisYear)
  }
  return {
    activeOrders: () => orders('DRAFT', 'RELEASED', ...RUNNING),
    runningOrders: () => orders(...RUNNING),
  }
}

function journalFigures({ companyId, count, dated, inJournal }: YearReader) {
  const entries = (condition: string) => count('journal_entries je', where(condition), inJournal())
  return {
    allEntries: () => entries('TRUE'),
    draftEntries: once(() => entries("status = 'DRAFT'")),
    /** Manual journal entries and vouchers. */
    enteredByUsers: () =>
      count('journal_entries je', writtenByUsers(companyId), inJournal()) +
      count('erp_payments', dated('date')),
  }
}

function accountFigures({ companyId, year, all, sum, inDecimals }: YearReader) {
  const books = once(() => readBooks(companyId))
  const partners = once(() => year() && partnerBalances(companyId, books().movements))
  const owed = (table: string, ofYear: ReadonlyMap<string, number> | undefined) =>
    ofYear
      ? inDecimals(total(ofYear.values().filter((balance) => balance > 0)))
      : sum('balance', table, where('balance > 0'))

  const balance = ({ id, type, balance: kept }: Account) => {
    const { debit = 0, credit = 0 } = books().movements.get(id) ?? {}
    return year() ? inDecimals(amountOnNormalSide(type, debit, credit)) : numberOrZero(kept)
  }
  const totalBalance = (accounts: readonly Account[]) => inDecimals(total(accounts.map(balance)))
  const treasury = once(() => treasuryAccounts(companyId))
  return {
    books,
    receivables: () => owed('customers', partners()?.customerBalanceMap),
    payables: () => owed('suppliers', partners()?.supplierBalanceMap),
    cash: () => totalBalance(treasury().cash),
    bank: () => totalBalance(treasury().bank),
    workInProgress: () =>
      totalBalance(all<Account>('*', 'accounts', [where(`${KNOWN_CODE('accounts')} = '1250'`)])),
  }
}
