import { loadAddedRows } from './addedRows.ts'
import { type Answer, accepted } from './api.ts'
import { type Comparable, comparable, matchRank, phraseOf, searchWords } from './matching.ts'
import type { PickerSettings } from './picker.ts'

export interface Found<T> {
  /** The best match first. */
  rows: T[]
  /** So many of them, which come first, have the very code that was typed. */
  named: number
  /** Whether the first row alone has the code, or else the whole name, that was typed. */
  isFirstMeant: boolean
  /** Whether the server has others behind them. */
  hasMore: boolean
}

/** What a picker can offer, and how that is searched. */
export class PickerRows<T extends object> {
  readonly #settings: PickerSettings<T>
  readonly #comparables = new WeakMap<T, Comparable>()
  /** The rows as the form has loaded them, and those that were added to their list or renamed since. */
  #loaded: readonly T[] = []
  #added: readonly T[] = []

  constructor(settings: PickerSettings<T>) {
    this.#settings = settings
  }

  /** Whether the server does the searching. */
  get areAsked(): boolean {
    return typeof this.#settings.rows === 'function'
  }

  /** Whether nobody has to wait for them. */
  get areHere(): boolean {
    return Array.isArray(this.#settings.rows)
  }

  /** The rows that fit a text, `from` a position on where the server gives them in parts. */
  async find(query: string, from = 0): Promise<Answer<Found<T>>> {
    const { rows, part = Number.POSITIVE_INFINITY } = this.#settings
    const said = await (typeof rows === 'function' ? rows(query, from) : rows)
    const answer: Answer<readonly T[]> = 'ok' in said ? said : accepted(said)
    if (!answer.ok) return answer
    if (!this.areAsked) this.#loaded = answer.data
    const found = this.#fitting(this.#withAdded(answer.data), searchWords(query))
    return accepted({ ...found, hasMore: answer.data.length >= part })
  }

  /** Loads their list once more. True if there are new rows. */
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

  #fitting(rows: readonly T[], words: readonly string[]): Omit<Found<T>, 'hasMore'> {
    if (words.length === 0) {
      // Once the list is on screen they are read, and the first letter need not wait for it.
      if (!this.areAsked) requestAnimationFrame(() => setTimeout(() => rows.forEach(this.#comparable, this)))
      return { rows: [...rows], named: 0, isFirstMeant: false }
    }
    const phrase = phraseOf(words)
    const named = rows.filter((row) => this.#comparable(row).codes.includes(phrase))
    const withCode = new Set(named)
    const others = rows
      .map((row) => ({ row, rank: withCode.has(row) ? null : this.#rank(row, words) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
      .map(({ row }) => row)
    const { called = [], similar = [] } = Object.groupBy(others, (row) =>
      this.#comparable(row).name === phrase ? 'called' : 'similar',
    )
    return {
      rows: [...named, ...called, ...similar],
      named: named.length,
      isFirstMeant: (named.length || called.length) === 1,
    }
  }

  #rank(row: T, words: readonly string[]): number | null {
    const { rank } = this.#settings
    if (rank) return rank(row, words)
    return this.areAsked ? 0 : matchRank(this.#comparable(row), words)
  }

  #comparable(row: T): Comparable {
    const known = this.#comparables.get(row) ?? comparable(this.#settings.show(row))
    this.#comparables.set(row, known)
    return known
  }
}

const idOf = (row: { id?: unknown }): unknown => row.id
