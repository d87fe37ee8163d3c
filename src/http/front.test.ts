/*
 * Checks over real connections how the server treats headers, static files, request bodies, API
 * routes, the public time and a failed start. One server is started before the tests and shared by
 * them, so a test that crashed it would also fail those that follow. Requests go through
 * `server.api` for JSON calls, through `send` where the exact path or raw headers matter, and
 * through plain sockets where HTTP itself is bent. Limits are mostly tested in pairs, with the
 * largest accepted value next to the first refused one.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingMessage, request } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { Readable } from 'node:stream'
import { before, describe, it } from 'node:test'
import { CLERK, OTHER_ADMIN, startServer, type TestServer, tokenOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { parseRequestBody } from './body.ts'

let server: TestServer
before(async () => {
  server = await startServer()
})

/** Sends a request with its path unchanged, which `fetch` would normalize. */
function send(
  path: string,
  headers = {},
  method = 'GET',
): Promise<{ status?: number; headers: Headers; text: string }> {
  // Resolves with any status, including errors, and rejects only if the connection fails. The
  // tests can therefore compare refusals like ordinary responses.
  return new Promise((resolve, reject) => {
    const { hostname, port } = new URL(server.url)
    request({ hostname, port, path, method, headers }, (response) => {
      let text = ''
      response.setEncoding('utf8')
      response.on('data', (chunk) => {
        text += chunk
      })
      response.on('end', () =>
        resolve({
          status: response.statusCode,
          headers: new Headers(response.headers as Record<string, string>),
          text,
        }),
      )
    })
      .on('error', reject)
      .end()
  })
}

describe('headers', () => {
  it('allow requests from other origins, but with cookies only from own pages', async () => {
    const own = await send('/api/health', { Origin: server.url })
    assert.equal(own.headers.get('access-control-allow-origin'), server.url)
    assert.equal(own.headers.get('access-control-allow-credentials'), 'true')

    // The port is part of an origin, so a page from another port on the same host counts as
    // foreign.
    const neighbour = 'http://127.0.0.1:5999'
    const other = await send('/api/health', { Origin: neighbour })
    assert.equal(other.headers.get('access-control-allow-origin'), neighbour)
    assert.equal(other.headers.get('access-control-allow-credentials'), null)
    assert.equal((await send('/api/health')).headers.get('access-control-allow-origin'), '*')

    const cookie = { Cookie: `reduveroz_oveva=${tokenOf(CLERK)}` }
    // The same cookie is sent without an origin, from an own page and from a foreign one. The last
    // gets 401, as if no cookie had been sent, while the request itself is still answered.
    const statuses = [{}, { Origin: server.url }, { Origin: neighbour }].map(
      async (from) => (await send('/api/auth/me', { ...cookie, ...from })).status,
    )
    assert.deepEqual(await Promise.all(statuses), [200, 200, 401])
  })

  it('answer OPTIONS requests, and require HTTPS only for requests that use it', async () => {
    const options = await send('/api/anything', {}, 'OPTIONS')
    assert.deepEqual([options.status, options.text], [204, ''])
    assert.match(options.headers.get('access-control-allow-headers') ?? '', /^Content-Type, Authorization, /)
    assert.equal(options.headers.get('strict-transport-security'), null)
    // The server itself speaks plain HTTP here. The forwarded header stands for a proxy that has
    // received the request over HTTPS.
    const encrypted = await send('/', { 'X-Forwarded-Proto': 'https' })
    assert.equal(encrypted.headers.get('strict-transport-security'), 'max-age=31536000; includeSubDomains')
  })
})

