/** Where each list was left, so that it stands there again when its user comes back from another tab or screen. */
import { placeOf, returnTo, type ScrolledPlace } from '../refresh.ts'

interface Left {
  place: ScrolledPlace
  /** The search, order and year of the rows that were on screen. */
  selection: string | undefined
}

const left = new Map<string, Left>()

export const wasLeftScrolled = (list: string): boolean => (left.get(list)?.place.scrollTop ?? 0) > 0

/** Returns a table that has just been drawn to where its list was left, and notes from then on how far it is scrolled. */
export function keepPlace(list: string, table: HTMLElement): void {
  const { place, selection } = left.get(list) ?? {}
  if (place && selection === table.dataset.selection) {
    const goBack = () => returnTo(table, place)
    // A long table gets its whole height in a task of its own, and the rows that are scrolled to in the next frame.
    setTimeout(() => {
      goBack()
      requestAnimationFrame(() => setTimeout(goBack))
    })
  }
  table.addEventListener('scrollend', () => {
    if (table.isConnected) left.set(list, { place: placeOf(table), selection: table.dataset.selection })
  })
}
