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

/** The rows that a search field offers, of any number. They stand in blocks, which are drawn when they are nearly seen. */
export class PickerList {
  readonly element: HTMLElement
  /** The position of the row that the Enter key takes; -1 for none. */
  highlighted = -1
  #drawRow: DrawRow = () => html``
  #blocks: Block[] = []
  #rowHeight = 0
  readonly #watch: IntersectionObserver

  /** `onEnd` is told when somebody comes near to the last row. */
  constructor(element: HTMLElement, onEnd: () => unknown) {
    this.element = element
    const follow = (changes: IntersectionObserverEntry[]) => {
      for (const { target } of changes.filter(({ isIntersecting }) => isIntersecting)) {
        const block = this.#blocks.find(({ element }) => element === target)
        if (block) this.#draw(block)
        else onEnd()
      }
    }
    this.#watch = new IntersectionObserver(follow, { root: element, rootMargin: AHEAD })
  }

  get isOpen(): boolean {
    return !this.element.hidden
  }

  get count(): number {
    return this.#blocks.at(-1)?.to ?? 0
  }

  /** Opens with so many rows. */
  offer(count: number, drawRow: DrawRow, { first = '', last = '' }: Remarks): void {
    this.#watch.disconnect()
    this.#drawRow = drawRow
    this.#blocks = []
    this.#rowHeight = 0
    this.highlighted = -1
    this.element.hidden = false
    render(this.element, html`${remark(first)}<div></div>`)
    this.extend(count)
    this.end(last)
    this.element.scrollTop = 0
  }

  /** Says something below the last row. */
  end(text: string): void {
    render(this.element.lastElementChild as Element, html`${remark(text)}`)
  }

  /** Adds rows below the others, until there are so many. */
  extend(count: number): void {
    this.end('')
    const end = this.element.lastElementChild as Element
    for (let from = this.count; from < count; from += BLOCK) {
      const block = { element: document.createElement('div'), from, to: Math.min(from + BLOCK, count) }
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
    this.element.hidden = true
  }

  /** Marks the row at a position, and goes round at both ends. */
  highlight(position: number): Element | undefined {
    if (this.count === 0) return undefined
    this.#optionAt(this.highlighted)?.setAttribute('aria-selected', 'false')
    this.highlighted = (position + this.count) % this.count
    const option = this.#optionAt(this.highlighted)
    option?.setAttribute('aria-selected', 'true')
    option?.scrollIntoView({ block: 'nearest' })
    return option
  }

  /** The position of the row that something belongs to; -1 for none. */
  positionOf(target: Element): number {
    const option = target.closest('.picker-option')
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
