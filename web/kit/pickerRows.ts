import { loadAddedRows } from './addedRows.ts'
import { type Answer, accepted } from './api.ts'
import { type Comparable, hasWholeWords, matchRank, phraseOf, searchWords, toComparable } from './matching.ts'
import type { PickerSettings } from './pickerSettings.ts'

/** Added to the rank of rows that have only parts of words in common with the search: they follow all others. */
const PARTS_OF_WORDS = 10

export interface Found<T> {
  /** The best match first. */
  rows: T[]
  /** The number of rows whose code or number is exactly the searched text. They come first. */
  exactCodeCount: number
  /** Whether exactly one row has the searched text as its code, or else as its whole name. */
  isFirstUnambiguous: boolean
  /** Whether only the first row has each searched word as a whole, such as a model number in its name. */
  isFirstWhole: boolean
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
    const found = this.#match(this.#withAdded(answer.data), searchWords(query))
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

  #match(rows: readonly T[], words: readonly string[]): Omit<Found<T>, 'hasMore'> {
    if (words.length === 0) {
      // Normalise the texts once the list is on screen, so that the first letter typed is answered at once.
      if (!this.areSearchedByServer)
        requestAnimationFrame(() => setTimeout(() => rows.forEach(this.#comparable, this)))
      return { rows: [...rows], exactCodeCount: 0, isFirstUnambiguous: false, isFirstWhole: false }
    }
    const phrase = phraseOf(words)
    const exactMatches = rows.filter((row) => this.#comparable(row).codes.includes(phrase))
    const withCode = new Set(exactMatches)
    const others = rows
      .map((row) => ({ row, rank: withCode.has(row) ? null : this.#rank(row, words) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
      .map(({ row }) => row)
    const { sameName = [], otherNames = [] } = Object.groupBy(others, (row) =>
      this.#comparable(row).name === phrase ? 'sameName' : 'otherNames',
    )
    const isWhole = (row?: T) => row !== undefined && hasWholeWords(this.#comparable(row), words)
    const sorted = [...exactMatches, ...sameName, ...otherNames]
    return {
      rows: sorted,
      exactCodeCount: exactMatches.length,
      isFirstWhole: isWhole(sorted[0]) && !isWhole(sorted[1]),
      isFirstUnambiguous: (exactMatches.length || sameName.length) === 1,
    }
  }

  #rank(row: T, words: readonly string[]): number | null {
    const { rank } = this.#settings
    if (rank) return rank(row, words)
    if (this.areSearchedByServer) return 0
    const comparable = this.#comparable(row)
    const found = matchRank(comparable, words)
    // Otherwise the size 4 would come after 42, and L after XL.
    return found === null || hasWholeWords(comparable, words) ? found : found + PARTS_OF_WORDS
  }

  #comparable(row: T): Comparable {
    const known = this.#comparables.get(row) ?? toComparable(this.#settings.show(row))
    this.#comparables.set(row, known)
    return known
  }
}

const idOf = (row: { id?: unknown }): unknown => row.id
