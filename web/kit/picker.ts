import { latinDigits } from '../../core/text.ts'
import type { Answer } from './api.ts'
import { leadTo } from './fields.ts'
import { fieldAfter } from './focus.ts'
import { type Html, html, render } from './html.ts'
import { latest } from './latest.ts'
import { highlight, searchWords } from './matching.ts'
import './scans.ts'
import { PickerList, type Remarks } from './pickerList.ts'
import { type Found, PickerRows } from './pickerRows.ts'
import { reportFailure } from './toast.ts'

/** The server is asked once the typing has paused for so long. */
const PAUSE_MS = 250

/** A single Latin word with a digit in it is taken for a code, not for a description. */
const CODE = /^[!-~]*\d[!-~]*$/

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
   * match comes first, and rows from the server stay in its order. Before them all come those whose code or whole name was
   * typed.
   */
  rank?(row: T, words: readonly string[]): number | null
  /** Whether the Enter key takes the best of several matches. Else it waits until one is pointed at or only one can be meant. */
  takesBest?: boolean
  /**
   * For what bears a barcode: whose code it is that no row has, as a colleague may have just added it. Who finds nobody says
   * so. With it the Enter key takes nothing of which somebody has typed or scanned only a part of the number.
   */
  findCode?(code: string): Promise<T | undefined>
  /** For lines: takes what is scanned next while the choice stays. Else that takes the place of the choice. */
  onNextScan?(row: T): void
  /**
   * Takes a typed text that fits no row, once the user presses the Enter key or leaves the field, where nothing has been chosen
   * before. Without it the form refuses such a text, as it always does a code.
   */
  onText?(text: string): void
  /** Whether only another choice takes the place of one, and emptying the field does not. */
  keepsChoice?: boolean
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
  /** Called with each new choice, and with null once the user has left the field empty. Typing alone gives up nothing. */
  onChoose?(row: T | null): void
}

/** A search field that offers rows to choose from. Its `element` goes into the page. */
export function createPicker<T extends object>(settings: PickerSettings<T>): Picker<T> {
  return new Picker(settings)
}

export type { Picker }

/**
 * Puts a picker in the place of the plain field with its id, for a view that is drawn as markup. If the user was searching while
 * the view was drawn anew, the earlier picker is still there and stays.
 */
export function placePicker(view: Element, { id, element }: Pick<Picker<object>, 'id' | 'element'>): void {
  const field = view.querySelector(`#${id}:not(.picker-input)`)
  const hadFocus = field !== null && field === document.activeElement
  field?.replaceWith(element)
  if (hadFocus) element.querySelector('input')?.select()
}

interface Kept<T> {
  row: T | null
  id: string
  text: string
  about: string | null | undefined
}

class Picker<T extends object> {
  readonly id: string
  readonly element = document.createElement('div')
  readonly #settings: PickerSettings<T>
  readonly #input: HTMLInputElement
  readonly #choiceId: HTMLInputElement
  readonly #about: HTMLElement
  readonly #list: PickerList
  readonly #rows: PickerRows<T>
  /** The last choice, and what stood in the field. It is still there for whoever searches and then chooses nothing. */
  #kept: Kept<T> | null = null
  /** Whether a choice was made since the user has come to the field. */
  #hasAnswered = false
  #listed: T[] = []
  /** What the listed rows were searched by, and whether the server has more of them. */
  #query = ''
  #hasMore = false
  /** Whether the rows for what stands in the field are there, and not for what it has held before. */
  #search: Promise<unknown> = Promise.resolve()
  /** The search among rows that were added since the form was opened, after the first has found nothing. */
  #secondSearch: Promise<unknown> = Promise.resolve()
  #isSearchingAdded = false
  #pause: ReturnType<typeof setTimeout> | undefined
  /** Whether the rows are still on their way. */
  #isSearching = false
  /** Whether the listed rows are those for an earlier text. */
  #isOutdated = false
  /** The search before whose end the Enter key was pressed: the choice is made, but not known yet. */
  #awaited: Promise<unknown> | undefined
  /** The number of running searches for what was scanned, or typed and left. */
  #unknown = 0
  /** What the server is being asked about a code. */
  #asked: Promise<unknown> | undefined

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
        <div class="picker-list" id="${id}-list" role="listbox" tabindex="-1" hidden></div>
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

  /** The chosen row, also while another one is being searched for. */
  get chosen(): T | null {
    return this.#kept?.row ?? null
  }

