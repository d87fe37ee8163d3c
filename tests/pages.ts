/** Pages for tests. All tests of a file share one browser. */
import assert from 'node:assert/strict'
import { existsSync, statfsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { after, afterEach, beforeEach, type SuiteContext, type TestContext } from 'node:test'
import type { Browser, Disposable, Locator, Page } from 'playwright-core'
import { findChromium } from './chromium.ts'
import { TODAY } from './company.ts'
import { forgetPage, watchPage } from './failedPages.ts'
import { ctxOf, tokenOf } from './users.ts'
import { LONGEST_MS } from './waiting.ts'

let browser: Promise<Browser> | undefined
after(async () => (await browser)?.close())

/** Whether the shared memory is large enough for the processes of a browser. In some containers it is not. */
function hasSharedMemory(): boolean {
  const folder = '/dev/shm'
  if (!existsSync(folder)) return false
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize > 2 ** 30
}

/** Retries, because on a busy machine the browser sometimes crashes while it starts. */
async function startBrowser(): Promise<Browser> {
  // Loaded here, because loading it takes longer than most test files, which open no page. `import` would read it twice.
  const { chromium }: typeof import('playwright-core') = createRequire(import.meta.url)('playwright-core')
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
export const assertNoPageErrors = () => assert.deepEqual(pageErrors, [], 'Uncaught errors in pages')

/**
 * A request that is sent while the last route of a page is being removed may never get an answer. So a page with routes
 * gets one that is never removed.
 */
function keepOneRoute(page: Page): void {
  page.route = async (...first) => {
    Reflect.deleteProperty(page, 'route')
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

/** Moves the clock of a page, which goes on running at the usual speed. */
function moveClock(offsetMs: number): void {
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
  globalThis.fetch = (path, init) => fetch(path, path === '/api/auth/me' ? { ...init, signal: null } : init)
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

const VIEWPORT = { width: 1366, height: 860 }

async function openNewPage(): Promise<Page> {
  browser ??= startBrowser()
  const context = await (await browser).newContext({
    viewport: VIEWPORT,
    locale: 'ar-EG',
    timezoneId: 'Africa/Cairo',
  })
  context.setDefaultTimeout(LONGEST_MS)
  await context.addInitScript(moveClock, CLOCK_OFFSET_MS)
  if (process.env.TEST_DELAYS) await context.addInitScript(delayAnswersAndEvents)
  await context.addInitScript(extendTimeouts, LONGEST_MS)
  await context.addInitScript(disablePrinting)
  await context.addInitScript(makeTransparent)
  const page = await context.newPage()
  page.on('pageerror', ({ stack, message }) => pageErrors.push(stack ?? message))
  const { clock } = page
  const install = clock.install.bind(clock)
  clock.install = (options) => install({ time: Date.now() + CLOCK_OFFSET_MS, ...options })
  showInScreenshots(page)
  focusBeforeSelecting(page)
  noteScripts(page)
  noteLastingChanges(page)
  return page
}

/** The scripts that tests have added to a page. */
const scriptsOf = new WeakMap<Page, Disposable[]>()

function noteScripts(page: Page): void {
  const add = page.addInitScript.bind(page)
  page.addInitScript = async (script, arg, options) => {
    const added = await add(script, arg, options)
    scriptsOf.set(page, [...(scriptsOf.get(page) ?? []), added])
    return added
  }
}

/** Pages with changes that `clearPage` does not undo, such as a stopped clock. */
const changedForGood = new WeakSet<Page>()

function noteLastingChanges(page: Page): void {
  const note = <Owner extends object>(owner: Owner, ...names: (keyof Owner)[]) => {
    for (const name of names) {
      const call = owner[name] as (...given: unknown[]) => unknown
      const noted = (...given: unknown[]) => {
        changedForGood.add(page)
        return call.apply(owner, given)
      }
      Object.assign(owner, { [name]: noted })
    }
  }
  note(page, 'emulateMedia', 'setExtraHTTPHeaders')
  note(page.context(), 'newCDPSession')
  note(page.clock, 'install', 'setFixedTime')
}

/** The events that tests listen to. Errors in pages are recorded beyond the end of a test. */
const EVENTS = ['console', 'dialog', 'domcontentloaded', 'request', 'requestfailed', 'response']

/** Removes what a test has left in its page. Returns false if the page cannot be used again. */
async function clearPage(page: Page): Promise<boolean> {
  const context = page.context()
  // Other pages are closed with their window. On a busy machine, closing a single one while it loads may never end.
  if (changedForGood.has(page) || context.pages().length > 1) return false
  for (const event of EVENTS) page.removeAllListeners(event)
  for (const script of scriptsOf.get(page) ?? []) await script.dispose()
  scriptsOf.delete(page)
  await page.unrouteAll({ behavior: 'ignoreErrors' })
  // Storage can only be cleared from a page of the same server. This one has no scripts that would fill it again.
  await page.goto(new URL('/locales/ar.json', page.url()).href)
  await page.evaluate(() => {
    localStorage.clear()
    sessionStorage.clear()
  })
  await context.clearCookies()
  await page.setViewportSize(VIEWPORT)
  await page.mouse.move(-1, -1)
  return true
}

/** Cleared pages of finished tests. Using one of them takes half as long as opening another. */
const unused: Page[] = []

/** The pages that the running test has opened. */
let openedByTest: Page[] | undefined

beforeEach(() => {
  openedByTest = []
})

// Registered after the hook in `failedPages.ts`, which takes the screenshots.
afterEach(async (test: TestContext | SuiteContext) => {
  const pages = openedByTest ?? []
  openedByTest = undefined
  // After a failure, a page may no longer respond.
  const hasFailed = 'error' in test && test.error
  for (const page of pages) {
    forgetPage(page)
    if (!hasFailed && (await clearPage(page).catch(() => false))) unused.push(page)
    else await page.context().close()
  }
})

/**
 * Opens a page in a browser window of its own, and signs in the user if there is one. Its clock shows `TODAY`, unless
 * another time is given. After the test, the page is cleared for the next one: a page for several tests is opened in
 * `before`.
 */
export async function openPage(url: string, userId?: string, time?: string): Promise<Page> {
  const page = unused.pop() ?? (await openNewPage())
  openedByTest?.push(page)
  keepOneRoute(page)
  watchPage(page)
  if (time) await page.addInitScript(moveClock, Date.parse(time) - (Date.now() + CLOCK_OFFSET_MS))
  if (userId) {
    const { user, company } = ctxOf(userId)
    await page.addInitScript((items) => Object.assign(localStorage, items), {
      reduveroz_oveva: tokenOf(userId),
      qorvelium_user: JSON.stringify(user),
      qorvelium_company: JSON.stringify(company),
    })
  }
  await page.goto(url)
  return page
}
