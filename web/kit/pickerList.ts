import { type Html, html, render } from './html.ts'

/** So many rows are drawn at once: more than the list shows. */
const BLOCK = 30
/** How far beyond what is seen they are drawn, so that scrolling meets no gap. */
const AHEAD = '300px'

interface Block {
  element: HTMLElement
  /** The position of its first row, and that behind its last one. */
  from: number
  to: number
}

/** What stands above the rows, and below them. */
export interface Remarks {
  first?: string
  last?: string
}

type DrawRow = (position: number) => Html

/**
 * The rows that a search field offers, of any number. They stand in blocks, which are drawn when they are nearly seen. A
 * scanner types faster than the screen changes, so whatever is offered in between is never drawn.
 */
export class PickerList {
  readonly element: HTMLElement
  /** The position of the row that the Enter key takes; -1 for none. */
  highlighted = -1
  /** Whether it is offered. Its rows are seen with the next frame. */
  isOpen = false
  /** So many rows there are. */
  count = 0
  #drawRow: DrawRow = () => html``
  #remarks: Remarks = {}
  #frame = 0
  #blocks: Block[] = []
  #rowHeight = 0
  readonly #watch: IntersectionObserver

  /** `onEnd` is told when somebody comes near to the last row. */
  constructor(element: HTMLElement, onEnd: () => unknown) {
    this.element = element
    const follow = (changes: IntersectionObserverEntry[]) => {
      // Others are about to be drawn, and there may be fewer of them.
      if (this.#frame) return
      for (const { target } of changes.filter(({ isIntersecting }) => isIntersecting)) {
        const block = this.#blocks.find(({ element }) => element === target)
        if (block) this.#draw(block)
        else onEnd()
      }
    }
    this.#watch = new IntersectionObserver(follow, { root: element, rootMargin: AHEAD })
  }

  /** Opens with so many rows. */
  offer(count: number, drawRow: DrawRow, remarks: Remarks): void {
    this.isOpen = true
    this.count = count
    this.highlighted = -1
    this.#drawRow = drawRow
    this.#remarks = remarks
    this.#frame ||= requestAnimationFrame(() => this.#drawAll())
  }

  #drawAll(): void {
    const { first = '', last = '' } = this.#remarks
    this.#frame = 0
    this.#watch.disconnect()
    this.#blocks = []
    this.element.hidden = !this.isOpen
    if (!this.isOpen) return
    // Afterwards the browser would have to lay out the page for it, as for whatever asks where something stands.
    this.element.scrollTop = 0
    render(this.element, html`${remark(first)}<div></div>`)
    this.#addBlocks()
    this.end(last)
    const option = this.#mark()
    if (this.highlighted > 0) option?.scrollIntoView({ block: 'nearest' })
  }

  /** Says something below the last row. */
  end(text: string): void {
    render(this.element.lastElementChild as Element, html`${remark(text)}`)
  }

  /** Adds rows below the others, until there are so many. */
  extend(count: number): void {
    this.count = count
    if (!this.#frame) this.#addBlocks()
  }

  #addBlocks(): void {
    this.end('')
    const end = this.element.lastElementChild as Element
    for (let from = this.#blocks.at(-1)?.to ?? 0; from < this.count; from += BLOCK) {
      const block = { element: document.createElement('div'), from, to: Math.min(from + BLOCK, this.count) }
      this.#blocks.push(block)
      end.before(block.element)
      if (from === 0) this.#draw(block)
      else this.#leaveRoom(block)
    }
    // It is told of anew, also where it has been in sight before.
    this.#watch.unobserve(end)
    this.#watch.observe(end)
  }

  close(): void {
    this.isOpen = false
    this.element.hidden = true
  }

  /** Marks the row at a position, and goes round at both ends. */
  highlight(position: number): void {
    if (this.count === 0) return
    if (!this.#frame) this.#optionAt(this.highlighted)?.setAttribute('aria-selected', 'false')
    this.highlighted = (position + this.count) % this.count
    if (!this.#frame) this.#mark()?.scrollIntoView({ block: 'nearest' })
  }

  #mark(): Element | undefined {
    const option = this.#optionAt(this.highlighted)
    option?.setAttribute('aria-selected', 'true')
    return option
  }

  /** The position of the row that something belongs to; -1 for none, and where others are about to be drawn. */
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
    this.#watch.unobserve(element)
    element.style.blockSize = ''
    render(element, html`${Array.from({ length: to - from }, (_, i) => this.#drawRow(from + i))}`)
  }

  /** About as much as its rows will take, so that the scroll bar tells the truth. */
  #leaveRoom({ element, from, to }: Block): void {
    const [first] = this.#blocks
    this.#rowHeight ||= first ? first.element.offsetHeight / first.to : 0
    element.style.blockSize = `${this.#rowHeight * (to - from)}px`
    this.#watch.observe(element)
  }
}

const remark = (text: string): Html | false => text !== '' && html`<div class="picker-empty">${text}</div>`
