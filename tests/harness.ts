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

// A server or a browser that a test starts in a hook would end with the hook, so the file ends them all.
const running: { stop(): Promise<void> }[] = []
after(() => Promise.all(running.map((one) => one.stop())))

/** The answer of the API, with whatever envelope came. */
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
  /** A call to the API on `TODAY`, by its path below /api/, signed in as the company's administrator or as `userId`. */
  api<T>(method: string, path: string, body?: unknown, userId?: string | null): Promise<Answer<T>>
  /** All that the server has printed so far. */
  output(): string
  stop(): Promise<void>
}

/** Starts a real server on this test's home and a free port; it ends with the test file. */
export async function startServer(env: Record<string, string> = {}): Promise<TestServer> {
  const child = spawn(process.execPath, ['src/server.ts'], {
    cwd: join(import.meta.dirname, '..'),
    env: { ...process.env, HOST: '127.0.0.1', PORT: '0', ...env },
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
    // On Windows a signal would end it on the spot, with its databases open.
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

/** Whether there is room in memory for what the processes of a browser share, which some containers lack. */
function hasSharedMemory(): boolean {
  const folder = '/dev/shm'
  if (!existsSync(folder)) return false
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize > 2 ** 30
}

/** On a busy machine a browser crashes now and then before it has begun. */
async function startBrowser(): Promise<Browser> {
  // Loaded here, since most test files open no page, and it takes longer than they do.
  const { chromium } = await import('playwright-core')
  // By itself the driver has them share files on the disk, which takes longer.
  const ignoreDefaultArgs = hasSharedMemory() ? ['--disable-dev-shm-usage'] : []
  for (let crashes = 0; ; crashes++)
    try {
      return await chromium.launch({ ...findChromium(), ignoreDefaultArgs })
    } catch (error) {
      if (crashes === 2 || !/signal=SIG/.test(String(error))) throw error
    }
}

/** What has failed in the pages of a file and was caught nowhere. A test would only see that something is missing. */
const faults: string[] = []
after(() => assert.deepEqual(faults, [], 'A page has failed.'))

/**
 * A request that a page sends while its last route is taken off may stay without an answer. So a page with routes gets
 * one that stays.
 */
function keepRouting(page: Page): void {
  const { route } = page
  page.route = async (...first) => {
    page.route = route
    await page.route('http://nowhere.invalid/', (request) => request.abort())
    return page.route(...first)
  }
}

/** How far pages are ahead of the real time. */
const AHEAD_MS = Date.parse(`${TODAY}T08:00:00Z`) - Date.now()

let isFocusing = false

/** Whoever chooses from a list has come to it first, and a page draws nothing anew over what has been chosen there. */
function focusLists(page: Page): void {
  page.selectOption = (selector, ...choice) =>
    page
      .locator(selector)
      .first()
      .selectOption(...choice)
  if (isFocusing) return
  isFocusing = true
  const locators = Object.getPrototypeOf(page.locator('select')) as Locator
  const { selectOption } = locators
  locators.selectOption = async function (this: Locator, ...choice) {
    await this.focus()
    return selectOption.apply(this, choice)
  }
}

/** Has a page take it for `TODAY`, on which the hours go by as usual. */
function moveClock(aheadMs: number): void {
  const { Date: Real, fetch } = globalThis
  const now = () => Real.now() + aheadMs
  globalThis.Date = new Proxy(Real, {
    construct: (_, given, made) => Reflect.construct(Real, given.length > 0 ? given : [now()], made),
    get: (_, member) => (member === 'now' ? now : Reflect.get(Real, member)),
  })
  // The server would warn of a clock that is wrong.
  globalThis.fetch = (path, init) => fetch(path, path === '/api/public/time' ? {} : init)
}

/** A page gives up after some seconds without an answer, which a machine that is busy with many of them may need. */
function waitForAnswers(longestMs: number): void {
  const { fetch } = globalThis
  const confirmsSession = (path: unknown) => path === '/api/auth/me' || path === '/api/superadmin/me'
  globalThis.fetch = (path, init) => fetch(path, confirmsSession(path) ? { ...init, signal: null } : init)
  const limit = AbortSignal.timeout.bind(AbortSignal)
  AbortSignal.timeout = (ms) => limit(Math.max(ms, longestMs))
}

/**
 * With TEST_DELAYS=1 each answer and each live event reaches its page a chance moment later. Whoever counts on an order that
 * only a quick machine keeps then fails.
 */
function delayNews(): void {
  const { fetch, setTimeout } = globalThis
  const aMoment = () =>
    new Promise((over) => setTimeout(over, Math.random() * (Math.random() < 0.1 ? 1500 : 400)))
  globalThis.fetch = async (path, init) => {
    const answer = await fetch(path, init)
    if (String(path).includes('/api/')) await aMoment()
    init?.signal?.throwIfAborted()
    return answer
  }
  const { set } = Object.getOwnPropertyDescriptor(MessagePort.prototype, 'onmessage') as PropertyDescriptor
  Object.defineProperty(MessagePort.prototype, 'onmessage', {
    set(this: MessagePort, hear: (event: MessageEvent) => void) {
      let last = Promise.resolve()
      set?.call(this, (event: MessageEvent) => {
        last = last.then(aMoment).then(() => hear(event))
      })
    },
  })
}

/** The packaged browser prints nothing; an installed one would open its preview for every paper. */
function printNothing(): void {
  globalThis.print = () => {}
}

/** Leaves a page undrawn on screen, which saves a third of its time. All that it shows can be read and pressed as before. */
function leaveUndrawn(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('@media screen { html { opacity: 0 } }')
  document.adoptedStyleSheets.push(sheet)
}

/** Whoever takes a picture gets the page as users see it. */
function drawForPictures(page: Page): void {
  const take = page.screenshot.bind(page)
  page.screenshot = (options) => take({ style: 'html { opacity: 1 !important }', ...options })
}

/** From now on time passes on a page only as far as a test lets it, however long the machine takes. */
export async function holdClock({ clock }: Page): Promise<void> {
  await clock.install()
  await clock.pauseAt(Date.now() + AHEAD_MS + 60_000)
}

/** A page in a real browser, as large as the screens that pages are made for, and signed in if a user is named. */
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
  await context.addInitScript(moveClock, AHEAD_MS)
  if (process.env.TEST_DELAYS) await context.addInitScript(delayNews)
  await context.addInitScript(waitForAnswers, LONGEST_MS)
  await context.addInitScript(printNothing)
  await context.addInitScript(leaveUndrawn)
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
  clock.install = (options) => install({ time: Date.now() + AHEAD_MS, ...options })
  keepRouting(page)
  drawForPictures(page)
  focusLists(page)
  watchPage(page)
  page.on('pageerror', ({ stack, message }) => faults.push(stack ?? message))
  await page.goto(url)
  return page
}
