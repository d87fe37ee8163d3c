import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, COMPANY, PASSWORD, PLATFORM_ADMIN } from '../../tests/company.ts'
import { authenticateDesktopUser } from '../access/desktopSignIn.ts'
import { getSession } from '../access/sessions.ts'
import type { SessionDetails } from '../access/types.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import { resumeExistingSetup } from './resume.ts'
import { getSetupStatus } from './status.ts'

const resume = (admin: object) => resumeExistingSetup({ admin }, { ipAddress: '10.0.0.7', userAgent: 'test' })
const WRONG = { message: 'اسم المستخدم أو كلمة المرور غير صحيحة.' }
const setStatus = (table: string, id: string, status: string) =>
  db.run(`UPDATE ${table} SET status = ? WHERE id = ?`, status, id)

db.run("UPDATE companies SET created_at = '2020-01-01' WHERE id = ?", COMPANY)

describe('the setup status', () => {
  beforeEach(() => {
    dataConfigService.config = {}
  })

  it('is complete as soon as users can work, and then restores config.json', () => {
    const { isConfigured, needsSetup, checks, company, companyCount } = getSetupStatus()
    assert.deepEqual([isConfigured, needsSetup, company?.id, companyCount], [true, false, COMPANY, 2])
    assert.ok(Object.values(checks).every(Boolean))
    assert.equal(dataConfigService.loadConfig().activeCompanyId, COMPANY)

    dataConfigService.saveConfig({
      activeCompanyId: 'set up before a backup of the same company was restored',
    })
    getSetupStatus()
    assert.equal(dataConfigService.loadConfig().activeCompanyId, COMPANY)
  })

  it('is incomplete without users, or with only a placeholder for a company', () => {
    const undo = new Error('undo')
    const statusAfter = (change: string) => {
      let status: ReturnType<typeof getSetupStatus> | undefined
      const readStatus = () =>
        db.transaction(() => {
          db.exec(change)
          status = getSetupStatus()
          throw undo
        })
      assert.throws(readStatus, undo)
      return status
    }
    const withoutPeople = statusAfter('UPDATE users SET is_super_admin = 1')
    assert.deepEqual([withoutPeople?.needsSetup, withoutPeople?.checks.adminAccountExists], [true, false])
    for (const place of [
      "name = 'Starter Shop'",
      "email = 'Starter_1@starter.invalid'",
      "status = 'SUSPENDED'",
    ]) {
      const { needsSetup, companyCount, company } = statusAfter(`UPDATE companies SET ${place}`) ?? {}
      assert.deepEqual([needsSetup, companyCount, company], [true, 0, null], place)
    }
    assert.equal(dataConfigService.config.isConfigured, undefined)
  })
})

describe('resuming the setup of an existing company', () => {
  it('signs in its administrator and marks the setup as complete', () => {
    for (const claim of [{ username: ' ADMIN' }, { email: `admin@${COMPANY}.example.com` }, {}]) {
      const { token, user, company } = resume({ ...claim, password: PASSWORD })
      assert.deepEqual([user.id, company.id], [ADMIN, COMPANY])
      assert.equal((getSession(token) as SessionDetails).user.id, ADMIN)
    }
    assert.equal(settings.read(COMPANY, 'setup_completed'), 'true')
    assert.equal(resume({ username: 'superadmin', password: PASSWORD }).user.id, PLATFORM_ADMIN)
  })

  it('is refused to all other users', () => {
    const sessions = () => db.get<{ n: number }>('SELECT COUNT(*) AS n FROM sessions')?.n
    const before = sessions()
    for (const claim of [
      { username: 'clerk' },
      { username: 'nobody' },
      { email: 'admin@comp_delta.example.com' },
    ])
      assert.throws(() => resume({ ...claim, password: PASSWORD }), WRONG)
    assert.throws(() => resume({ username: 'admin' }), WRONG)
    setStatus('users', ADMIN, 'DISABLED')
    assert.throws(() => resume({ username: 'admin', password: PASSWORD }), WRONG)
    setStatus('users', ADMIN, 'ACTIVE')
    assert.equal(sessions(), before)
  })

  it('locks the account after five wrong passwords, like the sign-in', () => {
    for (let i = 0; i < 4; i++) assert.throws(() => resume({ username: 'admin', password: 'wrong' }), WRONG)
    for (const password of ['wrong', PASSWORD])
      assert.throws(() => resume({ username: 'admin', password }), { code: 'ACCOUNT_LOCKED' })
  })

  it('creates a new administrator only if no user can sign in any more', () => {
    const admin = { fullName: 'منى', password: 'Ofoq-2026' }
    assert.throws(() => resume({ ...admin, username: 'mona' }), WRONG)
    db.run("UPDATE users SET status = 'DISABLED'")
    const { user } = resume(admin)
    assert.match(user.id, /^usr_[0-9a-f]{12}$/)
    assert.deepEqual([user.username, user.email], ['admin', 'info@nile.example.com'])
    const signedIn = authenticateDesktopUser({
      companyEmail: 'nile',
      username: 'admin',
      password: 'Ofoq-2026',
      clientIp: '',
    })
    assert.equal(signedIn.user.id, user.id)
  })
})
