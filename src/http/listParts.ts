import { hash } from 'node:crypto'
import type { LongList, Place } from '../db/longList.ts'
import type { Ctx } from './context.ts'
import { changesSince, type ListChanges } from './listChanges.ts'
import { inTurns, totalsOf } from './turns.ts'

/** A part of a long list as changes to what the page has. */
export interface PartChanges extends ListChanges {
  /**
   * Whether this is the first part of the list. Also true if a later part was requested, but the list
   * now shows another year.
   */
  isFirst: boolean
  /** The position from which to request the next part. Missing in the last part. */
  next?: string
}

/**
 * The size of a part, as a multiple of `LongList.size`. Users who load more than the first part
 * usually want many rows.
 */
const FIRST = 2
const FURTHER = 10

/** Ends a part after this time, even if few or no matching rows were found. */
const MOST_MS = 300

/**
 * Sends what the page asks for: the totals of a long list, or a part of it. Lists with a limit or in another
 * order are sent as they are.
 */
export function partAskedFor({ req }: Ctx, list: LongList, held: string): unknown {
  const asked = req.headers['x-list-part']
  if (asked === 'totals') return totalsOf(list)
  return list.isWhole ? partOf(list, held, placeIn(list, asked)) : list
}

async function partOf(list: LongList, held: string, after: Place | undefined): Promise<PartChanges> {
  const start = performance.now()
  const rows: object[] = []
  let next: Place | undefined
  for await (const part of inTurns(list.parts(after))) {
    rows.push(...part.rows)
    next = part.next
    const found = rows.length / list.size
    if (found >= (after ? FURTHER : FIRST) || (found < FIRST && performance.now() - start > MOST_MS)) break
  }
  return { ...(await changesSince(held, rows)), isFirst: !after, next: next && nameOf(list, next) }
}

const scopeOf = (list: LongList): string => hash('sha1', list.scope, 'base64url')

const nameOf = (list: LongList, { value, row }: Place): string =>
  encodeURIComponent(JSON.stringify([scopeOf(list), value, row]))

function placeIn(list: LongList, name: unknown): Place | undefined {
  try {
    const [scope, value, row] = JSON.parse(decodeURIComponent(String(name)))
    return scope === scopeOf(list) && typeof value === 'string' && Number.isSafeInteger(row)
      ? { value, row }
      : undefined
  } catch {
    return undefined
  }
}
