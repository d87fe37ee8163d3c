/**
 * Access rights for the whole tenant API. All routes are tried, so that a new one cannot be open by accident.
 */
import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { api as sections } from '../src/api.ts'
import { db } from '../src/db/connections.ts'
import { PERMISSIONS } from '../src/db/permissionCatalogue.ts'
import { moduleOf } from '../src/http/announcing.ts'
import { LIST_RIGHTS as LIST_KEYS } from '../web/shell/listRights.ts'
import { companyRoutes, linesOf, pathWithId, routeName } from './companyRoutes.ts'
import { startServer } from './harness.ts'
import { fillTables, pathWithOwnRecord } from './otherCompany.ts'

/**
 * All tests below share this one server and the database behind it, and roles and users that a
 * test creates are not removed at its end. A new test therefore needs a username of its own.
 * Access is judged by the answers to real requests that are sent as a user with chosen
 * permissions.
 */
const { api } = await startServer()

/** Routes that all signed-in users may call. A new one has to be added here. */
const ROUTES_FOR_ALL = linesOf(`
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
/** Routes that use POST but only calculate something, or select the year that a user views. */
const READING_POST_ROUTES = linesOf(`
  POST fiscal-years/:id/view
  POST fiscal-years/clear-viewing
  POST boms/calculate
  POST production-orders/calculate-requirements
  POST costing/reversal-valuation
`)
/**
 * The keys are also the permissions that the clerk's role gets. The lists are compared exactly, so
 * a new route behind one of these permissions has to be added here, and a route named under both
 * would be expected twice.
 */
const ROUTES_BY_PERMISSION = {
  'sales.customer.view': [
    'GET customers',
    'GET customers/:id/account',
    'GET customers/:id',
    'GET reports/sales-customers',
    'GET reports/sales',
    'GET fiscal-years',
    'GET fiscal-years/status',
    'GET accounting-periods',
  ],
  'settings.users.view': ['GET users', 'GET users/:id'],
}

// Works on the route definitions alone, without a request. A definition that includes GET is
// skipped as a whole, even if it has other methods too. The rest are silent if `moduleOf` finds no
// module in their guards.
it('every route that writes notifies open pages, unless it concerns only its user', () => {
  const tenant = sections.filter(({ prefix }) => prefix === '/api/tenant/').flatMap(({ routes }) => routes)
  const silent = tenant
    .filter(({ methods, guards }) => !methods.includes('GET') && !moduleOf(guards))
    .flatMap(({ methods, paths }) => methods.flatMap((method) => paths.map((path) => `${method} ${path}`)))
    // No screen shows payroll.
    .filter((route) => !route.includes(' payroll/'))
  // Names such as "PUT user/menu-preferences" have the same form as the lines of `ROUTES_FOR_ALL`,
  // so plain text comparison is enough.
  assert.deepEqual(
    silent.filter((route) => !ROUTES_FOR_ALL.includes(route)),
    [],
  )
})

describe('a user whose role has two permissions', () => {
  const keys = Object.keys(ROUTES_BY_PERMISSION)
  // Objects, because the ids are known only once `before` has run, while the tests are defined
  // earlier.
  const role = { id: '' }
  const clerk = { id: '' }

  before(async () => {
    const made = await api<typeof role>('POST', 'tenant/roles', { name: 'كاتب', permissions: keys })
    role.id = made.data.id
    const user = { name: 'منى', username: 'mona', password: '123456', roleId: role.id }
    clerk.id = (await api<typeof clerk>('POST', 'tenant/users', user)).data.id
  })

  // Tries every route with the id x7 and, unless it is a GET, an empty body. Only 401 and 403
  // count as refusals. An answer of 404 or 400 means that the request got past the access check,
  // so the route is listed as allowed.
  async function findAllowedRoutes(userId: string | null): Promise<string[]> {
    const found: string[] = []
    for (const route of companyRoutes) {
      const [method, path] = route
      const body = method === 'GET' ? undefined : {}
      const { status } = await api(method, `tenant/${pathWithId(path, 'x7')}`, body, userId)
      if (status !== 401 && status !== 403) found.push(routeName(route))
    }
    return found.sort()
  }

  it('may call the routes of these permissions and those for all users', async () => {
    assert.deepEqual(
      await findAllowedRoutes(clerk.id),
      [...ROUTES_FOR_ALL, ...Object.values(ROUTES_BY_PERMISSION).flat()].sort(),
    )
    // Without a user, even the routes for all users are closed.
    assert.deepEqual(await findAllowedRoutes(null), [])
  })

  // Has to stay after the test above, because it takes `settings.users.view` from the shared role
  // and does not give it back.
  it('loses access with the next request after a permission is removed from the role', async () => {
    const kept = { permissions: ['sales.customer.view'] }
    await api('PUT', `tenant/roles/${role.id}/permissions`, kept)
    assert.deepEqual(
      await findAllowedRoutes(clerk.id),
      [...ROUTES_FOR_ALL, ...ROUTES_BY_PERMISSION['sales.customer.view']].sort(),
    )
  })
})

it('pages know which rights open each list to choose from', async () => {
  const role = await api<{ id: string }>('POST', 'tenant/roles', { name: 'بلا صلاحيات', permissions: [] })
  const user = { name: 'نادية', username: 'nadia', password: '123456', roleId: role.data.id }
  const { id } = (await api<{ id: string }>('POST', 'tenant/users', user)).data
  for (const [path, keys] of Object.entries(LIST_KEYS)) {
    await api('GET', `tenant/${path}`, undefined, id)
    // A refused request leaves an audit entry whose `entity_id` holds the required permissions,
    // separated by commas. The highest `rowid` belongs to the latest refusal.
    const refusal = db.get<{ required: string }>(
      'SELECT entity_id AS required FROM audit_logs WHERE user_id = ? ORDER BY rowid DESC',
      id,
    )
    // The path is on both sides only so that a failure names the list. Both sets of keys are
    // sorted, as their order has no meaning.
    assert.deepEqual([path, refusal?.required.split(',').sort()], [path, keys.toSorted()])
  }
})

it('a user who may only view cannot write', async () => {
  const permissions = PERMISSIONS.filter(({ action }) => action === 'view').map(({ id }) => id)
  const role = await api<{ id: string }>('POST', 'tenant/roles', { name: 'اطلاع فقط', permissions })
  const user = { name: 'سعاد', username: 'soad', password: '123456', roleId: role.data.id }
  const { id } = (await api<{ id: string }>('POST', 'tenant/users', user)).data

  const open: string[] = []
  for (const route of companyRoutes) {
    const [method, path] = route
    if (method === 'GET' || ROUTES_FOR_ALL.includes(routeName(route)) || path.endsWith('/search/?')) continue
    const { status } = await api(method, `tenant/${pathWithId(path, 'x7')}`, {}, id)
    if (status !== 403) open.push(routeName(route))
  }
  // Neither side is sorted, so `READING_POST_ROUTES` has to keep the order of `companyRoutes`.
  assert.deepEqual(open, READING_POST_ROUTES)
})

it('a user who may write but not view cannot find out values by guessing them in asRead', async () => {
  const permissions = PERMISSIONS.filter(({ action }) => action !== 'view').map(({ id }) => id)
  const role = await api<{ id: string }>('POST', 'tenant/roles', { name: 'مدخل بيانات', permissions })
  const user = { name: 'هدى', username: 'huda', password: '123456', roleId: role.data.id }
  const { id } = (await api<{ id: string }>('POST', 'tenant/users', user)).data

  const revealing: string[] = []
  let refused = 0
  for (const route of companyRoutes) {
    const [method, path] = route
    if (method === 'GET') continue
    // Filled again for each route, because the request before may have changed or deleted records.
    fillTables()
    const own = pathWithOwnRecord(path)
    // The record's own address and the one above it: `customers/c1/account` also gives
    // `customers/c1`.
    const addresses = [own, own.slice(0, own.lastIndexOf('/'))].filter(Boolean)
    const seen = await Promise.all(addresses.map((address) => api('GET', `tenant/${address}`, undefined, id)))
    // Whoever can read the record at either address learns nothing new from a guess.
    if (seen.some(({ success }) => success)) continue
    // The guessed values match no record. The answer `RECORD_CHANGED` would say so, and its
    // absence would then confirm a right guess.
    const { status, code } = await api(method, `tenant/${own}`, { asRead: { id: 'x', 0: 'x' } }, id)
    if (code === 'RECORD_CHANGED') revealing.push(routeName(route))
    if (status === 403) refused++
  }
  assert.deepEqual(revealing, [])
  // Without a single refusal, the empty list above would prove nothing.
  assert.ok(refused > 0)
})
