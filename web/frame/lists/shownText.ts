/**
 * The texts by which a list is searched and sorted: those that its columns show, not the codes stored in the
 * rows.
 */
import { normalizeArabic, unescapeHtml } from '../../../core/text.ts'
import { fieldOf, fieldsFor, type SearchFields, type SearchMode } from '../../engines/index.ts'
import { html, isHtml } from '../../kit/index.ts'
import { type Column, headingIn, textIn, typeOf, valueIn } from './columns.ts'

/** Caches the result of `make` for each row, because every letter typed into a search compares all rows. */
export function cachedPerRow<Row extends object, Made>(make: (row: Row) => Made): (row: Row) => Made {
  const made = new WeakMap<Row, Made>()
  return (row) => {
    const known = made.get(row)
    if (known !== undefined) return known
    const value = make(row)
    made.set(row, value)
    return value
  }
}

/** Not a blank, so that a search never matches the end of one field with the start of the next. */
const BETWEEN_FIELDS = '\u001F'

/**
 * Returns the searched text of a row for each search mode. The mode "all" also includes columns that no mode
 * names.
 */
export function searchedTexts<Row extends object>(
  columns: readonly Column<Row>[],
  searchFields: SearchFields = {},
): SearchFields['searchedText'] {
  const shown = screenColumns(columns)
  const textsFor = (mode: SearchMode) => {
    const named = fieldsFor(mode, searchFields)
    const fields = mode === 'name' || mode === 'code' ? named : [...new Set([...named, ...shown.keys()])]
    return cachedPerRow((row: Row) => {
      const texts = fields.map((field) => {
        const column = shown.get(field)
        return column ? searchedTextOf(column, row) : (fieldOf(row, field) ?? '')
      })
      return normalizeArabic(texts.join(BETWEEN_FIELDS))
    })
  }
  const texts = { all: textsFor('all'), name: textsFor('name'), code: textsFor('code') }
  return (row, mode) => (texts[mode] ?? texts.all)(row as Row)
}

/**
 * Returns the value by which a row is sorted: raw amounts, dates and codes, and displayed texts for other
 * columns.
 */
export function sortedValues<Row extends object>(
  columns: readonly Column<Row>[],
): (row: Row, field: string) => unknown {
  const shown = screenColumns(columns)
  return (row, field) => {
    const column = shown.get(field)
    const type = column && typeOf(column).sort
    // Displayed dates have the company's format, which does not sort by time.
    if (!column || type === 'date') return fieldOf(row, field)
    if (type) return valueIn(column, row, 'table')
    const text = cellTextOf(column, row)
    return HAS_WORDS.test(text) ? text : null
  }
}

/** A cell with only a dash counts as empty. */
const HAS_WORDS = /[\p{L}\p{N}]/u

const screenColumns = <Row extends object>(columns: readonly Column<Row>[]): Map<string, Column<Row>> =>
  new Map(columns.filter((column) => headingIn('table', column)).map((column) => [column.key, column]))

/** Amounts are left out, because searching for a document number would match their digits. */
const searchedTextOf = <Row extends object>(column: Column<Row>, row: Row): string =>
  typeOf(column).number ? '' : cellTextOf(column, row)

/**
 * The text of a cell. Its parts are joined by two blanks, so that a name sorts before longer names that start
 * with it.
 */
function cellTextOf<Row extends object>(column: Column<Row>, row: Row): string {
  if (!column.cell) return textIn(column, row, 'table')
  const content = column.cell(row)
  const markup = isHtml(content) ? content : html`${content}`
  return unescapeHtml(markup.toString().replace(/<[^>]*>/g, '  ')).trim()
}
