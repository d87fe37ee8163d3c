import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, OTHER_ADMIN, PASSWORD, PLATFORM_ADMIN } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { hashPassword } from './passwords.ts'
import { login, type SignInRequest, validateSavedIdentity } from './signIn.ts'

const WRONG = 'Invalid email or password.'
const CLERK_EMAIL = `clerk@${COMPANY}.example.com`

const attempt = (password: string, email = CLERK_EMAIL) => login({ email, password })
const counter = (id = CLERK) => db.get('SELECT failed_login_attempts AS n FROM users WHERE id = ?', id)?.n

describe('sign-in', () => {
  it('opens a session for the correct password', () => {
    const { token, expiresAt, user, company, roles } = login({
      username: '',
      email: ` ${CLERK_EMAIL.toUpperCase()} `,
      password: PASSWORD,
      ipAddress: '10.0.0.7',
    })
    assert.deepEqual([user.id, company?.id, roles.map((role) => role.code)], [CLERK, COMPANY, ['SALES']])
    assert.ok(!JSON.stringify(user).includes('password'))
    assert.ok(Math.abs(Date.parse(expiresAt) - Date.now() - 86_400_000) < 60_000)
    assert.equal(db.get('SELECT ip_address FROM sessions WHERE token = ?', token)?.ip_address, '10.0.0.7')
    assert.equal(db.get("SELECT user_id FROM audit_logs WHERE action = 'LOGIN'")?.user_id, CLERK)

    const remembered = login({ identifier: 'clerk', password: PASSWORD, rememberMe: true })
    assert.ok(Date.parse(remembered.expiresAt) - Date.now() > 29 * 86_400_000)
    assert.equal(login({ username: 'SuperAdmin', password: PASSWORD }).user.id, PLATFORM_ADMIN)
  })

  const refused: [string, SignInRequest, string][] = [
    [
      'without a name',
      { username: '  ', password: PASSWORD },
      'Email or username and password are required.',
    ],
    ['without a password', { email: 'a@b.c', password: {} }, 'Email or username and password are required.'],
    ['for an unknown address', { email: 'a@b.c', password: PASSWORD }, WRONG],
  ]
  for (const [name, request, message] of refused)
    it(`is refused ${name}`, () => {
      assert.throws(() => login(request), { name: 'Refusal', message })
    })

  it('locks an account for 15 minutes after five wrong passwords', () => {
    for (let i = 0; i < 4; i++) assert.throws(() => attempt('wrong'), { message: WRONG })
    const locked = { message: 'تم قفل الحساب مؤقتاً لمدة 15 دقيقة بعد 5 محاولات دخول خاطئة.' }
    assert.throws(() => attempt('wrong'), locked)
    assert.throws(() => attempt(PASSWORD), { message: /يرجى المحاولة بعد 15 دقيقة\.$/ })
    assert.equal(counter(), 5)

    const expireLock = () =>
      db.run("UPDATE users SET locked_until = '2020-01-01T00:00:00.000Z' WHERE id = ?", CLERK)
    expireLock()
    assert.throws(() => attempt('wrong'), locked)
    expireLock()
    attempt(PASSWORD)
    assert.equal(counter(), 0)
  })

  it('finds the right user by his password if two companies have the same user name', () => {
    db.run('UPDATE users SET password_hash = ? WHERE id = ?', hashPassword('Delta-2026'), OTHER_ADMIN)
    assert.equal(attempt(PASSWORD, 'admin').user.id, ADMIN)
    assert.equal(attempt('Delta-2026', 'admin').user.id, OTHER_ADMIN)
    assert.throws(() => attempt('wrong', 'admin'), { message: WRONG })
    assert.deepEqual([counter(ADMIN), counter(OTHER_ADMIN)], [1, 1])
  })

  it('locks an account even if another one with the same name is used in between', () => {
    for (let i = 0; i < 5; i++) {
      assert.throws(() => attempt('wrong', 'admin'), { message: WRONG })
      assert.equal(attempt('Delta-2026', 'admin').user.id, OTHER_ADMIN)
    }
    assert.equal(counter(OTHER_ADMIN), 0)
    assert.throws(() => attempt(PASSWORD, 'admin'), { message: WRONG })
    db.run('UPDATE users SET failed_login_attempts = 0, locked_until = NULL WHERE id = ?', ADMIN)
    assert.equal(attempt(PASSWORD, 'admin').user.id, ADMIN)
  })

  it('refuses a client address with too many wrong passwords', () => {
    const from = (ipAddress: string, password = 'wrong') =>
      login({ email: 'nobody@nile.example.com', password, ipAddress })
    for (let i = 0; i < 30; i++) assert.throws(() => from('10.9.9.9'), { message: WRONG })
    const blocked = { code: 'TOO_MANY_ATTEMPTS' }
    assert.throws(() => login({ email: CLERK_EMAIL, password: PASSWORD, ipAddress: '10.9.9.9' }), blocked)
    assert.ok(login({ email: CLERK_EMAIL, password: PASSWORD, ipAddress: '10.9.9.8' }).token)
  })

  it('accepts a user although a disabled one has the same name and password', () => {
    const hash = hashPassword('Delta-2026')
    db.run("UPDATE users SET status = 'DISABLED', password_hash = ? WHERE id = ?", hash, ADMIN)
    assert.equal(attempt('Delta-2026', 'admin').user.id, OTHER_ADMIN)
    db.run("UPDATE users SET status = 'ACTIVE' WHERE id = ?", ADMIN)
  })

  it('prefers the owner of a mail address to a user who has it as his user name', () => {
    db.run('UPDATE users SET username = ? WHERE id = ?', CLERK_EMAIL, OTHER_ADMIN)
    assert.throws(() => attempt('Delta-2026', CLERK_EMAIL), { message: WRONG })
    assert.equal(attempt(PASSWORD, CLERK_EMAIL).user.id, CLERK)
  })

  it('does not take a user name for a mail address', () => {
    db.run("UPDATE users SET email = 'admin' WHERE id = ?", CLERK)
    assert.equal(attempt('Delta-2026', 'ADMIN').user.id, ADMIN)
    db.run('UPDATE users SET email = ? WHERE id = ?', CLERK_EMAIL, CLERK)
  })

  it('refuses users whose account or company is closed', () => {
    db.run('UPDATE users SET failed_login_attempts = 3 WHERE id = ?', CLERK)
    const companies: [string, RegExp][] = [
      ['SUSPENDED', /suspended by the platform administrator/],
      ['ARCHIVED', /inactive/],
    ]
    for (const [status, message] of companies) {
      db.run('UPDATE companies SET status = ? WHERE id = ?', status, COMPANY)
      assert.throws(() => attempt(PASSWORD), { message })
    }
    assert.equal(counter(), 3)
    db.run("UPDATE companies SET status = 'ACTIVE' WHERE id = ?", COMPANY)
    db.run("UPDATE users SET status = 'SUSPENDED' WHERE id = ?", CLERK)
    assert.throws(() => attempt(PASSWORD), { code: 'USER_DISABLED' })
    db.run("UPDATE users SET status = 'ACTIVE' WHERE id = ?", CLERK)
  })
})

it('tells whether a remembered company and user still exist', () => {
  const email = 'info@nile.example.com'
  const reason = (companyEmail: unknown, username: unknown) => {
    const identity = validateSavedIdentity({ companyEmail, username })
    return identity.valid ? identity.username : identity.reason
  }
  assert.equal(reason(' INFO@nile.example.com', 'CLERK'), 'clerk')
  assert.equal(reason('nile', CLERK_EMAIL), 'clerk')
  assert.equal(reason(email, null), 'MISSING_PARAMS')
  assert.equal(reason('info@nil.example.com', 'clerk'), 'COMPANY_NOT_FOUND')
  assert.equal(reason(email, 'nobody'), 'USER_NOT_FOUND')
  db.run("UPDATE users SET status = 'DISABLED' WHERE id = ?", CLERK)
  assert.equal(reason(email, 'clerk'), 'USER_NOT_FOUND')
  db.run("UPDATE companies SET email = 'starter_01@starter.invalid' WHERE id = ?", COMPANY)
  assert.equal(reason('nile', 'admin'), 'COMPANY_NOT_FOUND')
})
