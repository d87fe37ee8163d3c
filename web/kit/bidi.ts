import { isolateLeftToRight } from '../../core/text.ts'
import { DOCUMENT_CODE } from './cells.ts'
import { type Html, html } from './html.ts'

/**
 * A number after Arabic letters, with its sign, currency and suffix: 2026-09-30, -1,250.50, -EGP 12 or
 * 411xxx.
 */
const NUMBER =
  /(?<=[\u0600-\u06FF][^A-Za-z\u2066]*)((?:[+-](?:[A-Z]{3}\u00a0)?)?\d+(?:[-.,:/]\d+)*(?:[A-Za-z](?:[\w.:-]*\w)?)?)/

/**
 * A sentence as markup, with each number after Arabic letters isolated. Otherwise a date reads backwards
 * there, 30-09-2026 for 2026-09-30, and a minus sign moves to the wrong side.
 */
export function bidi(sentence: string): Html {
  const pieces = sentence.split(NUMBER)
  return html`${pieces.map((piece, i) => (i % 2 ? html`<bdi class="nowrap">${piece}</bdi>` : piece))}`
}

/**
 * `bidi` for table cells: also keeps each code on one line, and isolates it from a Latin word that follows
 * it, such as a customer's name.
 */
export const bidiWithCodes = (sentence: string): Html =>
  html`${sentence.split(DOCUMENT_CODE).map((piece, i) => (i % 2 ? html`<bdi class="nowrap">${piece}</bdi>` : bidi(piece)))}`

/**
 * `bidi` for places that take no markup, such as an option. Only numbers with a sign or hyphen need isolating
 * there.
 */
export const plainBidi = (text: string): string =>
  text
    .split(NUMBER)
    .map((piece, i) => (i % 2 && /[+-]/.test(piece) ? isolateLeftToRight(piece) : piece))
    .join('')
