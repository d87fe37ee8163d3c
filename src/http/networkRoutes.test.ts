import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, describe, it } from 'node:test'
import { readPairingCode } from '../../core/pairing.ts'
import { ADMIN, COMPANY, signIn, startServer, tokenOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'

const server = await startServer()

const get = async <T>(path: string) => (await server.api<T>('GET', path, undefined, null)).data

describe('a host', () => {
  it('reports its address and company to workstations', async () => {
    type Status = {
      company: { name: string; legalName: string | null } | null
      pairingToken: string
      backupStatus: { hasRecentBackup: boolean }
    } & Record<string, unknown>
    const port = Number(new URL(server.url).port)
    const status = await get<Status>('lan/status')
    assert.deepEqual(
      [status.isHost, status.port, status.isConfigured, status.backupStatus.hasRecentBackup],
      [true, port, true, false],
    )
    assert.equal(status.company?.name, 'شركة النيل للتجارة والتوزيع')
    const pairing = readPairingCode(status.pairingToken)
    assert.deepEqual([pairing?.port, pairing?.companyId], [port, COMPANY])

    const info = await get<Record<string, string>>('v1/lan/pairing-info')
    assert.equal(info.primaryUrl, status.primaryLanAddress)
    assert.equal(new URL(String(info.primaryUrl)).port, String(port))
    assert.equal(info.companyName, status.company?.name)
  })

  it('does not reveal its company until a user can sign in', async () => {
    db.run("UPDATE users SET status = 'INVITED'")
    const status = await get<Record<string, unknown>>('lan/status')
    assert.deepEqual([status.isConfigured, status.company], [false, null])
    assert.equal(readPairingCode(String(status.pairingToken))?.companyName, null)
    db.run("UPDATE users SET status = 'ACTIVE'")
  })

  it('counts the subscribed pages, and requires a session for them', async () => {
    const listen = (query: string) => fetch(`${server.url}/api/events/subscribe${query}`)
    const refused = await listen('')
    assert.deepEqual([refused.status, (await refused.json()).code], [401, 'UNAUTHORIZED_SESSION'])
    const stream = await listen(`?token=${tokenOf()}`)
    assert.equal(stream.headers.get('content-type'), 'text/event-stream; charset=utf-8')

    const { data } = await server.api<Record<string, number>>('GET', 'system/network-info')
    assert.deepEqual([data.connectedWorkstations, data.totalConnectedClients], [1, 1])
    await stream.body?.cancel()
  })

  it('ends the event stream with the session', async () => {
    const token = signIn(ADMIN)
    const headers = { Authorization: `Bearer ${token}` }
    const stream = await fetch(`${server.url}/api/events/subscribe`, { headers })
    await fetch(`${server.url}/api/auth/logout`, { method: 'POST', headers })
    // Only resolves when the server closes the stream.
    assert.match(await stream.text(), /CONNECTED/)
  })
})

describe('the connection test', () => {
  const strange = createServer((req, res) => {
    res.writeHead(req.headers.host?.startsWith('localhost') ? 500 : 200).end('no JSON')
  })
  after(() => strange.close())

  it('reports which server responds, or why none does', async () => {
    await once(strange.listen(0, '127.0.0.1'), 'listening')
    const { port } = strange.address() as AddressInfo
    const host = server.url.slice('http://'.length)
    const [address, hostPort] = host.split(':')
    const code = (facts: unknown) => ({ pairingToken: btoa(JSON.stringify(facts)) })

    const cases: [object, number, RegExp][] = [
      [{ targetUrl: ` ${host}// ` }, 200, /بنجاح/],
      [{ hostUrl: '', serverUrl: server.url, ...code(null) }, 200, /بنجاح/],
      [code({ host: address, port: Number(hostPort) }), 200, /بنجاح/],
      [{ pairingToken: 'رمز' }, 400, /غير صالح أو تالف/],
      [code({ host: address }), 400, /يرجى إدخال عنوان/],
      [{}, 400, /يرجى إدخال عنوان/],
      [{ targetUrl: `localhost:${port}` }, 502, / 500\. /],
      [{ targetUrl: `127.0.0.1:${port}` }, 503, /تعذر الوصول/],
      [{ targetUrl: '127.0.0.1:1' }, 503, /\(http:\/\/127\.0\.0\.1:1\)/],
      [{ targetUrl: 'no address' }, 503, /تعذر الوصول/],
    ]
    db.run("UPDATE companies SET legal_name = 'Nile Trading' WHERE id = ?", COMPANY)
    const { company } = await get<{ company: { legalName: string } }>('lan/status')
    assert.equal(company.legalName, 'Nile Trading')
    for (const [body, status, message] of cases) {
      const answer = await server.api<{ serverUrl: string; hostData: { isHost: boolean; company: object } }>(
        'POST',
        'lan/test-connection',
        body,
        null,
      )
      assert.equal(answer.status, status, JSON.stringify(body))
      assert.match(answer.message, message)
      if (status === 200)
        assert.deepEqual(
          [answer.data.serverUrl, answer.data.hostData.isHost, answer.data.hostData.company],
          [server.url, true, company],
        )
    }
  })

  it('refuses a response that is too long', async (t) => {
    const data = { isHost: true, hostname: 'x', port: 3000 }
    const endless = createServer((_, res) => res.end(JSON.stringify({ data }) + ' '.repeat(100_000)))
    t.after(() => endless.close())
    await once(endless.listen(0, '127.0.0.1'), 'listening')
    const targetUrl = `127.0.0.1:${(endless.address() as AddressInfo).port}`
    assert.equal((await server.api('POST', 'lan/test-connection', { targetUrl }, null)).status, 503)
  })

  it('does not reveal responses of other services', async (t) => {
    const asked: string[] = []
    const service = createServer((req, res) => {
      asked.push(req.url ?? '')
      if (req.headers.host?.startsWith('localhost')) res.writeHead(302, { Location: '/secret' }).end()
      else res.end(JSON.stringify({ data: { isHost: true, hostname: 'x', port: 3000, secret: 'سر' } }))
    })
    t.after(() => service.close())
    await once(service.listen(0, '127.0.0.1'), 'listening')
    const { port } = service.address() as AddressInfo
    const ask = (targetUrl: string) => server.api('POST', 'lan/test-connection', { targetUrl }, null)
    const answer = await ask(`http://127.0.0.1:${port}/secret?all=1#`)
    assert.equal(answer.status, 200)
    assert.doesNotMatch(JSON.stringify(answer), /سر/)
    assert.equal((await ask(`localhost:${port}`)).status, 502)
    assert.deepEqual(asked, Array(2).fill('/api/lan/status'))
  })
})
