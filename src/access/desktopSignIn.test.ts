import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, OTHER_COMPANY, PASSWORD } from '../../tests/company.ts'
import { separateFiles } from '../../tests/files.ts'
import { centralDb, closeDatabase, type Db, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { authenticateDesktopUser } from './desktopSignIn.ts'
import { getSession } from './sessions.ts'

const signIn = (username = 'clerk', password = PASSWORD, companyEmail = 'info@nile.example.com') =>
  authenticateDesktopUser({ companyEmail, username, password, clientIp: '10.0.0.7' })

const statusOf = (file: Db, id: string) => file.get('SELECT status FROM users WHERE id = ?', id)?.status
const setStatus = (file: Db, id: string, status: string) =>
  file.run('UPDATE users SET status = ? WHERE id = ?', status, id)
const attempts = () => db.get('SELECT failed_login_attempts AS n FROM users WHERE id = ?', CLERK)?.n
const forgetInPlatform = () => {
  centralDb.run('DELETE FROM users WHERE company_id = ?', COMPANY)
  centralDb.run('DELETE FROM companies WHERE id = ?', COMPANY)
}

describe('a company that the platform file lacks', () => {
  it('is copied there with its users when one of them signs in', () => {
    separateFiles()
    forgetInPlatform()
    insertRow('roles', { id: 'role_own', company_id: COMPANY, code: 'OWN', name: 'مندوب' })
    db.run("UPDATE user_roles SET role_id = 'role_own' WHERE user_id = ?", CLERK)
    setStatus(db, ADMIN, 'DISABLED')
    centralDb.run("UPDATE companies SET slug = 'nile' WHERE id = ?", OTHER_COMPANY)

    const { token, user } = signIn()
    assert.deepEqual([user.id, user.roleName], [CLERK, 'مندوب'])
    assert.equal(centralDb.get('SELECT slug FROM companies WHERE id = ?', COMPANY)?.slug, 'nile-1')
    assert.equal(statusOf(centralDb, ADMIN), 'ACTIVE')
    assert.ok(centralDb.get('SELECT 1 FROM user_roles WHERE user_id = ?', ADMIN))
    const [own, copy] = [db, centralDb].map((file) =>
      file.get('SELECT id, user_agent FROM sessions WHERE token = ?', token),
    )
    assert.match(String(own?.id), /^sess_[0-9a-f]{16}$/)
    assert.deepEqual(copy, own)
  })

  it('gets new users there when they sign in', () => {
    insertRow('users', {
      id: 'user_new',
      company_id: COMPANY,
      name: 'هدى',
      username: 'huda',
      status: 'ACTIVE',
    })
    db.run(
      'UPDATE users SET password_hash = (SELECT password_hash FROM users WHERE id = ?) WHERE id = ?',
      CLERK,
      'user_new',
    )
    setStatus(centralDb, CLERK, 'SUSPENDED')
    signIn('huda')
    assert.deepEqual([statusOf(centralDb, 'user_new'), statusOf(centralDb, CLERK)], ['ACTIVE', 'SUSPENDED'])
  })
})

describe('an account', () => {
  it('that the platform has blocked is refused before its password is tested', () => {
    assert.throws(() => signIn('clerk', 'wrong'), { code: 'USER_DISABLED' })
    assert.equal(attempts(), 0)
    setStatus(centralDb, CLERK, 'ACTIVE')
  })

  it('that its company has blocked or only invited is refused after the correct password', () => {
    for (const status of ['DISABLED', 'INVITED']) {
      setStatus(db, CLERK, status)
      assert.throws(() => signIn('clerk', 'wrong'), { code: 'INVALID_PASSWORD' })
      assert.throws(() => signIn(), { code: undefined, message: /يرجى مراجعة مسؤول الشركة/ })
      assert.equal(attempts(), 0)
    }
    setStatus(db, CLERK, 'ACTIVE')
  })
})

describe('a company that only the platform file contains', () => {
  it('is restored in the company file if its users are there', () => {
    db.run("UPDATE companies SET status = 'DELETED' WHERE id = ?", COMPANY)
    const { token } = signIn()
    assert.ok(getSession(token))
    assert.equal(db.get('SELECT status FROM companies WHERE id = ?', COMPANY)?.status, 'ACTIVE')
  })

  it('is refused while the server has the books of another company', () => {
    centralDb.run(
      "INSERT INTO companies (id, name, email, status) VALUES ('else', 'أخرى', 'else@example.com', 'ACTIVE')",
    )
    assert.throws(() => signIn('clerk', PASSWORD, 'else@example.com'), {
      code: 'COMPANY_ELSEWHERE',
      message: /^يعمل هذا الخادم الآن لمنشأة "شركة النيل/,
    })
    assert.equal(db.get("SELECT 1 FROM companies WHERE id = 'else'"), undefined)
  })
})

it('a permanently deleted company stays deleted', () => {
  forgetInPlatform()
  centralDb.run(
    `INSERT INTO company_deletion_tombstones (id, company_id, company_name, company_email) VALUES ('t', ?, 'x', 'gone@example.com')`,
    COMPANY,
  )
  assert.throws(() => signIn(), { code: 'COMPANY_DELETED' })
  assert.throws(() => signIn('clerk', PASSWORD, 'Gone@example.com'), { code: 'COMPANY_DELETED' })
  assert.equal(centralDb.get('SELECT 1 FROM companies WHERE id = ?', COMPANY), undefined)
})

it('users can sign in while the platform file is unreadable', () => {
  closeDatabase()
  writeFileSync(DEFAULT_DB_PATH, 'no database')
  assert.equal(signIn().user.id, CLERK)
})

it('without any company, signing in refers to the setup', () => {
  db.run("UPDATE companies SET name = 'Starter Shop'")
  assert.throws(() => signIn('clerk', PASSWORD, 'nobody'), { code: 'NO_COMPANY_REGISTERED' })
})
