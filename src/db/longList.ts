import { db } from './connections.ts'
import { and, inList, type SqlClause } from './sql.ts'

/** How a list is read that may grow too long to be read at once. */
export interface ListSource<Row> {
  /** The table that has one row for each of the list, or for some that belong together, and its alias. */
  table: string
  /** What the list is ordered by, the latest first: the column that follows the company in an index. */
  by: string
  /** The rows that are looked through: what an index finds of company, year and whoever is named. */
  scope: SqlClause
  /** What else its rows have to meet, where that is anything. */
  filters?: readonly (SqlClause | undefined)[]
  /** For a caller who wants only some of the rows. */
  page?: SqlClause
  /** How many rows are looked through at once, within some 20 ms; 300 unless each takes long. */
  size?: number
  read(where: SqlClause, page: SqlClause): Row[]
  /** Sums over rows that page and server speak of, besides their count. */
  sums?(where: SqlClause): Figures
}

export type Figures = Readonly<Record<string, number>>

/** Where the next part of a list begins: behind the row with this value and number. */
export interface Place {
  value: string
  row: number
}

export interface ListPart<Row> {
  rows: Row[]
  /** Missing in the last part. */
  next?: Place
}

const EVERYTHING: SqlClause = { sql: '', params: [] }

/** Behind this stand all rows. */
const TOP: Place = { value: '\uffff', row: 0 }

/**
 * A list of records that can be read as a whole, or in parts between which others are served. A part looks through
 * whole days, as long as these are not endless, so that the order of the list holds across parts.
 */
export class LongList<Row extends object = object> {
  readonly #source: ListSource<Row>

  constructor(source: ListSource<Row>) {
    this.#source = source
  }

  /** How many rows are looked through at once. */
  get size(): number {
    return this.#source.size ?? 300
  }

  /** Tells a list from that of another company or year. */
  get scope(): string {
    return JSON.stringify(this.#source.scope.params)
  }

  all(): Row[] {
    const { scope, filters = [], page = EVERYTHING, read } = this.#source
    return read(and(scope, ...filters), page)
  }

  /** Whoever makes text of a list gets its rows. */
  toJSON(): Row[] {
    return this.all()
  }

  *parts(after?: Place): Generator<ListPart<Row>> {
    const { page, read } = this.#source
    if (page) yield { rows: this.all() }
    else for (const { found, next } of this.#windows(after)) yield { rows: read(found, EVERYTHING), next }
  }

  /** How many rows there are and what they add up to, part by part. */
  *figures(): Generator<Figures> {
    const { filters = [], read, sums } = this.#source
    const isFiltered = filters.some(Boolean)
    // To count is quicker than to read.
    for (const { found, size } of this.#windows(TOP, isFiltered && !sums ? this.size : 6 * this.size))
      yield sums?.(found) ?? { count: isFiltered ? read(found, EVERYTHING).length : size }
  }

  *#windows(after = TOP, size = this.size): Generator<{ found: SqlClause; size: number; next?: Place }> {
    const { table, filters = [] } = this.#source
    const most = size + 3 * this.size
    let next: Place | undefined = after
    while (next) {
      const places = this.#placesBehind(next, most)
      const end = places.findIndex(({ value }, i) => i >= size && value !== places[i - 1]?.value)
      const isLast = end < 0 && places.length < most
      const taken = end < 0 ? places : places.slice(0, end)
      const rows = taken.map(({ row }) => row)
      if (isLast) rows.push(...this.#rowsWithout())
      next = isLast ? undefined : taken.at(-1)
      yield { found: and(inList(`${aliasOf(table)}.rowid`, rows), ...filters), size: rows.length, next }
    }
  }

  #placesBehind({ value, row }: Place, most: number): Place[] {
    const { table, by, scope } = this.#source
    const rowid = `${aliasOf(table)}.rowid`
    // The index is searched by the last BETWEEN. By that of a year in the scope each part would begin at its end.
    return db.all<Place>(
      `SELECT ${by} AS value, ${rowid} AS row FROM ${table}
       WHERE (${scope.sql}) AND NOT (${by} = ? AND ${rowid} >= ?) AND ${by} BETWEEN '' AND ?
       ORDER BY ${by} DESC, ${rowid} DESC LIMIT ?`,
      ...scope.params,
      ...[value, row, value, most],
    )
  }

  /** Old files have records without a date. They come last. */
  #rowsWithout(): number[] {
    const { table, by, scope } = this.#source
    const rows = db.all<{ row: number }>(
      `SELECT ${aliasOf(table)}.rowid AS row FROM ${table} WHERE (${scope.sql}) AND ${by} IS NULL`,
      ...scope.params,
    )
    return rows.map(({ row }) => row)
  }
}

const aliasOf = (table: string): string => table.split(' ').at(-1) as string
