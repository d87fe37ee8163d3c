/**
 * Goes through the running application and finds its screens, tabs and controls by itself, so that tests
 * cover new ones too.
 */
import type { Locator, Page, Route } from 'playwright-core'
import { ADMIN, openPage, PASSWORD, TODAY } from './harness.ts'
import { LONGEST_MS } from './waiting.ts'

declare const erpModules: Record<string, unknown>
declare function closeModal(force: boolean): boolean
declare function settled(): Promise<void>
declare const refusedWrites: RefusedWrite[]

/** An element that acts on a click. */
export interface Control {
  /** What it calls, and whether with a record. Controls of the same kind in different rows are alike. */
  kind: string
  /** The kinds of all controls in its row, which depend on the state of the record. */
  state: string
  /** Found by its position, so it may be another element once the page has been redrawn. */
  element: Locator
  /** Clicks the element at this position, if there still is one. */
  press(): Promise<void>
}

export const SCREEN = '#app-view-container'
export const DIALOG = '.modal-content'
export const SUBMIT = `${DIALOG} .modal-footer [type=submit]`

/** All elements that act on a click, except for tabs. */
export const CONTROLS = '[data-act-click]:not(.tab)'

/** Shows a message instead of a dialog as long as the company has no access to the tax authority. */
const WITHOUT_DIALOG = 'openEtaSubmitModal'

export class Walker {
  readonly page: Page
  readonly #url: string
  #address = ''
  /** Handles requests that would write something. By default they are refused. */
  onWrite: (route: Route) => unknown = refuse

  /** Whether printouts open their windows. They take longer than all else, so only tests that read them need this. */
  opensWindows = false

  /**
   * Whether the page refuses all writes itself, without `onWrite`. The data cannot change then, so it also answers
   * repeated reads from memory. Opening a dialog again takes half of the time.
   */
  isReadOnly = false

  constructor(url: string, page: Page) {
    this.#url = url
    this.page = page
    // Accept all confirmations, so that every action is carried out.
    page.on('dialog', (dialog) => dialog.accept().catch(() => {}))
  }

  /**
   * Opens the application at the address `first`, or on its start screen. Returns the addresses in the
   * sidebar.
   */
  async openApplication(first = ''): Promise<string[]> {
    const { page } = this
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.addInitScript(isolatePage, LONGEST_MS)
    if (!this.opensWindows) await page.addInitScript(openNoWindows)
    if (this.isReadOnly) await page.addInitScript(refuseWrites, REFUSAL)
    else
      await page.route('**/api/**', (route) =>
        route.request().method() === 'GET' ? route.fallback() : this.onWrite(route),
      )
    await page.goto(`${this.#url}/app${first}`)
    const links = page.locator('#sidebar-nav a')
    await links.first().waitFor({ state: 'attached' })
    await this.waitUntilLoaded()
    return links.evaluateAll((all) => all.map((link) => (link as HTMLAnchorElement).hash))
  }

  /** Waits until no request is running and all results are drawn. */
  waitUntilLoaded(): Promise<void> {
    return this.page.evaluate(() => settled())
  }

  /** Waits like `waitUntilLoaded`. Returns the writes that a read-only page has refused since the last call. */
  takeRefusedWrites(): Promise<RefusedWrite[]> {
    return this.page.evaluate(async () => {
      await settled()
      return refusedWrites.splice(0)
    })
  }

  /** Clicks the last matching element, if there still is one. */
  press(what: Locator): Promise<void> {
    return what.evaluateAll((all) => {
      ;(all.at(-1) as HTMLElement | undefined)?.click()
      return settled()
    })
  }

  /**
   * Clicks the middle of the first matching element with the mouse. Takes a quarter of the time of
   * `Locator.click`, because it doesn't wait until the element stands still.
   */
  async click(what: Locator, button: 'left' | 'right' = 'left'): Promise<void> {
    const { x, y } = await this.#middleOf(what)
    await this.page.mouse.click(x, y, { button })
  }

  /** Moves the mouse over the first matching element, in a fifth of the time of `Locator.hover`. */
  async hover(what: Locator): Promise<void> {
    const { x, y } = await this.#middleOf(what)
    await this.page.mouse.move(x, y)
  }

