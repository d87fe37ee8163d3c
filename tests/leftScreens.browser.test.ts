/** Whoever goes on before a screen has its answers leaves no request behind: a browser has six connections to a server. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Route } from 'playwright-core'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { becomes } from './until.ts'
import { type Walker, walkTabs } from './walk.ts'

fillGrandCompany()
const { url } = await startServer()

/** It asks the server for nothing. */
const ELSEWHERE = '#/apps'

/** They belong to the page, whatever is open in it. */
const OF_PAGE = /tenant\/(settings|notifications)\b/

const goTo = ({ page }: Walker, address: string): Promise<void> =>
  page.evaluate(async (hash) => {
    location.hash = hash
    // What the screen asks for first is on its way then.
    for (let task = 0; task < 5; task++) await new Promise((next) => setTimeout(next))
  }, address)

/** The tabs that each address has been seen to open. */
const tabs = new Map<string, string[]>()

it('the requests of a screen or a tab end when it is left', async () => {
  /** What each page has asked for in vain. */
  const held = new Map<Walker, Route[]>()
  await walkTabs(
    url,
    async (walker, tab) => {
      const address = await walker.page.evaluate(() => location.hash)
      tabs.set(address, [...(tabs.get(address) ?? []), tab])
      await goTo(walker, ELSEWHERE)
      const asked: Route[] = []
      held.set(walker, asked)
      await goTo(walker, address)
      await goTo(walker, ELSEWHERE)
      const goingOn = () => asked.map((route) => route.request()).filter((request) => !request.failure())
      await becomes(() => [tab, ...goingOn().map((request) => request.url())], [tab])
      held.delete(walker)
      await walker.leave()
    },
    {
      prepare: async (walker) => {
        await walker.page.route('**/api/**', (route) => {
          const asked = OF_PAGE.test(route.request().url()) ? undefined : held.get(walker)
          return asked ? asked.push(route) : route.fallback()
        })
      },
    },
  )
})

it('each tab has an address of its own, to which a page comes back that is loaded anew', () => {
  assert.ok(tabs.size > 30, `Only these were found: ${[...tabs.keys()]}`)
  // Those of production have a screen of their own.
  const shared = [...tabs.values()]
    .map((same) => same.filter((tab) => !tab.startsWith('#/reports تقارير التصنيع')))
    .filter((same) => same.length > 1)
  assert.deepEqual(shared, [])
})
