import { hash } from 'node:crypto'
import type { LongList, Place } from '../db/longList.ts'
import type { Ctx } from './context.ts'
import { changesSince, type ListChanges } from './listChanges.ts'
import { inTurns, totalsOf } from './turns.ts'

/** Some rows of a long list, for a page that may hold an earlier state of them. */
export interface PartChanges extends ListChanges {
  /** Whether they are the first of the list, even if others were asked for: it is one of another year by now. */
  isFirst: boolean
  /** What the next part is asked for by. The last part has none. */
  next?: string
}

/** How many times the rows that are looked through at once. Whoever wants older rows, as a rule wants many of them. */
const FIRST = 2
const FURTHER = 10

/** Nobody waits longer for rows of which few are found. Then there are fewer in this part, or none. */
const MOST_MS = 300

/**
 * What a page asks for: the sums over the whole list, or some rows of it, the latest first. Whoever names other rows or
 * another order gets these as they are.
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