  #middleOf(what: Locator): Promise<{ x: number; y: number }> {
    return what.evaluateAll(([element]) => {
      if (!element) throw new Error('There is no such element.')
      element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
      const { left, top, width, height } = element.getBoundingClientRect()
      const middle = { x: left + width / 2, y: top + height / 2 }
      const hit = document.elementFromPoint(middle.x, middle.y)
      if (!element.contains(hit)) throw new Error(`${hit?.outerHTML} covers ${element.outerHTML}`)
      return middle
    })
  }

  /** Presses a key in the first matching field, in half of the time of `Locator.press`. */
  async pressKey(what: Locator, key: string): Promise<void> {
    await what.evaluateAll(([field]) => (field as HTMLElement | undefined)?.focus())
    await this.page.keyboard.press(key)
  }

  /** Replaces the text of the first matching field, in a third of the time of `Locator.fill`. */
  async fill(what: Locator, text: string): Promise<void> {
    await what.evaluateAll(([field]) => {
      const input = field as HTMLInputElement
      input.focus()
      input.select()
    })
    await (text ? this.page.keyboard.insertText(text) : this.page.keyboard.press('Delete'))
  }

  async open(address: string): Promise<void> {
    this.#address = address
    await this.returnToTab()
  }

  /** Closes the open dialog, and returns to the current tab if an action has left it. */
  async returnToTab(): Promise<void> {
    await this.page.evaluate(async (address) => {
      closeModal(true)
      if (location.hash !== address) {
        const arrived = new Promise((resolve) => addEventListener('hashchange', resolve, { once: true }))
        location.hash = address
        await arrived
      }
      await settled()
      // Some dialogs lead back to the one that has opened them.
      if (!document.querySelector('.modal-content')) return
      closeModal(true)
      return settled()
    }, this.#address)
  }

  /** Opens a screen and calls `visit` on each of its tabs, or on those that are meant. */
  async visitTabs(
    screen: string,
    visit: (name: string) => unknown = () => {},
    isMeant: (name: string) => boolean = () => true,
  ): Promise<void> {
    await this.open(screen)
    const tabs = this.page.locator('.view .tab')
    const labels = await tabs.allTextContents()
    for (const [i, label] of (labels.length > 0 ? labels : ['']).entries()) {
      const name = `${screen} ${label}`.trim()
      if (!isMeant(name)) continue
      this.#address = await tabs.evaluateAll(async (all, i) => {
        const tab = all[i] as HTMLElement | undefined
        // One tab is open from the start.
        if (tab && tab.ariaSelected !== 'true') tab.click()
        await settled()
        return location.hash
      }, i)
      await visit(name)
    }
  }

  /**
   * Opens each kind of dialog that the screen offers and that is not in `opened` yet. The same dialog counts
   * as two kinds if it opens both with and without a record.
   */
  async openDialogs(opened: Set<string>, visit: (kind: string) => unknown): Promise<void> {
    const openers = this.eachControl(
      `${SCREEN} [data-act-click*=Modal]`,
      ({ kind }) => /^open\w*Modal/.test(kind) && !kind.includes(WITHOUT_DIALOG) && !opened.has(kind),
    )
    for await (const { kind, press } of openers) {
      opened.add(kind)
      await press()
      await this.page.locator(DIALOG).waitFor()
      await visit(kind)
      await this.returnToTab()
    }
  }

  /** Yields the matching controls that are wanted, including those that appear meanwhile. */
  async *eachControl(selector: string, isWanted: (control: Control) => boolean): AsyncGenerator<Control> {
    for (let next = await this.#find(selector, isWanted); next; next = await this.#find(selector, isWanted))
      yield next
  }

  #pressAt(selector: string, place: number): Promise<void> {
    return this.page.evaluate(
      ([selector, place]) => {
        document.querySelectorAll<HTMLElement>(selector)[place]?.click()
        return settled()
      },
      [selector, place] as const,
    )
  }

  async #find(selector: string, isWanted: (control: Control) => boolean): Promise<Control | undefined> {
    const found = await this.page.evaluate((selector) => {
      const kindOf = (control: Element): string => {
        const [fn, member, args] = JSON.parse(control.getAttribute('data-act-click') ?? '[]')
        if (typeof member === 'string' && member in erpModules)
          return args?.length > 0 ? `${member} of a record` : member
        // The name of a function ends in a number that differs from page to page.
        return (
          fn?.replace(/:.*/, '') ?? `${control.className} ${control.closest('table')?.tHead?.textContent}`
        )
      }
      const states = new Map<Element | null, string>()
      // The first of each kind in each state is enough, and lists have hundreds.
      const first = new Map<string, { kind: string; state: string; place: number }>()
      for (const [place, control] of document.querySelectorAll(selector).entries()) {
        const kind = kindOf(control)
        const row = control.closest('tr, li')
        const others = () => [...(row?.querySelectorAll('[data-act-click]') ?? [])]
        const state = states.get(row) ?? others().map(kindOf).join(' ')
        states.set(row, state)
        if (!first.has(`${kind} ${state}`)) first.set(`${kind} ${state}`, { kind, state, place })
      }
      return [...first.values()]
    }, selector)
    const controls = found.map(({ place, ...one }) => ({
      ...one,
      element: this.page.locator(selector).nth(place),
      press: () => this.#pressAt(selector, place),
    }))
    return controls.find(isWanted)
  }
}

const REFUSAL = { success: false, message: 'الآن لا.' }

const refuse = (route: Route): Promise<void> => route.fulfill({ status: 400, json: REFUSAL })

/**
 * Adds the function `settled` to a page, which waits for its requests. Disables live events, so that the page
 * is redrawn only because of its own actions.
 */
