import { html, render } from '../../kit/index.ts'
import { countOf } from './extent.ts'
import type { ReportProgress } from './loading.ts'

/** The element that shows the row count of a list. */
export const countBadgeOf = (moduleKey: string): HTMLElement | null =>
  document.getElementById(`count-badge-${moduleKey}`)

/** Returns a callback that shows above a list how many rows have been loaded. */
export const showProgressOf =
  (moduleKey: string): ReportProgress =>
  (loaded) => {
    const badge = countBadgeOf(moduleKey)
    const count = countOf(moduleKey)
    if (badge)
      render(
        badge,
        html`جارٍ تحميل كل السجلات: <b>${loaded}</b>${count !== undefined && html` من <b>${count}</b>`}`,
      )
  }
