import { html, render } from '../../kit/index.ts'
import { countOf } from './extent.ts'
import type { Tell } from './loading.ts'

/** The element that shows the row count of a list. */
export const badgeOf = (moduleKey: string): HTMLElement | null =>
  document.getElementById(`count-badge-${moduleKey}`)

/** Returns a callback that shows above a list how many rows have been loaded. */
export const tellProgress =
  (moduleKey: string): Tell =>
  (loaded) => {
    const badge = badgeOf(moduleKey)
    const count = countOf(moduleKey)
    if (badge)
      render(
        badge,
        html`جارٍ تحميل كل السجلات: <b>${loaded}</b>${count !== undefined && html` من <b>${count}</b>`}`,
      )
  }
