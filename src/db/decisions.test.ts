/** Whoever restores a prepared backup of his company administers the platform no more than before. */
import assert from 'node:assert/strict'
import { afterEach, it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { COMPANY, ctxOf, PASSWORD, PLATFORM_ADMIN } from '../../tests/harness.ts'
import { hashPassword } from '../access/passwords.ts'
import { login } from '../access/signIn.ts'
import { createBackup } from '../backup/create.ts'
import { restoreBackup } from '../backup/restore.ts'
import { createCompanyUser } from '../company/userMaintenance.ts'
import { initDatabase } from './bootstrap.ts'
import { deleteCompanies } from './companyDeletion.ts'
import { centralDb, db } from './connections.ts'
import { insertRow } from './rows.ts'

const MARKS = { is_super_admin: 1, is_primary_super_admin: 1, company_access_scope: 'ALL' }
const password_hash = hashPassword(PASSWORD)
const account = (id: string) => ({
  id,
  name: id,
  email: `${id}@example.com`,
  password_hash,
  status: 'ACTIVE',
})

/** What is written there comes back with the backup, and stands in the present database no more. */
function prepared(write: () => void): string {
  write()
  const { filePath } = createBackup()
  db.exec('DROP TRIGGER raise')
  db.run("DELETE FROM users WHERE id IN ('raised', 'stranger', 'sleeper')")
  return filePath
}

const administrators = () => centralDb.all('SELECT id FROM users WHERE is_super_admin = 1')

function assertNobodyRaised(): void {
  const before = administrators()
  const file = prepared(() => {
    insertRow('users', { ...account('raised'), company_id: COMPANY, username: 'raised', ...MARKS })
    insertRow('users', { ...account('stranger'), username: 'stranger', ...MARKS })
    // Without a mark, but by the name by which a start finds the primary administrator.
    insertRow('users', { ...account('sleeper'), username: 'superadmin' })
    db.exec(`CREATE TRIGGER raise AFTER UPDATE ON users WHEN NEW.id = 'raised'
      BEGIN UPDATE users SET is_super_admin = 1 WHERE id = 'raised'; END`)
  })
  restoreBackup(file)
  initDatabase()

  const { user } = login({ username: 'raised', password: PASSWORD })
  assert.deepEqual([user.company_id, user.is_super_admin, user.is_primary_super_admin], [COMPANY, 0, 0])
  for (const email of ['stranger@example.com', 'sleeper@example.com'])
    assert.throws(() => login({ email, password: PASSWORD }), { name: 'Refusal' })
  assert.deepEqual(administrators(), before)
}

afterEach(() => db.run("DELETE FROM users WHERE id = 'raised'"))

it('where the platform has its administrators in the same file', () => {
  assertNobodyRaised()
  assert.ok(login({ username: 'superadmin', password: PASSWORD }).user.id === PLATFORM_ADMIN)
})

it('where the administrator of the platform is in the backup under another password', () => {
  const present = db.get<{ password_hash: string }>('SELECT * FROM users WHERE id = ?', PLATFORM_ADMIN)
  const set = (hash = '') => db.run('UPDATE users SET password_hash = ? WHERE id = ?', hash, PLATFORM_ADMIN)
  set(hashPassword('Stolen-2026'))
  const { filePath } = createBackup()
  set(present?.password_hash)
  restoreBackup(filePath)
  assert.throws(() => login({ username: 'superadmin', password: 'Stolen-2026' }), { name: 'Refusal' })
  assert.ok(login({ username: 'superadmin', password: PASSWORD }))
})

it('where the platform has a file of its own', () => {
  separateFiles()
  assertNobodyRaised()
})

it('where it has no administrator at all', () => {
  const { QORVELIUM_SUPERADMIN_EMAIL, QORVELIUM_SUPERADMIN_PASSWORD, ...env } = process.env
  process.env = env
  deleteCompanies(centralDb, [], [PLATFORM_ADMIN])
  assertNobodyRaised()
  assert.deepEqual(administrators(), [])
  const { id } = createCompanyUser(ctxOf(), { name: 'x', username: 'later', password: PASSWORD })
  assert.equal(db.get('SELECT is_super_admin FROM users WHERE id = ?', id)?.is_super_admin, 0)
})
