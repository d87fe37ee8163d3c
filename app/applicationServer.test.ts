/*
 * Checks when ApplicationServer waits, starts a server or gives up. The tests use real sockets on
 * this computer, while a fake shell takes the place of the child process, so the test decides when
 * that process begins and ends. A limit of 0 ms rules out the timed wait, which leaves only the
 * running process or a single test of the port to decide the result.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createServer as createTcpServer } from 'node:net'
import { join } from 'node:path'
import { it } from 'node:test'
import { SERVICE } from '../src/http/otherServers.ts'
import { ApplicationServer } from './applicationServer.ts'
import { fakeShell, OWN_PORT } from './shell/fakeShell.ts'
import type { ChildProgram } from './shell/shell.ts'

it('waits for its own server as long as that process runs, and no longer', async () => {
  const ownServer = createServer((_, res) => res.end(JSON.stringify({ data: { service: SERVICE } })))
  const serverUrl = `http://127.0.0.1:${OWN_PORT}`
  // Resolves once `#start` has called the shell. `root` below has to be the real program folder,
  // because `#start` returns early if it finds no `src/server.ts`, and this promise would then
  // stay pending.
  const { promise: hasBegun, resolve: begin } = Promise.withResolvers<ChildProgram>()
  const { shell } = fakeShell({
    startProgram(program) {
      begin(program)
      return { stop: async () => {} }
    },
  })
  const server = new ApplicationServer({
    shell,
    root: join(import.meta.dirname, '..'),
    serverUrl: () => serverUrl,
    centralApiUrl: () => '',
    isClient: () => false,
    isQuitting: () => false,
  })
  const isReady = server.ensureServerRunning(serverUrl)
  const program = await hasBegun
  const isStillAwaited = server.waitForServerReady(serverUrl, 0)
  ownServer.listen(OWN_PORT, '127.0.0.1')
  assert.deepEqual([await isStillAwaited, await isReady], [true, true])

  await new Promise((closed) => ownServer.close(closed).closeAllConnections())
  // Exit code 0 clears the process without a restart, so the next wait with a limit of 0 ms ends
  // at once.
  program.ended(0)
  assert.equal(await server.waitForServerReady(serverUrl, 0), false)
})

it('reports the port as taken while another program holds it without answering', async () => {
  const silentProgram = createTcpServer((socket) => socket.resume()).listen(0)
  await once(silentProgram, 'listening')
  const { port } = silentProgram.address() as AddressInfo
  const serverUrl = `http://127.0.0.1:${port}`
  const { shell, made } = fakeShell({})
  const begin = (isClient: boolean) =>
    new ApplicationServer({
      shell,
      root: join(import.meta.dirname, '..'),
      serverUrl: () => serverUrl,
      centralApiUrl: () => '',
      isClient: () => isClient,
      isQuitting: () => false,
    })
  const server = begin(false)
  const client = begin(true)
  // Without time to wait, the probe loop is skipped and the port test alone sets `isPortTaken`.
  // For a client it stays false, since a client starts no server.
  for (const one of [server, client]) assert.equal(await one.waitForServerReady(serverUrl, 0), false)
  assert.deepEqual([server.isPortTaken, client.isPortTaken], [true, false])
  assert.equal(await server.ensureServerRunning(serverUrl), false)
  assert.ok(server.isPortTaken)
  assert.deepEqual(made.calls, [], 'Must not start a server whose port is taken.')

  await new Promise((closed) => silentProgram.close(closed))
  await server.waitForServerReady(serverUrl, 0)
  assert.equal(server.isPortTaken, false)
})
