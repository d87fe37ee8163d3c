import assert from 'node:assert/strict'
import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, statfsSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { after } from 'node:test'
import type { Browser, Locator, Page } from 'playwright-core'
import { findChromium } from './chromium.ts'
import { ADMIN, TODAY } from './company.ts'
import { watchPage } from './failedPages.ts'
import { ctxOf, tokenOf } from './users.ts'
import { LONGEST_MS } from './waiting.ts'

export * from './company.ts'
export * from './users.ts'

// Stopped when the file ends. If a test started them in a hook, they would otherwise end with the hook.
const running: { stop(): Promise<void> }[] = []
after(() => Promise.all(running.map((one) => one.stop())))

export interface Answer<T = unknown> {
  status: number
  success: boolean
  message: string
  code?: string
  data: T
}

export interface TestServer {
  url: string
  process: ChildProcess
  /**
   * Calls the API by the path below /api/, on `TODAY`. The caller is the company's administrator, another user by his id,
   * or not signed in if `userId` is null.
   */
  api<T>(method: string, path: string, body?: unknown, userId?: string | null): Promise<Answer<T>>
  /** The text that the server has printed so far. */
  output(): string
  stop(): Promise<void>
}

/** Starts a server on a free port, with the home folder of this test file. It is stopped when the file ends. */
export async function startServer(env: Record<string, string> = {}): Promise<TestServer> {
  const { QORVELIUM_TEST_SERVER = 'src/server.ts' } = process.env
  const NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} ${env.NODE_OPTIONS ?? ''}`
  const child = spawn(process.execPath, [QORVELIUM_TEST_SERVER], {
    cwd: join(import.meta.dirname, '..'),
    env: { ...process.env, HOST: '127.0.0.1', PORT: '0', ...env, NODE_OPTIONS },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  }) as ChildProcessByStdio<null, Readable, Readable>
  let output = ''
  const url = await new Promise<string>((resolve, reject) => {
    const listen = (chunk: Buffer) => {
      output += chunk
      const port = /Local Workstation: http:\/\/localhost:(\d+)/.exec(output)?.[1]
      if (port) resolve(`http://127.0.0.1:${port}`)
    }
    child.stdout.on('data', listen)
    child.stderr.on('data', listen)
    child.on('exit', (code) => reject(new Error(`The server ended with ${code}:\n${output}`)))
  })
  const stop = async () => {
    if (child.exitCode !== null || child.signalCode !== null) return
    const ended = once(child, 'exit')
    // On Windows, a signal would kill the server while its databases are open.
    if (child.connected) child.send('shutdown', () => {})
    await ended
  }
  running.push({ stop })

  return {
    url,
    process: child,
    output: () => output,
    stop,
    async api<T>(method: string, path: string, body?: unknown, userId: string | null = ADMIN) {
      const response = await fetch(`${url}/api/${path}`, {
        method,
        headers: {
          'X-Client-Local-Date': TODAY,
          'X-Client-Timezone': 'Africa/Cairo',
          ...(userId ? { Authorization: `Bearer ${tokenOf(userId)}` } : {}),
          ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
      })
      return { ...((await response.json()) as Answer<T>), status: response.status }
    },
  }
}

let browser: Promise<Browser> | undefined

/** Whether the shared memory is large enough for the processes of a browser. In some containers it is not. */
function hasSharedMemory(): boolean {
  const folder = '/dev/shm'
  if (!existsSync(folder)) return false
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize > 2 ** 30
}

/** Retries, because on a busy machine the browser sometimes crashes while it starts. */
async function startBrowser(): Promise<Browser> {
  // Loaded here, because loading it takes longer than most test files, which open no page.
  const { chromium } = await import('playwright-core')
  // By default, the driver makes the processes share files on disk, which is slower.
  const ignoreDefaultArgs = hasSharedMemory() ? ['--disable-dev-shm-usage'] : []
  for (let crashes = 0; ; crashes++)
    try {
      return await chromium.launch({ ...findChromium(), ignoreDefaultArgs })
    } catch (error) {
      if (crashes === 2 || !/signal=SIG/.test(String(error))) throw error
    }
}

/** Uncaught errors in pages. They fail the file, because a test may not notice them. */
const pageErrors: string[] = []
after(() => assert.deepEqual(pageErrors, [], 'Uncaught errors in pages'))

/**
 * A request that is sent while the last route of a page is being removed may never get an answer. So a page with routes
 * gets one that is never removed.
 */
function keepOneRoute(page: Page): void {
  const { route } = page
  page.route = async (...first) => {
    page.route = route
    await page.route('http://nowhere.invalid/', (request) => request.abort())
    return page.route(...first)
  }
}

/** The difference between the clock of pages and the real time. */
const CLOCK_OFFSET_MS = Date.parse(`${TODAY}T08:00:00Z`) - Date.now()

let isSelectPatched = false

/**
 * Focuses each list before an option is selected, as users do. Pages don't redraw a focused list, so the choice cannot get
 * lost.
 */
