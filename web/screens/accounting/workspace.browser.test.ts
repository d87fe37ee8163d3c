import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { before, it } from 'node:test'
import { unzipSync } from 'fflate'
import type { Page, Route } from 'playwright-core'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/app#/accounting`, ADMIN)
})

const openTab = (view = page) => view.locator('.tab[aria-selected=true]')
const head = (view = page) => view.locator('.workspace-head')

async function goTo(route: string): Promise<void> {
  await page.goto(`${server.url}/app#/apps`)
  await page.goto(`${server.url}/app#/${route}`)
  await page.locator('#accounting-tab-content [class]').first().waitFor()
}

it('opens the tab in the address, or else the last ledger', async () => {
  const tabs = {
    accounting: 'قيود اليومية العامة',
    'accounting/coa': 'دليل الحسابات',
    'accounting/periods': 'السنوات والفترات المالية',
    'accounting/journal': 'قيود اليومية العامة',
    'accounting/trial': 'ميزان المراجعة',
  }
  for (const [route, label] of Object.entries(tabs)) {
    await goTo(route)
    await waitForValue(() => openTab().innerText(), label, route)
  }
  await goTo('accounting/expenses')
  await waitForValue(() => openTab().count(), 0)

  await goTo('accounting/trial')
  await page.locator('tr', { hasText: '211000' }).getByText('كشف').click()
  await page.getByText('رصيد أول المدة - رأس المال').waitFor()
  await goTo('accounting')
  await waitForValue(() => openTab().innerText(), 'دفتر الأستاذ العام')
  await page.getByText('رصيد أول المدة - رأس المال').waitFor()
})

it('shows the open tab in heading and address, and supports arrow keys', async () => {
  await goTo('accounting/opening')
  await page.getByRole('tab', { name: 'ميزان المراجعة' }).focus()
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
  const heading = page.locator('#page-title', { hasText: 'دفتر الأستاذ العام' })
  await heading.waitFor()
  await page.reload()
  await heading.waitFor()
  await page.getByText('يرجى اختيار حساب مالي').waitFor()
  await waitForValue(() => openTab().innerText(), 'دفتر الأستاذ العام')
})

it('shows a ledger from the date that was typed before its account was chosen', async () => {
  await page.fill('#gl-dateFrom', '2026-03-01')
  await page.fill('#gl-account', '211000')
  await page.keyboard.press('Enter')
  await page.locator('.carried', { hasText: '2026-03-01' }).waitFor()
  await waitForValue(() => page.inputValue('#gl-dateFrom'), '2026-03-01')
})

it('opens the tab of a link even if the screen is refreshed at the same time', async () => {
  await goTo('accounting/adjustments')
  await page.evaluate("location.hash = '#/accounting/trial'; void erpModules.refreshActiveModule()")
  await page.getByText('✓ ميزان المراجعة متوازن').waitFor()
  await waitForValue(() => openTab().innerText(), 'ميزان المراجعة')
})

it('lists a voucher as soon as it is recorded', async () => {
  await goTo('accounting/journal')
  await page.evaluate('void erpModules.openAddCustomerReceiptModal()')
  await page.locator('#pmt-account-search-input').fill('411000')
  await page.locator('.picker-option', { hasText: '411000' }).click()
  await page.locator('[name=amount]').fill('250')
  await page.getByRole('button', { name: 'حفظ وترحيل سند القبض' }).click()
  await page.locator('tbody tr', { hasText: 'REC-2026-0001' }).waitFor()
  await waitForValue(() => openTab().innerText(), 'سندات القبض والصرف')
})

it('uses the period that the user has chosen until it is closed', async () => {
  const { data: years } = await server.api<{ id: string }[]>('GET', 'tenant/fiscal-years')
  const yearId = years[0]?.id
  const periods = await server.api<{ id: string; name: string }[]>(
    'GET',
    `tenant/accounting-periods?fiscal_year_id=${yearId}`,
  )
  const february = periods.data[1]
  await page.evaluate(`erpModules.setManualPeriodOverride('${yearId}', '${february?.id}')`)
  await goTo('accounting')
  await waitForValue(() => head().innerText(), /فترة 2 .*\s*مفتوحة ✓\s*يدوي/)

  await server.api('POST', `tenant/accounting-periods/${february?.id}/close`, { reason: 'انتهى الشهر' })
  await head().getByText('يدوي').waitFor({ state: 'detached' })
  await waitForValue(() => page.evaluate('erpModules.getManualPeriodOverride()'), null)
})

it('follows the company to a closed, read-only year and back', async () => {
  const year = { name: 'سنة 2025', start_date: '2025-01-01', end_date: '2025-12-31' }
  const { data } = await server.api<{ id: string }>('POST', 'tenant/fiscal-years', {
    ...year,
    generate_periods: false,
  })
  await server.api('POST', `tenant/fiscal-years/${data.id}/close`)
  await goTo('accounting/opening')
  await page.getByText('OP-2026-0001').waitFor()
  await server.api('POST', `tenant/fiscal-years/${data.id}/view`)

  await page.locator('#tab-btn-adjustments').click()
  await page.getByText('وضع استعراض بيانات سنة مالية مغلقة: سنة 2025').waitFor()
  await waitForValue(() => openTab().innerText(), 'قيود التسوية')
  await waitForValue(() => head().getByText('دمج الدليل الموحد').count(), 0)
  await goTo('accounting/opening')
  await page.getByText('لا توجد قيود افتتاحية مسجلة بعد').waitFor()

  await page.getByText('العودة إلى السنة النشطة').click()
  await head().getByText('دمج الدليل الموحد').waitFor()
  await waitForValue(() => openTab().innerText(), 'السنوات والفترات المالية')
})