  /** Chooses a row, or nothing, as if the user had done it. */
  choose(row: T | null): void {
    this.#keep(row, row && this.#settings.show(row))
    this.#close()
    this.#input.dispatchEvent(new Event('change', { bubbles: true }))
    this.#settings.onChoose?.(row)
    // Whoever was told may have refused it.
    if (row && this.chosen === row) this.#goOn()
  }

  /** Says what has been chosen, where only its id was known. What somebody is typing there stays. */
  name(text: string): void {
    if (!this.#kept) return
    this.#kept.text = text
    if (this.#choiceId.value) this.#input.value = text
  }

  #keep(row: T | null, option: PickerOption | null | undefined): void {
    this.#kept = option
      ? { row, id: option.id, text: option.chosenText ?? option.name, about: option.about }
      : null
    this.#giveBack()
  }

  #giveBack(): void {
    const { id = '', text = '', about } = this.#kept ?? {}
    this.#input.value = text
    this.#mean(id, about)
  }

  #mean(id: string, about?: string | null): void {
    this.#about.textContent = about ?? ''
    this.#about.hidden = !about
    this.#choiceId.value = id
    this.#judge()
    this.#input.ariaInvalid = null
  }

  /** A form refuses a text that stands for no row, and waits for the searches that are still running. */
  #judge(): void {
    const isMeant = this.#choiceId.value || !this.#input.value.trim()
    const fault = isMeant ? '' : 'اختر من القائمة.'
    this.#input.setCustomValidity(this.#unknown > 0 ? 'ما زال البحث جارياً عما أُدخل هنا.' : fault)
  }

  #listen(): void {
    this.#input.addEventListener('input', () => this.#look(this.#rows.areAsked ? PAUSE_MS : 0))
    this.#input.addEventListener('mousedown', (event) => {
      if (!this.#choiceId.value) return
      // Nobody means to write into the middle of a choice: what is typed next takes its place.
      event.preventDefault()
      leadTo(this.#input)
    })
    this.#input.addEventListener('click', () => {
      this.#hasAnswered = false
      this.#open()
    })
    this.#input.addEventListener('keydown', (event) => this.#handleKey(event))
    this.#input.addEventListener('scan', (event) => {
      event.preventDefault()
      if (this.#settings.findCode || !this.#rows.areHere) this.scan(event.detail, this.#hasAnswered)
      else void this.#scanForOthers(event.detail)
    })
    this.#input.addEventListener('focus', () => {
      this.#hasAnswered = false
    })
    this.#input.addEventListener('blur', ({ relatedTarget: next }) => {
      // Its list would lie over what comes next.
      if (this.#awaited) this.#hideList()
      else this.#leave()
      // Some fields are there only as long as something is chosen.
      if (next instanceof HTMLElement && !next.checkVisibility()) leadTo(fieldAfter(next))
    })
    const { element } = this.#list
    // The field keeps the focus, else the list would be gone before the click arrives.
    element.addEventListener('mousedown', (event) => event.preventDefault())
    element.addEventListener('click', ({ target }) => this.#take(this.#list.positionOf(target as Element)))
  }

  /** Looks for what now stands in the field. */
  #look(pauseMs = 0): void {
    this.#mean('')
    this.#wait(undefined)
    this.#asked = undefined
    this.#open(pauseMs)
  }

  #handleKey(event: KeyboardEvent): void {
    const { key } = event
    const { isOpen, highlighted } = this.#list
    // Neither a choice made by the Enter key nor one more press of it sends a form that is still being filled in.
    if (!isOpen && ['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) this.#open()
    else if (!isOpen) return
    else if (key === 'Escape') this.#close()
    else if (key === 'ArrowDown') this.#point(highlighted + 1)
    else if (key === 'ArrowUp') this.#point(Math.max(highlighted, 0) - 1)
    else if (key === 'Home') this.#point(0)
    else if (key === 'End') this.#point(-1)
    // A scanner types a code and the Enter key faster than the rows arrive.
    else if (key === 'Enter') void this.#chooseFound()
    else return
    event.preventDefault()
  }

  /** What somebody points at is what he gets: rows that are still on their way come too late to take its place. */
  #point(position: number): void {
    if (this.#isOutdated && this.#listed.length > 0) {
      this.#forget()
      this.#search = Promise.resolve(true)
    }
    this.#highlight(position)
  }

  /** What is typed after the Enter key is meant for the next field, however late the rows are. */
  async #chooseFound(): Promise<void> {
    const { next } = this.#settings
    if (this.#pause) this.#open()
    let search = this.#search
    this.#wait(this.#isSearching && !this.#rows.areHere ? search : undefined)
    if (this.#awaited) next?.().select()
    const isFound = await search
    // What may be a code is asked for by itself, and the next scan need not wait for the list.
    if (this.#isSearchingAdded && (!this.#settings.findCode || /[ء-ي]/.test(this.#input.value))) {
      search = this.#secondSearch
      this.#wait(search)
      await search
      if (this.#awaited !== search) return
    }
    if (isFound && this.#list.isOpen) this.#takeFound()
    if (this.#awaited !== search) return
    this.#wait(undefined)
    this.#leaveUnlessFocused()
  }

  #takeFound(): void {
    if (this.#list.highlighted >= 0) this.#take(this.#list.highlighted)
    else if (this.#isOwnText) this.#passText()
    else void this.#askWhose()
  }

  #wait(search: Promise<unknown> | undefined): void {
    this.#awaited = search
    this.#input.ariaBusy = search ? 'true' : null
  }

  /** Nobody in the list has the code. Pressing the Enter key once more asks for no other. */
  async #askWhose(): Promise<void> {
    const { findCode, onNextScan } = this.#settings
    const code = latinDigits(this.#input.value.trim())
    if (!findCode || !code || this.#asked) return
    // The next scan takes the place of this one, and is not added to it.
    if (document.activeElement === this.#input) this.#input.select()
    const question = this.#untilKnown(findCode(code))
    this.#asked = question
    const row = await question
    const isOvertaken = this.#asked !== question
    if (!isOvertaken) this.#asked = undefined
    if (row && isOvertaken) onNextScan?.(row)
    else if (row) this.choose(row)
  }

  /**
   * Takes a code that was scanned, be it here or where no code belongs. `isNext` says that the choice was made for good: then
   * the code is that of another one.
   */
  scan(code: string, isNext = true): void {
    // Scanners are faster than the rows, and each code has its turn.
    if (this.#awaited) {
      void this.#awaited.then(() => this.scan(code))
      return
    }
    if (isNext && this.#kept && this.#settings.onNextScan) {
      this.#giveBack()
      this.#close()
      void this.#passOn(code)
      return
    }
    this.#input.focus()
    this.#input.value = code
    this.#look()
    void this.#chooseFound()
  }

  /** Goods are scanned as soon as a form is open, also where it asks for a customer first. His own code is for him. */
  async #scanForOthers(code: string): Promise<void> {
    this.#giveBack()
    this.#close()
    const answer = await this.#untilKnown(this.#rows.find(code))
    const isOwn = answer.ok && answer.data.named > 0
    const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: code })
    if (isOwn || this.element.dispatchEvent(scan)) this.scan(code)
  }

  async #passOn(code: string): Promise<void> {
    const { findCode, onNextScan } = this.#settings
    const find = async () => {
      const answer = await this.#rows.find(code)
      return answer.ok && answer.data.named > 0 ? answer.data.rows[0] : findCode?.(code)
    }
    const row = await this.#untilKnown(find())
    if (row) onNextScan?.(row)
  }

  /** Until then the form lacks something, whatever is scanned meanwhile. */
  async #untilKnown<Found>(answer: Promise<Found>): Promise<Found> {
    this.#unknown++
    this.#judge()
    try {
      return await answer
    } finally {
      this.#unknown--
      this.#judge()
    }
  }

  /** Whether the field holds a text for `onText`. */
  get #isOwnText(): boolean {
    const text = this.#input.value.trim()
    const isSearched = !this.#isOutdated && this.#query === text
    const isUnknown = isSearched && this.#listed.length === 0 && !CODE.test(latinDigits(text))
    return Boolean(this.#settings.onText && text && !this.#choiceId.value && !this.#kept && isUnknown)
  }

  #passText(): void {
    const text = this.#input.value.trim()
    this.#giveBack()
    this.#close()
    this.#settings.onText?.(text)
  }

  #leaveUnlessFocused(): void {
    if (document.activeElement !== this.#input) this.#leave()
  }

  async #leaveAfter(search: Promise<unknown>): Promise<void> {
    this.#wait(search)
    await this.#untilKnown(search)
    if (this.#awaited !== search) return
    this.#wait(undefined)
    this.#leaveUnlessFocused()
  }

  /** Blanks are no answer: the last choice is back then, unless the field was emptied. */
  #leave(): void {
    // Until the second search has ended, the text may be the name of a record that a colleague has just added.
    if (this.#isSearchingAdded) {
      this.#hideList()
      void this.#leaveAfter(this.#secondSearch)
      return
    }
    if (this.#isOwnText) {
      this.#passText()
      return
    }
    this.#close()
    const { value } = this.#input
    if (this.#choiceId.value || (!value && !this.#kept)) return
    if (!value && !this.#settings.keepsChoice) {
      this.#kept = null
      this.#settings.onChoose?.(null)
    } else if (!value.trim() || value === this.#kept?.text) this.#giveBack()
    else this.#input.ariaInvalid = 'true'
  }

  #take(position: number): void {
    const row = this.#listed[position]
    if (!row) return
    if (this.#kept?.row && this.#settings.show(row).id === this.#kept.id) {
      // What has been changed since the choice, such as a price, stays.
      this.#giveBack()
      this.#close()
      this.#goOn()
    } else this.choose(row)
  }

  /** What is typed next takes the place of what stands where the user goes on. */
  #goOn(): void {
    if (document.activeElement !== this.#input) return
    this.#hasAnswered = true
    const { next } = this.#settings
    const field = next?.() ?? this.#input
    field.select()
  }

  /** Opens the list, and looks for its rows at once or in a while. */
  #open(pauseMs = 0): void {
    this.#forget()
    this.#isOutdated = true
    if (!this.#list.isOpen) this.#say('جاري البحث...')
    if (pauseMs > 0) this.#pause = setTimeout(() => this.#open(), pauseMs)
    else this.#search = this.#find().catch(reportFailure)
  }

  #close(): void {
    this.#forget()
    this.#hideList()
  }

  #hideList(): void {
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
    this.#isSearchingAdded = false
    this.#isOutdated = false
  }

  async #find(): Promise<boolean> {
    // Whoever opens the list on a choice wants to see the others too.
    const query = this.#choiceId.value ? '' : this.#input.value.trim()
    const answer = await this.#ask(query, 0)
    if (!answer) return false
    this.#query = query
    this.#isOutdated = false
    if (answer.ok) this.#offer(answer.data)
    else {
      this.#hasMore = false
      this.#say(answer.message)
    }
    return true
  }

  /** The rows behind those that are there. */
  async #findMore(): Promise<void> {
    if (!this.#hasMore || this.#isSearching || this.#pause) return
    const answer = await this.#ask(this.#query, this.#listed.length)
    if (answer?.ok) {
      this.#listed.push(...answer.data.rows)
      this.#list.extend(this.#listed.length)
      // Whoever scrolls there again asks again.
    } else if (answer) this.#list.end(answer.message)
  }

  /** Nothing where the answer comes too late. */
  async #ask(query: string, from: number): Promise<Answer<Found<T>> | undefined> {
    const isLatest = latest(this)
    this.#isSearching = true
    const answer = await this.#rows.find(query, from)
    if (!isLatest()) return undefined
    this.#isSearching = false
    if (answer.ok) this.#hasMore = answer.data.hasMore
    return answer
  }

  #offer({ rows, named, isFirstMeant }: Found<T>): void {
    const { nothing = 'لا توجد نتائج مطابقة.', limit = rows.length, more } = this.#settings
    const { hint, show, takesBest, findCode } = this.#settings
    if (rows.length === 0) {
      this.#secondSearch = this.#searchAdded(nothing).catch(reportFailure)
      return
    }
    const last = rows.length > limit ? more?.(limit, rows.length) : ''
    this.#show(rows.slice(0, limit), { first: hint?.(), last })
    const keptAt = this.#query ? -1 : this.#listed.findIndex((row) => show(row).id === this.#kept?.id)
    const isPartOfCode = findCode && named === 0 && isNumber(this.#query)
    const isPlain =
      isFirstMeant || (!isPartOfCode && (rows.length === 1 || (takesBest && this.#query !== '')))
    if (keptAt >= 0 || isPlain) this.#highlight(Math.max(keptAt, 0))
  }

  /** Before it is said that there is nothing: a colleague may have added the row since the form was opened. */
  async #searchAdded(nothing: string): Promise<void> {
    const query = this.#query
    this.#say('جاري البحث...')
    this.#isSearchingAdded = true
    const hasNew = await this.#rows.loadAdded().catch(reportFailure)
    if (!this.#isSearchingAdded || this.#isOutdated || this.#query !== query) return
    this.#isSearchingAdded = false
    if (hasNew) await this.#find()
    else this.#say(nothing)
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
    this.#list.highlight(position)
    const { element, highlighted } = this.#list
    if (highlighted >= 0) this.#input.setAttribute('aria-activedescendant', `${element.id}-${highlighted}`)
  }
}

const isNumber = (query: string): boolean => /^\d+$/.test(searchWords(query).join(''))
