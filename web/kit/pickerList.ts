import { type Html, html, render } from './html.ts'

/** The number of rows that are drawn at once, more than the list shows. */
const ROWS_PER_BLOCK = 30
/** How far beyond the visible part rows are drawn, so that scrolling shows no gap. */
const PRERENDER_MARGIN = '300px'

interface Block {
  element: HTMLElement
  /** Positions of the first row, and of the one after the last. */
  from: number
  to: number
}

/** Texts above and below the rows. */
export interface Remarks {
  first?: string
  last?: string
}

type DrawRow = (position: number) => Html

/**
 * The dropdown list of a picker, for any number of rows. Blocks of rows are drawn shortly before they scroll
 * into view. Drawing waits for the next frame, so intermediate results are skipped while a scanner types.
 */
export class PickerList {
  readonly element: HTMLElement
  /** The position of the row that the Enter key chooses, or -1. */
  highlighted = -1
  /** True as soon as the list is opened. Its rows appear with the next frame. */
  isOpen = false
  count = 0
  #drawRow: DrawRow = () => html``
  #remarks: Remarks = {}
  #frame = 0
  #blocks: Block[] = []
  #rowHeight = 0
  readonly #input: HTMLInputElement
  readonly #observer: IntersectionObserver

  /** `onEnd` is called when the end of the list scrolls into view. */
  constructor(element: HTMLElement, input: HTMLInputElement, onEnd: () => unknown) {
    this.element = element
    this.#input = input
    const follow = (changes: IntersectionObserverEntry[]) => {
      // New rows are about to be drawn, so these positions may no longer exist.
      if (this.#frame) return
      for (const { target } of changes.filter(({ isIntersecting }) => isIntersecting)) {
        const block = this.#blocks.find(({ element }) => element === target)
        if (block) this.#draw(block)
        else onEnd()
      }
    }
    this.#observer = new IntersectionObserver(follow, { root: element, rootMargin: PRERENDER_MARGIN })
  }

  /** Opens the list with this number of rows. */
  open(count: number, drawRow: DrawRow, remarks: Remarks): void {
    this.isOpen = true
    this.count = count
    this.highlighted = -1
    this.#drawRow = drawRow
    this.#remarks = remarks
    this.#describe()
    this.#frame ||= requestAnimationFrame(() => this.#drawAll())
  }

  #drawAll(): void {
    const { first = '', last = '' } = this.#remarks
    this.#frame = 0
    this.#observer.disconnect()
    this.#blocks = []
    this.element.hidden = !this.isOpen
    if (!this.isOpen) return
    // Set before drawing: afterwards it would force a layout.
    this.element.scrollTop = 0
    render(this.element, html`${remark(first)}<div></div>`)
    this.#addBlocks()
    this.setEndText(last)
    const option = this.#markHighlighted()
    if (this.highlighted > 0) option?.scrollIntoView({ block: 'nearest' })
  }

  /** Shows a text below the last row. */
  setEndText(text: string): void {
    render(this.element.lastElementChild as Element, html`${remark(text)}`)
  }

  /** Appends rows up to this total. */
  extend(count: number): void {
    this.count = count
    if (!this.#frame) this.#addBlocks()
  }

  #addBlocks(): void {
    this.setEndText('')
    const end = this.element.lastElementChild as Element
    for (let from = this.#blocks.at(-1)?.to ?? 0; from < this.count; from += ROWS_PER_BLOCK) {
      const block = {
        element: document.createElement('div'),
        from,
        to: Math.min(from + ROWS_PER_BLOCK, this.count),
      }
      this.#blocks.push(block)
      end.before(block.element)
      if (from === 0) this.#draw(block)
      else this.#reserveHeight(block)
    }
    // Observing the end again reports it even if it has been visible all the time.
    this.#observer.unobserve(end)
    this.#observer.observe(end)
  }

  close(): void {
    this.isOpen = false
    this.highlighted = -1
    this.element.hidden = true
    this.#describe()
  }

  /** Tells screen readers, at the field, what the list shows. */
  #describe(): void {
    this.#input.ariaExpanded = String(this.isOpen)
    if (this.highlighted < 0) this.#input.removeAttribute('aria-activedescendant')
    else this.#input.setAttribute('aria-activedescendant', `${this.element.id}-${this.highlighted}`)
  }

  /** Highlights the row at a position, wrapping around at both ends. */
  highlight(position: number): void {
    if (this.count === 0) return
    if (!this.#frame) this.#optionAt(this.highlighted)?.setAttribute('aria-selected', 'false')
    this.highlighted = (position + this.count) % this.count
    this.#describe()
    if (!this.#frame) this.#markHighlighted()?.scrollIntoView({ block: 'nearest' })
  }

  #markHighlighted(): Element | undefined {
    const option = this.#optionAt(this.highlighted)
    option?.setAttribute('aria-selected', 'true')
    return option
  }

  /**
   * The position of the row that contains an element. -1 if there is none, or if new rows are about to be
   * drawn.
   */
  positionOf(target: Element): number {
    const option = this.#frame ? null : target.closest('.picker-option')
    const block = this.#blocks.find(({ element }) => element === option?.parentElement)
    return option && block ? block.from + [...block.element.children].indexOf(option) : -1
  }

  #optionAt(position: number): Element | undefined {
    const block = this.#blocks.find(({ from, to }) => position >= from && position < to)
    if (!block) return undefined
    this.#draw(block)
    return block.element.children[position - block.from]
  }

  #draw({ element, from, to }: Block): void {
    if (element.firstChild) return
    this.#observer.unobserve(element)
    element.style.blockSize = ''
    render(element, html`${Array.from({ length: to - from }, (_, i) => this.#drawRow(from + i))}`)
  }

  /** Reserves the estimated height of undrawn rows, to keep the scroll bar correct. */
  #reserveHeight({ element, from, to }: Block): void {
    const [first] = this.#blocks
    this.#rowHeight ||= first ? first.element.offsetHeight / first.to : 0
    element.style.blockSize = `${this.#rowHeight * (to - from)}px`
    this.#observer.observe(element)
  }
}

const remark = (text: string): Html | false => text !== '' && html`<div class="picker-empty">${text}</div>`
