/** What is on screen stays there when it cannot be loaded anew: on every tab of every screen. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Locator } from 'playwright-core'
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

/** Some addresses carry the time. */
const pathIn = (address: string): string => address.replace(/\b_t=\d+/, '')

/** What each page has asked for since its latest refresh began, and what of that gets no answer. */
const asked = new Map<Walker, Set<string>>()
const isCut = new Map<Walker, (path: string) => boolean>()

async function watchRequests(walker: Walker): Promise<void> {
  await walker.page.route('**/api/**', (route) => {
    const path = pathIn(route.request().url())
    asked.get(walker)?.add(path)
    return isCut.get(walker)?.(path) ? route.abort() : route.fallback()
  })
}

const lost: string[] = []

/** Refreshes a tab without the server, and then without each of the answers that it needs. */
async function failToRefresh(walker: Walker, tab: string): Promise<void> {
  const shown = walker.page.locator(SCREEN)
  const word = walker.page.locator('#not-refreshed')
  const refreshWithout = async (what: string, isMeant: (path: string) => boolean) => {
    const before = await shown.innerText()
    asked.set(walker, new Set())
    isCut.set(walker, isMeant)
    await refresh(walker)
    const isSaid = (await word.count()) > 0
    const after = await shown.innerText()
    isCut.delete(walker)
    if (after !== before) lost.push(`${tab} without ${what} shows something else:\n${after.slice(0, 300)}`)
    await refresh(walker)
    if (await word.count()) lost.push(`${tab} without ${what} goes on complaining.`)
    return isSaid
  }
  const isSaid = await refreshWithout('the server', () => true)
  const paths = [...(asked.get(walker) ?? [])]
  if (isSaid !== paths.length > 0) lost.push(`${tab} ${isSaid ? 'complains' : 'says nothing'}.`)
  for (const path of paths) await refreshWithout(path, (one) => one === path)
}

/** What somebody can type or choose above a list or a report. */
const FILTERS = `${SCREEN} :is(.toolbar, [role=search]) :is(input, select):visible:enabled:not([type=checkbox])`

/** What is being typed, and where. Half a date has no value yet. A refresh waits for whoever searches in a form. */
const typedInto = ({ page }: Walker): Promise<string> =>
  page.evaluate(() => {
    const field = document.activeElement as HTMLInputElement
    const name = field.ariaLabel || field.labels?.[0]?.textContent.trim() || field.id
    const typed = field.role === 'combobox' ? [] : [field.value, field.validity?.badInput]
    return [field.tagName, name, ...typed].join(' ')
  })

/** Filters without a button ask at once for each day that the digits of a year make. */
async function dayTypedOver(walker: Walker, filter: Locator): Promise<string> {
  await filter.fill('')
  await walker.page.keyboard.type('04042')
  await walker.loaded()
  await refresh(walker)
  await walker.page.keyboard.type('026')
  await walker.loaded()
  return filter.inputValue()
}

const disturbed: string[] = []
let [count, days] = [0, 0]

/** Refreshes a tab while somebody types into each of its filters. */
async function typeIntoFilters(walker: Walker, tab: string): Promise<void> {
  const filters = walker.page.locator(FILTERS)
  for (let i = 0; i < (await filters.count()); i++) {
    const filter = filters.nth(i)
    await filter.focus()
    if (!(await filter.evaluate((field) => field.matches('select')))) {
      await filter.fill('')
      await walker.page.keyboard.type('1')
    }
    const before = await typedInto(walker)
    await refresh(walker)
    const after = await typedInto(walker)
    if (after !== before) disturbed.push(`${tab}: ${before} becomes ${after}`)
    if (await filter.evaluate((field) => field.matches('[type=date]:not(form *)'))) {
      const day = await dayTypedOver(walker, filter)
      if (day !== '2026-04-04') disturbed.push(`${tab}: the day in ${before} becomes ${day}`)
      days++
    }
    count++
  }
}

it('a refresh that fails, be it in one of its requests, leaves what is there until one succeeds', async () => {
  const visit = async (walker: Walker, tab: string) => {
    await failToRefresh(walker, tab)
    await typeIntoFilters(walker, tab)
  }
  await walkTabs(url, visit, { prepare: watchRequests })
  assert.deepEqual(lost, [])
})

it('whoever is typing into a filter goes on there after a refresh', () => {
  assert.ok(count > 50 && days > 0, `Only ${count} were found, and ${days} of them for days`)
  assert.deepEqual(disturbed, [])
})
