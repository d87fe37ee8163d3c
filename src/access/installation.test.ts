import assert from 'node:assert/strict'
import { it } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
} from '../../tests/harness.ts'
import { updateCompanySettings } from '../company/companySettings.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import { allowSetupCaller, requireInstallationAdmin } from './installation.ts'

db.run("UPDATE companies SET created_at = '2020-01-01 00:00:00' WHERE id = ?", COMPANY)

const passes = (guard: typeof allowSetupCaller, userId: string) => guard(ctxOf(userId))

/** A request without a session, from an address and with the headers of a browser. */
function setupFrom(remoteAddress: string, headers: Record<string, string> = {}): boolean {
  const ctx = ctxOf()
  ctx.session = null
  Object.defineProperty(ctx.req.socket, 'remoteAddress', { value: remoteAddress })
  Object.assign(ctx.req.headers, { host: 'localhost:3000', ...headers })
  return allowSetupCaller(ctx)
}

it('only administrators of the owning company and of the platform may manage the installation', () => {
  const allowed = () =>
    [ADMIN, CLERK, OTHER_ADMIN, PLATFORM_ADMIN].map((userId) => passes(requireInstallationAdmin, userId))
  assert.deepEqual(allowed(), [true, false, false, true])
  db.run("UPDATE companies SET status = 'SUSPENDED' WHERE id = ?", COMPANY)
  assert.equal(passes(requireInstallationAdmin, OTHER_ADMIN), false)
  settings.write(OTHER_COMPANY, 'setup_completed', 'true', 'system')
  dataConfigService.config.activeCompanyId = OTHER_COMPANY
  assert.deepEqual(allowed(), [false, false, true, true])

  // A company that has only signed up on the vendor's server does not own it, and cannot mark the server as
  // set up.
  settings.write(COMPANY, 'setup_completed', 'false', 'system')
  settings.write(OTHER_COMPANY, 'setup_completed', 'false', 'system')
  updateCompanySettings(ctxOf(OTHER_ADMIN), { setup_completed: 'true' })
  assert.deepEqual(allowed(), [false, false, false, true])
  assert.equal(setupFrom('192.168.1.20'), false)
  db.run("UPDATE users SET status = 'DISABLED' WHERE id = ?", PLATFORM_ADMIN)
  assert.deepEqual(allowed().slice(0, 3), [false, false, true])
  db.run("UPDATE users SET status = 'ACTIVE' WHERE id = ?", PLATFORM_ADMIN)
  settings.write(COMPANY, 'setup_completed', 'true', 'system')
  delete dataConfigService.config.activeCompanyId
})

it('a server with a company can be set up again only by its administrator or from the machine itself', () => {
  assert.deepEqual(
    [ADMIN, CLERK, OTHER_ADMIN, PLATFORM_ADMIN].map((userId) => passes(allowSetupCaller, userId)),
    [true, false, false, false],
  )
  const cases: [string, Record<string, string>, boolean][] = [
    ['127.0.0.1', {}, true],
    ['::1', { host: '[::1]:3000', origin: 'http://[::1]:3000' }, true],
    ['::ffff:127.0.0.1', { host: '127.0.0.1:3000' }, true],
    ['192.168.1.20', {}, false],
    ['127.0.0.1', { 'x-forwarded-for': '10.0.0.9' }, false],
    ['127.0.0.1', { 'x-real-ip': '10.0.0.9' }, false],
    ['127.0.0.1', { origin: 'http://evil.example' }, false],
    ['127.0.0.1', { host: 'evil.example:3000', origin: 'http://evil.example:3000' }, false],
  ]
  for (const [address, headers, allowed] of cases)
    assert.equal(setupFrom(address, headers), allowed, `${address} ${JSON.stringify(headers)}`)

  db.run("UPDATE companies SET status = 'DELETED'")
  assert.equal(setupFrom('192.168.1.20'), false)
  db.run('DELETE FROM users WHERE id = ?', PLATFORM_ADMIN)
  assert.equal(setupFrom('192.168.1.20'), true)
})
