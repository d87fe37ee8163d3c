/** The vendor's own server, on which the platform and the companies share one file. */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
} from '../../../tests/harness.ts'
import { login } from '../../access/signIn.ts'
import { createBackup } from '../../backup/create.ts'
import { restoreBackup } from '../../backup/restore.ts'
import { settings } from '../../company/settings.ts'
import { deleteCompanies } from '../../db/companyDeletion.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { registerTenant } from '../../setup/signUp.ts'
import {
  createAdmin,
  deleteAdmin,
  updateAdmin,
  updateAdminPermissions,
} from '../people/administratorChanges.ts'
import { getUserDetails } from '../people/directory.ts'
import { createUser, updateUserStatus } from '../people/userChanges.ts'
import { loginAdmin } from '../session/signIn.ts'
import { deleteCompany } from './deletion/deletion.ts'
import { listCompanies } from './reading.ts'
import { updateCompanyStatus } from './status.ts'

const office = (body: object = {}, id = '') => ctxOf(PLATFORM_ADMIN, { ...body }, { id })
const SUSPENDED = { status: 'SUSPENDED', reason: 'x' }

const createAdministrator = (username: string) =>
  createAdmin(
    office({
      name: username,
      email: `${username}@example.com`,
      username,
      password: PASSWORD,
      permissions: ['companies:edit', 'companies:suspend'],
    }),
  ).admin.id

const signUp = (name: string) =>
  registerTenant(
    { fullName: name, email: `${name}@example.com`, password: PASSWORD, companyName: name },
    { ipAddress: '::1', userAgent: 'test' },
  ).company.id

async function remove(id: string): Promise<void> {
  const confirmedCompanyName = db.get('SELECT name FROM companies WHERE id = ?', id)?.name
  await deleteCompany(office({ confirmedCompanyName, explicitConfirmation: true }), id)
}

test('a restore keeps every suspension, deletion and restriction that is newer than the backup', async () => {
  const gone = signUp('gone')
  const reopened = signUp('reopened')
  const dismissed = createAdministrator('dismissed')
  const confined = createAdministrator('confined')
  const careful = createAdministrator('careful')
  updateCompanyStatus(office(SUSPENDED), reopened)
  const { filePath } = createBackup()

  updateCompanyStatus(office(SUSPENDED), OTHER_COMPANY)
  updateCompanyStatus(office({ status: 'ACTIVE' }), reopened)
  updateUserStatus(office({ status: 'DISABLED' }), getUserDetails(CLERK))
  await remove(gone)
  deleteAdmin(office({}, dismissed))
  updateAdminPermissions(office({ permissions: ['companies:edit'] }, confined))
  updateAdmin(office({ password: 'Changed-2026' }, careful))
  createAdministrator('hired')
  updateCompanyStatus(office(SUSPENDED), signUp('late-and-closed'))
  signUp('late')

  loginAdmin(office({ identifier: 'hired', password: PASSWORD }))
  for (let i = 0; i < 5; i++) assert.throws(() => login({ username: 'hired', password: 'guess' }))

  restoreBackup(filePath)
  assert.ok(loginAdmin(office({ identifier: 'hired', password: PASSWORD })))
  const canSignIn = (username: string, password = PASSWORD) => {
    try {
      return login({ username, password }).user.username === username
    } catch {
      return false
    }
  }
  assert.ok(login({ email: `admin@${COMPANY}.example.com`, password: PASSWORD }).user.id === ADMIN)
  assert.throws(() => login({ email: `admin@${OTHER_COMPANY}.example.com`, password: PASSWORD }), /suspended/)
  assert.deepEqual(
    ['reopened', 'clerk', 'gone', 'dismissed', 'hired', 'careful'].map((name) => canSignIn(name)),
    [true, false, false, false, true, false],
  )
  assert.ok(canSignIn('careful', 'Changed-2026'))
  assert.deepEqual(login({ username: 'confined', password: PASSWORD }).user.admin_permissions, [
    'companies:edit',
  ])
  assert.ok(db.get('SELECT 1 FROM users WHERE id = ?', OTHER_ADMIN))

  // No rows of the deleted company are left, and its owner can sign up again. So can a company that is newer
  // than the backup.
  assert.ok(!listCompanies(office()).companies.some(({ id }) => id === gone))
  assert.deepEqual(db.all('SELECT 1 FROM branches WHERE company_id = ?', gone), [])
  assert.ok(signUp('gone') && signUp('late'))
  assert.throws(() => signUp('late-and-closed'), /مستخدم لمنشأة أخرى/)
  assert.deepEqual(db.all('PRAGMA foreign_key_check'), [])
})

test('a new server takes over the administrators of the backup that it restores', () => {
  createAdministrator('delegate')
  const { filePath } = createBackup()
  const idsIn = (table: string) =>
    db.all<{ id: string }>(`SELECT id FROM ${table} WHERE id <> ?`, PLATFORM_ADMIN).map(({ id }) => id)
  deleteCompanies(db, idsIn('companies'), idsIn('users'))
  updateRow('users', PLATFORM_ADMIN, { email: 'new@platform.example' })
  restoreBackup(filePath)
  assert.ok(login({ username: 'delegate', password: PASSWORD }))
  assert.equal(login({ username: 'superadmin', password: PASSWORD }).user.email, 'new@platform.example')
})

test('a company without users keeps its books and settings when it gets a new user', () => {
  const id = 'alone'
  const name = 'heba'
  insertRow('companies', { id, name, email: 'heba@example.com', status: 'ACTIVE' })
  insertRow('branches', { id, company_id: id, name, code: name })
  insertRow('journal_entries', { id: 'old', company_id: id, entry_number: '1', date: '2026-01-01' })
  const user = { name, username: name, email: 'heba@example.com', password: PASSWORD, company_id: id }
  createUser(office({ ...user, role_id: 'COMPANY_ADMIN' }))
  assert.equal(login({ username: name, password: PASSWORD }).company?.id, id)
  assert.equal(settings.read(id, 'manufacturing_gl_posting_enabled'), null)
})
