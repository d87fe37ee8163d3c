import { type Html, html, type IconName, icon } from '../../kit/index.ts'

/** The header of a card. `action` applies to the whole card. */
export const cardHead = (iconName: IconName, title: string, note?: string, action?: Html): Html =>
  html`<header class="card-header">${icon(iconName)}<div class="card-title"><h2>${title}</h2>${
    note && html`<p class="cell-note">${note}</p>`
  }</div>${action}</header>`
