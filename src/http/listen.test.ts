import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { Server } from 'node:net'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import { PASSWORD, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'
import { db } from '../db/connections.ts'
import { type LanAddress, lanAddresses } from './lan.ts'
import { listen } from './listen.ts'

it('without HOST the server is reachable under all loopback addresses, and stores them in one spelling', async () => {
  const { url } = await startServer({ HOST: '' })
  const { port } = new URL(url)
  const addresses = Object.values(networkInterfaces()).flatMap((all) => all ?? [])
  const hasNewKind = addresses.some(({ address }) => address === '::1')
  for (const host of ['127.0.0.1', 'localhost', ...(hasNewKind ? ['[::1]'] : [])]) {
    const answer = await fetch(`http://${host}:${port}/api/auth/login`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ email: 'clerk@comp_nile.example.com', password: PASSWORD }),
    })
    assert.equal(answer.status, 200, host)
    assert.match(answer.headers.get('keep-alive') ?? '', /timeout=60/)
  }
  assert.deepEqual(db.all('SELECT DISTINCT ip_address FROM sessions'), [{ ip_address: '127.0.0.1' }])
})

describe('with HOST', () => {
  const all = lanAddresses().map(({ address }) => address)
  const own = all.slice(0, 1)
  const [card = '127.0.0.1'] = own
  /** An address in the same network that this computer does not have, as after the router has replaced it. */
  const formerAddress = card.replace(/\d+$/, card.endsWith('.254') ? '253' : '254')
  const cases: [host: string, reached: string[]][] = [
    [card, own],
    [formerAddress, own],
    ['0.0.0.0', all],
    ['::', all],
    ['localhost', []],
    ['10.255.255.1', []],
    ['no such name', []],
  ]
  for (const [HOST, expected] of cases)
    it(`"${HOST}" the server works on its own computer, and names the addresses that others reach`, async () => {
      const { url, api } = await startServer({ HOST })
      assert.equal(new URL(url).hostname, '127.0.0.1')
      const { port } = new URL(url)
      type Status = { localAddresses: LanAddress[] }
      const named = async () =>
        (await api<Status>('GET', 'lan/status')).data.localAddresses.map(({ address }) => address)
      await waitForValue(named, expected)
      for (const address of all) {
        const answer = await fetch(`http://${address}:${port}/api/health`).catch(() => undefined)
        assert.equal(answer?.ok ?? false, expected.includes(address), address)
      }
    })

  it('the port of another server on the same computer is refused', async () => {
    const { url } = await startServer({ HOST: card })
    const { port: PORT } = new URL(url)
    for (const HOST of [card, 'localhost', ''])
      await assert.rejects(startServer({ HOST, PORT }), /already occupied/, HOST)
  })
})

it('a port that is reserved by the system is reported like one in use', (test) => {
  const lines: unknown[] = []
  test.mock.method(console, 'error', (text: unknown) => lines.push(text))
  const { mock } = test.mock.method(process, 'exit', () => {})
  test.mock.method(Server.prototype, 'listen', function (this: Server) {
    this.emit('error', Object.assign(new Error('no'), { code: 'EACCES' }))
    return this
  })
  void listen()
  assert.match(lines.join(), /\[FATAL\] Port \d+ is reserved by the system\./)
  assert.deepEqual(mock.calls[0]?.arguments, [1])
  const [named = ''] = /\w+\.bat/.exec(lines.join()) ?? []
  assert.ok(existsSync(join(import.meta.dirname, '../..', named)))
})
