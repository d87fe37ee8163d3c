/** The table of a list: headings, rows with their actions, and the message for a search without results. */
import { clearSearch, type SearchQuery } from '../../engines/index.ts'
import { act, type Html, html, renderTable } from '../../kit/index.ts'
import { actionButton, type RowAction } from './actions.ts'
import { type Column, cellOf, classesOf, headingIn } from './columns.ts'
import type { ListDefinition, ModuleConfig } from './definition.ts'

export function listTable<Row extends object, ArrangedRow extends Row>(
  definition: ListDefinition<Row, ArrangedRow>,
): Pick<ModuleConfig<Row>, 'renderTable' | 'drawTable'> {
  const { name, actions, nothingFound, rowAttributes } = definition
  const columns: Column<ArrangedRow>[] = definition.columns.filter((column) => headingIn('table', column))
  const arrange = definition.arrange ?? ((rows) => rows as readonly ArrangedRow[])

  const drawRow = (row: ArrangedRow): Html =>
    html`<tr ${rowAttributes?.(row)}>${columns.map((column) => cell(column, row))}${
      actions && html`<td class="table-actions">${actions(row).map(actionOf)}</td>`
    }</tr>`

  const drawRows = (shownRows: readonly ArrangedRow[], { text }: SearchQuery): Html =>
    html`<table class="table">
      <thead><tr>${columns.map(heading)}${actions && html`<th class="table-actions">الإجراءات</th>`}</tr></thead>
      <tbody>${
        shownRows.length > 0
          ? shownRows.map(drawRow)
          : html`<tr><td class="table-empty" colspan="${columns.length + (actions ? 1 : 0)}"
              >${nothingFound} <b>"${text.trim()}"</b>.
              <button type="button" class="btn btn-sm" ${act('click', clearSearch, name)}>مسح البحث</button></td></tr>`
      }</tbody>
    </table>`

  return {
    renderTable: (rows, search) => drawRows(arrange(rows, search), search),
    drawTable: (place, rows, search) =>
      renderTable(place, {
        rows: arrange(rows, search),
        drawTable: (shownRows) => drawRows(shownRows, search),
        drawRow,
      }),
  }
}

const heading = <Row extends object>(column: Column<Row>): Html =>
  html`<th class="${classesOf(column)}">${headingIn('table', column)}</th>`

const cell = <Row extends object>(column: Column<Row>, row: Row): Html =>
  html`<td class="${classesOf(column, row)}">${cellOf(column, row)}</td>`

const actionOf = (action: RowAction | Html | false): Html | false =>
  action && 'call' in action ? actionButton(action) : action
