/**
 * Two rules for all papers: what is wider than its sheet is set smaller or turned, and never cut; and what ends a paper
 * never stands on a sheet by itself. This runs inside the document, which may have a process of its own, and so knows
 * nothing but what stands in it.
 */
export function fitToSheet(): void {
  /** Upright text that would get smaller than this is easier to read on a sheet that lies on its side. */
  const smallestUpright = 0.85
  /** A printer may set text a little larger than a screen does. */
  const spare = 0.98
  /** So many rows of a table go along with what ends the paper below it. */
  const lastRows = 3

  const { body, head, styleSheets } = document
  const pages = [...styleSheets]
    .flatMap(({ cssRules }) => [...cssRules])
    .filter((rule) => rule instanceof CSSPageRule)
  const ruled = (property: string) =>
    pages.map(({ style }) => style.getPropertyValue(property)).findLast((value) => value !== '')
  /** What is left of a sheet between its margins. It is measured beside the paper, which need not be laid out for it. */
  const probe = document.createElement('div')
  const roomOn = (width: string, height: string) => {
    probe.style.width = `calc((${width} - ${ruled('margin-left')} - ${ruled('margin-right')}) * ${spare})`
    probe.style.height = `calc(${height} - ${ruled('margin-top')} - ${ruled('margin-bottom')})`
    return { width: probe.offsetWidth, height: probe.offsetHeight }
  }
  body.after(probe)
  body.style.display = 'none'
  const [upright, across] = [roomOn('210mm', '297mm'), roomOn('297mm', '210mm')]
  body.style.display = ''
  probe.remove()

  // To lay out tens of thousands of rows takes a while, so it is done once where they fit.
  const isUpright = !ruled('size')?.includes('landscape')
  body.style.width = `${(isUpright ? upright : across).width}px`
  const needed = body.scrollWidth
  const isTurned = isUpright && upright.width / needed < smallestUpright
  const sheet = isUpright && !isTurned ? upright : across
  if (isTurned) head.insertAdjacentHTML('beforeend', '<style>@page { size: A4 landscape; }</style>')
  if (needed > sheet.width) body.style.zoom = String(sheet.width / needed)
  if (isTurned || needed > sheet.width) body.style.width = `${Math.max(needed, sheet.width)}px`
  keepLastRows()
  body.style.width = ''

  /** Browsers see to it themselves only on the sheet on which the table begins. Where that is not the first, nobody does. */
  function keepLastRows(): void {
    const table = [...body.querySelectorAll<HTMLTableElement>('table:has(+ :not(script))')].at(-1)
    if (!table) return
    const [paper, { top, bottom }] = [body.getBoundingClientRect(), table.getBoundingClientRect()]
    // Browsers differ in whether they measure what is set smaller as it looks.
    const height = sheet.height * (paper.width / sheet.width)
    if (top - paper.top > height) return
    const heightOf = (part: Element | null) => part?.getBoundingClientRect().height ?? 0
    const [headings, sums] = [heightOf(table.tHead), heightOf(table.tFoot)]
    const rows = [...table.tBodies].flatMap((section) => [...section.rows])
    // Headings and sums come again on each sheet, and a row is never parted.
    let used = top - paper.top + headings
    let onLastSheet = 0
    for (const row of rows) {
      const taken = heightOf(row)
      const isFull = used + taken + sums > height
      used = taken + (isFull ? headings : used)
      onLastSheet = isFull ? 1 : onLastSheet + 1
    }
    const isParted = onLastSheet < lastRows || used + sums + paper.bottom - bottom > height * spare
    if (isParted && rows.length > lastRows) rows.at(-lastRows)?.style.setProperty('break-before', 'page')
  }
}
