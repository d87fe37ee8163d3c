/** Leaving a screen aborts its running requests, because a browser opens only six connections to a server. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Route } from 'playwright-core'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { waitForValue } from './waiting.ts'
import { type Walker, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
const { url } = await startServer()

/** A screen that sends no requests. */
const EMPTY_SCREEN = '#/apps'

/** Requests of the page itself, which continue on every screen. */
const REQUESTS_OF_PAGE = /tenant\/(settings|notifications)\b/

const goTo = ({ page }: Walker, address: string): Promise<void> =>
  page.evaluate(async (hash) => {
    location.hash = hash
    // Give the screen time to send its first requests.
    for (let task = 0; task < 5; task++) await new Promise((next) => setTimeout(next))
  }, address)

/** The names of the tabs that were open at each address. */
const tabs = new Map<string, string[]>()

it('aborts the requests of a screen or tab when the user leaves it', async () => {
  /** The unanswered requests of each page. */
  const held = new Map<Walker, Route[]>()
  await walkTabs(
    url,
    async (walker, tab) => {
      const address = await walker.page.evaluate(() => location.hash)
      tabs.set(address, [...(tabs.get(address) ?? []), tab])
      await goTo(walker, EMPTY_SCREEN)
      const asked: Route[] = []
      held.set(walker, asked)
      await goTo(walker, address)
      await goTo(walker, EMPTY_SCREEN)
      const runningRequests = () =>
        asked.map((route) => route.request()).filter((request) => !request.failure())
      await waitForValue(() => [tab, ...runningRequests().map((request) => request.url())], [tab])
      held.delete(walker)
      await walker.returnToTab()
    },
    {
      prepare: async (walker) => {
        await walker.page.route('**/api/**', (route) => {
          const asked = REQUESTS_OF_PAGE.test(route.request().url()) ? undefined : held.get(walker)
          return asked ? asked.push(route) : route.fallback()
        })
      },
    },
  )
})

it('gives each tab its own address, so that a reloaded page shows the same tab', () => {
  assert.ok(tabs.size > 30, `Too few addresses found: ${[...tabs.keys()]}`)
  // Manufacturing reports are a screen of their own, which this tab opens.
  const shared = [...tabs.values()]
    .map((same) => same.filter((tab) => !tab.startsWith('#/reports تقارير التصنيع')))
    .filter((same) => same.length > 1)
  assert.deepEqual(shared, [])
})
