/**
 * Keeps large read requests from slowing down others and from filling the memory. Work in steps (see
 * `turns.ts`) is scheduled step by step, and requests with the fewest steps so far go first. A request that
 * collects many rows in memory needs one of a few slots, which it keeps until its response is converted to text.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { ServerResponse } from 'node:http'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

/** A report of a large company has about 100,000 rows and takes about 100 MB. */
const MAX_SLOTS = 3

/** The rows that a request may collect without a slot: about one month of such a report. */
const MAX_ROWS_WITHOUT_SLOT = 15_000
/** The rows that all requests together may collect without a slot. */
const MAX_TOTAL_ROWS_WITHOUT_SLOT = 200_000

/**
 * The long responses that a user may leave unread, over all connections. Compressed, each takes about 10 MB.
 */
const MAX_UNREAD_RESPONSES = 50

/** The long responses in progress, by user. */
const responsesByUser = new Map<string, Set<ServerResponse>>()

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
class ReadRequest {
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
      if (queue.push({ reading: this, go }) === 1) setImmediate(runNextTurn)
    })
  }

  /** Must be called for each batch of rows that stays in memory until the request is complete. */
  addRows(count: number): void {
    if (slots.has(this)) {
      if (slots.isNeededByOthers(this)) this.#restartLater()
      return
    }
    this.#rows += count
    rowsWithoutSlot += count
    if (this.#rows <= MAX_ROWS_WITHOUT_SLOT && rowsWithoutSlot <= MAX_TOTAL_ROWS_WITHOUT_SLOT) return
    if (slots.tryEnter(this)) this.#resetRows()
    else this.#restartLater()
  }

  /** A response that is partly sent cannot start again, so it continues. */
  #restartLater(): void {
    if (!this.#res.headersSent) throw new Postponed()
  }

  #resetRows(): void {
    rowsWithoutSlot -= this.#rows
    this.#rows = 0
  }

  /** Releases the slot once the collected rows are no longer in memory. */
  #release(): void {
    this.#resetRows()
    slots.leave(this)
  }

  /** Waits for a slot. Returns false if the client has disconnected. */
  async wait(): Promise<boolean> {
    this.#release()
    if (!this.#res.closed) await slots.wait(this)
    return !this.#res.closed
  }

  /** Must be called before a long response is sent. */
  send(): void {
    this.assertConnected()
    if (this.#hasTooManyUnread)
      throw new Refusal('ما زالت ردود كثيرة في طريقها إليك. انتظر حتى يصل بعضها ثم أعد المحاولة.', {
        status: 429,
        code: 'TOO_MANY_ANSWERS',
      })
    this.#trackResponse()
  }

  get #hasTooManyUnread(): boolean {
    const others = [...(responsesByUser.get(this.userId) ?? [])].filter((res) => res !== this.#res)
    return others.filter(({ writableLength }) => writableLength > 0).length >= MAX_UNREAD_RESPONSES
  }

  #trackResponse(): void {
    responsesByUser.set(this.userId, (responsesByUser.get(this.userId) ?? new Set()).add(this.#res))
  }

  get isConnected(): boolean {
    return !this.#res.closed
  }

  /** Throws if the client has disconnected, so that no work is done for it. */
  assertConnected(): void {
    if (!this.isConnected) throw new Refusal('انقطع الاتصال قبل أن يكتمل الرد.')
  }

  /**
   * Ends the processing. The part that the client has not read yet stays in memory and counts
   * as an unread response.
   */
  close(): void {
    this.#release()
    const { writableEnded, writableFinished, closed } = this.#res
    if (!writableEnded || writableFinished || closed) return
    if (this.#hasTooManyUnread) this.#res.destroy()
    else this.#trackResponse()
  }

  /** Called when the connection is closed. */
  forget(): void {
    this.#release()
    const ofUser = responsesByUser.get(this.userId)
    ofUser?.delete(this.#res)
    if (ofUser?.size === 0) responsesByUser.delete(this.userId)
  }
}

/** Rows held by requests without a slot. */
let rowsWithoutSlot = 0

/** The slots for requests that collect many rows, and the queue for them. */
class Slots {
  readonly #holders = new Set<ReadRequest>()
  readonly #waiting = new Map<ReadRequest, () => void>()

  has(reading: ReadRequest): boolean {
    return this.#holders.has(reading)
  }

  tryEnter(reading: ReadRequest): boolean {
    if (this.#holders.size < MAX_SLOTS) this.#holders.add(reading)
    return this.has(reading)
  }

  /**
   * Whether the slot is needed by another user. While others wait, each user may keep only
   * the first of their slots.
   */
  isNeededByOthers(reading: ReadRequest): boolean {
    const first = this.#holders.values().find(({ userId }) => userId === reading.userId)
    return first !== reading && this.#firstWaitingUserWithoutSlot() !== undefined
  }

  /** The first waiting request of a user without a slot. */
  #firstWaitingUserWithoutSlot(): ReadRequest | undefined {
    const users = new Set(this.#holders.values().map(({ userId }) => userId))
    return this.#waiting.keys().find(({ userId }) => !users.has(userId))
  }

  /** Resolves when the request has got a slot, or has left the queue. */
  async wait(reading: ReadRequest): Promise<void> {
    await new Promise<void>((end) => {
      this.#waiting.set(reading, end)
      this.#fill()
    })
  }

  leave(reading: ReadRequest): void {
    this.#endWait(reading)
    this.#holders.delete(reading)
    this.#fill()
  }

  #fill(): void {
    while (this.#holders.size < MAX_SLOTS) {
      const next = this.#firstWaitingUserWithoutSlot() ?? this.#waiting.keys().next().value
      if (!next) return
      this.#holders.add(next)
      this.#endWait(next)
    }
  }

  #endWait(reading: ReadRequest): void {
    this.#waiting.get(reading)?.()
    this.#waiting.delete(reading)
  }
}

const slots = new Slots()

/** Requests that wait for their next turn. */
const queue: { reading: ReadRequest; go: () => void }[] = []

/**
 * A quarter of the time belongs to the request that has waited longest, so that short requests never block a
 * long one forever. A turn counts with at most this duration, because a few take ten times as long as usual.
 */
const LONGEST_TURN_MS = 100
let turnStartedAt = 0
let nextFairTurnAt = 0
let isFair = false

/** Runs one turn and then lets Node handle new requests. */
function runNextTurn(): void {
  const now = performance.now()
  if (isFair) nextFairTurnAt = now + 3 * Math.min(now - turnStartedAt, LONGEST_TURN_MS)
  turnStartedAt = now
  isFair = now >= nextFairTurnAt
  const next = isFair ? queue[0] : queue.reduce((a, b) => (b.reading.turns < a.reading.turns ? b : a))
  if (next) queue.splice(queue.indexOf(next), 1)
  next?.go()
  if (queue.length > 0) setImmediate(runNextTurn)
}

const current = new AsyncLocalStorage<ReadRequest>()

/** The state of the current read request. Undefined for requests that write, which are never interrupted. */
export const currentReadRequest = (): ReadRequest | undefined => current.getStore()

/**
 * Processes a request. A GET request with a session takes turns with others, and if it must wait
 * for a slot, it is processed again from the start. The session is then checked again, because it
 * may have ended meanwhile.
 */
export async function runScheduled(
  ctx: Ctx,
  answer: () => Promise<boolean>,
  identifyCaller: () => void,
): Promise<boolean> {
  const { method, res, session } = ctx
  if (method !== 'GET' || !session) return answer()
  const reading = new ReadRequest(res, session.user.id)
  res.once('close', () => reading.forget())
  try {
    while (true)
      try {
        // Many requests can arrive at once, so this waits before the first work. The
        // client may be gone by then.
        await reading.nextTurn()
        if (!reading.isConnected) return true
        return await current.run(reading, answer)
      } catch (error) {
        if (!(error instanceof Postponed)) throw error
        if (!(await reading.wait())) return true
        identifyCaller()
      }
  } finally {
    reading.close()
  }
}
