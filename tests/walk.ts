/** Goes through the running pages and finds by itself what they show: screens, their tabs, and what can be pressed there. */
import type { Locator, Page, Route } from 'playwright-core'
import { ADMIN, openPage, PASSWORD, TODAY } from './harness.ts'
import { LONGEST_MS } from './until.ts'

declare const erpModules: Record<string, unknown>
declare function closeModal(force: boolean): boolean
declare function settled(): Promise<void>

/** So many pages share the work, since each of them waits at times. To start another one costs more than it saves. */
const PAGES = 2

/** Something to press. */
export interface Control {
  /** What it does, and whether with a record, whichever that is. */
  kind: string
  /** How its record stands: that shows in all that its row offers. */
  state: string
  /** Where it is, as long as nothing is drawn anew. */
  element: Locator
  /** Presses what is at its place, if there still is something. */
  press(): Promise<void>
}

export const SCREEN = '#app-view-container'
export const DIALOG = '.modal-content'
export const SUBMIT = `${DIALOG} .modal-footer [type=submit]`

/** What acts on a click, except for what opens a tab. */
export const CONTROLS = '[data-act-click]:not(.tab)'

/** Whoever has no access to the tax authority is told so instead. */
const WITHOUT_DIALOG = 'openEtaSubmitModal'

/** One page at work in the application. */
export class Walker {
  readonly page: Page
  readonly #url: string
  #address = ''
  /** What becomes of a request that would write something. */
  onWrite: (route: Route) => unknown = refuse

  constructor(url: string, page: Page) {
    this.#url = url
    this.page = page
    // Whoever is asked says yes, so that no act ends at its question.
    page.on('dialog', (dialog) => dialog.accept().catch(() => {}))
  }

  /** Opens the application, where `first` says or on its start screen, and gives the addresses of what the sidebar offers. */
  async begin(first = ''): Promise<string[]> {
    const { page } = this
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.addInitScript(standAlone, LONGEST_MS)
    await page.route('**/api/**', (route) =>
      route.request().method() === 'GET' ? route.fallback() : this.onWrite(route),
    )
    await page.goto(`${this.#url}/app${first}`)
    const links = page.locator('#sidebar-nav a')
    await links.first().waitFor({ state: 'attached' })
    await this.loaded()
    return links.evaluateAll((all) => all.map((link) => (link as HTMLAnchorElement).hash))
  }

  /** Until nothing is waited for any more, and what has come is drawn. */
  loaded(): Promise<void> {
    return this.page.evaluate(() => settled())
  }

  /** Presses the last thing that fits, if there still is one. */
  press(what: Locator): Promise<void> {
    return what.evaluateAll((all) => {
      ;(all.at(-1) as HTMLElement | undefined)?.click()
      return settled()
    })
  }

  async open(address: string): Promise<void> {
    this.#address = address
    await this.leave()
  }

