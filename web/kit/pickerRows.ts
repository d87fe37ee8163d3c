import { loadAddedRows } from './addedRows.ts'
import { type Answer, accepted } from './api.ts'
import { type Comparable, comparedText, matchRank, type Taken, takenRow, toComparable } from './matching.ts'
import type { PickerSettings } from './pickerSettings.ts'

/** The position is that of the row that the Enter key takes. */
export interface Found<T> extends Taken {
  /** The best match first. */
  rows: T[]
  /** Whether the server has more rows. */
  hasMore: boolean
}

/** The rows of a picker and the search in them. */
export class PickerRows<T extends object> {
  readonly #settings: PickerSettings<T>
  readonly #comparables = new WeakMap<T, Comparable>()
  /** The rows that the form has loaded. */
  #loaded: readonly T[] = []
  /** Rows that colleagues have added or renamed since. */
  #added: readonly T[] = []

  constructor(settings: PickerSettings<T>) {
    this.#settings = settings
  }

  /** Whether the server does the searching. */
  get areSearchedByServer(): boolean {
    return typeof this.#settings.rows === 'function'
  }

  /** Whether the rows were passed directly, so that no search has to wait. */
  get areLoaded(): boolean {
    return Array.isArray(this.#settings.rows)
  }

  /** The rows that match a text. If the server sends them in parts, `from` is the position of the first. */
  async find(query: string, from = 0): Promise<Answer<Found<T>>> {
    const { rows, partSize = Number.POSITIVE_INFINITY } = this.#settings
    const rowsOrAnswer = await (typeof rows === 'function' ? rows(query, from) : rows)
    const answer: Answer<readonly T[]> = 'ok' in rowsOrAnswer ? rowsOrAnswer : accepted(rowsOrAnswer)
    if (!answer.ok) return answer
    if (!this.areSearchedByServer) this.#loaded = answer.data
    const found = this.#match(this.#withAdded(answer.data), query)
    return accepted({ ...found, hasMore: answer.data.length >= partSize })
  }

  /** Loads the list again. Returns whether it has new rows. */
  async loadAdded(): Promise<boolean> {
    const known = this.#added
    this.#added = await loadAddedRows(this.#loaded)
    return this.#added.some((row) => !known.includes(row))
  }

  #withAdded(rows: readonly T[]): readonly T[] {
    if (this.#added.length === 0) return rows
    const ids = new Set(this.#added.map(idOf))
    return [...rows.filter((row) => !ids.has(idOf(row))), ...this.#added]
  }

  #match(rows: readonly T[], query: string): Omit<Found<T>, 'hasMore'> {
    const typed = comparedText(query)
    if (typed === '') {
      // Normalise the texts once the list is on screen, so that the first letter typed is answered at once.
      if (!this.areSearchedByServer)
        requestAnimationFrame(() => setTimeout(() => rows.forEach(this.#comparable, this)))
      return { rows: [...rows], position: rows.length === 1 ? 0 : -1, by: 'words' }
    }
    const found = rows
      .map((row) => ({ row, rank: this.#rank(row, typed) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
      .map(({ row }) => row)
    const { limit, takesFirst, findCode, isEmptiedByChoice } = this.#settings
    const listed = found.slice(0, limit).map(this.#comparable, this)
    const rule = { takesFirst, takesPartOfCode: !findCode, mayBeQuantity: isEmptiedByChoice }
    return { rows: found, ...takenRow(listed, typed, rule) }
  }

  #rank(row: T, typed: string): number | null {
    const { rank } = this.#settings
    const match = matchRank(this.#comparable(row), typed)
    // The server also searches texts that the list does not show.
    if (this.areSearchedByServer) return match === 0 ? 0 : 1
    // A whole code is always found, even a telephone number that `rank` does not know.
    return rank ? (rank(row, typed) ?? (match === 0 ? 0 : null)) : match
  }

  #comparable(row: T): Comparable {
    const known = this.#comparables.get(row) ?? toComparable(this.#settings.show(row))
    this.#comparables.set(row, known)
    return known
  }
}

const idOf = (row: { id?: unknown }): unknown => row.id
