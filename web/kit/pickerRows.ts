import { latinDigits, textOf, withoutDirectionMarks } from '../../core/text.ts'
import { loadAddedRows } from './addedRows.ts'
import { type Answer, accepted } from './api.ts'
import { bareCode, withoutSeparators } from './bareCodes.ts'
import { type Comparable, canMean, matchRank, phraseOf, searchWords, toComparable } from './matching.ts'
import type { PickerSettings } from './pickerSettings.ts'

/**
 * How a row can match a text, best first: by its code or number, by its whole name, by whole words, or only by parts of
 * words, as "XL" matches "L".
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
    const found = this.#match(this.#withAdded(answer.data), query)
    return accepted({ ...found, hasMore: answer.data.length >= partSize })
  }

  /** Loads the list again. Returns whether it has new rows. */
  async loadAdded(): Promise<boolean> {
    const known = this.#added
    this.#added = await loadAddedRows(this.#loaded)
    return this.#added.some((row) => !known.includes(row))
  }

  /** Whether another row has the same name, so that only the code tells them apart. */
  hasNamesake(row: T): boolean {
    const { rows, show } = this.#settings
    const known = Array.isArray(rows) ? (rows as readonly T[]) : this.#loaded
    return sharedNames(known, show).has(textOf(show(row).name))
  }

  #withAdded(rows: readonly T[]): readonly T[] {
    if (this.#added.length === 0) return rows
    const ids = new Set(this.#added.map(idOf))
    return [...rows.filter((row) => !ids.has(idOf(row))), ...this.#added]
  }

  #match(rows: readonly T[], query: string): Omit<Found<T>, 'hasMore'> {
    const words = searchWords(query)
    if (words.length === 0) {
      // Normalise the texts once the list is on screen, so that the first letter typed is answered at once.
      if (!this.areSearchedByServer)
        requestAnimationFrame(() => setTimeout(() => rows.forEach(this.#comparable, this)))
      return { rows: [...rows], match: 'words', matchCount: rows.length }
    }
    const withCode = new Set(this.#withCode(rows, query, phraseOf(words)))
    const others = rows
      .map((row) => ({ row, rank: withCode.has(row) ? null : this.#rank(row, words) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
      .map(({ row }) => row)
    const found = Object.groupBy([...withCode, ...others], (row) =>
      withCode.has(row) ? 'code' : this.#matchOf(row, words),
    )
    const match = MATCHES.find((one) => found[one]) ?? 'parts'
    return {
      rows: MATCHES.flatMap((one) => found[one] ?? []),
      match,
      matchCount: found[match]?.length ?? 0,
    }
  }

  /**
   * The rows with the typed code, whatever its separators. If several codes differ in separators alone, such as those of an
   * original part and its copy, the one with the typed separators counts.
   */
  #withCode(rows: readonly T[], query: string, phrase: string): readonly T[] {
    const bare = bareCode(query)
    const found = rows.filter((row) =>
      this.#comparable(row).codes.some(
        (code) => code === phrase || (bare !== null && withoutSeparators(code) === bare),
      ),
    )
    if (found.length < 2) return found
    const spelled = spellingOf(query)
    const exact = found.filter((row) => {
      const { code, numbers = [] } = this.#settings.show(row)
      return [code, ...numbers].some((one) => one && spellingOf(one) === spelled)
    })
    return exact.length > 0 ? exact : found
  }

  #matchOf(row: T, words: readonly string[]): Match {
    const comparable = this.#comparable(row)
    if (comparable.name === phraseOf(words)) return 'wholeName'
    return canMean(comparable, words, !this.#settings.findCode) ? 'words' : 'parts'
  }

  #rank(row: T, words: readonly string[]): number | null {
    const { rank } = this.#settings
    if (rank) return rank(row, words)
    if (this.areSearchedByServer) return 0
    const comparable = this.#comparable(row)
    return matchRank(comparable, words) ?? (containsCode(comparable, words) ? LAST_RANK : null)
  }

  #comparable(row: T): Comparable {
    const known = this.#comparables.get(row) ?? toComparable(this.#settings.show(row))
    this.#comparables.set(row, known)
    return known
  }
}

/** Comes after all ranks of `matchRank`. For rows that contain the typed part number only with other separators. */
const LAST_RANK = 4

function containsCode({ codes }: Comparable, words: readonly string[]): boolean {
  const bare = bareCode(words.join(' '))
  return bare !== null && codes.some((code) => withoutSeparators(code).includes(bare))
}

/** A code as it is spelled, with its separators. */
const spellingOf = (code: string): string => latinDigits(withoutDirectionMarks(code)).trim().toLowerCase()

const knownSharedNames = new WeakMap<object, { rowCount: number; names: ReadonlySet<string> }>()

/** The names that several rows have. Cached for each list, because all lines of a form choose from the same one. */
function sharedNames<T extends object>(
  rows: readonly T[],
  show: PickerSettings<T>['show'],
): ReadonlySet<string> {
  const known = knownSharedNames.get(rows)
  // Records that are added meanwhile are appended to the list.
  if (known?.rowCount === rows.length) return known.names
  const byName = Map.groupBy(rows, (row) => textOf(show(row).name))
  const names = new Set([...byName].filter(([, same]) => same.length > 1).map(([name]) => name))
  knownSharedNames.set(rows, { rowCount: rows.length, names })
  return names
}

const idOf = (row: { id?: unknown }): unknown => row.id
