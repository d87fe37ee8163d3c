/**
 * Keeps many who ask for much at once from filling the memory. Whatever is read in turns to answer a request goes on for
 * a moment first, so that what is short is soon done. What gathers more than that needs one of a few places, and keeps it
 * until its caller has read the answer, or has gone.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { ServerResponse } from 'node:http'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'

/** Lets so many answers in at a time. The others follow in the order in which they have come. */
class Gate {
  readonly #places: number
  readonly #inside = new Set<ServerResponse>()
  readonly #waiting = new Map<ServerResponse, () => void>()

  constructor(places: number) {
    this.#places = places
  }

  /** Whether an answer is in, or there is room for it. */
  letsIn(res: ServerResponse): boolean {
    if (this.#inside.size < this.#places) this.#inside.add(res)
    return this.#inside.has(res)
  }

  /** Ends when the answer is in, and also when it has left without that. */
  async wait(res: ServerResponse): Promise<void> {
    if (!this.letsIn(res)) await new Promise<void>((end) => this.#waiting.set(res, end))
  }

  leave(res: ServerResponse): void {
    this.#waiting.get(res)?.()
    this.#waiting.delete(res)
    if (!this.#inside.delete(res)) return
    const [next] = this.#waiting
    if (!next) return
    const [first, end] = next
    this.#waiting.delete(first)
    this.#inside.add(first)
    end()
  }
}

/** Those of whom nobody knows yet how much they will read. */
const beginning = new Gate(5)

/** A report of a large company takes some 100 MB. */
const gathering = new Gate(3)

/** What has gathered so many portions, each of which takes some milliseconds, is no short answer. */
const SHORT_PORTIONS = 20

/** So many long answers one user has under way at most. His browser asks for six things at a time. */
const MOST_OF_USER = 20

/** The long answers of each user. */
const underWay = new Map<string, Set<ServerResponse>>()

/** Stops a service that has to wait, so that what it has read so far does not stay in memory meanwhile. */
class Postponed extends Error {
  readonly gate: Gate

  constructor(gate: Gate) {
    super('The service begins anew when there is room.')
    this.gate = gate
  }
}

/** What is read to answer one request. */
class Reading {
  readonly #res: ServerResponse
  readonly #userId: string
  #portions = 0
  #isLong = false
  /** Whether a service is at work, which only reads and so can begin anew. */
  #canBeginAnew = false

  constructor(res: ServerResponse, userId: string) {
    this.#res = res
    this.#userId = userId
  }

  /** Runs the service. One that has to wait begins anew afterwards. */
  async carryOut<T>(service: () => T | Promise<T>): Promise<T> {
    while (true) {
      this.#canBeginAnew = true
      try {
        return await service()
      } catch (error) {
        if (!(error instanceof Postponed)) throw error
        await this.#wait(error.gate)
      } finally {
        this.#canBeginAnew = false
      }
    }
  }

  /** Before the first turn. */
  async begin(): Promise<void> {
    if (!this.#isLong) await this.#enter(beginning)
  }

  /** With each portion of what stays in memory until all of it is there. */
  async gather(): Promise<void> {
    if (++this.#portions < SHORT_PORTIONS) return
    this.takeLong()
    await this.#enter(gathering)
  }

  async #enter(gate: Gate): Promise<void> {
    this.assertHeard()
    if (gate.letsIn(this.#res)) return
    this.#assertModest()
    if (this.#canBeginAnew) throw new Postponed(gate)
    await this.#wait(gate)
  }

  async #wait(gate: Gate): Promise<void> {
    this.assertHeard()
    await gate.wait(this.#res)
    this.assertHeard()
    this.#assertModest()
  }

  /** It is a long answer, for which no short one should wait. */
  takeLong(): void {
    this.assertHeard()
    this.#assertModest()
    this.#isLong = true
    this.#joinOthers()
    beginning.leave(this.#res)
  }

  get #hasTooMany(): boolean {
    const ofUser = underWay.get(this.#userId)
    return ofUser !== undefined && ofUser.size >= MOST_OF_USER && !ofUser.has(this.#res)
  }

  #assertModest(): void {
    if (!this.#hasTooMany) return
    throw new Refusal('ما زالت ردود كثيرة في طريقها إليك. انتظر حتى يصل بعضها ثم أعد المحاولة.', {
      status: 429,
      code: 'TOO_MANY_ANSWERS',
    })
  }

  #joinOthers(): void {
    const ofUser = underWay.get(this.#userId) ?? new Set()
    underWay.set(this.#userId, ofUser.add(this.#res))
  }

  /** Nobody waits for the answer to a caller who has gone. */
  assertHeard(): void {
    if (this.#res.closed) throw new Refusal('انقطع الاتصال قبل أن يكتمل الرد.')
  }

  /** Everything is said. What the caller has not read of it stays in memory, as with a long answer. */
  close(): void {
    beginning.leave(this.#res)
    const { writableEnded, writableFinished, closed } = this.#res
    if (!writableEnded || writableFinished || closed) return
    if (this.#hasTooMany) this.#res.destroy()
    else this.#joinOthers()
  }

  /** The caller has read everything, or has gone. */
  forget(): void {
    beginning.leave(this.#res)
    gathering.leave(this.#res)
    const ofUser = underWay.get(this.#userId)
    ofUser?.delete(this.#res)
    if (ofUser?.size === 0) underWay.delete(this.#userId)
  }
}

const current = new AsyncLocalStorage<Reading>()

/** The reading for the request that is being answered. A request that writes has none: it is carried out to its end. */
export const currentReading = (): Reading | undefined => current.getStore()

/** Answers a request, as a reading where somebody who has signed in only asks for something. */
export async function asReading<T>({ method, res, session }: Ctx, answer: () => Promise<T>): Promise<T> {
  if (method !== 'GET' || !session) return answer()
  const reading = new Reading(res, session.user.id)
  res.once('close', () => reading.forget())
  try {
    return await current.run(reading, answer)
  } finally {
    reading.close()
  }
}
