import { BOOKED_INVOICE, UNPAID_INVOICE } from '../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { type Account, KNOWN_CODE } from '../ledger/chart/accounts.ts'
import { readBooks } from '../ledger/chart/balances.ts'
import { buildDateColumnFyClause, yearBefore } from '../ledger/fiscal/context.ts'
import { computePartnerBalancesForFy, partnerBalances } from '../ledger/fiscal/maps.ts'
import { writtenByUsers } from '../ledger/journal/families.ts'
import { hasOpeningEntry } from '../ledger/journal/queries.ts'
import { normalSide } from '../ledger/journal/writer.ts'
import { ofYear } from '../manufacturing/orders/atWork.ts'
import { goodsLeftBehind } from '../stock/leftBehind.ts'
import { scarceProducts } from '../stock/products/lowStock.ts'
import { atCostOf } from '../stock/yearCosts.ts'
import { computeProductStockMapForFy } from '../stock/yearMaps.ts'
import { spentIn } from '../trading/expenses.ts'
import { total } from './amounts.ts'
import { inState, once, where, type YearReader, yearReader } from './reader.ts'
import { treasuryAccounts } from './treasury.ts'

export type FiscalFigures = ReturnType<typeof fiscalFigures>

/**
 * All that the dashboard counts and adds up: what belongs to the fiscal year in effect or, where there are no years,
 * everything. A figure is worked out when it is asked for; what several are made of is read once.
 */
export function fiscalFigures(companyId: string) {
  const reader = yearReader(companyId)
  return {
    companyId,
    year: reader.year,
    /** How many rows the company has in a table. */
    count: (table: string) => reader.count(table),
    ...tradeFigures(reader),
    ...stockFigures(reader),
    ...productionFigures(reader),
    ...journalFigures(reader),
    ...accountFigures(reader),
    ...figuresLeft(reader),
  }
}

/** What the year before has left, as long as nobody has brought it into this one. */
function figuresLeft({ companyId, year, all, count }: YearReader) {
  const before = once(() => {
    const shown = year()
    return shown && yearBefore(shown)
  })
  const lacksOpening = once(() => {
    const shown = year()
    return shown !== undefined && before() !== undefined && !hasOpeningEntry(companyId, shown)
  })
  const owed = once(() => {
    const last = lacksOpening() ? before() : undefined
    return last && computePartnerBalancesForFy(companyId, last)
  })
  const isOpen = (balances: ReadonlyMap<string, number> | undefined) =>
    balances?.values().some((balance) => balance > 0) ?? false
  return {
    lacksOpening,
    customersLeft: () => isOpen(owed()?.customerBalanceMap),
    suppliersLeft: () => isOpen(owed()?.supplierBalanceMap),
    goodsLeft: once(() => goodsLeftBehind(companyId, year()?.id).length > 0),
    /** No list of this year shows them. */
    draftsLeft: () => {
      const last = before()
      if (!last || last.is_closed) return 0
      const draftsIn = ([table, date]: readonly [string, string]) =>
        count(table, inState('DRAFT'), buildDateColumnFyClause(last, date))
      return total(DOCUMENTS.map(draftsIn))
    },
    /** Invoices stay with their year, and are paid in any. */
    unpaidBefore: () => {
      const isEarlier = { sql: 'invoice_date < ?', params: [year()?.start_date ?? ''] }
      return all('1', 'sales_invoices', [UNPAID, isEarlier], 'LIMIT 1').length > 0
    },
  }
}

/** What waits in them as a draft may have been paid already. */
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
      `COUNT(*) AS count, TOTAL(total_amount) FILTER (WHERE ${inState(...BOOKED_INVOICE).sql}) AS revenue,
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
    expenses: () => sum('amount', 'expenses', spentIn(companyId), dated('date')),
  }
}

interface MeasuredProduct {
  id: string
  cost_price: unknown
  /** What is left of it: of this year or, where there are no years, of all. */
  quantity: number
}

function stockFigures({ companyId, year, all, count, dated, inDecimals }: YearReader) {
  const products = once(() => {
    const measured = all<MeasuredProduct>('id, cost_price, stock_quantity AS quantity', 'products', [])
    const fiscalYear = year()
    if (!fiscalYear) return measured
    const left = computeProductStockMapForFy(companyId, fiscalYear)
    return atCostOf(fiscalYear, measured).map((product) => ({
      ...product,
      quantity: left.get(product.id) ?? 0,
    }))
  })
  return {
    /** Each product is rounded by itself, as in the list of products and in the books. */
    stockValue: () => {
      const decimals = bookDecimals(companyId)
      return inDecimals(
        total(
          products().map((product) => round(product.quantity * numberOrZero(product.cost_price), decimals)),
        ),
      )
    },
    /** What to buy is asked today, whatever year is looked at. */
    lowProducts: once(() => scarceProducts(companyId).length),
    pendingDocuments: () =>
      count('warehouse_documents', inState('DRAFT', 'APPROVED'), dated('document_date')),
  }
}

const RUNNING = ['IN_PROGRESS', 'PARTIALLY_COMPLETED']

/** Orders belong to the same years as in their list: work goes on over New Year. */
function productionFigures({ count, year }: YearReader) {
  const orders = (...states: string[]) => {
    const worked = year()
    const ofThisYear = worked ? ofYear(worked, 'production_orders') : where('TRUE')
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
    /** What people have entered themselves: entries and vouchers. */
    enteredByUsers: () =>
      count('journal_entries je', writtenByUsers(companyId), inJournal()) +
      count('erp_payments', dated('date')),
  }
}

function accountFigures({ companyId, year, all, sum, inDecimals }: YearReader) {
  /** One pass over the journal of the year. */
  const books = once(() => readBooks(companyId))
  const partners = once(() => year() && partnerBalances(companyId, books().movements))
  const owed = (table: string, ofYear: ReadonlyMap<string, number> | undefined) =>
    ofYear
      ? inDecimals(total(ofYear.values().filter((balance) => balance > 0)))
      : sum('balance', table, where('balance > 0'))

  const balance = ({ id, type, balance: kept }: Account) => {
    const { debit = 0, credit = 0 } = books().movements.get(id) ?? {}
    return year() ? inDecimals(normalSide(type, debit, credit)) : numberOrZero(kept)
  }
  const worth = (accounts: readonly Account[]) => inDecimals(total(accounts.map(balance)))
  const treasury = once(() => treasuryAccounts(companyId))
  return {
    books,
    receivables: () => owed('customers', partners()?.customerBalanceMap),
    payables: () => owed('suppliers', partners()?.supplierBalanceMap),
    cash: () => worth(treasury().cash),
    bank: () => worth(treasury().bank),
    workInProgress: () => worth(all<Account>('*', 'accounts', [where(`${KNOWN_CODE('accounts')} = '1250'`)])),
  }
}