it('keeps the tab that the user opens while the workspace is drawn again for another year', async () => {
  const view = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  // Without events, the page notices the other year only when it reloads a tab.
  await view.addInitScript(() => {
    Object.assign(globalThis, {
      SharedWorker: class {
        port = { postMessage() {} }
      },
    })
  })
  await view.goto(`${server.url}/app#/accounting/opening`)
  await view.getByText('OP-2026-0001').waitFor()
  const { data: years } = await server.api<{ id: string; name: string }[]>('GET', 'tenant/fiscal-years')
  const past = years.find(({ name }) => name === 'سنة 2025')
  await server.api('POST', `tenant/fiscal-years/${past?.id}/view`)

  /** Holds back all requests for a path. */
  const hold = async (path: string) => {
    const held: Route[] = []
    await view.route(`**/api/tenant/${path}`, (route) => void held.push(route))
    return held
  }
  const settings = await hold('settings?*')
  await view.evaluate('void erpModules.refreshActiveModule()')
  await waitUntil(() => settings.length === 1)
  await view.locator('#tab-btn-adjustments').click()
  await waitUntil(() => settings.length === 2)
  const statuses = await hold('fiscal-years/status')
  for (const [i, route] of settings.entries()) {
    await route.continue()
    await waitUntil(() => statuses.length === i + 1)
  }
  await view.locator('#accounting-tab-content').evaluate((area) => area.classList.add('outdated'))
  for (const route of statuses) await route.continue()
  await view.locator('#accounting-tab-content:not(.outdated)').waitFor()
  await waitForValue(() => openTab(view).innerText(), 'قيود التسوية')
  await server.api('POST', 'tenant/fiscal-years/clear-viewing')
})

it('is available to users who may only read reports', async () => {
  const role = await server.api<{ id: string }>('POST', 'tenant/roles', {
    name: 'مراجع خارجي',
    permissions: ['accounting.report.view'],
  })
  const user = { name: 'هدى', username: 'hoda', password: '123456', roleId: role.data.id }
  const { data } = await server.api<{ id: string }>('POST', 'tenant/users', user)
  const view = await openPage(`${server.url}/app#/accounting`, data.id)
  await view.getByText('يرجى اختيار حساب مالي').waitFor()
  await waitForValue(() => view.locator('.tab').allInnerTexts(), ['دفتر الأستاذ العام', 'ميزان المراجعة'])
  await view.locator('#tab-btn-trial').click()
  await view.getByText('✓ ميزان المراجعة متوازن').waitFor()
  await waitForValue(() => view.getByRole('button', { name: 'قيد يومية' }).count(), 0)
})

it('exports lists of any length, and reports a failure', async () => {
  await page.route('**/tenant/journal-entries', async (route) => {
    const { data } = await server.api<object[]>('GET', 'tenant/journal-entries')
    const long = Array.from({ length: 3000 }, (_, i) => ({ ...data[0], id: `${i}`, entry_number: `JE-${i}` }))
    await route.fulfill({ json: { success: true, data: long } })
  })
  await goTo('accounting/journal')
  const button = page.getByRole('button', { name: 'تصدير إكسل' })
  const [download] = await Promise.all([page.waitForEvent('download'), button.click()])
  const files = unzipSync(await readFile(await download.path()))
  const sheet = new TextDecoder().decode(files['xl/worksheets/sheet1.xml'])
  assert.ok(sheet.split('<row ').length > 3000)

  await page.evaluate(() => {
    URL.createObjectURL = () => {
      throw new Error('no room')
    }
  })
  await button.click()
  await page.getByText('تعذر إعداد ملف الإكسل').waitFor()
  await page.unroute('**/tenant/journal-entries')
  await page.reload()
})

it('shows an error if the fiscal year cannot be loaded, instead of the setup screen', async () => {
  await page.route('**/fiscal-years/status', (route) => route.abort())
  await page.goto(`${server.url}/app#/apps`)
  await page.goto(`${server.url}/app#/accounting/accounts`)
  await page.getByText('تعذر تحميل البيانات').waitFor()
  await page.unroute('**/fiscal-years/status')
  // The page also retries by itself, possibly before the click.
  await Promise.any([page.getByText('إعادة المحاولة').click(), head().waitFor()])
  await head().waitFor()
  await waitForValue(() => openTab().innerText(), 'دليل الحسابات')
})

it('reloads when the server is back, and opens the sign-in page when the session has ended', async () => {
  const view = await openPage(`${server.url}/app#/accounting/opening`, ADMIN)
  await view.getByText('OP-2026-0001').waitFor()
  const { port } = new URL(server.url)
  await server.stop()
  await view.locator('#tab-btn-fiscal').click()
  await view.getByText('تعذر الاتصال بالخادم').first().waitFor()
  server = await startServer({ PORT: port })
  await view.getByText('قائمة السنوات المالية المسجلة').waitFor()

  await server.api('POST', 'auth/logout')
  const leave = async () => {
    await view.locator('#tab-btn-opening').click()
    await view.getByRole('button', { name: 'تسجيل الدخول من جديد' }).click()
  }
  const left = view.waitForURL('**/desktop-login?expired=1')
  // The page is also notified of the end of its session, possibly before the click.
  await Promise.any([leave(), left])
  await left
})
