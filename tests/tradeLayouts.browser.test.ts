/**
 * Layout and accessibility of the application frame, and of the screens and dialogs for accounting, sales and
 * purchasing.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { findAccessibilityFaults } from './accessibility.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { LAPTOP, PHONE, showLongNotification, testLayouts } from './layouts.ts'
import { isTradeScreen, openWalker } from './walk.ts'

fillCompanyWithLongTexts()
const { url } = await startServer()

const walker = await openWalker(url)
const { page } = walker
await walker.openApplication()
await showLongNotification(walker)

it('tabs and dialogs have no layout or accessibility faults', () => testLayouts(url, isTradeScreen))

it('the frame has no accessibility faults on a laptop or a phone', async () => {
  for (const size of [PHONE, LAPTOP]) {
    await page.setViewportSize(size)
    await walker.waitUntilLoaded()
    assert.deepEqual(await findAccessibilityFaults(page), [])
  }
})

it('the menus of the top bar have no accessibility faults', async () => {
  for (const menu of ['#notif-btn', '#user-menu-btn']) {
    await page.locator(menu).click()
    await walker.waitUntilLoaded()
    assert.deepEqual(await findAccessibilityFaults(page), [])
  }
  await page.keyboard.press('Escape')
})

it('each field of a new invoice is visible when the Tab key reaches it', async () => {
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
  await walker.returnToTab()
})

it('the menu closes after a choice on a tablet in landscape format', async () => {
  const device = await page.context().newCDPSession(page)
  const screen = { width: 1180, height: 820, deviceScaleFactor: 1, mobile: true }
  await device.send('Emulation.setDeviceMetricsOverride', screen)
  await device.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  await page.locator('#sidebar-toggle').click()
  await page.locator('.nav-link[href="#/inventory"]').click()
  await page.locator('#app-sidebar').waitFor({ state: 'hidden' })
})
