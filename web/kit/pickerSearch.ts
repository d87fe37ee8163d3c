/**
 * The search for the text in a picker's field. It waits until typing pauses, finds the rows and lists them. If there are
 * none, it looks for rows that colleagues have just added.
 */
import type { Answer } from './api.ts'
import { bidi } from './bidi.ts'
import { type Html, html } from './html.ts'
import { latest } from './latest.ts'
import { highlight, searchWords } from './matching.ts'
import { PickerList } from './pickerList.ts'
import { type Found, PickerRows } from './pickerRows.ts'
import type { PickerSettings } from './pickerSettings.ts'
import { reportFailure } from './toast.ts'

/** How long typing must pause before the server is asked. */
const TYPING_PAUSE_MS = 250

const SEARCHING = 'جاري البحث...'

const NOTHING: Found<never> & { query: string } = {
  query: '',
  rows: [],
  position: -1,
  by: 'words',
  hasMore: false,
}

type Step =
  /** Waits until typing pauses. */
  | { name: 'pause'; timer: ReturnType<typeof setTimeout> }
  /** Finds the rows. `end` resolves to false if another search has superseded this one. */
  | { name: 'rows'; end: Promise<unknown> }
  /** Has found none, and reloads the list. */
  | { name: 'added rows'; end: Promise<unknown> }
  /** Loads the next part of a long list. */
  | { name: 'next part' }

/** Returns the text to search for, or an empty one for all rows. The chosen row is highlighted among them. */
type Ask = () => { query: string; chosenId: string | undefined }

export class PickerSearch<T extends object> {
  readonly rows: PickerRows<T>
  readonly list: PickerList
  /** The result of the last search. */
  found: Found<T> & { query: string } = NOTHING
  /** What the search is doing. Undefined once the list shows its result. */
  #step: Step | undefined
  readonly #settings: PickerSettings<T>
  readonly #ask: Ask

  constructor(settings: PickerSettings<T>, list: HTMLElement, input: HTMLInputElement, ask: Ask) {
    this.#settings = settings
    this.#ask = ask
    this.rows = new PickerRows(settings)
    this.list = new PickerList(list, input, () => this.#findMore().catch(reportFailure))
  }

  /** Opens the list and searches. While the user is typing, the server is asked only when typing pauses. */
  open(isTyping = false): void {
    this.#cancel()
    if (!this.list.isOpen) this.#showMessage(SEARCHING)
    if (isTyping && this.rows.areSearchedByServer)
      this.#step = { name: 'pause', timer: setTimeout(() => this.open(), TYPING_PAUSE_MS) }
    else this.#begin('rows', this.#find())
  }

  /** The step ends with the work, even if that fails. The field waits for it and would never stop. */
  #begin(name: 'rows' | 'added rows', work: Promise<unknown>): void {
    const end = work.catch(reportFailure).finally(() => {
      if (this.#step === step) this.#step = undefined
    })
    const step: Step = { name, end }
    this.#step = step
  }

  close(): void {
    this.#cancel()
    this.list.close()
  }

  #cancel(): void {
    if (this.#step?.name === 'pause') clearTimeout(this.#step.timer)
    // Aborts the request.
    else if (this.#step && this.#step.name !== 'added rows') latest(this)
    this.#step = undefined
  }

  /**
   * Searches without waiting for a pause. Returns the end of the search, or undefined if the list already shows its
   * result.
   */
  searchNow(): Promise<unknown> | undefined {
    if (this.#step?.name === 'pause') this.open()
    return this.#step?.name === 'rows' ? this.#step.end : undefined
  }

  /** The end of the search for rows that colleagues have just added, if it is running. */
  get addedEnd(): Promise<unknown> | undefined {
    return this.#step?.name === 'added rows' ? this.#step.end : undefined
  }

  /** Whether the list still shows the rows for an earlier text. */
  get #isOutdated(): boolean {
    return this.#step?.name === 'pause' || this.#step?.name === 'rows'
  }

  /** Whether no row matches a text. */
  hasNone(text: string): boolean {
    return !this.#isOutdated && this.found.query === text && this.found.rows.length === 0
  }

  /** Whether a text is the code or the whole name of a single row. */
  hasOne(text: string): boolean {
    const { query, position, by } = this.found
    return query === text && position >= 0 && by !== 'words'
  }

  /**
   * Highlighting a row of the old results cancels the running search, so that its results do not replace the
   * row.
   */
  highlight(position: number): void {
    if (this.#isOutdated && this.list.count > 0) this.#cancel()
    this.list.highlight(position)
  }

  async #find(): Promise<boolean> {
    const { query, chosenId } = this.#ask()
    const answer = await this.#requestRows(query, 0)
    if (!answer) return false
    this.found = { ...(answer.ok ? answer.data : NOTHING), query }
    if (!answer.ok) this.#showMessage(answer.message)
    else if (this.found.rows.length > 0) this.#showRows(chosenId)
    else this.#begin('added rows', this.#findAdded())
    return true
  }

  /**
   * Searches again in the reloaded list before reporting no match, because a colleague may have just added
   * the row.
   */
  async #findAdded(): Promise<void> {
    const { query } = this.found
    this.#showMessage(SEARCHING)
    const hasNew = await this.rows.loadAdded().catch(reportFailure)
    if (this.#step?.name !== 'added rows' || this.found.query !== query) return
    this.#step = undefined
    if (hasNew) await this.#find()
    else this.#showMessage(this.#settings.noMatchText ?? 'لا توجد نتائج مطابقة.')
  }

  /** Loads the next part of the rows. */
  async #findMore(): Promise<void> {
    const { query, rows, hasMore } = this.found
    if (!hasMore || this.#step) return
    this.#step = { name: 'next part' }
    const answer = await this.#requestRows(query, rows.length)
    if (answer?.ok) {
      rows.push(...answer.data.rows)
      this.found.hasMore = answer.data.hasMore
      this.list.extend(rows.length)
      // Scrolling there again retries.
    } else if (answer) this.list.setEndText(answer.message)
  }

  /** Ends the step, or returns undefined if the search was superseded. */
  async #requestRows(query: string, from: number): Promise<Answer<Found<T>> | undefined> {
    const isLatest = latest(this)
    const answer = await this.rows.find(query, from)
    if (!isLatest()) return undefined
    this.#step = undefined
    return answer
  }

  #showRows(chosenId: string | undefined): void {
    const { query, rows, position } = this.found
    const { hint, show, limit = rows.length, more } = this.#settings
    const words = searchWords(query)
    const count = Math.min(rows.length, limit)
    this.list.open(count, (position) => this.#option(position, words), {
      first: hint?.(),
      last: rows.length > limit ? more?.(limit, rows.length) : '',
    })
    const chosenPosition = query ? -1 : rows.slice(0, limit).findIndex((row) => show(row).id === chosenId)
    const highlighted = Math.max(chosenPosition, position)
    if (highlighted >= 0) this.list.highlight(highlighted)
  }

  #showMessage(text: string): void {
    this.list.open(0, () => html``, { first: text })
  }

  #option(position: number, words: readonly string[]): Html {
    const { name, code, note, figures } = this.#settings.show(this.found.rows[position] as T)
    return html`<div class="picker-option" id="${this.list.element.id}-${position}" role="option" aria-selected="false"
      ><span class="picker-name">${highlight(name, words)}</span
      >${code && html`<bdi class="picker-code">${highlight(code, words)}</bdi>`}
      ${(note || figures) && html`<span class="picker-note"><span>${highlight(note ?? '', words)}</span> <span>${bidi(figures ?? '')}</span></span>`}</div>`
  }
}
