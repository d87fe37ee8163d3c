import { leadingNumber, readNumber } from '../../core/numbers.ts'
import { fieldOf } from './columns.ts'
import { parseToUtcDate } from './time.ts'

export type SortDirection = 'asc' | 'desc'
export type FieldType = 'number' | 'currency' | 'date' | 'code' | 'text'

/** The form in which values are compared; null for an empty one. */
type Key = string | number | null

interface Order {
  keyOf(value: unknown): Key
  compare(a: Key, b: Key): number
}

const collation = { numeric: true, sensitivity: 'base' } as const
const codes = new Intl.Collator(undefined, collation)
const texts = new Intl.Collator(['ar', 'en'], collation)

const AMOUNTS: Order = { keyOf: amountOf, compare: (a, b) => Number(a) - Number(b) }
const DATES: Order = { keyOf: millisecondsOf, compare: AMOUNTS.compare }
const CODES: Order = { keyOf: textOfAny, compare: (a, b) => codes.compare(String(a), String(b)) }
const TEXTS: Order = { keyOf: textOfAny, compare: (a, b) => texts.compare(String(a), String(b)) }
const ORDERS: Record<FieldType, Order> = {
  number: AMOUNTS,
  currency: AMOUNTS,
  date: DATES,
  code: CODES,
  text: TEXTS,
}

/**
 * Sorts rows by a field. Empty values come last in both directions, preceded by texts in a numeric column
 * that are no numbers. Equal rows keep their order. `valueAt` reads a field of a row.
 */
export function sortList<Row extends object>(
  rows: readonly Row[],
  field: string,
  dir: SortDirection,
  types: Partial<Record<string, FieldType>> = {},
  valueAt: (row: Row, field: string) => unknown = fieldOf,
): readonly Row[] {
  if (!Array.isArray(rows) || rows.length < 2) return rows
  const values = rows.map((row) => (row ? valueAt(row, field) : null))
  const { keyOf, compare } = ORDERS[types[field] ?? typeOf(values)] ?? TEXTS
  const keyed = rows.map((row, i) => ({ row, key: isEmpty(values[i]) ? null : keyOf(values[i]) }))
  const sign = dir === 'desc' ? -1 : 1
  return keyed
    .sort((a, b) => sortGroupOf(a.key) - sortGroupOf(b.key) || sign * compare(a.key, b.key))
    .map(({ row }) => row)
}

const isEmpty = (value: unknown): boolean =>
  value === null || value === undefined || (typeof value === 'string' && !value.trim())

const sortGroupOf = (key: Key): number => (key === null ? 2 : Number(Number.isNaN(key)))

const DATE = /^\d{4}-\d\d-\d\d/
const CODE = /^[\w-]+$/

/**
 * Guesses the type of a column without a declared one. All values must fit, because the whole column needs
 * one order.
 */
function typeOf(values: readonly unknown[]): FieldType {
  const filled = values.filter((value) => !isEmpty(value))
  const allMatch = (test: (value: unknown) => boolean) => filled.every(test)
  if (allMatch((value) => typeof value !== 'boolean' && !Number.isNaN(readNumber(value)))) return 'number'
  if (allMatch((value) => value instanceof Date || DATE.test(String(value)))) return 'date'
  return allMatch((value) => CODE.test(String(value))) ? 'code' : 'text'
}

/** Also reads amounts written with their currency. */
function amountOf(value: unknown): number {
  const number = readNumber(value)
  if (typeof value !== 'string' || !Number.isNaN(number)) return number
  return leadingNumber(value.replace(/[^\d.-]/g, '')) ?? Number.NaN
}

function millisecondsOf(value: unknown): number {
  return typeof value === 'number' ? value : (parseToUtcDate(value)?.getTime() ?? 0)
}

function textOfAny(value: unknown): string {
  return String(value).trim()
}
