/** Many who ask for much at once, and some who never read what they have asked for. */
import assert from 'node:assert/strict'
import { EventEmitter, once } from 'node:events'
import { type ClientRequest, createServer, get, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, it } from 'node:test'
import { ADMIN, CLERK, signIn, tokenOf } from '../../tests/harness.ts'
import { until } from '../../tests/until.ts'
import { endSessions } from '../access/sessions.ts'
import type { Ctx } from './context.ts'
import { endpoint } from './endpoint.ts'
import { createFront } from './front.ts'
import { requireAuth } from './guards.ts'
import { row } from './routes.ts'
import { findOneByOne, gathered } from './turns.ts'
import { asReading } from './underWay.ts'

const services: Record<string, () => unknown> = {}
const run = endpoint(({ params }) => services[params.id]?.())
const sections = [{ prefix: '/api/tenant/', rows: [row('GET', ':id', requireAuth, run)] }]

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

/** Each request has a connection of its own, as from as many pages. */
function send(path: string, userId = ADMIN, to = server, token = tokenOf(userId)): ClientRequest {
  const { port } = to.address() as AddressInfo
  const headers = { Authorization: `Bearer ${token}` }
  return get({ port, path: `/api/tenant/${path}`, headers, agent: false })
}

const ask = async (...request: Parameters<typeof send>): Promise<IncomingMessage> =>
  (await once(send(...request), 'response'))[0]

/** Has read the answer to its end. */
async function read(answer: IncomingMessage): Promise<number | undefined> {
  for await (const _ of answer);
  return answer.statusCode
}

/** As long as it takes to find something that others have to wait for, without keeping the processor from other tests. */
function search(): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 6)
}

/** More than a connection takes in while nobody reads. */
const MUCH = Array<string>(15_000).fill('س'.repeat(500))

/** Finds so much that it needs a place before it has come far. */
const findMuch = (times: Iterable<unknown>): Promise<string[]> =>
  findOneByOne(times, () => {
    search()
    return MUCH.slice(0, 8000)
  })

/** Finds more and more until it is let go. */
class Search {
  isOver = false
  times = 0
  readonly service = async () => (await findMuch(this.#on())).length;

  *#on(): Generator<number> {
    while (!this.isOver) yield this.times++
  }
}

it('three gather much at a time, and who asks for little does not wait for them', async () => {
  let [atWork, most, stopped] = [0, 0, 0]
  const release = Promise.withResolvers<void>()
  services.report = async () => {
    // Whoever has to wait does so with empty hands.
    const found = await findMuch(Array(10)).catch((error) => {
      stopped++
      throw error
    })
    most = Math.max(most, ++atWork)
    await release.promise
    atWork--
    return found.length
  }
  services.little = () => gathered([1])
  const reports = Array.from({ length: 8 }, async () => read(await ask('report')))
  await until(() => atWork === 3 && stopped === 5)
  assert.equal(await read(await ask('little')), 200)
  release.resolve()
  assert.deepEqual(new Set(await Promise.all(reports)), new Set([200]))
  assert.equal(most, 3)
})

it('while others wait one user has one place, and nobody waits for whoever reads slowly', async () => {
  const search = new Search()
  services.endless = search.service
  services.report = () => findMuch(Array(4))
  const endless = Array.from({ length: 4 }, async () => read(await ask('endless')))
  await until(() => search.times > 20)
  const unread = await Promise.all(Array.from({ length: 3 }, () => ask('report', CLERK)))
  assert.equal(await read(await ask('report', CLERK)), 200)
  search.isOver = true
  assert.deepEqual(new Set(await Promise.all(endless)), new Set([200]))
  for (const answer of unread) answer.destroy()
})

it('who has waited is asked again who he is', async () => {
  const search = new Search()
  let [begun, hasStopped] = [0, false]
  services.endless = search.service
  services.report = () => {
    begun++
    return findMuch(Array(4)).finally(() => {
      hasStopped = true
    })
  }
  const endless = Array.from({ length: 3 }, async () => read(await ask('endless')))
  await until(() => search.times > 20)
  const token = signIn(ADMIN)
  const waiting = ask('report', ADMIN, server, token)
  await until(() => hasStopped)
  endSessions({ token })
  search.isOver = true
  assert.equal(await read(await waiting), 401)
  assert.equal(begun, 1)
  await Promise.all(endless)
})

it('a reading ends when its caller has gone', async () => {
  const [begun, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  services.endless = () =>
    gathered(
      (function* () {
        try {
          while (true) {
            begun.resolve()
            yield search()
          }
        } finally {
          ended.resolve()
        }
      })(),
    )
  const request = send('endless').on('error', () => {})
  await begun.promise
  request.destroy()
  await ended.promise
})

it('nothing is begun for a caller who has gone by his first turn', async () => {
  const res = Object.assign(new EventEmitter(), { closed: false })
  const ctx = { method: 'GET', res, session: { user: { id: ADMIN } } } as unknown as Ctx
  let isBegun = false
  const answered = asReading(
    ctx,
    async () => {
      isBegun = true
      return true
    },
    () => {},
  )
  res.closed = true
  await answered
  assert.equal(isBegun, false)
})

it('one user has so many answers under way, and the next is refused while others are served', async () => {
  services.much = () => MUCH
  const unread = await Promise.all(Array.from({ length: 50 }, () => ask('much')))
  assert.deepEqual(new Set(unread.map(({ statusCode }) => statusCode)), new Set([200]))
  await until(async () => (await read(await ask('much'))) === 429)
  assert.equal(await read(await ask('much', CLERK)), 200)
  assert.equal(await read(await ask('little')), 200)
  assert.equal(await read(unread.pop() as IncomingMessage), 200)
  assert.equal(await read(await ask('much')), 200)
  for (const answer of unread) answer.destroy()
})

it('who reads nothing of his answer for a while loses his connection', async () => {
  services.much = () => MUCH
  const impatient = await serve(50)
  const connected = once(impatient, 'connection')
  const answer = await ask('much', ADMIN, impatient)
  const [connection] = await connected
  await once(connection, 'close')
  await assert.rejects(read(answer), { code: 'ECONNRESET' })
})
