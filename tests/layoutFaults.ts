/**
 * Finds layout faults in the open dialog, screen or printed document. Tests run this function inside the
 * page, so it must contain everything that it uses.
 */
export function layoutFaults(): string[] {
  const root = (document.querySelector('.modal-content') ??
    document.getElementById('app-view-container') ??
    document.body) as HTMLElement

  const named = (element: Element, text = element.textContent ?? ''): string =>
    `${element.tagName.toLowerCase()}.${element.getAttribute('class')} "${text.trim().slice(0, 40)}"`

  const widerThanWindow = (): string[] =>
    [document.documentElement, root, ...root.querySelectorAll('.modal-body')]
      .filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth + 1)
      .map((part) => `${part.scrollWidth - part.clientWidth}px wider than the window: ${named(part, '')}`)

  /** Lists that need horizontal scrolling on a laptop. */
  function* listsWiderThanLaptop(): Generator<string> {
    const lists = root.querySelectorAll(
      ':is([id^=table-container-], #bom-rows, #movement-rows, #leave-requests, #hr-attendance > .table-wrap)',
    )
    for (const { id, className, scrollWidth, clientWidth } of lists)
      if (innerWidth >= 1366 && scrollWidth > clientWidth + 1)
        yield `${scrollWidth - clientWidth}px wider than a laptop: ${id || className}`
  }

  /** Scrolling tables that have no room for three rows between their header and totals. */
  function* lowTables(): Generator<string> {
    for (const place of root.querySelectorAll<HTMLElement>('.table-wrap')) {
      const { tHead, tFoot, tBodies } = place.querySelector('table') ?? {}
      const shown = [tHead, tFoot, ...[...(tBodies?.[0]?.rows ?? [])].slice(0, 3)]
      const lacking = shown.reduce((sum, part) => sum + (part?.offsetHeight ?? 0), -place.clientHeight)
      if (lacking > 1) yield `${lacking}px too low for three rows: ${named(place)}`
    }
  }

  /** Dialogs that start in a field that cannot be changed. */
  function* lockedStart(): Generator<string> {
    const field = document.activeElement
    if (field?.matches('.modal-content [readonly]')) yield `starts in a locked field: ${field.id}`
  }

  /** A table row whose name is out of sight while one of its fields has the focus. */
  function* rowWithoutName(): Generator<string> {
    const field = document.activeElement
    const name = field?.closest('.modal-body tbody tr')?.querySelector('td')
    if (name) field?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    const place = name?.closest('.table-wrap')
    if (name && place && name.getBoundingClientRect().left > place.getBoundingClientRect().right - 40)
      yield `out of sight while its row is typed into: ${named(name)}`
  }

  const BOXES =
    'td, th, .btn, .badge, .tab, .figure-card, .widget-value, .facts > div, .note, .card, .modal-content'
  const AMOUNTS = '.num, .figure-value'
  const SCROLLERS = '.table-wrap, .modal-body, #app-view-container'
  /** Elements under which scrolled texts may disappear. */
  const COVERING_EDGES = 'thead, tfoot, .topbar, .modal-header, .modal-footer, .invoice-sums, .toast'

  /** Whether an element between a text and its box cuts off the overflow, for instance with an ellipsis. */
  function isClipped(element: HTMLElement, box: Element): boolean {
    for (let one: Element | null = element; one && one !== box; one = one.parentElement)
      if (getComputedStyle(one).overflowX !== 'visible') return true
    return false
  }

  /** The element that covers a visible point of an amount, if any. */
  function coverAt(x: number, y: number, amount: HTMLElement, box: Element): Element | null {
    const { left, right, top, bottom } = (amount.closest(SCROLLERS) ?? root).getBoundingClientRect()
    const seen = x >= left && x <= right && y >= top && y <= bottom ? document.elementFromPoint(x, y) : null
    return !seen || seen.closest(COVERING_EDGES) || box.contains(seen) || seen.contains(amount) ? null : seen
  }

  function* unreadableTexts(): Generator<string> {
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
      if (outside > 1 && !isClipped(parent, box))
        yield `${outside}px outside its box: ${named(box, text.data)}`

      if (!parent.closest(AMOUNTS)) continue
      for (const x of [left + 2, right - 2]) {
        const cover = coverAt(x, top + height / 2, parent, box)
        if (cover) yield `covered by ${named(cover)}: ${named(box, text.data)}`
      }
    }
  }

  const glyph = (text: Text, from: number): DOMRect => {
    const range = document.createRange()
    range.setStart(text, from)
    range.setEnd(text, from + 1)
    return range.getBoundingClientRect()
  }

  /** Single-line Arabic texts that begin on the left, as happens if their first word is Latin. */
  function* textsFromWrongSide(): Generator<string> {
    for (const cell of root.querySelectorAll<HTMLElement>('td, dd, .badge, .figure-value, .num, .code')) {
      const texts: Text[] = []
      const walker = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
      while (walker.nextNode())
        if ((walker.currentNode as Text).data.trim()) texts.push(walker.currentNode as Text)
      const first = texts[0]
      const last = texts.at(-1)
      if (!first || !last) continue
      // Codes and amounts may have Arabic words after them, and paths may contain an Arabic folder.
      const beginsLatin = /\p{Script=Arabic}/u.test(first.data) && !cell.querySelector('[dir=ltr]')
      if (!beginsLatin && !/^\P{L}*\p{Script=Arabic}/u.test(cell.textContent)) continue
      const start = glyph(first, first.data.search(/\S/))
      const end = glyph(last, last.data.trimEnd().length - 1)
      if (
        start.width * end.width > 0 &&
        Math.abs(start.bottom - end.bottom) < 4 &&
        start.right < end.right - 1
      )
        yield `read from the wrong side: ${named(cell)}`
    }
  }

  /**
   * Cells that display a name on the wrong side of the number before it: "LG - INV-1" for "INV-1 - LG". The names in
   * `companyWithLongTexts.ts` begin with "LG".
   */
  function* swappedNames(): Generator<string> {
    for (const cell of root.querySelectorAll('td')) {
      if (!/ - LG [\u0621-\u064A]/.test(cell.textContent)) continue
      const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
      let before: Text | undefined
      while (texts.nextNode()) {
        const text = texts.currentNode as Text
        const dash = text.data.search(/ - LG [\u0621-\u064A]/)
        const [ahead, last] = dash > 0 ? [text, dash - 1] : [before, (before?.length ?? 0) - 1]
        if (dash >= 0 && ahead) {
          const [number, name] = [glyph(ahead, last), glyph(text, dash + 3)]
          if (Math.abs(number.top - name.top) < 4 && number.left < name.left)
            yield `swaps a number and a name: ${named(cell)}`
        }
        if (text.length > 0) before = text
      }
    }
  }

  /**
   * Texts that keep their own direction in an Arabic sentence: dates, signed amounts, digits with letters,
   * code prefixes, folders, and names of percentages.
   */
  const LEFT_TO_RIGHT_TEXTS =
    /(?<![\w/.-])(?:\d{4}-\d\d-\d\d|[+-](?:[A-Z]{3}\s)?\d[\d,.]*|\d+[a-z]+|[A-Z]+-\.{3}|[a-z]+\/(?!\w)|[a-z]+\s%)/gi

  /** Writes options and placeholders into the page, because they cannot be measured in their fields. */
  function copyOptionsAndPlaceholders(): HTMLElement {
    const place = root.appendChild(document.createElement('div'))
    const choices = [...root.querySelectorAll('option')].map(({ text }) => text)
    const hints = [...root.querySelectorAll<HTMLInputElement>('[placeholder]')].map(
      (field) => field.placeholder,
    )
    const labels = [...choices, ...hints].filter((text) => text.match(LEFT_TO_RIGHT_TEXTS))
    for (const label of new Set(labels)) place.appendChild(document.createElement('p')).textContent = label
    return place
  }

  /** Dates, signed amounts and similar texts that an Arabic sentence displays backwards. */
  function* reversedTexts(): Generator<string> {
    const unmarked = copyOptionsAndPlaceholders()
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      for (const { index, 0: found } of text.data.matchAll(LEFT_TO_RIGHT_TEXTS)) {
        const first = glyph(text, index)
        const last = glyph(text, index + found.trimEnd().length - 1)
        if (first.width > 0 && first.left > last.left && Math.abs(first.top - last.top) < 4)
          yield `${found} reads backwards: ${named(text.parentElement as Element, text.data)}`
      }
    }
    unmarked.remove()
  }

  /** Tables that cut off amounts without fading at the edge: half an amount looks like a smaller one. */
  function* cutAmounts(): Generator<string> {
    for (const table of root.querySelectorAll('table:has(.num)')) {
      let place = table.parentElement
      while (place && place !== root && getComputedStyle(place).overflowX === 'visible')
        place = place.parentElement
      if (!place || place === root || place.scrollWidth <= place.clientWidth + 1) continue
      if (getComputedStyle(place).maskImage === 'none') yield `cuts amounts at its edge: ${named(place, '')}`
    }
  }

  /** Columns in which only some amounts show their currency. */
  function* mixedCurrencies(): Generator<string> {
    for (const { rows } of root.querySelectorAll('tbody')) {
      const ways = new Map<number, Set<boolean>>()
      for (const { cells } of [...rows].slice(0, 40))
        for (const cell of cells) {
          if (!cell.matches('.num') || !/\d/.test(cell.textContent)) continue
          const code = cell.querySelector<HTMLElement>('.cell-currency')
          const isShown = code ? code.offsetWidth > 0 : /[A-Z]{3}\u00a0/.test(cell.textContent)
          ways.set(cell.cellIndex, (ways.get(cell.cellIndex) ?? new Set()).add(isShown))
        }
      for (const [column, { size }] of ways)
        if (size > 1) yield `some amounts with their currency, others without: column ${column + 1}`
    }
  }

  /** Sticky parts of a dialog that reach below its edge. */
  function* stickyBelowEdge(): Generator<string> {
    for (const body of root.querySelectorAll('.modal-body'))
      for (const part of body.querySelectorAll(':scope > *, :scope > * > *')) {
        const { position, bottom: kept } = getComputedStyle(part)
        const { top, bottom } = part.getBoundingClientRect()
        const edge = body.getBoundingClientRect().bottom
        const below = Math.round(bottom - edge)
        if (position === 'sticky' && kept !== 'auto' && top < edge && below > 1)
          yield `${below}px below the edge: ${named(part)}`
      }
  }

  /** Controls that a notification covers: users go on working while it is shown. */
  function* controlsUnderNotification(): Generator<string> {
    const edge = root.getBoundingClientRect().top
    for (const notice of document.querySelectorAll('.toast')) {
      const { left, right, top, bottom } = notice.getBoundingClientRect()
      for (const control of root.querySelectorAll('button, a, input, select, textarea')) {
        const box = control.getBoundingClientRect()
        const x = box.left + box.width / 2
        const y = box.top + box.height / 2
        if (box.width > 0 && x > left && x < right && y > Math.max(top, edge) && y < bottom)
          yield `hidden by a notice: ${named(control)}`
      }
    }
  }

  /** Names whose full stop has moved to their other side: ".LG Co" for "LG Co." */
  function* movedFullStops(): Generator<string> {
    const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      for (const { index } of text.data.matchAll(/(?<=\bC)o\./g)) {
        const [letter, stop] = [glyph(text, index), glyph(text, index + 1)]
        if (letter.width > 0 && stop.left < letter.left && Math.abs(letter.top - stop.top) < 4)
          yield `moves the full stop of a name: ${named(text.parentElement as Element, text.data)}`
      }
    }
  }

  /** Filters whose neighbours move when another option is chosen. */
  function* fieldsOfChangingWidth(): Generator<string> {
    for (const field of root.querySelectorAll<HTMLSelectElement>('.toolbar select')) {
      const { selectedIndex } = field
      const widths = [...field.options].map((_, i) => {
        field.selectedIndex = i
        return field.offsetWidth
      })
      field.selectedIndex = selectedIndex
      if (new Set(widths).size > 1) yield `changes its width with the chosen text: ${named(field, '')}`
    }
  }

  /** Toolbars of lists that take several lines on a laptop. */
  function* highToolbars(): Generator<string> {
    for (const bar of root.querySelectorAll<HTMLElement>('.list > .toolbar')) {
      const middles = [...bar.children].flatMap((part) => {
        const { top, height } = part.getBoundingClientRect()
        return height > 0 ? [top + height / 2] : []
      })
      if (innerWidth >= 1366 && Math.max(...middles) - Math.min(...middles) > 4)
        yield `takes several lines on a laptop: ${named(bar)}`
    }
  }

  /** Texts whose colour has a meaning, such as a warning, but is overridden by the element around them. */
  function* overriddenColours(): Generator<string> {
    const sample = root.appendChild(document.createElement('i'))
    for (const tone of ['success', 'warning', 'danger', 'info', 'soft']) {
      sample.className = `text-${tone}`
      const { color } = getComputedStyle(sample)
      for (const text of root.querySelectorAll(`.text-${tone}`))
        if (getComputedStyle(text).color !== color) yield `overridden colour: ${named(text)}`
    }
    sample.remove()
  }

  /** More than one filled button: only the main action of a screen or dialog is filled. */
  function* severalFilledButtons(): Generator<string> {
    const sample = root.appendChild(document.createElement('i'))
    sample.className = 'btn btn-primary'
    const { backgroundColor } = getComputedStyle(sample)
    const filled = [...root.querySelectorAll<HTMLElement>('button.btn-primary')].filter(
      (button) => button.offsetWidth > 0 && getComputedStyle(button).backgroundColor === backgroundColor,
    )
    sample.remove()
    if (filled.length > 1) yield `several filled buttons: ${filled.map((button) => named(button))}`
  }

  const finders = [
    listsWiderThanLaptop,
    severalFilledButtons,
    overriddenColours,
    lockedStart,
    unreadableTexts,
    rowWithoutName,
    textsFromWrongSide,
    swappedNames,
    reversedTexts,
    cutAmounts,
    mixedCurrencies,
    stickyBelowEdge,
    controlsUnderNotification,
    movedFullStops,
    fieldsOfChangingWidth,
    highToolbars,
  ]
  return [...new Set([...widerThanWindow(), ...lowTables(), ...finders.flatMap((find) => [...find()])])]
}

