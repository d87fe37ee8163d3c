import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
  signIn,
  startServer,
} from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { AdministratorDetails } from './administrators.ts'
import type { PlatformUserDetails, PlatformUserRow } from './directory.ts'
import type { TemporaryPasswordResult } from './temporaryPasswords.ts'
import type { UserPermissionBreakdown } from './userPermissions.ts'

const { api } = await startServer()

const office = <T = PlatformUserDetails>(
  method: string,
  path: string,
  body?: object,
  userId = PLATFORM_ADMIN,
) => api<T>(method, `superadmin/${path}`, body, userId)

/** An administrator with access to one company. */
const adminOfOneCompany = await office<AdministratorDetails>('POST', 'admins', {
  name: 'منى',
  email: 'mona@example.com',
  username: 'mona',
  password: PASSWORD,
  permissions: ['companies:view_users', 'companies:edit'],
  companyAccessScope: 'SELECTED',
  assignedCompanyIds: [COMPANY],
})
const ADMIN_OF_ONE_COMPANY = adminOfOneCompany.data.admin.id

const canSignIn = async (username: string, password: string) =>
  (await api('POST', 'auth/login', { username, password }, null)).success

const sessionsOf = (userId: string) => db.all('SELECT 1 FROM sessions WHERE user_id = ?', userId).length

describe('the directory', () => {
  insertRow('companies', { id: 'comp_gone', name: 'شركة محذوفة', status: 'DELETED' })
  insertRow('users', { id: 'user_gone', company_id: 'comp_gone', name: 'غائب', status: 'ACTIVE' })
  insertRow('users', { id: 'user_left', company_id: COMPANY, name: 'سابق', status: 'DELETED' })

  const list = async (query = '', userId = PLATFORM_ADMIN) => {
    const { data } = await office<{ users: PlatformUserRow[]; pagination: { total: number } }>(
      'GET',
      `users${query}`,
      undefined,
      userId,
    )
    assert.equal(data.pagination.total, data.users.length)
    return data.users.map(({ id }) => id).sort()
  }

  it('lists all users for the primary administrator, and the users of their companies for others', async () => {
    assert.deepEqual(await list(), [ADMIN_OF_ONE_COMPANY, OTHER_ADMIN, ADMIN, CLERK, PLATFORM_ADMIN].sort())
    assert.deepEqual(await list('', ADMIN_OF_ONE_COMPANY), [ADMIN, CLERK].sort())
    assert.deepEqual(await list(`?companyId=${OTHER_COMPANY}`, ADMIN_OF_ONE_COMPANY), [])
  })

  it('filters by company, status and text', async () => {
    const cases: [query: string, expected: string[]][] = [
      ['?includeSuperAdmin=false', [OTHER_ADMIN, ADMIN, CLERK]],
      ['?companyId=none', [ADMIN_OF_ONE_COMPANY, PLATFORM_ADMIN]],
      [`?search=${encodeURIComponent('الدلتا')}`, [OTHER_ADMIN]],
      ["?search='", []],
      ['?status=DELETED', ['user_left']],
    ]
    for (const [query, expected] of cases) assert.deepEqual(await list(query), expected.sort(), query)
  })

  it('shows the permissions of a role, and never a password hash', async () => {
    const { data } = await office<UserPermissionBreakdown>('GET', `users/${CLERK}/permissions`)
    const total = data.modules.reduce((sum, { grantedCount }) => sum + grantedCount, 0)
    assert.ok(total > 0 && total < data.totalPermissions)
    assert.deepEqual([data.grantedPermissionsCount, data.user.role_code], [total, 'SALES'])
    const { data: credentials } = await office('GET', `users/${CLERK}/credentials`)
    assert.equal(credentials.has_password, true)
    assert.doesNotMatch(JSON.stringify(credentials), /hash|[0-9a-f]{64}/)
  })
})

describe('an administrator of one company', () => {
  it('changes its users, but neither those of other companies nor administrators', async () => {
    const acts: [method: string, path: string, body: object][] = [
      ['PUT', '/status', { status: 'ACTIVE' }],
      ['PUT', '', { phone: '0100' }],
      ['POST', '/reset-password', { newPassword: PASSWORD }],
      ['POST', '/generate-temp-password', {}],
    ]
    for (const [method, path, body] of acts) {
      const answers = []
      for (const id of [CLERK, OTHER_ADMIN, PLATFORM_ADMIN])
        answers.push((await office(method, `users/${id}${path}`, body, ADMIN_OF_ONE_COMPANY)).status)
      assert.deepEqual(answers, [200, 403, 403], path)
    }
    const stranger = { name: 'x', email: 'x@example.com', password: PASSWORD, company_id: OTHER_COMPANY }
    assert.equal((await office('POST', 'users', stranger, ADMIN_OF_ONE_COMPANY)).status, 403)
  })
})

