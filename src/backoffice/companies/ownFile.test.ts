import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { separateFiles } from '../../../tests/files.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
  signIn,
} from '../../../tests/harness.ts'
import { healTenantToCentral } from '../../access/companyCopies.ts'
import { authenticateDesktopUser } from '../../access/desktopSignIn.ts'
import { getSession } from '../../access/sessions.ts'
import { login } from '../../access/signIn.ts'
import { createBackup } from '../../backup/create.ts'
import { restoreBackup } from '../../backup/restore.ts'
import { updateCompanyUser } from '../../company/userMaintenance.ts'
import { centralDb, db } from '../../db/connections.ts'
import { registerTenant } from '../../setup/signUp.ts'
import { getUserDetails, listAllUsers } from '../people/directory.ts'
import { createUser, updateUserStatus } from '../people/userChanges.ts'
import { deleteCompany } from './deletion/deletion.ts'
import { createCompany, updateCompany } from './profile.ts'
import { getCompanyDetails, listCompanies } from './reading.ts'
import { updateCompanyStatus } from './status.ts'

const office = (body: object = {}) => ctxOf(PLATFORM_ADMIN, { ...body })

async function remove(): Promise<void> {
  const confirmedCompanyName = centralDb.get('SELECT name FROM companies WHERE id = ?', COMPANY)?.name
  await deleteCompany(office({ confirmedCompanyName, explicitConfirmation: 'true' }), COMPANY)
}