/** Fields that cut off their text, and buttons without text and icon. Runs inside the page, like `layoutFaults`. */
export function controlFaults(): string[] {
  const root = document.querySelector('.modal-content') ?? document.getElementById('app-view-container')
  const canvas = document.createElement('canvas').getContext('2d') as CanvasRenderingContext2D

  /** Wider fields may cut off their text: it is a name, which the open list shows in full. In pixels. */
  const MAX_CHECKED_WIDTH = 288

  const SHORT_FIELDS = ':is(.toolbar, .table) select, [type=date], [inputmode=decimal]'

  /** Filters, choices in table rows, dates, amounts and hints. */
  function* cutFields(): Generator<string> {
    const fields = root?.querySelectorAll<HTMLSelectElement | HTMLInputElement>(
      `${SHORT_FIELDS}, input[placeholder]`,
    )
    for (const field of fields ?? []) {
      const { fontWeight, fontSize, fontFamily, paddingLeft, paddingRight } = getComputedStyle(field)
      // On a phone, there is no room for long hints.
      const hint = innerWidth > 800 && 'placeholder' in field && !field.value ? field.placeholder : ''
      const chosen = 'options' in field ? (field.selectedOptions[0]?.text ?? '') : field.value
      const text =
        hint || (field.type === 'date' ? 'mm/dd/yyyy  ▾' : field.matches(SHORT_FIELDS) ? chosen : '')
      const room = field.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
      // The property `font` is empty, because it cannot express the shape of the digits.
      canvas.font = `${fontWeight} ${fontSize} ${fontFamily}`
      const lacking = Math.round(canvas.measureText(text).width - room)
      if (field.offsetWidth > 0 && (hint || field.offsetWidth < MAX_CHECKED_WIDTH) && lacking > 2)
        yield `${lacking}px too narrow for "${text}": ${field.id || field.className}`
    }
  }

  function* emptyButtons(): Generator<string> {
    const content = document.createRange()
    for (const button of root?.querySelectorAll<HTMLElement>('button, .btn') ?? []) {
      content.selectNodeContents(button)
      if (button.offsetWidth > 0 && content.getBoundingClientRect().width < 2)
        yield `a button without text and icon: ${button.outerHTML}`
    }
  }

  return [...cutFields(), ...emptyButtons()]
}
