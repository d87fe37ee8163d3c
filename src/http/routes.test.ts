import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { CLERK, ctxOf, OTHER_COMPANY, PLATFORM_ADMIN } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { Ctx } from './context.ts'
import { endpoint } from './endpoint.ts'
import { sendSuccess } from './envelope.ts'
import { can, type Guard, requireAuth, requireCompanyAdmin, requireSuperAdmin } from './guards.ts'
import { Refusal } from './refusal.ts'
import { dispatch, findRoute, route } from './routes.ts'

/** Calls a route or guard and returns what it has sent. */
async function answerOf(ctx: Ctx, act: (ctx: Ctx) => unknown) {
  let text = ''
  ctx.res.end = ((chunk?: string) => {
    text = chunk ?? ''
    return ctx.res
  }) as typeof ctx.res.end
  const result = await act(ctx)
  return { result, status: ctx.res.statusCode, body: text ? JSON.parse(text) : undefined }
}

describe('routes', () => {
  const nothing = () => {}
  const fixed = route('GET', ['entries/summary', 'journal/summary'], [], nothing)
  const one = route(['GET', 'DELETE'], 'entries/:id', [], nothing)
  const act = route('POST', '(entries|journal)/:id/(post|void)', [], nothing)
  const sections = [{ prefix: '/api/tenant/', routes: [fixed, one, act], missing: 'nothing there' }]

  const cases: [string, string, unknown, Record<string, string>][] = [
    ['GET', '/api/tenant/journal/summary', fixed, {}],
    ['GET', '/api/tenant/entries/summary', fixed, {}],
    ['DELETE', '/api/tenant/entries/summary', one, { id: 'summary' }],
    ['GET', '/api/tenant/entries/a%2Fb', one, { id: 'a%2Fb' }],
    ['POST', '/api/tenant/journal/7/void', act, { id: '7' }],
    ['POST', '/api/tenant/journal/7/voided', undefined, {}],
    ['GET', '/api/tenant/entries/7/', undefined, {}],
  ]
  for (const [method, path, expected, params] of cases) {
    it(`are searched in order for ${method} ${path}`, () => {
      const match = findRoute(sections, method, path)
      assert.equal(match?.route, expected)
      assert.deepEqual(match?.params, params)
    })
  }

  it('run only if the guards of the section and of the row let the request pass', async () => {
    const ran: string[] = []
    const open = route('GET', 'open', [], () => void ran.push('open'))
    const closed = route('GET', 'closed', requireSuperAdmin, () => void ran.push('closed'))
    const ask = (path: string, guards: Guard[]) =>
      answerOf(Object.assign(ctxOf(CLERK), { path }), (ctx) =>
        dispatch([{ prefix: '/api/', routes: [open, closed], guards }], ctx),
      )
    assert.equal((await ask('/api/open', [])).result, true)
    assert.equal((await ask('/api/closed', [])).status, 403)
    assert.equal((await ask('/api/open', [requireSuperAdmin])).status, 403)
    assert.deepEqual(ran, ['open'])
  })

  it('do not match paths outside all sections', async () => {
    assert.equal(findRoute(sections, 'GET', '/api/other'), undefined)
    assert.equal(await dispatch(sections, ctxOf()), false)
  })
})

