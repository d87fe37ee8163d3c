/** Every screen, tab and dialog, with long names and amounts in millions, on a laptop and on a phone. */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { it } from 'node:test'
import type { AxeResults, ElementContext, RunOptions } from 'axe-core'
import type { Page } from 'playwright-core'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { layoutFaults } from './layoutFaults.ts'
import { DIALOG, openWalker, SCREEN, type Walker, walkTabs } from './walk.ts'

declare const axe: { run(context: ElementContext, options: RunOptions): Promise<AxeResults> }

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

const LAPTOP = { width: 1366, height: 650 }
const PHONE = { width: 390, height: 800 }

fillGrandCompany()
const { url } = await startServer()

/** What somebody is told when he has done something, in two lines on a laptop, lies there while he goes on. */
async function prepare({ page }: Walker): Promise<void> {
  await page.setViewportSize(LAPTOP)
  // What is not drawn has no contrast either.
  await page.evaluate(() => document.adoptedStyleSheets.splice(0))
  await page.evaluate(AXE)
  await page.evaluate(
    (message) => void globalThis.QorveliumNotifications?.show(message, 'success', { duration: 1e9 }),
    'تم حفظ وترحيل فاتورة المبيعات رقم INV-2026-0013 وتحديث المخزون وحساب العميل بنجاح.',
  )
}

const walker = await openWalker(url)
const { page } = walker
await walker.begin()
await prepare(walker)

/** What those cannot use who hear the page or have only a keyboard. */
async function barriers(page: Page): Promise<string[]> {
  const { violations } = await page.evaluate(() =>
    // All rows of a table are alike.
    axe.run(
      { include: ['body'], exclude: ['tbody tr:nth-child(n + 9)'] },
      {
        resultTypes: ['violations'],
        // Browsers let the keyboard into whatever scrolls.
        rules: { 'scrollable-region-focusable': { enabled: false } },
      },
    ),
  )
  return violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join(' ')}`)
}

/** Two dates, of which one is half typed, while the report that was asked for by others is on its way. */
async function lostFilters(page: Page): Promise<string[]> {
  const bar = 'form[role=search]:has([type=date])'
  const within = (await page.locator(DIALOG).count()) > 0 ? DIALOG : SCREEN
  const days = page.locator(`${within} ${bar} [type=date]`)
  if ((await days.count()) < 2) return []
  const answers = Promise.withResolvers<void>()
  await page.route('**/api/tenant/**', async (route) => {
    await answers.promise
    await route.continue()
  })
  await page.locator(`${within} ${bar}`).evaluate((form: HTMLFormElement) => {
    form.id = 'asked-before'
    form.requestSubmit()
  })
  await days.last().fill('2026-11-30')
  await days.first().focus()
  await page.keyboard.type('0303')
  answers.resolve()
  await page.locator('#asked-before').waitFor({ state: 'detached' })
  await page.keyboard.type('2026')
  await page.unroute('**/api/tenant/**')
  const held = await days.evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value))
  return held.join() === '2026-03-03,2026-11-30' ? [] : [`lost what was typed into its filters: ${held}`]
}

/** On a laptop nobody scrolls a list of records sideways. */
const hiddenColumns = (page: Page): Promise<string[]> =>
  page
    .locator(
      `${SCREEN} :is([id^=table-container-], #bom-rows, #movement-rows, #leave-requests, #hr-attendance > .table-wrap)`,
    )
    .evaluateAll((places) =>
      places
        .filter(({ scrollWidth, clientWidth }) => innerWidth >= 1366 && scrollWidth > clientWidth + 1)
        .map(
          ({ id, className, scrollWidth, clientWidth }) =>
            `${scrollWidth - clientWidth}px wider than a laptop: ${id || className}`,
        ),
    )

const faults: string[] = []

/** Looks at what is open. It is left in the other size, in which the next one is looked at first. */
async function look({ page }: Walker, name: string): Promise<void> {
  const seen = async () => [...(await page.evaluate(layoutFaults)), ...(await hiddenColumns(page))]
  const found = [...(await barriers(page)), ...(await seen())]
  await page.setViewportSize(page.viewportSize()?.width === PHONE.width ? LAPTOP : PHONE)
  // What follows the scrolling of a table does so from the next picture on.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  found.push(...(await seen()), ...(await lostFilters(page)))
  faults.push(...found.map((fault) => `${name}: ${fault}`))
}

const opened = new Set<string>()

/** Looks at a tab, and at each kind of dialog that it offers. */
async function lookAround(walker: Walker, tab: string): Promise<void> {
  await look(walker, tab)
  await walker.openDialogs(opened, (kind) => look(walker, `${tab}, ${kind}`))
}

it('every tab and dialog can be read and used', async () => {
  await walkTabs(url, lookAround, prepare)
  assert.ok(opened.size > 40, `Only these were found: ${[...opened]}`)
  assert.deepEqual(faults, [])
})

it('what hangs from the top bar has no barriers', async () => {
  for (const menu of ['#notif-btn', '#user-menu-btn']) {
    await page.locator(menu).click()
    await walker.loaded()
    assert.deepEqual(await barriers(page), [])
  }
  await page.keyboard.press('Escape')
})

it('whoever goes through a new invoice by keyboard sees each field that he comes to', async () => {
  await walker.open('#/sales')
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات' }).click()
  for (let line = 0; line < 4; line++) await page.getByRole('button', { name: 'إضافة سطر بند يدوي' }).click()
  const last = page.getByRole('button', { name: 'حفظ وترحيل الفاتورة' })
  const hidden: string[] = []
  await page.locator('.invoice-lines input').last().focus()
  while (!(await last.evaluate((button) => button === document.activeElement))) {
    await page.keyboard.press('Tab')
    const covered = await page.evaluate(() => {
      const field = document.activeElement as HTMLElement
      const { left, top, width, height } = field.getBoundingClientRect()
      const seen = document.elementFromPoint(left + width / 2, top + height / 2)
      return field.contains(seen) || seen?.contains(field) ? '' : field.outerHTML
    })
    if (covered) hidden.push(covered)
  }
  assert.deepEqual(hidden, [])
  await walker.leave()
})

it('on a tablet that lies on its side the menu goes when somebody has chosen from it', async () => {
  const device = await page.context().newCDPSession(page)
  const screen = { width: 1180, height: 820, deviceScaleFactor: 1, mobile: true }
  await device.send('Emulation.setDeviceMetricsOverride', screen)
  await device.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  await page.locator('#sidebar-toggle').click()
  await page.locator('.nav-link[href="#/inventory"]').click()
  await page.locator('#app-sidebar').waitFor({ state: 'hidden' })
})
