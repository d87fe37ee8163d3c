/** Lockouts that began while the clock was a year ahead end when it is corrected. */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { requireApproval } from '../src/access/approval.ts'
import { authenticateDesktopUser } from '../src/access/desktopSignIn.ts'
import { requestPasswordReset } from '../src/access/passwordReset.ts'
import { hashPassword } from '../src/access/passwords.ts'
import { login } from '../src/access/signIn.ts'
import { assertBelowRateLimit } from '../src/backoffice/people/temporaryPasswords.ts'
import { loginAdmin } from '../src/backoffice/session/signIn.ts'
import { settings } from '../src/company/settings.ts'
import { platformInquiriesDb } from '../src/db/central.ts'
import { type Db, db } from '../src/db/connections.ts'
import { createInquiry } from '../src/platform/inquiries/intake.ts'
import { CLERK, COMPANY, ctxOf, PASSWORD, PLATFORM_ADMIN } from './harness.ts'

const YEAR_MS = 365 * 86_400_000
const CLERK_EMAIL = `clerk@${COMPANY}.example.com`
const countResetLinks = () => db.all('SELECT 1 FROM password_resets').length

/** For each lockout: the action that causes it when repeated, and an action that it blocks. */
const LOCKOUTS: Record<string, { fail: (time: number) => unknown; pass: () => unknown }> = {
  'the sign-in': {
    fail: () => login({ email: CLERK_EMAIL, password: 'x', ipAddress: '10.0.0.1' }),
    pass: () => login({ email: CLERK_EMAIL, password: PASSWORD, ipAddress: '10.0.0.1' }),
  },
  'the sign-in at a workstation': {
    fail: () => signInAtWorkstation('x'),
    pass: () => signInAtWorkstation(PASSWORD),
  },
  'the console': {
    fail: () => loginAdmin(ctxOf(PLATFORM_ADMIN, { identifier: 'superadmin', password: 'x' })),
    pass: () => loginAdmin(ctxOf(PLATFORM_ADMIN, { identifier: 'superadmin', password: PASSWORD })),
  },
  'protected operations': { fail: () => approve('x'), pass: () => approve('حماية-2026') },
  'forgotten passwords': {
    fail: () => requestResetLink() || assert.fail('No link has been sent.'),
    pass: () => assert.ok(requestResetLink()),
  },
  'temporary passwords': {
    fail: () => assertBelowRateLimit(ctxOf(PLATFORM_ADMIN)),
    pass: () => assertBelowRateLimit(ctxOf(PLATFORM_ADMIN)),
  },
  'inquiries to the vendor': { fail: (time) => inquire(`${time}`), pass: () => inquire('last') },
}

const signInAtWorkstation = (password: string) =>
  authenticateDesktopUser({ companyEmail: 'nile', username: 'admin', password, clientIp: '10.0.0.2' })

const approve = (txPassword: string) =>
  requireApproval(ctxOf(CLERK, { managerApproval: { txPassword } }), {
    action: 'VOID_INVOICE',
    entityType: 'Invoice',
    entityId: 'inv_1',
  })

function requestResetLink(): boolean {
  const before = countResetLinks()
  requestPasswordReset(`admin@${COMPANY}.example.com`, { ip: '10.0.0.3' })
  return countResetLinks() > before
}

const inquire = (text: string) =>
  createInquiry({ fullName: 'منى سالم', email: 'mona@example.com', message: `هل يعمل البرنامج؟ ${text}` })

/** Moves timestamps that the database has written by its own clock, which tests cannot change. */
function moveTimes(file: Pick<Db, 'all' | 'run'>): void {
  const columns = file.all<{ name: string; column: string }>(
    `SELECT found.name, part.name AS column FROM sqlite_schema found JOIN pragma_table_info(found.name) part
     WHERE found.type = 'table' AND part.type = 'TEXT' AND part.pk = 0`,
  )
  for (const { name, column } of columns)
    file.run(
      `UPDATE "${name}" SET "${column}" = datetime("${column}", '+1 year')
       WHERE "${column}" GLOB '????-??-?? ??:??:??' AND "${column}" >= datetime('now', '-10 minutes')
         AND "${column}" < datetime('now', '+1 day')`,
    )
}

test('no lockout outlasts the correction of a wrong clock', (t) => {
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  settings.write(COMPANY, 'tx_protection_password_hash', hashPassword('حماية-2026'), 'security')
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + YEAR_MS })
  for (const [name, { fail, pass }] of Object.entries(LOCKOUTS)) {
    for (let time = 0; time < 120; time++)
      try {
        fail(time)
      } catch {
        // These attempts fail, until the lockout begins.
      }
    assert.throws(pass, `${name} does not lock`)
  }
  t.mock.timers.reset()
  for (const file of [db, platformInquiriesDb]) moveTimes(file)
  for (const [name, { pass }] of Object.entries(LOCKOUTS)) assert.doesNotThrow(pass, name)
})
