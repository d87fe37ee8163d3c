/**
 * Caches the long lists that dialogs offer again and again. Requests send the version of the cached list, and
 * the server answers with only the rows that have changed.
 */
import type { ListChanges, Piece } from '../../src/http/listChanges.ts'

/** The rows that the server sent last, and their version. */
export interface HeldList {
  version: string
  rows: readonly object[]
}

const OFTEN_OFFERED = /^tenant\/(products|customers|suppliers|accounts|employees(?:\/choices)?)(?=\?|$)/

const NOTHING: HeldList = { version: 'none', rows: [] }

const lists = new Map<string, HeldList>()

/**
 * The cached rows for a path, or an empty list that asks for all. Undefined for paths that are not cached.
 */
export function heldList(path: string): HeldList | undefined {
  const name = nameOf(path)
  return name ? (lists.get(name) ?? NOTHING) : undefined
}

export function holdList(path: string, list: HeldList): void {
  const name = nameOf(path)
  if (!name) return
  lists.set(name, list)
  const arrived = arrivedLists.get(name) ?? new ArrivedList(name)
  arrivedLists.set(name, arrived)
  arrived.note(path, list.rows)
}

type HeldRow = { id?: unknown; is_active?: unknown; name?: unknown; name_ar?: unknown }

const nameIn = ({ name, name_ar }: HeldRow): unknown => name ?? name_ar

/** Records in which load each record of a list first appeared. */
export class ArrivedList {
  readonly #name: string
  readonly #loads = new Map<unknown, number>()
  #load = 0
  /** The path of the last load. */
  path = ''

  constructor(name: string) {
    this.#name = name
  }

  note(path: string, rows: readonly HeldRow[]): void {
    this.path = path
    this.#load++
    for (const { id } of rows) if (!this.#loads.has(id)) this.#loads.set(id, this.#load)
  }

  has = ({ id }: HeldRow): boolean => this.#loads.has(id)

  /** The active records that appeared after all of these rows, and those rows that have been renamed. */
  addedSince(rows: readonly HeldRow[]): object[] {
    const latest = rows.reduce((load, { id }) => Math.max(load, this.#loads.get(id) ?? 0), 0)
    const names = new Map(rows.map((row) => [row.id, nameIn(row)]))
    const isNew = (row: HeldRow) =>
      names.has(row.id) ? names.get(row.id) !== nameIn(row) : (this.#loads.get(row.id) ?? 0) > latest
    return lists.get(this.#name)?.rows.filter((row: HeldRow) => (row.is_active ?? 1) && isNew(row)) ?? []
  }
}

const arrivedLists = new Map<string, ArrivedList>()

/**
 * The history of the list that some rows come from, found by their first row, because a form may have
 * filtered the list.
 */
export const arrivedList = ([first]: readonly object[]): ArrivedList | undefined =>
  first && arrivedLists.values().find((list) => list.has(first))

const nameOf = (path: string): string | undefined => OFTEN_OFFERED.exec(path)?.[1]

/** Rebuilds a list from an answer that refers to unchanged rows by their position in the cached list. */
export const rowsFrom = ({ pieces }: Pick<ListChanges, 'pieces'>, held: readonly object[] = []): object[] =>
  pieces.flatMap((piece: Piece<object>) =>
    Array.isArray(piece) ? held.slice(...(piece as [number, number])) : piece,
  )

/**
 * The full list for an answer that may hold only changes. Returns a copy, because callers may sort it or add
 * to it.
 */
export function completed(path: string, held: HeldList, data: unknown): unknown {
  const changes = data as ListChanges | null
  if (!changes?.pieces) return data
  const rows = rowsFrom(changes, held.rows)
  holdList(path, { version: changes.version, rows })
  return [...rows]
}
