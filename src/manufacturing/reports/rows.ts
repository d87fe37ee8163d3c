import { numberOrZero, round } from '../../../core/numbers.ts'
import { matchesSearch } from '../../../core/reportMatching.ts'

type Names = string | readonly string[]

/** One value of a row: the names under which it stands, its decimals (null: as it is), and where it comes from. */
export type Column<Source> = readonly [
  names: Names,
  decimals: 2 | 4 | null,
  read: keyof Source | ((source: Source) => unknown),
]

type NameIn<Entry> = Entry extends readonly [infer Given, ...unknown[]]
  ? Given extends readonly (infer Name)[]
    ? Name
    : Given
  : never

type ValueUnder<Source, Entry, Name> = Entry extends readonly [infer Given, infer Decimals, infer Read]
  ? Name extends NameIn<readonly [Given]>
    ? Decimals extends number
      ? number
      : Read extends (source: never) => infer Value
        ? Value
        : Read extends keyof Source
          ? Source[Read]
          : never
    : never
  : never

/** What `buildRow` makes of a source. */
export type RowOf<Source, Spec extends readonly Column<Source>[]> = {
  -readonly [Name in NameIn<Spec[number]> & string]: ValueUnder<Source, Spec[number], Name>
}

/** Describes the rows of a report, whose members keep this order: workbooks take their columns from it. */
export const columnsOf =
  <Source>() =>
  <const Spec extends readonly Column<Source>[]>(...spec: Spec): Spec =>
    spec

export function buildRow<Source, const Spec extends readonly Column<Source>[]>(
  spec: Spec,
  source: Source,
): RowOf<Source, Spec> {
  const row: Record<string, unknown> = {}
  for (const [names, decimals, read] of spec) {
    const found = typeof read === 'function' ? read(source) : source[read]
    const value = decimals === null ? found : round(found, decimals)
    if (typeof names === 'string') row[names] = value
    else for (const name of names) row[name] = value
  }
  return row as RowOf<Source, Spec>
}

/** The row, if one of its members contains what is searched for: for whoever finds rows one by one. */
export const rowIfFound = <Row extends object>(...asked: Parameters<typeof matchesSearch<Row>>): Row[] =>
  matchesSearch(...asked) ? [asked[0]] : []

/** Sums members of rows as the rows show them: whoever adds up a column gets the same. */
export function totals<Row, const Spec extends readonly Column<Row>[]>(
  rows: readonly Row[],
  ...spec: Spec
): Record<NameIn<Spec[number]> & string, number> {
  const sums = spec.map(([names, decimals, read]): Column<object> => {
    let sum = 0
    for (const row of rows) sum += numberOrZero(typeof read === 'function' ? read(row) : row[read])
    return [names, decimals, () => sum]
  })
  return buildRow(sums, {}) as Record<string, number>
}

/** A part in per cent of its base; 0 without one. */
export const percent = (part: number, base: number): number => (base > 0 ? (part / base) * 100 : 0)

/** Sorts texts as the database does. What is missing comes first. */
export const byText = (a: string | null, b: string | null): number =>
  a === b ? 0 : a === null || (b !== null && a < b) ? -1 : 1
