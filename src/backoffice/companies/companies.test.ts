import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_COMPANY,
  PLATFORM_ADMIN,
  signIn,
} from '../../../tests/harness.ts'
import { getSession } from '../../access/sessions.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { getPlatformStats } from './figures.ts'
import { createCompany, updateCompany } from './profile.ts'
import { getCompanyDetails, listCompanies } from './reading.ts'
import { updateCompanyStatus } from './status.ts'

/** An administrator who may access only these companies. */
function delegateOf(...companies: string[]): Ctx {
  const ctx = ctxOf(PLATFORM_ADMIN)
  const limits = { id: 'delegate', is_primary_super_admin: 0, company_access_scope: 'SELECTED' }
  Object.assign(ctx.user, limits, { assigned_company_ids: companies })
  return ctx
}

const listWith = (query: Record<string, string>, ctx = ctxOf(PLATFORM_ADMIN)) => {
  Object.assign(ctx.query, query)
  const { companies, pagination } = listCompanies(ctx)
  return { ids: companies.map(({ id }) => id), ...pagination }
}

const lastAuditEntry = () =>
  db.get<{ action: string; old_values: string; new_values: string }>(
    'SELECT action, old_values, new_values FROM superadmin_audit_logs ORDER BY rowid DESC',
  )

before(() => {
  // Companies that have signed up and those that the back office has added store `created_at` in two formats.
  const made = { [COMPANY]: '2026-01-01T08:00:00.000Z', [OTHER_COMPANY]: '2026-01-01 09:00:00' }
  for (const [id, at] of Object.entries(made))
    db.run('UPDATE companies SET created_at = ? WHERE id = ?', at, id)
  insertRow('companies', { id: 'gone', name: 'لم يكتمل حذفها', status: 'DELETED' })
  insertRow('users', { id: 'left', company_id: 'gone', name: 'x', status: 'ACTIVE' })
  insertRow('users', { id: 'lost', name: 'x', status: 'ACTIVE' })
  db.run("UPDATE users SET status = 'INVITED' WHERE id = ?", CLERK)
})

describe('the companies', () => {
  it('are listed newest first, as far as the administrator may access them', () => {
    const all = ['gone', OTHER_COMPANY, COMPANY]
    assert.deepEqual(listWith({}), { ids: all, total: 3, page: 1, limit: 20, totalPages: 1 })
    const third = { limit: '1', page: '3' }
    assert.deepEqual(listWith(third), { ids: [COMPANY], total: 3, page: 3, limit: 1, totalPages: 3 })
    const found: [Record<string, string>, string[]][] = [
      [{ search: 'INFO@nile' }, [COMPANY]],
      [{ status: 'SUSPENDED' }, []],
      [{ status: 'DELETED' }, ['gone']],
      [{ page: 'x', limit: '-1' }, ['gone']],
    ]
    for (const [query, ids] of found) assert.deepEqual(listWith(query).ids, ids, JSON.stringify(query))
    assert.deepEqual(listWith({}, delegateOf(COMPANY)).ids, [COMPANY])
    assert.equal(listWith({}, delegateOf()).total, 0)
  })

  it('are counted with their users', () => {
    const figures = (ctx: Ctx) => {
      const { totalCompanies, totalUsers, activeUsers, suspendedUsers, adminUsers, tenantUsers } =
        getPlatformStats(ctx)
      return [totalCompanies, totalUsers, activeUsers, suspendedUsers, adminUsers, tenantUsers]
    }
    assert.deepEqual(figures(ctxOf(PLATFORM_ADMIN)), [2, 4, 3, 1, 1, 3])
    assert.deepEqual(figures(delegateOf(COMPANY, 'gone')), [1, 2, 1, 1, 0, 2])
    assert.deepEqual(figures(delegateOf()), [0, 0, 0, 0, 0, 0])
    const { totalStorageDisplay, dbMetrics } = getPlatformStats(delegateOf())
    assert.match(totalStorageDisplay, /^\d+\.\d\d ميجابايت$/)
    assert.ok(dbMetrics.primary.sizeMb > 0)
  })

  it('are shown with users and branches, and a user once for each role', () => {
    insertRow('user_roles', { id: 'second', user_id: CLERK, role_id: 'role_company_admin' })
    const { company, users, branches } = getCompanyDetails(COMPANY)
    assert.deepEqual([company.slug, branches.length], ['nile', 1])
    assert.deepEqual(users.map(({ id }) => id).sort(), [ADMIN, CLERK, CLERK])
    assert.throws(() => getCompanyDetails('nobody'), { message: 'Company not found.' })
  })
})

