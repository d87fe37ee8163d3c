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

/** Hears how many rows there are so far. */
export type Tell = (loaded: number) => void

type Asker = ReturnType<typeof loadInHand>

interface Part {
  version: string
  rows: Rows
  next?: string
}

/** A part that is not there by then is lost. The next attempt goes on behind the ones that have arrived. */
const LOST_AFTER_MS = 60_000

/** A list as the server has sent it, part by part, the latest rows first. */
class SentList {
  readonly #path: string
  #parts: Part[] = []
  /** How many parts are as new as the latest refresh. The others only spare the way of what has not changed since. */
  #current = 0
  #busy: Promise<unknown> = Promise.resolve()
  #refresh: Promise<Answer<LoadedRows>> | undefined
  /** For whom it is: whoever has asked last. */
  #refreshedFor = loadInHand()

  constructor(path: string) {
    this.#path = path
  }

  /** Whoever asks while another refresh is still waiting shares that one: it will see the same. */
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

  /** What a screen has asked for ends with it, and takes along nothing that is to be printed or exported. */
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

  /** A row that has moved while the parts were on their way may have come twice. */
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
    // Asked for more of a list that is one of another year by now, the server begins anew.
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

/** The lists that were asked for last; the latest stands at the end. */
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
 * Loads a list anew: all of it where it is short, else at least so many of its latest rows. Of what has been loaded
 * before, only what has changed since then is on its way.
 */
export const loadList = (path: string, atLeast = 1, tell?: Tell): Promise<Answer<LoadedRows>> =>
  sentList(path).refresh(atLeast, tell)

/** Adds older rows to those that are there already, as far as they are not. */
export const extendList = (path: string, atLeast = Infinity, tell?: Tell): Promise<Answer<LoadedRows>> =>
  sentList(path).extend(atLeast, tell)

/** What all rows of a long list add up to, whether they have been loaded or not. */
export const loadTotals = <Totals extends Figures>(path: string): Promise<Answer<Totals>> =>
  callApi('GET', `tenant/${path}`, undefined, undefined, {
    'X-List-Version': 'none',
    'X-List-Part': 'totals',
  })
