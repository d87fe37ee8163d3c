import { hash } from 'node:crypto'
import { oneByOne } from './turns.ts'

/** A row that the page lacks, or the place of rows that it holds: from the first up to the one behind the last. */
export type Piece<Row> = Row | [from: number, end: number]

/** A list for a page that may hold an earlier state of it. */
export interface ListChanges<Row extends object = object> {
  version: string
  pieces: Piece<Row>[]
}

/** How many rows of all lists together are remembered; each takes some fifty bytes. */
const MOST_ROWS = 1_000_000

/** The digests of the rows of each list that has been sent, those of the latest at the end. */
const sent = new Map<string, readonly string[]>()
let rowsKept = 0

const digestOf = (text: string): string => hash('sha1', text, 'base64')

/**
 * Pages keep whole lists and load them anew after each change of the books. They name the version that they hold, and
 * get only the rows that differ from it, in the order of the new list. What counts is what a row says now: whichever
 * table a change came from, and whether rows were deleted or have left a filter, makes no difference here. A version
 * that is no longer remembered costs the whole list once more.
 */
export async function changesSince<Row extends object>(
  held: string,
  rows: readonly Row[],
): Promise<ListChanges<Row>> {
  const digests = await oneByOne(rows, (row) => digestOf(JSON.stringify(row)))
  const version = digestOf(digests.join())
  const known = version === held ? digests : (sent.get(held) ?? [])
  remember(version, digests)
  return { version, pieces: piecesOf(rows, digests, known) }
}

function piecesOf<Row>(
  rows: readonly Row[],
  digests: readonly string[],
  known: readonly string[],
): Piece<Row>[] {
  const places = new Map(known.map((digest, i) => [digest, i]))
  const pieces: Piece<Row>[] = []
  let run: [from: number, end: number] | undefined
  for (const [i, row] of rows.entries()) {
    const place = places.get(digests[i] as string)
    if (place !== undefined && place === run?.[1]) run[1]++
    else {
      run = place === undefined ? undefined : [place, place + 1]
      pieces.push(run ?? row)
    }
  }
  return pieces
}

function remember(version: string, digests: readonly string[]): void {
  forget(version)
  sent.set(version, digests)
  rowsKept += digests.length
  for (const oldest of sent.keys()) {
    if (rowsKept <= MOST_ROWS || oldest === version) return
    forget(oldest)
  }
}

function forget(version: string): void {
  rowsKept -= sent.get(version)?.length ?? 0
  sent.delete(version)
}