describe('a company with a database file of its own', () => {
  before(separateFiles)

  it('stops working at once when the platform suspends it', () => {
    const token = signIn(ADMIN)
    updateCompanyStatus(office({ status: 'SUSPENDED', reason: 'x' }), COMPANY)
    assert.equal(getSession(token), null)
    assert.throws(() => login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD }), /suspended/)
    updateCompanyStatus(office({ status: 'ACTIVE' }), COMPANY)
    assert.ok(getSession(signIn(ADMIN)))
  })

  it('gets profile changes of the platform and keeps its own', () => {
    db.run("UPDATE companies SET phone = '0111' WHERE id = ?", COMPANY)
    updateCompany(office({ name: 'النيل الجديدة' }), COMPANY)
    healTenantToCentral(COMPANY)
    for (const file of [centralDb, db])
      assert.equal(file.get('SELECT name FROM companies WHERE id = ?', COMPANY)?.name, 'النيل الجديدة')
    assert.equal(db.get('SELECT phone FROM companies WHERE id = ?', COMPANY)?.phone, '0111')
  })

  it('stays suspended after a restore, and so do its users', () => {
    const email = `clerk@${COMPANY}.example.com`
    const { filePath } = createBackup()
    const setStatus = (id: string, status: string) => updateUserStatus(office({ status }), getUserDetails(id))
    updateCompanyStatus(office({ status: 'SUSPENDED', reason: 'x' }), OTHER_COMPANY)
    setStatus(CLERK, 'DISABLED')
    restoreBackup(filePath)
    assert.throws(
      () => login({ email: `admin@${OTHER_COMPANY}.example.com`, password: PASSWORD }),
      /suspended/,
    )
    assert.equal(db.get('SELECT status FROM users WHERE id = ?', CLERK)?.status, 'DISABLED')

    assert.throws(() => updateCompanyUser(ctxOf(), CLERK, { status: 'ACTIVE' }), /إدارة المنصة/)
    // An earlier version may have let the company reactivate him.
    db.run("UPDATE users SET status = 'ACTIVE' WHERE id = ?", CLERK)
    const desktop = { companyEmail: 'info@nile.example.com', username: 'clerk', password: PASSWORD }
    assert.throws(() => login({ email, password: PASSWORD }), { code: 'USER_DISABLED' })
    assert.throws(() => authenticateDesktopUser({ ...desktop, clientIp: '::1' }), { code: 'USER_DISABLED' })
    assert.equal(getUserDetails(CLERK).status, 'DISABLED')
    setStatus(CLERK, 'ACTIVE')
    assert.ok(login({ email, password: PASSWORD }))
  })

  it('is shown with the users, statuses and roles of its own file', () => {
    login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD })
    updateCompanyUser(ctxOf(), CLERK, { status: 'SUSPENDED', roleId: 'role_accountant' })
    const people = [listAllUsers(office()).users, getCompanyDetails(COMPANY).users]
    for (const users of people) {
      const [admin, clerk] = [ADMIN, CLERK].map((id) => users.find((user) => user.id === id))
      assert.ok(admin?.last_login_at)
      assert.deepEqual([clerk?.status, clerk?.role_name], ['SUSPENDED', getUserDetails(CLERK).role_name])
    }
    assert.equal(getUserDetails(CLERK).role_id, 'role_accountant')
    updateCompanyUser(ctxOf(), CLERK, { status: 'ACTIVE' })
  })

  it('gets its books with the sign-up of its owner or with its first user, if the back office has added it', () => {
    const enter = (name: string, email: string) =>
      createCompany(office({ name, email, phone: '0100' })).company
    const { id } = enter('النور', 'owner@noor.example')
    const signUp = (email: string) =>
      registerTenant(
        { fullName: 'نور', email, password: PASSWORD, companyName: 'شركة النور' },
        { ipAddress: '::1', userAgent: 'test' },
      )
    assert.equal(signUp('Owner@noor.example').company.id, id)
    for (const file of [db, centralDb]) {
      const company = file.get('SELECT name, phone FROM companies WHERE id = ?', id)
      assert.deepEqual(company, { name: 'شركة النور', phone: '0100' })
    }
    assert.throws(() => signUp('owner@noor.example'), /يوجد حساب مسجل/)

    const { id: company_id } = enter('الأمل', 'info@amal.example')
    for (const username of ['amal', 'samir'])
      createUser(
        office({ name: username, email: `${username}@amal.example`, password: PASSWORD, company_id }),
      )
    assert.equal(login({ username: 'samir', password: PASSWORD }).company?.id, company_id)
    assert.throws(() => signUp('info@amal.example'), /مستخدم لمنشأة أخرى/)
  })

  it('is either active or locked, as the console shows it, wherever its deletion fails', async () => {
    const status = () => centralDb.get('SELECT status FROM companies WHERE id = ?', COMPANY)?.status
    const signInAgain = () => login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD })
    const failAt = async (moment: string) => {
      centralDb.exec(`CREATE TRIGGER obstacle BEFORE ${moment} BEGIN SELECT RAISE(ABORT, 'x'); END`)
      await assert.rejects(remove, { code: 'DELETION_FAILED' })
      centralDb.exec('DROP TRIGGER obstacle')
    }
    await failAt('INSERT ON company_deletion_tombstones')
    assert.equal(status(), 'ACTIVE')
    assert.ok(signInAgain())
    await failAt('DELETE ON companies')
    assert.equal(status(), 'DELETED')
    assert.throws(signInAgain, { code: 'COMPANY_DELETED' })
    updateCompanyStatus(office({ status: 'ACTIVE' }), COMPANY)
    assert.ok(signInAgain())
  })

  it('keeps its books when it is deleted, and is not restored by attempts to sign in', async () => {
    const token = signIn(ADMIN)
    await remove()
    assert.equal(getSession(token), null)
    assert.ok(db.get('SELECT 1 FROM branches WHERE company_id = ?', COMPANY))

    const desktop = {
      companyEmail: 'info@nile.example.com',
      username: 'admin',
      password: PASSWORD,
      clientIp: '::1',
    }
    for (let round = 1; round <= 2; round++) {
      assert.throws(() => authenticateDesktopUser(desktop), { code: 'COMPANY_DELETED' })
      assert.throws(() => login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD }), {
        code: 'COMPANY_DELETED',
      })
      const { companies } = listCompanies(office())
      assert.ok(!companies.some(({ id }) => id === COMPANY), `round ${round}`)
    }
  })

  it('no longer blocks its mail address, so that its owner can sign up again', () => {
    const email = 'salma@nile.example.com'
    db.run('UPDATE companies SET email = ? WHERE id = ?', email, COMPANY)
    db.run('UPDATE users SET email = ? WHERE id = ?', email, ADMIN)
    const { company } = registerTenant(
      { fullName: 'سلمى', email, password: PASSWORD, companyName: 'النيل الثانية' },
      { ipAddress: '::1', userAgent: 'test' },
    )
    assert.equal(login({ email, password: PASSWORD }).company?.id, company.id)
    const desktop = { companyEmail: email, username: email, password: PASSWORD, clientIp: '::1' }
    assert.equal(authenticateDesktopUser(desktop).company.id, company.id)
  })
})
