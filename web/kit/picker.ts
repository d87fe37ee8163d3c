import type { Answer } from './api.ts'
import { type Html, html, render } from './html.ts'
import { latest } from './latest.ts'
import { type Comparable, comparable, highlight, matchRank, searchWords } from './matching.ts'
import { reportFailure } from './toast.ts'

/** How a row appears in the list. */
export interface PickerOption {
  id: string
  name: string
  code?: string | null
  note?: string | null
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
  rows: readonly T[] | Promise<Answer<readonly T[]>> | ((query: string) => Promise<Answer<readonly T[]>>)
  show(row: T): PickerOption
  /**
   * Puts the rows in another order, the lowest first; null leaves a row out. Without it the best match comes first,
   * and rows from the server stay in its order.
   */
  rank?(row: T, words: readonly string[]): number | null
  /** The most rows that are listed at once. */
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
export function createPicker<T>(settings: PickerSettings<T>): Picker<T> {
  return new Picker(settings)
}

export type { Picker }

class Picker<T> {
  readonly id: string
  readonly element = document.createElement('div')
  readonly #settings: PickerSettings<T>
  readonly #input: HTMLInputElement
  readonly #choiceId: HTMLInputElement
  readonly #list: HTMLElement
  readonly #about: HTMLElement
  #chosen: T | null = null
  #listed: T[] = []
  #highlighted = -1
  #search: Promise<void> = Promise.resolve()
  /** Whether the rows are still on their way. */
  #isSearching = false
  /** Whether the Enter key was pressed before the rows have arrived: the choice is made, but not known yet. */
  #isAwaited = false
  #comparables: Comparable[] | undefined

  constructor(settings: PickerSettings<T>) {
    const { id, name = id, label, placeholder, required, chosen = null, stored } = settings
    this.id = id
    this.#settings = settings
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
    this.#list = list as HTMLElement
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
    if (row && document.activeElement === this.#input) this.#settings.next?.().select()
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
      this.#open()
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
    // The field keeps the focus, else the list would be gone before the click arrives.
    this.#list.addEventListener('mousedown', (event) => event.preventDefault())
    this.#list.addEventListener('click', ({ target }) => {
      const option = (target as Element).closest('.picker-option')
      if (option) this.#chooseListed(this.#options.indexOf(option))
    })
  }

  #handleKey(event: KeyboardEvent): void {
    const { key } = event
    const isOpen = !this.#list.hidden
    // Neither a choice made by the Enter key nor one more press of it sends a form that is still being filled in.
    if (!isOpen && ['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) this.#open()
    else if (!isOpen) return
    else if (key === 'Escape') this.#close()
    else if (key === 'ArrowDown') this.#highlight(this.#highlighted + 1)
    else if (key === 'ArrowUp') this.#highlight(Math.max(this.#highlighted, 0) - 1)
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
    const search = this.#search
    this.#isAwaited = next !== undefined && this.#isSearching
    if (this.#isAwaited) next?.().select()
    await search
    if (!this.#list.hidden) this.#chooseListed(this.#highlighted)
    if (this.#isAwaited && document.activeElement !== this.#input) this.#leave()
    this.#isAwaited = false
  }

  #leave(): void {
    this.#close()
    if (!this.#input.validity.valid && this.#input.value) this.#input.ariaInvalid = 'true'
  }

  #chooseListed(position: number): void {
    const row = this.#listed[position]
    if (row !== undefined) this.choose(row)
  }

  #open(): void {
    if (this.#list.hidden) this.#note('جاري البحث...')
    this.#search = this.#find().catch(reportFailure)
  }

  /** Also makes an answer that is still on its way come too late. */
  #close(): void {
    latest(this)
    this.#isSearching = false
    this.#list.hidden = true
    this.#input.ariaExpanded = 'false'
    this.#input.removeAttribute('aria-activedescendant')
  }

  async #find(): Promise<void> {
    const isLatest = latest(this)
    this.#isSearching = true
    // Whoever opens the list on a choice wants to see the others too.
    const query = this.#choiceId.value ? '' : this.#input.value.trim()
    const words = searchWords(query)
    const { rows } = this.#settings
    const isWhole = typeof rows !== 'function'
    const answer = isWhole ? await rows : await rows(query)
    if (!isLatest()) return
    this.#isSearching = false
    if ('ok' in answer && !answer.ok) this.#note(answer.message)
    else this.#offer(this.#ranked('ok' in answer ? answer.data : answer, words, isWhole), words)
  }

  #ranked(rows: readonly T[], words: readonly string[], isWhole: boolean): T[] {
    const { rank } = this.#settings
    const rankOf = (row: T, i: number) => {
      if (rank) return rank(row, words)
      return isWhole ? matchRank(this.#comparable(rows, i), words) : 0
    }
    return rows
      .map((row, i) => ({ row, rank: rankOf(row, i) }))
      .filter((match): match is { row: T; rank: number } => match.rank !== null)
      .sort((a, b) => a.rank - b.rank)
      .map(({ row }) => row)
  }

  #comparable(rows: readonly T[], i: number): Comparable {
    const { show } = this.#settings
    this.#comparables ??= rows.map((row) => comparable(show(row)))
    return this.#comparables[i] as Comparable
  }

  #offer(matches: T[], words: readonly string[]): void {
    const { nothing = 'لا توجد نتائج مطابقة.', limit = 50, hint, more, show } = this.#settings
    if (matches.length === 0) {
      this.#note(nothing)
      return
    }
    const rows = matches.slice(0, limit)
    const options = rows.map((row, i) => this.#option(show(row), i, words))
    const rest = matches.length > limit && more?.(limit, matches.length)
    this.#draw(html`${remark(hint?.())}${options}${remark(rest)}`, rows)
    const chosenAt = rows.findIndex((row) => show(row).id === this.#choiceId.value)
    if (chosenAt >= 0 || words.length > 0) this.#highlight(Math.max(chosenAt, 0))
  }

  #option({ name, code, note }: PickerOption, i: number, words: readonly string[]): Html {
    return html`<div class="picker-option" id="${this.#list.id}-${i}" role="option" aria-selected="false"
      ><span class="picker-name">${highlight(name, words)}</span
      >${code && html`<bdi class="picker-code">${highlight(code, words)}</bdi>`}
      ${note && html`<span class="picker-note">${highlight(note, words)}</span>`}</div>`
  }

  #note(text: string): void {
    this.#draw(html`<div class="picker-empty">${text}</div>`, [])
  }

  #draw(content: Html, rows: T[]): void {
    this.#listed = rows
    this.#highlighted = -1
    render(this.#list, content)
    this.#list.hidden = false
    this.#input.ariaExpanded = 'true'
    this.#input.removeAttribute('aria-activedescendant')
  }

  get #options(): Element[] {
    return [...this.#list.querySelectorAll('.picker-option')]
  }

  /** Goes round at both ends. */
  #highlight(position: number): void {
    if (this.#listed.length === 0) return
    const options = this.#options
    options[this.#highlighted]?.setAttribute('aria-selected', 'false')
    this.#highlighted = (position + this.#listed.length) % this.#listed.length
    const option = options[this.#highlighted] as HTMLElement
    option.ariaSelected = 'true'
    option.scrollIntoView({ block: 'nearest' })
    this.#input.setAttribute('aria-activedescendant', option.id)
  }
}

const remark = (text: string | false | undefined): Html | false =>
  Boolean(text) && html`<div class="picker-empty">${text}</div>`
