import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { ADMIN, CLERK, COMPANY, ctxOf, PASSWORD } from '../../tests/harness.ts'
import { createBackup } from '../backup/create.ts'
import { restoreBackup } from '../backup/restore.ts'
import { getCompanyProfile, updateCompanyProfile } from '../company/profile.ts'
import { createCustomRole } from '../company/roles.ts'
import { updateTransactionSecurityConfig } from '../company/transactionSecurity.ts'
import { createCompanyUser, updateCompanyUser } from '../company/userMaintenance.ts'
import { deleteCompanies } from '../db/companyDeletion.ts'
import { db } from '../db/connections.ts'
import { authenticateDesktopUser } from './desktopSignIn.ts'
import { isProtectionPassword } from './protection.ts'

const ADMIN_ROLE = 'role_company_admin'

const signIn = (username: string, password = PASSWORD) =>
  authenticateDesktopUser({
    companyEmail: getCompanyProfile(COMPANY)?.email,
    username,
    password,
    clientIp: '::1',
  }).user

const addUser = (username: string, roleId: string) =>
  createCompanyUser(ctxOf(), { name: username, username, password: PASSWORD, roleId }).id

describe('after the restore of an older backup', () => {
  it('a user who has been deleted since is blocked until an administrator readmits him', () => {
    const id = addUser('deleted', ADMIN_ROLE)
    const { filePath } = createBackup()
    deleteCompanies(db, [], [id])
    restoreBackup(filePath)
    assert.throws(() => signIn('deleted'), { code: 'USER_DISABLED' })
    updateCompanyUser(ctxOf(), id, { status: 'ACTIVE' })
    assert.equal(signIn('deleted').role, ADMIN_ROLE)
  })

  it('users sign in with their present names, passwords and rights', () => {
    const { filePath } = createBackup()
    // The clerk becomes administrator, the administrator leaves, and a new colleague gets his user name.
    const promotion = { username: 'manager', password: 'New-2027', roleId: ADMIN_ROLE }
    updateCompanyUser(ctxOf(), CLERK, promotion)
    const ctx = ctxOf(CLERK)
    updateCompanyUser(ctx, ADMIN, { username: 'former', status: 'DISABLED' })
    addUser('admin', createCustomRole(ctx, { name: 'Auditor', permissions: ['hr.payroll.view'] }).id)
    updateCompanyProfile(ctx, { email: 'new@nile.example.com' })
    updateTransactionSecurityConfig(ctx, { enabled: true, newPassword: 'safe', confirmPassword: 'safe' })

    const assertUsersKept = () => {
      assert.equal(getCompanyProfile(COMPANY)?.email, 'new@nile.example.com')
      const { id, role } = signIn('manager', 'New-2027')
      assert.deepEqual([id, role], [CLERK, ADMIN_ROLE])
      const { roleName, permissions } = signIn('admin')
      assert.deepEqual([roleName, permissions], ['Auditor', ['hr.payroll.view']])
      for (const name of ['former', 'manager']) assert.throws(() => signIn(name), { name: 'Refusal' }, name)
      assert.ok(isProtectionPassword(COMPANY, 'safe'))
      assert.deepEqual(db.all('PRAGMA foreign_key_check'), [])
    }
    assertUsersKept()
    const { safetyBackupPath } = restoreBackup(filePath)
    assertUsersKept()
    separateFiles()
    restoreBackup(safetyBackupPath)
    assertUsersKept()
    restoreBackup(filePath)
    assertUsersKept()
  })

  it('the users of the backup sign in if nobody can administer the company at present', () => {
    const password = 'At-Backup-1'
    updateCompanyUser(ctxOf(CLERK), CLERK, { password })
    const { filePath } = createBackup()
    const late = addUser('late', '')
    db.run("UPDATE users SET status = 'DISABLED' WHERE company_id = ? AND id <> ?", COMPANY, late)
    assert.ok(signIn('late'))
    restoreBackup(filePath)
    assert.equal(signIn('manager', password).id, CLERK)
    assert.throws(() => signIn('late'), { name: 'Refusal' })
  })
})
