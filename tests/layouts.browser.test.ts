/** Every screen, tab and dialog, with long names and amounts in millions, on a laptop and on a phone. */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { it } from 'node:test'
import type { AxeResults, ElementContext, RunOptions } from 'axe-core'
import type { Request } from 'playwright-core'
import { fillGrandCompany } from './grandCompany.ts'
import { ADMIN, openPage, startServer } from './harness.ts'
import { layoutFaults } from './layoutFaults.ts'

declare const axe: { run(context: ElementContext, options: RunOptions): Promise<AxeResults> }
declare function closeModal(force: boolean): boolean

const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

const LAPTOP = { width: 1366, height: 650 }
const PHONE = { width: 390, height: 800 }

/** Whoever has no access to the tax authority is told so instead. */
const WITHOUT_DIALOG = 'openEtaSubmitModal'

fillGrandCompany()
const { url } = await startServer()
const page = await openPage(`${url}/locales/ar.json`, ADMIN)
// What is still fading in cannot be read yet.
await page.emulateMedia({ reducedMotion: 'reduce' })

const asked = new Set<Request>()
page.on('request', (request) => request.url().includes('/api/tenant/') && asked.add(request))
page.on('requestfinished', (request) => asked.delete(request))
page.on('requestfailed', (request) => asked.delete(request))

await page.goto(`${url}/app`)
await page.evaluate(AXE)
await page.locator('#sidebar-nav a').first().waitFor({ state: 'attached' })
// What somebody is told when he has done something, in two lines on a laptop, lies there while he goes on.
await page.evaluate(
  (message) => void globalThis.QorveliumNotifications?.show(message, 'success', { duration: 1e9 }),
  'تم حفظ وترحيل فاتورة المبيعات رقم INV-2026-0013 وتحديث المخزون وحساب العميل بنجاح.',
)
const screens = await page
  .locator('#sidebar-nav a')
  .evaluateAll((links) => links.map((link) => (link as HTMLAnchorElement).hash))

/** Until nothing is waited for any more. */
async function loaded(): Promise<void> {
  do await page.waitForFunction(() => !document.querySelector('[data-state=loading]'))
  while (asked.size > 0)
}

/** What those cannot use who hear the page or have only a keyboard. */
async function barriers(): Promise<string[]> {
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
async function lostFilters(): Promise<string[]> {
  const bar = 'form[role=search]:has([type=date])'
  const within = (await page.locator('.modal-content').count()) > 0 ? '.modal-content' : '#app-view-container'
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

/** What is wrong with what is open. It is left in the other size, in which the next one is looked at first. */
async function faultsOf(name: string): Promise<string[]> {
  await loaded()
  const faults = [...(await barriers()), ...(await page.evaluate(layoutFaults))]
  await page.setViewportSize(page.viewportSize()?.width === PHONE.width ? LAPTOP : PHONE)
  // What follows the scrolling of a table does so from the next picture on.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  faults.push(...(await page.evaluate(layoutFaults)), ...(await lostFilters()))
  return faults.map((fault) => `${name}: ${fault}`)
}

const seen = new Set([''])

/** Opens each kind of dialog that a screen offers, once without and once with a record that it is about. */
async function faultsOfDialogs(): Promise<string[]> {
  const faults: string[] = []
  const buttons = page.locator('#app-view-container [data-act-click]')
  const calls = await buttons.evaluateAll((all) =>
    all.map((button) => /"open\w*Modal",\[./.exec((button as HTMLElement).dataset.actClick ?? '')?.[0] ?? ''),
  )
  for (const call of calls) {
    if (seen.has(call) || call.includes(WITHOUT_DIALOG)) continue
    seen.add(call)
    await page.locator(`#app-view-container [data-act-click*='${call}']`).first().dispatchEvent('click')
    await page.locator('.modal-content').waitFor()
    faults.push(...(await faultsOf(call)))
    await page.evaluate(() => closeModal(true))
  }
  return faults
}

for (const screen of screens)
  it(`${screen} can be read and used`, async () => {
    const faults: string[] = []
    await page.evaluate((hash) => Object.assign(location, { hash }), screen)
    await page.locator(`.nav-link[href="${screen}"][aria-current=page]`).waitFor({ state: 'attached' })
    await loaded()
    const tabs = await page.locator('.view .tab').all()
    for (const tab of tabs.length > 0 ? tabs : [null]) {
      await tab?.dispatchEvent('click')
      faults.push(...(await faultsOf((await tab?.textContent()) ?? screen)), ...(await faultsOfDialogs()))
    }
    assert.deepEqual(faults, [])
  })

it('what hangs from the top bar has no barriers', async () => {
  await page.setViewportSize(LAPTOP)
  for (const menu of ['#notif-btn', '#user-menu-btn']) {
    await page.locator(menu).click()
    await loaded()
    assert.deepEqual(await barriers(), [])
  }
  await page.keyboard.press('Escape')
})

it('whoever goes through a new invoice by keyboard sees each field that he comes to', async () => {
  await page.evaluate(() => Object.assign(location, { hash: '#/sales' }))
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
  await page.evaluate(() => closeModal(true))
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
