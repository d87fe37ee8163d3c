/**
 * Remembers the scroll position of each list, to restore it when the user returns from another tab or screen.
 */
import { restoreScrollPosition, type ScrollPosition, scrollPositionOf } from '../refresh.ts'

interface LeftPosition {
  position: ScrollPosition
  /** The search, order and year at that time. */
  selection: string | undefined
}

const leftPositions = new Map<string, LeftPosition>()

export const wasLeftScrolled = (list: string): boolean =>
  (leftPositions.get(list)?.position.scrollTop ?? 0) > 0

/** Restores the scroll position of a table that has just been drawn, and records it from then on. */
export function keepScrollPosition(list: string, table: HTMLElement): void {
  const { position, selection } = leftPositions.get(list) ?? {}
  if (position && selection === table.dataset.selection) {
    const goBack = () => restoreScrollPosition(table, position)
    // A long table gets its full height in a separate task, and the rows at that position in the next frame.
    setTimeout(() => {
      goBack()
      requestAnimationFrame(() => setTimeout(goBack))
    })
  }
  table.addEventListener('scrollend', () => {
    if (table.isConnected)
      leftPositions.set(list, { position: scrollPositionOf(table), selection: table.dataset.selection })
  })
}