function focusBeforeSelecting(page: Page): void {
  page.selectOption = (selector, ...choice) =>
    page
      .locator(selector)
      .first()
      .selectOption(...choice)
  if (isSelectPatched) return
  isSelectPatched = true
  const locators = Object.getPrototypeOf(page.locator('select')) as Locator
  const { selectOption } = locators
  locators.selectOption = async function (this: Locator, ...choice) {
    await this.focus()
    return selectOption.apply(this, choice)
  }
}

/** Sets the date of a page to `TODAY`. Its clock runs at the usual speed. */
function setToday(offsetMs: number): void {
  const { Date: Real, fetch } = globalThis
  const now = () => Real.now() + offsetMs
  globalThis.Date = new Proxy(Real, {
    construct: (_, given, made) => Reflect.construct(Real, given.length > 0 ? given : [now()], made),
    get: (_, member) => (member === 'now' ? now : Reflect.get(Real, member)),
  })
  // The page would warn that its clock differs from that of the server.
  globalThis.fetch = (path, init) => fetch(path, path === '/api/public/time' ? {} : init)
}

/** Extends the timeouts of a page. They are a few seconds, and a busy machine can take longer. */
function extendTimeouts(longestMs: number): void {
  const { fetch } = globalThis
  const confirmsSession = (path: unknown) => path === '/api/auth/me' || path === '/api/superadmin/me'
  globalThis.fetch = (path, init) => fetch(path, confirmsSession(path) ? { ...init, signal: null } : init)
  const limit = AbortSignal.timeout.bind(AbortSignal)
  AbortSignal.timeout = (ms) => limit(Math.max(ms, longestMs))
}

/**
 * With TEST_DELAYS=1, responses and live events reach pages after random delays. This finds tests and pages that depend on an
 * order which only a fast machine guarantees.
 */
function delayAnswersAndEvents(): void {
  const { fetch, setTimeout } = globalThis
  const randomDelay = () =>
    new Promise((over) => setTimeout(over, Math.random() * (Math.random() < 0.1 ? 1500 : 400)))
  globalThis.fetch = async (path, init) => {
    const answer = await fetch(path, init)
    if (String(path).includes('/api/')) await randomDelay()
    init?.signal?.throwIfAborted()
    return answer
  }
  const { set } = Object.getOwnPropertyDescriptor(MessagePort.prototype, 'onmessage') as PropertyDescriptor
  Object.defineProperty(MessagePort.prototype, 'onmessage', {
    set(this: MessagePort, hear: (event: MessageEvent) => void) {
      let last = Promise.resolve()
      set?.call(this, (event: MessageEvent) => {
        last = last.then(randomDelay).then(() => hear(event))
      })
    },
  })
}

/** Installed browsers would open a preview for each printout. */
function disablePrinting(): void {
  globalThis.print = () => {}
}

/** Makes the page transparent, so that the browser need not paint it. This saves a third of the time. */
function makeTransparent(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('@media screen { html { opacity: 0 } }')
  document.adoptedStyleSheets.push(sheet)
}

/** Makes the page visible in screenshots. */
function showInScreenshots(page: Page): void {
  const take = page.screenshot.bind(page)
  page.screenshot = (options) => take({ style: 'html { opacity: 1 !important }', ...options })
}

/** Stops the clock of a page. From then on, only the test advances it. */
export async function holdClock({ clock }: Page): Promise<void> {
  await clock.install()
  await clock.pauseAt(Date.now() + CLOCK_OFFSET_MS + 60_000)
}

/** Opens a page in a browser window of its own, and signs in the user if there is one. */
export async function openPage(url: string, userId?: string): Promise<Page> {
  if (!browser) {
    const launched = startBrowser()
    running.push({ stop: async () => (await launched).close() })
    browser = launched
  }
  const context = await (await browser).newContext({
    viewport: { width: 1366, height: 860 },
    locale: 'ar-EG',
    timezoneId: 'Africa/Cairo',
  })
  context.setDefaultTimeout(LONGEST_MS)
  await context.addInitScript(setToday, CLOCK_OFFSET_MS)
  if (process.env.TEST_DELAYS) await context.addInitScript(delayAnswersAndEvents)
  await context.addInitScript(extendTimeouts, LONGEST_MS)
  await context.addInitScript(disablePrinting)
  await context.addInitScript(makeTransparent)
  if (userId) {
    const { user, company } = ctxOf(userId)
    const stored = { qorvelium_user: JSON.stringify(user), qorvelium_company: JSON.stringify(company) }
    await context.addInitScript((items) => Object.assign(localStorage, items), {
      reduveroz_oveva: tokenOf(userId),
      ...stored,
    })
  }
  const page = await context.newPage()
  const { clock } = page
  const install = clock.install.bind(clock)
  clock.install = (options) => install({ time: Date.now() + CLOCK_OFFSET_MS, ...options })
  keepOneRoute(page)
  showInScreenshots(page)
  focusBeforeSelecting(page)
  watchPage(page)
  page.on('pageerror', ({ stack, message }) => pageErrors.push(stack ?? message))
  await page.goto(url)
  return page
}