describe('pages and files', () => {
  it('sends pages uncached, and fonts with their content type', async () => {
    const page = await send('/')
    assert.equal(page.headers.get('content-type'), 'text/html; charset=utf-8')
    assert.match(page.headers.get('cache-control') ?? '', /^no-store/)
    const font = await send('/fonts/cairo-arabic-wght-normal.woff2')
    assert.deepEqual([font.status, font.headers.get('content-type')], [200, 'font/woff2'])
    assert.equal(font.headers.get('cache-control'), null)
  })

  it('sends scripts, fonts and images again only if they have changed', async () => {
    for (const path of ['/js/app.css', '/fonts/cairo-arabic-wght-normal.woff2', '/assets/icons.svg']) {
      const tag = (await send(path)).headers.get('etag') ?? ''
      // The current tag yields 304 without a body, and an outdated one yields 200 with the
      // content.
      const answers = await Promise.all([tag, '"older"'].map((held) => send(path, { 'If-None-Match': held })))
      assert.deepEqual(
        answers.map(({ status, text }) => [status, text !== '']),
        [
          [304, false],
          [200, true],
        ],
      )
    }
  })

  // Besides unknown names and bare directories, these paths try to leave the public folder,
  // plainly or with encoded dots and slashes. `%00` decodes to a null character, and `%E0%A4%A` is
  // an incomplete escape that makes `decodeURIComponent` throw. All must end in the ordinary 404
  // page, not in an error or a file.
  const missing = [
    '/nothing-here',
    '/api',
    '/kit',
    '/css',
    '/../package.json',
    '/%2e%2e/package.json',
    '/css/..%2f..%2fpackage.json',
    '/%00',
    '/%E0%A4%A',
    '//package.json',
  ]
  for (const path of missing) {
    it(`sends the 404 page for ${path}`, async () => {
      const { status, headers, text } = await send(path)
      assert.deepEqual([status, headers.get('content-type')], [404, 'text/html; charset=utf-8'])
      assert.ok(text.includes('<title>404 Not Found - VUVIDAZUR AZE</title>'))
    })
  }
})