  /** Closes the dialog that is open, and comes back to the tab if an act has led away from it. */
  async leave(): Promise<void> {
    await this.page.evaluate(async (address) => {
      closeModal(true)
      if (location.hash !== address) {
        const arrived = new Promise((resolve) => addEventListener('hashchange', resolve, { once: true }))
        location.hash = address
        await arrived
      }
      return settled()
    }, this.#address)
  }

  /** Opens a screen, and calls with each of its tabs. */
  async onTabs(screen: string, visit: (name: string) => unknown = () => {}): Promise<void> {
    const { page } = this
    await this.open(screen)
    const tabs = page.locator('.view .tab')
    const count = await tabs.count()
    for (let i = 0; i < Math.max(count, 1); i++) {
      const tab = count > 0 ? tabs.nth(i) : undefined
      // One of them is open from the beginning.
      if (tab && (await tab.getAttribute('aria-selected')) !== 'true') await this.press(tab)
      this.#address = await page.evaluate(() => location.hash)
      await visit(`${screen} ${(await tab?.textContent()) ?? ''}`.trim())
    }
  }

  /**
   * Opens each kind of dialog that the screen offers and that is not among those `opened` yet, once without and once with
   * a record that it is about.
   */
  async openDialogs(opened: Set<string>, visit: (kind: string) => unknown): Promise<void> {
    const openers = this.each(
      `${SCREEN} [data-act-click*=Modal]`,
      ({ kind }) => /^open\w*Modal/.test(kind) && !kind.includes(WITHOUT_DIALOG) && !opened.has(kind),
    )
    for await (const { kind, press } of openers) {
      opened.add(kind)
      await press()
      await this.page.locator(DIALOG).waitFor()
      await visit(kind)
      await this.leave()
    }
  }

  /** All controls that fit and are wanted, one after the other, also those that come meanwhile. */
  async *each(selector: string, isWanted: (control: Control) => boolean): AsyncGenerator<Control> {
    for (let next = await this.#find(selector, isWanted); next; next = await this.#find(selector, isWanted))
      yield next
  }

  /** The first control that fits and is wanted. */
  async #find(selector: string, isWanted: (control: Control) => boolean): Promise<Control | undefined> {
    const all = this.page.locator(selector)
    const found = await all.evaluateAll((controls) => {
      const kindOf = (control: Element): string => {
        const [fn, member, args] = JSON.parse(control.getAttribute('data-act-click') ?? '[]')
        if (typeof member === 'string' && member in erpModules)
          return args?.length > 0 ? `${member} of a record` : member
        // A function has a number behind its name that differs from page to page.
        return (
          fn?.replace(/:.*/, '') ?? `${control.className} ${control.closest('table')?.tHead?.textContent}`
        )
      }
      return controls.map((control) => {
        const others = control.closest('tr, li')?.querySelectorAll('[data-act-click]') ?? []
        return { kind: kindOf(control), state: [...others].map(kindOf).join(' ') }
      })
    })
    const controls = found.map((one, i) => {
      const element = all.nth(i)
      return { ...one, element, press: () => this.press(element) }
    })
    return controls.find(isWanted)
  }
}

const refuse = (route: Route): Promise<void> =>
  route.fulfill({ status: 400, json: { success: false, message: 'الآن لا.' } })

/** Lets a page know what it waits for. It hears of no other page, so that only what is done on it draws it anew. */
function standAlone(longestMs: number): void {
  const { fetch } = globalThis
  let awaited = 0
  const counted = async (...asked: Parameters<typeof fetch>) => {
    awaited++
    try {
      const answer = await fetch(...asked)
      const body = await answer.clone().blob()
      const text = await body.text()
      // On a busy machine the page would wait for its own copy of the body, while nothing seems to be awaited any more.
      answer.blob = async () => body
      body.text = async () => text
      return answer
    } finally {
      awaited--
    }
  }
  /** What has come is drawn within the next few tasks, unless it leads to another question. */
  const isSettled = async () => {
    const end = performance.now() + longestMs
    for (let quiet = 0; quiet < 5; quiet++) {
      await new Promise((next) => setTimeout(next))
      const loading = [...document.querySelectorAll('[data-state=loading]')]
      if (awaited > 0 || loading.some((card) => card.checkVisibility())) quiet = -1
      if (performance.now() > end) throw new Error(`${location.hash} is still loading.`)
    }
  }
  class DeafWorker {
    port = { postMessage() {} }
  }
  Object.assign(globalThis, { fetch: counted, settled: isSettled, SharedWorker: DeafWorker })
}

/** Chooses in the lists of a form in which nothing is chosen yet. Some offer nothing before a warehouse is. */
export async function chooseLists({ page }: Walker): Promise<void> {
  await page.locator(`${DIALOG} select:visible`).evaluateAll((lists) => {
    for (const list of lists as HTMLSelectElement[]) {
      if (list.value || list.options.length < 2) continue
      list.selectedIndex = 1
      list.dispatchEvent(new Event('change', { bubbles: true }))
    }
    return settled()
  })
}

/** Answers as somebody would who reads what the field is called. */
export async function answer(walker: Walker, field: Locator): Promise<void> {
  const { tag, type, role } = await field.evaluate((one: HTMLInputElement) => ({
    tag: one.tagName,
    type: one.inputMode || one.type,
    role: one.role,
  }))
  if (role === 'combobox') {
    await field.press('ArrowDown')
    await walker.loaded()
    await field.press('ArrowDown')
    await field.press('Enter')
  } else if (tag === 'SELECT') {
    const values = await field.evaluate((list: HTMLSelectElement) =>
      [...list.options].filter(({ disabled }) => !disabled).map((one) => one.value),
    )
    await field.selectOption(values.findLast(Boolean) ?? null)
  } else if (type === 'checkbox') await field.check()
  else
    await field.fill(
      { date: TODAY, time: '08:00', password: PASSWORD, decimal: '1', email: 'a@example.com' }[type] ?? 'نص',
    )
}

/** A page for somebody, which `begin` leads into the application. */
export const openWalker = async (url: string, userId = ADMIN): Promise<Walker> =>
  new Walker(url, await openPage(`${url}/locales/ar.json`, userId))

/**
 * Trade and its books have half of all forms, and few in common with the rest. What takes long goes through each half in a
 * file of its own.
 */
export const isOfTrade = (screen: string): boolean =>
  /^#\/(dashboard|accounting|sales|purchasing)/.test(screen)

interface Walk {
  /** What each page needs before it goes. */
  prepare?: (walker: Walker) => Promise<void>
  /** Which screens are gone through, if not all. */
  isMeant?: (screen: string) => boolean
}

/** Has all tabs of all screens visited, by several pages at a time. */
export async function walkTabs(
  url: string,
  visit: (walker: Walker, tab: string) => Promise<void>,
  { prepare, isMeant = () => true }: Walk = {},
): Promise<void> {
  const taken = new Set<string>()
  const walk = async () => {
    const walker = await openWalker(url)
    const screens = await walker.begin()
    await prepare?.(walker)
    for (const screen of screens.filter(isMeant)) {
      if (taken.has(screen)) continue
      taken.add(screen)
      await walker.onTabs(screen, (tab) => visit(walker, tab))
    }
  }
  await Promise.all(Array.from({ length: PAGES }, walk))
}
