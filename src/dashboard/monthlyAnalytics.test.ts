import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addYear, clearCalendar } from '../../tests/fiscal.ts'
import { CLERK, COMPANY, ctxOf, startServer } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { viewFiscalYear } from '../ledger/fiscal/activeYear.ts'
import { getMonthlyBusinessAnalytics, type MonthlyAnalytics } from './monthlyAnalytics.ts'

const chart = (period: string, today: string) => getMonthlyBusinessAnalytics(COMPANY, period, today)

let written = 0
const add = (table: string, row: object) =>
  insertRow(table, { id: `r${++written}`, company_id: COMPANY, ...row })
const sell = (invoice_date: string, total_amount: number, status = 'POSTED') =>
  add('sales_invoices', { invoice_date, total_amount, status })

beforeEach(() => {
  for (const table of ['sales_invoices', 'purchase_invoices', 'expenses']) db.run(`DELETE FROM ${table}`)
  clearCalendar()
})

describe('the months of the chart', () => {
  it('are the last ones, those of the fiscal year, or the last ones of a past year', () => {
    const months = (period: string, today: string) => {
      const { startMonthKey, endMonthKey, months: shown, periodLabel } = chart(period, today)
      return [startMonthKey, endMonthKey, shown.length, periodLabel]
    }
    assert.deepEqual(months('6m', '2026-02-10'), ['2025-09', '2026-02', 6, 'آخر 6 أشهر'])
    assert.deepEqual(months('fy', '2026-02-10'), ['2026-01', '2026-12', 12, 'السنة المالية الحالية'])

    addYear(2026, { is_active: 1, name: 'س', start_date: '2026-04-01', end_date: '2027-03-31' })
    assert.deepEqual(months('fy', '2026-05-10'), ['2026-04', '2027-03', 12, 'س'])
    assert.deepEqual(months('12m', '2026-05-10'), ['2025-06', '2026-05', 12, 'أبريل – مايو 2026'])
    assert.deepEqual(months('constructor', '2027-06-10'), ['2026-10', '2027-03', 6, 'آخر 6 أشهر (س)'])
    assert.deepEqual(months('6m', '2026-03-10'), ['2026-10', '2027-03', 6, 'آخر 6 أشهر (س)'])

    addYear(2025, { is_closed: 1, start_date: '2025-04-01', end_date: '2026-03-31' })
    viewFiscalYear(ctxOf(), 'fy_2025')
    assert.deepEqual(months('12m', '2025-06-10'), ['2025-04', '2025-06', 3, 'آخر 12 شهرًا (سنة 2025)'])

    db.run("UPDATE fiscal_years SET end_date = '2027-09-30' WHERE id = 'fy_2025'")
    assert.deepEqual(months('fy', '2026-05-10'), ['2025-04', '2027-03', 24, 'سنة 2025'])
  })

  it('sum posted sales, purchases and expenses of the fiscal year', () => {
    addYear(2026, { is_active: 1, start_date: '2026-01-15' })
    sell('2026-01-14', 1000)
    sell('2026-01-15', 100.005)
    sell('2026-01-31', 50, 'PARTIAL')
    sell('2026-02-01', 20, 'PAID')
    sell('2026-02-01', 1000, 'VOID')
    sell('2026-06-01', 7, 'DRAFT')
    add('purchase_invoices', { invoice_date: '2026-02-28', total_amount: 9, status: 'POSTED' })
    for (const amount of [0.1, 0.2, 0.3]) add('expenses', { date: '2026-02-02', amount })

    const { months, summary } = chart('6m', '2026-02-10')
    assert.deepEqual(
      months.slice(-3).map(({ label, ...month }) => [label, month.sales, month.purchases, month.expenses]),
      [
        ['ديسمبر 2025', 0, 0, 0],
        ['يناير 2026', 150.01, 0, 0],
        ['فبراير 2026', 20, 9, 0.6],
      ],
    )
    const { totalSales, totalSalesCount, totalExpensesCount, draftSalesCount, draftSalesTotal, hasActivity } =
      summary
    assert.deepEqual([totalSales, totalSalesCount, totalExpensesCount], [170.01, 3, 3])
    assert.deepEqual([draftSalesCount, draftSalesTotal, hasActivity], [1, 7, true])
  })
})

describe('sales growth', () => {
  it('compares with a preceding period of equal length, also across fiscal years', () => {
    addYear(2026, { is_active: 1 })
    for (let month = 1; month <= 8; month++) sell(`2026-0${month}-01`, 1000)
    for (const month of ['09', '10', '11', '12']) sell(`2025-${month}-01`, 1000)
    const { salesGrowthLabel, previousSales, totalSales } = chart('6m', '2026-08-20').summary
    assert.deepEqual([salesGrowthLabel, previousSales, totalSales], ['0.0%', 6000, 6000])
    assert.equal(chart('fy', '2026-08-20').summary.salesGrowthLabel, '+100.0%')
  })

  it('covers the same months as the total at the beginning of a year', () => {
    addYear(2026, { is_active: 1 })
    for (const [month, amount] of [
      ['2025-06', 500],
      ['2025-11', 900],
      ['2025-12', 1000],
    ] as const)
      sell(`${month}-10`, amount)
    const january = () => {
      const { periodLabel, summary } = chart('6m', '2026-01-20')
      const { totalSales, previousSales, salesGrowthLabel } = summary
      return [periodLabel, totalSales, previousSales, salesGrowthLabel]
    }
    assert.deepEqual(january(), ['يناير 2026', 0, 1000, '—'])
    sell('2026-01-05', 1500)
    sell('2025-12-21', 9000)
    assert.deepEqual(january(), ['يناير 2026', 1500, 1000, '+50.0%'])
    assert.equal(chart('fy', '2026-01-20').summary.salesGrowthLabel, '+50.0%')
  })

  it('has a direction, and no percentage without earlier sales', () => {
    for (const [previous, sales, ...growth] of [
      [1000, 0, -100, '-100.0%', 'down'],
      [1000, 1000.4, 0, '0.0%', 'neutral'],
      [1000, 999.6, 0, '0.0%', 'neutral'],
      [800, 702, -12.2, '-12.2%', 'down'],
      [1000, 1255, 25.5, '+25.5%', 'up'],
      [0, 5, null, 'جديد', 'up'],
      [0, 0, null, '—', 'neutral'],
    ] as const) {
      db.run('DELETE FROM sales_invoices')
      sell('2025-12-01', previous)
      sell('2026-01-01', sales)
      const { salesGrowthPct, salesGrowthLabel, salesGrowthDirection } = chart('6m', '2026-06-01').summary
      assert.deepEqual([salesGrowthPct, salesGrowthLabel, salesGrowthDirection], growth)
    }
  })
})

it('requires the right to see both sales and expenses', async () => {
  const { api } = await startServer()
  const ask = (query: string, userId?: string) =>
    api<MonthlyAnalytics>('GET', `tenant/dashboard/monthly-analytics${query}`, undefined, userId)
  const periods = ['', '?months=12', '?months=24', '?period=fy&months=12', '?period=9m'].map(
    async (query) => (await ask(query)).data.period,
  )
  assert.deepEqual(await Promise.all(periods), ['6m', '12m', '6m', 'fy', '9m'])
  const refused = await ask('', CLERK)
  assert.deepEqual([refused.status, refused.code], [403, 'FORBIDDEN'])
})
