import { db } from './connections.ts'
import { and, inList, limitTo, type Page, type SqlClause } from './sql.ts'

/** How a list is read that may grow too long to be read at once. */
export interface ListSource<Row> {
  /** The table that has one row for each of the list, or for some that belong together, and its alias. */
  table: string
  /** What the list is ordered by, the latest first: the column that follows the company in an index. */
  by: string
  /** The rows that are looked through: what an index finds of company, year and whoever is named. */
  scope: SqlClause
  /** Between which values of `by` all its rows lie, where each has one: those of other years are not passed over then. */
  span?: readonly [first: string, last: string]
  /** What else its rows have to meet, where that is anything. */
  filters?: readonly (SqlClause | undefined)[]
  /** For a caller who wants only some of the rows. */
  page?: Page
  /** For a caller who wants all of them in another order than the latest first. */
  order?: Order
  /** How many rows are looked through at once, within some 20 ms; 300 unless each takes long. */
  size?: number
  read(where: SqlClause, page: SqlClause): Row[]
  /** Sums over rows that page and server speak of, besides their count. */
  sums?(where: SqlClause): Figures
}

/** Rows that are equal by their key have to stand with the latest first. */
export interface Order {
  /** The table with whatever the order and the filters speak of. */
  from: string
  /** What comes first in the order. Texts are compared letter by letter, also in upper and lower case. */
  key: string
  isRising: boolean
  /** The whole order, as `read` has it. */
  sql: string
  /** Where the key is one of others, of whom each has many rows, such as people: who they are, and which column names them. */
  owners?: { table: string; scope: SqlClause; column: string }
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

  /** Whether these are all rows of a list, in an order in which some of them can be read by themselves. */
  get isWhole(): boolean {
    const { page, order } = this.#source
    return !page && (!order || order.owners !== undefined)
  }

