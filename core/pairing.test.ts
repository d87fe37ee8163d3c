import assert from 'node:assert/strict'
import { it } from 'node:test'
import { pairingCodeOf, readPairingCode } from './pairing.ts'

it('a pairing code names the host and its company in any language', () => {
  const pairing = { host: '192.168.1.5', port: 3000, companyId: 'c1', companyName: 'شركة النيل 🏭', ts: 7 }
  const code = pairingCodeOf(pairing)
  assert.equal(code, Buffer.from(JSON.stringify(pairing)).toString('base64'))
  assert.deepEqual(readPairingCode(` ${code}\n`), pairing)
})

it('whatever is no pairing code says nothing', () => {
  for (const text of ['', '192.168.1.5', '%%%', btoa('{"host":'), btoa('null'), btoa('7')])
    assert.equal(readPairingCode(text), undefined, text)
})
