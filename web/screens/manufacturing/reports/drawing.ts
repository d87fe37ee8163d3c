/** Draws the cards and the table of a report from its description. */
import { getCurrency } from '../../../engines/index.ts'
import { type Html, html, renderTable } from '../../../kit/index.ts'
import { type Figure, toneOf, type Values } from './figures.ts'
import type { View } from './views/view.ts'

const toneClass = (figure: Figure, values: Values): string => {
  const tone = toneOf(figure, values)
  return tone ? `tone-${tone}` : ''
}

export const renderSummaryKpis = ({ cards }: View, summary: Values): Html =>
  html`<div class="figures figures-row mfg-figures">${cards.map((figure) => card(figure, summary))}</div>`

function card(figure: Figure, summary: Values): Html {
  const { label, show, pill, isMoney } = figure
  const tone = toneClass(figure, summary)
  const hasTone = figure.accent === 'cost' || figure.accent === 'profit'
  return html`<div class="figure-card">
    <div class="figure-label">${label}</div>
    <div class="figure-value ${tone}"><bdi>${show(summary)}${isMoney && `\u00a0${getCurrency()}`}</bdi></div>
    ${pill && html`<span class="badge ${hasTone && tone}"><bdi>${pill(summary)}</bdi></span>`}
  </div>`
}

const row = (columns: readonly Figure[], values: Values): Html =>
  html`<tr>${columns.map((figure) => {
    const { look, isBold, show } = figure
    return html`<td class="${look} ${isBold && 'strong'} ${toneClass(figure, values)}">${show(values)}</td>`
  })}</tr>`

/** The table with all rows, for printing. */
export const wholeTable = (
  { columns }: View,
  rows: readonly Values[],
): Html => html`<table class="table print-table mfg-table">
  <thead><tr>${columns.map(({ label, look }) => html`<th class="${look}">${label.replace(' %', '\u00a0%')}</th>`)}</tr></thead>
  <tbody>${rows.map((values) => row(columns, values))}</tbody></table>`

export function renderReportTable(place: Element, view: View, rows: readonly Values[]): void {
  renderTable(place, {
    rows,
    drawRow: (values) => row(view.columns, values),
    drawTable: (first) => wholeTable(view, first),
  })
}
