import { setImmediate as othersServed } from 'node:timers/promises'
import { db } from '../db/connections.ts'
import type { Figures, LongList } from '../db/longList.ts'
import { Refusal } from './refusal.ts'
import { currentReading } from './underWay.ts'

/**
 * Does long work step by step, and serves others in between. It ends with the database that it reads and, where it is
 * there to answer somebody, with his connection.
 */
export async function* inTurns<Step>(steps: Iterable<Step>): AsyncGenerator<Step> {
  const { signal } = db.getDatabase().closing
  const reading = currentReading()
  for (const step of steps) {
    yield step
    await (reading ? reading.nextTurn() : othersServed())
    reading?.assertHeard()
    if (signal.aborted)
      throw new Refusal('استُبدلت قاعدة البيانات أثناء القراءة. أعد المحاولة.', {
        status: 503,
        code: 'DATABASE_GONE',
      })
  }
}

/** Gathers what takes its time to come, and serves others in between. */
export const gathered = <Item>(items: Iterable<Item>): Promise<Item[]> =>
  findOneByOne(items, (item) => [item])

/** Serves others between two pieces of work that each take their time. */
export const letOthersIn = (): Promise<unknown> => gathered([])

/** Does the same with each item, and serves others in between. */
export const oneByOne = <Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Result,
): Promise<Result[]> => gathered(items.values().map(work))

/**
 * Finds what there is for each item, be it nothing or much, and serves others in between. Whoever finds much has to wait
 * for a place.
 */
export async function findOneByOne<Item, Found>(
  items: Iterable<Item>,
  find: (item: Item) => readonly Found[],
): Promise<Found[]> {
  const reading = currentReading()
  const all: Found[] = []
  for await (const some of inTurns(inPortions(Iterator.from(items).map(find)))) {
    const before = all.length
    for (const found of some) for (const one of found) all.push(one)
    reading?.gather(all.length - before)
  }
  return all
}

/** All rows of a list, for whoever has to know them all before he can say anything. */
export const allOf = <Row extends object>(list: LongList<Row>): Promise<Row[]> =>
  findOneByOne(list.parts(), ({ rows }) => rows)

/** So long others wait, besides the item that is just coming. To ask for them after each would take longer than many items. */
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

/** What all rows of a list add up to. */
export const totalsOf = async (list: LongList): Promise<Figures> => ({
  count: 0,
  ...(await addedUp(list.figures())),
})

/** Adds up figures that each take their time. */
export async function addedUp(parts: Iterable<Figures>): Promise<Figures> {
  const totals: Record<string, number> = {}
  for await (const figures of inTurns(parts))
    for (const [name, figure] of Object.entries(figures)) totals[name] = (totals[name] ?? 0) + figure
  return totals
}
