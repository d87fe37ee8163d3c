import { sum } from '../../core/aggregates.ts'
import { POSTED_INVOICE } from '../../core/invoiceStates.ts'
import { addMonths, MONTH_NAMES } from '../../core/months.ts'
import { contains } from '../ledger/fiscal/ranges.ts'
import { notCancelled } from '../trading/expenses.ts'
import { toDecimals, total } from './amounts.ts'
import { chartWindow } from './chartWindow.ts'
import { inState, type YearReader, yearReader } from './reader.ts'

/** The chart spells April differently from the rest of the application. */
const MONTHS = MONTH_NAMES.with(3, 'أبريل')

export interface MonthBucket {
  /** In the form `YYYY-MM`. */
  key: string
  year: number
  month: number
  label: string
  shortLabel: string
  sales: number
  purchases: number
  expenses: number
  salesCount: number
  purchasesCount: number
  expensesCount: number
}

export interface SalesGrowth {
  previousSales: number
  /** Null if the preceding period has no sales. */
  salesGrowthPct: number | null
  salesGrowthLabel: string
  salesGrowthDirection: 'up' | 'down' | 'neutral'
}

export interface MonthlyAnalyticsSummary extends SalesGrowth {
  totalSales: number
  totalPurchases: number
  totalExpenses: number
  totalSalesCount: number
  totalPurchasesCount: number
  totalExpensesCount: number
  hasActivity: boolean
  draftSalesCount: number
  draftSalesTotal: number
  draftPurchasesCount: number
  draftPurchasesTotal: number
}

export interface MonthlyAnalytics {
  period: string
  periodLabel: string
  startMonthKey: string
  endMonthKey: string
  months: MonthBucket[]
  summary: MonthlyAnalyticsSummary
}

interface DayTotal {
  date: string
  count: number
  total: number
}

export function getMonthlyBusinessAnalytics(
  companyId: string,
  period: string,
  today: string,
): MonthlyAnalytics {
  const reader = yearReader(companyId)
  const { periodLabel, keys } = chartWindow(period, today, reader.year())
  const startMonthKey = keys[0] ?? ''
  const endMonthKey = keys.at(-1) ?? ''

  const sold = byDay(reader, 'sales_invoices', addMonths(startMonthKey, -keys.length), endMonthKey)
  const charted = [
    sold,
    byDay(reader, 'purchase_invoices', startMonthKey, endMonthKey),
    byDay(reader, 'expenses', startMonthKey, endMonthKey),
  ].map((days) => inYear(reader, days))
  const months = keys.map((key) => bucketOf(reader, key, charted))
  const totals = totalsOf(reader, months)
  const firstOfYear = reader.year()?.start_date.slice(0, 7) ?? ''
  const counted = months.filter(({ key }) => key >= firstOfYear)
  return {
    period,
    periodLabel: counted.length < months.length ? spanOf(counted) : periodLabel,
    startMonthKey,
    endMonthKey,
    months,
    summary: { ...totals, ...growthOf(reader, totals.totalSales, counted, sold, today), ...draftsOf(reader) },
  }
}

const INVOICE = { date: 'invoice_date', amount: 'total_amount', counted: () => inState(...POSTED_INVOICE) }
const SOURCES = {
  sales_invoices: INVOICE,
  purchase_invoices: INVOICE,
  expenses: { date: 'date', amount: 'amount', counted: notCancelled },
}

function byDay(
  { companyId, all }: YearReader,
  table: keyof typeof SOURCES,
  from: string,
  to: string,
): DayTotal[] {
  const { date, amount, counted } = SOURCES[table]
  const span = { sql: `${date} >= ? AND ${date} < ?`, params: [from, addMonths(to, 1)] }
  const columns = `${date} AS date, COUNT(*) AS count, TOTAL(${amount}) AS total`
  return all<DayTotal>(columns, table, [span, counted(companyId)], `GROUP BY ${date}`)
}

function inYear(reader: YearReader, days: readonly DayTotal[]): DayTotal[] {
  const year = reader.year()
  return days.filter(({ date }) => !year || contains(year, date))
}

