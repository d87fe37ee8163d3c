import type { Answer } from './api.ts'
import { type Html, html, render } from './html.ts'
import { latest } from './latest.ts'
import { highlight, searchWords } from './matching.ts'
import { PickerList, type Remarks } from './pickerList.ts'
import { type Found, PickerRows } from './pickerRows.ts'
import { reportFailure } from './toast.ts'

/** The server is asked once the typing has paused for so long. */
const PAUSE_MS = 250

/** How a row appears in the list. */
export interface PickerOption {
  id: string
  name: string
  code?: string | null
  /** Other numbers of its own, such as a barcode or a telephone. They lead to it like its code, also where none shows. */
  numbers?: readonly (string | null | undefined)[]
  note?: string | null
  /** What it costs, or how much there is of it. Nobody searches by that. */
  figures?: string | null
  /** What stands in the field once it is chosen, where that is more than the name. */
  chosenText?: string
  /** What has to be known of it once it is chosen: stands below the field. */
  about?: string | null
}

export interface PickerSettings<T> {
  /** The id of the search field, for its label. */
  id: string
  /** The name under which a form reads the id of the choice, where lines of a table share one; else that is `id`. */
  name?: string
  /** Says what is searched for where no label stands beside the field, as in a table. */
  label?: string
  placeholder?: string
  /** Said when no row fits. */
  nothing?: string
  required?: boolean
  /** All rows, also while they are still on their way, or how the server is asked for those that fit what was typed. */
  rows:
    | readonly T[]
    | Promise<Answer<readonly T[]>>
    | ((query: string, from: number) => Promise<Answer<readonly T[]>>)
  /** How many rows the server gives at once, if not all. It is asked for those `from` a position on as they are scrolled to. */
  part?: number
  show(row: T): PickerOption
  /**
   * Puts the rows that are searched for in another order, the lowest first; null leaves a row out. Without it the best
   * match comes first, and rows from the server stay in its order. Whose code was typed is before them all.
   */
  rank?(row: T, words: readonly string[]): number | null
  /** Whether the Enter key takes the best of several matches. Else it waits until one is pointed at or only one can be meant. */
  takesBest?: boolean
  /** The most rows that can be reached without searching. */
  limit?: number
  /** Said below the rows when there are more of them than are listed. */
  more?(shown: number, all: number): string
  /** Stands above the rows: what has to be known to choose among them. */
  hint?(): string
  chosen?: T | null
  /** What a record holds already, where only its id and name are at hand. */
  stored?: PickerOption | null
  /** Where the user goes on once he has chosen. The Enter key leads there at once, also while the rows are on their way. */
  next?(): HTMLInputElement
  /** Called with each new choice, and with null as soon as the user types something else. */
  onChoose?(row: T | null): void
}

/** A search field that offers rows to choose from. Its `element` goes into the page. */
export function createPicker<T extends object>(settings: PickerSettings<T>): Picker<T> {
  return new Picker(settings)
}

export type { Picker }

class Picker<T extends object> {
  readonly id: string
  readonly element = document.createElement('div')
  readonly #settings: PickerSettings<T>
  readonly #input: HTMLInputElement
  readonly #choiceId: HTMLInputElement
  readonly #about: HTMLElement
  readonly #list: PickerList
  readonly #rows: PickerRows<T>
  #chosen: T | null = null
  #listed: T[] = []
  /** What the listed rows were searched by, and whether the server has more of them. */
  #query = ''
  #hasMore = false
  /** Whether the rows for what stands in the field are there, and not for what it has held before. */
  #search: Promise<unknown> = Promise.resolve()
  #pause: ReturnType<typeof setTimeout> | undefined
  /** Whether the rows are still on their way. */
  #isSearching = false
  /** Whether the Enter key was pressed before the rows have arrived: the choice is made, but not known yet. */
  #isAwaited = false

