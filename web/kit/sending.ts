/**
 * Gives each submitted form a key that stays the same until its answer has arrived. The server recognises a
 * repeated key and does not carry out the form twice. The user can stop waiting for a late answer and retry.
 */
import type { Answer } from './api.ts'
import { html, render } from './html.ts'

/** The time after which the user is told that an answer is late. */
const LATE_MS = 6000

/** The keys of forms whose outcome is unknown, by their element. */
const unansweredKeys = new WeakMap<Element, string>()

/** The form being submitted. Users submit one at a time, so all writes until it ends belong to it. */
let currentSubmission: FormSubmission | undefined

/** The id of the password field that was added to a form after the server demanded a manager's password. */
export const ADDED_APPROVAL_ID = 'late-approval'

/** When each form was opened. The records shown in it had been loaded by then. */
const openings = new WeakMap<Element, number>()

export const recordOpening = (holder: Element): unknown => openings.set(holder, performance.now())

export const getCurrentSubmission = (): FormSubmission | undefined => currentSubmission

class FormSubmission {
  readonly #key: string
  readonly #opened: number | undefined
  readonly #approval: string | undefined
  readonly #limit = new AbortController()
  readonly #requests = new Map<string, number>()
  #isOutcomeUnknown = false

  constructor(key: string, holder: Element) {
    this.#key = key
    this.#opened = openings.get(holder)
    this.#approval = holder.querySelector<HTMLInputElement>(`#${ADDED_APPROVAL_ID}`)?.value
  }

  /** The body, with the manager's password if it was entered in an added field. */
  withApproval(body: object): object {
    return this.#approval ? { ...body, managerPassword: this.#approval } : body
  }

  /**
   * A form may send several requests. Each key consists of the path and how often it was requested before, so
   * that a retry may skip requests that have succeeded.
   */
  nextHeaders(path: string): Record<string, string> {
    const times = (this.#requests.get(path) ?? 0) + 1
    this.#requests.set(path, times)
    const headers = { 'X-Form-Key': `${this.#key}-${times}-${encodeURI(path)}` }
    if (this.#opened === undefined) return headers
    return { ...headers, 'X-Form-Age': String(performance.now() - this.#opened) }
  }

  /** Aborted when the user stops waiting. The server may still carry out the request. */
  get signal(): AbortSignal {
    return this.#limit.signal
  }

  stopWaiting(): void {
    this.#limit.abort()
  }

  addAnswer(answer: Answer<unknown>): void {
    this.#isOutcomeUnknown ||=
      !answer.ok && (isUnclearStatus(answer.status) || UNKNOWN_OUTCOME_CODES.includes(answer.code))
  }

  /**
   * Whether the server has answered all requests. False if none was sent, for example because the user
   * cancelled a question.
   */
  get isAnswered(): boolean {
    return this.#requests.size > 0 && !this.#isOutcomeUnknown
  }

  /** The key to use for the next try, if the outcome is unknown. */
  get retryKey(): string | undefined {
    return this.#isOutcomeUnknown ? this.#key : undefined
  }
}

const isUnclearStatus = (status: number): boolean => status === 0 || status >= 500

/** No answer of this server, or its refusal because the form has already been answered with other content. */
const UNKNOWN_OUTCOME_CODES = ['NO_JSON', 'FORM_CHANGED']

/** Submits a form. All requests that `work` sends by `callApi` carry the form's key. */
export async function submitForm<T>(holder: Element, work: () => T | Promise<T>): Promise<T> {
  const submission = new FormSubmission(unansweredKeys.get(holder) ?? newKey(), holder)
  currentSubmission = submission
  const timer = setTimeout(() => showLateNotice(holder, submission), LATE_MS)
  try {
    return await work()
  } finally {
    clearTimeout(timer)
    holder.querySelector('.form-late')?.remove()
    if (currentSubmission === submission) currentSubmission = undefined
    if (submission.retryKey) unansweredKeys.set(holder, submission.retryKey)
    else if (submission.isAnswered) unansweredKeys.delete(holder)
  }
}

/** `crypto.randomUUID` needs an encrypted connection, which local networks lack. */
function newKey(): string {
  return [...crypto.getRandomValues(new Uint32Array(4))].map((part) => part.toString(36)).join('')
}

function showLateNotice(holder: Element, submission: FormSubmission): void {
  const note = document.createElement('div')
  note.className = 'form-late'
  note.role = 'status'
  render(
    note,
    html`<p>لم يصل رد الخادم بعد. يمكنك الانتظار، أو إيقافه ثم إعادة المحاولة.</p>
      <button type="button" class="btn btn-sm">إيقاف الانتظار</button>`,
  )
  note.querySelector('button')?.addEventListener('click', () => submission.stopWaiting())
  const place = holder.querySelector('.modal-body') ?? holder
  place.prepend(note)
  note.scrollIntoView({ block: 'nearest' })
}
