/**
 * The field that searches for a record. This file handles typing, keys, scans and the choice. `pickerRows.ts`
 * searches the rows, `pickerList.ts` draws the dropdown list, and `addedRows.ts` loads rows that colleagues
 * have added meanwhile.
 */
import { keepLatinNames, latinDigits, withoutDirectionMarks } from '../../core/text.ts'
import type { Answer } from './api.ts'
import { focusAndSelect } from './fields.ts'
import { beginChoice, type FillIn } from './fillIn.ts'
import { fieldAfter } from './focus.ts'
import { type Html, html, render } from './html.ts'
import { latest } from './latest.ts'
import { highlight, searchWords } from './matching.ts'
import './scans.ts'
import { PickerList, type Remarks } from './pickerList.ts'
import { type Found, PickerRows } from './pickerRows.ts'
import type { PickerOption, PickerSettings } from './pickerSettings.ts'
import { reportFailure } from './toast.ts'

/** How long typing must pause before the server is asked. */
const TYPING_PAUSE_MS = 250

/** Why the form is not sent while a search is running. */
const STILL_SEARCHING = 'ما زال البحث جارياً عما أُدخل هنا.'

/** A single Latin word with a digit is taken for a code, not for a name. */
const CODE = /^[!-~]*\d[!-~]*$/

/** Codes of products do not contain any. */
const ARABIC_LETTER = /[ء-ي]/

/** A search field that offers rows to choose from. Insert its `element` into the page. */
export function createPicker<T extends object>(settings: PickerSettings<T>): Picker<T> {
  return new Picker(settings)
}

export type { Picker }

/**
 * Replaces the plain field with the picker's id, for views that are drawn as markup. If the picker itself was
 * kept through the redraw, because the user was searching, it stays.
 */
export function placePicker(view: Element, { id, element }: Pick<Picker<object>, 'id' | 'element'>): void {
  const field = view.querySelector(`#${id}:not(.picker-input)`)
  const hadFocus = field !== null && field === document.activeElement
  field?.replaceWith(element)
  if (hadFocus) element.querySelector('input')?.select()
}

interface PickerChoice<T> {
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
  /** The last choice and its text. It is restored if the user searches and then chooses nothing. */
  #choice: PickerChoice<T> | null = null
  /** Whether the user has chosen a row since focusing the field. */
  #isChoiceFinal = false
  /** The choice that the user is typing. It begins with the first letter, and corrections belong to it. */
  #typedChoice: FillIn | undefined

  /** The listed rows, the text that they were searched by, and whether the server has more of them. */
  #listed: T[] = []
  #query = ''
  #hasMore = false
  /** Whether they belong to an earlier text. */
  #isOutdated = false
  /** Whether only the first listed row has the searched text as its code or whole name. */
  #isFirstUnambiguous = false

  /** Runs until typing has paused long enough to search. */
  #pause: ReturnType<typeof setTimeout> | undefined
  /** The search for the current text. Resolves to false if another has superseded it. */
  #search: Promise<unknown> = Promise.resolve()
  #isSearching = false
  /** The search among rows that colleagues have just added. It starts if the first one finds nothing. */
  #addedSearch: Promise<unknown> = Promise.resolve()
  #isSearchingAdded = false
  /** The search whose result will be chosen, because the user has confirmed the text or left the field. */
  #awaitedSearch: Promise<unknown> | undefined

  /** All running lookups of codes. The form waits for them. */
  readonly #runningLookups = new Set<Promise<unknown>>()
  /** The lookups by `findCode`, in the order of their codes, each with the choice at its start. */
  readonly #codeLookups = new Map<Promise<unknown>, PickerChoice<T> | null>()
  /** The lookup for the current text. Pressing Enter again does not start a second. */
  #currentLookup: Promise<unknown> | undefined

