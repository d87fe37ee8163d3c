/** Messages above the screen that stay until the user has acted on them. Each appears once. */
import { type Html, html } from '../kit/index.ts'

/** Shown when the page's records belong to a replaced database. */
export const RESTORED = 'database-restored'

/** Shown while the screen could not be refreshed. */
export const NOT_REFRESHED = 'not-refreshed'

export const isBannerShown = (id: string): boolean => document.getElementById(id) !== null

export function showBanner(id: string, text: Html, button: Html): void {
  if (isBannerShown(id)) return
  const banner = html`<div id="${id}" class="standing-word" role="alert"><p>${text}</p>${button}</div>`
  document.getElementById('standing-words')?.insertAdjacentHTML('beforeend', banner.toString())
}

export function hideBanner(id: string): void {
  document.getElementById(id)?.remove()
}
