/** Dashboard card with monthly figures: selection, totals and chart. */
import type { MonthlyAnalytics } from '../../../src/dashboard/monthlyAnalytics.ts'
import { getLocalToday } from '../../engines/index.ts'
import {
  act,
  callApi,
  failureCard,
  type Html,
  html,
  latest,
  loadingCard,
  render,
  selectOptions,
} from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { monthsChart } from './chart.ts'
import { emptyChart } from './emptyChart.ts'
import { METRICS, type MetricKey, PERIODS, type PeriodKey, type Series } from './metrics.ts'
import { monthTotals, total } from './monthTotals.ts'
import { hideChartTooltip } from './tooltip.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    /** The selected metric and period, until the page is reloaded. */
    _monthlyAnalyticsMetric?: MetricKey
    _monthlyAnalyticsPeriod?: PeriodKey
    /** The last answer for the selected period. Accounting changes clear it. */
    _monthlyAnalyticsCache?: MonthlyAnalytics | null
  }
}

const LOADING = loadingCard('جاري قراءة بيانات الأداء الشهري...')

const choices = (): { metric: MetricKey; period: PeriodKey } => ({
  metric: erpModules._monthlyAnalyticsMetric ?? 'sales_purchases',
  period: erpModules._monthlyAnalyticsPeriod ?? '6m',
})

/** The card without figures. `loadMonthlyAnalyticsChart` fills them in. */
export function analyticsCard(): Html {
  const { metric, period } = choices()
  const metrics = Object.entries(METRICS).map(([id, { name }]) => ({ id, name }))
  const periods = Object.entries(PERIODS).map(([id, name]) => ({ id, name }))
  return html`<section class="card" id="dashboard-analytics-card">
    <header class="card-header">
      <h2 class="card-title">تحليل الأداء الشهري</h2>
      <select class="input" id="dashboard-analytics-metric" aria-label="المؤشر" ${act('change', chooseMetric)}
        >${selectOptions(metrics, { stored: metric })}</select>
      <select class="input" id="dashboard-analytics-period" aria-label="الفترة" ${act('change', choosePeriod)}
        >${selectOptions(periods, { stored: period })}</select>
    </header>
    <div class="card-body">
      <div class="month-totals" id="dashboard-analytics-summary">
        ${['إجمالي المبيعات', 'إجمالي المشتريات', 'نمو المبيعات'].map((title) => total(title, '-'))}
      </div>
      <div id="dashboard-analytics-chart-container">${LOADING}</div>
    </div>
    <footer class="card-note">
      <div class="month-legend" id="dashboard-analytics-legend"></div>
      <span>البيانات مستخرجة مباشرة من سجلات SQLite المعتمدة</span>
    </footer>
  </section>`
}

const chosenIn = ({ currentTarget }: Event): string => (currentTarget as HTMLSelectElement).value
const chooseMetric = (event: Event) => changeMonthlyAnalyticsMetric(chosenIn(event) as MetricKey)
const choosePeriod = (event: Event) => changeMonthlyAnalyticsPeriod(chosenIn(event) as PeriodKey)

/** Uses the cached figures if there are any. */
async function changeMonthlyAnalyticsMetric(metric?: MetricKey): Promise<void> {
  erpModules._monthlyAnalyticsMetric = metric || 'sales_purchases'
  const { _monthlyAnalyticsCache: known } = erpModules
  if (known) renderMonthlyAnalytics(known)
  else await loadMonthlyAnalyticsChart()
}

async function changeMonthlyAnalyticsPeriod(period: PeriodKey): Promise<void> {
  erpModules._monthlyAnalyticsCache = null
  await loadMonthlyAnalyticsChart(undefined, period)
}

/** Loads and draws the figures of the selected period. The card keeps the previous ones until then. */
export async function loadMonthlyAnalyticsChart(metric?: MetricKey, period?: PeriodKey): Promise<void> {
  if (metric) erpModules._monthlyAnalyticsMetric = metric
  if (period) erpModules._monthlyAnalyticsPeriod = period
  showChoices()
  if (elementOf('chart-container')?.querySelector('[data-state=failed]')) draw('chart-container', LOADING)

  const isLatest = latest(loadMonthlyAnalyticsChart, elementOf('chart-container'))
  const answer = await callApi<MonthlyAnalytics>('GET', `tenant/dashboard/monthly-analytics?${query()}`)
  if (!isLatest()) return
  // Not every user may see the company's figures.
  const card = elementOf('card')
  if (card) card.hidden = answer.status === 403
  if (!answer.ok)
    return draw('chart-container', failureCard(answer, RETRY, 'تعذر تحميل مؤشرات الأداء الشهري'))
  erpModules._monthlyAnalyticsCache = answer.data
  renderMonthlyAnalytics(answer.data)
}

const RETRY = act('click', () => loadMonthlyAnalyticsChart())

function query(): string {
  const { period } = choices()
  return `period=${period}&months=${period === '12m' ? 12 : 6}&_t=${Date.now()}`
}

function showChoices(): void {
  for (const [name, value] of Object.entries(choices())) {
    const select = elementOf(name) as HTMLSelectElement | null
    if (select) select.value = value
  }
}

/** Null once the user has left the dashboard. */
const elementOf = (name: string): HTMLElement | null => document.getElementById(`dashboard-analytics-${name}`)

function draw(name: string, content: Html): void {
  const element = elementOf(name)
  if (element) render(element, content)
}

function renderMonthlyAnalytics(
  { months, summary, periodLabel }: MonthlyAnalytics,
  metric = choices().metric,
): void {
  const { series, besides } = METRICS[metric]
  hideChartTooltip()
  draw('summary', monthTotals(summary, besides, periodLabel || 'الفترة المحددة'))
  draw('legend', html`${series.map(legendEntry)}`)
  const hasChart = summary.hasActivity && months.length > 0
  const today = getLocalToday().slice(0, 7)
  draw('chart-container', hasChart ? monthsChart(months, series, today) : emptyChart(summary))
}

const legendEntry = ({ legend, colour }: Series): Html =>
  html`<span><i style="background: ${colour}"></i>${legend}</span>`

export const members = addMembers({
  loadMonthlyAnalyticsChart,
  changeMonthlyAnalyticsMetric,
  changeMonthlyAnalyticsPeriod,
  renderMonthlyAnalytics,
})
