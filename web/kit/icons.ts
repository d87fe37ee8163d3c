import { type Html, html } from './html.ts'

/** The signs that public/assets/icons.svg draws. */
export type IconName =
  | 'search'
  | 'plus'
  | 'check'
  | 'close'
  | 'down'
  | 'next'
  | 'back'
  | 'menu'
  | 'more'
  | 'refresh'
  | 'filter'
  | 'print'
  | 'export'
  | 'import'
  | 'view'
  | 'edit'
  | 'delete'
  | 'document'
  | 'calendar'
  | 'user'
  | 'bell'
  | 'settings'
  | 'sign-out'
  | 'info'
  | 'warning'
  | 'lock'
  | 'unplugged'
  | 'empty'

/** A sign beside a text, so it says nothing to those who hear the page. It takes the colour of the text. */
export function icon(name: IconName): Html {
  return html`<svg class="icon" aria-hidden="true"><use href="/assets/icons.svg#${name}" /></svg>`
}
