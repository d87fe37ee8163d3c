/**
 * Remembers the scroll position of each list, to restore it when the user returns from another tab or screen.
 */
import { placeOf, returnTo, type ScrolledPlace } from '../refresh.ts'

interface Left {
  place: ScrolledPlace
  /** The search, order and year at that time. */
  selection: string | undefined
}

const left = new Map<string, Left>()

export const wasLeftScrolled = (list: string): boolean => (left.get(list)?.place.scrollTop ?? 0) > 0

/** Restores the scroll position of a table that has just been drawn, and records it from then on. */
export function keepPlace(list: string, table: HTMLElement): void {
  const { place, selection } = left.get(list) ?? {}
  if (place && selection === table.dataset.selection) {
    const goBack = () => returnTo(table, place)
    // A long table gets its full height in a separate task, and the rows at that position in the next frame.
    setTimeout(() => {
      goBack()
      requestAnimationFrame(() => setTimeout(goBack))
    })
  }
  table.addEventListener('scrollend', () => {
    if (table.isConnected) left.set(list, { place: placeOf(table), selection: table.dataset.selection })
  })
}
