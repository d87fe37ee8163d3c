import { hash } from 'node:crypto'
import type { Cursor, LongList } from '../db/longList.ts'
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
const FIRST_PART_SIZE = 2
const NEXT_PART_SIZE = 10

/** Ends a part after this time, even if few or no matching rows were found. */
const MAX_PART_MS = 300

/**
 * Sends what the page asks for: the totals of a long list, or a part of it. Lists with a limit or in another
 * order are sent as they are.
 */
export function requestedPart({ req }: Ctx, list: LongList, held: string): unknown {
  const asked = req.headers['x-list-part']
  if (asked === 'totals') return totalsOf(list)
  return list.canBeReadInParts ? partOf(list, held, parseCursor(list, asked)) : list
}

async function partOf(list: LongList, held: string, after: Cursor | undefined): Promise<PartChanges> {
  const start = performance.now()
  const rows: object[] = []
  let next: Cursor | undefined
  for await (const part of inTurns(list.parts(after))) {
    rows.push(...part.rows)
    next = part.next
    const found = rows.length / list.size
    if (
      found >= (after ? NEXT_PART_SIZE : FIRST_PART_SIZE) ||
      (found < FIRST_PART_SIZE && performance.now() - start > MAX_PART_MS)
    )
      break
  }
  return { ...(await changesSince(held, rows)), isFirst: !after, next: next && cursorText(list, next) }
}

const scopeOf = (list: LongList): string => hash('sha1', list.scope, 'base64url')

const cursorText = (list: LongList, { value, row }: Cursor): string =>
  encodeURIComponent(JSON.stringify([scopeOf(list), value, row]))

function parseCursor(list: LongList, name: unknown): Cursor | undefined {
  try {
    const [scope, value, row] = JSON.parse(decodeURIComponent(String(name)))
    return scope === scopeOf(list) && typeof value === 'string' && Number.isSafeInteger(row)
      ? { value, row }
      : undefined
  } catch {
    return undefined
  }
}
