import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { MonthBucket } from '../../../src/dashboard/monthlyAnalytics.ts'
import { monthsChart } from './chart.ts'
import { METRICS, type MetricKey } from './metrics.ts'

/** Months from January 2026 with these sales. Purchases and expenses are half of them. */
const monthsWith = (...sales: number[]): MonthBucket[] =>
  sales.map((amount, i) => ({
    key: `2026-${String(i + 1).padStart(2, '0')}`,
    year: 2026,
    month: i + 1,
    label: `${i + 1}/2026`,
    shortLabel: `M${i + 1}`,
    sales: amount,
    purchases: amount / 2,
    expenses: amount / 2,
    salesCount: 1,
    purchasesCount: 1,
    expensesCount: 1,
  }))

const draw = (metric: MetricKey, sales: number[], today = '') =>
  String(monthsChart(monthsWith(...sales), METRICS[metric].series, today))

const scaleOf = (chart: string) =>
  [...chart.matchAll(/text-anchor="end"[^>]*>(.*?)</g)].map(([, text]) => text)

const barsOf = (chart: string) =>
  [...chart.matchAll(/<rect x="([\d.]+)" y="([\d.]+)" width="(\d+)" height="(\d+)"\s+rx/g)].map((bar) =>
    bar.slice(1).map(Number),
  )

it('the scale ends above the highest bar, and at 1000 or more', () => {
  const cases: [MetricKey, number[], string[]][] = [
    ['sales_purchases', [400, 1000], ['0', '288', '575', '863', '1k']],
    ['net_sales', [1_000_000], ['0', '288k', '575k', '863k', '1.2M']],
    ['sales_expenses', [-500], ['0', '288', '575', '863', '1k']],
  ]
  for (const [metric, sales, scale] of cases) assert.deepEqual(scaleOf(draw(metric, sales)), scale)
})

it('bars are centred in their month, and small amounts stay visible', () => {
  // Six months of 82.5 units each, so the centre of the first one is at 91.25.
  assert.deepEqual(barsOf(draw('sales_purchases', [1000, 0, 0, 0, 0, 0])), [
    [71.25, 37, 18, 145],
    [93.25, 109, 18, 73],
  ])
  assert.deepEqual(barsOf(draw('net_sales', [1, 0, -5, 0, 0, 1_000_000])), [
    [75.25, 179, 32, 3],
    [487.75, 37, 32, 145],
  ])
  const widths = (metric: MetricKey) => barsOf(draw(metric, Array(7).fill(1000))).map(([, , width]) => width)
  assert.deepEqual([widths('sales_expenses')[0], widths('net_sales')[0]], [9, 16])
})

it('only the current month is marked', () => {
  const [now, past] = ['2026-02', '2027-02'].map((today) => draw('net_sales', [10, 20, 30], today))
  assert.deepEqual(
    [...`${now}`.matchAll(/class="current"[^>]*>(.*?)</g)].map(([, name]) => name),
    ['M2'],
  )
  assert.equal(`${now}`.split('2/2026 (الشهر الحالي)').length, 2)
  assert.doesNotMatch(`${past}`, /class="current"|الشهر الحالي/)
})
