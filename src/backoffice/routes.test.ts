import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ADMIN, PLATFORM_ADMIN, startServer, tokenOf } from '../../tests/harness.ts'

it('admits only platform administrators to the back office and forbids caching', async () => {
  const server = await startServer()
  const cases: [string | undefined, number, string][] = [
    [undefined, 401, 'UNAUTHORIZED_SESSION'],
    [ADMIN, 403, 'INSUFFICIENT_PERMISSIONS'],
    [PLATFORM_ADMIN, 404, 'ENDPOINT_NOT_REGISTERED'],
  ]
  for (const [userId, status, code] of cases) {
    const answer = await fetch(`${server.url}/api/superadmin/nothing`, {
      headers: userId ? { Authorization: `Bearer ${tokenOf(userId)}` } : {},
    })
    assert.deepEqual([answer.status, (await answer.json()).code], [status, code])
    assert.match(answer.headers.get('cache-control') ?? '', /^no-store/)
  }
  assert.match(server.output(), /Unregistered endpoint requested: GET \/api\/superadmin\/nothing/)
})