  constructor(settings: PickerSettings<T>) {
    const { id, name = id, label, placeholder, required, autofocus, chosen = null, stored } = settings
    this.id = id
    this.#settings = settings
    this.#rows = new PickerRows(settings)
    this.element.className = 'picker'
    render(
      this.element,
      html`<input class="input picker-input" id="${id}" type="text" role="combobox" autocomplete="off"
          aria-autocomplete="list" aria-expanded="false" aria-controls="${id}-list"
          aria-describedby="${id}-about" placeholder="${placeholder}" ${label && html`aria-label="${label}"`} ${required && html`required`} ${autofocus && html`autofocus`}>
        <input type="hidden" name="${name}">
        <div class="picker-list" id="${id}-list" role="listbox" tabindex="-1" hidden></div>
        <p class="field-hint" id="${id}-about" hidden></p>`,
    )
    const [input, choiceId, list, about] = this.element.children
    this.#input = input as HTMLInputElement
    this.#choiceId = choiceId as HTMLInputElement
    this.#list = new PickerList(list as HTMLElement, () => this.#findMore().catch(reportFailure))
    this.#about = about as HTMLElement
    this.#setChoice(chosen, chosen ? settings.show(chosen) : stored)
    this.#listen()
  }

  /** The chosen row. It stays while the user searches for another. */
  get chosen(): T | null {
    return this.#choice?.row ?? null
  }

  /** Whether the field shows neither a choice nor a text that the user is searching for. */
  get isEmpty(): boolean {
    return this.#input.value.trim() === ''
  }

  /** Chooses a row, or nothing with null, as if by the user. */
  choose(row: T | null): void {
    this.#awaitSearch(undefined)
    this.#setChoice(row, row && this.#settings.show(row))
    this.#close()
    this.#input.dispatchEvent(new Event('change', { bubbles: true }))
    this.#settings.onChoose?.(row)
    // `onChoose` may have changed the choice.
    if (row && this.chosen === row) this.#focusNext()
  }

  /** Sets the text of the choice if only its id was known. Text being typed stays. */
  setChoiceText(text: string): void {
    if (!this.#choice) return
    this.#choice.text = text
    if (this.#choiceId.value) this.#input.value = text
  }

  #setChoice(row: T | null, option: PickerOption | null | undefined): void {
    this.#choice = option
      ? { row, id: option.id, text: option.chosenText ?? option.name, about: option.about }
      : null
    this.#restoreChoice()
  }

  #restoreChoice(): void {
    this.#typedChoice = undefined
    const { id = '', text = '', about } = this.#choice ?? {}
    this.#input.value = keepLatinNames(text)
    this.#setChoiceId(id, about)
  }

