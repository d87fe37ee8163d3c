/**
 * Which row of the route table answers a request. The rows of all modules are joined, and their order
 * decides.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { api } from '../src/api.ts'
import { findRoute } from '../src/http/routes.ts'

/** All paths that a row stands for: one for each alternative in brackets, with `x7` for each parameter. */
function examplesOf(path: string): string[] {
  const [words, listed] = /\(([^()]+)\)/.exec(path) ?? []
  if (words && listed) return listed.split('|').flatMap((word) => examplesOf(path.replace(words, word)))
  return [path.replace(/:\w+/g, 'x7').replace('/?', '')]
}

describe('each route', () => {
  for (const { prefix, routes } of api) {
    for (const route of routes) {
      const paths = route.paths.flatMap(examplesOf)
      it(`answers ${route.methods.join(', ')} ${prefix}${route.paths.join(', ')}`, () => {
        for (const method of route.methods)
          for (const path of paths) assert.equal(findRoute(api, method, prefix + path)?.route, route, path)
      })
    }
  }
})

/**
 * Requests in which a fixed word could be taken for a parameter, or the reverse. Parameters are in square
 * brackets.
 */
const ANSWERED = [
  'GET accounts/payment-eligible',
  'PUT accounts/[template]',
  'PUT accounts/[7]/status',
  'GET fiscal-years/status',
  'PUT fiscal-years/[status]',
  'POST journal-entries/[7]/cancel',
  'PUT notifications/read-all',
  'GET sales-invoices/search',
  'GET purchase-invoices/search',
  'DELETE purchase-invoices/search',
  'POST purchase-invoices/[7]/void/',
  'GET purchase-returns/[returnable-items]',
  'GET purchase-returns/returnable-items/[7]',
  'GET boms/print',
  'GET boms/[calculate]',
  'GET production-orders/[calculate-requirements]',
  'GET employees/next-code',
  'POST departments/[7]',
  'GET hr/shifts/[7]',
  'GET reports/balance-sheet',
  'GET reports/[warehouse-movement]',
  'GET manufacturing-reports/lookups',
  'GET lots/fefo',
]

const UNANSWERED = [
  'GET chart-of-accounts/hierarchy',
  'POST accounts/7',
  'GET journal-entries/',
  'DELETE purchase-invoices/7',
  'POST payments/7/void/',
  'DELETE production-orders/7',
  'POST employees/7',
  'GET hr/employees',
  'PUT lots/7/qc',
]

const tenant = api.flatMap(({ prefix, routes }) => (prefix === '/api/tenant/' ? routes : []))

/** Whether the module of a path has any routes. */
function isServed(path: string): boolean {
  const subject = new RegExp(`(^|[(|])${path.split('/')[0]}\\b(?!-)`)
  return tenant.some((route) => route.paths.some((served) => subject.test(served)))
}

function findRouteFor(request: string) {
  const [method = '', path = ''] = request.replace(/[[\]]/g, '').split(' ')
  return { path, match: findRoute(api, method, `/api/tenant/${path}`) }
}

describe('a request to the tenant API', () => {
  for (const request of ANSWERED) {
    const { path, match } = findRouteFor(request)
    it(`finds a route for ${request}`, { skip: !isServed(path) && 'this module has no routes' }, () => {
      assert.ok(match?.route, 'no route')
      assert.deepEqual(Object.values(match.params), request.match(/(?<=\[)[^\]]+/g) ?? [])
    })
  }
  for (const request of UNANSWERED)
    it(`finds no route for ${request}`, () => assert.equal(findRouteFor(request).match?.route, undefined))
})
