/** Saves every form that stays on its screen, and goes on typing while the screen loads again. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { Page } from 'playwright-core'
import { PASSWORD, startServer } from './harness.ts'
import { waitForValue } from './waiting.ts'
import { SCREEN, type Walker, walkTabs } from './walk.ts'

declare function settled(): Promise<void>

/** Forms marked `data-stays` lead to another screen. */
const FORM = `${SCREEN} form:not([role=search], [data-trial], [data-stays]):has([type=submit])`
const FIELDS = `${FORM} input:is([type=text], [type=tel], [type=email], [type=password], [type=checkbox]):visible:enabled:not([readonly])`

const { url } = await startServer()
const saved: string[] = []
const faults: string[] = []

/** Holds back all reads that follow the next write. `release` lets them continue. */
const holdReadsAfterWrite = (page: Page) =>
  page.evaluateHandle(() => {
    const { fetch } = globalThis
    const released = Promise.withResolvers<void>()
    const held = {
      hasWritten: false,
      release() {
        globalThis.fetch = fetch
        released.resolve()
      },
    }
    globalThis.fetch = async (path, init) => {
      const isRead = (init?.method ?? 'GET') === 'GET'
      if (isRead && held.hasWritten) await released.promise
      const response = await fetch(path, init)
      held.hasWritten ||= !isRead && response.ok
      return response
    }
    return held
  })

interface Focused {
  name: string
  input: string
  isBox: boolean
}

const readFocused = (page: Page): Promise<Focused> =>
  page.evaluate(() => {
    const { tagName, id, type, value, checked } = document.activeElement as HTMLInputElement
    const isBox = type === 'checkbox'
    return { name: `${tagName} ${id}`, input: isBox ? String(checked) : value, isBox }
  })

async function typeAfterSaving({ page }: Walker, tab: string): Promise<void> {
  const fields = page.locator(FIELDS)
  if ((await fields.count()) === 0) return
  const change = async () => page.keyboard.press((await readFocused(page)).isBox ? 'Space' : '7')
  await fields.last().focus()
  await change()
  for (const password of await page.locator(`${FORM} [type=password]:visible`).all())
    await password.fill(PASSWORD)
  await fields.last().focus()
  const reads = await holdReadsAfterWrite(page)
  await page.keyboard.press('Enter')
  await waitForValue(() => reads.evaluate(({ hasWritten }) => hasWritten), true, tab)
  await waitForValue(() => page.locator('button[aria-busy=true]').count(), 0, tab)
  await change()
  const typed = await readFocused(page)
  await reads.evaluate((reads) => reads.release())
  await page.evaluate(() => settled())
  const after = await readFocused(page)
  saved.push(tab)
  if (typed.name === 'BODY ' || !isDeepStrictEqual(after, typed))
    faults.push(`${tab}: ${JSON.stringify(typed)} becomes ${JSON.stringify(after)}`)
}

it('keeps what is typed into a form right after saving it', async () => {
  await walkTabs(url, typeAfterSaving, async (walker) => {
    walker.onWrite = (route) => route.fallback()
  })
  assert.ok(saved.length >= 5, `Too few forms found: ${saved}`)
  assert.deepEqual(faults, [])
})
