/*
 * Sends 3000 requests in turn through a front with one trivial route and times them on the
 * server's side, then starts the real server as a child process and times how long `/api/health`
 * takes to answer. Both series go to `reportTime`, and nothing runs in parallel, so the figures
 * don't disturb one another.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { Agent, createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { reportTime } from '../../tests/bench.ts'
import { CLERK } from '../../tests/company.ts'
import { tokenOf } from '../../tests/users.ts'
import { endpoint } from './endpoint.ts'
import { createFront } from './front.ts'
import { can } from './guards.ts'
import { route } from './routes.ts'

/** Measures requests from their arrival to the end of the response, on an otherwise idle server. */
async function requestTimes(): Promise<number[]> {
  const nothing = route(
    'GET',
    'nothing',
    can('sales.invoice.view'),
    endpoint(() => ({})),
  )
  const front = createFront([{ prefix: '/api/tenant/', routes: [nothing] }])
  const times: number[] = []
  const server = createServer((req, res) => {
    const start = performance.now()
    res.on('finish', () => times.push(performance.now() - start))
    front(req, res)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')

  const agent = new Agent({ keepAlive: true })
  const { port } = server.address() as AddressInfo
  const headers = { Authorization: `Bearer ${tokenOf(CLERK)}`, 'X-Client-Timezone': 'Africa/Cairo' }
  for (let i = 0; i < 3000; i++) {
    // Each request waits for the previous one, so no time includes queueing behind another
    // request.
    const [response] = await once(
      request({ port, path: '/api/tenant/nothing', agent, headers }).end(),
      'response',
    )
    if (response.statusCode !== 200) throw new Error(`The request was answered with ${response.statusCode}.`)
    // The body must be read to its end before the agent can reuse the connection.
    await once(response.resume(), 'end')
  }
  agent.destroy()
  server.close()
  // The first 1000 times are dropped as warm-up, while code is still being compiled.
  return times.slice(1000)
}

/** Measures a start of the server until its first response, with existing data. */
async function startTime(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 20_000)
  const start = performance.now()
  const server = spawn(process.execPath, ['src/server.ts'], { env: { ...process.env, PORT: String(port) } })
  while (true) {
    // Until the port is open, `fetch` rejects. That becomes `undefined`, and the loop tries again
    // after 2 ms.
    const answer = await fetch(`http://127.0.0.1:${port}/api/health`).catch(() => undefined)
    if (answer?.ok) break
    await new Promise((resolve) => setTimeout(resolve, 2))
  }
  const time = performance.now() - start
  server.kill()
  await once(server, 'exit')
  return time
}

reportTime('a request through front, session and guards', await requestTimes(), 0.3)
// The result is dropped, so that the three measured starts find warm file caches.
await startTime()
reportTime(
  'a warm start until /api/health answers',
  [await startTime(), await startTime(), await startTime()],
  1000,
)
