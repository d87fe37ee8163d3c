import { loadAddedRows } from './addedRows.ts'
import { type Answer, accepted } from './api.ts'
import { type Comparable, canMean, matchRank, phraseOf, searchWords, toComparable } from './matching.ts'
import type { PickerSettings } from './pickerSettings.ts'

/**
 * The text is the code or number of a row, or its whole name. Or the row has its words, or only parts of them, as "XL" has
 * "L". The best match comes first.
 */
const MATCHES = ['code', 'wholeName', 'words', 'parts'] as const
type Match = (typeof MATCHES)[number]

export interface Found<T> {
  /** The best match first. */
  rows: T[]
  /** How the best rows match the searched text. They come first. */
  match: Match
  /** How many rows match it like this. */
  matchCount: number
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
      return { rows: [...rows], match: 'words', matchCount: rows.length }
    }
    const phrase = phraseOf(words)
    const exactMatches = rows.filter((row) => this.#comparable(row).codes.includes(phrase))
    const withCode = new Set(exactMatches)
    const others = rows
      .map((row) => ({ row, rank: withCode.has(row) ? null : this.#rank(row, words) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
      .map(({ row }) => row)
    const found = Object.groupBy([...exactMatches, ...others], (row) =>
      withCode.has(row) ? 'code' : this.#matchOf(row, words),
    )
    const match = MATCHES.find((one) => found[one]) ?? 'parts'
    return {
      rows: MATCHES.flatMap((one) => found[one] ?? []),
      match,
      matchCount: found[match]?.length ?? 0,
    }
  }

  #matchOf(row: T, words: readonly string[]): Match {
    const comparable = this.#comparable(row)
    if (comparable.name === phraseOf(words)) return 'wholeName'
    return canMean(comparable, words, !this.#settings.findCode) ? 'words' : 'parts'
  }

  #rank(row: T, words: readonly string[]): number | null {
    const { rank } = this.#settings
    if (rank) return rank(row, words)
    return this.areSearchedByServer ? 0 : matchRank(this.#comparable(row), words)
  }

  #comparable(row: T): Comparable {
    const known = this.#comparables.get(row) ?? toComparable(this.#settings.show(row))
    this.#comparables.set(row, known)
    return known
  }
}

const idOf = (row: { id?: unknown }): unknown => row.id
