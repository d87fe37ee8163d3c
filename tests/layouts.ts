/** Checks the layout and accessibility of a tab or dialog on a laptop and a phone. */
import type { CDPSession, Page } from 'playwright-core'
import { findAccessibilityFaults } from './accessibility.ts'
import { layoutFaults } from './layoutFaults.ts'
import type { Walker } from './walk.ts'

declare const erpModules: Record<string, unknown>

export const LAPTOP = { width: 1366, height: 650 }
export const PHONE = { width: 390, height: 800 }

/**
 * Shows a long notification that never disappears, and no other one, so that `layoutFaults` finds the controls that it
 * covers.
 */
export const showLongNotification = ({ page }: Walker): Promise<void> =>
  page.evaluate((message) => {
    if (document.querySelectorAll('.toast').length === 1) return
    globalThis.QorveliumNotifications?.clearAll()
    globalThis.QorveliumNotifications?.show(message, 'success', { duration: 1e9 })
  }, 'تم حفظ وترحيل فاتورة المبيعات رقم INV-2026-0013 وتحديث المخزون وحساب العميل بنجاح.')

/** The size of each page, and the connection that changes it. */
const devices = new WeakMap<Page, { connection: CDPSession; size: typeof LAPTOP }>()

/**
 * Changes the size of a page from laptop to phone or back. Takes half of the time of `Page.setViewportSize`,
 * which resizes the window of the browser too.
 */
async function switchSize(page: Page): Promise<void> {
  const { connection, size } = devices.get(page) ?? {
    connection: await page.context().newCDPSession(page),
    size: LAPTOP,
  }
  const next = size === LAPTOP ? PHONE : LAPTOP
  devices.set(page, { connection, size: next })
  await connection.send('Emulation.setDeviceMetricsOverride', {
    ...next,
    deviceScaleFactor: 1,
    mobile: false,
  })
  // Styles that depend on the scroll position change a frame later.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
}

/**
 * Checks a tab or dialog, given by its selector, in both sizes. Leaves the page in the second size, with which the
 * next check begins.
 */
export async function findLayoutFaults(walker: Walker, place: string): Promise<string[]> {
  const { page } = walker
  await showLongNotification(walker)
  const found = [...(await findAccessibilityFaults(page, place)), ...(await page.evaluate(layoutFaults))]
  await switchSize(page)
  return [...found, ...(await page.evaluate(layoutFaults))]
}

/**
 * Types dates into the filters of a report while an earlier request is still running, and reports lost input.
 */
export async function findLostFilterInput({ page }: Walker, place: string): Promise<string[]> {
  const bar = page.locator(`${place} form[role=search]:has([type=date])`)
  const days = bar.locator('[type=date]')
  if ((await days.count()) < 2) return []
  const answers = Promise.withResolvers<void>()
  await page.route('**/api/tenant/**', async (route) => {
    await answers.promise
    await route.continue()
  })
  await bar.evaluate((form: HTMLFormElement) => {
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

/**
 * The first icon of each member of `erpModules`, and where it was seen. Other buttons must use the same.
 */
const icons = new Map<string, { sign: string; name: string }>()

/** Buttons whose icon differs from that of an earlier button with the same action. */
export async function findChangedIcons({ page }: Walker, name: string): Promise<string[]> {
  const buttons = await page.evaluate(() =>
    [...document.querySelectorAll('[data-act-click]:has(use)')]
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
  const faults: string[] = []
  for (const { member, sign } of buttons) {
    const first = icons.get(member) ?? { sign, name }
    icons.set(member, first)
    if (first.sign !== sign)
      faults.push(`${member} has the icon "${sign}", but "${first.sign}" in ${first.name}`)
  }
  return faults
}
