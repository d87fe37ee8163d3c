/**
 * Runs long work in steps, because the server has a single thread: between two steps, other requests are
 * handled. `requestScheduling.ts` decides whose step is next.
 */
import { setImmediate as nextEventLoopTurn } from 'node:timers/promises'
import { db } from '../db/connections.ts'
import type { Figures, LongList } from '../db/longList.ts'
import { Refusal } from './refusal.ts'
import { currentReadRequest } from './requestScheduling.ts'

/**
 * Runs long work step by step, and lets other requests be handled in between. Throws if the database is
 * replaced or the client disconnects meanwhile.
 */
export async function* inTurns<Step>(steps: Iterable<Step>): AsyncGenerator<Step> {
  const { signal } = db.getDatabase().closing
  const reading = currentReadRequest()
  for (const step of steps) {
    yield step
    await (reading ? reading.nextTurn() : nextEventLoopTurn())
    reading?.assertConnected()
    if (signal.aborted)
      throw new Refusal('استُبدلت قاعدة البيانات أثناء القراءة. أعد المحاولة.', {
        status: 503,
        code: 'DATABASE_GONE',
      })
  }
}

/** Collects items that each take time, and lets other requests be handled in between. */
export const collectInTurns = <Item>(items: Iterable<Item>): Promise<Item[]> =>
  flatMapInTurns(items, (item) => [item])

/** Lets other requests be handled. */
export const yieldToOthers = (): Promise<unknown> => collectInTurns([])

/** Maps items one by one, and lets other requests be handled in between. */
export const mapInTurns = <Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Result,
): Promise<Result[]> => collectInTurns(items.values().map(work))

/**
 * Like `flatMap`, but lets other requests be handled in between. If many results accumulate, the request may
 * have to wait for a slot: see `requestScheduling.ts`.
 */
export async function flatMapInTurns<Item, Found>(
  items: Iterable<Item>,
  find: (item: Item) => readonly Found[],
): Promise<Found[]> {
  const reading = currentReadRequest()
  const all: Found[] = []
  for await (const some of inTurns(inPortions(Iterator.from(items).map(find)))) {
    const before = all.length
    for (const found of some) for (const one of found) all.push(one)
    reading?.addRows(all.length - before)
  }
  return all
}

/** Reads a whole list into memory. */
export const readAll = <Row extends object>(list: LongList<Row>): Promise<Row[]> =>
  flatMapInTurns(list.parts(), ({ rows }) => rows)

/**
 * How long other requests have to wait, apart from the time of a single item. Letting them in after each item
 * would take longer than many items do.
 */
const PORTION_MS = 5

function* inPortions<Item>(items: Iterable<Item>): Generator<Item[]> {
  let portion: Item[] = []
  let begun = performance.now()
  for (const item of items) {
    portion.push(item)
    if (performance.now() - begun < PORTION_MS) continue
    yield portion
    portion = []
    begun = performance.now()
  }
  yield portion
}

/** The totals over all rows of a list. */
export const totalsOf = async (list: LongList): Promise<Figures> => ({
  count: 0,
  ...(await sumInTurns(list.figures())),
})

/** Adds up totals that each take time to compute. */
export async function sumInTurns(parts: Iterable<Figures>): Promise<Figures> {
  const totals: Record<string, number> = {}
  for await (const figures of inTurns(parts))
    for (const [name, figure] of Object.entries(figures)) totals[name] = (totals[name] ?? 0) + figure
  return totals
}
