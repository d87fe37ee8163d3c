import { html, render } from '../../kit/index.ts'
import { countOf } from './extent.ts'
import type { Tell } from './loading.ts'

/** Where a list says how many rows it has. */
export const badgeOf = (moduleKey: string): HTMLElement | null =>
  document.getElementById(`count-badge-${moduleKey}`)

/** Says above a list how far its rows have come. */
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