  constructor(settings: PickerSettings<T>) {
    const { id, name = id, label, placeholder, required, chosen = null, stored } = settings
    this.id = id
    this.#settings = settings
    this.#rows = new PickerRows(settings)
    this.element.className = 'picker'
    render(
      this.element,
      html`<input class="input picker-input" id="${id}" type="text" role="combobox" autocomplete="off"
          aria-autocomplete="list" aria-expanded="false" aria-controls="${id}-list"
          aria-describedby="${id}-about" placeholder="${placeholder}" ${label && html`aria-label="${label}"`} ${required && html`required`}>
        <input type="hidden" name="${name}">
        <div class="picker-list" id="${id}-list" role="listbox" hidden></div>
        <p class="field-hint" id="${id}-about" hidden></p>`,
    )
    const [input, choiceId, list, about] = this.element.children
    this.#input = input as HTMLInputElement
    this.#choiceId = choiceId as HTMLInputElement
    this.#list = new PickerList(list as HTMLElement, () => this.#findMore().catch(reportFailure))
    this.#about = about as HTMLElement
    this.#keep(chosen, chosen ? settings.show(chosen) : stored)
    this.#listen()
  }

  /** The chosen row. A text that was typed without choosing is none. */
  get chosen(): T | null {
    return this.#chosen
  }

  /** Chooses a row, or nothing, as if the user had done it. */
  choose(row: T | null): void {
    this.#keep(row, row && this.#settings.show(row))
    this.#close()
    this.#input.dispatchEvent(new Event('change', { bubbles: true }))
    this.#settings.onChoose?.(row)
    if (row) this.#goOn()
  }

