import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { ADMIN, CLERK, COMPANY, PASSWORD, PLATFORM_ADMIN } from '../../tests/company.ts'
import { ctxOf } from '../../tests/harness.ts'
import { authenticateDesktopUser } from '../access/desktopSignIn.ts'
import { isInstallationAdmin } from '../access/installation.ts'
import { getSession } from '../access/sessions.ts'
import type { SessionDetails } from '../access/types.ts'
import { getUserDetails } from '../backoffice/people/directory.ts'
import { createUser, resetUserPassword, updateUserStatus } from '../backoffice/people/userChanges.ts'
import { settings } from '../company/settings.ts'
import { updateCompanyUser } from '../company/userMaintenance.ts'
import { DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { databaseNumber, renumberDatabase } from '../db/databaseNumber.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import { appPaths } from '../db/paths.ts'
import { examineFolder } from './existingCompany.ts'
import { completeFirstRun } from './firstRun.ts'
import { lastUsedFolder } from './lastUsedFolder.ts'
import { reopenCompany } from './reopen.ts'

const CALLER = { ipAddress: '10.0.0.7', userAgent: 'test' }
const { home, dataDir } = appPaths()
const ofoq = join(home, 'ofoq')
const MONA = { username: 'mona', password: 'Ofoq-2026' }
const SALMA = { username: 'admin', password: PASSWORD }

const reopen = (dataPath: string, admin: object) => reopenCompany({ storage: { dataPath }, admin }, CALLER)
const signIn = (companyEmail: string, admin: object) =>
  authenticateDesktopUser({ companyEmail, ...admin, clientIp: CALLER.ipAddress })
const signInAtNile = () => signIn('info@nile.example.com', SALMA)
const signInAtOfoq = () => signIn('info@ofoq.example', MONA)

it('the server switches between companies, each with its own books and users', () => {
  db.run("UPDATE companies SET created_at = '2020-01-01' WHERE id = ?", COMPANY)
  db.run("INSERT INTO accounts (id, company_id, code, name_ar) VALUES ('kept', ?, '1', 'الصندوق')", COMPANY)
  renumberDatabase()
  const number = databaseNumber()
  completeFirstRun(
    {
      storage: { dataPath: ofoq },
      company: { nameAr: 'شركة الأفق', email: 'info@ofoq.example' },
      admin: { fullName: 'منى فهمي', ...MONA },
    },
    CALLER,
  )
  assert.throws(signInAtNile, { name: 'Refusal' })
  assert.deepEqual(examineFolder(dataDir).company, { name: 'شركة النيل للتجارة والتوزيع' })
  for (const place of [ofoq, `${ofoq}/`])
    assert.throws(() => examineFolder(place), { code: 'COMPANY_EXISTS_IN_PATH', message: /ofoq 2\)/ })
  assert.throws(() => reopen(ofoq, MONA), /مفتوح على هذا الخادم بالفعل. سجّل الدخول/)

  // Only an administrator of that company can open it, and a failed attempt changes nothing.
  for (const admin of [MONA, { ...SALMA, password: 'wrong' }, { username: 'clerk', password: PASSWORD }])
    assert.throws(() => reopen(dataDir, admin), { code: 'INVALID_CREDENTIALS' })
  assert.equal(dataConfigService.loadConfig().dataPath, ofoq)
  signInAtOfoq()

  // The books move out of the program's own file, which also has a record of the other company.
  const nile = reopen(dataDir, SALMA)
  assert.equal((getSession(nile.token) as SessionDetails).user.id, ADMIN)
  assert.notEqual(db.getActivePath(), DEFAULT_DB_PATH)
  assert.deepEqual([nile.dataPath, nile.company.id], [dataConfigService.loadConfig().dataPath, COMPANY])
  assert.ok(db.get("SELECT 1 FROM accounts WHERE id = 'kept'"))
  signInAtNile()
  assert.throws(signInAtOfoq, { name: 'Refusal' })
  assert.equal(lastUsedFolder(), ofoq)

  assert.equal(reopen(`${ofoq}/`, MONA).company.name, 'شركة الأفق')
  assert.equal(lastUsedFolder(), nile.dataPath)
  signInAtOfoq()
  assert.equal(reopen(dataDir, SALMA).dataPath, nile.dataPath, 'The old folder must lead to the new one.')
  assert.ok(db.get("SELECT 1 FROM accounts WHERE id = 'kept'"))
  assert.equal(databaseNumber(), number, 'Pages that were open before must remain valid.')
})

it('a company opens with the password that support has set while its folder was closed', () => {
  const { dataPath = '' } = dataConfigService.loadConfig()
  reopen(ofoq, MONA)
  const newPassword = 'Support-2026'
  resetUserPassword(ctxOf(PLATFORM_ADMIN, { newPassword }), getUserDetails(ADMIN))
  const admin = { ...SALMA, password: newPassword }
  assert.throws(() => reopen(dataPath, SALMA), { code: 'INVALID_CREDENTIALS' })
  assert.equal(reopen(dataPath, admin).company.id, COMPANY)

  // A password that he sets himself later is kept.
  updateCompanyUser(ctxOf(ADMIN), ADMIN, { password: PASSWORD })
  reopen(ofoq, MONA)
  assert.equal(reopen(dataPath, SALMA).company.id, COMPANY)
})

it('a user whom support has unblocked while the folder was closed can sign in, unless his company has blocked him', () => {
  const { dataPath = '' } = dataConfigService.loadConfig()
  const clerk = { username: 'clerk', password: PASSWORD }
  const signInAsClerk = () => signIn('info@nile.example.com', clerk)
  const decide = (status: string) =>
    updateUserStatus(ctxOf(PLATFORM_ADMIN, { status }), getUserDetails(CLERK))
  signInAsClerk()
  decide('DISABLED')
  reopen(ofoq, MONA)
  reopen(dataPath, SALMA)
  assert.throws(signInAsClerk, /من قبل إدارة المنصة/)
  reopen(ofoq, MONA)
  decide('ACTIVE')
  reopen(dataPath, SALMA)
  signInAsClerk()

  updateCompanyUser(ctxOf(ADMIN), CLERK, { status: 'DISABLED' })
  reopen(ofoq, MONA)
  decide('ACTIVE')
  reopen(dataPath, SALMA)
  assert.throws(signInAsClerk, /تم إيقاف حساب هذا المستخدم/)
})

it('a user whom support has added while the folder was closed belongs to the company when it is opened', () => {
  const { dataPath = '' } = dataConfigService.loadConfig()
  reopen(ofoq, MONA)
  const person = { name: 'هدى', username: 'hoda', email: 'hoda@example.com', password: PASSWORD }
  createUser(ctxOf(PLATFORM_ADMIN, { ...person, company_id: COMPANY, role_id: 'SALES' }))
  reopen(dataPath, SALMA)
  const { user } = signIn('info@nile.example.com', { username: 'hoda', password: PASSWORD })
  assert.equal(user.role, 'role_sales')
})

it('a customer does not own the server after the platform administrator has opened his folder', () => {
  const { dataPath = '' } = dataConfigService.loadConfig()
  settings.write(COMPANY, 'setup_completed', 'false', 'system')
  reopen(ofoq, MONA)
  reopen(dataPath, { username: 'superadmin', password: PASSWORD })
  signInAtNile()
  assert.equal(isInstallationAdmin(ctxOf(ADMIN)), false)
})

it('refuses to open a folder without a company', () => {
  mkdirSync(join(home, 'empty'))
  assert.throws(() => reopen(join(home, 'empty'), SALMA), { code: 'FIELD:storage.dataPath' })
})