  get #isFiltered(): boolean {
    return this.#source.filters?.some(Boolean) ?? false
  }

  all(): Row[] {
    const { scope, filters = [], page, read } = this.#source
    return read(and(scope, ...filters), page ? limitTo(page) : EVERYTHING)
  }

  /** Whoever makes text of a list gets its rows. */
  toJSON(): Row[] {
    return this.all()
  }

  /** All rows, the latest first unless the order goes by owners. */
  *parts(after?: Place): Generator<ListPart<Row>> {
    const { order } = this.#source
    if (order?.owners) return yield* this.#byOwners(order, order.owners, after)
    for (const { found, next } of this.#windows(after))
      yield { rows: this.#source.read(found, EVERYTHING), next }
  }

  /** The rows that are asked for, in the order that is asked for. To find none takes its time as well. */
  rows(): Iterable<Row[]> {
    const { page, order } = this.#source
    if (order?.owners) return this.parts().map(({ rows }) => rows)
    if (order) return this.#sorted(order)
    const isShort = page && (page.offset ?? 0) + (page.limit ?? Infinity) <= this.size
    return isShort && !this.#isFiltered ? [this.all()] : this.#latest(page)
  }

  *#latest({ offset = 0, limit = Infinity }: Page = {}): Generator<Row[]> {
    let [skipped, left] = [offset, limit]
    for (const { found, size } of this.#windows()) {
      const isSkipped = size <= skipped && !this.#isFiltered
      const rows = isSkipped ? [] : this.#source.read(found, EVERYTHING)
      const wanted = rows.slice(skipped, skipped + left)
      yield wanted
      skipped = Math.max(0, skipped - (isSkipped ? size : rows.length))
      left -= wanted.length
      if (left <= 0) return
    }
  }

  /** At first only the keys are read, span of days by span of days. Each span is sorted then, and the latest comes first. */
  *#sorted({ from, key, isRising, sql }: Order): Generator<Row[]> {
    const { table, read } = this.#source
    const rowid = `${aliasOf(table)}.rowid`
    const spans: SortedRow[][] = []
    for (const { found } of this.#windows(TOP, 6 * this.size)) {
      spans.push(
        db.all<SortedRow>(
          `SELECT ${rowid} AS row, ${key} AS key FROM ${from} WHERE ${found.sql} ORDER BY ${sql}`,
          ...found.params,
        ),
      )
      yield []
    }
    for (const rows of merged(spans, isRising, this.size)) yield read(inList(rowid, rows), EVERYTHING)
  }

  /** The owners come in order, those of one name together. A place tells how many of their rows there have been. */
  *#byOwners(
    { key, isRising }: Order,
    { table, scope, column }: NonNullable<Order['owners']>,
    after?: Place,
  ): Generator<ListPart<Row>> {
    const { scope: all, filters = [], read } = this.#source
    const owners = db.all<{ key: string; ids: string }>(
      `SELECT ${key} AS key, JSON_GROUP_ARRAY(${aliasOf(table)}.id) AS ids FROM ${table}
       WHERE ${scope.sql} GROUP BY 1 ORDER BY 1 ${isRising ? 'ASC' : 'DESC'}`,
      ...scope.params,
    )
    const limit = 4 * this.size
    let place = after ?? (owners[0] && { value: owners[0].key, row: 0 })
    for (const [i, { key: value, ids }] of owners.entries()) {
      if (place && isBefore(value, place.value, isRising)) continue
      const found = and(all, inList(column, JSON.parse(ids)), ...filters)
      let offset = value === place?.value ? place.row : 0
      do {
        const rows = read(found, limitTo({ limit, offset }))
        offset += limit
        const next = owners[i + 1]
        place = rows.length === limit ? { value, row: offset } : next && { value: next.key, row: 0 }
        yield { rows, next: place }
      } while (place?.value === value)
    }
  }

  /** How many rows there are and what they add up to, part by part. */
  *figures(): Generator<Figures> {
    const { read, sums } = this.#source
    // To count is quicker than to read.
    for (const { found, size } of this.#windows(TOP, this.#isFiltered && !sums ? this.size : 6 * this.size))
      yield sums?.(found) ?? { count: this.#isFiltered ? read(found, EVERYTHING).length : size }
  }

  *#windows(after = TOP, size = this.size): Generator<{ found: SqlClause; size: number; next?: Place }> {
    const { table, filters = [] } = this.#source
    const most = size + 3 * this.size
    let places: Place[] = []
    let [next, isLast]: [Place | undefined, boolean] = [after, false]
    while (next) {
      let end = endOfDay(places, size)
      if (end < 0 && !isLast) {
        places = this.#placesBehind(next, most)
        isLast = places.length < most
        end = endOfDay(places, size)
      }
      const taken = places.splice(0, end < 0 ? places.length : end)
      const rows = taken.map(({ row }) => row)
      next = end < 0 && isLast ? undefined : taken.at(-1)
      if (!next && !this.#source.span) rows.push(...this.#rowsWithout())
      yield { found: and(inList(`${aliasOf(table)}.rowid`, rows), ...filters), size: rows.length, next }
    }
  }

  #placesBehind({ value, row }: Place, most: number): Place[] {
    const { table, by, scope, span: [first, last] = ['', TOP.value] } = this.#source
    const rowid = `${aliasOf(table)}.rowid`
    // The index is searched by the last BETWEEN. By that of a year in the scope each part would begin at its end.
    return db.all<Place>(
      `SELECT ${by} AS value, ${rowid} AS row FROM ${table}
       WHERE (${scope.sql}) AND NOT (${by} = ? AND ${rowid} >= ?) AND ${by} BETWEEN ? AND ?
       ORDER BY ${by} DESC, ${rowid} DESC LIMIT ?`,
      ...scope.params,
      value,
      row,
      first,
      value < last ? value : last,
      most,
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

interface SortedRow {
  row: number
  key: string | number | null
}

/** Makes one order of several spans that are sorted each, so many rows at a time. Of equal ones the first span's come first. */
function* merged(
  spans: readonly (readonly SortedRow[])[],
  isRising: boolean,
  size: number,
): Generator<number[]> {
  const left = spans.map((span) => ({ span, at: 0 })).filter(({ span }) => span.length > 0)
  let rows: number[] = []
  while (left.length > 0) {
    const next = left.reduce((first, other) =>
      isBefore(keyAt(other), keyAt(first), isRising) ? other : first,
    )
    rows.push((next.span[next.at++] as SortedRow).row)
    if (next.at === next.span.length) left.splice(left.indexOf(next), 1)
    if (rows.length < size && left.length > 0) continue
    yield rows
    rows = []
  }
}

const keyAt = ({ span, at }: { span: readonly SortedRow[]; at: number }) => (span[at] as SortedRow).key

/** As the database sorts: what is missing is less than anything. */
function isBefore(one: SortedRow['key'], other: SortedRow['key'], isRising: boolean): boolean {
  const [less, more] = isRising ? [one, other] : [other, one]
  return more !== null && (less === null || less < more)
}

/** Behind so many places at least a day ends, unless more may follow. */
const endOfDay = (places: readonly Place[], size: number): number =>
  places.findIndex(({ value }, i) => i >= size && value !== places[i - 1]?.value)

const aliasOf = (table: string): string => table.split(' ').at(-1) as string