  #keep(row: T | null, option: PickerOption | null | undefined): void {
    this.#input.value = option?.chosenText ?? option?.name ?? ''
    this.#mean(row, option?.id ?? '', option?.about)
  }

  /** A form refuses a text that stands for no row. */
  #mean(row: T | null, id: string, about?: string | null): void {
    this.#chosen = row
    this.#about.textContent = about ?? ''
    this.#about.hidden = !about
    this.#choiceId.value = id
    this.#input.setCustomValidity(id || !this.#input.value.trim() ? '' : 'اختر من القائمة.')
    this.#input.ariaInvalid = null
  }

  #listen(): void {
    this.#input.addEventListener('input', () => {
      const hadChoice = this.#choiceId.value !== ''
      this.#mean(null, '')
      this.#open(this.#rows.areAsked ? PAUSE_MS : 0)
      if (hadChoice) this.#settings.onChoose?.(null)
    })
    // The browser would undo, after the click, a selection that the click has hit.
    this.#input.addEventListener('mousedown', () => this.#input.setSelectionRange(0, 0))
    this.#input.addEventListener('click', () => {
      // What is typed next takes the place of the choice.
      if (this.#choiceId.value) this.#input.select()
      this.#open()
    })
    this.#input.addEventListener('keydown', (event) => this.#handleKey(event))
    this.#input.addEventListener('blur', () => {
      if (!this.#isAwaited) this.#leave()
    })
    const { element } = this.#list
    // The field keeps the focus, else the list would be gone before the click arrives.
    element.addEventListener('mousedown', (event) => event.preventDefault())
    element.addEventListener('click', ({ target }) => this.#take(this.#list.positionOf(target as Element)))
  }

  #handleKey(event: KeyboardEvent): void {
    const { key } = event
    const { isOpen, highlighted } = this.#list
    // Neither a choice made by the Enter key nor one more press of it sends a form that is still being filled in.
    if (!isOpen && ['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) this.#open()
    else if (!isOpen) return
    else if (key === 'Escape') this.#close()
    else if (key === 'ArrowDown') this.#highlight(highlighted + 1)
    else if (key === 'ArrowUp') this.#highlight(Math.max(highlighted, 0) - 1)
    else if (key === 'Home') this.#highlight(0)
    else if (key === 'End') this.#highlight(-1)
    // A scanner types a code and the Enter key faster than the rows arrive.
    else if (key === 'Enter') void this.#chooseFound()
    else return
    event.preventDefault()
  }

  /** What is typed after the Enter key is meant for the next field, however late the rows are. */
  async #chooseFound(): Promise<void> {
    const { next } = this.#settings
    if (this.#pause) this.#open()
    const search = this.#search
    this.#isAwaited = this.#isSearching
    if (this.#isAwaited) next?.().select()
    const isFound = await search
    if (isFound && this.#list.isOpen) this.#take(this.#list.highlighted)
    if (this.#isAwaited && document.activeElement !== this.#input) this.#leave()
    this.#isAwaited = false
  }

  #leave(): void {
    this.#close()
    if (!this.#input.validity.valid && this.#input.value) this.#input.ariaInvalid = 'true'
  }

  #take(position: number): void {
    const row = this.#listed[position]
    const isHeld = row && this.#chosen && this.#settings.show(row).id === this.#choiceId.value
    if (row && !isHeld) this.choose(row)
    if (!isHeld) return
    // What has been changed since the choice, such as a price, stays.
    this.#close()
    this.#goOn()
  }

  #goOn(): void {
    if (document.activeElement === this.#input) this.#settings.next?.().select()
  }

  /** Opens the list, and looks for its rows at once or in a while. */
  #open(pauseMs = 0): void {
    this.#forget()
    if (!this.#list.isOpen) this.#say('جاري البحث...')
    if (pauseMs > 0) this.#pause = setTimeout(() => this.#open(), pauseMs)
    else this.#search = this.#find().catch(reportFailure)
  }

  #close(): void {
    this.#forget()
    this.#list.close()
    this.#input.ariaExpanded = 'false'
    this.#input.removeAttribute('aria-activedescendant')
  }

  /** Makes an answer that is still on its way come too late. */
  #forget(): void {
    if (this.#isSearching) latest(this)
    clearTimeout(this.#pause)
    this.#pause = undefined
    this.#isSearching = false
  }

  async #find(): Promise<boolean> {
    // Whoever opens the list on a choice wants to see the others too.
    this.#query = this.#choiceId.value ? '' : this.#input.value.trim()
    this.#hasMore = false
    const answer = await this.#ask(0)
    if (answer?.ok) this.#offer(answer.data)
    else if (answer) this.#say(answer.message)
    return answer !== undefined
  }

  /** The rows behind those that are there. */
  async #findMore(): Promise<void> {
    if (!this.#hasMore || this.#isSearching || this.#pause) return
    const answer = await this.#ask(this.#listed.length)
    if (answer?.ok) {
      this.#listed.push(...answer.data.rows)
      this.#list.extend(this.#listed.length)
      // Whoever scrolls there again asks again.
    } else if (answer) this.#list.end(answer.message)
  }

  /** Nothing where the answer comes too late. */
  async #ask(from: number): Promise<Answer<Found<T>> | undefined> {
    const isLatest = latest(this)
    this.#isSearching = true
    const answer = await this.#rows.find(this.#query, from)
    if (!isLatest()) return undefined
    this.#isSearching = false
    if (answer.ok) this.#hasMore = answer.data.hasMore
    return answer
  }

  #offer({ rows, named }: Found<T>): void {
    const { nothing = 'لا توجد نتائج مطابقة.', limit = rows.length, more } = this.#settings
    const { hint, show, takesBest } = this.#settings
    if (rows.length === 0) {
      this.#say(nothing)
      return
    }
    const last = rows.length > limit ? more?.(limit, rows.length) : ''
    this.#show(rows.slice(0, limit), { first: hint?.(), last })
    const held = this.#choiceId.value
    const heldAt = held ? this.#listed.findIndex((row) => show(row).id === held) : -1
    const isPlain = rows.length === 1 || named === 1 || (takesBest && this.#query !== '')
    if (heldAt >= 0 || isPlain) this.#highlight(Math.max(heldAt, 0))
  }

  #say(text: string): void {
    this.#show([], { first: text })
  }

  #show(rows: T[], remarks: Remarks): void {
    const words = searchWords(this.#query)
    this.#listed = rows
    this.#list.offer(rows.length, (position) => this.#option(position, words), remarks)
    this.#input.ariaExpanded = 'true'
    this.#input.removeAttribute('aria-activedescendant')
  }

  #option(position: number, words: readonly string[]): Html {
    const { name, code, note, figures } = this.#settings.show(this.#listed[position] as T)
    return html`<div class="picker-option" id="${this.#list.element.id}-${position}" role="option" aria-selected="false"
      ><span class="picker-name">${highlight(name, words)}</span
      >${code && html`<bdi class="picker-code">${highlight(code, words)}</bdi>`}
      ${(note || figures) && html`<span class="picker-note"><span>${highlight(note ?? '', words)}</span> <span>${figures}</span></span>`}</div>`
  }

  #highlight(position: number): void {
    const option = this.#list.highlight(position)
    if (option) this.#input.setAttribute('aria-activedescendant', option.id)
  }
}