  #setChoiceId(id: string, about?: string | null): void {
    this.#about.textContent = about ?? ''
    this.#about.hidden = !about
    this.#choiceId.value = id
    this.#updateValidity()
    this.#input.ariaInvalid = null
  }

  /** The form refuses a text that belongs to no row, and waits for running lookups. */
  #updateValidity(): void {
    const isAwaited = this.#hasOnlyText && this.#awaitedSearch !== undefined
    const isSearching = isAwaited || this.#runningLookups.size > 0
    const fault = this.#hasOnlyText ? 'اختر من القائمة.' : ''
    const hadSearch = this.#input.validationMessage === STILL_SEARCHING
    this.#input.setCustomValidity(isSearching ? STILL_SEARCHING : fault)
    // The form may show that message at the field. It removes it with the next change.
    if (hadSearch && !isSearching) this.#input.dispatchEvent(new Event('change'))
  }

  /** Whether the field has a text for which no row was chosen. */
  get #hasOnlyText(): boolean {
    return !this.#choiceId.value && this.#input.value.trim() !== ''
  }

  #listen(): void {
    this.#input.addEventListener('input', () =>
      this.#searchTypedText(this.#rows.areSearchedByServer ? TYPING_PAUSE_MS : 0),
    )
    this.#input.addEventListener('mousedown', (event) => {
      if (!this.#choiceId.value) return
      // Select the whole text instead of setting the cursor, because typing replaces the choice.
      event.preventDefault()
      focusAndSelect(this.#input)
    })
    this.#input.addEventListener('click', () => {
      this.#isChoiceFinal = false
      this.#open()
    })
    this.#input.addEventListener('keydown', (event) => this.#handleKey(event))
    this.#input.addEventListener('scan', (event) => {
      event.preventDefault()
      if (this.#settings.findCode || !this.#rows.areLoaded) this.scan(event.detail, this.#isChoiceFinal)
      else void this.#forwardScan(event.detail)
    })
    this.#input.addEventListener('blur', ({ relatedTarget: next }) => {
      // If another window gets the focus, the field keeps it in this one, and the user may go on typing here.
      if (document.activeElement === this.#input) return
      this.#isChoiceFinal = false
      // The open list would cover the next field.
      if (this.#awaitedSearch) this.#hideList()
      else this.#handleBlur()
      // The next field may have been hidden, because it exists only with a choice.
      if (next instanceof HTMLElement && !next.checkVisibility()) focusAndSelect(fieldAfter(next))
    })
    const { element } = this.#list
    // Keep the focus in the field. Otherwise the list closes before the click arrives.
    element.addEventListener('mousedown', (event) => event.preventDefault())
    element.addEventListener('click', ({ target }) =>
      this.#beginChoice()(this.element, () => this.#choosePosition(this.#list.positionOf(target as Element))),
    )
  }

  /** Starts a search for the current text. */
  #searchTypedText(pauseMs = 0): void {
    this.#typedChoice ??= beginChoice()
    this.#currentLookup = undefined
    this.#setChoiceId('')
    this.#awaitSearch(undefined)
    this.#open(pauseMs)
  }

  /** A choice begins when its text is typed. What the user has typed into other fields since stays. */
  #beginChoice(): FillIn {
    return this.#typedChoice ?? beginChoice()
  }

  #handleKey(event: KeyboardEvent): void {
    const { key } = event
    const { isOpen, highlighted } = this.#list
    // Enter must not submit the form, neither when it makes a choice nor when pressed once more.
    if (!isOpen && ['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) this.#open()
    else if (!isOpen) return
    else if (key === 'Escape') this.#close()
    else if (key === 'ArrowDown') this.#moveHighlight(highlighted + 1)
    else if (key === 'ArrowUp') this.#moveHighlight(Math.max(highlighted, 0) - 1)
    else if (key === 'Home') this.#moveHighlight(0)
    else if (key === 'End') this.#moveHighlight(-1)
    // Scanners send code and Enter before the rows have arrived.
    else if (key === 'Enter') void this.#chooseMatch(this.#beginChoice())
    else return
    event.preventDefault()
  }

  /**
   * Highlighting a row of the old results cancels the running search, so that its results do not replace the
   * row.
   */
  #moveHighlight(position: number): void {
    if (this.#isOutdated && this.#listed.length > 0) {
      this.#cancelSearch()
      this.#search = Promise.resolve(true)
    }
    this.#highlight(position)
  }

  /**
   * Chooses the match for the Enter key. If the rows are still loading, the focus moves on at once, so that
   * typing continues in the next field.
   */
  async #chooseMatch(fillIn: FillIn, isScan = false): Promise<void> {
    const { next } = this.#settings
    if (this.#pause) this.#open()
    let search = this.#search
    this.#awaitSearch(this.#isSearching && !this.#rows.areLoaded ? search : undefined)
    if (this.#awaitedSearch) next?.().select()
    const isFound = await search
    // A possible code is looked up by `findCode` instead, so that the next scan need not wait for the list.
    if (this.#isSearchingAdded && (!this.#settings.findCode || ARABIC_LETTER.test(this.#input.value))) {
      search = this.#addedSearch
      this.#awaitSearch(search)
      await search
      if (this.#awaitedSearch !== search) return
    }
    if (isFound && this.#list.isOpen) this.#takeMatch(fillIn, isScan)
    this.#endWaiting(search, fillIn)
  }

  #takeMatch(fillIn: FillIn, isScan: boolean): void {
    const { highlighted } = this.#list
    if (highlighted >= 0) fillIn(this.element, () => this.#choosePosition(highlighted, isScan))
    else if (this.#isUnmatchedText) fillIn(this.element, () => this.#passText())
    else void this.#lookUpCode(fillIn, isScan)
  }

  #awaitSearch(search: Promise<unknown> | undefined): void {
    this.#awaitedSearch = search
    this.#input.ariaBusy = search ? 'true' : null
    this.#updateValidity()
  }

  /** Looks up a code that no listed row has. */
  async #lookUpCode(fillIn: FillIn, isScan: boolean): Promise<void> {
    const { findCode, onNextScan } = this.#settings
    const code = latinDigits(this.#input.value.trim())
    // Several rows match a name like this. The user chooses from the list.
    const isName = this.#listed.length > 0 && ARABIC_LETTER.test(code)
    if (!findCode || !code || isName || this.#currentLookup) return
    if (!isScan) this.#abandonLookup()
    // Select the text, so that the next scan replaces it.
    if (document.activeElement === this.#input) this.#input.select()
    const before = this.#choice
    const lookup = findCode(code)
    this.#currentLookup = lookup
    this.#codeLookups.set(lookup, before)
    const row = await this.#whileLookingUp(lookup)
    if (this.#currentLookup === lookup) this.#currentLookup = undefined
    if (!this.#codeLookups.delete(lookup)) return
    // An earlier scan has been chosen here, so this one belongs to the next line.
    const isNext = this.#choice !== before
    if (isNext && this.#isText(code)) {
      this.#restoreChoice()
      this.#close()
    }
    if (row) fillIn(this.element, () => (isNext ? onNextScan?.(row) : this.#chooseEarlier(code, row)))
  }

  #isText(code: string): boolean {
    return latinDigits(this.#input.value.trim()) === code
  }

  /** Chooses the row of a code. If the user has typed another text since, that stays and is searched next. */
  #chooseEarlier(code: string, row: T): void {
    if (this.#choiceId.value || this.#isText(code)) {
      this.choose(row)
      return
    }
    const { value } = this.#input
    const typedChoice = this.#typedChoice
    this.#setChoice(row, this.#settings.show(row))
    this.#settings.onChoose?.(row)
    this.#input.value = value
    this.#typedChoice = typedChoice
    this.#isChoiceFinal = document.activeElement === this.#input
    if (this.#isChoiceFinal) this.#searchTypedText()
    else {
      this.#setChoiceId('')
      this.#handleBlur()
    }
  }

  /** Drops the lookup whose row would be chosen here, because the user has entered something else instead. */
  #abandonLookup(): void {
    const [[first, before] = []] = this.#codeLookups
    const replaced = before === this.#choice ? first : undefined
    const lookup = this.#settings.isEmptiedByChoice ? this.#currentLookup : replaced
    if (!lookup) return
    this.#codeLookups.delete(lookup)
    this.#runningLookups.delete(lookup)
    this.#updateValidity()
  }

  /**
   * Searches for a scanned code, whether scanned here or forwarded from another element. `isNext` tells that
   * the current choice is final, so the code belongs to the next line.
   */
  scan(code: string, isNext = true, fillIn = beginChoice()): void {
    // Rows load more slowly than codes are scanned, so codes wait for each other.
    if (this.#awaitedSearch) {
      void this.#awaitedSearch.then(() => this.scan(code, true, fillIn))
      return
    }
    if (isNext && this.#choice && this.#settings.onNextScan) {
      this.#restoreChoice()
      this.#close()
      void this.#passNextScan(code, fillIn)
      return
    }
    this.#input.focus()
    this.#input.value = code
    this.#searchTypedText()
    void this.#chooseMatch(fillIn, true)
  }

  /**
   * For pickers without codes of products, such as the customer's: users scan products as soon as a form is
   * open. The code is passed on to the form, unless a row of this picker has it.
   */
  async #forwardScan(code: string): Promise<void> {
    this.#restoreChoice()
    this.#close()
    const answer = await this.#whileLookingUp(this.#rows.find(code))
    const isOwn = answer.ok && answer.data.exactCodeCount > 0
    const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: code })
    if (isOwn || this.element.dispatchEvent(scan)) this.scan(code)
  }

  async #passNextScan(code: string, fillIn: FillIn): Promise<void> {
    const { findCode, onNextScan } = this.#settings
    const find = async () => {
      const answer = await this.#rows.find(code)
      return answer.ok && answer.data.exactCodeCount > 0 ? answer.data.rows[0] : findCode?.(code)
    }
    const row = await this.#whileLookingUp(find())
    if (row) fillIn(this.element, () => onNextScan?.(row))
  }

  /** Keeps the form invalid while a lookup is running. */
  async #whileLookingUp<Found>(answer: Promise<Found>): Promise<Found> {
    this.#runningLookups.add(answer)
    this.#updateValidity()
    try {
      return await answer
    } finally {
      this.#runningLookups.delete(answer)
      this.#updateValidity()
    }
  }

  /** Whether the typed text matches no row and must be passed to `onText`. */
  get #isUnmatchedText(): boolean {
    const text = this.#input.value.trim()
    const isSearched = !this.#isOutdated && this.#query === text
    const isUnknown = isSearched && this.#listed.length === 0 && !CODE.test(latinDigits(text))
    return Boolean(this.#settings.onText && text && !this.#choiceId.value && !this.#choice && isUnknown)
  }

  #passText(): void {
    const text = this.#input.value.trim()
    this.#restoreChoice()
    this.#close()
    this.#settings.onText?.(text)
  }

  async #handleBlurAfter(search: Promise<unknown>, fillIn: FillIn): Promise<void> {
    this.#awaitSearch(search)
    await search
    this.#endWaiting(search, fillIn)
  }

  /** Ends the wait for a search, unless the user has entered something else meanwhile. */
  #endWaiting(search: Promise<unknown>, fillIn: FillIn): void {
    if (this.#awaitedSearch !== search) return
    this.#awaitSearch(undefined)
    if (document.activeElement !== this.#input) this.#handleBlur(fillIn)
  }

  /**
   * Handles leaving the field: the whole name or code of a single row chooses it, blanks restore the last choice, an
   * empty field gives it up, and any other text is marked as invalid.
   */
  #handleBlur(fillIn = this.#beginChoice()): void {
    // The text may be the name of a record, even of one that a colleague has just added, so wait for the search.
    const search = this.#runningSearch()
    if (search) {
      this.#hideList()
      void this.#handleBlurAfter(search, fillIn)
      return
    }
    if (this.#isUnmatchedText) {
      fillIn(this.element, () => this.#passText())
      return
    }
    if (this.#isWholeText) {
      fillIn(this.element, () => this.#choosePosition(0))
      return
    }
    this.#close()
    const { value } = this.#input
    if (this.#choiceId.value || (!value && !this.#choice)) return
    if (!value && !this.#settings.keepsChoice) {
      this.#setChoice(null, null)
      this.#settings.onChoose?.(null)
    } else if (!value.trim() || withoutDirectionMarks(value) === this.#choice?.text) this.#restoreChoice()
    else this.#input.ariaInvalid = 'true'
  }

  /** The search for the typed text, if it has not finished. */
  #runningSearch(): Promise<unknown> | undefined {
    if (this.#isSearchingAdded) return this.#addedSearch
    if (!this.#hasOnlyText) return undefined
    if (this.#pause) this.#open()
    return this.#isSearching ? this.#search : undefined
  }

  /** Whether the typed text is the code or the whole name of a single row. */
  get #isWholeText(): boolean {
    return this.#hasOnlyText && this.#isFirstUnambiguous && this.#query === this.#input.value.trim()
  }

  #choosePosition(position: number, isScan = false): void {
    const row = this.#listed[position]
    if (!row) return
    // The reloaded list may have a new row before the lookup of its code ends, which would choose it again.
    if (!isScan) this.#abandonLookup()
    if (this.#choice && this.#settings.show(row).id === this.#choice.id) {
      // The same row again: keep values changed since, such as a price.
      this.#choice.row = row
      this.#awaitSearch(undefined)
      this.#restoreChoice()
      this.#close()
      this.#focusNext()
    } else this.choose(row)
  }

  /** Moves the focus to the next field and selects its text. */
  #focusNext(): void {
    if (document.activeElement !== this.#input) return
    this.#isChoiceFinal = true
    const { next } = this.#settings
    const field = next?.() ?? this.#input
    field.select()
  }

  /** Opens the list and searches, at once or after a pause. */
  #open(pauseMs = 0): void {
    this.#cancelSearch()
    this.#isOutdated = true
    if (!this.#list.isOpen) this.#showMessage('جاري البحث...')
    if (pauseMs > 0) this.#pause = setTimeout(() => this.#open(), pauseMs)
    else this.#search = this.#find().catch(reportFailure)
  }

  #close(): void {
    this.#cancelSearch()
    this.#hideList()
  }

  #hideList(): void {
    this.#list.close()
    this.#input.ariaExpanded = 'false'
    this.#input.removeAttribute('aria-activedescendant')
  }

  /** Cancels a running search. */
  #cancelSearch(): void {
    if (this.#isSearching) latest(this)
    clearTimeout(this.#pause)
    this.#pause = undefined
    this.#isSearching = false
    this.#isSearchingAdded = false
    this.#isOutdated = false
  }

  async #find(): Promise<boolean> {
    // If the field shows a choice, list all rows, not only the chosen one.
    const query = this.#choiceId.value ? '' : this.#input.value.trim()
    const answer = await this.#requestRows(query, 0)
    if (!answer) return false
    this.#query = query
    this.#isFirstUnambiguous = answer.ok && answer.data.isFirstUnambiguous
    this.#isOutdated = false
    if (answer.ok) this.#offer(answer.data)
    else {
      this.#hasMore = false
      this.#showMessage(answer.message)
    }
    return true
  }

  /** Loads the next part of the rows. */
  async #findMore(): Promise<void> {
    if (!this.#hasMore || this.#isSearching || this.#pause) return
    const answer = await this.#requestRows(this.#query, this.#listed.length)
    if (answer?.ok) {
      this.#listed.push(...answer.data.rows)
      this.#list.extend(this.#listed.length)
      // Scrolling there again retries.
    } else if (answer) this.#list.setEndText(answer.message)
  }

  /** Returns undefined if the search was superseded. */
  async #requestRows(query: string, from: number): Promise<Answer<Found<T>> | undefined> {
    const isLatest = latest(this)
    this.#isSearching = true
    const answer = await this.#rows.find(query, from)
    if (!isLatest()) return undefined
    this.#isSearching = false
    if (answer.ok) this.#hasMore = answer.data.hasMore
    return answer
  }

  #offer({ rows, exactCodeCount, isFirstUnambiguous }: Found<T>): void {
    const { noMatchText = 'لا توجد نتائج مطابقة.', limit = rows.length, more } = this.#settings
    const { hint, show, choosesBestMatch, findCode } = this.#settings
    if (rows.length === 0) {
      this.#addedSearch = this.#searchAdded(noMatchText).catch(reportFailure)
      return
    }
    const last = rows.length > limit ? more?.(limit, rows.length) : ''
    this.#show(rows.slice(0, limit), { first: hint?.(), last })
    const chosenPosition = this.#query
      ? -1
      : this.#listed.findIndex((row) => show(row).id === this.#choice?.id)
    const isPartOfCode = findCode && exactCodeCount === 0 && isNumber(this.#query)
    const isUnambiguous =
      isFirstUnambiguous || (!isPartOfCode && (rows.length === 1 || (choosesBestMatch && this.#query !== '')))
    if (chosenPosition >= 0 || isUnambiguous) this.#highlight(Math.max(chosenPosition, 0))
  }

  /**
   * Searches again in the reloaded list before reporting no match, because a colleague may have just added
   * the row.
   */
  async #searchAdded(noMatchText: string): Promise<void> {
    const query = this.#query
    this.#showMessage('جاري البحث...')
    this.#isSearchingAdded = true
    const hasNew = await this.#rows.loadAdded().catch(reportFailure)
    if (!this.#isSearchingAdded || this.#isOutdated || this.#query !== query) return
    this.#isSearchingAdded = false
    if (hasNew) await this.#find()
    else this.#showMessage(noMatchText)
  }

  #showMessage(text: string): void {
    this.#show([], { first: text })
  }

  #show(rows: T[], remarks: Remarks): void {
    const words = searchWords(this.#query)
    this.#listed = rows
    this.#list.open(rows.length, (position) => this.#option(position, words), remarks)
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
