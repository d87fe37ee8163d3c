/**
 * Forms on their way to the server. One whose answer is lost is sent again with the same key, by which the server knows
 * it and does nothing twice; and nobody has to wait for an answer that does not come.
 */
import type { Answer } from './api.ts'
import { html, render } from './html.ts'

/** How long a form may be on its way before its user is told. */
const LATE_MS = 6000

/** The keys of forms that are still without an answer, by the elements that hold them. */
const unanswered = new WeakMap<Element, string>()

/** The form that is being sent. A user sends one at a time, and whatever is written meanwhile belongs to it. */
let current: FormOnItsWay | undefined

/** The field for a manager's password in a form that was opened without one. */
export const LATE_APPROVAL = 'late-approval'

/** When forms were opened. What they hold had been read by then. */
const openings = new WeakMap<Element, number>()

export const noteOpening = (holder: Element): unknown => openings.set(holder, performance.now())

export const formOnItsWay = (): FormOnItsWay | undefined => current

class FormOnItsWay {
  readonly #key: string
  readonly #opened: number | undefined
  readonly #approval: string | undefined
  readonly #limit = new AbortController()
  readonly #requests = new Map<string, number>()
  #isOpen = false

  constructor(key: string, holder: Element) {
    this.#key = key
    this.#opened = openings.get(holder)
    this.#approval = holder.querySelector<HTMLInputElement>(`#${LATE_APPROVAL}`)?.value
  }

  /** What is written, with the password that the server has demanded of a form that had no field for it. */
  approved(body: object): object {
    return this.#approval ? { ...body, managerPassword: this.#approval } : body
  }

  /**
   * Some forms need several requests. Each is known by what it asks for and how often that was asked before, so that a next
   * try may leave out what has been done.
   */
  nextHeaders(path: string): Record<string, string> {
    const times = (this.#requests.get(path) ?? 0) + 1
    this.#requests.set(path, times)
    const headers = { 'X-Form-Key': `${this.#key}-${times}-${encodeURI(path)}` }
    if (this.#opened === undefined) return headers
    return { ...headers, 'X-Form-Age': String(performance.now() - this.#opened) }
  }

  /** Ends the waiting, not what the server may be doing. */
  get signal(): AbortSignal {
    return this.#limit.signal
  }

  stopWaiting(): void {
    this.#limit.abort()
  }

  hear(answer: Answer<unknown>): void {
    this.#isOpen ||= !answer.ok && (isUnclear(answer.status) || OPEN_CODES.includes(answer.code))
  }

  /** Whether the server has told what became of it. A try that ended on the page, as by a question, has told nothing. */
  get isAnswered(): boolean {
    return this.#requests.size > 0 && !this.#isOpen
  }

  /** What the form has to be sent with again, as long as nobody knows what became of it. */
  get openKey(): string | undefined {
    return this.#isOpen ? this.#key : undefined
  }
}

const isUnclear = (status: number): boolean => status === 0 || status >= 500

/** No answer of this server, and its word that the form was answered before, with another content. */
const OPEN_CODES = ['NO_JSON', 'FORM_CHANGED']

/** Does the work of a form. What it asks of the server by `callApi` carries the form's key. */
export async function sendForm<T>(holder: Element, work: () => T | Promise<T>): Promise<T> {
  const form = new FormOnItsWay(unanswered.get(holder) ?? newKey(), holder)
  current = form
  const timer = setTimeout(() => showLateness(holder, form), LATE_MS)
  try {
    return await work()
  } finally {
    clearTimeout(timer)
    holder.querySelector('.form-late')?.remove()
    if (current === form) current = undefined
    if (form.openKey) unanswered.set(holder, form.openKey)
    else if (form.isAnswered) unanswered.delete(holder)
  }
}

/** Browsers make whole ids only on encrypted connections, which a local network lacks. */
function newKey(): string {
  return [...crypto.getRandomValues(new Uint32Array(4))].map((part) => part.toString(36)).join('')
}

function showLateness(holder: Element, form: FormOnItsWay): void {
  const note = document.createElement('div')
  note.className = 'form-late'
  note.role = 'status'
  render(
    note,
    html`<p>لم يصل رد الخادم بعد. يمكنك الانتظار، أو إيقافه ثم إعادة المحاولة.</p>
      <button type="button" class="btn btn-sm">إيقاف الانتظار</button>`,
  )
  note.querySelector('button')?.addEventListener('click', () => form.stopWaiting())
  const place = holder.querySelector('.modal-body') ?? holder
  place.prepend(note)
  note.scrollIntoView({ block: 'nearest' })
}
