/**
 * One rule for all papers: what is wider than its sheet is set smaller or turned, and never cut. It runs inside the
 * document, which may have a process of its own, and so knows nothing but what stands in it.
 */
export function fitToSheet(): void {
  /** Upright text that would get smaller than this is easier to read on a sheet that lies on its side. */
  const smallestUpright = 0.85
  /** A printer may set text a little wider than a screen does. */
  const spare = 0.98

  const { body, head, styleSheets } = document
  const pages = [...styleSheets]
    .flatMap(({ cssRules }) => [...cssRules])
    .filter((rule) => rule instanceof CSSPageRule)
  const ruled = (property: string) =>
    pages.map(({ style }) => style.getPropertyValue(property)).findLast((value) => value !== '')
  /** The widths of an upright sheet and of one that lies on its side, without their margins. */
  const probe = document.createElement('div')
  const roomOn = (side: string) => {
    probe.style.width = `calc((${side} - ${ruled('margin-left')} - ${ruled('margin-right')}) * ${spare})`
    return probe.offsetWidth
  }
  body.append(probe)
  const [upright, across] = [roomOn('210mm'), roomOn('297mm')]
  probe.remove()

  // To lay out tens of thousands of rows takes a while, so it is done once.
  const isUpright = !ruled('size')?.includes('landscape')
  body.style.width = `${isUpright ? upright : across}px`
  const needed = body.scrollWidth
  body.style.width = ''
  const isTurned = isUpright && upright / needed < smallestUpright
  const room = isUpright && !isTurned ? upright : across
  if (isTurned) head.insertAdjacentHTML('beforeend', '<style>@page { size: A4 landscape; }</style>')
  if (needed > room) body.style.zoom = String(room / needed)
}