describe('an endpoint', () => {
  const run = (call: () => unknown, options = {}) => answerOf(ctxOf(), endpoint(call, options))

  it('sends the result in the standard response format', async () => {
    const { status, body } = await run(() => ({ id: 7 }), { status: 201, message: 'تم الحفظ.' })
    assert.deepEqual([status, body], [201, { success: true, message: 'تم الحفظ.', data: { id: 7 } }])
    assert.deepEqual((await run(() => undefined)).body, { success: true, message: 'Success', data: {} })
    assert.equal((await run(() => null)).body.data, null)
    assert.equal((await run(() => null, { missing: 'غير موجود.' })).status, 404)
  })

  it('sends nothing if the service has already responded', async () => {
    const ctx = ctxOf()
    const { body } = await answerOf(
      ctx,
      endpoint(() => sendSuccess(ctx.res, 'file')),
    )
    assert.equal(body.data, 'file')
  })

  it('sends a refusal, with its details in development mode only', async () => {
    const refuse = () => {
      throw new Refusal('لا يمكن.', { status: 409, code: 'TAKEN', details: { by: 'x' } })
    }
    const expectedBody = { success: false, message: 'لا يمكن.', error: 'لا يمكن.', code: 'TAKEN' }
    assert.deepEqual(await run(refuse), { result: undefined, status: 409, body: expectedBody })
    process.env.NODE_ENV = 'development'
    assert.deepEqual((await run(refuse)).body, { ...expectedBody, details: { by: 'x', code: 'TAKEN' } })
    delete process.env.NODE_ENV
  })

  it('reports a full disk to the user', async (test) => {
    test.mock.method(console, 'error', () => {})
    const fill = () => db.exec('CREATE TABLE filling AS SELECT zeroblob(1000000)')
    const { page_count } = db.get<{ page_count: number }>('PRAGMA page_count') ?? assert.fail()
    db.exec(`PRAGMA max_page_count = ${page_count}`)
    const { status, body } = await run(fill)
    db.exec('PRAGMA max_page_count = 1073741823')
    assert.equal(status, 500)
    assert.match(body.message, /امتلأ/)
  })

  it('refuses invalid dates and numbers in all fields that its service reads', async () => {
    const readAll = (sent: unknown): unknown =>
      typeof sent === 'object' && sent ? Object.values(sent).map(readAll) : sent
    const ask = async (
      request: Partial<Ctx>,
      options = {},
      service = ({ body, bodyList }: Ctx) => readAll([body, bodyList]),
    ) => (await answerOf(Object.assign(ctxOf(), request), endpoint(service, options))).status
    const wrong: Partial<Ctx>[] = [
      { body: { hire_date: '20260-01-01' } },
      { body: { date: 5 } },
      { body: { date: '0026-01-01' } },
      { body: { lines: [{ expDate: '2026-02-30' }] } },
      { query: { dateFrom: '2026-13-01' } },
      { bodyList: [{ due_date: '1/2/2026' }] },
      { body: { items: [{ unit_price: '12,5' }] } },
    ]
    for (const request of wrong) {
      assert.equal(await ask(request), 400, JSON.stringify(request))
      // Fields that the service does not read, or only stores as JSON, are not checked.
      const keep = ({ body, bodyList }: Ctx) => [body.name, JSON.stringify([body, bodyList])]
      assert.equal(await ask(request, {}, keep), request.query ? 400 : 200, JSON.stringify(request))
    }
    assert.equal(await ask({ body: { start_date: 'x' } }, { hasOwnDateMessage: true }), 200)
    assert.equal(await ask({ body: { cost_price: 'x' } }, { fieldsWithOwnMessage: ['cost_price'] }), 200)
    const dates = { date: '2026-02-28T22:00:00Z', due_date: '', endDate: null, date_format: 'DD/MM/YYYY' }
    assert.equal(await ask({ body: { ...dates, update: 'x' }, query: { as_of: '2026-03-01' } }), 200)
  })

  it('gives its service the same objects on each read', async () => {
    const sortsThem = ({ body }: Ctx) => {
      const lines = body.lines as { quantity: number }[]
      lines.sort((a, b) => b.quantity - a.quantity)
      return lines.map((line) => (body.lines as unknown[]).indexOf(line))
    }
    const ctx = Object.assign(ctxOf(), { body: { lines: [{ quantity: 1 }, { quantity: 2 }] } })
    assert.deepEqual((await answerOf(ctx, endpoint(sortsThem))).body.data, [0, 1])
  })

  it('does not send the message of an unexpected error', async () => {
    const { status, body } = await run(() => db.get('SELECT * FROM no_such_table'))
    assert.equal(status, 500)
    assert.ok(!JSON.stringify(body).includes('no_such_table'))
  })
})

