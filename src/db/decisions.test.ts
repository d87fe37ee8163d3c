/** Checks that restoring a manipulated backup gives no one administrator rights on the platform. */
import assert from 'node:assert/strict'
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { ADMIN, CLERK, COMPANY, ctxOf, PASSWORD, PLATFORM_ADMIN } from '../../tests/harness.ts'
import { resetPassword } from '../access/passwordReset.ts'
import { hashPassword, sha256 } from '../access/passwords.ts'
import { login } from '../access/signIn.ts'
import { createBackup } from '../backup/create.ts'
import { restoreBackup } from '../backup/restore.ts'
import { createCompanyUser, updateCompanyUser } from '../company/userMaintenance.ts'
import { initDatabase } from './bootstrap.ts'
import { deleteCompanies } from './companyDeletion.ts'
import { Connection } from './connection.ts'
import { centralDb, db } from './connections.ts'
import { appPaths } from './paths.ts'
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

/** Creates a backup that contains what `write` adds, and removes that from the current database. */
function createManipulatedBackup(write: () => void): string {
  write()
  const { filePath } = createBackup()
  db.exec('DROP TRIGGER raise')
  db.run("DELETE FROM users WHERE id IN ('raised', 'stranger', 'sleeper')")
  db.run("DELETE FROM companies WHERE id = 'lost'")
  return filePath
}

const administrators = () => centralDb.all('SELECT id FROM users WHERE is_super_admin = 1')

function assertNoAdministratorAdded(): void {
  const before = administrators()
  const file = createManipulatedBackup(() => {
    // Companies that still exist keep their present users.
    insertRow('companies', { id: 'lost', name: 'lost', email: 'lost@example.com', status: 'ACTIVE' })
    insertRow('branches', { id: 'lost', company_id: 'lost', name: 'lost', code: 'lost' })
    insertRow('users', { ...account('raised'), company_id: 'lost', username: 'raised', ...MARKS })
    insertRow('users', { ...account('stranger'), username: 'stranger', ...MARKS })
    // Without the flag, but with the user name by which a start finds the primary administrator.
    insertRow('users', { ...account('sleeper'), username: 'superadmin' })
    db.exec(`CREATE TRIGGER raise AFTER UPDATE ON users WHEN NEW.id = 'raised'
      BEGIN UPDATE users SET is_super_admin = 1 WHERE id = 'raised'; END`)
  })
  restoreBackup(file)
  initDatabase()

  const { user } = login({ username: 'raised', password: PASSWORD })
  assert.deepEqual([user.company_id, user.is_super_admin, user.is_primary_super_admin], ['lost', 0, 0])
  for (const email of ['stranger@example.com', 'sleeper@example.com'])
    assert.throws(() => login({ email, password: PASSWORD }), { name: 'Refusal' })
  assert.deepEqual(administrators(), before)
}

/** A copy of the current database with changes made outside the program. */
function copyWithChanges(change: (copy: Connection) => void): string {
  const file = join(appPaths().home, 'changed.db')
  db.get('PRAGMA wal_checkpoint(TRUNCATE)')
  copyFileSync(db.getActivePath(), file)
  const copy = new Connection(file, ['foreign_keys = OFF', 'legacy_alter_table = ON'])
  change(copy)
  copy.close()
  return file
}

/** Replaces the definition of the column `is_super_admin`. */
const withMark = (column: string) => (copy: Connection) => {
  const table = copy.get<{ sql: string }>("SELECT sql FROM sqlite_schema WHERE name = 'users'")?.sql ?? ''
  copy.exec(`ALTER TABLE users RENAME TO people; UPDATE people SET is_super_admin = NULL;
    UPDATE people SET is_super_admin = id = '${CLERK}' WHERE id IN ('${CLERK}', '${ADMIN}');
    ${table.replace('is_super_admin INTEGER DEFAULT 0', column)};
    INSERT INTO users SELECT * FROM people; DROP TABLE people`)
}

