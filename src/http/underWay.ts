/**
 * Limits what large read requests take from others. Work in steps (see `turns.ts`) is scheduled step by step,
 * and requests with the fewest steps so far go first. A request that collects many rows in memory needs one
 * of a few slots, which it keeps until its response is converted to text.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { ServerResponse } from 'node:http'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

/** A report of a large company has about 100,000 rows and takes about 100 MB. */
const PLACES = 3

/** The rows that a request may collect without a slot: about one month of such a report. */
const FEW_ROWS = 15_000
/** The rows that all requests together may collect without a slot. */
const MOST_ROWS = 200_000

/**
 * The long responses that a user may leave unread, over all connections. Compressed, each takes about 10 MB.
 */
const MOST_UNREAD = 50

/** The long responses in progress, by user. */
const underWay = new Map<string, Set<ServerResponse>>()

/**
 * Thrown to abort a service whose request must wait for a slot, so that its rows do not stay in memory. The
 * request is then processed from the start.
 */
export class Postponed extends Error {
  constructor() {
    super('The request starts again when a slot is free.')
  }
}

/** The state of one read request. */
class Reading {
  readonly #res: ServerResponse
  readonly userId: string
  turns = 0
  /** The rows collected without a slot. */
  #rows = 0

  constructor(res: ServerResponse, userId: string) {
    this.#res = res
    this.userId = userId
  }

  /** Waits for this request's next turn. Short requests are handled in between. */
  async nextTurn(): Promise<void> {
    this.turns++
    await new Promise<void>((go) => {
      if (line.push({ reading: this, go }) === 1) setImmediate(serveNext)
    })
  }

  /** Must be called for each batch of rows that stays in memory until the request is complete. */
  gather(count: number): void {
    if (places.has(this)) {
      if (places.isWantedOf(this)) this.#postpone()
      return
    }
    this.#rows += count
    rowsWithoutPlace += count
    if (this.#rows <= FEW_ROWS && rowsWithoutPlace <= MOST_ROWS) return
    if (places.letsIn(this)) this.#forgetRows()
    else this.#postpone()
  }

  /** A response that is partly sent cannot start again, so it continues. */
  #postpone(): void {
    if (!this.#res.headersSent) throw new Postponed()
  }

  #forgetRows(): void {
    rowsWithoutPlace -= this.#rows
    this.#rows = 0
  }

