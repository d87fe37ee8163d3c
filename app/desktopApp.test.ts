/*
 * Tests the decisions of DesktopApp without a browser. `open` starts the program with a fake shell
 * that records calls such as `load`, `open` and `quit` in order, and the tests play the browser's
 * part by calling the window's events themselves. The servers are real HTTP servers that give one
 * fixed answer, so the program's own probes run unchanged. The address comes from environment
 * variables, which have to be set before `open` is called.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, beforeEach, describe, it } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { SERVICE } from '../src/http/otherServers.ts'
import { waitForValue, waitUntil } from '../tests/waiting.ts'
import { DesktopApp } from './desktopApp.ts'
import { desktopNetworkConfig } from './services/networkConfig.ts'
import { fakeShell, OWN_PORT } from './shell/fakeShell.ts'
import type { ChildProgram, DesktopShell } from './shell/shell.ts'

/**
 * Serves two requests at once: `service` identifies the server as this program's own, and
 * `isConfigured` answers the question about the setup status.
 */
const ANSWER = JSON.stringify({ data: { isConfigured: true, service: SERVICE } })
const server = createServer((_, res) => res.end(ANSWER)).listen(0, '127.0.0.1')
// The address is null until the server listens, so the port cannot be read earlier.
await once(server, 'listening')
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
after(() => server.close())
// Several tests change or delete this variable, and the next one has to begin with the shared
// server again.
beforeEach(() => {
  process.env.QORVELIUM_SERVER_URL = url
})

/**
 * `changes` replaces members of the fake shell. The mode is saved before the program is created,
 * and the window's events are read after the start, when the window exists.
 */
async function open({
  isHidden = false,
  mode = 'server',
  ...changes
}: Partial<DesktopShell> & { isHidden?: boolean; mode?: string } = {}) {
  const { shell, made } = fakeShell(changes)
  desktopNetworkConfig.save({ mode })
  const app = new DesktopApp(shell)
  await app.start({ isHidden })
  after(() => app.quit())
  // Returns the arguments of all calls with this name in the order in which they were made, so
  // index 0 of `load` is the first page shown.
  const callsOf = (name: string) =>
    made.calls.filter(([called]) => called === name).map(([, argument]) => argument)
  return { app, made, callsOf, events: made.window?.events }
}

/** After this time the program has noticed that its server answers. */
const PROBE_MS = 300

/** Waits for work that was started without being awaited. */
const settled = () => new Promise(setImmediate)

describe('the window', () => {
  it('opens the sign-in page of a running server without starting another one', async () => {
    const { app, callsOf } = await open({ mode: 'client' })
    assert.deepEqual([callsOf('load'), callsOf('startProgram')], [[`${url}/desktop-login`], []])
    assert.ok(app.mainWindow?.isVisible)
  })

  it('goes to the tray when closed, and quits the program if there is no tray', async () => {
    const { app, made, callsOf } = await open()
    await app.mainWindow?.hide()
    assert.deepEqual(callsOf('quit'), [])
    // Losing the icon brings the hidden window back. From then on, closing it quits the program,
    // which happens without being awaited by `hide`.
    made.tray?.iconRemoved()
    assert.ok(app.mainWindow?.isVisible, 'Without a tray icon, a hidden window could not be opened again.')
    await app.mainWindow?.hide()
    await settled()
    assert.equal(callsOf('quit').length, 1)
  })

  it('stays in the tray if the program was started automatically', async () => {
    const { app, made, callsOf } = await open({ isHidden: true })
    assert.deepEqual([app.mainWindow?.isVisible, callsOf('load')], [false, []])
    const [first] = made.tray?.items ?? []
    // The list can also contain the text `separator`, which has no `run`. The first entry is the
    // one that opens the window, and only then is a page loaded.
    if (first !== 'separator') first?.run?.()
    await settled()
    assert.deepEqual([app.mainWindow?.isVisible, callsOf('load')], [true, [`${url}/desktop-login`]])

    // The dashboard is opened by way of the sign-in page, unless a user has already signed in.
    const hidden = await open({ isHidden: true })
    // The empty entry stands for a window that has loaded nothing, so the dashboard request leads
    // to the sign-in page. After `/app/sales` has been loaded, the same request opens the
    // dashboard directly.
    for (const address of ['', `${url}/app/sales`]) {
      if (address) await hidden.app.mainWindow?.load(address)
      await hidden.app.openDashboard()
    }
    assert.deepEqual(hidden.callsOf('load'), [
      `${url}/desktop-login`,
      `${url}/app/sales`,
      `${url}/app/dashboard`,
    ])

    // Without a tray, a window that starts hidden could not be reached, so it is shown despite
    // `isHidden`.
    const noTray = { createTray: () => Promise.reject(new Error('no place')) }
    assert.ok((await open({ isHidden: true, ...noTray })).app.mainWindow?.isVisible)
  })

  it('shows a fallback page if a page cannot be loaded', async () => {
    // The quote and the tag in the address would break out of an attribute if the fallback page
    // did not escape them.
    const failure = { address: `${url}/app?a="><script>`, reason: 'ERR_CONNECTION_REFUSED', isAborted: false }
    const client = await open({ mode: 'client' })
    // An aborted load is no failure. It adds no page, which is why the fallback is found at index
    // 1, directly after the sign-in page.
    client.events?.loadFailed({ ...failure, isAborted: true })
    client.events?.loadFailed(failure)
    assert.match(String(client.callsOf('load')[1]), /^file:.*\/public\/lan-disconnected\.html$/)
    // If the fallback page itself fails, it must not be loaded again, or the failures would repeat
    // without end.
    client.events?.loadFailed({ ...failure, address: String(client.callsOf('load')[1]) })
    assert.equal(client.callsOf('load').length, 2)
    // A computer that has left the network does not refuse connections, so a reload has to test for it.
    process.env.QORVELIUM_SERVER_URL = 'http://127.0.0.1:9'
    const lost = await open({ mode: 'client' })
    await lost.app.reload()
    assert.match(String(lost.callsOf('load').at(-1)), /lan-disconnected/)
    process.env.QORVELIUM_SERVER_URL = url

    const own = await open()
    own.events?.loadFailed(failure)
    const page = decodeURIComponent(String(own.callsOf('load')[1]))
    assert.match(page, /جاري الاتصال بنظام VUVIDAZUR AZE/)
    assert.ok(!page.includes('<script>'))
  })
})

