import { bidi } from './bidi.ts'
import { type Html, html, isHtml } from './html.ts'
import { type IconName, icon } from './icons.ts'

/** What the user should know before he goes on, and what he may do about it. */
export function notice(
  tone: 'info' | 'success' | 'warning' | 'danger',
  sign: IconName,
  text: Html,
  action?: Html,
): Html {
  return html`<div class="note note-${tone}">${icon(sign)}<div>${text}</div>${action}</div>`
}

/** From here on a fact is a sentence, which takes a line of its own. */
const SENTENCE = 64

/** One line of a `dl.facts`. Markup stands as it is. */
export const fact = (label: string, value: unknown): Html =>
  html`<div class="${String(value ?? '').length > SENTENCE && !isHtml(value) && 'fact-wide'}"
    ><dt>${label}</dt><dd>${isHtml(value) ? value : html`<bdi>${bidi(String(value ?? '') || '-')}</bdi>`}</dd></div>`