describe('a new company', () => {
  const create = (body: object) => createCompany(ctxOf(PLATFORM_ADMIN, { ...body })).company

  it('gets default values, and needs a mail address of its own', () => {
    const { id, slug, created_at, updated_at, ...company } = create({
      name: ' النور ',
      email: ' Sales.Team@Noor.example ',
    })
    assert.match(id, /^comp_[0-9a-f]{12}$/)
    assert.equal(slug, `sales_team_${id.slice(-4)}`)
    assert.deepEqual(company, {
      name: 'النور',
      legal_name: 'النور',
      email: 'sales.team@noor.example',
      phone: '',
      address: null,
      tax_number: null,
      company_type: 'تجارة وتوزيع',
      country: 'مصر',
      currency: 'EGP',
      timezone: 'Africa/Cairo',
      logo: null,
      status: 'ACTIVE',
      storage_used_mb: 0,
    })
    assert.throws(() => create({ name: 'x', email: 'SALES.team@noor.example' }), {
      message: `الشركة مسجلة مسبقاً بنفس البريد الإلكتروني: "النور" (ID: ${id})`,
    })
    assert.throws(() => create({ name: ' ', email: 'x@example.com' }), { message: /حقول إجبارية/ })
  })
})

describe('the profile of a company', () => {
  const change = (body: object) => updateCompany(ctxOf(PLATFORM_ADMIN, { ...body }), COMPANY)

  it('changes the fields that are sent and keeps the others', () => {
    const { name, email } = change({})
    assert.equal(lastAuditEntry()?.action, 'COMPANY_PROFILE_UPDATED')
    const changed = change({
      currency: 'usd',
      country: '',
      tax_number: '',
      phone: 12,
      email: null,
      slug: 'x',
    })
    const { currency, country, tax_number, phone, slug } = changed
    assert.deepEqual([currency, country, tax_number, phone, slug], ['USD', 'EG', null, '12', 'nile'])
    assert.deepEqual([changed.name, changed.email], [name, email])
    assert.equal(change({ email: email?.toUpperCase() }).email, email)
  })

  it('is refused without a name, and without a mail address of its own with which users sign in', () => {
    assert.throws(() => change({ name: null }), { message: 'اسم الشركة مطلوب ولا يمكن تركه فارغاً.' })
    assert.throws(() => change({ email: 'Info@delta.example.com' }), { message: /مسجل بالفعل لشركة أخرى/ })
    for (const email of ['', 'info'])
      assert.throws(() => change({ email }), { message: /يرجى إدخال بريد صالح/ })
  })
})

describe('the status of a company', () => {
  const set = (status: unknown, reason?: string) =>
    updateCompanyStatus(ctxOf(PLATFORM_ADMIN, { status, reason }), COMPANY)

  it('decides whether its users can work', () => {
    const token = signIn(ADMIN)
    set('ARCHIVED')
    assert.equal(getSession(token), null)
    set('ACTIVE')
    assert.ok(getSession(token))
    assert.deepEqual(set('SUSPENDED', ' بطلب العميل ').reason, 'بطلب العميل')
    assert.deepEqual(lastAuditEntry(), {
      action: 'COMPANY_SUSPENDED',
      old_values: '{"status":"ACTIVE"}',
      new_values: '{"status":"SUSPENDED","reason":"بطلب العميل"}',
    })
    set('ACTIVE')
    assert.equal(getSession(token), null)
  })

  it('accepts four values only, and requires a reason for a suspension', () => {
    const all = 'حالة غير صالحة. يجب أن تكون إحدى الحالات: ACTIVE, SUSPENDED, DISABLED, ARCHIVED'
    for (const status of ['DELETED', 'toString', undefined, ['ACTIVE']])
      assert.throws(() => set(status), { message: all })
    assert.throws(() => set('SUSPENDED', '  '), { message: 'سبب إيقاف الشركة مطلوب لإتمام العملية.' })
  })
})
