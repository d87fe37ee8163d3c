import { type Answer, act, failureCard, render } from '../../kit/index.ts'
import { extendList, type LoadedRows } from './loading.ts'

/**
 * Adds a marker below the latest rows of a list. When the user scrolls to it, `load` fetches older rows and
 * `draw` shows them, unless the list has been redrawn meanwhile.
 */
export function loadOlderOnScroll<T>(
  place: HTMLElement,
  load: () => Promise<Answer<T>>,
  draw: (loaded: T) => void,
) {
  const end = document.createElement('div')
  end.className = 'status-text'
  end.textContent = 'جارٍ تحميل باقي السجلات...'
  place.append(end)
  const fetchNext = async () => {
    const answer = await load()
    if (!end.isConnected) return
    if (answer.ok) draw(answer.data)
    else render(end, failureCard(answer, act('click', fetchNext)))
  }
  const observer = new IntersectionObserver(([seen]) => {
    if (!seen?.isIntersecting) return
    observer.disconnect()
    void fetchNext()
  })
  observer.observe(end)
}

/** Draws the loaded rows of a list into the element that scrolls it, and loads older rows on scrolling. */
export function drawWithOlderRows<Row>(
  place: HTMLElement,
  path: string,
  { rows, isWhole }: LoadedRows,
  draw: (rows: readonly Row[]) => void,
): void {
  draw(rows as readonly Row[])
  if (isWhole) return
  loadOlderOnScroll(
    place,
    () => extendList(path, rows.length + 1),
    (loaded) => drawWithOlderRows(place, path, loaded, draw),
  )
}
