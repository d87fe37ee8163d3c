import assert from 'node:assert/strict'
import { before, beforeEach, describe, it } from 'node:test'
import { COMPANY, ctxOf, PASSWORD, PLATFORM_ADMIN, startServer } from '../../../tests/harness.ts'
import { hashPassword } from '../../access/passwords.ts'
import { login } from '../../access/signIn.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { loginAdmin } from './signIn.ts'

const DELEGATE = 'user_delegate'

function from(address: string, identifier: unknown, password: unknown = PASSWORD): Ctx {
  const ctx = ctxOf(PLATFORM_ADMIN, { identifier, password })
  Object.defineProperty(ctx, 'ipAddress', { value: address })
  return ctx
}

const refusalOf = (ctx: Ctx): [code: string, status: number, left?: string] => {
  try {
    loginAdmin(ctx)
  } catch (error) {
    const { code, status, message } = error as { code: string; status: number; message: string }
    const number = /\d+(?= محاولات قبل| {1,2}دقيقة\.$)/.exec(message)?.[0]
    return number ? [code, status, number] : [code, status]
  }
  throw new Error('The sign-in has not been refused.')
}

const accountOf = (id: string) =>
  db.get<{ failures: number; isLocked: number }>(
    `SELECT failed_login_attempts AS failures, locked_until IS NOT NULL AS isLocked FROM users WHERE id = ?`,
    id,
  )

before(() => {
  const delegate = { name: 'ندى', username: 'nada', email: 'nada@platform.example', is_super_admin: 1 }
  const scope = { company_access_scope: 'SELECTED', password_hash: hashPassword(PASSWORD) }
  insertRow('users', { id: DELEGATE, ...delegate, ...scope })
  insertRow('admin_permissions', { admin_id: DELEGATE, permission_key: 'companies:view_assigned' })
  insertRow('admin_company_assignments', { admin_id: DELEGATE, company_id: COMPANY })
})

beforeEach(() => {
  db.run('DELETE FROM admin_login_attempts')
  db.run("UPDATE users SET failed_login_attempts = 0, locked_until = NULL, status = 'ACTIVE'")
})

describe('the sign-in of an administrator', () => {
  it('accepts user name or mail address and returns his permissions', () => {
    const { token, user } = loginAdmin(from('10.0.0.1', ' NADA@platform.example '))
    assert.deepEqual(user, {
      id: DELEGATE,
      name: 'ندى',
      email: 'nada@platform.example',
      username: 'nada',
      is_super_admin: 1,
      is_primary_super_admin: 0,
      company_access_scope: 'SELECTED',
      admin_permissions: ['companies:view_assigned'],
      assigned_company_ids: [COMPANY],
    })
    const session = db.get('SELECT id, company_id, ip_address FROM sessions WHERE token = ?', token)
    assert.match(String(session?.id), /^sess_[0-9a-f]{16}$/)
    assert.deepEqual([session?.company_id, session?.ip_address], [null, '10.0.0.1'])
  })

  it('accepts the built-in name and the configured aliases for the primary administrator', (t) => {
    process.env.QORVELIUM_SUPERADMIN_ALIASES = 'owner@maker.example, nada'
    t.after(() => delete process.env.QORVELIUM_SUPERADMIN_ALIASES)
    const signedIn = ['SuperAdmin', 'Owner@maker.example', 'nada'].map(
      (name) => loginAdmin(from('10.0.0.1', name)).user.id,
    )
    assert.deepEqual(signedIn, [PLATFORM_ADMIN, PLATFORM_ADMIN, DELEGATE])
    // The sign-in for company users accepts the same names.
    const atTheirs = ['SuperAdmin', 'Owner@maker.example ', 'nada'].map(
      (username) => login({ username, password: PASSWORD }).user.id,
    )
    assert.deepEqual(atTheirs, signedIn)
  })

  const lifetimes: [string | undefined, number][] = [
    [undefined, 1440],
    ['0', 1440],
    ['x', 1440],
    ['60', 60],
  ]
  for (const [set, minutes] of lifetimes)
    it(`lasts ${minutes} minutes if the setting is "${set}"`, () => {
      db.run("DELETE FROM superadmin_settings WHERE setting_key = 'session_timeout_minutes'")
      const setting = {
        setting_key: 'session_timeout_minutes',
        setting_value: set,
        setting_group: 'security',
      }
      if (set) insertRow('superadmin_settings', { id: 'timeout', user_id: PLATFORM_ADMIN, ...setting })
      const { expiresAt, timeoutMinutes } = loginAdmin(from('10.0.0.1', 'nada'))
      assert.equal(timeoutMinutes, minutes)
      assert.ok(Math.abs(Date.parse(expiresAt) - Date.now() - minutes * 60_000) < 60_000)
    })
})

