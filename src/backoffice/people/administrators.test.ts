import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { ADMIN, COMPANY, OTHER_COMPANY, PLATFORM_ADMIN, startServer } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { ADMIN_KEYS } from '../keys.ts'
import type { AdministratorDetails, AdministratorSummary } from './administrators.ts'
import { ADMIN_PERMISSION_CATEGORIES } from './catalogue.ts'

const { api } = await startServer()

const office = <T = AdministratorDetails>(
  method: string,
  path: string,
  body?: object,
  userId = PLATFORM_ADMIN,
) => api<T>(method, `superadmin/${path}`, body, userId)

const MONA = {
  name: ' منى "السيد" ',
  email: 'Mona@Example.com',
  username: 'Mona',
  password: 'سر-2026-كامل',
  permissions: ['companies:view_users', 'companies:edit', 'admins:manage', 5],
  companyAccessScope: 'SELECTED',
  assignedCompanyIds: [COMPANY, COMPANY],
}

it('lists every key that a route requires in the catalogue, exactly once', () => {
  const entries = ADMIN_PERMISSION_CATEGORIES.flatMap(({ permissions }) => permissions)
  const granted = entries.filter(({ is_restricted }) => !is_restricted).map(({ key }) => key)
  assert.deepEqual(granted.sort(), [...ADMIN_KEYS].sort())
  assert.equal(new Set(entries.map(({ key }) => key)).size, entries.length)
})

