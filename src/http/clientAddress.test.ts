import assert from 'node:assert/strict'
import type { IncomingMessage } from 'node:http'
import { it } from 'node:test'
import { PASSWORD, startServer } from '../../tests/harness.ts'
import { getClientIp } from './clientAddress.ts'

it('the client address is only taken from headers of trusted proxies', (test) => {
  test.after(() => {
    delete process.env.QORVELIUM_TRUSTED_PROXIES
  })
  const from = (remoteAddress: string, headers: Record<string, string>) =>
    getClientIp({ socket: { remoteAddress }, headers } as unknown as IncomingMessage)
  const forwarded = (address: string) => from('::ffff:10.0.0.1', { 'x-forwarded-for': address })
  assert.equal(forwarded('203.0.113.7'), '10.0.0.1')

  process.env.QORVELIUM_TRUSTED_PROXIES = '::1, 10.0.0.1'
  const cases = {
    '203.0.113.7, 10.0.0.1': '203.0.113.7',
    'made up, 203.0.113.7, 10.0.0.1': '203.0.113.7',
    '203.0.113.7:5555': '203.0.113.7',
    '[2001:db8::1]:443': '2001:db8::1',
    '::ffff:10.1.2.3': '10.1.2.3',
    '::1': '127.0.0.1',
    'not-an-ip': '10.0.0.1',
    '300.1.1.1': '10.0.0.1',
    ' ': '10.0.0.1',
  }
  for (const [named, address] of Object.entries(cases)) assert.equal(forwarded(named), address, named)
  const both = { 'cf-connecting-ip': '203.0.113.9', 'x-forwarded-for': '203.0.113.7' }
  assert.equal(from('::1', both), '203.0.113.9')
  assert.equal(from('192.0.2.1', both), '192.0.2.1')

  process.env.QORVELIUM_TRUSTED_PROXIES = '2001:DB8:0:0::00A1, 0:0:0:0:0:ffff:0a00:0001'
  for (const proxy of ['2001:db8::a1', '10.0.0.1', '::ffff:10.0.0.1'])
    assert.equal(from(proxy, { 'x-forwarded-for': '203.0.113.7, 2001:db8:0::a1' }), '203.0.113.7', proxy)
})

it('too many wrong passwords only block the address of the sender, not others behind the same proxy', async () => {
  const { url } = await startServer({ QORVELIUM_TRUSTED_PROXIES: '127.0.0.1' })
  const signIn = async (path: string, from: string, body: object) => {
    const headers = { 'X-Forwarded-For': from, 'Content-Type': 'application/json' }
    const answer = await fetch(`${url}/api/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    const { success, message } = (await answer.json()) as { success: boolean; message: string }
    return success || message
  }
  const doors = [
    { path: 'auth/login', attempts: 30, name: 'clerk', refusal: /^محاولات خاطئة كثيرة من هذا الجهاز/ },
    { path: 'superadmin/login', attempts: 5, name: 'superadmin', refusal: /الحد الأقصى لمحاولات/ },
  ]
  for (const { path, attempts, name, refusal } of doors) {
    for (let attempt = 0; attempt < attempts; attempt++)
      await signIn(path, '203.0.113.7', { identifier: 'nobody', password: 'guess' })
    const right = { identifier: name, password: PASSWORD }
    assert.match(String(await signIn(path, '203.0.113.7', right)), refusal)
    assert.equal(await signIn(path, '203.0.113.8', right), true)
  }
})
