/**
 * Who may do what, over the whole API. Routes are tried as they are joined, so that one which is added tomorrow is
 * open to nobody by accident, and asks for a manager's approval like the others.
 */
import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { forgetWrongPasswords, getProtectionConfig } from '../src/access/protection.ts'
import { api as sections } from '../src/api.ts'
import { db } from '../src/db/connections.ts'
import { PERMISSIONS } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { roomOf } from '../src/http/announcing.ts'
import { ADMIN, COMPANY, startServer } from './harness.ts'
import { fillTables, ownPath, pathWith } from './strangers.ts'

const { api } = await startServer()

type Route = [method: string, path: string]

/** All that the pages of a company can ask for. */
const routes = sections
  .filter(({ prefix }) => prefix === '/api/tenant/')
  .flatMap(({ rows }) => rows)
  .flatMap(({ methods, paths }) => methods.flatMap((method) => paths.map((path): Route => [method, path])))

const nameOf = (route: Route): string => route.join(' ')

const list = (text: string): string[] => text.trim().split(/\s*\n\s*/)

/** What everybody may do who has signed in. Whoever adds a route for everybody says so here. */
const FOR_ALL = list(`
  GET profile
  GET settings
  GET branches
  GET audit-logs
  GET lookup
  GET user/menu-preferences
  PUT user/menu-preferences
  DELETE user/menu-preferences
  GET transaction-security/status
  POST transaction-security/verify
  POST confirm-manager
  GET contact-settings
  GET notifications
  PUT notifications/:id/read
  PUT notifications/read-all
  GET dashboard
  GET dashboard/preferences
  PUT dashboard/preferences
  DELETE dashboard/preferences
`)
/** What is sent as a write and only works something out, or turns to the year that is looked at. */
const ONLY_READING = list(`
  POST fiscal-years/:id/view
  POST fiscal-years/clear-viewing
  POST boms/calculate
  POST production-orders/calculate-requirements
  POST costing/reversal-valuation
`)
const BY_KEY = {
  'sales.customer.view': [
    'GET customers',
    'GET customers/:id/account',
    'GET customers/:id',
    'GET reports/sales-customers',
    'GET reports/sales',
  ],
  'settings.users.view': ['GET users', 'GET users/:id'],
}

it('open pages hear of whatever is written, unless it concerns only its user', () => {
  const tenant = sections.filter(({ prefix }) => prefix === '/api/tenant/').flatMap(({ rows }) => rows)
  const silent = tenant
    .filter(({ methods, guards }) => !methods.includes('GET') && !roomOf(guards))
    .flatMap(({ methods, paths }) => methods.flatMap((method) => paths.map((path) => `${method} ${path}`)))
    // No screen shows what people are paid.
    .filter((route) => !route.includes(' payroll/'))
  assert.deepEqual(
    silent.filter((route) => !FOR_ALL.includes(route)),
    [],
  )
})

describe('a clerk with a role of two keys', () => {
  const keys = Object.keys(BY_KEY)
  const role = { id: '' }
  const clerk = { id: '' }

  before(async () => {
    const made = await api<typeof role>('POST', 'tenant/roles', { name: 'كاتب', permissions: keys })
    role.id = made.data.id
    const user = { name: 'منى', username: 'mona', password: '123456', roleId: role.id }
    clerk.id = (await api<typeof clerk>('POST', 'tenant/users', user)).data.id
  })

  async function open(userId: string | null): Promise<string[]> {
    const found: string[] = []
    for (const route of routes) {
      const [method, path] = route
      const body = method === 'GET' ? undefined : {}
      const { status } = await api(method, `tenant/${pathWith(path, 'x7')}`, body, userId)
      if (status !== 401 && status !== 403) found.push(nameOf(route))
    }
    return found.sort()
  }

  it('finds open what the keys open, and what is open to all', async () => {
    assert.deepEqual(await open(clerk.id), [...FOR_ALL, ...Object.values(BY_KEY).flat()].sort())
    assert.deepEqual(await open(null), [])
  })

  it('finds closed at the next request what the role has lost', async () => {
    const kept = { permissions: ['sales.customer.view'] }
    await api('PUT', `tenant/roles/${role.id}/permissions`, kept)
    assert.deepEqual(await open(clerk.id), [...FOR_ALL, ...BY_KEY['sales.customer.view']].sort())
  })
})

it('whoever may only see writes nothing', async () => {
  const permissions = PERMISSIONS.filter(({ action }) => action === 'view').map(({ id }) => id)
  const role = await api<{ id: string }>('POST', 'tenant/roles', { name: 'اطلاع فقط', permissions })
  const user = { name: 'سعاد', username: 'soad', password: '123456', roleId: role.data.id }
  const { id } = (await api<{ id: string }>('POST', 'tenant/users', user)).data

  const open: string[] = []
  for (const route of routes) {
    const [method, path] = route
    if (method === 'GET' || FOR_ALL.includes(nameOf(route)) || path.endsWith('/search/?')) continue
    const { status } = await api(method, `tenant/${pathWith(path, 'x7')}`, {}, id)
    if (status !== 403) open.push(nameOf(route))
  }
  assert.deepEqual(open, ONLY_READING)
})

