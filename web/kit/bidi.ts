import { isolated } from '../../core/text.ts'
import { type Html, html } from './html.ts'

/** A number after Arabic letters, with what belongs to it: 2026-09-30, -1,250.50, -EGP 12 or 411xxx. */
const NUMBER =
  /(?<=[\u0600-\u06FF][^A-Za-z\u2066]*)((?:[+-](?:[A-Z]{3}\u00a0)?)?\d+(?:[-.,:/]\d+)*(?:[A-Za-z](?:[\w.:-]*\w)?)?)/

/** A code such as INV-2026-0016, which would break at its hyphens. There is no room everywhere for longer ones. */
export const CODE = /(?<![\w-])((?=[\w-]{3,24}(?![\w-]))[A-Z]+(?:-[A-Z\d]+)+)(?![\w-])/

/**
 * A sentence as markup, with each number after Arabic letters isolated. Without that a date reads backwards there,
 * 30-09-2026 for 2026-09-30, and a minus sign stands on the wrong side.
 */
export function bidi(sentence: string): Html {
  const pieces = sentence.split(NUMBER)
  return html`${pieces.map((piece, i) => (i % 2 ? html`<bdi class="nowrap">${piece}</bdi>` : piece))}`
}

/**
 * The same for the cells of papers, in which each code stays in one line. Isolated, it does not join a Latin word behind it,
 * such as the first of a customer's name.
 */
export const withWholeCodes = (sentence: string): Html =>
  html`${sentence.split(CODE).map((piece, i) => (i % 2 ? html`<bdi class="nowrap">${piece}</bdi>` : bidi(piece)))}`

/** The same for what takes no markup, such as an option. Numbers that read well as they are stay so. */
export const plainBidi = (text: string): string =>
  text
    .split(NUMBER)
    .map((piece, i) => (i % 2 && /[+-]/.test(piece) ? isolated(piece) : piece))
    .join('')
