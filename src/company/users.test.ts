import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
  signIn,
} from '../../tests/harness.ts'
import { verifyPassword } from '../access/passwords.ts'
import { getSession, getUserSessionDetails, isSessionOpen } from '../access/sessions.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { subscribe } from '../http/events.ts'
import { createCustomRole, getCompanyRoles, updateRolePermissions } from './roles.ts'
import { createCompanyUser, type UserData, updateCompanyUser } from './userMaintenance.ts'
import { getCompanyUsers } from './users.ts'

const ctx = ctxOf()
const PAY = 'hr.payroll.view'
const READ = 'sales.invoice.view'
const WRITE = 'sales.invoice.create'
const POST = 'accounting.journal.post'

const create = (data: UserData, by = ctx) =>
  createCompanyUser(by, { name: 'محمد علي', username: 'mali', password: '123456', ...data })
const listed = (id: string) => getCompanyUsers(COMPANY).find((user) => user.id === id)
const rowOf = (id: string) => db.get('SELECT * FROM users WHERE id = ?', id) ?? {}
const keysOf = (id: string) => getUserSessionDetails(id)?.permissions.toSorted()
const makeRole = (name: string, permissions: string[]) => createCustomRole(ctx, { name, permissions }).id

/** Adds a copy of a role permission, as an upgrade creates it for the users of a role. */
const copyTo = (user_id: string, permission_id: string) =>
  insertRow('user_permissions', { id: `up_${user_id}${permission_id}`, user_id, permission_id })

beforeEach(() => {
  db.run("DELETE FROM users WHERE id LIKE 'usr_%'")
  db.run("DELETE FROM roles WHERE id LIKE 'role_cust_%'")
})

describe('a new user', () => {
  it('is refused without required values', () => {
    create({ username: 'taken', email: 'taken@nile.eg' })
    const cases: [UserData, RegExp][] = [
      [{ name: ' ', password: '' }, /الاسم الكامل/],
      [{ password: '12345', username: 'x' }, /كلمة المرور مطلوبة/],
      [{ password: 123456 }, /كلمة المرور مطلوبة/],
      [{ username: '' }, /3 أحرف على الأقل/],
      [{ username: ' ab ' }, /3 أحرف على الأقل/],
      [{ username: 'a b c' }, /بدون مسافات/],
      [{ username: 'a'.repeat(51) }, /بدون مسافات/],
      [{ username: ' TAKEN ' }, /اسم المستخدم مسجل مسبقاً في هذه الشركة/],
      [{ email: 'Taken@Nile.eg' }, /البريد الإلكتروني مسجل مسبقاً/],
      [{ email: 'admin' }, /صيغة البريد الإلكتروني/],
      [{ permissions: ['no.such.key'] }, /غير معروفة/],
      [{ permissions: 'all' }, /غير صالحة/],
    ]
    const count = getCompanyUsers(COMPANY).length
    for (const [data, message] of cases) assert.throws(() => create(data), message)
    assert.equal(getCompanyUsers(COMPANY).length, count)
    create({ username: 'taken' }, ctxOf(OTHER_ADMIN))
  })

  it('gets a user name from his mail address, or a mail address from his user name', () => {
    const named = create({ username: '', email: ' Omar.Sami@Nile.eg ' })
    assert.deepEqual([named.username, named.email], ['omar.sami', 'omar.sami@nile.eg'])
    assert.equal(create({ username: 'mona' }).email, 'mona@nile.local')
    insertRow('users', { id: 'usr_x', company_id: COMPANY, email: 'huda@nile.local' })
    insertRow('users', { id: 'usr_y', company_id: COMPANY, email: 'huda_1@nile.local' })
    assert.equal(create({ username: 'huda' }).email, 'huda_2@nile.local')
    assert.match(create({ username: 'محمد_علي' }).email, /^user_[0-9a-f]{12}@nile\.local$/)
  })

  it('has the permissions of his role, and only additional ones as direct permissions', () => {
    const roleId = makeRole('كاتب', [READ])
    const { id, roleName, permissionsCount } = create({ roleId, permissions: [READ, POST, POST] })
    assert.deepEqual([roleName, permissionsCount], ['كاتب', 2])
    const { direct_permissions, permissions, role_id, status } = listed(id) ?? {}
    assert.deepEqual([direct_permissions, role_id, status], [[POST], roleId, 'ACTIVE'])
    assert.deepEqual(permissions, [POST, READ])
    assert.equal(create({ username: 'other', roleId: 'role_none' }).roleName, 'Standard')
  })
})

