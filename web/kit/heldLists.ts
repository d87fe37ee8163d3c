import type { ListChanges, Piece } from '../../src/http/listChanges.ts'

/** A list as the server has sent it last, by whose version it knows what the page holds. */
export interface HeldList {
  version: string
  rows: readonly object[]
}

/** They are long, and dialogs offer them again and again. */
const OFTEN_OFFERED = /^tenant\/(products|customers|suppliers|accounts|employees(?:\/choices)?)(?=\?|$)/

const NOTHING: HeldList = { version: 'none', rows: [] }

const lists = new Map<string, HeldList>()

/** What the page holds of a list that dialogs offer, whoever has loaded it; undefined for all other paths. */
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

/** Remembers which load of a list has first brought each of its records. */
class ArrivedList {
  readonly #name: string
  readonly #loads = new Map<unknown, number>()
  #load = 0
  /** Where it was loaded from last. */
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

  /** The records in use that have come later than all of these, and those of them that have another name by now. */
  addedSince(rows: readonly HeldRow[]): object[] {
    const latest = rows.reduce((load, { id }) => Math.max(load, this.#loads.get(id) ?? 0), 0)
    const names = new Map(rows.map((row) => [row.id, nameIn(row)]))
    const isNew = (row: HeldRow) =>
      names.has(row.id) ? names.get(row.id) !== nameIn(row) : (this.#loads.get(row.id) ?? 0) > latest
    return lists.get(this.#name)?.rows.filter((row: HeldRow) => (row.is_active ?? 1) && isNew(row)) ?? []
  }
}

export type { ArrivedList }

const arrivedLists = new Map<string, ArrivedList>()

/** The list that some rows come from, also where a form has left out others. */
export const arrivedList = ([first]: readonly object[]): ArrivedList | undefined =>
  first && arrivedLists.values().find((list) => list.has(first))

const nameOf = (path: string): string | undefined => OFTEN_OFFERED.exec(path)?.[1]

/** The rows of a list of which only those have come that the page did not hold. */
export const rowsFrom = ({ pieces }: Pick<ListChanges, 'pieces'>, held: readonly object[] = []): object[] =>
  pieces.flatMap((piece: Piece<object>) =>
    Array.isArray(piece) ? held.slice(...(piece as [number, number])) : piece,
  )

/** An answer with all rows. Whoever has asked may add to them or sort them. */
export function completed(path: string, held: HeldList, data: unknown): unknown {
  const changes = data as ListChanges | null
  if (!changes?.pieces) return data
  const rows = rowsFrom(changes, held.rows)
  holdList(path, { version: changes.version, rows })
  return [...rows]
}
