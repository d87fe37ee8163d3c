import assert from 'node:assert/strict'
import { it } from 'node:test'
import { pairingCodeOf, readPairingCode, readServerAddress } from './pairing.ts'

it('a pairing code carries a host and a company name in any language', () => {
  const pairing = { host: '192.168.1.5', port: 3000, companyId: 'c1', companyName: 'شركة النيل 🏭', ts: 7 }
  const code = pairingCodeOf(pairing)
  assert.equal(code, Buffer.from(JSON.stringify(pairing)).toString('base64'))
  assert.deepEqual(readPairingCode(` ${code}\n`), pairing)
})

it('rejects texts that are no pairing code', () => {
  for (const text of ['', '192.168.1.5', '%%%', btoa('{"host":'), btoa('null'), btoa('7')])
    assert.equal(readPairingCode(text), undefined, text)
})

it('reads a host from an address or a pairing code', () => {
  const codeOf = (companyName: string) =>
    pairingCodeOf({ host: '192.168.1.7', port: 3100, companyId: 'c1', companyName, ts: 7 })
  const withSlash = codeOf('شركة الأفق؟؟؟')
  assert.match(withSlash, /\//)
  const cases = [
    ['192.168.1.50', 'http://192.168.1.50:3000'],
    [' 192.168.1.50:4000/ ', 'http://192.168.1.50:4000'],
    ['http://srv:80', 'http://srv:80'],
    ['https://SRV:8443/desktop-login?x=1', 'http://srv:8443'],
    ['https://srv', 'http://srv:3000'],
    ['[fe80::1]', 'http://[fe80::1]:3000'],
    [codeOf('شركة النيل'), 'http://192.168.1.7:3100'],
    [withSlash, 'http://192.168.1.7:3100'],
    ['', undefined],
    ['http://', undefined],
    ['192.168.1 .5', undefined],
    ['srv:99999', undefined],
  ] as const
  for (const [text, url] of cases) assert.equal(readServerAddress(text)?.url, url, text)
  assert.deepEqual(readServerAddress('srv', 4000), { host: 'srv', port: 4000, url: 'http://srv:4000' })
})
