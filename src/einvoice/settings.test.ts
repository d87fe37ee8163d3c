import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, it } from 'node:test'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { appPaths } from '../db/paths.ts'
import { resetCompany } from './invoices.fixture.ts'
import { getDiagnosticLogs } from './log.ts'
import { ETA_KEYS, getEtaSettings, MASK, updateEtaSettings } from './settings.ts'

const save = (data: object) => updateEtaSettings(ctxOf(), { ...data })
const inClear = () => getEtaSettings(COMPANY, false)

beforeEach(() => resetCompany())

it("offers settings for the test system, with the company's own name, until some are saved", () => {
  resetCompany({ tax_number: '123456789' })
  const { enabled, environment, document_version, signing_mode, taxpayer_id, company_legal_name, street } =
    getEtaSettings(COMPANY)
  assert.deepEqual(
    [enabled, environment, document_version, signing_mode],
    [false, 'preprod', '0.9', 'mock_test'],
  )
  assert.deepEqual(
    [taxpayer_id, company_legal_name, street],
    ['123456789', 'شركة النيل للتجارة والتوزيع', 'شارع التحرير'],
  )
})

it('encrypts secrets, shows a mask, and keeps them if they are missing or masked', () => {
  const shown = save({ client_id: 'c0ffee-1', client_secret: ' سر ', token_pin: '1234', environment: 'prod' })
  assert.deepEqual([shown.client_secret, shown.token_pin], [MASK, MASK])
  const stored = settings.read(COMPANY)
  assert.equal(Object.keys(stored).length, ETA_KEYS.length)
  assert.doesNotMatch(JSON.stringify(stored), /سر|1234/)

  save({ client_secret: MASK, enabled: true })
  const { client_secret, token_pin, environment, enabled } = inClear()
  assert.deepEqual([client_secret, token_pin, environment, enabled], ['سر', '1234', 'prod', true])

  const emptied = save({ client_secret: '' })
  assert.deepEqual(
    [emptied.client_secret, emptied.has_client_secret, emptied.has_token_pin],
    ['', false, true],
  )
  const logs = JSON.stringify(getDiagnosticLogs(COMPANY))
  assert.match(logs, /c0ff\.\.\./)
  assert.doesNotMatch(logs, /سر|1234|c0ffee/)
})

it('reads secrets stored in clear, and treats those of another installation as not set', () => {
  settings.write(COMPANY, 'eta_client_secret', 'قديم', 'eta')
  assert.equal(inClear().client_secret, 'قديم')
  save({})
  assert.notEqual(settings.read(COMPANY, 'eta_client_secret'), 'قديم')
  assert.equal(inClear().client_secret, 'قديم')

  rmSync(join(appPaths().dataDir, 'keys', 'secrets.key'))
  assert.deepEqual([inClear().client_secret, getEtaSettings(COMPANY).has_client_secret], ['', false])
})

it('allows unsigned documents only for the test system', () => {
  const cases: [object, string][] = [
    [{ document_version: '1.0' }, '0.9'],
    [{ signing_mode: 'software' }, '1.0'],
    [{ signing_mode: 'software', document_version: '0.9' }, '0.9'],
    [{ environment: 'prod', document_version: '0.9', signing_mode: 'mock_test' }, '1.0'],
  ]
  for (const [data, version] of cases)
    assert.equal(save(data).document_version, version, JSON.stringify(data))
})

it('refuses an invalid registration number, and companies outside Egypt', () => {
  assert.equal(save({ taxpayer_id: ' 123-456 789' }).taxpayer_id, '123456789')
  assert.throws(() => save({ taxpayer_id: '12345678', city: 'Giza' }), /9 أرقام صحيحة/)
  assert.deepEqual([inClear().taxpayer_id, inClear().city], ['123456789', 'Cairo'])

  resetCompany({ country: 'Jordan' })
  assert.throws(() => getEtaSettings(COMPANY), { status: 403 })
})
