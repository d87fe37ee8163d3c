/**
 * Checks all tabs and dialogs at one visit, because opening them takes long: layout and accessibility on a laptop and
 * a phone, printouts and exports.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { findAccessibilityFaults, findFaintTexts } from './accessibility.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import {
  findChangedIcons,
  findLayoutFaults,
  findLostFilterInput,
  LAPTOP,
  PHONE,
  showLongNotification,
} from './layouts.ts'
import { addSpecialDocuments, findCutElements, findOutputFaults, pressed, printIntoFrame } from './outputs.ts'
import { waitForValue } from './waiting.ts'
import { DIALOG, isTradeScreen, openWalker, SCREEN, type Walker, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
addSpecialDocuments()
// These names begin with Latin letters too, as those of the customers and products do.
db.run("UPDATE companies SET name = 'LG ' || name || ' Co.', address = 'B12 شارع 9، الدور 3'")
db.run("UPDATE accounts SET name_ar = 'LG ' || name_ar")
// One entry of each action is enough: the other hundreds only make the audit log and its printout slow.
db.run('DELETE FROM audit_logs WHERE rowid NOT IN (SELECT max(rowid) FROM audit_logs GROUP BY action)')
const { url } = await startServer()

const walker = await openWalker(url)
const { page } = walker
walker.opensWindows = true
await walker.openApplication()
await page.setViewportSize(LAPTOP)
await showLongNotification(walker)

it('tabs and dialogs have no faults in layout, accessibility, printouts or exports', async () => {
  const faults: string[] = []
  // Each half of the screens has its own list, because the same dialog can show different records there: the account
  // statement of a customer, and that of an employee.
  const opened = { trade: new Set<string>(), other: new Set<string>() }
  const check = async (walker: Walker, place: string, name: string) => {
    const found = [
      ...(await findChangedIcons(walker, name)),
      ...(await findCutElements(walker)),
      ...(await findLayoutFaults(walker, place)),
      // Again, because the page has another size now.
      ...(await findCutElements(walker)),
      ...(await findOutputFaults(walker, place, name)),
      ...(await findLostFilterInput(walker, place)),
    ]
    faults.push(...found.map((fault) => `${name}: ${fault}`))
  }
  const prepare = async (walker: Walker) => {
    await walker.page.setViewportSize(LAPTOP)
    await printIntoFrame(walker)
  }
  await walkTabs(
    url,
    async (walker, tab) => {
      await check(walker, SCREEN, tab)
      const openedInHalf = isTradeScreen(tab) ? opened.trade : opened.other
      await walker.openDialogs(openedInHalf, (kind) => check(walker, DIALOG, `${tab}, ${kind}`))
    },
    prepare,
  ).catch((error) => faults.push(`The walk ended early: ${error.stack}`))
  assert.deepEqual(faults, [])
  const dialogs = [...opened.trade, ...opened.other]
  assert.ok(dialogs.length > 40, `Too few dialogs found: ${dialogs}`)
  assert.ok(pressed.size > 60, `Too few printouts and exports found: ${[...pressed]}`)
})

it('the frame has no accessibility faults on a laptop or a phone', async () => {
  for (const size of [PHONE, LAPTOP]) {
    await page.setViewportSize(size)
    await walker.waitUntilLoaded()
    assert.deepEqual(await findAccessibilityFaults(page), [])
  }
})

/** The buttons of a workspace are at least this high. */
const LINE_HEIGHT = 28

it('the Tab key follows the order on screen in the head of each workspace', async () => {
  const screens = await page
    .locator('#sidebar-nav a')
    .evaluateAll((links) => links.map((link) => (link as HTMLAnchorElement).hash))
  const faults: string[] = []
  let visited = 0
  for (const screen of screens) {
    await walker.open(screen)
    for (const height of [LAPTOP.height, 860]) {
      await page.setViewportSize({ width: LAPTOP.width, height })
      const buttons = page.locator('.workspace-bar button')
      const places: { left: number; middle: number }[] = []
      await page.locator('#app-view-container').evaluate((view) => {
        view.tabIndex = -1
        view.focus()
      })
      for (let rest = await buttons.count(); rest > 0; rest--) {
        await page.keyboard.press('Tab')
        places.push(
          await page.evaluate(() => {
            const { left, top, height } = (document.activeElement as Element).getBoundingClientRect()
            return { left, middle: top + height / 2 }
          }),
        )
      }
      visited += places.length
      const isInOrder = places.every(({ left, middle }, i) => {
        const before = places[i - 1]
        const isOnLine = before && Math.abs(middle - before.middle) < LINE_HEIGHT / 2
        return !before || (isOnLine ? left < before.left : middle > before.middle)
      })
      if (!isInOrder) faults.push(`${screen} at a height of ${height}`)
    }
  }
  assert.deepEqual(faults, [])
  assert.ok(visited > 60, `Too few buttons found: ${visited}`)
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

it('Ctrl+P prints the document of the open screen, or an open dialog alone and in full', async () => {
  await walker.open('#/sales')
  const paper = page.waitForEvent('popup')
  await page.keyboard.press('Control+p')
  assert.match(await (await paper).title(), /سجل فواتير المبيعات/)
  await walker.press(page.locator(`${SCREEN} [data-act-click*=openCreate]`))
  await page.locator(DIALOG).waitFor()
  await page.emulateMedia({ media: 'print' })
  await waitForValue(() => page.locator('.app').isVisible(), false)
  await waitForValue(() => page.locator(DIALOG).isVisible(), true)
  await page.emulateMedia({ media: 'screen' })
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

it('the contrast check finds faint texts, but ignores large and disabled ones', async () => {
  const { page } = await openWalker(url)
  await page.setContent(`<style>::placeholder { color: #888 }</style><main>
    <p id="grey" style="color: #777">نص</p>
    <p id="slightly darker" style="color: #767676">نص</p>
    <p id="large" style="color: #888; font-size: 24px">نص</p>
    <p id="black on grey" style="background: #999">نص</p>
    <p id="black on grey, both transparent" style="background: #999; opacity: 0.7">نص</p>
    <div style="background: #0008"><p id="white on two shades" style="background: #0008; color: white">نص</p></div>
    <input id="placeholder" placeholder="نص"><input id="value" placeholder="نص" value="نص">
    <label id="label of a disabled field" style="color: #888">نص <input disabled></label>
  </main>`)
  const found = (await page.evaluate(findFaintTexts, 'main')).map((fault) => /id="(.*?)"/.exec(fault)?.[1])
  assert.deepEqual(found, ['grey', 'black on grey, both transparent', 'placeholder'])
})
