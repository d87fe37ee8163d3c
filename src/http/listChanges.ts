/** Sends a list that a page already has as changes to its version. */
import { hash } from 'node:crypto'
import { mapInTurns } from './turns.ts'

/** Either a new row, or a range of rows that the page already has, by their indexes in its version. */
export type Piece<Row> = Row | [from: number, end: number]

/** A list as changes to the version that a page has. */
export interface ListChanges<Row extends object = object> {
  version: string
  pieces: Piece<Row>[]
}

/** The number of rows remembered across all lists. Each takes about fifty bytes. */
const MAX_ROWS = 1_000_000

/** The row digests of sent lists by version, the latest last. */
const digestsByVersion = new Map<string, readonly string[]>()
let rememberedRows = 0

const digestOf = (text: string): string => hash('sha1', text, 'base64')

/**
 * Pages keep whole lists and load them again after every change. They send the version that they have, and
 * get only the rows that differ from it. The rows are compared by their content, so the kind of change does
 * not matter: an edit, a deletion or a row that no longer matches a filter. If the version is no longer
 * remembered, the whole list is sent.
 */
export async function changesSince<Row extends object>(
  held: string,
  rows: readonly Row[],
): Promise<ListChanges<Row>> {
  const digests = await mapInTurns(rows, (row) => digestOf(JSON.stringify(row)))
  const version = digestOf(digests.join())
  const known = version === held ? digests : (digestsByVersion.get(held) ?? [])
  remember(version, digests)
  return { version, pieces: piecesOf(rows, digests, known) }
}

function piecesOf<Row>(
  rows: readonly Row[],
  digests: readonly string[],
  known: readonly string[],
): Piece<Row>[] {
  const positions = new Map(known.map((digest, i) => [digest, i]))
  const pieces: Piece<Row>[] = []
  let run: [from: number, end: number] | undefined
  for (const [i, row] of rows.entries()) {
    const position = positions.get(digests[i] as string)
    if (position !== undefined && position === run?.[1]) run[1]++
    else {
      run = position === undefined ? undefined : [position, position + 1]
      pieces.push(run ?? row)
    }
  }
  return pieces
}

function remember(version: string, digests: readonly string[]): void {
  forget(version)
  digestsByVersion.set(version, digests)
  rememberedRows += digests.length
  for (const oldest of digestsByVersion.keys()) {
    if (rememberedRows <= MAX_ROWS || oldest === version) return
    forget(oldest)
  }
}

function forget(version: string): void {
  rememberedRows -= digestsByVersion.get(version)?.length ?? 0
  digestsByVersion.delete(version)
}
