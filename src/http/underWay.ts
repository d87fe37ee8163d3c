/**
 * Keeps those who ask for much from holding up the others, and from filling the memory. What is read in turns to answer
 * requests goes on one turn at a time, and whoever has had few of them goes first. Who gathers much needs one of a few
 * places, and keeps it until all of his answer has become text.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { ServerResponse } from 'node:http'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

/** A report of a large company has some 100,000 rows, and takes some 100 MB. */
const PLACES = 3

/** So many rows anybody gathers without a place: a month of such a report, also one that begins with what there was. */
const FEW_ROWS = 15_000
/** So many all of them together do. */
const MOST_ROWS = 200_000

/** So many long answers one user leaves unread at most, from whichever workstations. Packed, each takes some 10 MB. */
const MOST_UNREAD = 50

/** The long answers that are on their way to each user. */
const underWay = new Map<string, Set<ServerResponse>>()

/** Stops a service that has to wait, so that what it has read so far does not stay in memory meanwhile. */
export class Postponed extends Error {
  constructor() {
    super('The request is answered anew when there is room.')
  }
}

/** What is read to answer one request. */
class Reading {
  readonly #res: ServerResponse
  readonly userId: string
  turns = 0
  /** The rows that it has gathered without a place. */
  #rows = 0

  constructor(res: ServerResponse, userId: string) {
    this.#res = res
    this.userId = userId
  }

  /** Lets others go on, and all who only want something short. */
  async nextTurn(): Promise<void> {
    this.turns++
    await new Promise<void>((go) => {
      if (line.push({ reading: this, go }) === 1) setImmediate(serveNext)
    })
  }

  /** With every portion of rows that stay in memory until all of them are there. */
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

  /** What has been sent in part cannot begin anew. */
  #postpone(): void {
    if (!this.#res.headersSent) throw new Postponed()
  }

  #forgetRows(): void {
    rowsWithoutPlace -= this.#rows
    this.#rows = 0
  }

  /** Nothing of it is in memory any more but the text of its answer. */
  #letGo(): void {
    this.#forgetRows()
    places.leave(this)
  }

  /** Ends when there is a place for it. False where its caller has gone. */
  async wait(): Promise<boolean> {
    this.#letGo()
    if (!this.#res.closed) await places.wait(this)
    return !this.#res.closed
  }

  /** A long answer is on its way from now on. */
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

  /** Nobody waits for the answer to a caller who has gone. */
  assertHeard(): void {
    if (!this.isHeard) throw new Refusal('انقطع الاتصال قبل أن يكتمل الرد.')
  }

  /** Everything is said. What the caller has not read of it stays in memory, as with a long answer. */
  close(): void {
    this.#letGo()
    const { writableEnded, writableFinished, closed } = this.#res
    if (!writableEnded || writableFinished || closed) return
    if (this.#leavesTooMuch) this.#res.destroy()
    else this.#noteOnWay()
  }

  /** The caller has read everything, or has gone. */
  forget(): void {
    this.#letGo()
    const ofUser = underWay.get(this.userId)
    ofUser?.delete(this.#res)
    if (ofUser?.size === 0) underWay.delete(this.userId)
  }
}

/** What all who have no place have gathered by now. */
let rowsWithoutPlace = 0

/** The places of those who gather much, and who waits for one. */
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

  /** While others wait, each user has one place: that of his first reading. */
  isWantedOf(reading: Reading): boolean {
    const first = this.#inside.values().find(({ userId }) => userId === reading.userId)
    return first !== reading && this.#firstWithout() !== undefined
  }

  /** Who waits, and whose user has no place. */
  #firstWithout(): Reading | undefined {
    const users = new Set(this.#inside.values().map(({ userId }) => userId))
    return this.#waiting.keys().find(({ userId }) => !users.has(userId))
  }

  /** Ends when the reading is in, and also when it has left without that. */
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

/** Readings that wait for their next turn. */
const line: { reading: Reading; go: () => void }[] = []

/**
 * Short readings never hold up a long one for good: a quarter of the time belongs to whoever has waited longest. Some turns
 * take ten times as long as others, and no sensible one longer than this.
 */
const LONGEST_TURN_MS = 100
let [turnBegun, nextFairTurn, isFair] = [0, 0, false]

/** One turn between two looks at what else has come. */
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

/** The reading for the request that is being answered. A request that writes has none: it is carried out to its end. */
export const currentReading = (): Reading | undefined => current.getStore()

/**
 * Answers a request, as a reading where somebody who has signed in only asks for something. One that has to wait is
 * answered from the beginning afterwards: `recognise` finds out again who is asking, and what he may.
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
        // Many may come at once, and each begins with some work: none for whoever has gone by then.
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
