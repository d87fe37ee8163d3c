/** Finds records that colleagues have added or renamed while a form is open. */
import { callApi } from './api.ts'
import { runForLoad } from './latest.ts'
import { type ListHistory, listHistoryOf } from './listCache.ts'

/** The shortest time between two loads of a list: every typed letter without a match asks for one. */
const MIN_RELOAD_INTERVAL_MS = 3000

const reloads = new Map<string, { begunAt: number; done: Promise<unknown> }>()

function reload({ path }: ListHistory): Promise<unknown> {
  const latest = reloads.get(path)
  if (latest && performance.now() - latest.begunAt < MIN_RELOAD_INTERVAL_MS) return latest.done
  // Not tied to the search that started it: all pickers share this answer, even if that search is superseded.
  const done = runForLoad(undefined, () => callApi('GET', path))
  reloads.set(path, { begunAt: performance.now(), done })
  return done
}

/**
 * Reloads the list that these rows come from, and returns the rows added or renamed since. Rows that the form
 * had filtered out, such as archived products, stay out.
 */
export async function loadAddedRows<T extends object>(rows: readonly T[]): Promise<T[]> {
  const list = listHistoryOf(rows)
  if (!list) return []
  await reload(list)
  return list.addedSince(rows) as T[]
}
