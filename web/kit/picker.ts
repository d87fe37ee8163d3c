/**
 * The field that searches for a record. It keeps the last choice while the user types a text to replace it.
 * `pickerSearch.ts` lists the rows for that text.
 */
import { isolateLeftToRight, keepLatinNames, latinDigits, withoutDirectionMarks } from '../../core/text.ts'
import { focusAndSelect } from './fields.ts'
import { beginChoice, type FillIn } from './fillIn.ts'
import { fieldAfter } from './focus.ts'
import { html, render } from './html.ts'
import { isCode } from './matching.ts'
import './scans.ts'
import { PickerSearch } from './pickerSearch.ts'
import type { PickerOption, PickerSettings } from './pickerSettings.ts'
import { showToast } from './toast.ts'

/** Why the form is not sent while a search is running. */
const STILL_SEARCHING = 'ما زال البحث جارياً عما أُدخل هنا.'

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

/** A running lookup of a code. */
interface Lookup<T> {
  /** The choice that the row will replace. Undefined if the row belongs to the next line. */
  replaced?: PickerChoice<T> | null
  isAbandoned?: true
}

class Picker<T extends object> {
  readonly id: string
  readonly element = document.createElement('div')
  readonly #settings: PickerSettings<T>
  readonly #input: HTMLInputElement
  readonly #choiceId: HTMLInputElement
  readonly #about: HTMLElement
  readonly #search: PickerSearch<T>
  /** The last choice. It is restored if the user searches and then chooses nothing. */
  #choice: PickerChoice<T> | null = null
  /** Whether the user has chosen a row since focusing the field. */
  #isChoiceFinal = false
  /** The choice that the user is typing. It begins with the first letter, and corrections belong to it. */
  #typedChoice: FillIn | undefined
  /** The search whose result will be chosen, because the user has confirmed the text or left the field. */
  #awaitedSearch: Promise<unknown> | undefined
  /** The running lookups, in the order of their codes. The form waits for them. */
  readonly #lookups = new Set<Lookup<T>>()
  /** The lookup for the current text. Pressing Enter again does not start a second. */
  #currentLookup: Lookup<T> | undefined

