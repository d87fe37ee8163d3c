/** The columns of a list. One definition serves the table, the printed report and the workbook. */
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
import { type Medium, type Words, wordBadge, wordFor } from './wording.ts'

export type Column<Row extends object, ArrangedRow = Row> = ColumnLook<Row, ArrangedRow> &
  Shown<Row, ArrangedRow>

/** A column shows a field of the row, or a computed `value`, or only on screen a `cell`. */
type Shown<Row extends object, ArrangedRow> =
  | { key: keyof Row & string; value?(row: Row, medium: Medium): unknown }
  | { key: string; value(row: Row, medium: Medium): unknown }
  | { key: string; value?: undefined; label: { table: string }; cell(row: ArrangedRow): Insert }

interface ColumnLook<Row extends object, ArrangedRow> {
  /** The heading. With headings for single media, the column appears only in those. */
  label: string | Partial<Record<Medium, string>>
  /** The default is `text`. */
  type?: keyof typeof TYPES
  /** The labels of codes. On screen they are badges. */
  words?: Words
  /** The text for an empty value. */
  empty?: string
  /** Whether the column has a total, or the only medium where it has one. */
  total?: boolean | Medium
  /** Whether the total is the same in every fiscal year, such as a number of employees. */
  isSameInAllYears?: true
  /**
   * Whether a row counts in the total. Rows that don't, such as void documents, are printed and exported as
   * 0, so that the column adds up.
   */
  isInTotal?(row: Row): boolean
  /** The content of a cell on screen, if it is more than the value. */
  cell?(row: ArrangedRow): Insert
  /** CSS classes of a cell: `strong`, `text-soft`, `text-danger`. */
  look?: string | ((row: ArrangedRow) => string | false)
}

interface Type {
  /** How lists are sorted by this type. */
  sort?: FieldType
  look?: string
  /** The type in a workbook, for numeric columns. Only these have totals. */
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
  // The cost of one piece.
  cost: {
    sort: 'number',
    look: 'num',
    number: { type: 'currency', numFmt: '#,##0.00######' },
    write: (amount) => costText(amount),
  },
  // A unit price set by a user, with all its decimals.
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

/** The heading of a column in a medium, or undefined if it is not shown there. */
export function headingIn(medium: Medium, { label }: Pick<Column<object>, 'label'>): string | undefined {
  return typeof label === 'string' ? label : label[medium]
}

export function cellOf<Row extends object>(column: Column<Row>, row: Row): Insert {
  if (column.cell) return column.cell(row)
  return column.words ? wordBadge(column.words, valueIn(column, row, 'table')) : textIn(column, row, 'table')
}

/** The CSS classes of a cell, or of the heading if no row is given. */
export function classesOf<Row extends object>(column: Column<Row>, row?: Row): string {
  const { look } = column
  const own = row && (typeof look === 'function' ? look(row) : look)
  return [typeOf(column).look, own].filter(Boolean).join(' ')
}

/** The columns of the printed report or the workbook. */
export function descriptorsFor<Row extends object>(
  medium: 'print' | 'workbook',
  columns: readonly Column<Row>[],
): ColumnDescriptor<Row>[] {
  return columns
    .filter((column) => headingIn(medium, column))
    .map((column) => {
      const { number, write } = typeOf(column)
      return {
        key: column.key,
        label: headingIn(medium, column) ?? '',
        ...number,
        total: column.total === true || column.total === medium,
        isSameInAllYears: column.isSameInAllYears,
        getValue: (row) => textIn(column, row, medium),
        getRawValue: number && ((row) => summedValueIn(column, row, medium)),
        formatTotal: write,
      }
    })
}

export function sortTypesOf(columns: readonly Column<never>[]): ListSettings['sortTypes'] {
  const types = columns.map((column) => [column.key, typeOf(column).sort] as const)
  return Object.fromEntries(types.filter((type): type is [string, FieldType] => type[1] !== undefined))
}

export function textIn<Row extends object>(column: Column<Row>, row: Row, medium: Medium): string {
  const { words, empty = medium === 'workbook' ? '' : '-' } = column
  const value = valueIn(column, row, medium)
  if (words) return wordFor(words, value, medium)
  const { write } = typeOf(column)
  return write ? write(value) : String(value ?? '') || empty
}

/** Amounts are rounded before they are summed, so that the total matches the displayed amounts. */
function summedValueIn<Row extends object>(column: Column<Row>, row: Row, medium: Medium): unknown {
  const value = valueIn(column, row, medium)
  return column.total && column.type === 'money' ? roundDec(value) : value
}

export function valueIn<Row extends object>(column: Column<Row>, row: Row, medium: Medium): unknown {
  const { key, value, isInTotal } = column
  if (medium !== 'table' && isInTotal?.(row) === false) return 0
  return value ? value(row, medium) : fieldOf(row, key)
}
