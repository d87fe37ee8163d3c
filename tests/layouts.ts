/** Checks the layout and accessibility of tabs and dialogs on a laptop and a phone. */
import assert from 'node:assert/strict'
import type { Page } from 'playwright-core'
import { findAccessibilityFaults } from './accessibility.ts'
import { layoutFaults } from './layoutFaults.ts'
import { DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

declare const erpModules: Record<string, unknown>

export const LAPTOP = { width: 1366, height: 650 }
export const PHONE = { width: 390, height: 800 }

/**
 * Shows a long notification that never disappears, so that `layoutFaults` finds the controls that it covers.
 */
export async function showLongNotification({ page }: Walker): Promise<void> {
  await page.setViewportSize(LAPTOP)
  await page.evaluate(
    (message) => void globalThis.QorveliumNotifications?.show(message, 'success', { duration: 1e9 }),
    'تم حفظ وترحيل فاتورة المبيعات رقم INV-2026-0013 وتحديث المخزون وحساب العميل بنجاح.',
  )
}

/**
 * Types dates into the filters of a report while an earlier request is still running, and reports lost input.
 */
async function findLostFilterInput(page: Page): Promise<string[]> {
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

/** Lists that need horizontal scrolling on a laptop. */
const findListsTooWide = (page: Page): Promise<string[]> =>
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

/**
 * Checks the open dialog or screen in both sizes. Leaves the page in the second size, with which the next
 * check begins.
 */
async function checkBothSizes({ page }: Walker): Promise<string[]> {
  const seen = async () => [...(await page.evaluate(layoutFaults)), ...(await findListsTooWide(page))]
  // The frame is the same on all screens, and `tradeLayouts.browser.test.ts` checks it.
  const part = (await page.locator(DIALOG).count()) > 0 ? DIALOG : SCREEN
  const found = [...(await findAccessibilityFaults(page, part)), ...(await seen())]
  await page.setViewportSize(page.viewportSize()?.width === PHONE.width ? LAPTOP : PHONE)
  // Styles that depend on the scroll position change a frame later.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  return [...found, ...(await seen()), ...(await findLostFilterInput(page))]
}

/** The buttons with an icon that call a member of `erpModules`. */
const readIconButtons = (page: Page): Promise<{ member: string; sign: string }[]> =>
  page.locator('[data-act-click]:has(use)').evaluateAll((buttons) =>
    buttons
      .map((button) => ({
        member: JSON.parse(button.getAttribute('data-act-click') ?? '[]')[1],
        sign:
          button
            .querySelector('use')
            ?.getAttribute('href')
            ?.replace(/.*#(sign-)?/, '') ?? '',
      }))
      .filter(({ member }) => typeof member === 'string' && member in erpModules),
  )

/** Checks all tabs of the selected screens, and each kind of dialog that they open. */
export async function testLayouts(url: string, isMeant: (screen: string) => boolean): Promise<void> {
  const faults: string[] = []
  const opened = new Set<string>()
  /**
   * The first icon of each member of `erpModules`, and where it was seen. Other buttons must use the same.
   */
  const icons = new Map<string, { sign: string; name: string }>()
  const check = async (walker: Walker, name: string) => {
    for (const { member, sign } of await readIconButtons(walker.page)) {
      const first = icons.get(member) ?? { sign, name }
      icons.set(member, first)
      if (first.sign !== sign)
        faults.push(`${name}: ${member} has the icon "${sign}", but "${first.sign}" in ${first.name}`)
    }
    for (const fault of await checkBothSizes(walker)) faults.push(`${name}: ${fault}`)
  }
  const checkTab = async (walker: Walker, tab: string) => {
    await check(walker, tab)
    await walker.openDialogs(opened, (kind) => check(walker, `${tab}, ${kind}`))
  }
  await walkTabs(url, checkTab, { prepare: showLongNotification, isMeant })
  assert.ok(opened.size > 20, `Too few dialogs found: ${[...opened]}`)
  assert.deepEqual(faults, [])
}
