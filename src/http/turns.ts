import { setImmediate as othersServed } from 'node:timers/promises'
import { db } from '../db/connections.ts'
import type { Figures, LongList } from '../db/longList.ts'
import { Refusal } from './refusal.ts'

/** Does long work step by step, and serves others in between. It ends with the database that it reads. */
export async function* inTurns<Step>(steps: Iterable<Step>): AsyncGenerator<Step> {
  const { signal } = db.getDatabase().closing
  for (const step of steps) {
    yield step
    await othersServed()
    if (signal.aborted)
      throw new Refusal('استُبدلت قاعدة البيانات أثناء القراءة. أعد المحاولة.', {
        status: 503,
        code: 'DATABASE_GONE',
      })
  }
}

/** Gathers what takes its time to come, and serves others in between. */
export async function gathered<Item>(items: Iterable<Item>): Promise<Item[]> {
  const all: Item[] = []
  for await (const some of inTurns(inPortions(items, 300))) all.push(...some)
  return all
}

/** Does the same with each item, and serves others in between. */
export async function oneByOne<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Result,
): Promise<Result[]> {
  const results: Result[] = []
  for await (const result of inTurns(items.values().map(work))) results.push(result)
  return results
}

/** All rows of a list, for whoever has to know them all before he can say anything. */
export async function allOf<Row extends object>(list: LongList<Row>): Promise<Row[]> {
  const all: Row[] = []
  for await (const { rows } of inTurns(list.parts())) all.push(...rows)
  return all
}

function* inPortions<Item>(items: Iterable<Item>, most: number): Generator<Item[]> {
  let portion: Item[] = []
  for (const item of items) {
    portion.push(item)
    if (portion.length < most) continue
    yield portion
    portion = []
  }
  yield portion
}

/** What all rows of a list add up to. */
export async function totalsOf(list: LongList): Promise<Figures> {
  const totals: Record<string, number> = { count: 0 }
  for await (const figures of inTurns(list.figures()))
    for (const [name, figure] of Object.entries(figures)) totals[name] = (totals[name] ?? 0) + figure
  return totals
}