it('reports that another program holds its port, and continues once the port is free', async (test) => {
  const stranger = createServer((_, res) => res.end('<h1>Hello</h1>')).listen(0, 'localhost')
  await once(stranger, 'listening')
  test.after(() => {
    stranger.close().closeAllConnections()
    delete process.env.PORT
  })
  const { port } = stranger.address() as AddressInfo
  // Without this variable the address is formed from `PORT` with the host `localhost`, which is
  // why both servers listen on that name.
  delete process.env.QORVELIUM_SERVER_URL
  process.env.PORT = String(port)
  const { app, callsOf } = await open()
  assert.equal(app.serverUrl, `http://localhost:${port}`)
  assert.equal(callsOf('startProgram').length, 0)
  const [page = '', ...others] = callsOf('load').map((address) => decodeURIComponent(String(address)))
  // The `s` flag lets the dot match the line breaks of the page.
  assert.match(page, new RegExp(`^data:.*يعمل برنامج آخر على المنفذ <bdi dir="ltr">${port}<`, 's'))
  assert.deepEqual(others, [])

  // The program tries again every few seconds.
  await new Promise((closed) => stranger.close(closed).closeAllConnections())
  // Takes over the same port, now with the expected answer. The program has to notice this by
  // itself, since no event is sent to it.
  const own = createServer((_, res) => res.end(ANSWER)).listen(Number(port), 'localhost')
  test.after(() => own.close().closeAllConnections())
  await waitForValue(() => callsOf('load').at(-1), `${app.serverUrl}/desktop-login`)
})

it('restarts a stopped server, never runs two of them, and stops its server before quitting', async () => {
  const ownServer = createServer((_, res) => res.end(ANSWER))
  const close = () => new Promise((closed) => ownServer.close(closed).closeAllConnections())
  process.env.QORVELIUM_SERVER_URL = `http://127.0.0.1:${OWN_PORT}`
  after(close)

  const started: ChildProgram[] = []
  const ended: string[] = []
  const { app, events } = await open({
    startProgram(program) {
      started.push(program)
      ownServer.listen(OWN_PORT, '127.0.0.1')
      return { stop: async () => void ended.push('server') }
    },
    close: async () => void ended.push('window'),
    quit: () => void ended.push('program'),
  })
  const failure = { address: app.serverUrl, reason: 'ERR_CONNECTION_REFUSED', isAborted: false }
  // Waits for the call and for the open port, because `listen` takes effect later than the count.
  const untilStarted = async (count: number) => {
    while (started.length < count || !ownServer.listening) await pause(10)
  }

  await close()
  // An exit code of null is not 0, so it counts as a crash and causes a restart. The failed page
  // asks for a server at the same moment, and both requests have to share one start.
  started[0]?.ended(null)
  events?.loadFailed(failure)
  await untilStarted(2)
  // Lets the second start finish. Otherwise the next request would join it instead of starting a
  // third server.
  await pause(PROBE_MS)
  await close()
  // Code 0 causes no restart, but it clears the ended process. Only the failed page then asks for
  // a new server, which makes three starts in all.
  started[1]?.ended(0)
  events?.loadFailed(failure)
  await untilStarted(3)
  assert.equal(started.length, 3)
  await app.quit()
  assert.deepEqual(ended, ['window', 'server', 'program'])
})