describe('a user', () => {
  it('is signed out when suspended, and cannot get an unknown status', async () => {
    signIn(CLERK)
    assert.match((await office('PUT', `users/${CLERK}/status`, { status: 'active' })).message, /غير صالحة/)
    assert.ok(sessionsOf(CLERK) > 0)
    const { message } = await office('PUT', `users/${CLERK}/status`, { status: 'SUSPENDED' })
    assert.deepEqual([message, sessionsOf(CLERK)], ['تم تحديث حالة المستخدم إلى SUSPENDED.', 0])
    await office('PUT', `users/${CLERK}`, { status: 'ACTIVE' })
    const own = await office('PUT', `users/${PLATFORM_ADMIN}/status`, { status: 'DISABLED' })
    assert.match(own.message, /قيد الاستخدام/)
  })

  it('gets the typed password, which also unlocks the account', async () => {
    const reset = (body: object) => office('POST', `users/${CLERK}/reset-password`, body)
    assert.match((await reset({ newPassword: '12345678', confirmPassword: null })).message, /غير متطابقتين/)
    assert.match((await reset({ newPassword: '1234567' })).message, /8 أحرف/)
    db.run("UPDATE users SET failed_login_attempts = 5, locked_until = '2999-01-01' WHERE id = ?", CLERK)
    assert.equal((await reset({ newPassword: ' 1234567 ' })).status, 200)
    assert.deepEqual(
      [await canSignIn('clerk', '1234567'), await canSignIn('clerk', ' 1234567 ')],
      [false, true],
    )
  })

  it('is created with a role of his company or a system role, and can sign in', async () => {
    for (const [id, company_id] of [
      ['role_own', COMPANY],
      ['role_others', OTHER_COMPANY],
    ])
      insertRow('roles', { id, company_id, name: 'أمين', code: 'CUSTOM_KEEPER', is_system: 0 })
    const user = { name: 'علي', email: ' Ali@Example.com', password: PASSWORD, company_id: COMPANY }
    const { data } = await office('POST', 'users', { ...user, role_id: 'CUSTOM_KEEPER' })
    assert.match(data.id, /^usr_[0-9a-f]{12}$/)
    assert.deepEqual([data.email, data.username, data.role_id], ['ali@example.com', 'ali', 'role_own'])
    assert.ok(await canSignIn('ali@example.com', PASSWORD))
    assert.match((await office('POST', 'users', user)).message, /البريد الإلكتروني مسجل/)

    const edit = (body: object) => office('PUT', `users/${data.id}`, body)
    assert.match((await edit({ role_id: 'role_others' })).message, /الدور المحدد غير موجود/)
    assert.equal((await edit({ name: 'علي حسن' })).data.role_id, 'role_own')
    assert.equal((await edit({ role_id: 'SALES' })).data.role_code, 'SALES')
    assert.equal((await edit({ role_id: null })).data.role_id, null)
    assert.match((await edit({ email: 'MONA@example.com' })).message, /مسجل لمستخدم آخر/)
  })

  it('gets at most five temporary passwords a minute, also on the workstations of his company', async () => {
    const ask = (id: string, userId?: string) =>
      office<TemporaryPasswordResult>('POST', `users/${id}/generate-temp-password`, {}, userId)
    const { data } = await ask(ADMIN)
    assert.deepEqual([data.remoteCommandQueued, Object.keys(data).at(-1)], [true, 'remoteCommandQueued'])
    assert.ok(await canSignIn('admin', data.tempPassword))
    // An administrator who may not send commands can still set the password on this server.
    assert.equal((await ask(ADMIN, ADMIN_OF_ONE_COMPANY)).data.remoteCommandQueued, false)

    for (let asked = 1; asked < 5; asked++) assert.equal((await ask(ADMIN)).status, 200)
    const refused = await ask(ADMIN)
    assert.deepEqual([refused.status, refused.code], [429, 'RATE_LIMIT_EXCEEDED'])
    assert.equal((await ask(OTHER_ADMIN)).status, 200)
    const written = JSON.stringify(db.all('SELECT * FROM superadmin_audit_logs'))
    assert.ok(!written.includes(data.tempPassword))
  })
})

describe('a command to the workstations of a company', () => {
  const sendCommand = (body: object, id = CLERK, userId?: string) =>
    office<{ commandId: string }>('POST', `users/${id}/remote-password-reset`, body, userId)

  it('leaves the account on this server unchanged, and is shown to administrators with access to the company', async () => {
    const account = () => db.get('SELECT * FROM users WHERE id = ?', OTHER_ADMIN)
    const before = account()
    const { data, status } = await sendCommand(
      { companyId: OTHER_COMPANY, newPassword: 'كلمة-جديدة-1' },
      OTHER_ADMIN,
    )
    assert.equal(status, 200)
    assert.deepEqual(account(), before)
    const view = (userId?: string, id = data.commandId) =>
      office<{ command: { status: string } }>('GET', `remote-commands/${id}`, undefined, userId)
    assert.equal((await view()).data.command.status, 'PENDING')
    assert.deepEqual(
      [(await view(ADMIN_OF_ONE_COMPANY)).status, (await view(undefined, 'none')).status],
      [403, 404],
    )
  })

  it('checks company, permission and password in this order', async () => {
    const cases: [body: object, userId: string, expected: RegExp][] = [
      [{}, ADMIN_OF_ONE_COMPANY, /معرف المنشأة مطلوب/],
      [{ companyId: OTHER_COMPANY }, ADMIN_OF_ONE_COMPANY, /ليس لديك تصريح/],
      [{ companyId: COMPANY }, ADMIN_OF_ONE_COMPANY, /ليس لديك صلاحية/],
      [{ companyId: COMPANY }, PLATFORM_ADMIN, /يرجى إدخال/],
      [{ companyId: COMPANY, newPassword: 'a', confirmPassword: 'b' }, PLATFORM_ADMIN, /غير متطابقتين/],
      [{ companyId: COMPANY, newPassword: 'abcdefgh' }, PLATFORM_ADMIN, /أحرف وأرقام/],
      [{ companyId: OTHER_COMPANY, newPassword: 'abcdefg1' }, PLATFORM_ADMIN, /لا ينتمي/],
    ]
    for (const [body, userId, expected] of cases)
      assert.match((await sendCommand(body, CLERK, userId)).message, expected)
  })
})
