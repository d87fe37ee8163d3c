import { noteFilters } from './filters.ts'

const newest = new WeakMap<object, symbol>()

/**
 * Drops answers that come too late. `slot` is what will be drawn into: an element, or the state of a screen, which then
 * names its `place`. What is typed into filters there from now on stays when `render` draws it anew.
 * Called before asking, it gives the test for after each await:
 *
 *     const isLatest = latest(view)
 *     const answer = await callApi<Entry[]>('GET', 'journal-entries')
 *     if (!isLatest()) return
 */
export function latest(slot: object, place: unknown = slot): () => boolean {
  const turn = Symbol()
  newest.set(slot, turn)
  if (typeof Element !== 'undefined' && place instanceof Element) noteFilters(place)
  return () => newest.get(slot) === turn
}
