import { type Html, html, type IconName, icon } from '../../kit/index.ts'

/** The head of a card: what it is about, and what can be done about all of it. */
export const cardHead = (sign: IconName, title: string, note?: string, action?: Html): Html =>
  html`<header class="card-header">${icon(sign)}<div class="card-title"><h2>${title}</h2>${
    note && html`<p class="cell-note">${note}</p>`
  }</div>${action}</header>`
