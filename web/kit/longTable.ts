import { keepFocus } from './focus.ts'
import { type Html, html, render } from './html.ts'

/** The number of rows that are drawn at once, more than a window shows. */
const ROWS_PER_BLOCK = 100
/** How far beyond the visible part rows are drawn, so that scrolling shows no gap. */
const PRERENDER_MARGIN = '1000px'

export interface LongTable<Row> {
  rows: readonly Row[]
  /** The whole table with these rows. */
  drawTable(rows: readonly Row[]): Html
  drawRow(row: Row): Html
}

/**
 * Draws a table of any length into the element that scrolls it, and keeps the scroll position. Rows are
 * grouped in blocks, and only blocks near the visible part are drawn, because browsers need seconds to draw
 * or remove thousands of rows.
 */
export function renderTable<Row>(place: Element, table: LongTable<Row>): void {
  keepFocus(place, () => drawTable(place, table))
}

function drawTable<Row>(place: Element, table: LongTable<Row>): void {
  const { scrollTop } = place
  render(place, table.drawTable(table.rows.slice(0, ROWS_PER_BLOCK)))
  if (table.rows.length <= ROWS_PER_BLOCK) return
  const drawn = place.querySelector('table')
  // At the top, show the first block before spending time on the others.
  if (scrollTop === 0) setTimeout(() => place.querySelector('table') === drawn && addBlocks(place, table))
  else {
    addBlocks(place, table, scrollTop)
    place.scrollTop = scrollTop
  }
}

function addBlocks<Row>(place: Element, { rows, drawRow }: LongTable<Row>, scrollTop = 0): void {
  const table = place.querySelector('table') as HTMLTableElement
  const first = table.tBodies[0] as HTMLTableSectionElement
  const height = first.offsetHeight
  fixColumnWidths(table)

  const drawn = new Set<Element>([first])
  const draw = (body: Element) => {
    const start = ROWS_PER_BLOCK * [...table.tBodies].indexOf(body as HTMLTableSectionElement)
    render(body, html`${rows.slice(start, start + ROWS_PER_BLOCK).map(drawRow)}`)
    drawn.add(body)
  }
  const removal = new AbortController()
  const observer = new IntersectionObserver(
    (changes) => {
      if (!table.isConnected) {
        removal.abort()
        return observer.disconnect()
      }
      for (const { target, isIntersecting, boundingClientRect } of changes) {
        if (isIntersecting && !drawn.has(target)) draw(target)
        if (isIntersecting || target.contains(document.activeElement)) continue
        render(target, gapRow(boundingClientRect.height))
        drawn.delete(target)
      }
    },
    { rootMargin: PRERENDER_MARGIN, scrollMargin: PRERENDER_MARGIN },
  )
  // Printing needs all rows.
  const drawAll = () => [...table.tBodies].filter((body) => !drawn.has(body)).forEach(draw)
  addEventListener('beforeprint', drawAll, { signal: removal.signal })
  observer.observe(first)
  for (let start = ROWS_PER_BLOCK; start < rows.length; start += ROWS_PER_BLOCK) {
    const body = table.createTBody()
    const isSeen = Math.abs(start / ROWS_PER_BLOCK - scrollTop / height) < 1
    if (isSeen) draw(body)
    else render(body, gapRow((height * Math.min(ROWS_PER_BLOCK, rows.length - start)) / ROWS_PER_BLOCK))
    observer.observe(body)
  }
}

/** An empty row of the same height as the rows that are not drawn, to keep the scroll bar correct. */
const gapRow = (height: number): Html => html`<tr class="table-gap" style="block-size: ${height}px"></tr>`

/**
 * Fixes the column widths, which would otherwise change with each block. They need fractions of a pixel:
 * rounded widths would lay out all rows again.
 */
function fixColumnWidths(table: HTMLTableElement): void {
  const headings = [...(table.tHead?.rows[0]?.cells ?? [])]
  const widthOf = (element: Element) => element.getBoundingClientRect().width
  const whole = widthOf(table)
  const shares = headings.map((heading) => (100 * widthOf(heading)) / whole)
  for (const [i, heading] of headings.entries()) heading.style.inlineSize = `${shares[i]}%`
}