it('whoever may write but not see finds out nothing by guessing what he has read', async () => {
  const permissions = PERMISSIONS.filter(({ action }) => action !== 'view').map(({ id }) => id)
  const role = await api<{ id: string }>('POST', 'tenant/roles', { name: 'مدخل بيانات', permissions })
  const user = { name: 'هدى', username: 'huda', password: '123456', roleId: role.data.id }
  const { id } = (await api<{ id: string }>('POST', 'tenant/users', user)).data

  const told: string[] = []
  let refused = 0
  for (const route of routes) {
    const [method, path] = route
    if (method === 'GET') continue
    fillTables()
    const own = ownPath(path)
    const places = [own, own.slice(0, own.lastIndexOf('/'))].filter(Boolean)
    const seen = await Promise.all(places.map((place) => api('GET', `tenant/${place}`, undefined, id)))
    if (seen.some(({ success }) => success)) continue
    const { status, code } = await api(method, `tenant/${own}`, { asRead: { id: 'x', 0: 'x' } }, id)
    if (code === 'RECORD_CHANGED') told.push(nameOf(route))
    if (status === 403) refused++
  }
  assert.deepEqual(told, [])
  assert.ok(refused > 0)
})

/** Acts that ask for an approval on what `fillTables` has made. Others that are found are tried with them. */
const PROTECTED = list(`
  POST transaction-security/verify
  POST confirm-manager
  PUT customers/:id
  DELETE customers/:id
  PUT suppliers/:id
  DELETE suppliers/:id
  PUT products/:id
  PATCH products/:id/active
  DELETE products/:id
  PUT warehouses/:id
  PATCH warehouses/:id/active
  DELETE warehouses/:id
  PUT accounts/:id
  PUT accounts/:id/(toggle-active|status)
  DELETE accounts/:id
  POST accounts/merge-execute
  POST fiscal-years/:id/close
  POST fiscal-years/:id/reopen
  POST accounting-periods/:id/close
  POST accounting-periods/:id/reopen
  POST accounting-periods/:id/toggle
  PUT journal-entries/:id
  DELETE journal-entries/:id
  POST journal-entries/:id/(reverse|cancel)
  POST reset-business-data
  PUT departments/:id/toggle-status
  PUT departments/:id
  DELETE departments/:id
  PUT positions/:id/toggle-status
  PUT positions/:id
  DELETE positions/:id
  PUT work-shifts/:id/toggle-status
  PUT work-shifts/:id
  DELETE work-shifts/:id
  PUT boms/:id/toggle-active
  PUT boms/:id
  DELETE boms/:id
  PUT employees/:id/toggle-active
  PUT employees/:id
  DELETE employees/:id
  PUT attendance/:id
  POST attendance/:id/reverse
  DELETE attendance/:id
  PUT eta/settings
  POST payroll/runs/:id/approve
  POST payroll/runs/:id/post
  POST payroll/runs/:id/reverse
  POST payroll/records/:id/adjust
`)

describe('while a company protects its operations, each of them', () => {
  const PASSWORD = 'حماية-2026'
  const MISSING = /^هذا الإجراء محمي بكلمة مرور المدير/
  const WRONG = /^كلمة مرور حماية العمليات غير صحيحة/
  const LOCKED = /^تم قفل عمليات التحقق/
  const acts: Route[] = []

  /** Tries an act on something that exists, and gives what is answered. */
  async function attempt([method, path]: Route, password?: string, userId = ADMIN): Promise<string> {
    fillTables()
    // Drafts can be changed, but keep their period open.
    db.run('UPDATE journal_entries SET status = ?', path.startsWith('journal') ? 'DRAFT' : 'POSTED')
    const texts = { name: 'x', description: 'x', reason: 'سبب واضح للتغيير', date: '2026-03-15' }
    const answer = await api(method, `tenant/${ownPath(path)}`, { ...texts, password }, userId)
    const { message, error = '' } = answer as { message?: string; error?: string }
    return message ?? error
  }

  /** One more administrator of the company. */
  function colleague(number: number): string {
    const id = `user_colleague_${number}`
    if (db.get('SELECT 1 FROM users WHERE id = ?', id)) return id
    insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
    insertRow('user_roles', { id, user_id: id, role_id: 'role_company_admin' })
    return id
  }

  const isLocked = () => getProtectionConfig(COMPANY).isLocked
  const approvals = () => db.all("SELECT 1 FROM audit_logs WHERE action = 'MANAGER_AUTH_SUCCESS'").length

  before(async () => {
    // A manager without a password of his own costs no time when a wrong one is tried.
    db.run('UPDATE users SET password_hash = NULL')
    const protection = { enabled: true, newPassword: PASSWORD, confirmPassword: PASSWORD }
    await api('POST', 'tenant/transaction-security', protection)
    for (const route of routes) if (route[0] !== 'GET' && MISSING.test(await attempt(route))) acts.push(route)
  })

  it('is refused without a password, which counts as no failure', () => {
    const found = acts.map(nameOf)
    const open = PROTECTED.filter((act) => !found.includes(act))
    assert.deepEqual([open, getProtectionConfig(COMPANY).failedAttempts], [[], 0])
  })

  it('is refused with a wrong one, and after five of them with the right one too', async () => {
    for (const [i, act] of acts.entries()) {
      if (isLocked()) forgetWrongPasswords(COMPANY)
      // Whoever guesses for long is stopped, whatever the company does.
      assert.match(await attempt(act, 'wrong', colleague(Math.floor(i / 20))), WRONG, nameOf(act))
    }
    for (const [act] = acts; act && !isLocked(); ) await attempt(act, 'wrong')
    for (const act of acts) assert.match(await attempt(act, PASSWORD), LOCKED, nameOf(act))
  })

  it('is approved with the right one', async () => {
    forgetWrongPasswords(COMPANY)
    for (const act of acts) {
      const earlier = approvals()
      const answer = await attempt(act, PASSWORD)
      assert.ok(approvals() > earlier, `${nameOf(act)}: ${answer}`)
    }
  })
})