describe('repeated wrong passwords', () => {
  it('block the address after five attempts and lock the account that was named last', () => {
    const wrong = () => refusalOf(from('10.0.0.1', 'nada', 'wrong'))
    assert.deepEqual(
      Array.from({ length: 5 }, wrong).map(([code, status, left]) => [code, status, left]),
      ['4', '3', '2', '1', undefined].map((left) => ['INVALID_CREDENTIALS', 401, left]),
    )
    assert.deepEqual(refusalOf(from('10.0.0.1', 'superadmin')), ['RATE_LIMIT_EXCEEDED', 429, '15'])
    assert.deepEqual(refusalOf(from('10.0.0.2', 'nada')), ['ACCOUNT_LOCKED', 429, '15'])
    assert.equal(db.all('SELECT 1 FROM admin_login_attempts').length, 5)
  })

  it('for several accounts lock only the last one', () => {
    const names = ['nada', 'nobody', 'clerk', 'nobody']
    for (const name of names) refusalOf(from('10.0.0.1', name, 'wrong'))
    refusalOf(from('10.0.0.1', 'superadmin', 'wrong'))
    assert.deepEqual(accountOf(DELEGATE), { failures: 1, isLocked: 0 })
    assert.deepEqual(accountOf(PLATFORM_ADMIN), { failures: 1, isLocked: 1 })
  })

  it('do not lock out an administrator at an address where he signed in within the last month', () => {
    loginAdmin(from('10.0.0.1', 'nada'))
    loginAdmin(from('10.0.0.3', 'superadmin'))
    for (let i = 0; i < 5; i++) refusalOf(from('10.0.0.9', 'nada', 'wrong'))
    const locked = ['ACCOUNT_LOCKED', 429, '15']
    for (const stranger of ['10.0.0.2', '10.0.0.3'])
      assert.deepEqual(refusalOf(from(stranger, 'nada')), locked, stranger)
    assert.deepEqual(refusalOf(from('10.0.0.1', 'nada', 'wrong')), ['INVALID_CREDENTIALS', 401, '4'])
    assert.equal(loginAdmin(from('10.0.0.1', 'nada@platform.example')).user.id, DELEGATE)

    for (let i = 0; i < 5; i++) refusalOf(from('10.0.0.8', 'nada', 'wrong'))
    db.run("UPDATE admin_login_attempts SET attempt_time = datetime('now', '-31 days') WHERE success = 1")
    assert.deepEqual(refusalOf(from('10.0.0.1', 'nada')), locked)
  })

  it('are forgotten after a successful sign-in and after 15 minutes', () => {
    for (let i = 0; i < 3; i++) refusalOf(from('10.0.0.1', 'nada', 'wrong'))
    loginAdmin(from('10.0.0.1', 'nada'))
    assert.deepEqual(db.all('SELECT username, success FROM admin_login_attempts'), [
      { username: 'nada', success: 1 },
    ])
    assert.deepEqual(accountOf(DELEGATE), { failures: 0, isLocked: 0 })

    for (let i = 0; i < 5; i++) refusalOf(from('10.0.0.1', 'nobody', 'wrong'))
    db.run("UPDATE admin_login_attempts SET attempt_time = datetime('now', '-16 minutes')")
    loginAdmin(from('10.0.0.1', 'nada'))
  })
})

describe('the sign-in is refused', () => {
  const cases: [string, () => Ctx, ReturnType<typeof refusalOf>, recorded: number][] = [
    ['without a name', () => from('10.0.0.1', {}), ['MISSING_FIELDS', 401], 0],
    ['without a password', () => from('10.0.0.1', 'nada', ''), ['MISSING_FIELDS', 401], 0],
    ['to users of a company', () => from('10.0.0.1', 'clerk'), ['UNAUTHORIZED_ACCOUNT', 403], 1],
  ]
  for (const [name, request, refusal, recorded] of cases)
    it(name, () => {
      assert.deepEqual(refusalOf(request()), refusal)
      assert.equal(db.all('SELECT 1 FROM admin_login_attempts').length, recorded)
    })

  it('to a suspended administrator, even with a wrong password', () => {
    db.run("UPDATE users SET status = 'SUSPENDED' WHERE id = ?", DELEGATE)
    assert.deepEqual(refusalOf(from('10.0.0.1', 'nada', 'wrong')), ['ACCOUNT_DISABLED', 401])
    assert.deepEqual(accountOf(DELEGATE), { failures: 0, isLocked: 0 })
  })
})

describe('the console', () => {
  it('gets a session that lasts as long as the browser, and ends it on sign-out', async () => {
    const { url } = await startServer()
    const call = (method: string, path: string, headers: Record<string, string>, body?: object) =>
      fetch(`${url}/api/superadmin/${path}`, { method, headers, body: body && JSON.stringify(body) })
    const cookiesOf = (answer: Response) => answer.headers.getSetCookie()

    const credentials = { identifier: 'nada', password: PASSWORD }
    const answer = await call('POST', 'login', { 'X-Forwarded-Proto': 'https' }, credentials)
    const { data } = (await answer.json()) as { data: { token: string } }
    assert.match(answer.headers.get('cache-control') ?? '', /^no-store/)
    assert.deepEqual(
      cookiesOf(answer),
      ['qorvelium_superadmin_session', 'reduveroz_oveva'].map(
        (name) => `${name}=${data.token}; Path=/; HttpOnly; SameSite=Lax; Secure`,
      ),
    )

    const headers = { Authorization: `Bearer ${data.token}` }
    const me = (await (await call('GET', 'me', headers)).json()) as { data: { user: object; token: string } }
    assert.deepEqual([Object(me.data.user).id, me.data.token], [DELEGATE, data.token])
    for (const round of ['with a session', 'without one']) {
      const signedOut = await call('POST', 'logout', headers)
      assert.equal(signedOut.status, 200, round)
      assert.ok(cookiesOf(signedOut).every((cookie) => cookie.includes('=; Path=/; Max-Age=0')))
    }
    assert.equal((await call('GET', 'me', headers)).status, 401)
    const acts = db.all('SELECT action FROM superadmin_audit_logs ORDER BY rowid DESC LIMIT 2')
    assert.deepEqual(
      acts.map(({ action }) => action),
      ['SUPER_ADMIN_LOGOUT', 'SUPER_ADMIN_LOGIN'],
    )
  })
})