  constructor(settings: PickerSettings<T>) {
    const { id, name = id, label, placeholder, required, autofocus, chosen = null, stored } = settings
    this.id = id
    this.#settings = settings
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
    this.#search = new PickerSearch(settings, list as HTMLElement, this.#input, () => ({
      // If the field shows a choice, list all rows, not only the chosen one.
      query: this.#choiceId.value ? '' : this.#text,
      chosenId: this.#choice?.id,
    }))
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
    return this.#text === ''
  }

  get #text(): string {
    return this.#input.value.trim()
  }

  /** Chooses a row, or nothing with null, as if by the user. */
  choose(row: T | null): void {
    this.#awaitSearch(undefined)
    this.#setChoice(row, row && this.#settings.show(row))
    this.#search.close()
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
    // Several people or articles can have the same name.
    const code = option?.code && !option.chosenText ? isolateLeftToRight(option.code) : null
    this.#choice = option
      ? { row, id: option.id, text: option.chosenText ?? option.name, about: option.about ?? code }
      : null
    this.#restoreChoice()
  }

  #restoreChoice(): void {
    this.#typedChoice = undefined
    const { id = '', text = '', about } = this.#choice ?? {}
    this.#input.value = keepLatinNames(text)
    this.#setChoiceId(id, about)
  }

  #discardText(): void {
    this.#restoreChoice()
    this.#search.close()
  }

  #setChoiceId(id: string, about?: string | null): void {
    this.#about.textContent = about ?? ''
    this.#about.hidden = !about
    this.#choiceId.value = id
    this.#input.classList.toggle('is-searched', !id)
    this.#updateValidity()
    this.#input.ariaInvalid = null
  }

  /** The form refuses a text that belongs to no row, and waits for running lookups. */
  #updateValidity(): void {
    const isAwaited = this.#hasOnlyText && this.#awaitedSearch !== undefined
    const isSearching = isAwaited || this.#lookups.size > 0
    const fault = this.#hasOnlyText ? 'اختر من القائمة.' : ''
    const hadSearch = this.#input.validationMessage === STILL_SEARCHING
    this.#input.setCustomValidity(isSearching ? STILL_SEARCHING : fault)
    // The form may show that message at the field. It removes it with the next change.
    if (hadSearch && !isSearching) this.#input.dispatchEvent(new Event('change'))
  }

  /** Whether the field has a text for which no row was chosen. */
  get #hasOnlyText(): boolean {
    return !this.#choiceId.value && this.#text !== ''
  }

  #listen(): void {
    this.#input.addEventListener('input', () => this.#searchTypedText(true))
    this.#input.addEventListener('mousedown', (event) => {
      if (!this.#choiceId.value) return
      // Select the whole text instead of setting the cursor, because typing replaces the choice.
      event.preventDefault()
      focusAndSelect(this.#input)
    })
    this.#input.addEventListener('click', () => {
      this.#isChoiceFinal = false
      this.#search.open()
    })
    this.#input.addEventListener('keydown', (event) => this.#handleKey(event))
    this.#input.addEventListener('scan', (event) => {
      event.preventDefault()
      if (this.#settings.findCode || !this.#search.rows.areLoaded)
        this.scan(event.detail, this.#isChoiceFinal)
      else void this.#forwardScan(event.detail)
    })
    this.#input.addEventListener('blur', ({ relatedTarget }) => this.#handleBlur(relatedTarget))
    const { list } = this.#search
    // Keep the focus in the field. Otherwise the list closes before the click arrives.
    list.element.addEventListener('mousedown', (event) => event.preventDefault())
    list.element.addEventListener('click', ({ target }) =>
      this.#beginChoice()(this.element, () => this.#choosePosition(list.positionOf(target as Element))),
    )
  }

  /** Starts a search for the current text. */
  #searchTypedText(isTyping = false): void {
    this.#typedChoice ??= beginChoice()
    this.#currentLookup = undefined
    this.#setChoiceId('')
    this.#awaitSearch(undefined)
    this.#search.open(isTyping)
  }

  /** A choice begins when its text is typed. What the user has typed into other fields since stays. */
  #beginChoice(): FillIn {
    return this.#typedChoice ?? beginChoice()
  }

  #handleKey(event: KeyboardEvent): void {
    const { key } = event
    const { isOpen, highlighted } = this.#search.list
    // Enter must not submit the form, neither when it makes a choice nor when pressed once more.
    if (!isOpen && ['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) this.#search.open()
    else if (!isOpen) return
    else if (key === 'Escape') this.#search.close()
    else if (key === 'ArrowDown') this.#search.highlight(highlighted + 1)
    else if (key === 'ArrowUp') this.#search.highlight(Math.max(highlighted, 0) - 1)
    else if (key === 'Home') this.#search.highlight(0)
    else if (key === 'End') this.#search.highlight(-1)
    // Scanners send code and Enter before the rows have arrived.
    else if (key === 'Enter') void this.#chooseMatch(this.#beginChoice())
    else return
    event.preventDefault()
  }

  #handleBlur(next: EventTarget | null): void {
    // If another window gets the focus, the field keeps it in this one, and the user may go on typing here.
    if (document.activeElement === this.#input) return
    this.#isChoiceFinal = false
    // The open list would cover the next field.
    if (this.#awaitedSearch) this.#search.list.close()
    else this.#endTyping()
    // The next field may have been hidden, because it exists only with a choice.
    if (next instanceof HTMLElement && !next.checkVisibility()) focusAndSelect(fieldAfter(next))
  }

  /**
   * Chooses the match for the Enter key. If the rows are still loading, the focus moves on at once, so that
   * typing continues in the next field.
   */
  async #chooseMatch(fillIn: FillIn, isScan = false): Promise<void> {
    const { next, findCode } = this.#settings
    let search = this.#search.searchNow()
    this.#awaitSearch(this.#search.rows.areLoaded ? undefined : search)
    if (this.#awaitedSearch) next?.().select()
    const isFound = await (search ?? true)
    // A possible code is looked up by `findCode` instead, so that the next scan need not wait for the list.
    const { addedEnd } = this.#search
    if (addedEnd && (!findCode || ARABIC_LETTER.test(this.#text))) {
      search = addedEnd
      this.#awaitSearch(search)
      await search
      if (this.#awaitedSearch !== search) return
    }
    if (isFound && this.#search.list.isOpen) this.#takeMatch(fillIn, isScan)
    if (search) this.#endWaiting(search, fillIn)
  }

  #takeMatch(fillIn: FillIn, isScan: boolean): void {
    const { found, list } = this.#search
    const { highlighted } = list
    // A scanner sends whole codes: a name or another code that only contains this one belongs to another record.
    const isMeant = highlighted >= 0 && (!isScan || found.by === 'code')
    if (isMeant) fillIn(this.element, () => this.#choosePosition(highlighted, isScan))
    else if (!isScan && this.#isUnmatchedText) fillIn(this.element, () => this.#passText())
    else void this.#lookUpCode(fillIn, isScan)
  }

  /**
   * Once the user has left the field, the whole name or code of a single row chooses it, blanks restore the last choice,
   * an empty field gives it up, and any other text is marked as invalid.
   */
  #endTyping(fillIn = this.#beginChoice()): void {
    // The text may be the name of a record, even of one that a colleague has just added, so wait for the search.
    const search = this.#search.addedEnd ?? (this.#hasOnlyText ? this.#search.searchNow() : undefined)
    if (search) {
      this.#search.list.close()
      this.#awaitSearch(search)
      void search.then(() => this.#endWaiting(search, fillIn))
    } else if (this.#isUnmatchedText) fillIn(this.element, () => this.#passText())
    else if (this.#hasOnlyText && this.#search.hasOne(this.#text))
      fillIn(this.element, () => this.#choosePosition(this.#search.found.position))
    else this.#endWithoutMatch()
  }

  #endWithoutMatch(): void {
    this.#search.close()
    const { value } = this.#input
    if (this.#choiceId.value || (!value && !this.#choice)) return
    if (!value && !this.#settings.keepsChoice) {
      this.#setChoice(null, null)
      this.#settings.onChoose?.(null)
    } else if (!value.trim() || withoutDirectionMarks(value) === this.#choice?.text) this.#restoreChoice()
    else this.#input.ariaInvalid = 'true'
  }

  #awaitSearch(search: Promise<unknown> | undefined): void {
    this.#awaitedSearch = search
    this.#input.ariaBusy = search ? 'true' : null
    this.#updateValidity()
  }

  /** Ends the wait for a search, unless the user has entered something else meanwhile. */
  #endWaiting(search: Promise<unknown>, fillIn: FillIn): void {
    if (this.#awaitedSearch !== search) return
    this.#awaitSearch(undefined)
    if (document.activeElement !== this.#input) this.#endTyping(fillIn)
  }

  /** Whether the typed text matches no row and must be passed to `onText`. */
  get #isUnmatchedText(): boolean {
    const isUnknown = this.#search.hasNone(this.#text) && !isCode(this.#text)
    return Boolean(this.#settings.onText && this.#hasOnlyText && !this.#choice && isUnknown)
  }

  #passText(): void {
    const text = this.#text
    this.#discardText()
    this.#settings.onText?.(text)
  }

  #choosePosition(position: number, isScan = false): void {
    const row = this.#search.found.rows[position]
    if (!row) return
    // The reloaded list may have a new row before the lookup of its code ends, which would choose it again.
    if (!isScan) this.#abandonLookup()
    if (this.#choice && this.#settings.show(row).id === this.#choice.id) {
      // The same row again: keep values changed since, such as a price.
      this.#choice.row = row
      this.#awaitSearch(undefined)
      this.#discardText()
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
      this.#discardText()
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
    this.#discardText()
    const answer = await this.#whileLookingUp(this.#search.rows.find(code))
    const isOwn = answer.ok && answer.data.by === 'code'
    const scan = new CustomEvent('scan', { bubbles: true, cancelable: true, detail: code })
    if (isOwn || this.element.dispatchEvent(scan)) this.scan(code)
  }

  async #passNextScan(code: string, fillIn: FillIn): Promise<void> {
    const { findCode, onNextScan } = this.#settings
    const find = async () => {
      const answer = await this.#search.rows.find(code)
      if (!answer.ok || answer.data.by !== 'code') return findCode?.(code)
      const { rows, position } = answer.data
      if (position >= 0) return rows[position]
      showToast(`الكود ${code} يخص أكثر من سجل. ابحث بالاسم.`, 'warning')
      return undefined
    }
    const row = await this.#whileLookingUp(find())
    if (row) fillIn(this.element, () => onNextScan?.(row))
  }

  /** Looks up a code that no listed row has. */
  async #lookUpCode(fillIn: FillIn, isScan: boolean): Promise<void> {
    const { findCode, onNextScan } = this.#settings
    const code = latinDigits(this.#text)
    const { rows, by } = this.#search.found
    // Several rows match a name, or have the same code. The user chooses from the list.
    const isListed = by === 'code' || (!isScan && rows.length > 0 && !isCode(code))
    if (!findCode || !code || isListed || this.#currentLookup) return
    if (!isScan) this.#abandonLookup()
    // Select the text, so that the next scan replaces it.
    if (document.activeElement === this.#input) this.#input.select()
    const lookup: Lookup<T> = { replaced: this.#choice }
    this.#currentLookup = lookup
    const row = await this.#whileLookingUp(findCode(code), lookup)
    if (this.#currentLookup === lookup) this.#currentLookup = undefined
    if (lookup.isAbandoned) return
    // An earlier scan has been chosen here, so this one belongs to the next line.
    const isNext = this.#choice !== lookup.replaced
    if (isNext && this.#isText(code)) {
      this.#discardText()
    }
    if (row) fillIn(this.element, () => (isNext ? onNextScan?.(row) : this.#chooseEarlier(code, row)))
  }

  #isText(code: string): boolean {
    return latinDigits(this.#text) === code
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
      this.#endTyping()
    }
  }

  /** Drops the lookup whose row would be chosen here, because the user has entered something else instead. */
  #abandonLookup(): void {
    const first = [...this.#lookups].find(({ replaced }) => replaced !== undefined)
    const replacing = first?.replaced === this.#choice ? first : undefined
    const lookup = this.#settings.isEmptiedByChoice ? this.#currentLookup : replacing
    if (!lookup) return
    lookup.isAbandoned = true
    this.#lookups.delete(lookup)
    this.#updateValidity()
  }

  /** Keeps the form invalid while a lookup is running. */
  async #whileLookingUp<Found>(answer: Promise<Found>, lookup: Lookup<T> = {}): Promise<Found> {
    this.#lookups.add(lookup)
    this.#updateValidity()
    try {
      return await answer
    } finally {
      this.#lookups.delete(lookup)
      this.#updateValidity()
    }
  }
}