it('starts a server after the window to which it belonged has been closed', async (test) => {
  // Only `setInterval` is replaced, so the test can trigger the regular check at once while the
  // pauses between probes still take real time.
  test.mock.timers.enable({ apis: ['setInterval'] })
  const server = createServer((_, res) => res.end(ANSWER)).listen(OWN_PORT, '127.0.0.1')
  const close = () => new Promise((closed) => server.close(closed).closeAllConnections())
  test.after(close)
  process.env.QORVELIUM_SERVER_URL = `http://127.0.0.1:${OWN_PORT}`
  const { callsOf } = await open({
    startProgram() {
      server.listen(OWN_PORT, '127.0.0.1')
      return { stop: async () => {} }
    },
  })
  // This server was not started by the program, so no exit is reported. Only the regular check can
  // discover that it is gone.
  await close()
  test.mock.timers.tick(5000)
  await waitUntil(() => server.listening)
  assert.equal(callsOf('load').length, 1, 'The page was loaded again and lost its typed input.')
})

it('starts no other server when it quits while its own is too busy to answer', async (test) => {
  test.mock.timers.enable({ apis: ['setInterval'] })
  let isBusy = false
  // While busy, the server accepts a request and leaves it open, which keeps the program's probe
  // waiting.
  const server = createServer((_, res) => isBusy || res.end(ANSWER))
  const close = () => new Promise<void>((closed) => server.close(() => closed()).closeAllConnections())
  test.after(close)
  process.env.QORVELIUM_SERVER_URL = `http://127.0.0.1:${OWN_PORT}`
  let starts = 0
  const { app } = await open({
    startProgram() {
      // The error is caught and logged by `#start`, so it cannot fail the test. The count, raised
      // before the throw, does that.
      if (++starts > 1) throw new Error('It would outlive the program.')
      server.listen(OWN_PORT, '127.0.0.1')
      return { stop: close }
    },
  })
  isBusy = true
  // Registered before the tick so that the request is not missed. Quitting must begin while the
  // probe is waiting: stopping the server then makes the probe fail, which would normally lead to
  // a new start.
  const asked = once(server, 'request')
  test.mock.timers.tick(5000)
  await asked
  await app.quit()
  await pause(PROBE_MS)
  assert.equal(starts, 1)
})

it('quits even if the browser no longer answers', async (test) => {
  test.mock.timers.enable({ apis: ['setTimeout'] })
  const { app, callsOf } = await open({ close: () => new Promise(() => {}) })
  const ended = app.quit()
  // Nine simulated seconds must pass without an exit, and the tenth must bring it. `settled` lets
  // waiting promises continue between the ticks, so that they can set further timers.
  for (let seconds = 0; seconds < 10; seconds++) {
    assert.equal(callsOf('quit').length, 0)
    test.mock.timers.tick(1000)
    await settled()
  }
  await ended
  assert.equal(callsOf('quit').length, 1)
})

it('keeps pages on their server, and opens only web addresses outside', async () => {
  const { app, callsOf, events } = await open()
  const { port } = new URL(url)
  const addresses = [
    `${url}/app`,
    'https://other.example/a',
    `http://localhost:${port}/app`,
    'file:///etc/passwd',
  ]
  assert.deepEqual(
    addresses.map((address) => events?.mayNavigate(address)),
    [true, false, false, false],
  )
  for (const address of ['javascript:alert(1)', 'file:///etc', 'no address', '', 7]) app.openExternal(address)
  events?.newWindow('https://third.example/')
  // The first two entries come from the refused navigations above, which were passed on to the
  // browser outside. The `file:` address and the five values given to `openExternal` leave no
  // trace.
  assert.deepEqual(callsOf('open'), [
    'https://other.example/a',
    `http://localhost:${port}/app`,
    'https://third.example/',
  ])

  // A path gets its missing slash, and an address on the server keeps its query and fragment.
  // Another origin, an address that cannot be parsed and an empty text load nothing.
  for (const target of ['app/dashboard', `${url}/b?c=1#d`, 'https://other.example/b', 'http://[', ''])
    await app.loadUrl(target)
  assert.deepEqual(callsOf('load').slice(1), [`${url}/app/dashboard`, `${url}/b?c=1#d`])
})

it('answers a failed call in the form that the called member defines', async () => {
  const { events } = await open()
  const call = (member: string, ...args: unknown[]) => Promise.resolve(events?.called(member, args))
  // The path names this test file, so it exists but is not a folder.
  assert.deepEqual(await call('openDataFolder', import.meta.filename), {
    success: false,
    error: 'المجلد غير موجود',
  })
  // A blank company address is not an error: the call succeeds and reports that nothing was saved.
  assert.deepEqual(await call('saveRememberedIdentity', { companyEmail: ' ', rememberMe: true }), {
    success: true,
    saved: false,
  })
  assert.deepEqual(await call('localDbQuery', 'get', 'SELECT COUNT(*) AS n FROM customers', []), { n: 0 })
  await assert.rejects(
    call('localDbQuery', 'all', 'DELETE FROM accounts', []),
    /Only single-statement SELECT/,
  )
  // Every object inherits a `constructor`, so this name would be found if members were looked up
  // as properties.
  await assert.rejects(call('constructor'), /knows no "constructor"/)
})
