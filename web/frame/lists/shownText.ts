/** A list is searched and sorted by what its columns show on screen, not by the codes that its rows store. */
import { normalizeArabic, unescapeHtml } from '../../../core/text.ts'
import { fieldOf, fieldsFor, type SearchFields, type SearchMode } from '../../engines/index.ts'
import { html, isHtml } from '../../kit/index.ts'
import { type Column, headingIn, textIn, typeOf, valueIn } from './columns.ts'

/** Remembers what is made of a row, since each letter that is typed above a list goes through all of its rows. */
export function oncePerRow<Row extends object, Made>(make: (row: Row) => Made): (row: Row) => Made {
  const made = new WeakMap<Row, Made>()
  return (row) => {
    const known = made.get(row)
    if (known !== undefined) return known
    const value = make(row)
    made.set(row, value)
    return value
  }
}

/** No white space, so that a search never finds the end of one field together with the beginning of the next. */
const BETWEEN_FIELDS = '\u001F'

/** The text of a row for each mode of search. A search in everything also finds the columns that no mode names. */
export function searchedTexts<Row extends object>(
  columns: readonly Column<Row>[],
  searchFields: SearchFields = {},
): SearchFields['searchedText'] {
  const shown = onScreen(columns)
  const textsFor = (mode: SearchMode) => {
    const named = fieldsFor(mode, searchFields)
    const fields = mode === 'name' || mode === 'code' ? named : [...new Set([...named, ...shown.keys()])]
    return oncePerRow((row: Row) => {
      const texts = fields.map((field) => {
        const column = shown.get(field)
        return column ? searchedIn(column, row) : (fieldOf(row, field) ?? '')
      })
      return normalizeArabic(texts.join(BETWEEN_FIELDS))
    })
  }
  const texts = { all: textsFor('all'), name: textsFor('name'), code: textsFor('code') }
  return (row, mode) => (texts[mode] ?? texts.all)(row as Row)
}

/** What a row is sorted by: amounts, days and codes as such, all else by its words. */
export function sortedValues<Row extends object>(
  columns: readonly Column<Row>[],
): (row: Row, field: string) => unknown {
  const shown = onScreen(columns)
  return (row, field) => {
    const column = shown.get(field)
    const type = column && typeOf(column).sort
    // Days are shown in the company's format, which has another order.
    if (!column || type === 'date') return fieldOf(row, field)
    if (type) return valueIn(column, row, 'table')
    const text = shownText(column, row)
    return HAS_WORDS.test(text) ? text : null
  }
}

/** A dash alone stands for an empty cell. */
const HAS_WORDS = /[\p{L}\p{N}]/u

const onScreen = <Row extends object>(columns: readonly Column<Row>[]): Map<string, Column<Row>> =>
  new Map(columns.filter((column) => headingIn('table', column)).map((column) => [column.key, column]))

/** Amounts are not searched: their digits would be found in place of those of a number. */
const searchedIn = <Row extends object>(column: Column<Row>, row: Row): string =>
  typeOf(column).number ? '' : shownText(column, row)

/** The text of a cell. Its pieces stand two blanks apart, so that a name is sorted before the longer ones that begin so. */
function shownText<Row extends object>(column: Column<Row>, row: Row): string {
  if (!column.cell) return textIn(column, row, 'table')
  const content = column.cell(row)
  const markup = isHtml(content) ? content : html`${content}`
  return unescapeHtml(markup.toString().replace(/<[^>]*>/g, '  ')).trim()
}
