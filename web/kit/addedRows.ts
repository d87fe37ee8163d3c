/** Records that colleagues add or rename while a form is open. */
import { callApi } from './api.ts'
import { type ArrivedList, arrivedList } from './heldLists.ts'
import { onBehalfOf } from './latest.ts'

/** The least time between two loads of a list: each typed letter that finds nothing asks for one. */
const FRESH_MS = 3000

const reloads = new Map<string, { begunAt: number; done: Promise<unknown> }>()

function reload({ path }: ArrivedList): Promise<unknown> {
  const latest = reloads.get(path)
  if (latest && performance.now() - latest.begunAt < FRESH_MS) return latest.done
  // All pickers wait for the same answer, also when the search that has asked for it was overtaken.
  const done = onBehalfOf(undefined, () => callApi('GET', path))
  reloads.set(path, { begunAt: performance.now(), done })
  return done
}

/**
 * Loads the list once more that these rows come from, and gives what was added to it or renamed since. Rows that a form has left
 * out, such as archived products, were there before and stay out.
 */
export async function loadAddedRows<T extends object>(rows: readonly T[]): Promise<T[]> {
  const list = arrivedList(rows)
  if (!list) return []
  await reload(list)
  return list.addedSince(rows) as T[]
}
