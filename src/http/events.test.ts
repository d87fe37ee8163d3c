import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { after, before, it } from 'node:test'
import {
  broadcast,
  getCompanyClientsCount,
  getTotalClientsCount,
  sendHeartbeat,
  subscribe,
} from './events.ts'

/** The path of a request names the company. */
const server = createServer((req, res) => subscribe(res, req.url?.slice(1) || null))
before(() => once(server.listen(0, '127.0.0.1'), 'listening'))
after(() => {
  server.closeAllConnections()
  server.close()
})

const port = () => (server.address() as AddressInfo).port

/** Opens an event stream. `next` returns its next frame. */
async function openStream(company: string) {
  const leaving = new AbortController()
  const response = await fetch(`http://127.0.0.1:${port()}/${company}`, { signal: leaving.signal })
  const frames = response.body?.pipeThrough(new TextDecoderStream()).getReader()
  let text = ''
  const next = async () => {
    while (!text.includes('\n\n')) text += (await frames?.read())?.value ?? ''
    const [frame = ''] = text.split('\n\n', 1)
    text = text.slice(frame.length + 2)
    return frame.startsWith('data: ') ? JSON.parse(frame.slice(6)) : frame
  }
  return { response, next, close: () => leaving.abort() }
}

/** The heartbeat, with the version of the pages and the number of the database. */
const ALIVE = /^event: alive\ndata: [0-9a-f]{16} \d+$/

async function until(isSo: () => boolean): Promise<void> {
  while (!isSo()) await new Promise(setImmediate)
}

it('an event reaches the pages of its company, and one without a company reaches all pages', async () => {
  const [sales, stock, delta, platform] = await Promise.all(['nile', 'nile', 'delta', ''].map(openStream))
  if (!sales || !stock || !delta || !platform) throw new Error('missing')
  assert.equal(sales.response.headers.get('content-type'), 'text/event-stream; charset=utf-8')
  for (const [page, companyId] of [
    [sales, 'nile'],
    [stock, 'nile'],
    [delta, 'delta'],
    [platform, null],
  ] as const) {
    assert.equal(await page.next(), ': connected')
    const { type, timestamp, ...facts } = await page.next()
    assert.deepEqual([type, Number.isNaN(Date.parse(timestamp))], ['CONNECTED', false])
    assert.equal(facts.companyId, companyId)
    assert.match(await page.next(), ALIVE)
  }
  assert.deepEqual([getCompanyClientsCount('nile'), getTotalClientsCount()], [2, 4])

  const change = { type: 'RECORD_MUTATED', module: 'SALES', timestamp: '2026-03-15T10:00:00.000Z' }
  broadcast('nile', change)
  sendHeartbeat()
  broadcast(null, { type: 'RECORD_MUTATED', action: 'DATABASE_RESTORED' })
  for (const page of [sales, stock]) assert.deepEqual(await page.next(), change)
  for (const page of [sales, stock, delta, platform]) {
    assert.match(await page.next(), ALIVE)
    assert.equal((await page.next()).action, 'DATABASE_RESTORED')
  }

  for (const page of [sales, stock]) page.close()
  await until(() => getTotalClientsCount() === 2)
  assert.deepEqual([getCompanyClientsCount('nile'), getCompanyClientsCount(null)], [0, 0])
})

it('a client that does not read its events is disconnected', async () => {
  const others = getTotalClientsCount()
  const sleeper = connect(port(), '127.0.0.1').pause()
  sleeper.write('GET /sleeper HTTP/1.1\r\nHost: x\r\n\r\n')
  await until(() => getCompanyClientsCount('sleeper') === 1)
  const news = { type: 'RECORD_MUTATED', text: 'x'.repeat(100_000) }
  for (let sent = 0; sent < 1000; sent++) broadcast('sleeper', news)
  await until(() => getCompanyClientsCount('sleeper') === 0)
  assert.equal(getTotalClientsCount(), others)
  sleeper.destroy()
})
