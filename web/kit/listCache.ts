/**
 * Caches the long lists that dialogs offer again and again. Requests send the version of the cached list, and
 * the server answers with only the rows that have changed.
 */
import type { ListChanges, Piece } from '../../src/http/listChanges.ts'

/** The rows that the server sent last, and their version. */
export interface CachedList {
  version: string
  rows: readonly object[]
}

const CACHED_PATHS = /^tenant\/(products|customers|suppliers|accounts|employees(?:\/choices)?)(?=\?|$)/

const EMPTY_LIST: CachedList = { version: 'none', rows: [] }

const lists = new Map<string, CachedList>()

/**
 * The cached rows for a path, or an empty list that asks for all. Undefined for paths that are not cached.
 */
export function cachedList(path: string): CachedList | undefined {
  const name = listNameOf(path)
  return name ? (lists.get(name) ?? EMPTY_LIST) : undefined
}

export function cacheList(path: string, list: CachedList): void {
  const name = listNameOf(path)
  if (!name) return
  lists.set(name, list)
  const history = listHistories.get(name) ?? new ListHistory(name)
  listHistories.set(name, history)
  history.recordLoad(path, list.rows)
}

type CachedRow = { id?: unknown; is_active?: unknown; name?: unknown; name_ar?: unknown }

const rowNameOf = ({ name, name_ar }: CachedRow): unknown => name ?? name_ar

/** Records in which load each record of a list first appeared. */
export class ListHistory {
  readonly #name: string
  readonly #loads = new Map<unknown, number>()
  #load = 0
  /** The path of the last load. */
  path = ''

  constructor(name: string) {
    this.#name = name
  }

  recordLoad(path: string, rows: readonly CachedRow[]): void {
    this.path = path
    this.#load++
    for (const { id } of rows) if (!this.#loads.has(id)) this.#loads.set(id, this.#load)
  }

  has = ({ id }: CachedRow): boolean => this.#loads.has(id)

  /** The active records that appeared after all of these rows, and those rows that have been renamed. */
  addedSince(rows: readonly CachedRow[]): object[] {
    const latest = rows.reduce((load, { id }) => Math.max(load, this.#loads.get(id) ?? 0), 0)
    const names = new Map(rows.map((row) => [row.id, rowNameOf(row)]))
    const isNew = (row: CachedRow) =>
      names.has(row.id) ? names.get(row.id) !== rowNameOf(row) : (this.#loads.get(row.id) ?? 0) > latest
    return lists.get(this.#name)?.rows.filter((row: CachedRow) => (row.is_active ?? 1) && isNew(row)) ?? []
  }
}

const listHistories = new Map<string, ListHistory>()

/**
 * The history of the list that some rows come from, found by their first row, because a form may have
 * filtered the list.
 */
export const listHistoryOf = ([first]: readonly object[]): ListHistory | undefined =>
  first && listHistories.values().find((list) => list.has(first))

const listNameOf = (path: string): string | undefined => CACHED_PATHS.exec(path)?.[1]

/** Rebuilds a list from an answer that refers to unchanged rows by their position in the cached list. */
export const rebuildRows = (
  { pieces }: Pick<ListChanges, 'pieces'>,
  held: readonly object[] = [],
): object[] =>
  pieces.flatMap((piece: Piece<object>) =>
    Array.isArray(piece) ? held.slice(...(piece as [number, number])) : piece,
  )

/**
 * The full list for an answer that may hold only changes. Returns a copy, because callers may sort it or add
 * to it.
 */
export function applyListChanges(path: string, held: CachedList, data: unknown): unknown {
  const changes = data as ListChanges | null
  if (!changes?.pieces) return data
  const rows = rebuildRows(changes, held.rows)
  cacheList(path, { version: changes.version, rows })
  return [...rows]
}
