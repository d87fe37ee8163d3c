/** Builds the rows of manufacturing reports from a list of their columns. */
import { numberOrZero, PERCENT_DECIMALS, round } from '../../../core/numbers.ts'
import { matchesSearch } from '../../../core/reportMatching.ts'

type Names = string | readonly string[]

/** How a value is rounded: as money, as a percentage, to four decimals, or not at all (null). */
type Rounding = 'money' | 'percent' | 4 | null

/** One value of a row: its name or names, its rounding, and the member or function that it is read from. */
export type Column<Source> = readonly [
  names: Names,
  rounding: Rounding,
  read: keyof Source | ((source: Source) => unknown),
]

type NameIn<Entry> = Entry extends readonly [infer Given, ...unknown[]]
  ? Given extends readonly (infer Name)[]
    ? Name
    : Given
  : never

type ValueUnder<Source, Entry, Name> = Entry extends readonly [infer Given, infer Decimals, infer Read]
  ? Name extends NameIn<readonly [Given]>
    ? Decimals extends null
      ? Read extends (source: never) => infer Value
        ? Value
        : Read extends keyof Source
          ? Source[Read]
          : never
      : number
    : never
  : never

export type RowOf<Source, Spec extends readonly Column<Source>[]> = {
  -readonly [Name in NameIn<Spec[number]> & string]: ValueUnder<Source, Spec[number], Name>
}

/**
 * An empty row for each description, to be copied for every row. An object that gets many members one by one
 * takes several times as long to fill and to serialise as a copy of a parsed one.
 */
const emptyRows = new WeakMap<readonly unknown[], object>()

/**
 * Describes the rows of a report. Their members keep this order, and exported workbooks take their columns
 * from it.
 */
export const columnsOf =
  <Source>() =>
  <const Spec extends readonly Column<Source>[]>(...spec: Spec): Spec => {
    const members = spec.flatMap(([names]) => names).map((name) => [name, null])
    emptyRows.set(spec, JSON.parse(JSON.stringify(Object.fromEntries(members))))
    return spec
  }

interface Money {
  /** Decimal places of amounts. */
  decimals: number
}

export function buildRow<Source, const Spec extends readonly Column<Source>[]>(
  { decimals }: Money,
  spec: Spec,
  source: Source,
): RowOf<Source, Spec> {
  const row: Record<string, unknown> = { ...emptyRows.get(spec) }
  const decimalsOf = { money: decimals, percent: PERCENT_DECIMALS }
  for (const [names, rounding, read] of spec) {
    const found = typeof read === 'function' ? read(source) : source[read]
    const roundedTo = typeof rounding === 'string' ? decimalsOf[rounding] : rounding
    const value = roundedTo === null ? found : round(found, roundedTo)
    if (typeof names === 'string') row[names] = value
    else for (const name of names) row[name] = value
  }
  return row as RowOf<Source, Spec>
}

/** The row if one of the given members matches the search, otherwise nothing; for use in `flatMap`. */
export const rowIfFound = <Row extends object>(...args: Parameters<typeof matchesSearch<Row>>): Row[] =>
  matchesSearch(...args) ? [args[0]] : []

/** Sums members of rows. If these are built rows, the total equals the sum of the values shown. */
export function totals<Row, const Spec extends readonly Column<Row>[]>(
  money: Money,
  rows: readonly Row[],
  ...spec: Spec
): Record<NameIn<Spec[number]> & string, number> {
  const sums = spec.map(([names, rounding, read]): Column<object> => {
    let sum = 0
    for (const row of rows) sum += numberOrZero(typeof read === 'function' ? read(row) : row[read])
    return [names, rounding, () => sum]
  })
  return buildRow(money, sums, {}) as Record<string, number>
}

/** `part` in percent of `base`; 0 if `base` is not above 0. */
export const percent = (part: number, base: number): number => (base > 0 ? (part / base) * 100 : 0)

/** `percent`, rounded for display. */
export const shownPercent = (part: number, base: number): number =>
  round(percent(part, base), PERCENT_DECIMALS)

/** Compares texts as the database sorts them. Null comes first. */
export const byText = (a: string | null, b: string | null): number =>
  a === b ? 0 : a === null || (b !== null && a < b) ? -1 : 1
