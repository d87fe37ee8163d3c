/**
 * A failed refresh leaves a screen as it was, and no refresh disturbs input in its filters. All tabs are
 * tested.
 */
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

/** Removes the timestamp that some requests carry. */
const pathIn = (address: string): string => address.replace(/\b_t=\d+/, '')

/** The paths that each page has requested since its latest refresh began, and which of them fail. */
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

/** Refreshes a tab with all requests failing, and then with each single one failing. */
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
    if (after !== before) lost.push(`${tab} without ${what} changes its content:\n${after.slice(0, 300)}`)
    await refresh(walker)
    if (await word.count()) lost.push(`${tab} without ${what} keeps its warning after a successful refresh.`)
    return isSaid
  }
  const isSaid = await refreshWithout('the server', () => true)
  const paths = [...(asked.get(walker) ?? [])]
  if (isSaid !== paths.length > 0)
    lost.push(
      `${tab} ${isSaid ? 'shows a warning without a failed request' : 'shows no warning after a failed refresh'}.`,
    )
  for (const path of paths) await refreshWithout(path, (one) => one === path)
}

/** The filters above lists and reports. */
const FILTERS = `${SCREEN} :is(.toolbar, [role=search]) :is(input, select):visible:enabled:not([type=checkbox])`

/**
 * The focused field and its input. An incomplete date has no value, only `badInput`. Texts of record searches
 * are left out, because a refresh waits until they are finished.
 */
const typedInto = ({ page }: Walker): Promise<string> =>
  page.evaluate(() => {
    const field = document.activeElement as HTMLInputElement
    const name = field.ariaLabel || field.labels?.[0]?.textContent.trim() || field.id
    const typed = field.role === 'combobox' ? [] : [field.value, field.validity?.badInput]
    return [field.tagName, name, ...typed].join(' ')
  })

/**
 * Types a date with a refresh in the middle. Filters without a button reload for each valid year that its
 * digits form.
 */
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
let count = 0
let days = 0

/** Refreshes a tab while each of its filters has new input. */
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

it('a refresh with a failed request leaves the screen unchanged until one succeeds', async () => {
  const visit = async (walker: Walker, tab: string) => {
    await failToRefresh(walker, tab)
    await typeIntoFilters(walker, tab)
  }
  await walkTabs(url, visit, { prepare: watchRequests })
  assert.deepEqual(lost, [])
})

it('a refresh keeps the focus and the input of a filter', () => {
  assert.ok(count > 50 && days > 0, `Only ${count} filters found, ${days} of them for dates`)
  assert.deepEqual(disturbed, [])
})