describe('a changed user', () => {
  it('keeps values that are not sent, and is unlocked by a new password', () => {
    const { id } = create({ phone: '0100', email: 'mali@nile.eg' })
    db.run(
      "UPDATE users SET failed_login_attempts = 5, locked_until = '2099-01-01T00:00:00.000Z' WHERE id = ?",
      id,
    )
    updateCompanyUser(ctx, id, {
      username: ' MALI ',
      email: '',
      password: '   ',
      phone: '',
      status: 'SUSPENDED',
    })
    const { username, email, phone, status, failed_login_attempts } = rowOf(id)
    assert.deepEqual([username, email, phone, status], ['mali', 'mali@nile.eg', '', 'SUSPENDED'])
    assert.equal(failed_login_attempts, 5)

    assert.throws(() => updateCompanyUser(ctx, id, { password: '12345' }), /الجديدة/)
    updateCompanyUser(ctx, id, { password: ' 1234 ' })
    const { password_hash, locked_until } = rowOf(id)
    assert.deepEqual([verifyPassword(' 1234 ', password_hash), locked_until], [true, null])
    assert.throws(() => updateCompanyUser(ctx, id, { username: 'admin' }), /مسجل مسبقاً لمستخدم آخر/)
    assert.throws(() => updateCompanyUser(ctx, id, { email: `admin@${COMPANY}.example.com` }), /لمستخدم آخر/)
  })

  it('loses all sessions with a new password, except the one in which he has changed it himself', () => {
    const tokens = [ADMIN, ADMIN, CLERK].map(signIn)
    const here = Object.assign(ctxOf(), { token: tokens[0] })
    for (const id of [ADMIN, CLERK]) updateCompanyUser(here, id, { password: PASSWORD })
    const isOpen = (token: string) => getSession(token) !== null
    assert.deepEqual(tokens.map(isOpen), [true, false, false])
    const acts = db.all(
      'SELECT action FROM audit_logs WHERE entity_id = ? ORDER BY rowid DESC LIMIT 1',
      CLERK,
    )
    assert.deepEqual(acts, [{ action: 'RESET_USER_PASSWORD' }])
  })

  it('gets no more events of the company once he is suspended', () => {
    const { id } = create({ username: 'left' })
    const { res } = ctxOf()
    const token = signIn(id)
    subscribe(res, COMPANY, () => isSessionOpen(token))
    updateCompanyUser(ctx, id, { phone: '0100' })
    assert.equal(res.writableEnded, false)
    updateCompanyUser(ctx, id, { status: 'SUSPENDED' })
    assert.equal(res.writableEnded, true)
  })

  it('cannot be suspended or lose his role as the only administrator', () => {
    const { id } = create({ roleId: 'role_company_admin' })
    updateCompanyUser(ctx, id, { status: 'SUSPENDED' })
    for (const change of [{ roleId: 'role_sales' }, { roleId: '' }, { status: 'DISABLED' }])
      assert.throws(() => updateCompanyUser(ctx, ADMIN, change), /مدير الشركة الوحيد/)
    updateCompanyUser(ctx, ADMIN, { roleId: 'role_company_admin', status: 'ACTIVE' })

    updateCompanyUser(ctx, id, { status: 'ACTIVE' })
    updateCompanyUser(ctx, ADMIN, { roleId: 'role_sales' })
    updateCompanyUser(ctx, ADMIN, { roleId: 'role_company_admin' })
  })

  it('must belong to the same company, and must not be a platform administrator', () => {
    assert.throws(() => updateCompanyUser(ctx, OTHER_ADMIN, { password: '123456' }), /المستخدم غير موجود/)
    db.run('UPDATE users SET company_id = ? WHERE id = ?', COMPANY, PLATFORM_ADMIN)
    assert.throws(() => updateCompanyUser(ctx, PLATFORM_ADMIN, { password: '123456' }), /مشرف المنصة/)
    db.run('UPDATE users SET company_id = NULL WHERE id = ?', PLATFORM_ADMIN)
  })

  it('loses the permissions of his old role, and keeps direct permissions', () => {
    const clerk = makeRole('كاتب', [READ, WRITE])
    const reader = makeRole('قارئ', [READ])
    const { id } = create({ roleId: clerk, permissions: [POST] })
    copyTo(id, WRITE)
    // The copy is not listed as a direct permission, because the form would send it back as one.
    assert.deepEqual(listed(id)?.direct_permissions, [POST])
    updateCompanyUser(ctx, id, { roleId: reader })
    assert.deepEqual(keysOf(id), [POST, READ])

    // A permission of the old role that is sent explicitly becomes a direct permission.
    updateCompanyUser(ctx, id, { roleId: clerk })
    const answer = updateCompanyUser(ctx, id, { roleId: reader, permissions: [READ, WRITE] })
    assert.deepEqual([answer.permissions, keysOf(id)], [[WRITE], [WRITE, READ]])

    updateCompanyUser(ctx, id, { permissions: [] })
    assert.deepEqual(listed(id)?.permissions, [READ])
    updateCompanyUser(ctx, id, { roleId: '' })
    assert.deepEqual([listed(id)?.role_id, keysOf(id)], [null, []])
  })
})

