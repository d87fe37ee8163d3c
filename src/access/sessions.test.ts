import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { before, describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, PASSWORD, PLATFORM_ADMIN } from '../../tests/company.ts'
import { separateFiles } from '../../tests/files.ts'
import { Connection } from '../db/connection.ts'
import { centralDb, closeDatabase, type Db, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { ensureColumns, ensureTable } from '../db/schema.ts'
import { copySession } from './companyCopies.ts'
import { resetPassword } from './passwordReset.ts'
import { hashPassword, sha256 } from './passwords.ts'
import { endSessions, getSession, getUserSessionDetails, openSession, sessionCookie } from './sessions.ts'
import { login, logout } from './signIn.ts'
import type { SessionDetails } from './types.ts'

function open(id: string): string {
  const { token } = openSession({ user: { id, company_id: COMPANY }, days: 1 })
  copySession(token)
  return token
}

const userOf = (token: string) => (getSession(token) as SessionDetails | null)?.user.id
const setStatus = (table: 'users' | 'companies', id: string, status: string, file: Db = db) =>
  file.run(`UPDATE ${table} SET status = ? WHERE id = ?`, status, id)

for (const files of ['one file', 'two files']) {
  describe(`sessions in ${files}`, () => {
    before(() => {
      if (files === 'two files') separateFiles()
    })

    it('last until they expire', () => {
      const token = open(CLERK)
      assert.equal(userOf(token), CLERK)
      for (const file of [db, centralDb])
        file.run("UPDATE sessions SET expires_at = datetime('now', '-1 second') WHERE token = ?", token)
      assert.equal(getSession(token), null)
      assert.equal(getSession('unknown'), null)
    })

    it('are extended while they are used, and expire if they are not', () => {
      const { token } = openSession({ user: { id: CLERK, company_id: COMPANY }, days: 30 })
      copySession(token)
      const daysLeft = (file: Db) =>
        file.get(
          "SELECT ROUND(julianday(expires_at) - julianday('now'), 2) AS n FROM sessions WHERE token = ?",
          token,
        )?.n
      const age = (days: number) => {
        for (const file of files === 'two files' ? [db, centralDb] : [db])
          file.run(
            `UPDATE sessions SET created_at = datetime(created_at, '-${days} days'),
               last_active_at = datetime(last_active_at, '-${days} days'),
               expires_at = datetime(expires_at, '-${days} days')
             WHERE token = ?`,
            token,
          )
      }
      for (const days of [29, 29]) {
        age(days)
        assert.equal(daysLeft(db), 1)
        assert.equal(userOf(token), CLERK)
        assert.deepEqual([daysLeft(db), daysLeft(centralDb)], [30, 30])
      }
      age(31)
      assert.equal(userOf(token), undefined)
    })

    it('end in both files at sign-out', () => {
      const token = open(CLERK)
      const other = open(CLERK)
      logout(token)
      assert.equal(getSession(token), null)
      assert.equal(centralDb.get('SELECT 1 FROM sessions WHERE token = ?', token), undefined)
      assert.equal(db.get("SELECT user_id FROM audit_logs WHERE action = 'LOGOUT'")?.user_id, CLERK)
      assert.equal(userOf(other), CLERK)
      logout(token)
    })

    it('end together for a user and for a company', () => {
      const clerk = open(CLERK)
      const admin = open(ADMIN)
      endSessions({ userId: CLERK })
      assert.deepEqual([userOf(clerk), userOf(admin)], [undefined, ADMIN])
      endSessions({ companyId: COMPANY })
      assert.equal(userOf(admin), undefined)
      assert.equal(centralDb.get('SELECT 1 FROM sessions WHERE company_id = ?', COMPANY), undefined)
    })

    it('end at the first request after the account was disabled', () => {
      const token = open(CLERK)
      setStatus('users', CLERK, 'DISABLED')
      assert.ok('disabled' in (getSession(token) ?? {}))
      assert.equal(getSession(token), null)
      setStatus('users', CLERK, 'ACTIVE')
      assert.equal(getSession(token), null)
    })

    it('are ignored while the company is suspended', () => {
      const token = open(CLERK)
      setStatus('companies', COMPANY, 'SUSPENDED')
      assert.equal(getSession(token), null)
      setStatus('companies', COMPANY, 'ACTIVE')
      assert.equal(userOf(token), CLERK)
    })

    it('of platform administrators end after too long without activity', () => {
      const file = files === 'two files' ? centralDb : db
      ensureTable(file.getDatabase(), {
        name: 'superadmin_settings',
        columns: 'id TEXT PRIMARY KEY, user_id TEXT, setting_key TEXT, setting_value TEXT',
      })
      ensureColumns(file.getDatabase(), 'sessions', { last_active_at: 'TEXT' })
      const set = (key: string, value: string) =>
        file.run(
          'INSERT OR REPLACE INTO superadmin_settings (id, user_id, setting_key, setting_value) VALUES (?, ?, ?, ?)',
          `saset_${key}`,
          PLATFORM_ADMIN,
          key,
          value,
        )
      const { token } = openSession({ user: { id: PLATFORM_ADMIN, company_id: null }, days: 1 })
      const awayFor = (minutes: number) => {
        const instant = new Date(Date.now() - minutes * 60_000).toISOString()
        file.run('UPDATE sessions SET last_active_at = ? WHERE token = ?', instant, token)
        return userOf(token)
      }
      set('inactivity_logout_enabled', '0')
      assert.equal(awayFor(600), PLATFORM_ADMIN)
      set('inactivity_logout_enabled', '1')
      set('inactivity_timeout_minutes', '0')
      assert.equal(awayFor(600), PLATFORM_ADMIN)
      set('inactivity_timeout_minutes', '')
      assert.equal(awayFor(29), PLATFORM_ADMIN)
      const seen = file.get('SELECT last_active_at FROM sessions WHERE token = ?', token)?.last_active_at
      assert.ok(Date.now() - Date.parse(`${seen}Z`) < 60_000, 'Each request must count as activity.')
      assert.equal(awayFor(31), undefined)
      assert.equal(file.get('SELECT 1 FROM sessions WHERE token = ?', token), undefined)
    })
  })
}

describe('an account in two files', () => {
  it("is decided by the company file for a company's user", () => {
    const token = open(CLERK)
    db.run('DELETE FROM sessions WHERE token = ?', token)
    assert.equal(getSession(token), null)

    db.run('DELETE FROM users WHERE id = ?', CLERK)
    assert.equal(userOf(token), CLERK)
  })

  it('cannot be used while the books of its company are in another folder', () => {
    centralDb.run("INSERT INTO companies (id, name, status) VALUES ('comp_away', 'الواحة', 'ACTIVE')")
    centralDb.run(
      `INSERT INTO users (id, company_id, name, email, status, password_hash)
       SELECT 'user_away', 'comp_away', name, 'away@example.com', status, password_hash FROM users WHERE id = ?`,
      PLATFORM_ADMIN,
    )
    centralDb.run(
      `INSERT INTO sessions (id, user_id, company_id, token, expires_at)
       VALUES ('away', 'user_away', 'comp_away', 'away', '2099-01-01')`,
    )
    assert.equal(getSession('away'), null)
    assert.throws(() => login({ username: 'away@example.com', password: PASSWORD }), { name: 'Refusal' })
  })

  it('is decided by the platform file for a platform administrator', () => {
    db.run('UPDATE users SET password_hash = NULL WHERE id = ?', PLATFORM_ADMIN)
    const { token } = login({ username: 'superadmin', password: PASSWORD })
    assert.equal(db.get('SELECT 1 FROM sessions WHERE token = ?', token), undefined)
    setStatus('users', PLATFORM_ADMIN, 'DISABLED', centralDb)
    assert.ok('disabled' in (getSession(token) ?? {}))
    setStatus('users', PLATFORM_ADMIN, 'ACTIVE', centralDb)

    centralDb.run(`INSERT INTO users (id, name, email, status, is_super_admin, company_access_scope)
      VALUES ('user_delegate', 'منى شريف', 'mona@example.com', 'ACTIVE', 1, 'SELECTED')`)
    centralDb.run(
      `INSERT INTO admin_permissions (admin_id, permission_key) VALUES ('user_delegate', 'companies:edit')`,
    )
    centralDb.run(
      `INSERT INTO admin_company_assignments (admin_id, company_id) VALUES ('user_delegate', ?)`,
      COMPANY,
    )
    const delegate = getUserSessionDetails('user_delegate')?.user
    assert.deepEqual(
      [delegate?.admin_permissions, delegate?.assigned_company_ids, delegate?.company_access_scope],
      [['companies:edit'], [COMPANY], 'SELECTED'],
    )
  })

  it('of a platform administrator reports an error if the platform file cannot be changed', () => {
    const { token } = login({ username: 'superadmin', password: PASSWORD })
    const other = new Connection(DEFAULT_DB_PATH, [])
    centralDb.exec('PRAGMA busy_timeout = 0')
    other.exec('BEGIN IMMEDIATE')
    assert.throws(() => logout(token), { code: 'SQLITE_BUSY' })
    other.close()
    logout(token)
    assert.equal(getSession(token), null)
  })

  it('of a platform administrator gets a new password in the platform file', () => {
    db.run(
      `INSERT INTO password_resets (id, user_id, token, expires_at) VALUES ('r', ?, ?, '2999-01-01')`,
      PLATFORM_ADMIN,
      sha256('raw'),
    )
    resetPassword('raw', 'Platform-2')
    assert.equal(login({ username: 'superadmin', password: 'Platform-2' }).user.id, PLATFORM_ADMIN)
  })

  it("of a platform administrator can be used although a company's user has the same name", () => {
    const hash = hashPassword('Mona-2026')
    centralDb.run("UPDATE users SET username = 'clerk', password_hash = ? WHERE id = 'user_delegate'", hash)
    db.run("INSERT INTO users (id, company_id, username) VALUES ('other', ?, 'clerk')", COMPANY)
    assert.equal(login({ username: 'clerk', password: 'Mona-2026' }).user.id, 'user_delegate')
    assert.throws(() => login({ username: 'clerk', password: 'wrong' }))
    assert.equal(db.get("SELECT failed_login_attempts AS n FROM users WHERE id = 'other'")?.n, 1)
  })

  it('can be used while the platform file is unreadable', () => {
    closeDatabase()
    writeFileSync(DEFAULT_DB_PATH, 'no database')
    const { token } = login({ username: `admin@${COMPANY}.example.com`, password: PASSWORD })
    assert.equal(userOf(token), ADMIN)
    assert.equal(getSession('unknown'), null)
    logout(token)
    assert.equal(getSession(token), null)
  })
})

it('writes cookies that browsers store, and others that delete them', () => {
  assert.equal(
    sessionCookie('reduveroz_oveva', 'ab12', { maxAge: 86400, secure: true }),
    'reduveroz_oveva=ab12; Path=/; Max-Age=86400; HttpOnly; SameSite=Lax; Secure',
  )
  assert.equal(
    sessionCookie('reduveroz_oveva', '', { maxAge: 0 }),
    'reduveroz_oveva=; Path=/; Max-Age=0; HttpOnly; SameSite=Lax',
  )
})
