/** The columns of a list. One description serves the table on screen, the printed report and the workbook. */
import { numberOrZero } from '../../../core/numbers.ts'
import {
  type ColumnDescriptor,
  costText,
  type FieldType,
  fieldOf,
  type ListSettings,
  moneyText,
  priceText,
} from '../../engines/index.ts'
import type { Insert } from '../../kit/index.ts'
import { numberText, roundDec } from '../figures.ts'
import { type Place, type Words, wordBadge, wordFor } from './wording.ts'

export type Column<Row extends object, Entry = Row> = ColumnLook<Row, Entry> & Shown<Row, Entry>

/** A field of the row, or what a column with a name of its own makes of the row: for all places, or on screen alone. */
type Shown<Row extends object, Entry> =
  | { key: keyof Row & string; value?(row: Row, place: Place): unknown }
  | { key: string; value(row: Row, place: Place): unknown }
  | { key: string; value?: undefined; label: { table: string }; cell(entry: Entry): Insert }

interface ColumnLook<Row extends object, Entry> {
  /** Its heading. One that has headings for single places stands only in those. */
  label: string | Partial<Record<Place, string>>
  /** A text, unless it says otherwise. */
  type?: keyof typeof TYPES
  /** What codes are called. On screen they are badges. */
  words?: Words
  /** Stands where a row has nothing. */
  empty?: string
  /** Whether it is summed, or in which place alone. */
  total?: boolean | Place
  /**
   * Whether a row counts in the sum; without it every row does. One that does not, such as a void document, stands on
   * paper and in workbooks with 0, so that the column adds up.
   */
  counts?(row: Row): boolean
  /** What its cells show on screen, where that is more than the value. */
  cell?(entry: Entry): Insert
  /** Classes for its cells: `strong`, `text-soft`, `text-danger`. */
  look?: string | ((entry: Entry) => string | false)
}

interface Type {
  /** How a list is sorted by it. */
  sort?: FieldType
  look?: string
  /** How it stands in a workbook, if it is a number. Only numbers are summed. */
  number?: Pick<ColumnDescriptor, 'type' | 'numFmt'>
  write?(value: unknown): string
}

const TYPES = {
  text: {},
  code: { sort: 'code', look: 'code' },
  date: { sort: 'date', look: 'code' },
  money: {
    sort: 'number',
    look: 'num',
    number: { type: 'currency' },
    write: (amount) => moneyText(amount),
  },
  // What a single piece costs.
  cost: {
    sort: 'number',
    look: 'num',
    number: { type: 'currency', numFmt: '#,##0.00######' },
    write: (amount) => costText(amount),
  },
  // A price that a user has set for a single piece, with all of its decimals.
  price: {
    sort: 'number',
    look: 'num',
    number: { type: 'currency', numFmt: '#,##0.00######' },
    write: (amount) => priceText(numberOrZero(amount)),
  },
  quantity: {
    sort: 'number',
    look: 'num',
    number: { type: 'number', numFmt: '#,##0' },
    write: (quantity) => numberText(quantity),
  },
} satisfies Record<string, Type>

export const typeOf = ({ type = 'text' }: Pick<Column<object>, 'type'>): Type => TYPES[type]

/** The heading of a column in a place, or nothing where it does not stand. */
export function headingIn(place: Place, { label }: Pick<Column<object>, 'label'>): string | undefined {
  return typeof label === 'string' ? label : label[place]
}

/** What a cell on screen shows. */
export function cellOf<Row extends object>(column: Column<Row>, row: Row): Insert {
  if (column.cell) return column.cell(row)
  return column.words ? wordBadge(column.words, valueIn(column, row, 'table')) : textIn(column, row, 'table')
}

/** The classes of a cell on screen, or of the heading above it. */
export function looksOf<Row extends object>(column: Column<Row>, row?: Row): string {
  const { look } = column
  const own = row && (typeof look === 'function' ? look(row) : look)
  return [typeOf(column).look, own].filter(Boolean).join(' ')
}

/** The columns of the printed report or of the workbook, as the engines read them. */
export function descriptorsFor<Row extends object>(
  place: 'print' | 'workbook',
  columns: readonly Column<Row>[],
): ColumnDescriptor<Row>[] {
  return columns
    .filter((column) => headingIn(place, column))
    .map((column) => {
      const { number, write } = typeOf(column)
      return {
        key: column.key,
        label: headingIn(place, column) ?? '',
        ...number,
        total: column.total === true || column.total === place,
        getValue: (row) => textIn(column, row, place),
        getRawValue: number && ((row) => countedIn(column, row, place)),
        formatTotal: write,
      }
    })
}

export function sortTypesOf(columns: readonly Column<never>[]): ListSettings['sortTypes'] {
  const types = columns.map((column) => [column.key, typeOf(column).sort] as const)
  return Object.fromEntries(types.filter((type): type is [string, FieldType] => type[1] !== undefined))
}

export function textIn<Row extends object>(column: Column<Row>, row: Row, place: Place): string {
  const { words, empty = place === 'workbook' ? '' : '-' } = column
  const value = valueIn(column, row, place)
  if (words) return wordFor(words, value, place)
  const { write } = typeOf(column)
  return write ? write(value) : String(value ?? '') || empty
}

/** Amounts are summed as they are shown, or a column would not add up to its total. */
function countedIn<Row extends object>(column: Column<Row>, row: Row, place: Place): unknown {
  const value = valueIn(column, row, place)
  return column.total && column.type === 'money' ? roundDec(value) : value
}

export function valueIn<Row extends object>(column: Column<Row>, row: Row, place: Place): unknown {
  const { key, value, counts } = column
  if (place !== 'table' && counts?.(row) === false) return 0
  return value ? value(row, place) : fieldOf(row, key)
}