describe('request bodies', () => {
  it('over 10 MiB close the connection, and the server continues', async () => {
    // The text alone fills the 10 MiB, so the JSON around it takes the body over the limit.
    const body = { text: 'x'.repeat(10 * 1024 * 1024) }
    await assert.rejects(server.api('POST', 'public/time', body))
    assert.equal((await server.api('GET', 'health')).status, 200)
  })

  it('are limited without a session, and longer ones are answered with the request to sign in', async () => {
    // The same 100,000 characters get 401 without a session, but with one they pass the size check
    // and reach routing, which answers 404 because nothing accepts this POST.
    const body = { text: 'x'.repeat(100_000) }
    for (const path of ['auth/register', 'tenant/customers']) {
      const { status, code } = await server.api('POST', path, body, null)
      assert.deepEqual([status, code], [401, 'UNAUTHORIZED_SESSION'])
    }
    await assert.rejects(server.api('POST', 'tenant/customers', { text: 'x'.repeat(10 * 1024 * 1024) }, null))
    assert.equal((await server.api('POST', 'public/time', body)).status, 404)
  })

  it('with too much nesting or too many values are refused', async () => {
    // Calls the parser directly with a stream in place of a request. The bodies are pure ASCII, so
    // `body.length` equals their size in bytes and the size limit is met exactly but not exceeded.
    const read = (body: string) =>
      parseRequestBody(Readable.from([Buffer.from(body)]) as IncomingMessage, {
        maxBytes: body.length,
        timeoutMs: 60_000,
      })
    const nested = (depth: number) => `${'['.repeat(depth)}${']'.repeat(depth)}`
    // Nesting that is too deep yields an empty object instead of an error: 101 levels give `{}`,
    // 100 are parsed.
    assert.deepEqual(await read(nested(101)), {})
    assert.deepEqual(await read(nested(100)), JSON.parse(nested(100)))
    // The text holds 400 opening brackets, along with quotes and backslashes, and ends in a
    // backslash. A depth check that counted brackets inside strings, or took the final escaped
    // backslash for an escape of the closing quote, would refuse this flat body.
    const marks = JSON.stringify({ text: `${'["\\{'.repeat(200)}\\` })
    assert.deepEqual(await read(marks), JSON.parse(marks))

    // The values consist of JSON punctuation, so a count that looked inside strings would exceed
    // the limit long before 1000 fields.
    const fields = (count: number) =>
      JSON.stringify(Object.fromEntries(Array.from({ length: count }, (_, i) => [`f${i}`, ',:{'])))
    const list = (count: number) => Array(count).fill({ a: [1], b: 2 })
    // A list inside a field has a lower limit than one that is the whole body: 5001 items are
    // refused here, while 48,000 pass at the top level.
    const document = (count: number) => JSON.stringify({ items: list(count) })
    for (const body of [fields(1000), JSON.stringify(list(48_000)), document(5000)])
      assert.deepEqual(await read(body), JSON.parse(body))
    for (const body of [fields(1001), JSON.stringify(list(52_000)), document(5001)]) {
      await assert.rejects(read(body), { code: 'TOO_MUCH_AT_ONCE' })
      // The same bodies also go through the server, where the refusal becomes a 413 whose message
      // tells the user to split the data.
      const { status, message } = await server.api('POST', 'tenant/customers', JSON.parse(body))
      assert.deepEqual([status, /قسّمه/.test(message)], [413, true])
    }
  })

  it('are refused if a text is too long for lists', async () => {
    const add = (address: string) => server.api('POST', 'tenant/customers', { name: 'شركة الأمل', address })
    // Each of these letters takes two bytes in UTF-8, so accepting 10,000 of them shows that
    // characters are counted, not bytes.
    const kept = await add('س'.repeat(10_000))
    const refused = await add('س'.repeat(10_001))
    assert.deepEqual([kept.status, refused.status], [201, 400])
    assert.match(refused.message, /العنوان.*أطول من/)
  })

  it('are only accepted from own pages and from programs, also without a session', async () => {
    // Browsers send `text/plain` to other origins without a preflight, so the server has to refuse
    // such a POST by its origin. A 400 means that the request got past this check and failed on
    // its content.
    const statusFrom = async (headers: object) =>
      (await send('/api/auth/register', { ...headers, 'Content-Type': 'text/plain' }, 'POST')).status
    assert.equal(await statusFrom({ Origin: 'https://elsewhere.example' }), 403)
    // Browsers send the origin `null` for pages without one of their own, such as sandboxed
    // frames.
    assert.equal(await statusFrom({ Origin: 'null' }), 403)
    assert.deepEqual([await statusFrom({}), await statusFrom({ Origin: server.url })], [400, 400])
  })

  it('are processed one by one per connection, and pipelining many requests closes it', async () => {
    // Writes all requests at once and returns how many responses arrived before the connection
    // closed.
    const asked = async (request: string, count: number) => {
      const { hostname, port } = new URL(server.url)
      // Closing a connection whose requests are not all read resets it.
      const socket = connect(Number(port), hostname).on('error', () => {})
      let text = ''
      const answers = () => text.match(/HTTP\/1.1 \d/g)?.length ?? 0
      socket.setEncoding('utf8').on('data', (part) => {
        text += part
        // With all responses in, the test closes the connection itself, since keep-alive would
        // leave it open. If the server closes it earlier, the count stays lower.
        if (answers() === count) socket.destroy()
      })
      socket.write(request.repeat(count))
      await new Promise((closed) => socket.on('close', closed))
      return answers()
    }
    for (const request of [
      'GET /api/health HTTP/1.1\r\nHost: x\r\n\r\n',
      'POST /api/health HTTP/1.1\r\nHost: x\r\nContent-Length: 2\r\n\r\n{}',
    ]) {
      assert.equal(await asked(request, 2), 2)
      // Of 1000 requests at most two may be answered before the connection ends.
      assert.ok((await asked(request, 1000)) < 3, request)
    }
  })

  it('that are incomplete are not processed', async () => {
    const reader = createServer().listen(0, '127.0.0.1')
    await once(reader, 'listening')
    const socket = connect((reader.address() as AddressInfo).port, '127.0.0.1')
    // Announces 50 bytes but sends 8, so the parser is still waiting when the connection breaks.
    socket.write('POST / HTTP/1.1\r\nHost: x\r\nContent-Length: 50\r\n\r\n{"half":')
    const [req] = await once(reader, 'request')
    const body = parseRequestBody(req, { maxBytes: 100, timeoutMs: 60_000 })
    socket.destroy()
    reader.close()
    // `undefined` sets a broken body apart from the `{}` that overly deep nesting yields.
    assert.equal(await body, undefined)
  })
})