describe('an administrator with two keys and one company', async () => {
  const { data, message } = await office('POST', 'admins', MONA)
  const { id } = data.admin
  const opens = async (path: string) => (await office('GET', path, undefined, id)).status
  const sessions = () => db.all('SELECT 1 FROM sessions WHERE user_id = ?', id).length

  it('is created without the keys that are reserved for the primary administrator', async () => {
    assert.equal(message, 'تم إنشاء حساب المسؤول المفوض وتعيين الصلاحيات بنجاح.')
    const { name, email, username, company_access_scope } = data.admin
    assert.deepEqual(
      [name, email, username, company_access_scope],
      ['منى "السيد"', 'mona@example.com', 'mona', 'SELECTED'],
    )
    assert.deepEqual(data.permissions.sort(), ['companies:edit', 'companies:view_users'])
    assert.deepEqual(data.assigned_company_ids, [COMPANY])

    const { admins } = (await office<{ admins: AdministratorSummary[] }>('GET', 'admins')).data
    assert.deepEqual(
      admins.map((admin) => [admin.id, admin.permissions_summary, admin.company_scope_label]),
      [
        [PLATFORM_ADMIN, 'كامل صلاحيات المنصة', 'كافة الشركات (غير مقيد)'],
        [id, `2 / ${ADMIN_KEYS.length} صلاحيات ممنوحة`, '1 شركات مخصصة'],
      ],
    )
  })

  it('is not created if a field is invalid or already taken', async () => {
    const other = { ...MONA, email: 'other@example.com', username: 'other' }
    const cases: [object, RegExp][] = [
      [{ ...other, name: ' ' }, /الاسم الكامل للمسؤول مطلوب/],
      [{ ...other, password: ' 1234567 ' }, /8 خانات/],
      [{ ...other, email: 'MONA@example.com' }, /البريد الإلكتروني مسجل/],
      [{ ...other, username: 'ADMIN' }, /اسم المستخدم محجوز/],
      [{ ...other, permissions: ['companies:edit', 'companies:edit'] }, /مكررة/],
      [{ ...other, companyAccessScope: 'selected' }, /نطاق الوصول/],
      [{ ...other, assignedCompanyIds: [COMPANY, 'none'] }, /شركة غير موجودة/],
    ]
    for (const [body, expected] of cases) {
      const answer = await office('POST', 'admins', body)
      assert.equal(answer.status, 400)
      assert.match(answer.message, expected)
    }
    assert.equal(db.all('SELECT 1 FROM users WHERE is_super_admin = 1').length, 2)
  })

  it('has exactly the rights of a new grant from the next request on', async () => {
    assert.equal(await opens('users'), 200)
    const { data: changed } = await office('PUT', `admins/${id}/permissions`, {
      permissions: ['audit:view_logs'],
      company_access_scope: 'SELECTED',
      assigned_company_ids: [OTHER_COMPANY],
    })
    assert.deepEqual(
      [changed.permissions, changed.assigned_company_ids],
      [['audit:view_logs'], [OTHER_COMPANY]],
    )
    assert.equal(await opens('users'), 403)
  })

  it('keeps name and mail address if blanks are sent', async () => {
    const { data: changed } = await office('PUT', `admins/${id}`, { name: ' ', email: ' ', phone: ' 0100 ' })
    const { name, email, phone } = changed.admin
    assert.deepEqual([name, email, phone], ['منى "السيد"', 'mona@example.com', '0100'])
  })

  it('is signed out by a suspension and by a new password', async () => {
    for (const status of ['SUSPENDED', 'ACTIVE']) await office('POST', `admins/${id}/status`, { status })
    assert.equal(sessions(), 0)
    assert.equal(await opens('me'), 401)

    const signIn = (password: string) =>
      api('POST', 'superadmin/login', { username: 'mona', password }, null).then(({ status }) => status)
    assert.equal(await signIn(MONA.password), 200)
    const weak = { newPassword: 'كلمة-بلا-رقم', confirmPassword: 'كلمة-بلا-رقم' }
    assert.match((await office('POST', `admins/${id}/password`, weak)).message, /أحرف وأرقام معاً/)
    const typed = { newPassword: ' جديدة-2027 ', confirmPassword: 'جديدة-2027' }
    assert.match((await office('POST', `admins/${id}/change-password`, typed)).message, /منى "السيد"/)
    assert.deepEqual([sessions(), await signIn(MONA.password), await signIn('جديدة-2027')], [0, 401, 200])
  })

  it('is deleted with his permissions and sessions', async () => {
    assert.equal((await office('DELETE', `admins/${id}`)).status, 200)
    const left = ['admin_permissions', 'admin_company_assignments'].flatMap((table) =>
      db.all(`SELECT 1 FROM ${table} WHERE admin_id = ?`, id),
    )
    assert.deepEqual([left, sessions()], [[], 0])
    assert.equal((await office('GET', `admins/${id}`)).status, 404)
    const acts = db.all<{ action: string; old_values: string }>(
      'SELECT action, old_values, new_values FROM superadmin_audit_logs WHERE entity_id = ? ORDER BY rowid',
      id,
    )
    assert.equal(acts.at(-1)?.action, 'SUPER_ADMIN_DELETE_ADMIN')
    assert.doesNotMatch(JSON.stringify(acts), /2026|2027|[0-9a-f]{128}/)
  })
})

it('refuses to restrict the primary administrator, and to treat company users as administrators', async () => {
  const cases: [method: string, path: string, body: object, expected: RegExp][] = [
    ['PUT', `${PLATFORM_ADMIN}/permissions`, {}, /لا يمكن تقييد/],
    ['PUT', `${PLATFORM_ADMIN}/status`, { status: 'SUSPENDED' }, /لا يمكن إيقاف/],
    ['PUT', PLATFORM_ADMIN, { status: 'INVITED' }, /لا يمكن إيقاف/],
    ['DELETE', PLATFORM_ADMIN, {}, /لا يمكن حذف/],
    ['DELETE', ADMIN, {}, /حساب المسؤول غير موجود/],
    ['PUT', `${ADMIN}/status`, { status: 'SUSPENDED' }, /حساب المسؤول غير موجود/],
  ]
  for (const [method, path, body, expected] of cases) {
    const answer = await office(method, `admins/${path}`, body)
    assert.equal(answer.status, 400)
    assert.match(answer.message, expected)
  }
})
