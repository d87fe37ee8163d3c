import type { ListChanges, Piece } from '../../src/http/listChanges.ts'

/** A list as the server has sent it last, by whose version it knows what the page holds. */
export interface HeldList {
  version: string
  rows: readonly object[]
}

/** They are long, and dialogs offer them again and again. */
const OFTEN_OFFERED = /^tenant\/(products|customers|suppliers|accounts)(?=\?|$)/

const NOTHING: HeldList = { version: 'none', rows: [] }

const lists = new Map<string, HeldList>()

/** What the page holds of a list that dialogs offer, whoever has loaded it; undefined for all other paths. */
export function heldList(path: string): HeldList | undefined {
  const name = nameOf(path)
  return name ? (lists.get(name) ?? NOTHING) : undefined
}

export function holdList(path: string, list: HeldList): void {
  const name = nameOf(path)
  if (name) lists.set(name, list)
}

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
