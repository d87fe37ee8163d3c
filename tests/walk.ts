/** Goes through the running pages and finds by itself what they show: screens, their tabs, and what can be pressed there. */
import type { Locator, Page, Route } from 'playwright-core'
import { ADMIN, openPage } from './harness.ts'

declare const erpModules: Record<string, unknown>
declare function closeModal(force: boolean): boolean
declare function settled(): Promise<void>

/** So many pages share the work: most of the time each of them waits for an answer. */
const PAGES = 6

/** Something to press. */
export interface Control {
  /** What it does, with whichever record. */
  kind: string
  /** How its record stands: that shows in all that its row offers. */
  state: string
  /** Where it is, as long as nothing is drawn anew. */
  element: Locator
  /** Presses what is at its place, if there still is something. */
  press(): Promise<void>
}

/** What acts on a click, except for what opens a tab. */
export const CONTROLS = '[data-act-click]:not(.tab)'

/** One page at work in the application. */
export class Walker {
  readonly page: Page
  #address = ''
  /** What becomes of a request that would write something. */
  onWrite: (route: Route) => unknown = refuse

  constructor(page: Page) {
    this.page = page
    // Whoever is asked says yes, so that no act ends at its question.
    page.on('dialog', (dialog) => dialog.accept().catch(() => {}))
  }

  /** Opens the application and gives the addresses of its screens. */
  async begin(url: string): Promise<string[]> {
    const { page } = this
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.addInitScript(standAlone)
    await page.route('**/api/**', (route) =>
      route.request().method() === 'GET' ? route.fallback() : this.onWrite(route),
    )
    await page.goto(`${url}/app`)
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

  /** Closes the dialog that is open, and comes back to the tab if an act has led away from it. */
  async leave(): Promise<void> {
    await this.page.evaluate((address) => {
      closeModal(true)
      if (location.hash !== address) location.hash = address
      return settled()
    }, this.#address)
  }

  /** Opens a screen, and calls with each of its tabs. */
  async onTabs(screen: string, visit: (name: string) => Promise<void>): Promise<void> {
    const { page } = this
    this.#address = screen
    await this.leave()
    await page.locator(`.nav-link[href="${screen}"][aria-current]`).waitFor({ state: 'attached' })
    const count = await page.locator('.view .tab').count()
    for (let i = 0; i < Math.max(count, 1); i++) {
      const tab = count > 0 ? page.locator('.view .tab').nth(i) : undefined
      if (tab) await this.press(tab)
      this.#address = await page.evaluate(() => location.hash)
      await visit(`${screen} ${(await tab?.textContent()) ?? ''}`.trim())
    }
  }

  /** The first control that fits and is wanted. */
  async find(selector: string, isWanted: (control: Control) => boolean): Promise<Control | undefined> {
    const all = this.page.locator(selector)
    const found = await all.evaluateAll((controls) => {
      const kindOf = (control: Element): string => {
        const [fn, member] = JSON.parse(control.getAttribute('data-act-click') ?? '[]')
        if (typeof member === 'string' && member in erpModules) return member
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
function standAlone(): void {
  const { fetch } = globalThis
  let awaited = 0
  const counted = async (...asked: Parameters<typeof fetch>) => {
    awaited++
    try {
      const answer = await fetch(...asked)
      await answer.clone().text()
      return answer
    } finally {
      awaited--
    }
  }
  /** What has come is drawn within the next few tasks, unless it leads to another question. */
  const isSettled = async () => {
    for (let quiet = 0; quiet < 5; quiet++) {
      await new Promise((next) => setTimeout(next))
      if (awaited > 0 || document.querySelector('[data-state=loading]')) quiet = -1
    }
  }
  class DeafWorker {
    port = { postMessage() {} }
  }
  Object.assign(globalThis, { fetch: counted, settled: isSettled, SharedWorker: DeafWorker })
}

/** Has all tabs of all screens visited, by several pages at a time. */
export async function walkTabs(
  url: string,
  visit: (walker: Walker, tab: string) => Promise<void>,
): Promise<void> {
  const taken = new Set<string>()
  const walk = async () => {
    const walker = new Walker(await openPage(`${url}/locales/ar.json`, ADMIN))
    for (const screen of await walker.begin(url)) {
      if (taken.has(screen)) continue
      taken.add(screen)
      await walker.onTabs(screen, (tab) => visit(walker, tab))
    }
  }
  await Promise.all(Array.from({ length: PAGES }, walk))
}
