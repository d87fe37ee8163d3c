import assert from 'node:assert/strict'
import type { IncomingMessage } from 'node:http'
import { describe, it } from 'node:test'
import { ADMIN, CLERK, COMPANY, ctxOf, signIn } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { authenticate, extractToken } from './authenticate.ts'

describe('the token of a request', () => {
  const both = 'a=1; reduveroz_oveva=app; qorvelium_superadmin_session=back%2Doffice'
  const cases: [string, Record<string, string>, string, string | undefined][] = [
    ['comes from the header first', { authorization: 'Bearer  head ', cookie: both }, '/api/events', 'head'],
    [
      'is missing if the header is empty',
      { authorization: 'Bearer', cookie: both },
      '/api/events',
      undefined,
    ],
    [
      'comes from the back-office cookie',
      { authorization: 'Basic x', cookie: both },
      '/api/x',
      'back-office',
    ],
    ['comes from the application cookie', { cookie: 'reduveroz_oveva=app' }, '/api/x', 'app'],
    ['comes from the query of live events', {}, '/api/events/subscribe', 'asked'],
    ['comes from the query of a download', {}, '/api/tenant/reports/export', 'asked'],
    ['never comes from the query elsewhere', {}, '/api/tenant/customers', undefined],
  ]
  for (const [name, headers, path, expected] of cases)
    it(name, () => {
      assert.equal(
        extractToken({ headers } as unknown as IncomingMessage, path, { token: 'asked' }),
        expected,
      )
    })
})

describe('a request', () => {
  const requestWith = (authorization: string) => {
    const ctx = ctxOf()
    ctx.session = null
    ctx.req.headers.authorization = authorization
    authenticate(ctx)
    return ctx
  }

  it('gets the user of its session token', () => {
    const token = signIn(CLERK)
    const ctx = requestWith(`Bearer ${token}`)
    assert.deepEqual([ctx.token, ctx.user.id, ctx.companyId], [token, CLERK, COMPANY])
    assert.equal(ctx.user.roles, ctx.roles)
  })

  it('has no user if its token is unknown', () => {
    const ctx = requestWith('Bearer unknown')
    assert.deepEqual([ctx.token, ctx.session, ctx.authError], [null, null, null])
  })

  it('has no user if its cookie is malformed', () => {
    const ctx = ctxOf()
    ctx.session = null
    ctx.req.headers.cookie = 'reduveroz_oveva=%'
    authenticate(ctx)
    assert.equal(ctx.session, null)
  })

  it('gets the reason once if its account was disabled', () => {
    const token = signIn(ADMIN)
    db.run("UPDATE users SET status = 'DISABLED' WHERE id = ?", ADMIN)
    const { session, authError } = requestWith(`Bearer ${token}`)
    assert.deepEqual([session, authError?.statusCode, authError?.code], [null, 403, 'USER_DISABLED'])
    assert.equal(requestWith(`Bearer ${token}`).authError, null)
  })
})
