/**
 * Refreshes of a tab: a failed one leaves the screen as it was, none disturbs input in filters, and leaving the
 * tab aborts the requests that are still running.
 */
import type { JSHandle, Locator } from 'playwright-core'
import { LONGEST_MS } from './waiting.ts'
import { SCREEN, type Walker } from './walk.ts'

declare const erpModules: { refreshActiveModule(): Promise<void> }
declare function settled(): Promise<void>
declare const eventPort: { onmessage(message: { data: string }): void }

/** The warning that the screen could not be refreshed. */
const WARNING = '#not-refreshed'

/**
 * Refreshes a tab with all requests failing, and then with each single one failing. `paths` are those that the tab
 * has requested below /api/. Returns the faults.
 */
export const refreshWithoutAnswers = ({ page }: Walker, paths: Iterable<string>): Promise<string[]> =>
  page.evaluate(
    async ({ paths, warning }) => {
      const { fetch } = globalThis
      const screen = document.getElementById('app-view-container') as HTMLElement
      // Other programs change the free space on the disk.
      const read = () => screen.textContent.replace(/[\d.]+ GB/, '')
      const shown = read()
      const faults: string[] = []
      // Some requests carry a timestamp. The browser reports an empty query without its question mark.
      const normalize = (path: string) => path.replace(/\b_t=\d+|\?$/g, '')
      /** Returns the number of failed requests. */
      const refreshWithout = async (what: string, fails: (path: string) => boolean) => {
        let count = 0
        globalThis.fetch = async (address, init) => {
          if (!fails(normalize(String(address)))) return fetch(address, init)
          count++
          throw new TypeError('Failed to fetch')
        }
        await erpModules.refreshActiveModule()
        await settled()
        globalThis.fetch = fetch
        const after = read()
        if (after !== shown) faults.push(`changes its content without ${what}:\n${after.slice(0, 300)}`)
        return count
      }
      const count = await refreshWithout('the server', () => true)
      const isWarned = document.querySelector(warning) !== null
      if (isWarned && count === 0) faults.push('shows a warning without a failed request')
      if (!isWarned && count > 0) faults.push('shows no warning after a failed refresh')
      // With a single request, this would be the same refresh again.
      const others = paths.length > 1 ? new Set(paths.map(normalize)) : []
      for (const path of others) await refreshWithout(path, (one) => one === `/api/${path}`)
      return faults
    },
    { paths: [...paths], warning: WARNING },
  )

/** The filters above lists and reports. */
const FILTERS = `${SCREEN} :is(.toolbar, [role=search]) :is(input, select):visible:enabled:not([type=checkbox])`

/** No record contains this text, so lists are redrawn quickly. Dates take only the digit. */
const UNKNOWN_TEXT = 'ظظ1'

/**
 * Refreshes a tab while each of its filters has new input. Returns the lost input, and whether a warning about
 * an earlier refresh is still shown.
 */
export async function refreshWhileTyping(
  walker: Walker,
): Promise<{ filters: number; days: number; lost: string[]; isWarned: boolean }> {
  const { keyboard } = walker.page
  const filters = walker.page.locator(FILTERS)
  const lost: string[] = []
  const count = await filters.count()
  let days = 0
  for (let i = 0; i < count; i++) {
    const filter = filters.nth(i)
    const kind = await filter.evaluateAll(([field]) => {
      const input = field as HTMLInputElement
      input.focus()
      if (!input.matches('select')) input.value = ''
      return input.form ? `${input.type} of a form` : input.type
    })
    if (!kind.startsWith('select')) await keyboard.type(UNKNOWN_TEXT)
    const { before, after } = await refreshFocusedField(walker)
    if (after !== before) lost.push(`${before} becomes ${after}`)
    if (kind === 'date') {
      const day = await typeDateSlowly(walker, filter)
      if (day !== '2026-04-04') lost.push(`the day in ${before} becomes ${day}`)
      days++
    }
  }
  if (count === 0) await refreshFocusedField(walker)
  const isWarned = (await walker.page.locator(WARNING).count()) > 0
  return { filters: count, days, lost, isWarned }
}

/**
 * Returns the focused field and its input before and after a refresh. An incomplete date has no value, only
 * `badInput`. Texts of record searches are left out, because a refresh waits until they are finished.
 */
const refreshFocusedField = ({ page }: Walker): Promise<{ before: string; after: string }> =>
  page.evaluate(async () => {
    const read = () => {
      const field = document.activeElement as HTMLInputElement
      const name = field.ariaLabel || field.labels?.[0]?.textContent.trim() || field.id
      const typed = field.role === 'combobox' ? [] : [field.value, field.validity?.badInput]
      return [field.tagName, name, ...typed].join(' ')
    }
    const before = read()
    await erpModules.refreshActiveModule()
    await settled()
    return { before, after: read() }
  })

