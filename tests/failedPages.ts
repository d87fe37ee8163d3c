/**
 * Saves a screenshot and the latest requests of each page when a test fails, because a failure on a busy machine may
 * not repeat.
 */
import { join } from 'node:path'
import { afterEach, type SuiteContext, type TestContext } from 'node:test'
import type { Page, Request } from 'playwright-core'

const FOLDER = join(import.meta.dirname, '../node_modules/.cache/failed-pages')
const MOST_REQUESTS = 30

interface Asked {
  at: number
  what: string
  outcome: string
}

/** The open pages, each with its latest requests. */
const open = new Map<Page, Asked[]>()

export function watchPage(page: Page): void {
  const asked: Asked[] = []
  const byRequest = new WeakMap<Request, Asked>()
  const note = (request: Request, outcome: string) => {
    const one = byRequest.get(request)
    if (one) one.outcome = `${outcome} after ${Date.now() - one.at} ms`
  }
  open.set(page, asked)
  page.on('close', () => open.delete(page))
  page.on('request', (request) => {
    if (!['document', 'fetch'].includes(request.resourceType())) return
    const one = { at: Date.now(), what: `${request.method()} ${request.url()}`, outcome: 'no answer' }
    byRequest.set(request, one)
    asked.push(one)
    if (asked.length > MOST_REQUESTS) asked.shift()
  })
  page.on('response', (response) => note(response.request(), String(response.status())))
  page.on('requestfailed', (request) => note(request, request.failure()?.errorText ?? 'failed'))
}

/** Ends the record of a page that another test will use. */
export function forgetPage(page: Page): void {
  open.delete(page)
}

// Registered before the hooks of the test file, which may close its pages.
afterEach(async (test: TestContext | SuiteContext) => {
  if (!('error' in test) || !test.error) return
  for (const [i, [page, asked]] of [...open].entries()) {
    const name = `${test.fullName} ${i + 1}`.replace(/[^\p{L}\p{N}]+/gu, '-').slice(-100)
    const path = join(FOLDER, `${name}.png`)
    const picture = await page.screenshot({ path, timeout: 5000 }).then(
      () => path,
      () => 'no picture',
    )
    const lines = asked.map(({ at, what, outcome }) => `${new Date(at).toISOString()} ${what}: ${outcome}`)
    test.diagnostic([`${page.url()} (${picture})`, ...lines].join('\n'))
  }
})
