import { db } from './connections.ts'
import { and, inList, limitTo, type Page, type SqlClause } from './sql.ts'

/** Describes how to read a list that can be too long to be read at once. */
export interface ListSource<Row> {
  /** The table with its alias. Each of its rows yields one row of the list, or several. */
  table: string
  /**
   * The column that the list is sorted by, in descending order. An index must start with the
   * company and this column.
   */
  by: string
  /** The condition that selects the rows through the index: company, year and, if given, the party. */
  scope: SqlClause
  /**
   * The first and last value of `by` among the rows. The index search then skips the rows of other years.
   * Only for lists in which `by` is never NULL.
   */
  span?: readonly [first: string, last: string]
  /** Further conditions, which are checked on each row in `scope`. */
  filters?: readonly (SqlClause | undefined)[]
  /** Limits the list to some of its rows. */
  page?: Page
  /** Replaces the order by the column `by`. */
  order?: Order
  /** The number of rows read at once, which should take about 20 ms. 300 by default. */
  size?: number
  read(where: SqlClause, page: SqlClause): Row[]
  /** Totals to show beside the list, including `count`. By default only the rows are counted. */
  sums?(where: SqlClause): Figures
}

/** Rows with equal keys must be sorted by the column `by`, the latest first. */
export interface Order {
  /** The FROM clause with all tables that the order and the filters use. */
  from: string
  /** The first column or expression of the order. Texts must be compared case-sensitively. */
  key: string
  isRising: boolean
  /** The complete ORDER BY clause, as `read` uses it. */
  sql: string
  /**
   * For a key that many rows share, such as an employee's name: the table of the owners, and the column of
   * the list that refers to them. The list is then read owner by owner.
   */
  owners?: { table: string; scope: SqlClause; column: string }
}

export type Figures = Readonly<Record<string, number>>

/** A position in the sorted list: the next part starts after the row with this value and rowid. */
export interface Cursor {
  value: string
  row: number
}

export interface ListPart<Row> {
  rows: Row[]
  /** Missing in the last part. */
  next?: Cursor
}

const NO_LIMIT: SqlClause = { sql: '', params: [] }

/** Sorts before all rows. */
const START: Cursor = { value: '\uffff', row: 0 }

/**
 * A list of records that can be read at once, or in parts between which the server handles other
 * requests. A part ends between two days, unless a single day has very many rows, so that the order
 * within a day is correct.
 */
export class LongList<Row extends object = object> {
  readonly #source: ListSource<Row>

  constructor(source: ListSource<Row>) {
    this.#source = source
  }

  get size(): number {
    return this.#source.size ?? 300
  }

  /** Identifies the company and year that the list belongs to. */
  get scope(): string {
    return JSON.stringify(this.#source.scope.params)
  }

  /** Whether the list has no limit and an order in which it can be read part by part. */
  get canBeReadInParts(): boolean {
    const { page, order } = this.#source
    return !page && (!order || order.owners !== undefined)
  }

  get #isFiltered(): boolean {
    return this.#source.filters?.some(Boolean) ?? false
  }

  all(): Row[] {
    const { scope, filters = [], page, read } = this.#source
    return read(and(scope, ...filters), page ? limitTo(page) : NO_LIMIT)
  }

  /** Used by `JSON.stringify`. */
  toJSON(): Row[] {
    return this.all()
  }

  /** All rows part by part, the latest first or owner by owner. */
  *parts(after?: Cursor): Generator<ListPart<Row>> {
    const { order } = this.#source
    if (order?.owners) return yield* this.#byOwners(order, order.owners, after)
    for (const { found, next } of this.#windows(after))
      yield { rows: this.#source.read(found, NO_LIMIT), next }
  }

  /**
   * The rows for the requested page and order, in parts. Empty parts are yielded as well, because a search
   * without matches takes time too.
   */
  rows(): Iterable<Row[]> {
    const { page, order } = this.#source
    if (order?.owners) return this.parts().map(({ rows }) => rows)
    if (order) return this.#sorted(order)
    const isShort = page && (page.offset ?? 0) + (page.limit ?? Infinity) <= this.size
    return isShort && !this.#isFiltered ? [this.all()] : this.#latest(page)
  }

  *#latest({ offset = 0, limit = Infinity }: Page = {}): Generator<Row[]> {
    let skipped = offset
    let left = limit
    for (const { found, size } of this.#windows()) {
      const isSkipped = size <= skipped && !this.#isFiltered
      const rows = isSkipped ? [] : this.#source.read(found, NO_LIMIT)
      const wanted = rows.slice(skipped, skipped + left)
      yield wanted
      skipped = Math.max(0, skipped - (isSkipped ? size : rows.length))
      left -= wanted.length
      if (left <= 0) return
    }
  }

  /**
   * Reads only the keys at first, one range of days at a time, and sorts each range. The sorted ranges are
   * then merged, and the rows are read in that order.
   */
  *#sorted({ from, key, isRising, sql }: Order): Generator<Row[]> {
    const { table, read } = this.#source
    const rowid = `${aliasOf(table)}.rowid`
    const spans: SortedRow[][] = []
    for (const { found } of this.#windows(START, 6 * this.size)) {
      spans.push(
        db.all<SortedRow>(
          `SELECT ${rowid} AS row, ${key} AS key FROM ${from} WHERE ${found.sql} ORDER BY ${sql}`,
          ...found.params,
        ),
      )
      yield []
    }
    for (const rows of mergeSorted(spans, isRising, this.size)) yield read(inList(rowid, rows), NO_LIMIT)
  }

