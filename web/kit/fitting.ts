/**
 * Fits a printed document to its sheets: content wider than the sheet is scaled down or printed in landscape,
 * never cut, and the end of the document is never alone on the last sheet.
 * This function is embedded in the document as text, so it can't use anything declared outside it.
 */
export function fitToSheet(): void {
  /** If portrait needs a smaller scale than this, landscape is easier to read. */
  const minPortraitScale = 0.85
  /** The share of the sheet that is used, because printers may set text slightly larger than screens do. */
  const usableShare = 0.98
  /** The number of table rows that move to the next sheet together with the end of the document. */
  const lastRows = 3

  const { body, head, styleSheets } = document
  const pageRules = [...styleSheets]
    .flatMap(({ cssRules }) => [...cssRules])
    .filter((rule) => rule instanceof CSSPageRule)
  const pageStyle = (property: string) =>
    pageRules.map(({ style }) => style.getPropertyValue(property)).findLast((value) => value !== '')
  /**
   * The printable area of a sheet, in pixels. It is measured outside the body, which is hidden so that it
   * need not be laid out.
   */
  const probe = document.createElement('div')
  const printableArea = (width: string, height: string) => {
    probe.style.width = `calc((${width} - ${pageStyle('margin-left')} - ${pageStyle('margin-right')}) * ${usableShare})`
    probe.style.height = `calc(${height} - ${pageStyle('margin-top')} - ${pageStyle('margin-bottom')})`
    return { width: probe.offsetWidth, height: probe.offsetHeight }
  }
  body.after(probe)
  body.style.display = 'none'
  const portrait = printableArea('210mm', '297mm')
  const landscape = printableArea('297mm', '210mm')
  body.style.display = ''
  probe.remove()

  // Laying out tens of thousands of rows is slow, so it is done only once if they fit.
  const isPortrait = !pageStyle('size')?.includes('landscape')
  body.style.width = `${(isPortrait ? portrait : landscape).width}px`
  const neededWidth = body.scrollWidth
  const becomesLandscape = isPortrait && portrait.width / neededWidth < minPortraitScale
  const sheet = isPortrait && !becomesLandscape ? portrait : landscape
  if (becomesLandscape) head.insertAdjacentHTML('beforeend', '<style>@page { size: A4 landscape; }</style>')
  if (neededWidth > sheet.width) body.style.zoom = String(sheet.width / neededWidth)
  if (becomesLandscape || neededWidth > sheet.width)
    body.style.width = `${Math.max(neededWidth, sheet.width)}px`
  keepLastRows()
  body.style.width = ''

  /**
   * Browsers keep the last rows with the text below them only if the table begins on that sheet. This handles
   * only tables that begin on the first sheet.
   */
  function keepLastRows(): void {
    const table = [...body.querySelectorAll<HTMLTableElement>('table:has(+ :not(script))')].at(-1)
    if (!table) return
    const paper = body.getBoundingClientRect()
    const { top, bottom } = table.getBoundingClientRect()
    // Browsers differ in whether they measure zoomed content before or after scaling.
    const height = sheet.height * (paper.width / sheet.width)
    if (top - paper.top > height) return
    const heightOf = (part: Element | null) => part?.getBoundingClientRect().height ?? 0
    const headings = heightOf(table.tHead)
    const sums = heightOf(table.tFoot)
    const rows = [...table.tBodies].flatMap((section) => [...section.rows])
    // Header and footer of the table repeat on each sheet, and a row is never split.
    let used = top - paper.top + headings
    let onLastSheet = 0
    for (const row of rows) {
      const taken = heightOf(row)
      const isFull = used + taken + sums > height
      used = taken + (isFull ? headings : used)
      onLastSheet = isFull ? 1 : onLastSheet + 1
    }
    const isEndSeparated =
      onLastSheet < lastRows || used + sums + paper.bottom - bottom > height * usableShare
    if (isEndSeparated && rows.length > lastRows)
      rows.at(-lastRows)?.style.setProperty('break-before', 'page')
    else if (onLastSheet === rows.length) table.classList.add('on-one-sheet')
  }
}
