import { sum } from '../../core/aggregates.ts'
import { BOOKED_INVOICE } from '../../core/invoiceStates.ts'
import { addMonths, monthKeys, monthsBetween } from '../../core/months.ts'
import type { SqlClause } from '../db/sql.ts'
import type { EffectiveYear } from '../ledger/fiscal/context.ts'
import { inState, type YearReader, yearReader } from './reader.ts'
import { inCents, toDecimals } from './rounding.ts'

const MONTHS = [
  'يناير',
  'فبراير',
  'مارس',
  'أبريل',
  'مايو',
  'يونيو',
  'يوليو',
  'أغسطس',
  'سبتمبر',
  'أكتوبر',
  'نوفمبر',
  'ديسمبر',
]

export interface MonthBucket {
  /** `YYYY-MM`. */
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
  /** What was sold in as many months before the first one. */
  previousSales: number
  /** In per cent; null where there is nothing to compare with. */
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

interface Source {
  table: string
  date: string
  amount: string
  /** Which of its rows count. */
  counted: SqlClause[]
}

const invoices = (table: string): Source => ({
  table,
  date: 'invoice_date',
  amount: 'total_amount',
  counted: [inState(...BOOKED_INVOICE)],
})
const SALES = invoices('sales_invoices')
const PURCHASES = invoices('purchase_invoices')
const EXPENSES: Source = { table: 'expenses', date: 'date', amount: 'amount', counted: [] }

interface Total {
  count: number
  total: number
}

const totalOf = (amount: string): string => `COUNT(*) AS count, TOTAL(${amount}) AS total`

/** What a company has sold, bought and spent in each month of a period, and how its sales have grown. */
export function getMonthlyBusinessAnalytics(
  companyId: string,
  period: string,
  today: string,
): MonthlyAnalytics {
  const reader = yearReader(companyId)
  const { periodLabel, keys } = windowOf(period, today.slice(0, 7), reader.year())
  const ofYear = (source: Source) => byMonth(reader, source, keys, reader.dated(source.date))
  const [sales, purchases, expenses] = [ofYear(SALES), ofYear(PURCHASES), ofYear(EXPENSES)]
  const months = keys.map((key): MonthBucket => {
    const [year, month] = [Number(key.slice(0, 4)), Number(key.slice(5))]
    const shortLabel = MONTHS[month - 1] ?? key
    return {
      key,
      year,
      month,
      label: `${shortLabel} ${year}`,
      shortLabel,
      sales: sales(key).total,
      purchases: purchases(key).total,
      expenses: expenses(key).total,
      salesCount: sales(key).count,
      purchasesCount: purchases(key).count,
      expensesCount: expenses(key).count,
    }
  })
  return {
    period,
    periodLabel,
    startMonthKey: firstOf(keys),
    endMonthKey: lastOf(keys),
    months,
    summary: { ...totalsOf(months), ...growthIn(reader, keys), ...draftsOf(reader) },
  }
}

const firstOf = (keys: readonly string[]): string => keys[0] ?? ''
const lastOf = (keys: readonly string[]): string => keys.at(-1) ?? ''

/** The months to be shown. Whoever looks at a year that is not the present one sees the last months of that year. */
function windowOf(period: string, current: string, year: EffectiveYear | undefined) {
  const ofYear = year ? monthsBetween(year.start_date.slice(0, 7), year.end_date.slice(0, 7), 24) : []
  if (period === 'fy') {
    const keys = ofYear.length > 0 ? ofYear : monthKeys(`${current.slice(0, 4)}-12`, 12)
    return { periodLabel: year?.name || 'السنة المالية الحالية', keys }
  }
  const [count, label] = period === '12m' ? [12, 'آخر 12 شهرًا'] : [6, 'آخر 6 أشهر']
  const isPresent = !year || (!year.is_viewing && ofYear.includes(current))
  if (isPresent) return { periodLabel: label, keys: monthKeys(current, count) }
  const elapsed = ofYear.filter((key) => key <= current)
  const keys = (elapsed.length > 0 ? elapsed : ofYear).slice(-count)
  return { periodLabel: year.name ? `${label} (${year.name})` : label, keys }
}

/** Gives what the rows of a month come to. */
function byMonth(
  { all }: YearReader,
  { table, date, amount, counted }: Source,
  keys: readonly string[],
  ...conditions: SqlClause[]
): (key: string) => Total {
  const span = { sql: `${date} >= ? AND ${date} < ?`, params: [firstOf(keys), addMonths(lastOf(keys), 1)] }
  const rows = all<Total & { month: string }>(
    `SUBSTR(${date}, 1, 7) AS month, ${totalOf(amount)}`,
    table,
    [span, ...counted, ...conditions],
    'GROUP BY month',
  )
  const found = new Map(rows.map(({ month, count, total }) => [month, { count, total: inCents(total) }]))
  return (key) => found.get(key) ?? { count: 0, total: 0 }
}

function totalsOf(months: readonly MonthBucket[]) {
  const totals = {
    totalSales: sum(months, 'sales'),
    totalPurchases: sum(months, 'purchases'),
    totalExpenses: sum(months, 'expenses'),
  }
  return {
    ...totals,
    totalSalesCount: sum(months, 'salesCount'),
    totalPurchasesCount: sum(months, 'purchasesCount'),
    totalExpensesCount: sum(months, 'expensesCount'),
    hasActivity: Object.values(totals).some((total) => total > 0),
  }
}

/** Compares the sales of these months with those of as many before, whichever fiscal years they lie in. */
function growthIn(reader: YearReader, keys: readonly string[]): SalesGrowth {
  const twice = monthKeys(lastOf(keys), 2 * keys.length)
  const ofMonth = byMonth(reader, SALES, twice)
  const soldIn = (months: readonly string[]) => sum(months, (key) => ofMonth(key).total)
  const previousSales = soldIn(twice.slice(0, keys.length))
  return { previousSales, ...growthOf(soldIn(keys), previousSales) }
}

function growthOf(sales: number, previousSales: number): Omit<SalesGrowth, 'previousSales'> {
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

function draftsOf({ one, dated }: YearReader) {
  const drafts = (table: string) =>
    one<Total>(totalOf('total_amount'), table, inState('DRAFT'), dated('invoice_date'))
  const [sales, purchases] = [drafts('sales_invoices'), drafts('purchase_invoices')]
  return {
    draftSalesCount: sales.count,
    draftSalesTotal: inCents(sales.total),
    draftPurchasesCount: purchases.count,
    draftPurchasesTotal: inCents(purchases.total),
  }
}
