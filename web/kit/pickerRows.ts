import { type Answer, accepted } from './api.ts'
import { type Comparable, comparable, isCodeOf, matchRank, searchWords } from './matching.ts'
import type { PickerSettings } from './picker.ts'

export interface Found<T> {
  /** The best match first. */
  rows: T[]
  /** So many of them, which come first, have the very code that was typed. */
  named: number
  /** Whether the server has others behind them. */
  hasMore: boolean
}

/** What a picker can offer, and how that is searched. */
export class PickerRows<T extends object> {
  readonly #settings: PickerSettings<T>
  readonly #comparables = new WeakMap<T, Comparable>()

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
    const found = this.#fitting(answer.data, searchWords(query))
    return accepted({ ...found, hasMore: answer.data.length >= part })
  }

  #fitting(rows: readonly T[], words: readonly string[]): Omit<Found<T>, 'hasMore'> {
    if (words.length === 0) {
      // Once the list is on screen they are read, and the first letter need not wait for it.
      if (!this.areAsked) requestAnimationFrame(() => setTimeout(() => rows.forEach(this.#comparable, this)))
      return { rows: [...rows], named: 0 }
    }
    const named = new Set(rows.filter((row) => isCodeOf(this.#comparable(row), words)))
    const others = rows
      .map((row) => ({ row, rank: named.has(row) ? null : this.#rank(row, words) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
    return { rows: [...named, ...others.map(({ row }) => row)], named: named.size }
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
