/**
 * Loads lists in parts, the latest rows first, and afterwards only what has changed. Requests for the same
 * list run one after the other.
 */
import type { Figures } from '../../../src/db/longList.ts'
import type { ListChanges } from '../../../src/http/listChanges.ts'
import type { PartChanges } from '../../../src/http/listParts.ts'
import { type Answer, accepted, callApi, getCurrentLoad, refused, runForLoad } from '../../kit/index.ts'
import { cachedList, cacheList, rebuildRows } from '../../kit/listCache.ts'

type Rows = readonly object[]

/** The latest rows of a list, or all of them. */
export interface LoadedRows {
  rows: Rows
  isWhole: boolean
}

/** Reports the number of rows loaded so far. */
export type ReportProgress = (loaded: number) => void

type Load = ReturnType<typeof getCurrentLoad>

interface Part {
  version: string
  rows: Rows
  next?: string
}

/** The time limit for one part. A retry continues after the parts that have arrived. */
const PART_TIMEOUT_MS = 60_000

class ServerList {
  readonly #path: string
  #parts: Part[] = []
  /**
   * The number of parts loaded since the latest refresh. Later parts are outdated, but the server can refer
   * to their rows.
   */
  #refreshedParts = 0
  #queue: Promise<unknown> = Promise.resolve()
  #refresh: Promise<Answer<LoadedRows>> | undefined
  /** The load that the refresh belongs to: that of the latest caller. */
  #refreshedFor = getCurrentLoad()

  constructor(path: string) {
    this.#path = path
  }

  /** Callers share a refresh that has not started yet, because it will return the same rows. */
  refresh(atLeast: number, onProgress?: ReportProgress): Promise<Answer<LoadedRows>> {
    this.#refreshedFor = getCurrentLoad()
    this.#refresh ??= this.#enqueue(() => {
      this.#refresh = undefined
      this.#refreshedParts = 0
      return this.#load(this.#refreshedFor, atLeast, onProgress)
    })
    return this.#refresh
  }

  extend(atLeast: number, onProgress?: ReportProgress): Promise<Answer<LoadedRows>> {
    const callerLoad = getCurrentLoad()
    return this.#enqueue(() => this.#load(callerLoad, atLeast, onProgress))
  }

  #enqueue<T>(load: () => Promise<T>): Promise<T> {
    const loading = this.#queue.then(load)
    this.#queue = loading.catch(() => {})
    return loading
  }

  /**
   * The requests belong to the caller's load: if its screen is left, they are aborted, but not those for a
   * print or export.
   */
  async #load(callerLoad: Load, atLeast: number, onProgress?: ReportProgress): Promise<Answer<LoadedRows>> {
    while (!this.#isWhole && this.#rowCount < Math.max(1, atLeast)) {
      if (this.#refreshedParts > 0) onProgress?.(this.#rowCount)
      const failure = await this.#loadPart(callerLoad)
      if (failure) return failure
    }
    if (this.#isWhole) this.#parts.length = this.#refreshedParts
    return accepted({ rows: this.#rows, isWhole: this.#isWhole })
  }

  get #isWhole(): boolean {
    const last = this.#parts[this.#refreshedParts - 1]
    return last !== undefined && !last.next
  }

  get #rowCount(): number {
    return this.#parts.slice(0, this.#refreshedParts).reduce((count, { rows }) => count + rows.length, 0)
  }

  /** Rows may appear in two parts if they moved while the parts were loading. Only the first is kept. */
  get #rows(): Rows {
    const [first, ...others] = this.#parts.slice(0, this.#refreshedParts)
    if (!first || others.length === 0) return first?.rows ?? []
    const rows = new Map<unknown, object>()
    for (const part of [first, ...others])
      for (const row of part.rows) {
        const id = 'id' in row ? row.id : row
        if (!rows.has(id)) rows.set(id, row)
      }
    return [...rows.values()]
  }

  async #loadPart(callerLoad: Load): Promise<Answer<never> | undefined> {
    const path = `tenant/${this.#path}`
    const known = this.#parts[this.#refreshedParts] ?? cachedList(path)
    const after = this.#parts[this.#refreshedParts - 1]?.next
    const headers = { 'X-List-Version': known?.version ?? 'none', ...(after && { 'X-List-Part': after }) }
    const timeout = AbortSignal.timeout(PART_TIMEOUT_MS)
    const answer = await runForLoad(callerLoad, () =>
      callApi<PartChanges | ListChanges | Rows>('GET', path, undefined, timeout, headers),
    )
    if (!answer.ok) return answer
    const { data } = answer
    if (!data || !('pieces' in data)) {
      if (!Array.isArray(data)) return refused('وصل من الخادم رد بلا قائمة.', 'NO_LIST')
      this.#parts = [{ version: 'none', rows: data }]
      this.#refreshedParts = 1
      return undefined
    }
    // If the company has switched to another year meanwhile, the server starts again from the first part.
    if ('isFirst' in data && data.isFirst) this.#refreshedParts = 0
    const rows = rebuildRows(data, known?.rows)
    cacheList(path, { version: data.version, rows })
    this.#parts[this.#refreshedParts++] = {
      version: data.version,
      rows,
      next: 'next' in data ? data.next : undefined,
    }
    return undefined
  }
}

/** The lists requested last, the latest at the end. */
const serverLists = new Map<string, ServerList>()
const MAX_LISTS = 20

function serverListAt(path: string): ServerList {
  const list = serverLists.get(path) ?? new ServerList(path)
  serverLists.delete(path)
  serverLists.set(path, list)
  const [oldest] = serverLists.keys()
  if (serverLists.size > MAX_LISTS && oldest !== undefined) serverLists.delete(oldest)
  return list
}

/**
 * Loads a list again: all rows if it is short, else at least `atLeast` of the latest. Only changes since the
 * last load are transferred.
 */
export const loadList = (
  path: string,
  atLeast = 1,
  onProgress?: ReportProgress,
): Promise<Answer<LoadedRows>> => serverListAt(path).refresh(atLeast, onProgress)

/** Loads older rows in addition to those already loaded. */
export const extendList = (
  path: string,
  atLeast = Infinity,
  onProgress?: ReportProgress,
): Promise<Answer<LoadedRows>> => serverListAt(path).extend(atLeast, onProgress)

/** The count and sums over all rows of a long list, whether loaded or not. */
export const loadTotals = <Totals extends Figures>(path: string): Promise<Answer<Totals>> =>
  callApi('GET', `tenant/${path}`, undefined, undefined, {
    'X-List-Version': 'none',
    'X-List-Part': 'totals',
  })
