/** What somebody cannot see or read of the open dialog or screen. It runs in the page, so all that it uses is inside. */
export function layoutFaults(): string[] {
  const root = (document.querySelector('.modal-content') ??
    document.getElementById('app-view-container')) as HTMLElement

  const named = (element: Element, text = element.textContent ?? ''): string =>
    `${element.tagName.toLowerCase()}.${element.getAttribute('class')} "${text.trim().slice(0, 40)}"`

  const tooWide = (): string[] =>
    [document.documentElement, root, ...root.querySelectorAll('.modal-body')]
      .filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth + 1)
      .map((part) => `${part.scrollWidth - part.clientWidth}px wider than the window: ${named(part, '')}`)

  /** A table that scrolls has to show three of its rows between its headings and its totals. */
  function* tooLow(): Generator<string> {
    for (const place of root.querySelectorAll<HTMLElement>('.table-wrap')) {
      const { tHead, tFoot, tBodies } = place.querySelector('table') ?? {}
      const shown = [tHead, tFoot, ...[...(tBodies?.[0]?.rows ?? [])].slice(0, 3)]
      const lacking = shown.reduce((sum, part) => sum + (part?.offsetHeight ?? 0), -place.clientHeight)
      if (lacking > 1) yield `${lacking}px too low for three rows: ${named(place)}`
    }
  }

  /** Names may be longer than this, and are read in the open list. */
  const WIDEST_CHOICE = 288

  /** What is chosen above a list or a report is read without opening anything. */
  function* cutChoices(): Generator<string> {
    const pen = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D
    const fields = root.querySelectorAll<HTMLSelectElement | HTMLInputElement>('.toolbar select, [type=date]')
    for (const field of fields) {
      const { font, paddingLeft, paddingRight } = getComputedStyle(field)
      const text = 'options' in field ? (field.selectedOptions[0]?.text ?? '') : 'mm/dd/yyyy  ▾'
      const room = field.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
      pen.font = font
      const lacking = Math.round(pen.measureText(text).width - room)
      if (field.offsetWidth > 0 && field.offsetWidth < WIDEST_CHOICE && lacking > 2)
        yield `${lacking}px too narrow for its text: ${named(field, text)}`
    }
  }

  /** Whoever types into a row of a table sees what the row is about. */
  function* namelessRow(): Generator<string> {
    const field = document.activeElement
    const name = field?.closest('.modal-body tbody tr')?.querySelector('td')
    if (name) field?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    const place = name?.closest('.table-wrap')
    if (name && place && name.getBoundingClientRect().left > place.getBoundingClientRect().right - 40)
      yield `out of sight while its row is typed into: ${named(name)}`
  }

  const BOXES = 'td, th, .btn, .badge, .tab, .figure-card, .facts > div, .note, .card, .modal-content'
  const AMOUNTS = '.num, .figure-value'
  const SCROLLERS = '.table-wrap, .modal-body, #app-view-container'
  /** Below these a text disappears when it is scrolled. */
  const EDGES = 'thead, tfoot, .topbar, .modal-header, .modal-footer, .invoice-sums, .toast'

  /** Whether something between a text and its box ends it, as dots do. */
  function isEnded(element: HTMLElement, box: Element): boolean {
    for (let one: Element | null = element; one && one !== box; one = one.parentElement)
      if (getComputedStyle(one).overflowX !== 'visible') return true
    return false
  }

  /** What lies over a point of an amount that is in sight. */
  function coverAt(x: number, y: number, amount: HTMLElement, box: Element): Element | null {
    const { left, right, top, bottom } = (amount.closest(SCROLLERS) ?? root).getBoundingClientRect()
    const seen = x >= left && x <= right && y >= top && y <= bottom ? document.elementFromPoint(x, y) : null
    return !seen || seen.closest(EDGES) || box.contains(seen) || seen.contains(amount) ? null : seen
  }

  function* unreadable(): Generator<string> {
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    const range = document.createRange()
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      const parent = text.parentElement as HTMLElement
      const box = parent.closest(BOXES)
      range.selectNodeContents(text)
      const { left, right, top, height, width } = range.getBoundingClientRect()
      if (!box || !text.data.trim() || width * height === 0) continue

      const frame = box.getBoundingClientRect()
      const outside = Math.round(Math.max(frame.left - left, right - frame.right))
      if (outside > 1 && !isEnded(parent, box)) yield `${outside}px outside its box: ${named(box, text.data)}`

      if (!parent.closest(AMOUNTS)) continue
      for (const x of [left + 2, right - 2]) {
        const cover = coverAt(x, top + height / 2, parent, box)
        if (cover) yield `covered by ${named(cover)}: ${named(box, text.data)}`
      }
    }
  }

  return [...new Set([...tooWide(), ...tooLow(), ...cutChoices(), ...unreadable(), ...namelessRow()])]
}
