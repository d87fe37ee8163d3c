/** Tests the limits for large read requests, including clients that do not read their responses. */
import assert from 'node:assert/strict'
import { EventEmitter, once } from 'node:events'
import { type ClientRequest, createServer, get, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, it } from 'node:test'
import { ADMIN, CLERK, signIn, tokenOf } from '../../tests/harness.ts'
import { waitUntil } from '../../tests/waiting.ts'
import { endSessions } from '../access/sessions.ts'
import type { Ctx } from './context.ts'
import { endpoint } from './endpoint.ts'
import { createFront } from './front.ts'
import { requireAuth } from './guards.ts'
import { runScheduled } from './requestScheduling.ts'
import { route } from './routes.ts'
import { collectInTurns, flatMapInTurns } from './turns.ts'

/**
 * Looked up by the last part of the path on each request, so a test can change what the server
 * does while it runs. Entries stay after their test: `little`, set in the first one, is used again
 * by the test of unread responses.
 */
const services: Record<string, () => unknown> = {}
const run = endpoint(({ params }) => services[params.id]?.())
const sections = [{ prefix: '/api/tenant/', routes: [route('GET', ':id', requireAuth, run)] }]

async function serve(unreadMs?: number): Promise<Server> {
  const server = createServer(createFront(sections, unreadMs)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  after(() => {
    server.closeAllConnections()
    server.close()
  })
  return server
}

const server = await serve()

/** Opens a connection for each request, as separate pages do. */
function send(path: string, userId = ADMIN, to = server, token = tokenOf(userId)): ClientRequest {
  const { port } = to.address() as AddressInfo
  const headers = { Authorization: `Bearer ${token}` }
  return get({ port, path: `/api/tenant/${path}`, headers, agent: false })
}

/**
 * Resolves when the headers arrive. The body stays unread until `read` consumes it, which lets
 * tests play a slow client.
 */
const ask = async (...request: Parameters<typeof send>): Promise<IncomingMessage> =>
  (await once(send(...request), 'response'))[0]

/** Reads a response to its end. */
async function read(answer: IncomingMessage): Promise<number | undefined> {
  for await (const _ of answer);
  return answer.statusCode
}

/** Blocks long enough that other requests get their turn, without using the processor. */
function search(): void {
  // The cell holds the expected 0 and nothing wakes the thread, so the wait ends by its timeout of
  // 6 ms.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 6)
}

/** More than fits into the buffers of a connection. */
const MUCH = Array<string>(15_000).fill('س'.repeat(500))

/** Collects so many rows that it soon needs a slot. */
const findMuch = (times: Iterable<unknown>): Promise<string[]> =>
  flatMapInTurns(times, () => {
    search()
    // Two steps give 16,000 rows, more than the 15,000 that a request may collect without a slot.
    return MUCH.slice(0, 8000)
  })

/** A service that collects more and more rows until `isOver` is set. */
class Search {
  isOver = false
  /**
   * Counts the steps of all requests that share this object, and goes on counting when one of them
   * starts again.
   */
  times = 0
  readonly service = async () => (await findMuch(this.#on())).length;

  *#on(): Generator<number> {
    while (!this.isOver) yield this.times++
  }
}

it('only three requests collect many rows at a time, and small requests do not wait for them', async () => {
  let atWork = 0
  let most = 0
  let stopped = 0
  const release = Promise.withResolvers<void>()
  services.report = async () => {
    // A request that must wait is aborted first, so that it holds no rows.
    const found = await findMuch(Array(10)).catch((error) => {
      // Counts the aborted runs. The error must be thrown on, because runScheduled starts the
      // request again only when it receives it.
      stopped++
      throw error
    })
    most = Math.max(most, ++atWork)
    // Keeps the slot occupied, since a slot is released only after the service has answered.
    await release.promise
    atWork--
    return found.length
  }
  services.little = () => collectInTurns([1])
  const reports = Array.from({ length: 8 }, async () => read(await ask('report')))
  // Of eight requests, three get the slots and five are aborted. All belong to one user, so none
  // of the holders has to give up its slot.
  await waitUntil(() => atWork === 3 && stopped === 5)
  assert.equal(await read(await ask('little')), 200)
  release.resolve()
  assert.deepEqual(new Set(await Promise.all(reports)), new Set([200]))
  assert.equal(most, 3)
})

it('a user keeps only one slot while others wait, and a slow client does not occupy a slot', async () => {
  const search = new Search()
  services.endless = search.service
  services.report = () => findMuch(Array(4))
  const endless = Array.from({ length: 4 }, async () => read(await ask('endless')))
  // Far more steps than the two that each of the four requests can take before it needs a slot.
  await waitUntil(() => search.times > 20)
  // The clerk has no slot yet, so the administrator's requests beyond the first holder are aborted
  // at their next batch of rows and make room.
  const unread = await Promise.all(Array.from({ length: 3 }, () => ask('report', CLERK)))
  // As many responses as there are slots are still unread, so this one would wait forever if they
  // kept their slots.
  assert.equal(await read(await ask('report', CLERK)), 200)
  search.isOver = true
  assert.deepEqual(new Set(await Promise.all(endless)), new Set([200]))
  for (const answer of unread) answer.destroy()
})

it('the session is checked again after waiting for a slot', async () => {
  const search = new Search()
  let begun = 0
  let hasStopped = false
  services.endless = search.service
  services.report = () => {
    begun++
    // Runs when the first attempt is aborted for lack of a slot, as the endless requests hold all
    // three.
    return findMuch(Array(4)).finally(() => {
      hasStopped = true
    })
  }
  const endless = Array.from({ length: 3 }, async () => read(await ask('endless')))
  await waitUntil(() => search.times > 20)
  // A separate token, so that this session can be ended without ending the one the endless
  // requests use.
  const token = signIn(ADMIN)
  const waiting = ask('report', ADMIN, server, token)
  // The session must end only now: before the first attempt, the 401 would not show that it is
  // checked a second time.
  await waitUntil(() => hasStopped)
  endSessions({ token })
  search.isOver = true
  assert.equal(await read(await waiting), 401)
  // The service ran once, so the second attempt was refused before reaching it.
  assert.equal(begun, 1)
  await Promise.all(endless)
})

it('a read request is aborted when its client disconnects', async () => {
  const begun = Promise.withResolvers<void>()
  const ended = Promise.withResolvers<void>()
  services.endless = () =>
    collectInTurns(
      (function* () {
        try {
          while (true) {
            begun.resolve()
            yield search()
          }
        } finally {
          // Reached only when the consumer abandons the generator, because the loop has no end of
          // its own. If the request went on, the test would wait here forever.
          ended.resolve()
        }
      })(),
    )
  // Destroying the request can make it emit an error, which would be uncaught without a listener.
  const request = send('endless').on('error', () => {})
  await begun.promise
  request.destroy()
  await ended.promise
})

it('a request is not processed if its client has disconnected before its first turn', async () => {
  // Has just what runScheduled needs here: the `close` event and the `closed` flag.
  const res = Object.assign(new EventEmitter(), { closed: false })
  const ctx = { method: 'GET', res, session: { user: { id: ADMIN } } } as unknown as Ctx
  let isBegun = false
  const answered = runScheduled(
    ctx,
    async () => {
      isBegun = true
      return true
    },
    () => {},
  )
  // runScheduled has already queued the request but the turn comes in a later event loop phase, so
  // the client is gone before it.
  res.closed = true
  await answered
  assert.equal(isBegun, false)
})

it('a user with too many unread responses is refused another long one, and other requests are still answered', async () => {
  services.much = () => MUCH
  const unread = await Promise.all(Array.from({ length: 50 }, () => ask('much')))
  assert.deepEqual(new Set(unread.map(({ statusCode }) => statusCode)), new Set([200]))
  // Only responses with data left in their buffer count as unread, which may not yet be true of
  // all 50 when their headers arrive, so this asks until it is refused.
  await waitUntil(async () => (await read(await ask('much'))) === 429)
  assert.equal(await read(await ask('much', CLERK)), 200)
  assert.equal(await read(await ask('little')), 200)
  // Reading one response to its end leaves 49 unread, below the limit of 50, so the next long one
  // is accepted.
  assert.equal(await read(unread.pop() as IncomingMessage), 200)
  assert.equal(await read(await ask('much')), 200)
  for (const answer of unread) answer.destroy()
})

it('a client that does not read its response for some time is disconnected', async () => {
  services.much = () => MUCH
  const impatient = await serve(50)
  // Listens before the request is sent, so that the event cannot be missed.
  const connected = once(impatient, 'connection')
  const answer = await ask('much', ADMIN, impatient)
  const [connection] = await connected
  await once(connection, 'close')
  // The headers had arrived, so the cut shows only when the rest of the body is read.
  await assert.rejects(read(answer), { code: 'ECONNRESET' })
})
