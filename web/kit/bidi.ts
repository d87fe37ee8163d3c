import { type Html, html } from './html.ts'

/**
 * A sentence as markup, with each number after Arabic letters isolated. Without that a date reads backwards there,
 * 30-09-2026 for 2026-09-30, and a minus sign stands on the wrong side.
 */
export function bidi(sentence: string): Html {
  const pieces = sentence.split(/(?<=[\u0600-\u06FF][^A-Za-z]*)([+-]?\d+(?:[-.,:/]\d+)*)/)
  return html`${pieces.map((piece, i) => (i % 2 ? html`<bdi class="nowrap">${piece}</bdi>` : piece))}`
}