  /**
   * Reads the rows of one owner after another. Owners with equal keys are read together. In this order, the
   * `row` of a position is the number of rows already read for that key.
   */
  *#byOwners(
    { key, isRising }: Order,
    { table, scope, column }: NonNullable<Order['owners']>,
    after?: Cursor,
  ): Generator<ListPart<Row>> {
    const { scope: all, filters = [], read } = this.#source
    const owners = db.all<{ key: string; ids: string }>(
      `SELECT ${key} AS key, JSON_GROUP_ARRAY(${aliasOf(table)}.id) AS ids FROM ${table}
       WHERE ${scope.sql} GROUP BY 1 ORDER BY 1 ${isRising ? 'ASC' : 'DESC'}`,
      ...scope.params,
    )
    const limit = 4 * this.size
    let cursor = after ?? (owners[0] && { value: owners[0].key, row: 0 })
    for (const [i, { key: value, ids }] of owners.entries()) {
      if (cursor && isBefore(value, cursor.value, isRising)) continue
      const found = and(all, inList(column, JSON.parse(ids)), ...filters)
      let offset = value === cursor?.value ? cursor.row : 0
      do {
        const rows = read(found, limitTo({ limit, offset }))
        offset += limit
        const next = owners[i + 1]
        cursor = rows.length === limit ? { value, row: offset } : next && { value: next.key, row: 0 }
        yield { rows, next: cursor }
      } while (cursor?.value === value)
    }
  }

  /** The totals of the list, in parts that must be added up. */
  *figures(): Generator<Figures> {
    const { read, sums } = this.#source
    // Counting is faster than reading, so larger parts will do.
    for (const { found, size } of this.#windows(START, this.#isFiltered && !sums ? this.size : 6 * this.size))
      yield sums?.(found) ?? { count: this.#isFiltered ? read(found, NO_LIMIT).length : size }
  }

  *#windows(after = START, size = this.size): Generator<{ found: SqlClause; size: number; next?: Cursor }> {
    const { table, filters = [] } = this.#source
    const most = size + 3 * this.size
    let cursors: Cursor[] = []
    let next: Cursor | undefined = after
    let isLast = false
    while (next) {
      let end = endOfDay(cursors, size)
      if (end < 0 && !isLast) {
        cursors = this.#cursorsAfter(next, most)
        isLast = cursors.length < most
        end = endOfDay(cursors, size)
      }
      const taken = cursors.splice(0, end < 0 ? cursors.length : end)
      const rows = taken.map(({ row }) => row)
      next = end < 0 && isLast ? undefined : taken.at(-1)
      if (!next && !this.#source.span) rows.push(...this.#undatedRows())
      yield { found: and(inList(`${aliasOf(table)}.rowid`, rows), ...filters), size: rows.length, next }
    }
  }

  #cursorsAfter({ value, row }: Cursor, most: number): Cursor[] {
    const { table, by, scope, span: [first, last] = ['', START.value] } = this.#source
    const rowid = `${aliasOf(table)}.rowid`
    // SQLite searches the index by the last BETWEEN. If that were the date range of the scope, each part
    // would start again at the end of the year.
    return db.all<Cursor>(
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

  /** Rows of old files that have no date. They come last. */
  #undatedRows(): number[] {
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

/**
 * Merges sorted ranges into one order and yields it in blocks of `size` rowids. Of equal keys, those of the
 * first range come first.
 */
function* mergeSorted(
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

/** Compares as SQLite does: NULL is less than any other value. */
function isBefore(one: SortedRow['key'], other: SortedRow['key'], isRising: boolean): boolean {
  const [less, more] = isRising ? [one, other] : [other, one]
  return more !== null && (less === null || less < more)
}

/** The index of the first position from `size` on at which a new day starts, or -1. */
const endOfDay = (cursors: readonly Cursor[], size: number): number =>
  cursors.findIndex(({ value }, i) => i >= size && value !== cursors[i - 1]?.value)

const aliasOf = (table: string): string => table.split(' ').at(-1) as string
