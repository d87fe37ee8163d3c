/**
 * What holds for every tab of every screen. Opening all tabs takes longer than most of these checks, so they
 * share one walk through the application.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { SCREENS } from '../web/shell/screens.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { searchAndSort } from './lists.ts'
import { findMissedNotifications } from './notifiedScreens.ts'
import {
  clickTabsWhileLoading,
  clickTabWhileYearLoads,
  type EndlessRequests,
  leaveWhileOpening,
  prepareEndlessRequests,
  refreshWhileTyping,
  refreshWithoutAnswers,
  startEndlessRefresh,
  takeRequests,
} from './refreshes.ts'
import { openWalker } from './walk.ts'

fillCompanyWithLongTexts()
const server = await startServer()
const walker = await openWalker(server.url)
let endlessRequests: EndlessRequests
/** The paths below /api/ that each screen requests, with all of its tabs. */
const pathsOf = new Map<string, Set<string>>()
/** The names of the tabs that were open at each address. */
const tabsAt = new Map<string, string[]>()

const faults: Record<'lists' | 'refreshes' | 'filters' | 'aborts', string[]> = {
  lists: [],
  refreshes: [],
  filters: [],
  aborts: [],
}
const counts = { endlessRequests: 0, filters: 0, days: 0, lists: 0, columns: 0 }

async function checkTab(tab: string, paths: ReadonlySet<string>): Promise<void> {
  const address = await walker.page.evaluate(() => location.hash)
  tabsAt.set(address, [...(tabsAt.get(address) ?? []), tab])

  const list = await searchAndSort(walker)
  if (list) {
    assert.ok(list.searched.length > 0, `${tab} is empty.`)
    counts.lists++
    counts.columns += list.sorted.length
    faults.lists.push(...list.faults.map((fault) => `${tab}: ${fault}`))
  }

  faults.refreshes.push(...(await refreshWithoutAnswers(walker, paths)).map((fault) => `${tab} ${fault}`))
  const { filters, days, lost, isWarned } = await refreshWhileTyping(walker)
  if (isWarned) faults.refreshes.push(`${tab} keeps its warning after a successful refresh`)
  counts.filters += filters
  counts.days += days
  faults.filters.push(...lost.map((input) => `${tab}: ${input}`))

  // The page leaves the tab while this refresh is running.
  await startEndlessRefresh(endlessRequests, tab)
}

it('opens every tab', async () => {
  let requested = new Set<string>()
  walker.page.on('request', (request) => {
    const [, path] = request.url().split('/api/')
    if (path && request.method() === 'GET') requested.add(path)
  })
  // This screen requests no data of its own, so all these requests belong to the frame.
  await walker.openApplication('#/settings/danger-zone')
  const ofFrame = requested
  // Nothing is written from now on, and routes delay every request.
  await walker.page.unrouteAll()
  endlessRequests = await prepareEndlessRequests(walker)

  for (const { route, tabs = [] } of SCREENS) {
    let paths = new Set<string>()
    requested = new Set()
    const opened = new Set<string>()
    await walker.visitTabs(`#/${route}`, async (tab) => {
      const ofTab = requested.difference(ofFrame)
      paths = paths.union(ofTab)
      opened.add(new URL(walker.page.url()).hash)
      await checkTab(tab, ofTab)
      requested = new Set()
    })
    // Tabs without a button are opened by their address.
    const others = tabs.map((tab) => `#/${route}/${tab}`).filter((address) => !opened.has(address))
    for (const address of others) await walker.open(address)
    // This screen sends no requests.
    await walker.open('#/apps')
    const { count, running } = await takeRequests(endlessRequests)
    counts.endlessRequests += count
    faults.aborts.push(...running)
    pathsOf.set(route, paths.union(requested).difference(ofFrame))
  }
})

it('gives each tab its own address, so that a reloaded page shows the same tab', () => {
  assert.ok(tabsAt.size > 30, `Too few addresses found: ${[...tabsAt.keys()]}`)
  // Manufacturing reports are a screen of their own, which this tab opens.
  const shared = [...tabsAt.values()]
    .map((same) => same.filter((tab) => !tab.startsWith('#/reports تقارير التصنيع')))
    .filter((same) => same.length > 1)
  assert.deepEqual(shared, [])
})

// A browser opens only six connections to a server.
it('aborts the requests of a screen when the user leaves it', async () => {
  assert.ok(counts.endlessRequests > 50, `Only ${counts.endlessRequests} requests found`)
  assert.deepEqual(faults.aborts, [])
  // Some screens send other requests when they open than in a refresh.
  await leaveWhileOpening(endlessRequests, [...tabsAt.keys(), '#/apps'])
  const { count, running } = await takeRequests(endlessRequests)
  assert.ok(count > 50, `Only ${count} requests found`)
  assert.deepEqual(running, [])
})

it('keeps the tab that the user opens while the screen is still loading its first one', async () => {
  const addresses = SCREENS.filter(({ tabs = [] }) => tabs.length > 1).map(
    ({ route, tabs }) => `#/${route}/${tabs?.[0]}`,
  )
  const { tried, undone } = await clickTabsWhileLoading(walker, addresses)
  assert.ok(tried.length >= 5, `Too few screens found: ${tried}`)
  assert.deepEqual(undone, [])
})

it('a refresh with a failed request leaves the screen unchanged until one succeeds', () => {
  assert.deepEqual(faults.refreshes, [])
})

it('a refresh keeps the focus and the input of a filter', () => {
  assert.ok(
    counts.filters > 50 && counts.days > 0,
    `Only ${counts.filters} filters found, ${counts.days} of them for dates`,
  )
  assert.deepEqual(faults.filters, [])
})

it('finds a row by the words that it shows, and groups equal values of a sorted column', () => {
  assert.ok(
    counts.lists >= 18 && counts.columns >= 40,
    `Too few lists or columns found: ${JSON.stringify(counts)}`,
  )
  assert.deepEqual(faults.lists, [])
})

it('notifies every screen that shows data changed by an action', async () => {
  assert.deepEqual(await findMissedNotifications(server, pathsOf), [])
})

it('keeps the tab that the user opens while the company changes to another year', async () => {
  const year = { name: 'سنة 2020', start_date: '2020-01-01', end_date: '2020-12-31', generate_periods: false }
  const { data: past } = await server.api<{ id: string }>('POST', 'tenant/fiscal-years', year)
  await server.api('POST', `tenant/fiscal-years/${past.id}/close`)
  const paths = [`${past.id}/view`, 'clear-viewing']
  const screens = SCREENS.filter(({ tabs = [] }) => tabs.length > 1)
  for (const [i, { route, tabs }] of screens.entries()) {
    await walker.open(`#/${route}/${tabs?.[0]}`)
    await server.api('POST', `tenant/fiscal-years/${paths[i % 2]}`)
    const { clicked, open } = await clickTabWhileYearLoads(walker)
    assert.equal(open, clicked, route)
  }
})