  /** Releases the slot once the collected rows are no longer in memory. */
  #letGo(): void {
    this.#forgetRows()
    places.leave(this)
  }

  /** Waits for a slot. Returns false if the client has disconnected. */
  async wait(): Promise<boolean> {
    this.#letGo()
    if (!this.#res.closed) await places.wait(this)
    return !this.#res.closed
  }

  /** Must be called before a long response is sent. */
  send(): void {
    this.assertHeard()
    if (this.#leavesTooMuch)
      throw new Refusal('ما زالت ردود كثيرة في طريقها إليك. انتظر حتى يصل بعضها ثم أعد المحاولة.', {
        status: 429,
        code: 'TOO_MANY_ANSWERS',
      })
    this.#noteOnWay()
  }

  get #leavesTooMuch(): boolean {
    const others = [...(underWay.get(this.userId) ?? [])].filter((res) => res !== this.#res)
    return others.filter(({ writableLength }) => writableLength > 0).length >= MOST_UNREAD
  }

  #noteOnWay(): void {
    underWay.set(this.userId, (underWay.get(this.userId) ?? new Set()).add(this.#res))
  }

  get isHeard(): boolean {
    return !this.#res.closed
  }

  /** Throws if the client has disconnected, so that no work is done for it. */
  assertHeard(): void {
    if (!this.isHeard) throw new Refusal('انقطع الاتصال قبل أن يكتمل الرد.')
  }

  /**
   * Ends the processing. The part that the client has not read yet stays in memory and counts
   * as an unread response.
   */
  close(): void {
    this.#letGo()
    const { writableEnded, writableFinished, closed } = this.#res
    if (!writableEnded || writableFinished || closed) return
    if (this.#leavesTooMuch) this.#res.destroy()
    else this.#noteOnWay()
  }

  /** Called when the connection is closed. */
  forget(): void {
    this.#letGo()
    const ofUser = underWay.get(this.userId)
    ofUser?.delete(this.#res)
    if (ofUser?.size === 0) underWay.delete(this.userId)
  }
}

/** Rows held by requests without a slot. */
let rowsWithoutPlace = 0

/** The slots for requests that collect many rows, and the queue for them. */
class Places {
  readonly #inside = new Set<Reading>()
  readonly #waiting = new Map<Reading, () => void>()

  has(reading: Reading): boolean {
    return this.#inside.has(reading)
  }

  letsIn(reading: Reading): boolean {
    if (this.#inside.size < PLACES) this.#inside.add(reading)
    return this.has(reading)
  }

  /**
   * Whether the slot is needed by another user. While others wait, each user may keep only
   * the first of their slots.
   */
  isWantedOf(reading: Reading): boolean {
    const first = this.#inside.values().find(({ userId }) => userId === reading.userId)
    return first !== reading && this.#firstWithout() !== undefined
  }

  /** The first waiting request of a user without a slot. */
  #firstWithout(): Reading | undefined {
    const users = new Set(this.#inside.values().map(({ userId }) => userId))
    return this.#waiting.keys().find(({ userId }) => !users.has(userId))
  }

  /** Resolves when the request has got a slot, or has left the queue. */
  async wait(reading: Reading): Promise<void> {
    await new Promise<void>((end) => {
      this.#waiting.set(reading, end)
      this.#fill()
    })
  }

  leave(reading: Reading): void {
    this.#endWait(reading)
    this.#inside.delete(reading)
    this.#fill()
  }

  #fill(): void {
    while (this.#inside.size < PLACES) {
      const next = this.#firstWithout() ?? this.#waiting.keys().next().value
      if (!next) return
      this.#inside.add(next)
      this.#endWait(next)
    }
  }

  #endWait(reading: Reading): void {
    this.#waiting.get(reading)?.()
    this.#waiting.delete(reading)
  }
}

const places = new Places()

/** Requests that wait for their next turn. */
const line: { reading: Reading; go: () => void }[] = []

/**
 * A quarter of the time belongs to the request that has waited longest, so that short requests never block a
 * long one forever. A turn counts with at most this duration, because a few take ten times as long as usual.
 */
const LONGEST_TURN_MS = 100
let turnBegun = 0
let nextFairTurn = 0
let isFair = false

/** Runs one turn and then lets Node handle new requests. */
function serveNext(): void {
  const now = performance.now()
  if (isFair) nextFairTurn = now + 3 * Math.min(now - turnBegun, LONGEST_TURN_MS)
  turnBegun = now
  isFair = now >= nextFairTurn
  const next = isFair ? line[0] : line.reduce((a, b) => (b.reading.turns < a.reading.turns ? b : a))
  if (next) line.splice(line.indexOf(next), 1)
  next?.go()
  if (line.length > 0) setImmediate(serveNext)
}

const current = new AsyncLocalStorage<Reading>()

/** The state of the current read request. Undefined for requests that write, which are never interrupted. */
export const currentReading = (): Reading | undefined => current.getStore()

/**
 * Processes a request. A GET request with a session takes turns with others, and if it must wait
 * for a slot, it is processed again from the start. The session is then checked again, because it
 * may have ended meanwhile.
 */
export async function asReading(
  ctx: Ctx,
  answer: () => Promise<boolean>,
  recognise: () => void,
): Promise<boolean> {
  const { method, res, session } = ctx
  if (method !== 'GET' || !session) return answer()
  const reading = new Reading(res, session.user.id)
  res.once('close', () => reading.forget())
  try {
    while (true)
      try {
        // Many requests can arrive at once, so this waits before the first work. The
        // client may be gone by then.
        await reading.nextTurn()
        if (!reading.isHeard) return true
        return await current.run(reading, answer)
      } catch (error) {
        if (!(error instanceof Postponed)) throw error
        if (!(await reading.wait())) return true
        recognise()
      }
  } finally {
    reading.close()
  }
}