describe('the API', () => {
  it('names an unknown route in its response', async () => {
    const { status, message, code } = await server.api('POST', 'nothing-here')
    assert.deepEqual(
      [status, message, code],
      [404, 'API route [POST /api/nothing-here] not found.', undefined],
    )
    const tenant = await server.api('GET', 'tenant/nothing-here')
    assert.deepEqual([tenant.status, tenant.message], [404, 'Tenant API endpoint not found.'])
  })

  it('identifies the user of a session', async () => {
    type Me = {
      user: { id: string; password_hash?: string }
      company: { name: string }
      permissions: string[]
    }
    const { data } = await server.api<Me>('GET', 'auth/me', undefined, CLERK)
    assert.equal(data.user.id, CLERK)
    assert.equal(data.user.password_hash, undefined)
    assert.equal(data.company.name, 'شركة النيل للتجارة والتوزيع')
    assert.ok(data.permissions.includes('sales.invoice.create'))
    // The pair shows that the list reflects the clerk's own rights: invoices may be created, but
    // journals not posted.
    assert.ok(!data.permissions.includes('accounting.journal.post'))
    assert.equal((await server.api('GET', 'auth/me', undefined, null)).status, 401)
  })
})

describe('the public time', () => {
  type Time = { clientTimezone: string; drift: { isDriftExceeded: boolean; warning: string } | null }
  const time = async (headers: Record<string, string>): Promise<Time> =>
    JSON.parse((await send('/api/public/time', headers)).text).data

  it('uses the time zone of the client, or that of the company for its users', async () => {
    // Windows names such as this one must come back as IANA names, here `Asia/Riyadh`.
    db.run("UPDATE companies SET timezone = 'Arab Standard Time' WHERE id = 'comp_delta'")
    const user = { Authorization: `Bearer ${tokenOf(OTHER_ADMIN)}` }
    assert.equal((await time({})).clientTimezone, 'Africa/Cairo')
    assert.equal((await time({ 'X-Client-Timezone': 'Tokyo Standard Time' })).clientTimezone, 'Asia/Tokyo')
    // The header says Tokyo, but for a signed-in user the company's zone wins.
    assert.equal((await time({ 'X-Client-Timezone': 'Asia/Tokyo', ...user })).clientTimezone, 'Asia/Riyadh')
  })

  it('reports a wrong clock', async () => {
    assert.equal((await time({})).drift, null)
    // 600,000 ms are 10 minutes, the number the warning has to contain. The spaces in the pattern
    // keep it from matching within a longer number.
    const ahead = new Date(Date.now() + 600_000).toISOString()
    const { drift } = await time({ 'X-Client-Device-Time': ahead })
    assert.equal(drift?.isDriftExceeded, true)
    assert.match(drift?.warning ?? '', / 10 /)
  })
})

describe('a server without a usable port', () => {
  it('logs the reason and ends', async () => {
    const { port } = new URL(server.url)
    // The first port is held by the running server, and the second lies above 65535, the highest
    // possible one.
    for (const [PORT, reason] of [
      [port, `Port ${port} is already occupied`],
      ['70000', 'Server error:'],
    ] as const) {
      await assert.rejects(startServer({ PORT }), ({ message }: Error) => {
        assert.match(message, /^The server ended with 1:/)
        // The log must give the reason without a stack trace, whose lines would start with an
        // indented `at`.
        assert.doesNotMatch(message, /\n +at /)
        // `assert.rejects` passes only if this function returns true, so a missing reason fails
        // the test.
        return message.includes(`[FATAL] ${reason}`)
      })
    }
  })
})
