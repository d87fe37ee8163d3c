import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page, Route } from 'playwright-core'
import { endSessions } from '../../../src/access/sessions.ts'
import { ADMIN, openPage, PASSWORD, PLATFORM_ADMIN, startServer, tokenOf } from '../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../tests/waiting.ts'

const { url } = await startServer()
const CONSOLE = `${url}/super-admin`
const ME = '**/api/superadmin/me'

async function signIn(page: Page, password = PASSWORD): Promise<void> {
  await page.locator('#admin-identifier').fill('superadmin')
  await page.locator('#admin-password').fill(password)
  await page.keyboard.press('Enter')
}

const alert = (page: Page, text: string) => page.locator('.alert:visible', { hasText: text }).waitFor()
const title = (page: Page, text: string) =>
  page.locator('#sa-page-title:visible', { hasText: text }).waitFor()

test('a tab stays signed in after a reload, and a new tab asks for the password', async () => {
  const page = await openPage(`${CONSOLE}#/companies`)
  const asked: string[] = []
  page.context().on('request', (request) => asked.push(new URL(request.url()).pathname))
  await signIn(page, 'wrong')
  await alert(page, 'متبقي 4 محاولات')
  await signIn(page)
  await page.locator('tr', { hasText: 'شركة النيل' }).waitFor()
  await page.reload()
  await page.locator('tr', { hasText: 'شركة النيل' }).waitFor()

  asked.length = 0
  const other = await page.context().newPage()
  await other.goto(CONSOLE, { waitUntil: 'networkidle' })
  await waitForValue(() => other.locator('#admin-login-form').isVisible(), true)
  assert.deepEqual(
    asked.filter((path) => path.startsWith('/api/')),
    [],
  )

  // Signing out must not depend on an answer of the server.
  await page.route('**/api/superadmin/logout', () => {})
  await page.locator('#sa-header-sign-out').click()
  await page.locator('#admin-login-form').waitFor()
  assert.equal(page.url(), `${CONSOLE}#/`)
  await page.reload()
  await page.locator('#admin-login-form').waitFor()
})

test('leaving a screen ends its requests, and their late answers are not drawn', async () => {
  const page = await openPage(CONSOLE)
  await page.route('**/api/superadmin/stats', () => {})
  const ended = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/stats'))
  await signIn(page)
  await title(page, 'نظرة عامة')
  await page.locator('#sidebar-nav a', { hasText: 'الشركات والعملاء' }).click()
  await page.locator('tr', { hasText: 'شركة النيل' }).waitFor()
  await ended
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await waitForValue(() => page.locator('.figure-card').count(), 0)
  await waitForValue(() => page.locator('tr', { hasText: 'شركة النيل' }).count(), 1)

  await page.evaluate(() => {
    location.hash = '#/nowhere'
  })
  await title(page, 'نظرة عامة')
  await waitForValue(() => page.locator('tr', { hasText: 'شركة النيل' }).count(), 1)
  await waitForValue(() => page.locator('#sidebar-nav .active').count(), 0)
})

test('a change of the address that is reported late does not open its screen again', async () => {
  const page = await openPage(`${CONSOLE}#/companies`)
  await signIn(page)
  await page.locator('tr', { hasText: 'شركة النيل' }).waitFor()
  const isKept = await page.evaluate(() => {
    const view = document.querySelector('.view')
    dispatchEvent(new HashChangeEvent('hashchange'))
    return view?.isConnected
  })
  assert.equal(isKept, true)
})

test('an ended session leads to the sign-in, and from there back to the screen', async () => {
  const page = await openPage(`${CONSOLE}#/companies`)
  await signIn(page)
  await page.getByRole('button', { name: 'إضافة شركة جديدة' }).click()
  endSessions({ userId: PLATFORM_ADMIN })
  await page.locator('#name').fill('شركة')
  await page.locator('#email').fill('new@company.example')
  await page.getByRole('button', { name: 'إنشاء الشركة' }).click()
  await alert(page, 'انتهت الجلسة أو تم تسجيل الخروج. يرجى إعادة تسجيل الدخول.')
  await waitForValue(() => page.locator('.modal-content').count(), 0)
  await signIn(page)
  await page.locator('tr', { hasText: 'شركة النيل' }).waitFor()
})

test('a failed check of the session shows the reason and can be repeated', async () => {
  const page = await openPage(`${url}/locales/ar.json`)
  const fail = (route: Route) => route.fulfill({ status: 503, body: 'busy' })
  await page.route(ME, fail)
  // The token of a company user gives no access.
  await page.goto(`${CONSOLE}?token=${tokenOf(ADMIN)}#/companies`)
  await page.getByText('خطأ من الخادم (رمز الاستجابة: 503)').waitFor()
  assert.equal(page.url(), `${CONSOLE}#/companies`)
  await page.unroute(ME, fail)
  await page.locator('#sa-auth-retry').click()
  await alert(page, 'غير مصرح لك بالوصول إلى لوحة الإدارة المركزية.')

  // The later of two checks decides, even if the earlier one is answered last.
  const held: Route[] = []
  await page.route(ME, (route) => void held.push(route))
  await page.goto(`${url}/locales/ar.json`)
  await page.goto(`${CONSOLE}?auth_token=${tokenOf(PLATFORM_ADMIN)}`)
  await page.waitForFunction(() => 'initSuperAdmin' in (globalThis.erpModules ?? {}))
  await page.evaluate(() => {
    const check = globalThis.erpModules?.initSuperAdmin as (force: boolean) => unknown
    check(true)
  })
  await waitUntil(() => held.length === 2)
  await held[0]?.fulfill({ status: 401, body: '{}' }).catch(() => {})
  await held[1]?.continue()
  await title(page, 'نظرة عامة')
})

test('on a phone the menu closes after a choice, and the screens fit the width', async () => {
  const page = await openPage(`${CONSOLE}?token=${tokenOf(PLATFORM_ADMIN)}`)
  await page.setViewportSize({ width: 390, height: 844 })
  const isWhole = () =>
    page.evaluate(() => {
      const screen = document.getElementById('sa-container')
      return screen !== null && screen.scrollWidth <= screen.clientWidth
    })
  for (const screen of ['استفسارات وطلبات العملاء', 'الإعدادات', 'الإعدادات']) {
    await page.locator('#sidebar-toggle').click()
    await page.locator('#sidebar-nav a', { hasText: screen }).click()
    await page.locator('#app-sidebar').waitFor({ state: 'hidden' })
    await page.locator('#sa-container .screen, .settings-tab').first().waitFor()
    await waitForValue(isWhole, true, screen)
  }
  await page.getByText('إعدادات النظام والنسخ الاحتياطي').click()
  await page.locator('#sa-system-form').waitFor()
  await waitForValue(isWhole, true)
})
