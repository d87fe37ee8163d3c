import { type Html, html } from '../../kit/index.ts'

/** Where a list is read: on screen, in print or in a workbook. */
export type Medium = 'table' | 'print' | 'workbook'

export type Tone = 'success' | 'warning' | 'danger' | 'info' | 'quiet'

/** The label of a code, in all or in single media, and the colour of its badge. */
export interface Word extends Partial<Record<Medium, string>> {
  text?: string
  tone?: Tone
}

/** Labels by code. `other` is used for codes that are not listed. */
export type Words = Readonly<Record<string, Word>>

/** The label of a code. Without one, the code itself. */
export function wordFor(words: Words, code: unknown, medium: Medium): string {
  const own = words[String(code)]
  const { other } = words
  return own?.[medium] ?? own?.text ?? other?.[medium] ?? other?.text ?? String(code ?? '')
}

/** The label of a code as a coloured badge. */
export function wordBadge(words: Words, code: unknown): Html {
  return badge(wordFor(words, code, 'table'), (words[String(code)] ?? words.other)?.tone)
}

export function badge(text: string, tone?: Tone, tooltip?: string): Html {
  return html`<span class="badge ${tone && `badge-${tone}`}" ${tooltip && html`title="${tooltip}"`}>${text}</span>`
}

/** The CSS class for text in the colour of a tone, on screen and in print. */
export const toneLook = (tone: Tone): string => `text-${tone === 'quiet' ? 'soft' : tone}`

/** A text with an optional smaller one below it. */
export function textWithNote(text: string | null | undefined, note: string | null | undefined): Html {
  return html`<span class="strong">${text}</span>${note && html`<small class="cell-note">${note}</small>`}`
}
