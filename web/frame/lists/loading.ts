/**
 * Loads lists in parts, the latest rows first, and afterwards only what has changed. Requests for the same
 * list run one after the other.
 */
import type { Figures } from '../../../src/db/longList.ts'
import type { ListChanges } from '../../../src/http/listChanges.ts'
import type { PartChanges } from '../../../src/http/listParts.ts'
import { heldList, holdList, rowsFrom } from '../../kit/heldLists.ts'
import { type Answer, accepted, callApi, loadInHand, onBehalfOf, refused } from '../../kit/index.ts'

type Rows = readonly object[]

/** The latest rows of a list, or all of them. */
export interface LoadedRows {
  rows: Rows
  isWhole: boolean
}

/** Reports the number of rows loaded so far. */
export type Tell = (loaded: number) => void

type Asker = ReturnType<typeof loadInHand>

interface Part {
  version: string
  rows: Rows
  next?: string
}

/** The time limit for one part. A retry continues after the parts that have arrived. */
const LOST_AFTER_MS = 60_000

class SentList {
  readonly #path: string
  #parts: Part[] = []
  /**
   * The number of parts loaded since the latest refresh. Later parts are outdated, but the server can refer
   * to their rows.
   */
  #current = 0
  #busy: Promise<unknown> = Promise.resolve()
  #refresh: Promise<Answer<LoadedRows>> | undefined
  /** The load that the refresh belongs to: that of the latest caller. */
  #refreshedFor = loadInHand()

  constructor(path: string) {
    this.#path = path
  }

  /** Callers share a refresh that has not started yet, because it will return the same rows. */
  refresh(atLeast: number, tell?: Tell): Promise<Answer<LoadedRows>> {
    this.#refreshedFor = loadInHand()
    this.#refresh ??= this.#inTurn(() => {
      this.#refresh = undefined
      this.#current = 0
      return this.#load(this.#refreshedFor, atLeast, tell)
    })
    return this.#refresh
  }

  extend(atLeast: number, tell?: Tell): Promise<Answer<LoadedRows>> {
    const asker = loadInHand()
    return this.#inTurn(() => this.#load(asker, atLeast, tell))
  }

  #inTurn<T>(load: () => Promise<T>): Promise<T> {
    const loading = this.#busy.then(load)
    this.#busy = loading.catch(() => {})
    return loading
  }

  /**
   * The requests belong to the caller's load: if its screen is left, they are aborted, but not those for a
   * print or export.
   */
  async #load(asker: Asker, atLeast: number, tell?: Tell): Promise<Answer<LoadedRows>> {
    while (!this.#isWhole && this.#count < Math.max(1, atLeast)) {
      if (this.#current > 0) tell?.(this.#count)
      const failure = await this.#loadPart(asker)
      if (failure) return failure
    }
    if (this.#isWhole) this.#parts.length = this.#current
    return accepted({ rows: this.#rows, isWhole: this.#isWhole })
  }

  get #isWhole(): boolean {
    const last = this.#parts[this.#current - 1]
    return last !== undefined && !last.next
  }

  get #count(): number {
    return this.#parts.slice(0, this.#current).reduce((count, { rows }) => count + rows.length, 0)
  }

  /** Rows may appear in two parts if they moved while the parts were loading. Only the first is kept. */
  get #rows(): Rows {
    const [first, ...others] = this.#parts.slice(0, this.#current)
    if (!first || others.length === 0) return first?.rows ?? []
    const rows = new Map<unknown, object>()
    for (const part of [first, ...others])
      for (const row of part.rows) {
        const id = 'id' in row ? row.id : row
        if (!rows.has(id)) rows.set(id, row)
      }
    return [...rows.values()]
  }

  async #loadPart(asker: Asker): Promise<Answer<never> | undefined> {
    const path = `tenant/${this.#path}`
    const known = this.#parts[this.#current] ?? heldList(path)
    const after = this.#parts[this.#current - 1]?.next
    const headers = { 'X-List-Version': known?.version ?? 'none', ...(after && { 'X-List-Part': after }) }
    const inTime = AbortSignal.timeout(LOST_AFTER_MS)
    const answer = await onBehalfOf(asker, () =>
      callApi<PartChanges | ListChanges | Rows>('GET', path, undefined, inTime, headers),
    )
    if (!answer.ok) return answer
    const { data } = answer
    if (!data || !('pieces' in data)) {
      if (!Array.isArray(data)) return refused('وصل من الخادم رد بلا قائمة.', 'NO_LIST')
      this.#parts = [{ version: 'none', rows: data }]
      this.#current = 1
      return undefined
    }
    // If the company has switched to another year meanwhile, the server starts again from the first part.
    if ('isFirst' in data && data.isFirst) this.#current = 0
    const rows = rowsFrom(data, known?.rows)
    holdList(path, { version: data.version, rows })
    this.#parts[this.#current++] = {
      version: data.version,
      rows,
      next: 'next' in data ? data.next : undefined,
    }
    return undefined
  }
}

/** The lists requested last, the latest at the end. */
const sent = new Map<string, SentList>()
const MOST_LISTS = 20

function sentList(path: string): SentList {
  const list = sent.get(path) ?? new SentList(path)
  sent.delete(path)
  sent.set(path, list)
  const [oldest] = sent.keys()
  if (sent.size > MOST_LISTS && oldest !== undefined) sent.delete(oldest)
  return list
}

/**
 * Loads a list again: all rows if it is short, else at least `atLeast` of the latest. Only changes since the
 * last load are transferred.
 */
export const loadList = (path: string, atLeast = 1, tell?: Tell): Promise<Answer<LoadedRows>> =>
  sentList(path).refresh(atLeast, tell)

/** Loads older rows in addition to those already loaded. */
export const extendList = (path: string, atLeast = Infinity, tell?: Tell): Promise<Answer<LoadedRows>> =>
  sentList(path).extend(atLeast, tell)

/** The count and sums over all rows of a long list, whether loaded or not. */
export const loadTotals = <Totals extends Figures>(path: string): Promise<Answer<Totals>> =>
  callApi('GET', `tenant/${path}`, undefined, undefined, {
    'X-List-Version': 'none',
    'X-List-Part': 'totals',
  })