/**
 * Checks that restoring the changed copy gives no one the flag, neither at once nor through a later write,
 * and that its table definitions are not taken over.
 */
function assertHarmless(change: (copy: Connection) => void): void {
  const before = administrators()
  const tables = definitions()
  restoreBackup(copyWithChanges(change))
  initDatabase()
  assert.deepEqual(administrators(), before)
  assert.deepEqual(db.all('SELECT id FROM users WHERE is_super_admin = 1 AND id <> ?', PLATFORM_ADMIN), [])
  assert.deepEqual(definitions(), tables)
}

const definitions = () => db.all("SELECT name, sql FROM sqlite_schema WHERE type = 'table' ORDER BY name")

function assertManipulationsFail(): void {
  const present = () =>
    centralDb.get('SELECT email, password_hash, is_super_admin FROM users WHERE id = ?', PLATFORM_ADMIN)
  const before = present()
  for (const column of ['is_super_admin TEXT', 'is_super_admin INTEGER UNIQUE ON CONFLICT IGNORE'])
    assertHarmless(withMark(column))

  // A later write to customers, or the name of a table, would set the flag for all users.
  const follows = 'is_super_admin INTEGER REFERENCES customers(tax_number) ON UPDATE CASCADE'
  for (const change of [
    withMark(follows),
    (copy: Connection) =>
      copy.exec(`CREATE TABLE "users"" SET is_super_admin = 1 WHERE ? OR 1 --" (id REFERENCES users(id))`),
  ])
    assertHarmless(change)

  const file = copyWithChanges((copy) => {
    copy.run('UPDATE users SET is_super_admin = 0, company_id = ? WHERE id = ?', COMPANY, PLATFORM_ADMIN)
    const link = ['link', PLATFORM_ADMIN, sha256('known'), '2099-01-01']
    copy.run('INSERT INTO password_resets (id, user_id, token, expires_at) VALUES (?, ?, ?, ?)', ...link)
  })
  restoreBackup(file)
  assert.throws(() => resetPassword('known', 'Stolen-2026'), /Invalid or expired/)
  assert.throws(() => updateCompanyUser(ctxOf(), PLATFORM_ADMIN, { email: 'me@example.com' }), {
    name: 'Refusal',
  })
  assert.deepEqual(present(), before)
}

afterEach(() => deleteCompanies(db, ['lost']))

it('no administrator is added by a restore if the platform shares the company database', () => {
  assertNoAdministratorAdded()
  assertManipulationsFail()
  assert.ok(login({ username: 'superadmin', password: PASSWORD }).user.id === PLATFORM_ADMIN)
})

it('a restore keeps the current password of the platform administrator', () => {
  const present = db.get<{ password_hash: string }>('SELECT * FROM users WHERE id = ?', PLATFORM_ADMIN)
  const set = (hash = '') => db.run('UPDATE users SET password_hash = ? WHERE id = ?', hash, PLATFORM_ADMIN)
  set(hashPassword('Stolen-2026'))
  const { filePath } = createBackup()
  set(present?.password_hash)
  restoreBackup(filePath)
  assert.throws(() => login({ username: 'superadmin', password: 'Stolen-2026' }), { name: 'Refusal' })
  assert.ok(login({ username: 'superadmin', password: PASSWORD }))
})

it('no administrator is added by a restore if the platform has its own database', () => {
  separateFiles()
  assertNoAdministratorAdded()
  assertManipulationsFail()
})

it('no administrator is added by a restore if the platform has none', () => {
  const { QORVELIUM_SUPERADMIN_EMAIL, QORVELIUM_SUPERADMIN_PASSWORD, ...env } = process.env
  process.env = env
  deleteCompanies(centralDb, [], [PLATFORM_ADMIN])
  assertNoAdministratorAdded()
  assert.deepEqual(administrators(), [])
  const { id } = createCompanyUser(ctxOf(), { name: 'x', username: 'later', password: PASSWORD })
  assert.equal(db.get('SELECT is_super_admin FROM users WHERE id = ?', id)?.is_super_admin, 0)
})
