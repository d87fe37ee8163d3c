/** Words to whoever is at work, above his screen. They stay until he answers them, and each is said once. */
import { type Html, html } from '../kit/index.ts'

/** Said when the page shows records of a database that has been replaced. */
export const RESTORED = 'database-restored'

/** Said while the open screen shows what could not be loaded anew. */
export const NOT_REFRESHED = 'not-refreshed'

export const isSaid = (id: string): boolean => document.getElementById(id) !== null

export function say(id: string, text: Html, button: Html): void {
  if (isSaid(id)) return
  const word = html`<div id="${id}" class="standing-word" role="alert"><p>${text}</p>${button}</div>`
  document.getElementById('standing-words')?.insertAdjacentHTML('beforeend', word.toString())
}

export function unsay(id: string): void {
  document.getElementById(id)?.remove()
}
