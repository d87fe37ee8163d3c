/** What the page asks the server for in order to draw it, and what becomes of that when the user has gone on. */
import type { Answer, Failure } from './api.ts'
import { noteFilters } from './filters.ts'

/** Whatever takes longer is seen in its place. */
const MOMENT_MS = 400

const LOADING = '.status-card[data-state=loading]'

/** The requests by which a place is drawn. */
class Load {
  readonly place: Element | undefined
  /** They tell whether it is only a refresh of what is there. */
  readonly paths = new Set<string>()
  failure: Failure | undefined
  /** The paths by which there came what the place shows. */
  readonly #shown: ReadonlySet<string> | undefined
  /** Whether the place tells by itself how far it has come. */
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
    // Some addresses carry the time, so that nothing old is answered.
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

  /** Often the next request follows at once. */
  rest(): void {
    setTimeout(() => this.isAsking || this.#finish())
  }

  /** Figures stay until others come: whoever has asked for other ones must not take them for those. */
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
/** The paths by which there came what is on screen, for each slot. */
let shown = new WeakMap<object, ReadonlySet<string>>()
const underWay = new Set<Load>()

/** What the code that is just running asks the server for belongs to it. */
let inHand: Load | undefined

export const loadInHand = (): Load | undefined => inHand

function take(load: Load): void {
  inHand = load
  queueMicrotask(() => {
    if (inHand === load) inHand = undefined
  })
}

/** Lets some work ask for a load that was in hand earlier. */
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
 * Drops answers that come too late, and ends their requests. `slot` is what will be drawn into: an element, or the state of
 * a screen, which then names its `place`. What is typed into filters there from now on stays when `render` draws it anew.
 * Called before asking, it gives the test for after each await:
 *
 *     const isLatest = latest(view)
 *     const answer = await callApi<Entry[]>('GET', 'journal-entries')
 *     if (!isLatest()) return
 *
 * It also says no when the same could not be loaded anew: then the place keeps what it shows, and the frame tries again.
 * Where `isQuiet`, the place tells by itself what it still waits for.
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
    // Unless it asks for more, it is drawn by then.
    else setTimeout(() => load.isAsking || shown.set(slot, load.paths))
    take(load)
    return true
  }
}

/** For what is drawn whenever it comes: its requests end only when the place has left the page. */
export const whileShown = (place: Element): void => take(new Load(place, undefined, true))

/** To be called when something has left the page: nobody waits any more for what was to be drawn there. */
export function endLeftLoads(): void {
  for (const load of underWay) if (load.place?.isConnected === false) load.end()
}

/** After this, whatever is on screen is no earlier state of what will be loaded. */
export function forgetShown(): void {
  shown = new WeakMap()
}

/** There was no usable answer, and there may be one soon. */
const isBroken = ({ status, code }: Failure): boolean =>
  code !== 'ENDED' && (status === 0 || status === 429 || status >= 500 || code === 'NO_JSON')

let heed: (place: Element, failure: Failure) => boolean = () => false

/** Takes who tells the user that a place could not be loaded anew, and tries again. He says whether he will. */
export function heedFailedRefreshes(heeder: typeof heed): void {
  heed = heeder
}

const NO_CONTENT = `:scope > .status-card:not([data-state=empty]), ${LOADING}`

/** Whether a place goes on showing what it shows after a refresh that has failed. */
export const keepsContent = (place: Element | undefined, failure: Failure): boolean =>
  place?.firstElementChild != null &&
  !place.querySelector(NO_CONTENT) &&
  isBroken(failure) &&
  heed(place, failure)
