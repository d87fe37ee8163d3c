import { type Html, html } from './html.ts'

/** The symbols in public/assets/icons.svg. */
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
  | 'unfilter'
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
  | 'dashboard'
  | 'apps'
  | 'accounting'
  | 'sales'
  | 'purchasing'
  | 'inventory'
  | 'manufacturing'
  | 'people'
  | 'reports'
  | 'balance'
  | 'company'
  | 'branches'
  | 'shield'
  | 'database'
  | 'history'
  | 'undo'
  | 'transfer'
  | 'return'
  | 'archive'
  | 'merge'
  | 'minimize'
  | 'maximize'
  | 'copy'
  | 'folder'
  | 'computer'
  | 'bolt'
  | 'mail'
  | 'phone'
  | 'place'
  | 'key'
  | 'pause'
  | 'play'
  | 'money'
  | 'percent'

const ICONS_URL = '/assets/icons.svg'

let iconAddress = `${ICONS_URL}#`

/** A symbol beside a text. It takes the colour of the text and is hidden from screen readers. */
export function icon(name: IconName): Html {
  return html`<svg class="icon" aria-hidden="true"><use href="${iconAddress}${name}" /></svg>`
}

/**
 * Copies all symbols into the page. Otherwise the browser requests the file again with each redraw, and
 * messages about a lost server would have no symbol.
 */
export async function inlineIcons(): Promise<void> {
  const answer = await fetch(ICONS_URL).catch(() => undefined)
  if (!answer?.ok) return
  const store = document.createElement('div')
  store.hidden = true
  store.innerHTML = (await answer.text()).replaceAll(' id="', ' id="sign-')
  document.body.append(store)
  iconAddress = '#sign-'
}
