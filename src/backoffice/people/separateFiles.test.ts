import assert from 'node:assert/strict'
import { copyFileSync } from 'node:fs'
import { it } from 'node:test'
import { separateFiles } from '../../../tests/files.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
} from '../../../tests/harness.ts'
import { getSession } from '../../access/sessions.ts'
import { login } from '../../access/signIn.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { logAudit } from '../../audit/recorder.ts'
import { resolveAuditEntityInfo } from '../../audit/resolution.ts'
import { centralDb, type Db, db } from '../../db/connections.ts'
import { replaceCompanyDatabase } from '../../db/exchange.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { getAuditLogDetails } from '../audit/log.ts'
import { createAdmin, deleteAdmin, setAdminStatus } from './administratorChanges.ts'
import { getUserDetails } from './directory.ts'
import { createUser, resetUserPassword, updateUser, updateUserStatus } from './userChanges.ts'

separateFiles()
// The platform also manages a company whose books are elsewhere, and this company has a role that the
// platform file lacks.
db.run('DELETE FROM companies WHERE id = ?', OTHER_COMPANY)
insertRow('roles', {
  id: 'role_keeper',
  company_id: COMPANY,
  name: 'أمين',
  code: 'CUSTOM_KEEPER',
  is_system: 0,
})

const ctx = (body: Record<string, unknown>, id = '') => ctxOf(PLATFORM_ADMIN, body, { id })
const rolesAt = (username: string, password = PASSWORD) =>
  login({ username, password }).roles.map(({ id }) => id)

it('applies changes of the back office at once in a company with a file of its own', () => {
  const user = { name: 'علي', email: 'ali@example.com', password: PASSWORD, company_id: COMPANY }
  const { id } = createUser(ctx({ ...user, role_id: 'CUSTOM_KEEPER' }))
  assert.deepEqual(rolesAt('ali'), ['role_keeper'])

  updateUser(ctx({ role_id: 'SALES', username: 'aly' }), getUserDetails(id))
  assert.deepEqual(rolesAt('aly'), ['role_sales'])
  resetUserPassword(ctx({ newPassword: 'كلمة أخرى' }), getUserDetails(id))
  assert.deepEqual(rolesAt('aly', 'كلمة أخرى'), ['role_sales'])

  const { token } = login({ username: 'clerk', password: PASSWORD })
  updateUserStatus(ctx({ status: 'DISABLED' }), getUserDetails(CLERK))
  assert.equal(getSession(token), null)
  assert.throws(() => login({ username: 'clerk', password: PASSWORD }), /تم تعطيل هذا الحساب/)
})

it('keeps what the company has changed in its own file when the back office changes another field', () => {
  const own = { phone: '0111', status: 'SUSPENDED' }
  updateRow('users', ADMIN, own)
  updateUser(ctx({ name: 'سلمى' }), getUserDetails(ADMIN))
  assert.deepEqual(db.get('SELECT name, phone, status FROM users WHERE id = ?', ADMIN), {
    name: 'سلمى',
    ...own,
  })
})

it('stores a user in the platform file only if the books of his company are elsewhere', () => {
  const user = { name: 'هبة', email: 'heba@example.com', password: PASSWORD, company_id: OTHER_COMPANY }
  const { id } = createUser(ctx(user))
  const isIn = (file: Db) => file.get('SELECT 1 FROM users WHERE id = ?', id) !== undefined
  assert.deepEqual([isIn(centralDb), isIn(db)], [true, false])
})

it('names an account in the audit log that only the platform file has', () => {
  const id = 'usr_platform'
  insertRow('users', { id, name: 'رضا', username: 'reda' }, centralDb)
  const entityId = logSuperAdminAudit({
    action: 'USER_UPDATED',
    entityType: 'User',
    entityId: id,
    newValues: { target_user_id: id },
  })
  const act = getAuditLogDetails(ctx({}, String(entityId)))
  assert.deepEqual(
    [act.target_entity_name, act.entity_status, act.breakdown[0]?.newValue],
    ['رضا', 'ACTIVE', 'رضا'],
  )
})

it('reports a deleted record as deleted although the platform file still has an old copy', () => {
  const entity = { entityType: 'Customer', entityId: 'cust_gone' }
  insertRow('customers', { id: entity.entityId, company_id: COMPANY, name: 'النور' }, centralDb)
  logAudit({ companyId: COMPANY, action: 'DELETE_CUSTOMER', module: 'SALES', ...entity })
  const { entity_status } = resolveAuditEntityInfo({ action: 'UPDATE_CUSTOMER', ...entity }, COMPANY)
  assert.equal(entity_status, 'DELETED')
})

it('gives an administrator access to all assigned companies until he is suspended', () => {
  const { admin } = createAdmin(
    ctx({
      name: 'منى',
      email: 'mona@example.com',
      username: 'mona',
      password: PASSWORD,
      permissions: ['companies:edit'],
      companyAccessScope: 'SELECTED',
      assignedCompanyIds: [COMPANY, OTHER_COMPANY],
    }),
  )
  const { token, user } = login({ username: 'mona', password: PASSWORD })
  assert.deepEqual(user.assigned_company_ids?.sort(), [OTHER_COMPANY, COMPANY].sort())
  assert.deepEqual(user.admin_permissions, ['companies:edit'])
  setAdminStatus(ctx({ status: 'SUSPENDED' }, admin.id))
  assert.equal(getSession(token), null)
})

it('refuses a deleted administrator after an older copy of the company file is restored', () => {
  const createAdministrator = (username: string) =>
    createAdmin(ctx({ name: username, email: `${username}@example.com`, username, password: PASSWORD })).admin
  const dismissed = createAdministrator('dismissed')
  createAdministrator('employed')
  const file = db.getActivePath()
  db.checkpointWal()
  copyFileSync(file, `${file}.older`)
  deleteAdmin(ctx({}, dismissed.id))

  replaceCompanyDatabase(() => copyFileSync(`${file}.older`, file))
  assert.throws(() => login({ username: 'dismissed', password: PASSWORD }), /Invalid/)
  assert.ok(login({ username: 'employed', password: PASSWORD }))
  assert.ok(createAdministrator('dismissed'))
})