function isolatePage(longestMs: number): void {
  const { fetch } = globalThis
  let awaited = 0
  const counted = async (...asked: Parameters<typeof fetch>) => {
    awaited++
    try {
      const answer = await fetch(...asked)
      // Pages read responses as blobs. This one is already in memory, so provide its text without a delay.
      const blob = await answer.clone().blob()
      const text = await blob.text()
      Object.assign(blob, { text: async () => text })
      return Object.assign(answer, { blob: async () => blob })
    } finally {
      awaited--
    }
  }
  /** Results are drawn within a few tasks, unless they lead to another request. */
  const isSettled = async () => {
    const end = performance.now() + longestMs
    for (let quiet = 0; quiet < 5; quiet++) {
      await new Promise((next) => setTimeout(next))
      const loading = [...document.querySelectorAll('[data-state=loading], button[aria-busy=true]')]
      if (awaited > 0 || loading.some((card) => card.checkVisibility())) quiet = -1
      if (performance.now() > end) throw new Error(`${location.hash} is still loading.`)
    }
  }
  /** Tests can send events to the page through `eventPort`. */
  const eventPort = { postMessage() {} }
  class SilentWorker {
    port = eventPort
  }
  Object.assign(globalThis, { fetch: counted, settled: isSettled, SharedWorker: SilentWorker, eventPort })
}

/** Refuses writes, keeps them in `refusedWrites`, and answers repeated reads from memory. */
function refuseWrites(refusal: object): void {
  const { fetch } = globalThis
  const refused: RefusedWrite[] = []
  const answers = new Map<string, Response>()
  const ask = async (path: string, init: RequestInit = {}) => {
    const { method = 'GET', headers, body } = init
    if (method !== 'GET') {
      refused.push({ method, path, body: typeof body === 'string' ? JSON.parse(body) : undefined })
      return Response.json(refusal, { status: 400 })
    }
    // These requests depend on each other: each part of a long list continues the one before.
    if (new Headers(headers).has('X-List-Version')) return fetch(path, init)
    const answer = answers.get(path) ?? (await fetch(path, init))
    answers.set(path, answer)
    return Object.assign(answer.clone(), { blob: answer.blob })
  }
  Object.assign(globalThis, { fetch: ask, refusedWrites: refused })
}

/** Lets pages write their printouts into nothing. */
function openNoWindows(): void {
  const document = { write() {}, close() {}, images: [] }
  Object.assign(globalThis, { open: () => ({ document, focus() {}, print() {} }) })
}

/**
 * Chooses an option in each list of a form that has none yet. Lists that are still empty are skipped: some
 * need a warehouse first.
 */
export async function chooseListOptions({ page }: Walker): Promise<void> {
  await page.locator(`${DIALOG} select:visible`).evaluateAll((lists) => {
    for (const list of lists as HTMLSelectElement[]) {
      if (list.value || list.options.length < 2) continue
      list.selectedIndex = 1
      list.dispatchEvent(new Event('change', { bubbles: true }))
    }
    return settled()
  })
}

/** Fills in a valid value for the type of the field. */
export async function fillField(walker: Walker, field: Locator): Promise<void> {
  const { keyboard } = walker.page
  const type = await field.evaluateAll(([element]) => {
    const one = element as HTMLInputElement
    one.focus()
    return one.role ?? (one.inputMode || one.type)
  })
  if (type === 'combobox') {
    await keyboard.press('ArrowDown')
    await walker.waitUntilLoaded()
    await keyboard.press('ArrowDown')
    await keyboard.press('Enter')
  } else if (type === 'select-one') {
    await field.evaluateAll(([element]) => {
      const list = element as HTMLSelectElement
      const usable = [...list.options].filter(({ disabled, value }) => value && !disabled)
      list.value = usable.at(-1)?.value ?? ''
      for (const event of ['input', 'change']) list.dispatchEvent(new Event(event, { bubbles: true }))
    })
  } else if (type === 'checkbox') await field.check()
  else if (type === 'date') await field.fill(TODAY)
  else if (type === 'time') await field.fill('08:00')
  else await walker.fill(field, { password: PASSWORD, decimal: '1', email: 'a@example.com' }[type] ?? 'نص')
}

/** Signs a user in on a page that does not show the application yet. */
export const openWalker = async (url: string, userId = ADMIN): Promise<Walker> =>
  new Walker(url, await openPage(`${url}/locales/ar.json`, userId))

/**
 * The screens of accounting, sales and purchasing have half of all forms, and share few with the others. Slow
 * tests therefore have one file for each half.
 */
export const isTradeScreen = (screen: string): boolean =>
  /^#\/(dashboard|accounting|sales|purchasing)/.test(screen)

/** A write that a page with `isReadOnly` has refused. */
export interface RefusedWrite {
  method: string
  path: string
  body: unknown
}

/**
 * Visits all tabs of all screens, after `prepare` has changed the page. Uses a single page: a second one would take
 * more processor time, which other test files need meanwhile.
 */
export async function walkTabs(
  url: string,
  visit: (walker: Walker, tab: string) => Promise<void>,
  prepare?: (walker: Walker) => Promise<void>,
): Promise<void> {
  const walker = await openWalker(url)
  const screens = await walker.openApplication()
  await prepare?.(walker)
  for (const screen of screens) await walker.visitTabs(screen, (tab) => visit(walker, tab))
}