describe('the list of users', () => {
  it('shows each user once, with all permissions for administrators, but never those for pay', () => {
    insertRow('user_roles', { id: 'ur_second', user_id: ADMIN, role_id: 'role_accountant' })
    db.run('UPDATE user_roles SET rowid = -1 WHERE id = ?', 'ur_second')
    copyTo(CLERK, PAY)
    // Timestamps of the same day may be stored in two forms.
    db.run("UPDATE users SET created_at = '2026-01-01T08:00:00.000Z' WHERE id = ?", ADMIN)
    db.run("UPDATE users SET created_at = '2026-01-01 09:00:00' WHERE id = ?", CLERK)
    const [admin, clerk, ...others] = getCompanyUsers(COMPANY)
    assert.deepEqual([admin?.id, admin?.role_code, admin?.is_company_admin], [ADMIN, 'COMPANY_ADMIN', 1])
    assert.deepEqual([clerk?.id, clerk?.is_company_admin, others], [CLERK, 0, []])
    assert.deepEqual(admin?.permissions.toSorted(), keysOf(ADMIN))
    assert.deepEqual(clerk?.permissions.toSorted(), keysOf(CLERK))
    assert.ok(!clerk?.direct_permissions.includes(PAY))
    assert.ok(!('password_hash' in (admin ?? {})))
  })
})

describe('a role', () => {
  it('of a company is listed only there, and cannot get the code of a system role', () => {
    const { id, code } = createCustomRole(ctx, { name: ' company_admin ' })
    assert.equal(code, 'CUSTOM_COMPANY_ADMIN')
    assert.equal(createCustomRole(ctx, { name: 'قارئ' }).code, 'CUSTOM_____')
    assert.throws(() => createCustomRole(ctx, { name: ' ' }), { message: 'Role name is required.' })
    const names = getCompanyRoles(COMPANY).map((role) => role.name)
    assert.deepEqual([names.length, names.slice(-2)], [12, ['company_admin', 'قارئ']])
    assert.equal(getCompanyRoles(OTHER_COMPANY).length, 10)
    assert.throws(() => updateRolePermissions(ctxOf(OTHER_ADMIN), id, []), { message: 'Role not found.' })
  })

  it('takes removed permissions from its users, but not direct ones', () => {
    const clerk = makeRole('كاتب', [READ, WRITE, POST])
    const reader = makeRole('قارئ', [READ])
    const { id } = create({ roleId: clerk })
    insertRow('user_roles', { id: 'ur_reader', user_id: id, role_id: reader })
    insertRow('user_permissions', { id: 'given', company_id: COMPANY, user_id: id, permission_id: POST })
    for (const key of [READ, WRITE]) copyTo(id, key)

    assert.throws(() => updateRolePermissions(ctx, clerk, undefined), /غير صالحة/)
    assert.deepEqual(keysOf(id), [POST, WRITE, READ])
    updateRolePermissions(ctx, clerk, [])
    assert.deepEqual(keysOf(id), [POST, READ])
  })

  it('of the system can be changed only by the owner of the server', () => {
    const change = (by = ctx) => updateRolePermissions(by, 'role_auditor', [READ, READ])
    const keys = () => getCompanyRoles(COMPANY).find(({ id }) => id === 'role_auditor')?.permissions
    assert.throws(() => change(ctxOf(OTHER_ADMIN)), /دور مخصص/)
    // The owner may change it even after other companies have signed up on the server.
    change()
    assert.deepEqual(keys(), [READ])
    change(ctxOf(PLATFORM_ADMIN))
    db.run("UPDATE companies SET status = 'DELETED' WHERE id = ?", OTHER_COMPANY)
    updateRolePermissions(ctx, 'role_auditor', [])
    assert.deepEqual(keys(), [])
  })
})
