import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, PASSWORD, startServer } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'

const server = await startServer({ NODE_ENV: 'production' })
const HTTPS = { 'X-Forwarded-Proto': 'https' }

async function post(path: string, body: object = {}, headers: Record<string, string> = {}) {
  const response = await fetch(`${server.url}/api/${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  })
  return { status: response.status, cookie: response.headers.get('set-cookie'), ...(await response.json()) }
}

describe('signing in', () => {
  const login = (given: object) =>
    post('auth/login', { email: `clerk@${COMPANY}.example.com`, password: PASSWORD, ...given })

  it('returns the session in the data and in a cookie, and signing out ends it', async () => {
    for (const [rememberMe, maxAge] of [
      [true, 2592000],
      [undefined, 86400],
    ]) {
      const { status, cookie, message, data } = await login({ rememberMe })
      assert.deepEqual([status, message, data.user.id], [200, 'Login successful.', CLERK])
      const attributes = `Path=/; Max-Age=${maxAge}; HttpOnly; SameSite=Lax; Secure`
      assert.equal(cookie, `reduveroz_oveva=${data.token}; ${attributes}`)
    }
    const { cookie } = await login({})
    const me = () => fetch(`${server.url}/api/auth/me`, { headers: { Cookie: String(cookie) } })
    assert.equal((await me()).status, 200)
    const left = await post('auth/logout', {}, { Cookie: String(cookie) })
    assert.deepEqual(left, {
      status: 200,
      cookie: 'reduveroz_oveva=; Path=/; Max-Age=0; HttpOnly; SameSite=Lax',
      success: true,
      message: 'Signed out successfully.',
    })
    assert.equal((await me()).status, 401)
    assert.deepEqual(await post('auth/logout'), left)
  })

  it('is refused without a cookie and without a code', async () => {
    const wrong = await login({ password: 'wrong' })
    assert.deepEqual([wrong.status, wrong.message, wrong.cookie], [400, 'Invalid email or password.', null])
    db.run("UPDATE users SET status = 'DISABLED' WHERE id = ?", CLERK)
    const { status, message, code } = await login({})
    assert.deepEqual([status, code], [400, undefined])
    assert.match(message, /^تم تعطيل هذا الحساب/)
    db.run("UPDATE users SET status = 'ACTIVE' WHERE id = ?", CLERK)
  })
})

describe('signing in at a company', () => {
  const signIn = (given: object) =>
    post('v1/license/desktop-login', {
      companyEmail: ' INFO@nile.example.com',
      username: 'Admin',
      password: PASSWORD,
      ...given,
    })

  it('opens a session of 30 days', async () => {
    const { status, cookie, data } = await signIn({ rememberMe: false })
    assert.equal(status, 200)
    assert.match(cookie ?? '', new RegExp(`^reduveroz_oveva=${data.token}; .*Max-Age=2592000`))
    assert.deepEqual([data.user.id, data.user.role, data.company.slug], [ADMIN, 'role_company_admin', 'nile'])
    assert.ok(data.user.permissions.includes('accounting.journal.post'))
  })

  it('returns a code for each kind of refusal', async () => {
    const setStatus = (table: string, id: string, status: string) =>
      db.run(`UPDATE ${table} SET status = ? WHERE id = ?`, status, id)
    const refused = async (given: object, expected: string) => {
      const { status, code, cookie } = await signIn(given)
      assert.deepEqual([status, code, cookie], [400, expected, null])
    }
    await refused({ password: '' }, 'MISSING_FIELDS')
    await refused({ companyEmail: 'nobody' }, 'COMPANY_NOT_FOUND')
    await refused({ username: 'nobody' }, 'INVALID_CREDENTIALS')
    setStatus('users', ADMIN, 'DISABLED')
    await refused({}, 'USER_DISABLED')
    setStatus('users', ADMIN, 'ACTIVE')
    setStatus('companies', COMPANY, 'SUSPENDED')
    await refused({}, 'COMPANY_SUSPENDED')
    setStatus('companies', COMPANY, 'ACTIVE')

    assert.match((await signIn({ password: 'wrong' })).message, /متبقي 4 محاولات/)
    for (let i = 0; i < 3; i++) await refused({ password: 'wrong' }, 'INVALID_PASSWORD')
    for (const password of ['wrong', PASSWORD]) await refused({ password }, 'ACCOUNT_LOCKED')
  })
})

it('a forgotten password can be replaced only over a secure connection', async () => {
  const ask = (body: object, headers = HTTPS) => post('auth/forgot-password', body, headers)
  assert.equal((await post('auth/forgot-password', { email: 'a@b.c' })).status, 403)
  assert.equal((await ask({})).message, 'البريد الإلكتروني مطلوب.')
  const [stranger, known] = await Promise.all(
    ['a@b.c', `admin@${COMPANY}.example.com`].map((email) => ask({ email })),
  )
  assert.deepEqual([stranger?.status, stranger?.data], [200, { success: true }])
  assert.deepEqual(stranger, known)
  assert.equal((await post('auth/reset-password', { token: 'x', newPassword: 'long enough' })).status, 400)
})

it('an unknown remembered identity is reported without an error', async () => {
  const { status, data } = await post('auth/validate-saved-identity', {
    companyEmail: 'nile',
    username: 'nobody',
  })
  assert.deepEqual([status, data], [200, { valid: false, reason: 'USER_NOT_FOUND' }])
})
