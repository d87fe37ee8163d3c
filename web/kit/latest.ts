const newest = new WeakMap<object, symbol>()

/**
 * Drops answers that come too late. `slot` is what will be drawn into: an element, or the state of a screen.
 * Called before asking, it gives the test for after each await:
 *
 *     const isLatest = latest(view)
 *     const answer = await callApi<Entry[]>('GET', 'journal-entries')
 *     if (!isLatest()) return
 */
export function latest(slot: object): () => boolean {
  const turn = Symbol()
  newest.set(slot, turn)
  return () => newest.get(slot) === turn
}