function bucketOf(
  { inDecimals }: YearReader,
  key: string,
  charted: readonly (readonly DayTotal[])[],
): MonthBucket {
  const year = Number(key.slice(0, 4))
  const month = Number(key.slice(5))
  const shortLabel = MONTHS[month - 1] ?? ''
  const ofMonth = charted.map((days) => days.filter(({ date }) => date.startsWith(key)))
  const [sales = 0, purchases = 0, expenses = 0] = ofMonth.map((days) => inDecimals(sumOf(days)))
  const [salesCount = 0, purchasesCount = 0, expensesCount = 0] = ofMonth.map((days) => sum(days, 'count', 0))
  const figures = { sales, purchases, expenses, salesCount, purchasesCount, expensesCount }
  return { key, year, month, label: `${shortLabel} ${year}`, shortLabel, ...figures }
}

const sumOf = (days: readonly DayTotal[]): number => total(days.map((day) => day.total))

function totalsOf({ inDecimals }: YearReader, months: readonly MonthBucket[]) {
  const sumUp = (column: 'sales' | 'purchases' | 'expenses') =>
    inDecimals(total(months.map((month) => month[column])))
  const totals = {
    totalSales: sumUp('sales'),
    totalPurchases: sumUp('purchases'),
    totalExpenses: sumUp('expenses'),
  }
  return {
    ...totals,
    totalSalesCount: sum(months, 'salesCount', 0),
    totalPurchasesCount: sum(months, 'purchasesCount', 0),
    totalExpensesCount: sum(months, 'expensesCount', 0),
    hasActivity: Object.values(totals).some((total) => total > 0),
  }
}

/**
 * A label for the counted months, such as "يناير – مارس 2026". Used when the months before the fiscal year
 * are left out.
 */
function spanOf(months: readonly MonthBucket[]): string {
  const first = months[0]
  const last = months.at(-1)
  return first === last ? (last?.label ?? '') : `${first?.shortLabel} – ${last?.label}`
}

/**
 * Compares sales with the preceding period of equal length, also across fiscal years. In the first month of a
 * year, only days up to today's day of the month count in the month before.
 */
function growthOf(
  { inDecimals }: YearReader,
  sales: number,
  counted: readonly MonthBucket[],
  sold: readonly DayTotal[],
  today: string,
): SalesGrowth {
  const begun = counted.filter(({ key }) => key <= today)
  const end = begun[0]?.key ?? ''
  const start = end && addMonths(end, -begun.length)
  const isFirstMonth = begun.length === 1 && today.startsWith(end)
  const before = sold.filter(
    ({ date }) => date >= start && date < end && !(isFirstMonth && date.slice(8) > today.slice(8)),
  )
  const previousSales = inDecimals(sumOf(before))
  // Without any sales in the first month yet, a growth of -100% would mislead.
  return { previousSales, ...growthFrom(isFirstMonth && sales === 0 ? 0 : previousSales, sales) }
}

function growthFrom(previousSales: number, sales: number): Omit<SalesGrowth, 'previousSales'> {
  if (previousSales <= 0) {
    return sales > 0
      ? { salesGrowthPct: null, salesGrowthLabel: 'جديد', salesGrowthDirection: 'up' }
      : { salesGrowthPct: null, salesGrowthLabel: '—', salesGrowthDirection: 'neutral' }
  }
  const percent = toDecimals(((sales - previousSales) / previousSales) * 100, 1)
  return {
    salesGrowthPct: percent,
    salesGrowthLabel: `${percent > 0 ? '+' : ''}${percent.toFixed(1)}%`,
    salesGrowthDirection: percent > 0 ? 'up' : percent < 0 ? 'down' : 'neutral',
  }
}

/** Draft invoices of the whole fiscal year, not only of the months shown. */
function draftsOf({ one, dated, inDecimals }: YearReader) {
  const drafts = (table: string) =>
    one<{ count: number; total: number }>(
      'COUNT(*) AS count, TOTAL(total_amount) AS total',
      table,
      inState('DRAFT'),
      dated('invoice_date'),
    )
  const sales = drafts('sales_invoices')
  const purchases = drafts('purchase_invoices')
  return {
    draftSalesCount: sales.count,
    draftSalesTotal: inDecimals(sales.total),
    draftPurchasesCount: purchases.count,
    draftPurchasesTotal: inDecimals(purchases.total),
  }
}
