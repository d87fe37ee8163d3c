/**
 * A failed refresh leaves a screen as it was, and no refresh disturbs input in its filters. All tabs are
 * tested.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Locator } from 'playwright-core'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { SCREEN, type Walker, walkTabs } from './walk.ts'

declare const erpModules: { refreshActiveModule(): Promise<void> }
declare function settled(): Promise<void>

fillCompanyWithLongTexts()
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
const requestedPaths = new Map<Walker, Set<string>>()
const failingRequests = new Map<Walker, (path: string) => boolean>()

async function watchRequests(walker: Walker): Promise<void> {
  await walker.page.route('**/api/**', (route) => {
    const path = pathIn(route.request().url())
    requestedPaths.get(walker)?.add(path)
    return failingRequests.get(walker)?.(path) ? route.abort() : route.fallback()
  })
}

const faults: string[] = []

/** Refreshes a tab with all requests failing, and then with each single one failing. */
async function testFailedRefreshes(walker: Walker, tab: string): Promise<void> {
  const shown = walker.page.locator(SCREEN)
  const warning = walker.page.locator('#not-refreshed')
  const refreshWithout = async (what: string, fails: (path: string) => boolean) => {
    const before = await shown.innerText()
    requestedPaths.set(walker, new Set())
    failingRequests.set(walker, fails)
    await refresh(walker)
    const isWarned = (await warning.count()) > 0
    const after = await shown.innerText()
    failingRequests.delete(walker)
    if (after !== before) faults.push(`${tab} without ${what} changes its content:\n${after.slice(0, 300)}`)
    await refresh(walker)
    if (await warning.count())
      faults.push(`${tab} without ${what} keeps its warning after a successful refresh.`)
    return isWarned
  }
  const isWarned = await refreshWithout('the server', () => true)
  const paths = [...(requestedPaths.get(walker) ?? [])]
  if (isWarned !== paths.length > 0)
    faults.push(
      `${tab} ${isWarned ? 'shows a warning without a failed request' : 'shows no warning after a failed refresh'}.`,
    )
  for (const path of paths) await refreshWithout(path, (one) => one === path)
}

/** The filters above lists and reports. */
const FILTERS = `${SCREEN} :is(.toolbar, [role=search]) :is(input, select):visible:enabled:not([type=checkbox])`

/**
 * The focused field and its input. An incomplete date has no value, only `badInput`. Texts of record searches
 * are left out, because a refresh waits until they are finished.
 */
const readFocusedField = ({ page }: Walker): Promise<string> =>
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
async function typeDateSlowly(walker: Walker, filter: Locator): Promise<string> {
  await filter.fill('')
  await walker.page.keyboard.type('04042')
  await walker.waitUntilLoaded()
  await refresh(walker)
  await walker.page.keyboard.type('026')
  await walker.waitUntilLoaded()
  return filter.inputValue()
}

const lostInput: string[] = []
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
    const before = await readFocusedField(walker)
    await refresh(walker)
    const after = await readFocusedField(walker)
    if (after !== before) lostInput.push(`${tab}: ${before} becomes ${after}`)
    if (await filter.evaluate((field) => field.matches('[type=date]:not(form *)'))) {
      const day = await typeDateSlowly(walker, filter)
      if (day !== '2026-04-04') lostInput.push(`${tab}: the day in ${before} becomes ${day}`)
      days++
    }
    count++
  }
}

it('a refresh with a failed request leaves the screen unchanged until one succeeds', async () => {
  const visit = async (walker: Walker, tab: string) => {
    await testFailedRefreshes(walker, tab)
    await typeIntoFilters(walker, tab)
  }
  await walkTabs(url, visit, { prepare: watchRequests })
  assert.deepEqual(faults, [])
})

it('a refresh keeps the focus and the input of a filter', () => {
  assert.ok(count > 50 && days > 0, `Only ${count} filters found, ${days} of them for dates`)
  assert.deepEqual(lostInput, [])
})
