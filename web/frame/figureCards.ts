import { bidi, type Html, html, type Insert } from '../kit/index.ts'

const asMarkup = (text: string | Html): Html => (typeof text === 'string' ? bidi(text) : text)

/** A key figure above a table, with its label and an explanation. */
export const figureCard = (
  label: string | Html,
  value: Insert,
  note?: string | Html,
  look?: string | false,
): Html =>
  html`<div class="figure-card">
    <div class="figure-label">${asMarkup(label)}</div>
    <div class="figure-value ${look}"><bdi>${value}</bdi></div>
    ${note && html`<div class="figure-note">${asMarkup(note)}</div>`}
  </div>`

/** One of the totals below the lines of a form, in an element `invoice-sums`. */
export const totalFigure = (label: string, value: string, look = ''): Html =>
  html`<div class="${look}"><span>${label}</span><b><bdi>${value}</bdi></b></div>`