describe('guards', () => {
  it('admit users with one of the permissions, and log attempts of others', async () => {
    assert.equal((await answerOf(ctxOf(CLERK), can('hr.employee.view', 'sales.invoice.view'))).result, true)
    assert.equal((await answerOf(ctxOf(), can())).result, true)

    const refused = await answerOf(ctxOf(CLERK), can('accounting.journal.post'))
    assert.deepEqual([refused.result, refused.status, refused.body.code], [false, 403, 'FORBIDDEN'])
    const audit = db.get('SELECT * FROM audit_logs WHERE user_id = ? ORDER BY created_at DESC', CLERK)
    assert.equal(audit?.action, 'UNAUTHORIZED_ATTEMPT')
    assert.equal(audit?.entity_id, 'accounting.journal.post')
    assert.equal(JSON.parse(String(audit?.new_values)).endpoint, '/')
  })

  it('distinguish a disabled account from a missing session', async () => {
    const stranger = () => Object.assign(ctxOf(), { session: null })
    const authError = { statusCode: 403, code: 'USER_DISABLED', message: 'معطل' }
    const disabled = () => Object.assign(stranger(), { authError })

    assert.equal((await answerOf(stranger(), requireAuth)).body.code, 'UNAUTHORIZED_SESSION')
    const { status, body } = await answerOf(disabled(), requireAuth)
    assert.deepEqual([status, body], [403, { success: false, code: 'USER_DISABLED', message: 'معطل' }])
    assert.equal((await answerOf(disabled(), can('hr.employee.view'))).status, 401)
  })

  it('distinguish administrators of the company and of the platform', async () => {
    const passes = async (userId: string | undefined, guard: typeof requireAuth) =>
      (await answerOf(ctxOf(userId), guard)).result
    assert.deepEqual(
      await Promise.all([
        passes(undefined, requireCompanyAdmin),
        passes(CLERK, requireCompanyAdmin),
        passes(undefined, requireSuperAdmin),
        passes(PLATFORM_ADMIN, requireSuperAdmin),
      ]),
      [true, false, false, true],
    )
  })
})

describe('a request', () => {
  it('throws if its user or company is needed and missing', () => {
    const platform = ctxOf(PLATFORM_ADMIN)
    assert.throws(() => platform.companyId, { status: 403 })
    platform.session = null
    assert.throws(() => platform.user, { status: 401 })
  })

  it('with an unchanged form returns the stored record for PUT, and is processed for other methods', async () => {
    const rows = [
      route(
        'GET',
        'staff',
        [],
        endpoint(() => 'stored'),
      ),
      route(
        ['PUT', 'POST', 'DELETE'],
        'staff',
        [],
        endpoint(() => 'written'),
      ),
    ]
    const ask = async (method: string) => {
      const { req, res, session } = ctxOf(CLERK)
      const ctx = new Ctx({
        req: Object.assign(req, { method }),
        res,
        path: '/api/staff',
        body: { isUnchanged: true },
      })
      ctx.session = session
      return (await answerOf(ctx, () => dispatch([{ prefix: '/api/', routes: rows }], ctx))).body.data
    }
    assert.deepEqual(
      [await ask('PUT'), await ask('POST'), await ask('DELETE')],
      ['stored', 'written', 'written'],
    )
  })

  it('can have the approval password beside the approval object', () => {
    const approvalIn = (body: object) =>
      ctxOf(CLERK, { managerApproval: { reason: 'خطأ' }, ...body }).approval
    assert.equal(approvalIn({ txPassword: 'سر' }).password, 'سر')
    assert.equal(approvalIn({ password: 'كلمة مستخدم جديد' }).password, undefined)
  })

  it('cannot contain the flags of an internal approval', () => {
    const marks = { bypassTxPassword: true, bypassProtection: true }
    const { approval } = ctxOf(CLERK, { managerApproval: { ...marks, txPassword: ' سر ', reason: 'خطأ' } })
    assert.deepEqual(approval, { txPassword: ' سر ', reason: 'خطأ', password: 'سر', username: undefined })
    assert.deepEqual(ctxOf(CLERK, { ...marks, company_id: OTHER_COMPANY }).approval, {
      password: undefined,
      username: undefined,
    })
  })
})
