import { preloadWorkbookWriter } from '../../engines/index.ts'
import {
  type Answer,
  callApi,
  callOnClick,
  failureCard,
  type Html,
  html,
  latest,
  loadingCard,
  placePicker,
  render,
} from '../../kit/index.ts'
import {
  customerPicker,
  type FilterLists,
  filterBar,
  loadFilterLists,
  type ReportTab,
  reportQuery,
} from './filters.ts'

interface Report<T> {
  tab: ReportTab
  path: string
  loading: string
  failure: string
  /** Stores the answer for printing and exporting, which must work even if a later request fails. */
  keep(data: T): void
  draw(data: T): Html
}

/** Loads a report with the shared filters and draws it below them. Returns whether it is on screen. */
export async function drawReport<T>(view: HTMLElement, report: Report<T>): Promise<boolean> {
  const { tab, path, loading, failure, keep, draw } = report
  const isLatest = latest(view)
  if (!view.querySelector('form')) render(view, loadingCard(loading))
  const [lists, answer]: [FilterLists, Answer<T>] = await Promise.all([
    loadFilterLists(tab),
    callApi<T>('GET', `tenant/reports/${path}${reportQuery(tab)}`),
  ])
  if (!isLatest() || !view.isConnected) return false
  if (answer.ok) {
    keep(answer.data)
    preloadWorkbookWriter()
  }
  const content = answer.ok
    ? draw(answer.data)
    : failureCard(answer, callOnClick('switchReportTab', tab), failure)
  render(view, html`${filterBar(tab, lists)}${content}`)
  placePicker(view, customerPicker(lists))
  return answer.ok
}
