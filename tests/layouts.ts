/** Checks the layout and accessibility of a tab or dialog on a laptop and a phone. */
import type { CDPSession, Page } from 'playwright-core'
import { findAccessibilityFaults } from './accessibility.ts'
import { controlFaults, layoutFaults } from './layoutFaults.ts'
import { SCREEN, type Walker } from './walk.ts'

declare const erpModules: Record<string, unknown>

export const LAPTOP = { width: 1366, height: 650 }
export const PHONE = { width: 390, height: 800 }
/** A laptop with a zoom of 125 %. */
const ZOOMED = { width: 1093, height: 520 }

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

interface Device {
  connection: CDPSession
  size: typeof LAPTOP
}

/** The size of each page, and the connection that changes it. */
const devices = new WeakMap<Page, Device>()

async function deviceOf(page: Page): Promise<Device> {
  const device = devices.get(page) ?? {
    connection: await page.context().newCDPSession(page),
    size: LAPTOP,
  }
  devices.set(page, device)
  return device
}

/**
 * Changes the size of a page. Takes half of the time of `Page.setViewportSize`, which resizes the window of the browser
 * too.
 */
const resize = ({ connection }: Device, size: typeof LAPTOP) =>
  connection.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })

/** Changes the size of a page from laptop to phone or back. */
async function switchSize(page: Page): Promise<void> {
  const device = await deviceOf(page)
  device.size = device.size === LAPTOP ? PHONE : LAPTOP
  await resize(device, device.size)
  // Styles that depend on the scroll position change a frame later.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
}

/**
 * Checks a tab or dialog, given by its selector, in both sizes, and the fields and buttons of a tab also with a zoom.
 * Leaves the page in the second size, with which the next check begins.
 */
export async function findLayoutFaults(walker: Walker, place: string): Promise<string[]> {
  const { page } = walker
  const check = async () => [...(await page.evaluate(layoutFaults)), ...(await page.evaluate(controlFaults))]
  await showLongNotification(walker)
  const found = [...(await findAccessibilityFaults(page, place)), ...(await check())]
  if (place === SCREEN) {
    await resize(await deviceOf(page), ZOOMED)
    found.push(...(await page.evaluate(controlFaults)))
  }
  await switchSize(page)
  return [...found, ...(await check())]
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
