import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { Server } from 'node:net'
import { networkInterfaces } from 'node:os'
import { join } from 'node:path'
import { it } from 'node:test'
import { readPairingCode } from '../../core/pairing.ts'
import { PASSWORD, startServer } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { lanAddresses } from './lan.ts'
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

it('a server that listens on one network card sends workstations there, and its own computer still reaches it', async () => {
  const HOST = lanAddresses().at(-1)?.address ?? '127.0.0.1'
  const { url, api } = await startServer({ HOST })
  assert.equal(new URL(url).hostname, '127.0.0.1')
  const { data } = await api<{ pairingToken: string }>('GET', 'lan/status')
  assert.equal(readPairingCode(data.pairingToken)?.host, HOST)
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
