import { html, render } from '../../../kit/index.ts'
import { auditLogsState, isFiltered } from './state.ts'

const countElement = (): HTMLElement | null => document.getElementById('audit-count')

/** "..." until the server has sent the total. */
const countOfAll = (): number | string => {
  const { logs, isWhole, figures } = auditLogsState
  return isWhole ? logs.length : (figures?.count ?? '...')
}

export function showCount(): void {
  const place = countElement()
  const { filteredLogs } = auditLogsState
  const text = isFiltered()
    ? `${filteredLogs.length} من ${countOfAll()} عملية`
    : `${countOfAll()} عملية مسجلة`
  if (place) render(place, html`${text}`)
}

/** Shows how many of the older entries have been loaded. */
export function showProgress(loaded: number): void {
  const place = countElement()
  if (place) render(place, html`جارٍ تحميل كل السجلات: <b>${loaded}</b> من <b>${countOfAll()}</b>`)
}
