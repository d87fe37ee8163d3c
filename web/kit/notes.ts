import { bidi } from './bidi.ts'
import { type Html, html, isHtml } from './html.ts'
import { type IconName, icon } from './icons.ts'

/** A highlighted message with an icon, and optionally a button. */
export function notice(
  tone: 'info' | 'success' | 'warning' | 'danger',
  iconName: IconName,
  text: Html,
  action?: Html,
): Html {
  return html`<div class="note note-${tone}">${icon(iconName)}<div>${text}</div>${action}</div>`
}

/** A longer value gets a line of its own. */
const LONG_VALUE_LENGTH = 64

/** One entry of a `dl.facts`. Markup is inserted as it is, other values as text. */
export const fact = (label: string, value: unknown): Html =>
  html`<div class="${String(value ?? '').length > LONG_VALUE_LENGTH && !isHtml(value) && 'fact-wide'}"
    ><dt>${label}</dt><dd>${isHtml(value) ? value : html`<bdi>${bidi(String(value ?? '') || '-')}</bdi>`}</dd></div>`
