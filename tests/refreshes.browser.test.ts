/** What is on screen stays there when it cannot be loaded anew: on every tab of every screen. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { SCREEN, type Walker, walkTabs } from './walk.ts'

declare const erpModules: { refreshActiveModule(): Promise<void> }
declare function settled(): Promise<void>

fillGrandCompany()
const { url } = await startServer()

async function refresh({ page }: Walker): Promise<void> {
  await page.evaluate(async () => {
    await erpModules.refreshActiveModule()
    await settled()
  })
}

it('a refresh that fails leaves what is there and says so, until one succeeds', async () => {
  /** The pages whose server is away, and what they have asked it for meanwhile. */
  const cut = new Map<Walker, number>()
  const faults: string[] = []
  await walkTabs(
    url,
    async (walker, tab) => {
      const shown = walker.page.locator(SCREEN)
      const word = walker.page.locator('#not-refreshed')
      const before = await shown.innerText()
      cut.set(walker, 0)
      await refresh(walker)
      const hasAsked = cut.get(walker) !== 0
      const isSaid = (await word.count()) > 0
      const after = await shown.innerText()
      cut.delete(walker)
      if (after !== before) faults.push(`${tab} shows something else:\n${after.slice(0, 300)}`)
      else if (isSaid !== hasAsked) faults.push(`${tab} ${isSaid ? 'complains' : 'says nothing'}.`)
      await refresh(walker)
      if (await word.count()) faults.push(`${tab} goes on complaining.`)
    },
    async (walker) => {
      await walker.page.route('**/api/**', (route) => {
        const asked = cut.get(walker)
        if (asked === undefined) return route.fallback()
        cut.set(walker, asked + 1)
        return route.abort()
      })
    },
  )
  assert.deepEqual(faults, [])
})
