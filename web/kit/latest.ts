/**
 * Tracks the requests that fill a place on the page. Superseded requests are aborted, as are those of a place
 * that has been removed. After a failed refresh the place keeps its content.
 */
import type { Answer, Failure } from './api.ts'
import { rememberFilters } from './filters.ts'

/** A load that takes longer than this is marked in its place. */
const WAITING_DELAY_MS = 400

const LOADING = '.status-card[data-state=loading]'

/** The requests of one drawing of a place. */
class Load {
  readonly place: Element | undefined
  /** If the same paths were loaded for what is shown, this load is only a refresh. */
  readonly paths = new Set<string>()
  failure: Failure | undefined
  /** The paths that the shown content was loaded from. */
  readonly #shown: ReadonlySet<string> | undefined
  /** Whether the place shows its progress itself. */
  readonly #isQuiet: boolean
  readonly #end = new AbortController()
  #pending = 0

  constructor(place: unknown, shownPaths?: ReadonlySet<string>, isQuiet = false) {
    if (typeof Element !== 'undefined' && place instanceof Element && place.isConnected) this.place = place
    this.#shown = shownPaths
    this.#isQuiet = isQuiet
  }

  get signal(): AbortSignal {
    return this.#end.signal
  }

  get isAsking(): boolean {
    return this.#pending > 0
  }

  get isRefresh(): boolean {
    return this.#shown !== undefined && this.paths.isSubsetOf(this.#shown)
  }

  addRequest(path: string): void {
    // Some paths carry the time to prevent caching.
    this.paths.add(path.replace(/\b_t=\d+/, ''))
    this.#pending++
    runningLoads.add(this)
    if (!this.#isQuiet)
      setTimeout(() => this.isAsking && !this.isRefresh && this.markOutdated(), WAITING_DELAY_MS)
  }

  addAnswer(answer: Answer<unknown>): void {
    if (!answer.ok && isRetryable(answer)) this.failure = answer
    this.#pending--
    this.finishWhenIdle()
  }

  /** Deferred, because the next request often follows at once. */
  finishWhenIdle(): void {
    setTimeout(() => this.isAsking || this.#finish())
  }

  /** Marks the shown figures as outdated, because the user may have asked for other ones. */
  markOutdated(): void {
    const hasFigures = this.place?.firstElementChild && !this.place.querySelector(LOADING)
    if (hasFigures && !this.signal.aborted) this.place?.setAttribute('data-waits', 'جارٍ التحميل...')
  }

  #finish(): void {
    if (this.signal.aborted) return
    runningLoads.delete(this)
    this.place?.removeAttribute('data-waits')
  }

  abort(): void {
    this.#finish()
    this.#end.abort()
  }
}

const latestLoads = new WeakMap<object, Load>()
/** The paths that the shown content was loaded from, by slot. */
let shownPaths = new WeakMap<object, ReadonlySet<string>>()
const runningLoads = new Set<Load>()

/** The load that requests sent by the running code belong to. It is valid until that code first awaits. */
let currentLoad: Load | undefined

export const getCurrentLoad = (): Load | undefined => currentLoad

function setCurrentLoad(load: Load): void {
  currentLoad = load
  queueMicrotask(() => {
    if (currentLoad === load) currentLoad = undefined
  })
}

/** Makes the requests sent by `work` belong to `load`, or to no load if it is undefined. */
export function runForLoad<T>(load: Load | undefined, work: () => T): T {
  const before = currentLoad
  currentLoad = load
  try {
    return work()
  } finally {
    currentLoad = before
  }
}

/**
 * Drops late answers and aborts superseded requests. `slot` is what will be drawn into: an element, or the
 * state of a screen, which then passes its `place`. Call it before the request, and test the result after
 * each await:
 *
 *     const isLatest = latest(view)
 *     const answer = await callApi<Entry[]>('GET', 'journal-entries')
 *     if (!isLatest()) return
 *
 * The test also fails if a refresh got no usable answer: the place then keeps its content, and the frame
 * retries. Filters typed into from now on survive the redraw by `render`. Pass `isQuiet` if the place shows
 * its progress itself.
 */
export function latest(slot: object, place: unknown = slot, isQuiet = false): () => boolean {
  const load = new Load(place, shownPaths.get(slot), isQuiet)
  const isWaiting = load.place?.hasAttribute('data-waits')
  latestLoads.get(slot)?.abort()
  latestLoads.set(slot, load)
  if (isWaiting) load.markOutdated()
  load.finishWhenIdle()
  setCurrentLoad(load)
  if (load.place) rememberFilters(load.place)
  return () => {
    if (latestLoads.get(slot) !== load) return false
    const { failure } = load
    if (failure && load.isRefresh && keepContentAfterFailure(load.place, failure)) return false
    if (failure) shownPaths.delete(slot)
    // If the caller sends no further request, the place has been drawn by then.
    else setTimeout(() => load.isAsking || shownPaths.set(slot, load.paths))
    setCurrentLoad(load)
    return true
  }
}

/**
 * Ties the following requests to a place, without superseding others: they are aborted only when the place
 * has left the page.
 */
export const tieRequestsTo = (place: Element): void => setCurrentLoad(new Load(place, undefined, true))

/** Aborts the loads of places that have left the page. Call it after removing elements. */
export function abortRemovedLoads(): void {
  for (const load of runningLoads) if (load.place?.isConnected === false) load.abort()
}

/**
 * Makes the next load of every slot count as a new one instead of a refresh, so that it replaces the content
 * even on failure.
 */
export function forgetShownPaths(): void {
  shownPaths = new WeakMap()
}

/** No usable answer, but a retry may help. */
const isRetryable = ({ status, code }: Failure): boolean =>
  code !== 'ENDED' && (status === 0 || status === 429 || status >= 500 || code === 'NO_JSON')

let reportFailedRefresh: (place: Element, failure: Failure) => boolean = () => false

/**
 * Sets the function that tells the user about a failed refresh and schedules a retry. It returns whether it
 * will retry.
 */
export function onFailedRefresh(handler: typeof reportFailedRefresh): void {
  reportFailedRefresh = handler
}

const NO_CONTENT = `:scope > .status-card:not([data-state=empty]), ${LOADING}`

/** Whether a place keeps its content after a failed refresh. If so, the retry has been scheduled. */
export const keepContentAfterFailure = (place: Element | undefined, failure: Failure): boolean =>
  place?.firstElementChild != null &&
  !place.querySelector(NO_CONTENT) &&
  isRetryable(failure) &&
  reportFailedRefresh(place, failure)
