/**
 * Tracks the requests that fill a place on the page. Superseded requests are aborted, as are those of a place
 * that has been removed. After a failed refresh the place keeps its content.
 */
import type { Answer, Failure } from './api.ts'
import { noteFilters } from './filters.ts'

/** A load that takes longer than this is marked in its place. */
const MOMENT_MS = 400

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

  ask(path: string): void {
    // Some paths carry the time to prevent caching.
    this.paths.add(path.replace(/\b_t=\d+/, ''))
    this.#pending++
    underWay.add(this)
    if (!this.#isQuiet) setTimeout(() => this.isAsking && !this.isRefresh && this.showWaiting(), MOMENT_MS)
  }

  hear(answer: Answer<unknown>): void {
    if (!answer.ok && isBroken(answer)) this.failure = answer
    this.#pending--
    this.rest()
  }

  /** Deferred, because the next request often follows at once. */
  rest(): void {
    setTimeout(() => this.isAsking || this.#finish())
  }

  /** Marks the shown figures as outdated, because the user may have asked for other ones. */
  showWaiting(): void {
    const hasFigures = this.place?.firstElementChild && !this.place.querySelector(LOADING)
    if (hasFigures && !this.signal.aborted) this.place?.setAttribute('data-waits', 'جارٍ التحميل...')
  }

  #finish(): void {
    if (this.signal.aborted) return
    underWay.delete(this)
    this.place?.removeAttribute('data-waits')
  }

  end(): void {
    this.#finish()
    this.#end.abort()
  }
}

const newest = new WeakMap<object, Load>()
/** The paths that the shown content was loaded from, by slot. */
let shown = new WeakMap<object, ReadonlySet<string>>()
const underWay = new Set<Load>()

/** The load that requests sent by the running code belong to. It is valid until that code first awaits. */
let inHand: Load | undefined

export const loadInHand = (): Load | undefined => inHand

function take(load: Load): void {
  inHand = load
  queueMicrotask(() => {
    if (inHand === load) inHand = undefined
  })
}

/** Assigns the requests that `work` sends to an earlier load. */
export function onBehalfOf<T>(load: Load | undefined, work: () => T): T {
  const before = inHand
  inHand = load
  try {
    return work()
  } finally {
    inHand = before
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
  const load = new Load(place, shown.get(slot), isQuiet)
  const isWaiting = load.place?.hasAttribute('data-waits')
  newest.get(slot)?.end()
  newest.set(slot, load)
  if (isWaiting) load.showWaiting()
  load.rest()
  take(load)
  if (load.place) noteFilters(load.place)
  return () => {
    if (newest.get(slot) !== load) return false
    const { failure } = load
    if (failure && load.isRefresh && keepsContent(load.place, failure)) return false
    if (failure) shown.delete(slot)
    // If the caller sends no further request, the place has been drawn by then.
    else setTimeout(() => load.isAsking || shown.set(slot, load.paths))
    take(load)
    return true
  }
}

/**
 * Ties the following requests to a place, without superseding others: they are aborted only when the place
 * has left the page.
 */
export const whileShown = (place: Element): void => take(new Load(place, undefined, true))

/** Aborts the loads of places that have left the page. Call it after removing elements. */
export function endLeftLoads(): void {
  for (const load of underWay) if (load.place?.isConnected === false) load.end()
}

/**
 * Makes the next load of every slot count as a new one instead of a refresh, so that it replaces the content
 * even on failure.
 */
export function forgetShown(): void {
  shown = new WeakMap()
}

/** No usable answer, but a retry may help. */
const isBroken = ({ status, code }: Failure): boolean =>
  code !== 'ENDED' && (status === 0 || status === 429 || status >= 500 || code === 'NO_JSON')

let heed: (place: Element, failure: Failure) => boolean = () => false

/**
 * Sets the function that tells the user about a failed refresh and schedules a retry. It returns whether it
 * will retry.
 */
export function heedFailedRefreshes(heeder: typeof heed): void {
  heed = heeder
}

const NO_CONTENT = `:scope > .status-card:not([data-state=empty]), ${LOADING}`

/** Whether a place keeps its content after a failed refresh. If so, the retry has been scheduled. */
export const keepsContent = (place: Element | undefined, failure: Failure): boolean =>
  place?.firstElementChild != null &&
  !place.querySelector(NO_CONTENT) &&
  isBroken(failure) &&
  heed(place, failure)