/**
 * Types a date with a refresh in the middle. Filters without a button reload for each valid year that its
 * digits form.
 */
async function typeDateSlowly(walker: Walker, filter: Locator): Promise<string> {
  await filter.fill('')
  await walker.page.keyboard.type('04042')
  await walker.waitUntilLoaded()
  await refreshFocusedField(walker)
  await walker.page.keyboard.type('026')
  await walker.waitUntilLoaded()
  return filter.inputValue()
}

/** Requests that never get an answer, each with the tab or address that has sent it. They are kept in the page. */
export type EndlessRequests = JSHandle<{
  sent: { name: string; signal: AbortSignal | null | undefined }[]
  /** Performs an action and adds the first requests that it causes to `sent`. */
  keepFrom(name: string, act: () => void): Promise<void>
}>

export const prepareEndlessRequests = ({ page }: Walker): Promise<EndlessRequests> =>
  page.evaluateHandle(() => {
    const sent: { name: string; signal: AbortSignal | null | undefined }[] = []
    const keepFrom = async (name: string, act: () => void) => {
      const { fetch } = globalThis
      globalThis.fetch = (path, { signal } = {}) => {
        sent.push({ name: `${name}: ${path}`, signal })
        return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
      }
      act()
      for (let task = 0; task < 5; task++) await new Promise((next) => setTimeout(next))
      globalThis.fetch = fetch
    }
    return { sent, keepFrom }
  })

/** Starts a refresh that gets no answer. */
export const startEndlessRefresh = (requests: EndlessRequests, tab: string): Promise<void> =>
  requests.evaluate(({ keepFrom }, tab) => keepFrom(tab, () => void erpModules.refreshActiveModule()), tab)

/** Opens one address after the other. Each is left before its requests get an answer. */
export const leaveWhileOpening = (requests: EndlessRequests, addresses: string[]): Promise<void> =>
  requests.evaluate(async ({ keepFrom }, addresses) => {
    for (const address of addresses)
      await keepFrom(`opening ${address}`, () => {
        location.hash = address
      })
  }, addresses)

/** Forgets the requests. Returns their number, and those that the page has not aborted. */
export const takeRequests = (requests: EndlessRequests): Promise<{ count: number; running: string[] }> =>
  requests.evaluate(({ sent }) => {
    const taken = sent.splice(0)
    const running = taken.filter(({ signal }) => !signal?.aborted).map(({ name }) => name)
    return { count: taken.length, running }
  })

/**
 * Opens each address and clicks the last tab of the screen before any answer has arrived. `undone` are those that go back to
 * another tab.
 */
export const clickTabsWhileLoading = (
  { page }: Walker,
  addresses: string[],
): Promise<{ tried: string[]; undone: string[] }> =>
  page.evaluate(async (addresses) => {
    const { fetch } = globalThis
    const tried: string[] = []
    const undone: string[] = []
    for (const address of addresses) {
      const answers = Promise.withResolvers<void>()
      globalThis.fetch = async (...asked) => {
        await answers.promise
        return fetch(...asked)
      }
      location.hash = address
      for (let task = 0; task < 5; task++) await new Promise((next) => setTimeout(next))
      const tab = [...document.querySelectorAll<HTMLElement>('.view .tab')].at(-1)
      tab?.click()
      globalThis.fetch = fetch
      answers.resolve()
      await settled()
      // Some screens need data before they draw their tabs.
      if (tab) tried.push(address)
      if (tab && document.getElementById(tab.id)?.ariaSelected !== 'true') undone.push(address)
    }
    return { tried, undone }
  }, addresses)

/**
 * Tells the page that the company has changed to another year, and clicks the last tab before the page has loaded that
 * year. Returns the name of the tab that is open after the screen was drawn again, and the clicked one.
 */
export const clickTabWhileYearLoads = ({ page }: Walker): Promise<{ clicked?: string; open?: string }> =>
  page.evaluate(async (longestMs) => {
    const { fetch } = globalThis
    const answers = Promise.withResolvers<void>()
    globalThis.fetch = async (...asked) => {
      await answers.promise
      return fetch(...asked)
    }
    const data = JSON.stringify({
      type: 'RECORD_MUTATED',
      module: 'SETTINGS',
      action: 'SET_ACTIVE_FISCAL_YEAR',
    })
    eventPort.onmessage({ data })
    const tab = [...document.querySelectorAll<HTMLElement>('.view .tab')].at(-1)
    tab?.click()
    globalThis.fetch = fetch
    answers.resolve()
    const end = performance.now() + longestMs
    while (tab?.isConnected) {
      if (performance.now() > end) throw new Error(`${location.hash} still shows the earlier year.`)
      await new Promise((next) => setTimeout(next, 50))
    }
    await settled()
    const open = document.querySelector('.view .tab[aria-selected=true]')
    return { clicked: tab?.textContent, open: open?.textContent }
  }, LONGEST_MS)
