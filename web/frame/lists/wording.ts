import { type Html, html } from '../../kit/index.ts'

/** Where a list is read: on screen, on paper or in a workbook. */
export type Place = 'table' | 'print' | 'workbook'

export type Tone = 'success' | 'warning' | 'danger' | 'info' | 'quiet'

/** What a code means to readers: a text, or other ones in some places, and the colour of its badge. */
export interface Word extends Partial<Record<Place, string>> {
  text?: string
  tone?: Tone
}

/** The words for the codes of a field. `other` speaks for those that are not listed. */
export type Words = Readonly<Record<string, Word>>

/** The word for a code. One without a word is shown as it is. */
export function wordFor(words: Words, code: unknown, place: Place): string {
  const [own, other] = [words[String(code)], words.other]
  return own?.[place] ?? own?.text ?? other?.[place] ?? other?.text ?? String(code ?? '')
}

/** The word for a code as a badge in its colour. */
export function wordBadge(words: Words, code: unknown): Html {
  return badge(wordFor(words, code, 'table'), (words[String(code)] ?? words.other)?.tone)
}

export function badge(text: string, tone?: Tone, tooltip?: string): Html {
  return html`<span class="badge ${tone && `badge-${tone}`}" ${tooltip && html`title="${tooltip}"`}>${text}</span>`
}

/** The look of a text in the colour of a tone, on screen and on paper. */
export const toneLook = (tone: Tone): string => `text-${tone === 'quiet' ? 'soft' : tone}`

/** A text with a smaller one below it, where there is one. */
export function withNote(text: string | null | undefined, note: string | null | undefined): Html {
  return html`<span class="strong">${text}</span>${note && html`<small class="cell-note">${note}</small>`}`
}
