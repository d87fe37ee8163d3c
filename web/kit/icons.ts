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

const DRAWINGS = '/assets/icons.svg'

let place = `${DRAWINGS}#`

/** A sign beside a text, so it says nothing to those who hear the page. It takes the colour of the text. */
export function icon(name: IconName): Html {
  return html`<svg class="icon" aria-hidden="true"><use href="${place}${name}" /></svg>`
}

/**
 * Takes the drawings into the page. Otherwise it asks for them whenever something is drawn, and what says that the
 * server is away would have no sign.
 */
export async function keepIcons(): Promise<void> {
  const answer = await fetch(DRAWINGS).catch(() => undefined)
  if (!answer?.ok) return
  const store = document.createElement('div')
  store.hidden = true
  store.innerHTML = (await answer.text()).replaceAll(' id="', ' id="sign-')
  document.body.append(store)
  place = '#sign-'
}
