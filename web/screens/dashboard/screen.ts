/** The start screen: key figures, alerts, and buttons for new records. */
import type { DashboardPayload } from '../../../src/dashboard/dashboard.ts'
import {
  type Answer,
  act,
  callApi,
  type Failure,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  loadingCard,
  render,
  reportFailure,
  statusCard,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { currentView } from '../../shell/router.ts'
import { analyticsCard, loadMonthlyAnalyticsChart } from './analytics.ts'
import { auditCard, fillAuditStream } from './auditStream.ts'
import {
  alertStrip,
  countsCard,
  otherYearWarning,
  profileReminder,
  welcomeBanner,
  widgetGrid,
} from './sections.ts'

const TIME_LIMIT_MS = 6000

/** Runs again after every change in the company. The current figures stay on screen until new ones arrive. */
export async function renderDashboard(container?: HTMLElement): Promise<void> {
  const view = container ?? currentView()
  if (!view) return
  const isLatest = latest(view)
  if (!view.querySelector('.dashboard-counts > *'))
    render(view, loadingCard('جاري قراءة مؤشرات الأداء الحية من قاعدة البيانات...'))
  const inTime = AbortSignal.timeout(TIME_LIMIT_MS)
  const answer = await callApi<DashboardPayload>('GET', 'tenant/dashboard', undefined, inTime)
  if (!isLatest() || !view.isConnected) return
  try {
    draw(view, answer)
    await fillAuditStream()
  } catch (error) {
    console.error('[QORVELIUM Dashboard] Fatal rendering error:', error)
    render(view, brokenScreen(error))
  }
}

/**
 * Draws only the parts that depend on the answer. The other cards load by themselves and keep their content
 * until then.
 */
function draw(view: HTMLElement, answer: Answer<DashboardPayload>): void {
  if (!view.querySelector('.dashboard')) render(view, frame())
  const part = (selector: string) => view.querySelector(selector) as HTMLElement
  render(part('.dashboard-top'), answer.ok ? overview(answer.data) : withoutFigures(answer))
  render(part('.dashboard-counts'), answer.ok ? countsCard(answer.data.counts) : html``)

  const chart = part('#dashboard-analytics-card')
  chart.hidden = answer.ok && !answer.data.seesChart
  if (!chart.hidden) loadMonthlyAnalyticsChart().catch(reportFailure)
}

const frame = (): Html => html`<div class="screen dashboard">
  <div class="dashboard-top"></div>
  <div class="dashboard-cards"><section class="card dashboard-counts"></section>${analyticsCard()}</div>
  ${auditCard()}
</div>`

const overview = ({ year, alerts, quickActions, widgets }: DashboardPayload): Html =>
  html`${profileReminder()}${otherYearWarning(year)}${alertStrip(alerts)}${welcomeBanner(quickActions)}${widgetGrid(widgets, year)}`

/** Shows no figures, because empty ones could be taken for those of an empty company. */
const withoutFigures = (failure: Failure): Html =>
  html`${profileReminder()}${welcomeBanner([])}<section class="card">${failureCard(failure, RETRY)}</section>`

const RETRY = act('click', () => renderDashboard())

const brokenScreen = (error: unknown): Html =>
  statusCard({
    state: 'failed',
    title: 'تعذر عرض لوحة التحكم التنفيذية',
    text: 'حدث خطأ غير متوقع أثناء معالجة مكونات لوحة التحكم.',
    detail: (error instanceof Error && error.message) || 'Unknown dashboard rendering error',
    actions: html`<button type="button" class="btn btn-primary" ${RETRY}>${icon('refresh')}إعادة المحاولة</button>
      <button type="button" class="btn" ${act('click', () => location.reload())}>تحديث مساحة العمل</button>`,
  })

export const members = addMembers({ renderDashboard })
