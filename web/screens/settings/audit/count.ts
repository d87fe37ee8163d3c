import { html, render } from '../../../kit/index.ts'
import { auditLogsState, isFiltered } from './state.ts'

const badge = (): HTMLElement | null => document.getElementById('audit-count')

/** How many acts there are in all, as far as that is known. */
const countOfAll = (): number | string => {
  const { logs, isWhole, figures } = auditLogsState
  return isWhole ? logs.length : (figures?.count ?? '...')
}

export function showCount(): void {
  const place = badge()
  const { filteredLogs } = auditLogsState
  const text = isFiltered()
    ? `${filteredLogs.length} من ${countOfAll()} عملية`
    : `${countOfAll()} عملية مسجلة`
  if (place) render(place, html`${text}`)
}

/** Says how far the older acts have come. */
export function tellProgress(loaded: number): void {
  const place = badge()
  if (place) render(place, html`جارٍ تحميل كل السجلات: <b>${loaded}</b> من <b>${countOfAll()}</b>`)
}
