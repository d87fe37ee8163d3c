import assert from 'node:assert/strict'
import { afterEach, before, describe, it } from 'node:test'
import type { Page, Route } from 'playwright-core'
import type { CompanyUser } from '../../src/company/users.ts'
import { db } from '../../src/db/connections.ts'
import {
  ADMIN,
  CLERK,
  ctxOf,
  holdClock,
  openPage,
  PASSWORD,
  PLATFORM_ADMIN,
  signIn,
  startServer,
} from '../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../tests/waiting.ts'
import { SCREENS } from './screens.ts'
import type { PageSession } from './session.ts'

/** Globals inside the page. `drawn` records the calls of the screens' renderers. */
declare const drawn: string[]
declare const sources: (EventTarget & { onmessage(event: { data: string }): void })[]

const server = await startServer()

/** The number of pages and browsers subscribed to the company's events. */
async function countStreams(): Promise<number> {
  const { data } = await server.api<{ connectedWorkstations: number }>('GET', 'system/network-info')
  return data.connectedWorkstations
}

// Wait until no page listens, because open pages would react to the changes of later tests.
afterEach(async () => {
  await waitUntil(async () => (await countStreams()) === 0)
})

/** Opens the application with fake screens that record their calls. */
async function openApp(
  address = '#/sales',
  { userId = ADMIN, prepare }: { userId?: string; prepare?: (page: Page) => Promise<unknown> } = {},
): Promise<Page> {
  const page = await openPage(`${server.url}/locales/ar.json`)
  await page.evaluate((token) => Object.assign(localStorage, { reduveroz_oveva: token }), signIn(userId))
  await page.addInitScript(
    ({ renderers, switches }) => {
      const drawn: string[] = []
      const draw = (name: string) => (view: HTMLElement, tab?: string) => {
        drawn.push(tab ? `${name} ${tab}` : name)
        view.innerHTML = `<h2>${name}</h2><div data-tab="first"><form><input id="typed"></form></div>`
      }
      const open = (name: string) => (tab: string) => drawn.push(`${name}(${tab ?? ''})`)
      Object.assign(globalThis, {
        drawn,
        erpModules: Object.fromEntries([
          ...renderers.map((name) => [name, draw(name)]),
          ...switches.map((name) => [name, open(name)]),
        ]),
      })
    },
    {
      renderers: SCREENS.map(({ renderer }) => renderer),
      switches: [...SCREENS.flatMap(({ switchTab }) => switchTab ?? []), 'openLowStockReportModal'],
    },
  )
  // The real screens would replace the fake ones.
  await page.route('**/js/screens.js', (route) => route.fulfill({ contentType: 'text/javascript', body: '' }))
  await prepare?.(page)
  await page.goto(`${server.url}/app${address}`)
  return page
}

const success = (data: unknown) => ({ json: { success: true, data } })
const title = (page: Page) => page.locator('#page-title').textContent()
const links = (page: Page) => page.locator('.nav-link').allTextContents()

async function goTo(page: Page, address: string): Promise<void> {
  await page.locator('.view').waitFor({ state: 'attached' })
  await page.evaluate(async (address) => {
    location.hash = address
    await new Promise((resolve) => addEventListener('hashchange', () => setTimeout(resolve), { once: true }))
  }, address)
}

/** Addresses with the expected title and the expected calls of the screens. */
const ADDRESSES: [address: string, title: string, ...asked: string[]][] = [
  ['#/dashboard', 'لوحة التحكم التنفيذية', 'renderDashboard'],
  ['#/purchasing/whatever', 'إدارة المشتريات والموردين', 'renderPurchasing'],
  ['#/accounting/coa', 'المالية والمحاسبة العامة', 'renderAccounting accounts', 'switchAccTab(accounts)'],
  [
    '#/accounting/periods',
    'إدارة السنوات والفترات المالية',
    'renderAccounting fiscal',
    'switchAccTab(fiscal)',
  ],
  ['#/accounting/constructor', 'المالية والمحاسبة العامة', 'renderAccounting'],
  ['#/inventory/low-stock', 'المخازن وإدارة المخزون', 'renderInventory', 'openLowStockReportModal()'],
  ['#/manufacturing/boms', 'التصنيع والإنتاج الصناعي', 'renderManufacturing boms', 'switchMfgTab(boms)'],
  ['#/payroll-runs/7', 'الموارد البشرية', 'renderHr'],
  ['#/projects/5', 'لوحة التحكم التنفيذية', 'renderDashboard'],
  ['#/reports/trial-balance', 'ميزان المراجعة المالي', 'renderTrialBalanceReport'],
  ['#/reports/profit', 'التقارير المالية والتشغيلية', 'renderReports'],
  ['#settings/', 'إعدادات الشركة والملف التجاري', 'renderCompanySettingsView'],
  [
    '#/settings/backups',
    'إدارة قاعدة البيانات والنسخ الاحتياطي',
    'renderUnifiedDatabaseManagementView backup',
    'switchUnifiedDatabaseTab(backup)',
  ],
  [
    '#/settings/database',
    'إدارة قاعدة البيانات والنسخ الاحتياطي',
    'renderUnifiedDatabaseManagementView status',
    'switchUnifiedDatabaseTab(status)',
  ],
  ['#/settings/users/x', 'إدارة قاعدة البيانات والنسخ الاحتياطي'],
  ['#/constructor', 'إدارة قاعدة البيانات والنسخ الاحتياطي'],
]

/** Collects the requests to an address, so that the test can answer them later. */
async function holdAnswers(page: Page, address: string): Promise<Route[]> {
  const held: Route[] = []
  await page.route(address, (route) => void held.push(route))
  return held
}

describe('the start', () => {
  it('accepts a token stored under either name, and otherwise leads to the sign-in', async () => {
    const page = await openApp('#/sales', {
      prepare: (page) =>
        page.evaluate(() => {
          localStorage.ziredarar_uziraze_duvor = localStorage.reduveroz_oveva
          localStorage.removeItem('reduveroz_oveva')
        }),
    })
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    await page.evaluate(() => localStorage.clear())
    await page.reload()
    await page.waitForURL('**/desktop-login')
  })

  it('leads to the sign-in page with the reason when the session has expired or was ended', async () => {
    const session = signIn(CLERK)
    db.run("UPDATE sessions SET expires_at = datetime('now', '-1 minute') WHERE token = ?", session)
    for (const [token, reason] of [
      [session, 'انتهت صلاحية الجلسة لمرور فترة عدم نشاط'],
      ['ended', 'كما يحدث عند تغيير كلمة المرور'],
    ] as const) {
      const page = await openApp('', {
        prepare: (page) =>
          page.evaluate((old) => Object.assign(localStorage, { reduveroz_oveva: old }), token),
      })
      await page.waitForURL('**/desktop-login?expired=1')
      await page.getByText(reason).waitFor()
      await waitForValue(() => page.evaluate(() => localStorage.reduveroz_oveva), undefined)
    }
  })

  it('shows what is wrong with the server, and starts again on request', async () => {
    const page = await openApp('#/sales', {
      prepare: (page) => page.route('**/api/auth/me', (route) => route.abort()),
    })
    const view = page.locator('#app-view-container')
    const retry = page.getByRole('button', { name: 'إعادة المحاولة' })
    await view.getByText('تعذر الاتصال بخادم').waitFor()

    const answers: [Parameters<Route['fulfill']>[0], text: string][] = [
      [{ status: 500, body: '' }, 'HTTP status 500: Internal Server Error'],
      [{ json: { success: false, message: 'الحساب قيد المراجعة.' } }, 'الحساب قيد المراجعة.'],
      [{ body: '<html>' }, 'خطأ أثناء تهيئة مساحة العمل'],
    ]
    for (const [answer, text] of answers) {
      await page.unroute('**/api/auth/me')
      await page.route('**/api/auth/me', (route) => route.fulfill(answer))
      await retry.click()
      await view.getByText(text).waitFor()
    }
    await page.unroute('**/api/auth/me')
    await retry.click()
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    // Retrying must not have added further listeners for address changes.
    await goTo(page, '#/purchasing')
    await waitForValue(() => page.evaluate(() => drawn), ['renderSales', 'renderPurchasing'])
  })

  it('does not open the application without the company’s settings', async () => {
    const page = await openApp('#/sales', {
      prepare: (page) => page.route('**/api/tenant/settings?*', (route) => route.abort()),
    })
    await page.getByText('تعذر تحميل إعدادات المنشأة').waitFor()
    await page.unroute('**/api/tenant/settings?*')
    await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
  })

  it('loads a single style sheet, which the browser can cache', async () => {
    const sheets: number[] = []
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        page.on('response', (response) => {
          if (response.request().resourceType() === 'stylesheet') sheets.push(response.status())
        })
      },
    })
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    const address = await page.locator('link[rel=stylesheet]').getAttribute('href')
    const first = await fetch(server.url + address)
    const again = { headers: { 'If-None-Match': first.headers.get('etag') ?? '' } }
    assert.deepEqual([sheets, (await fetch(server.url + address, again)).status], [[200], 304])
  })

  it('adds session and time headers to requests to the API, and to no others', async () => {
    const page = await openApp()
    const headersOf = async (address: string, headers = {}) => {
      const [request] = await Promise.all([
        page.waitForRequest((request) => request.url().endsWith(address)),
        page.evaluate(([address, headers]) => fetch(address, { headers }), [address, headers] as const),
      ])
      const { authorization, ...all } = await request.allHeaders()
      return [authorization?.slice(0, 7), all['x-client-timezone'], all['x-client-local-date']?.length]
    }
    assert.deepEqual(await headersOf('/api/health'), ['Bearer ', 'Africa/Cairo', 10])
    assert.deepEqual(await headersOf('/api/health', { 'X-Client-Timezone': 'Asia/Riyadh' }), [
      'Bearer ',
      'Asia/Riyadh',
      10,
    ])
    assert.deepEqual(await headersOf('/locales/ar.json'), [undefined, undefined, undefined])
    await page.evaluate(() => localStorage.setItem('qorvelium_company', '{"timezone":"Arab Standard Time"}'))
    assert.deepEqual(await headersOf('/api/health'), ['Bearer ', 'Asia/Riyadh', 10])
  })

  it('loads the company’s fiscal year, and warns about a wrong clock', async () => {
    const warning = 'يوجد فارق 7 دقائق بين ساعة جهازك وساعة الخادم.'
    const settings = {
      current_fiscal_year: { id: '2026' },
      viewing_fiscal_year: { id: '2025', is_viewing: true },
    }
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        const drift = { isDriftExceeded: true, warning }
        await page.route('**/api/public/time', (route) => route.fulfill(success({ drift })))
        await page.route('**/api/tenant/settings?*', (route) => route.fulfill(success(settings)))
      },
    })
    await page.getByText(warning).waitFor()
    const known = await page.evaluate(() => {
      const { currentActiveFiscalYear, currentEffectiveFiscalYear, isViewingClosedFiscalYear } =
        globalThis as unknown as PageSession
      return [currentActiveFiscalYear?.id, currentEffectiveFiscalYear?.id, isViewingClosedFiscalYear]
    })
    assert.deepEqual(known, ['2026', '2025', true])
  })

  it('keeps the warning about a clock that is days off until the user closes it', async () => {
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        await page.clock.install()
        await page.route('**/api/public/time', (route) => {
          const deviceTime = new Date(Date.now() + 3 * 86_400_000).toISOString()
          return route.continue({
            headers: { ...route.request().headers(), 'x-client-device-time': deviceTime },
          })
        })
      },
    })
    const warning = page.getByRole('alert').filter({ hasText: 'بمقدار 3 أيام' })
    await warning.waitFor()
    await page.clock.runFor(60_000)
    await warning.getByRole('button').click()
    await waitForValue(() => warning.count(), 0)
  })

  it('reloads when another user signs in on another page, but not when the same user does', async () => {
    const page = await openApp()
    await page.getByText('سلمى عبد الرحمن').first().waitFor()
    const other = await page.context().newPage()
    await other.goto(`${server.url}/locales/ar.json`)
    const signInAs = (id: string) =>
      other.evaluate(
        ([id, token]) =>
          Object.assign(localStorage, {
            reduveroz_oveva: token,
            qorvelium_user: JSON.stringify({ id, at: Date.now() }),
          }),
        [id, signIn(id)],
      )
    await page.fill('#typed', 'لم يحفظ بعد')
    await signInAs(ADMIN)
    await page.waitForTimeout(200)
    await waitForValue(() => page.inputValue('#typed'), 'لم يحفظ بعد')
    await page.fill('#typed', '')
    await signInAs(CLERK)
    await page.getByText('كريم منصور').first().waitFor()
  })

  it('ends the session on this page, on other pages and on the server', async () => {
    const page = await openApp()
    const token = await page.evaluate(() => localStorage.reduveroz_oveva)
    const other = await page.context().newPage()
    await other.goto(`${server.url}/app#/sales`)
    await page.locator('#user-menu-btn').click()
    await page.getByRole('button', { name: 'تسجيل الخروج' }).click()
    await Promise.all([page, other].map((one) => one.locator('#companyEmail').waitFor()))
    const kept = await page.evaluate(() =>
      Object.keys(localStorage).filter((key) => /reduveroz|company/.test(key)),
    )
    const answer = await fetch(`${server.url}/api/auth/me`, { headers: { Authorization: `Bearer ${token}` } })
    assert.deepEqual([kept, answer.status], [[], 401])
  })
})

describe('a session that ends under typed input', () => {
  const question = (page: Page) => page.getByRole('dialog').filter({ hasText: 'انتهت جلسة العمل' })

  async function answer(page: Page, password: string): Promise<void> {
    await question(page).locator('[type=password]').fill(password)
    await question(page).getByRole('button', { name: 'متابعة العمل' }).click()
  }

  const endSession = (page: Page) =>
    page.evaluate(async () => {
      const headers = { Authorization: `Bearer ${localStorage.reduveroz_oveva}` }
      await fetch('/api/auth/logout', { method: 'POST', headers })
    })

  it('asks for the password in place, and then repeats the refused request', async () => {
    const page = await openApp()
    await page.fill('#typed', 'لم يحفظ بعد')
    await endSession(page)
    const saved = page.evaluate(async () => {
      const body = JSON.stringify({ name: 'الفجر' })
      const answer = await fetch('/api/tenant/customers', { method: 'POST', body })
      return answer.status
    })
    await question(page).waitFor()
    await waitForValue(() => page.locator('#typed').evaluate((field) => field.matches(':focus')), false)
    // After the last button the focus leaves the dialog, and the page below could react to keys.
    await page.evaluate(() => document.addEventListener('keydown', ({ key }) => drawn.push(key)))
    for (const key of ['Tab', 'Tab', 'Tab', 'Escape', 'Escape', 'Escape']) await page.keyboard.press(key)
    await waitForValue(() => page.evaluate(() => drawn), ['renderSales'])
    await answer(page, 'wrong')
    await question(page).getByText('كلمة المرور غير صحيحة').waitFor()
    await answer(page, PASSWORD)
    await question(page).waitFor({ state: 'detached' })
    await waitForValue(() => page.locator('#typed').evaluate((field) => field.matches(':focus')), true)
    await waitForValue(async () => [await saved, await page.inputValue('#typed')], [201, 'لم يحفظ بعد'])

    // The new session receives events again.
    await waitUntil(async () => (await countStreams()) === 1)
    await page.fill('#typed', '')
    const before = await page.evaluate(() => drawn.length)
    await server.api('POST', 'tenant/customers', { name: 'الشروق' })
    await waitUntil(async () => (await page.evaluate(() => drawn.length)) > before)
  })

  it('continues only when its own user signs in again, also on another page', async () => {
    const page = await openApp()
    await page.fill('#typed', 'لم يحفظ بعد')
    const other = await page.context().newPage()
    await other.goto(`${server.url}/locales/ar.json`)
    const store = (items: Record<string, string>) =>
      other.evaluate((items) => Object.assign(localStorage, items), items)
    const signInAs = (id: string) => {
      const token = signIn(id)
      const user = JSON.stringify({ id })
      return store({ reduveroz_oveva: token, ziredarar_uziraze_duvor: token, qorvelium_user: user })
    }
    await other.evaluate(() => localStorage.clear())
    await question(page).waitFor()
    // The page may check by itself who is signed in.
    const asked: string[] = []
    page.on('request', (request) => asked.push(new URL(request.url()).pathname))
    await signInAs(CLERK)
    await page.evaluate(() => void fetch('/api/tenant/customers'))
    await waitUntil(() => asked.includes('/api/auth/me'))
    assert.ok(!asked.includes('/api/tenant/customers'))
    await signInAs(ADMIN)
    await question(page).waitFor({ state: 'detached' })
    await waitUntil(() => asked.includes('/api/tenant/customers'))
    await waitForValue(() => page.inputValue('#typed'), 'لم يحفظ بعد')
  })

  it('refuses another user who has taken over the user name', async () => {
    const page = await openApp()
    await page.fill('#typed', 'لم يحفظ بعد')
    const { username } = ctxOf(ADMIN).user
    const sessions = () => db.all('SELECT 1 FROM sessions').length
    const rename = (id: string, name: string | null) =>
      db.run('UPDATE users SET username = ? WHERE id = ?', name, id)
    rename(ADMIN, 'salma')
    rename(CLERK, username)
    await endSession(page)
    await page.evaluate(() => void fetch('/api/tenant/customers'))
    await question(page).waitFor()
    const before = sessions()
    await answer(page, PASSWORD)
    await question(page).getByText('اسم المستخدم هذا صار لمستخدم آخر').waitFor()
    await waitForValue(sessions, before)
    await waitForValue(() => page.evaluate(() => localStorage.qorvelium_user), undefined)
    rename(CLERK, 'clerk')
    rename(ADMIN, username)
    await answer(page, PASSWORD)
    await question(page).waitFor({ state: 'detached' })
  })

  it('sends no requests while it waits, and catches up afterwards', async () => {
    const page = await openApp()
    await page.fill('#typed', 'لم يحفظ بعد')
    const colleague = await page.context().newPage()
    await colleague.goto(`${server.url}/locales/ar.json`)
    await colleague.evaluate(
      ([id, token]) =>
        Object.assign(localStorage, {
          reduveroz_oveva: token,
          ziredarar_uziraze_duvor: token,
          qorvelium_user: JSON.stringify({ id }),
        }),
      [CLERK, signIn(CLERK)],
    )
    await question(page).waitFor()
    await colleague.goto(`${server.url}/app#/sales`)
    await waitUntil(async () => (await countStreams()) === 1)
    const asked: string[] = []
    page.on('request', (request) => asked.push(new URL(request.url()).pathname))
    for (let places = 0; places <= 3; places++) {
      const heard = colleague.waitForRequest('**/api/tenant/notifications')
      await server.api('PUT', 'tenant/settings', { number_decimal_places: places })
      await heard
    }
    await answer(page, PASSWORD)
    await question(page).waitFor({ state: 'detached' })
    const decimals = () =>
      page.evaluate(() =>
        Number((globalThis as unknown as PageSession).companySettings?.number_decimal_places),
      )
    await waitForValue(decimals, 3)
    await waitUntil(() => asked.includes('/api/tenant/notifications'))
    const settings = asked.filter((path) => path === '/api/tenant/settings')
    assert.ok(settings.length <= 2, `${settings.length} requests`)
    await server.api('PUT', 'tenant/settings', { number_decimal_places: 2 })
    await waitForValue(decimals, 2)
  })
})

describe('the router', () => {
  it('draws the screen and the tab that each address names', async () => {
    const page = await openApp()
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    for (const [address, heading, ...asked] of ADDRESSES) {
      await page.evaluate(() => drawn.splice(0))
      await goTo(page, address)
      await waitForValue(
        async () => [await title(page), ...(await page.evaluate(() => drawn))],
        [heading, ...asked],
        address,
      )
    }
  })

  it('uses the path of the page if the address has no fragment', async () => {
    const page = await openApp('/settings/users')
    await page.getByRole('heading', { name: 'renderUsersManagementView' }).waitFor()
    await page.goto(`${server.url}/app/dashboard`)
    await page.getByRole('heading', { name: 'renderDashboard' }).waitFor()
  })

  it('shows the latest screen even if an earlier one answers later', async () => {
    const page = await openApp('#/dashboard')
    await page.evaluate(() => {
      const late = (view: HTMLElement) =>
        new Promise<void>((resolve) => {
          Object.assign(globalThis, {
            answer: () => {
              view.innerHTML = 'late'
              resolve()
            },
          })
        })
      Object.assign(globalThis.erpModules ?? {}, { renderHr: late })
    })
    await goTo(page, '#/hr')
    await goTo(page, '#/sales')
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    await page.evaluate(() => (globalThis as unknown as { answer(): void }).answer())
    await waitForValue(() => page.locator('#app-view-container h2').textContent(), 'renderSales')
    await waitForValue(() => page.evaluate(() => drawn), ['renderDashboard', 'renderSales'])
  })

  it('redraws the open screen when its link is clicked', async () => {
    const page = await openApp()
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    await page.getByRole('link', { name: 'المبيعات والعملاء' }).click()
    await page.locator('#typed').focus()
    await page.evaluate(() => document.querySelector<HTMLAnchorElement>('[data-view=hr]')?.click())
    await page.getByRole('heading', { name: 'renderHr' }).waitFor()
    await waitForValue(() => page.evaluate(() => document.activeElement?.id), 'app-view-container')
    await waitForValue(
      async () => (await page.evaluate(() => drawn)).slice(0, 3),
      ['renderSales', 'renderSales', 'renderHr'],
    )
  })

  it('does not draw the open screen again when the change to its address is reported late', async () => {
    const page = await openApp('#/hr')
    await page.getByRole('heading', { name: 'renderHr' }).waitFor()
    await page.evaluate(() => dispatchEvent(new HashChangeEvent('hashchange')))
    await waitForValue(() => page.evaluate(() => drawn), ['renderHr'])
  })

  it('folds the sidebar after a screen was chosen or Escape was pressed', async () => {
    const page = await openApp()
    const widthOf = () => page.locator('#app-sidebar').evaluate((menu) => (menu as HTMLElement).offsetWidth)
    const folded = await widthOf()
    // Until the application has started, the sidebar has no link for the Tab key to reach.
    await page.locator('.nav-link').first().waitFor()
    for (const [key, heading] of [
      ['Enter', 'renderSales'],
      ['Escape', 'renderSales'],
    ] as const) {
      await page.locator('#sidebar-customize').focus()
      await page.keyboard.press('Tab')
      await waitUntil(async () => (await widthOf()) > folded)
      await page.getByRole('link', { name: 'المبيعات والعملاء' }).focus()
      await page.keyboard.press(key)
      await page.getByRole('heading', { name: heading }).waitFor()
      await waitForValue(widthOf, folded)
      await waitForValue(() => page.evaluate(() => document.activeElement?.id), 'app-view-container')
    }
    // The pointer stays where the sidebar was. The sidebar unfolds only after the pointer has left and
    // returned.
    const sign = page.getByRole('link', { name: 'المشتريات والموردين' }).locator('svg')
    await sign.hover()
    await waitUntil(async () => (await widthOf()) > folded)
    await sign.click()
    await page.getByRole('heading', { name: 'renderPurchasing' }).waitFor()
    await waitForValue(widthOf, folded)
    await page.mouse.move(100, 400)
    await sign.hover()
    await waitUntil(async () => (await widthOf()) > folded)
  })

  it('unfolds the whole sidebar even if the browser’s search has scrolled it', async () => {
    const page = await openApp()
    const menu = page.locator('#app-sidebar')
    await menu.evaluate((folded) => folded.scrollBy({ left: -1000 }))
    await menu.hover({ position: { x: 10, y: 10 } })
    const hidden = () => menu.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)
    await waitForValue(hidden, 0)
    assert.equal(await menu.evaluate(({ scrollLeft }) => scrollLeft), 0)
  })

  it('closes a dialog by the back button, and asks before leaving typed input', async () => {
    const page = await openApp('#/inventory/products')
    await page.getByRole('heading', { name: 'renderInventory' }).waitFor()
    await waitForValue(() => page.title(), /^المخازن وإدارة المخزون — /)
    const back = () => page.evaluate(() => history.back())
    const route = () => page.evaluate(() => location.hash)

    await page.locator('#sidebar-customize').click()
    await back()
    await page.locator('.modal-content').waitFor({ state: 'detached' })
    await waitForValue(route, '#/inventory/products')

    await page.fill('#typed', 'لم يحفظ بعد')
    const questions: string[] = []
    page.on('dialog', (question) => {
      questions.push(question.type())
      return question.dismiss()
    })
    await page.getByRole('link', { name: 'المبيعات والعملاء' }).click()
    await page.evaluate(() => location.reload())
    await waitUntil(() => questions.length === 2)
    await waitForValue(
      async () => [questions, await route(), await page.inputValue('#typed')],
      [['confirm', 'beforeunload'], '#/inventory/products', 'لم يحفظ بعد'],
    )
  })

  it('hides the menu from which a dialog was opened', async () => {
    const page = await openApp()
    await page.setViewportSize({ width: 390, height: 800 })
    await page.locator('#sidebar-toggle').click()
    await page.locator('#sidebar-customize').click()
    await page.locator('.modal-content').waitFor()
    await waitForValue(() => page.locator('#app-sidebar:popover-open').count(), 0)
  })

  it('explains why a screen cannot be shown, and offers a retry', async () => {
    const page = await openApp('#/dashboard')
    // The page retries by itself when the event stream connects, so wait for that first.
    await page.locator('#lan-topbar-pill[data-connected=true]').waitFor({ state: 'attached' })
    await page.evaluate(() => {
      const { erpModules } = globalThis
      const { renderSales } = erpModules as { renderSales: unknown }
      const fail = () => {
        Object.assign(erpModules ?? {}, { renderSales })
        throw new Error('قاعدة البيانات <مقفلة>')
      }
      Object.assign(erpModules ?? {}, { renderSales: fail, renderHr: undefined })
      dispatchEvent(
        new ErrorEvent('error', { message: 'Broken', filename: 'http://x/js/hr.js?v=1', lineno: 7 }),
      )
    })
    await goTo(page, '#/sales')
    await page.getByText('قاعدة البيانات <مقفلة>').waitFor()
    const opened = page.getByRole('heading', { name: 'renderSales' }).waitFor()
    // On a slow machine the page may retry by itself before the click.
    await Promise.any([page.getByRole('button', { name: 'إعادة المحاولة' }).click(), opened])
    await opened

    await goTo(page, '#/hr')
    await page.getByText('(erpModules.renderHr)').waitFor()
    await page.getByText('Broken (hr.js:7)').waitFor()
  })
})

describe('rights', () => {
  it('determine the visible menu entries and the screens that open', async () => {
    const admin = await openApp()
    const clerk = await openApp('#/purchasing', { userId: CLERK })
    await clerk.getByText('غير مصرح بالدخول لهذه الوحدة').waitFor()
    await goTo(clerk, '#/settings/users')
    await clerk.getByText('هذه الصفحة مخصصة لمدير الشركة فقط').waitFor()
    await waitForValue(() => title(clerk), 'غير مصرح بالدخول')
    await goTo(clerk, '#/about')
    await clerk.getByRole('heading', { name: 'renderAboutAndUpdates' }).waitFor()

    await waitForValue(async () => (await links(admin)).length, SCREENS.filter(({ menu }) => menu).length)
    await waitForValue(
      () => links(clerk),
      [
        'لوحة التحكم الرئيسية',
        'دليل التطبيقات',
        'المالية والمحاسبة',
        'المبيعات والعملاء',
        'المخازن والمستودعات',
        'التقارير والتحليلات',
        'حول النظام والدعم الفني',
      ],
    )
    await waitForValue(
      async () => [
        await admin.locator('#user-menu-entries a').count(),
        await clerk.locator('#user-menu-entries a').count(),
      ],
      [5, 0],
    )
  })
})

it('platform administrators are sent to the back office', async () => {
  const page = await openApp('', { userId: PLATFORM_ADMIN })
  await page.waitForURL('**/super-admin')
})

describe('the menu preferences', () => {
  const PREFERENCES = '**/api/tenant/user/menu-preferences'

  it('hide entries, and are not undone by a late answer', async () => {
    let held: Route[] = []
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        held = await holdAnswers(page, PREFERENCES)
      },
    })
    await waitUntil(() => held.length === 1)
    await page.getByRole('button', { name: 'تخصيص القائمة' }).click()
    const boxes = await page.getByRole('checkbox').all()
    for (const box of boxes) await box.uncheck()
    await page.getByRole('button', { name: 'حفظ التخصيص' }).click()
    await page.getByText('يرجى إبقاء عنصر واحد على الأقل').waitFor()

    await page.getByRole('button', { name: 'إظهار الكل' }).click()
    await page.getByRole('checkbox', { name: 'لوحة التحكم الرئيسية' }).uncheck()
    await page.getByRole('checkbox', { name: 'دليل التطبيقات' }).uncheck()
    await page.getByRole('button', { name: 'حفظ التخصيص' }).click()
    await waitUntil(() => held.length === 2)
    const [atStart, save] = held as [Route, Route]
    const sent = save.request().postDataJSON()
    assert.deepEqual(sent, { hiddenItems: ['dashboard', 'apps'] })
    await save.fulfill(success(sent))
    await page.getByText('تم حفظ تخصيص القائمة الجانبية بنجاح.').waitFor()
    await atStart.fulfill(success({ hiddenItems: [] }))

    const first = 'المالية والمحاسبة'
    await waitForValue(
      async () => [(await links(page))[0], await page.locator('.nav-title').first().textContent()],
      [first, 'منظومة ERP المتكاملة'],
    )
    // The next visit starts with the stored preferences, before the server has answered.
    await page.reload()
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    await waitForValue(async () => (await links(page))[0], first)
  })

  it('no longer store entries that the user may not open', async () => {
    const sent: unknown[] = []
    const page = await openApp('#/sales', {
      userId: CLERK,
      prepare: (page) =>
        page.route(PREFERENCES, (route) => {
          if (route.request().method() !== 'GET') sent.push(route.request().postDataJSON())
          return route.fulfill(success({ hiddenItems: ['hr', 'sales'] }))
        }),
    })
    await waitUntil(async () => !(await links(page)).includes('المبيعات والعملاء'))
    await page.getByRole('button', { name: 'تخصيص القائمة' }).click()
    await waitForValue(() => page.getByRole('checkbox', { name: 'الموارد البشرية' }).isEnabled(), false)
    await page.getByRole('button', { name: 'إظهار الكل' }).click()
    await page.getByRole('button', { name: 'حفظ التخصيص' }).click()
    await page.getByText('تم حفظ تخصيص القائمة الجانبية بنجاح.').waitFor()
    assert.deepEqual(sent, [{ hiddenItems: [] }])
  })
})

describe('the notifications', () => {
  const LIST = '**/api/tenant/notifications'
  const notice = (id: string, more: object = {}) => ({
    id,
    type: 'SYSTEM',
    module: null,
    title: id,
    message: 'تفاصيل',
    link: null,
    priority: 'NORMAL',
    created_at: '2026-03-01T10:00:00.000Z',
    read_at: null,
    ...more,
  })
  const READ = { read_at: '2026-03-14 09:00:00' }

  it('show unread ones first, then the latest, and count the unread ones', async () => {
    const list = [
      notice('read', { ...READ, created_at: '2026-03-15T10:00:00.000Z' }),
      notice('undated', { created_at: 'أمس' }),
      notice('old', { type: 'hr', module: 'manufacturing', priority: 'URGENT' }),
      notice('new', { created_at: '2026-03-02 10:00:00', module: 'SALES' }),
      ...Array.from({ length: 96 }, (_, i) => notice(`${i}`, { created_at: null })),
    ]
    const page = await openApp('#/sales', {
      prepare: (page) => page.route(LIST, (route) => route.fulfill(success(list))),
    })
    const badges = page.locator('#notif-badge, #notif-count-badge')
    await waitUntil(async () => (await badges.allTextContents()).join() === '99,99 غير مقروء')
    list.push(notice('last'))
    await page.evaluate(() =>
      (globalThis as unknown as { fetchNotifications(): unknown }).fetchNotifications(),
    )
    await waitForValue(() => badges.allTextContents(), ['99+', '100 غير مقروء'])

    const cards = page.locator('#notif-list article')
    const [newest, old] = await cards.allTextContents()
    assert.match(newest ?? '', /المبيعات والعملاء.*new/s)
    assert.match(old ?? '', /الموارد البشرية.*عاجل.*old/s)
    await waitForValue(() => cards.last().textContent(), /read.*تمت القراءة/s)
    await waitForValue(() => cards.filter({ hasText: 'undated' }).textContent(), /أمس/)
  })

  it('are marked as read when opened, and stay so when an older answer arrives', async () => {
    let held: Route[] = []
    const marked: string[] = []
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        held = await holdAnswers(page, LIST)
        await page.route(`${LIST}/*/read`, (route) => {
          marked.push(new URL(route.request().url()).pathname)
          return route.fulfill(success({}))
        })
      },
    })
    const unread = [notice('a', { link: '/app/hr' }), notice('b', { link: '#/nowhere' })]
    await waitUntil(() => held.length === 1)
    await held[0]?.fulfill(success(unread))
    await page.getByRole('button', { name: 'الإشعارات' }).click()
    // Otherwise the next request would supersede this answer.
    await page.getByRole('link', { name: 'معاينة السجل' }).waitFor()
    await page.evaluate(
      () => void (globalThis as unknown as { fetchNotifications(): unknown }).fetchNotifications(),
    )
    await page.getByRole('link', { name: 'معاينة السجل' }).click()
    await waitUntil(() => held.length === 3)
    await held[2]?.fulfill(success(unread.map((one) => ({ ...one, ...READ }))))
    await page.getByRole('heading', { name: 'renderHr' }).waitFor()
    await held[1]?.fulfill(success(unread))

    assert.deepEqual(marked, ['/api/tenant/notifications/a/read'])
    await waitForValue(() => page.locator('#notif-dropdown').isVisible(), false)
    await waitForValue(() => page.locator('#notif-badge').isVisible(), false)
  })
})

describe('changes by others', () => {
  const addCustomer = (name: string) => server.api('POST', 'tenant/customers', { name })
  const drawings = (page: Page) => page.evaluate(() => drawn.length)

  it('refresh the affected screen, but never over typed input', async () => {
    // A slow page would also refresh for changes by earlier tests, which it may have missed while it connected.
    const forgetEarlierChanges = () => {
      const { parse } = JSON
      JSON.parse = (text) => {
        const event = parse(text)
        if (event?.type === 'CONNECTED') delete event.quietMs
        return event
      }
    }
    const prepare = (page: Page) => page.addInitScript(forgetEarlierChanges)
    const sales = await openApp('#/sales', { prepare })
    const purchasing = await openApp('#/purchasing', { prepare })
    await sales.getByRole('heading', { name: 'renderSales' }).waitFor()
    await purchasing.getByRole('heading', { name: 'renderPurchasing' }).waitFor()
    await waitUntil(async () => (await countStreams()) === 2)
    // This screen refreshes some seconds later. The clock is stopped, because a slow machine may take that
    // long.
    await holdClock(purchasing)
    await Promise.all(['أ', 'ب', 'ج'].map(addCustomer))
    await waitUntil(async () => (await drawings(sales)) > 1)

    await sales.locator('#typed').fill('لم يحفظ بعد')
    await sales.clock.install()
    const heard = sales.waitForRequest('**/api/tenant/notifications')
    await addCustomer('د')
    await heard
    await sales.clock.runFor(5000)
    await waitForValue(() => drawings(sales), 2)
    await sales.locator('#typed').fill('')
    await sales.clock.runFor(1000)
    await purchasing.clock.runFor(1000)
    await waitForValue(async () => [await drawings(sales), await drawings(purchasing)], [3, 1])

    await sales.locator('#typed').fill('حُفظ')
    await addCustomer('هـ')
    await sales.evaluate(() => {
      const { inputSaved } = globalThis as unknown as typeof import('./typedInput.ts')
      inputSaved(document.forms[0] as HTMLFormElement)
    })
    await waitUntil(async () => (await drawings(sales)) === 4)
  })

  it('to company and rights reach open pages', async () => {
    const page = await openApp('#/purchasing', { userId: CLERK })
    await page.getByText('غير مصرح بالدخول لهذه الوحدة').waitFor()
    await waitUntil(async () => (await countStreams()) === 1)
    await server.api('PUT', 'tenant/profile', { name: 'النيل الجديدة', tax_number: '987-654' })
    const known = () =>
      page.evaluate(() => (globalThis as unknown as PageSession).currentCompany?.tax_number ?? '')
    await waitForValue(known, '987-654')
    await waitForValue(() => page.locator('#sidebar-company-name').textContent(), 'النيل الجديدة')

    const { data } = await server.api<CompanyUser[]>('GET', 'tenant/users')
    const permissions = data.find(({ id }) => id === CLERK)?.permissions ?? []
    const key = 'purchasing.invoice.view'
    await server.api('PUT', `tenant/users/${CLERK}`, { permissions: [...permissions, key] })
    await page.getByRole('heading', { name: 'renderPurchasing' }).waitFor()
    await server.api('PUT', `tenant/users/${CLERK}`, { permissions })
    await page.getByText('غير مصرح بالدخول لهذه الوحدة').waitFor()
    await waitForValue(async () => (await links(page)).includes('المشتريات والموردين'), false)
  })

  it('to the company’s settings apply at once to open pages, and to those that are loading them', async () => {
    const setDecimals = (places: number) =>
      server.api('PUT', 'tenant/settings', { number_decimal_places: places })
    const changeBeforeAnswer = async (route: Route) => {
      const response = await route.fetch()
      await setDecimals(3)
      await route.fulfill({ response })
    }
    const page = await openApp('#/sales', {
      prepare: (page) => page.route('**/api/tenant/settings?*', changeBeforeAnswer, { times: 1 }),
    })
    const decimals = () =>
      page.evaluate(() =>
        Number((globalThis as unknown as PageSession).companySettings?.number_decimal_places),
      )
    await waitForValue(decimals, 3)
    await setDecimals(2)
    await waitForValue(decimals, 2)
  })

  /** A page whose event stream and clock are controlled by the tests. */
  let page: Page
  before(async () => {
    page = await openApp('#/sales', {
      prepare: (page) =>
        page.addInitScript(() => {
          Reflect.deleteProperty(globalThis, 'SharedWorker')
          class Stream extends EventTarget {
            static CLOSED = 2
            readyState = 1
            constructor() {
              super()
              sources.push(this as unknown as (typeof sources)[number])
            }
            close(): void {}
          }
          Object.assign(globalThis, { sources: [], EventSource: Stream })
        }),
    })
    await holdClock(page)
  })

  async function openWithStream(address: string) {
    await page.goto(`${server.url}/locales/ar.json`)
    await page.goto(`${server.url}/app${address}`)
    await page.waitForFunction(() => drawn.length > 0)
    const tell = (module: string, action?: string) =>
      page.evaluate(
        (data) => sources.at(-1)?.onmessage({ data }),
        JSON.stringify({ type: 'RECORD_MUTATED', module, action }),
      )
    const beat = (version = 'one') =>
      page.evaluate((data) => sources.at(-1)?.dispatchEvent(new MessageEvent('alive', { data })), version)
    return { page, tell, beat }
  }

  it('in other subjects are shown after a pause, or after half a minute at the latest', async () => {
    for (const [address, module] of [
      ['#/dashboard', 'SALES'],
      ['#/inventory', 'SALES'],
    ] as const) {
      const { page, tell } = await openWithStream(address)
      const start = await drawings(page)
      const work = async (seconds: number) => {
        for (let passed = 0; passed < seconds; passed += 4) {
          await tell(module)
          await page.clock.runFor(4000)
        }
      }
      await work(20)
      await waitForValue(() => drawings(page), start, address)
      await work(16)
      await waitForValue(() => drawings(page), start + 1, address)
      await page.clock.runFor(6000)
      await waitForValue(() => drawings(page), start + 2, address)
    }
  })

  it('wait while the user has selected text, but only for a limited time', async () => {
    const { page, tell } = await openWithStream('#/sales')
    const start = await drawings(page)
    await page.evaluate(() => getSelection()?.selectAllChildren(document.querySelector('.view') as Element))
    await tell('SALES')
    await page.clock.runFor(20_000)
    await waitForValue(() => drawings(page), start)
    await page.clock.runFor(11_000)
    await waitForValue(() => drawings(page), start + 1)
  })

  it('of the year leave the focus in a field, but only for a limited time', async () => {
    const { page, tell } = await openWithStream('#/sales')
    const start = await drawings(page)
    const settings = { current_fiscal_year: { id: 'other' } }
    await page.route('**/api/tenant/settings?*', (route) => route.fulfill(success(settings)), { times: 1 })
    await page.focus('#typed')
    await tell('SETTINGS', 'SET_ACTIVE_FISCAL_YEAR')
    const year = () => page.evaluate(() => (globalThis as unknown as PageSession).currentActiveFiscalYear?.id)
    await waitForValue(year, 'other')
    await page.clock.runFor(20_000)
    await waitForValue(() => drawings(page), start)
    await page.clock.runFor(11_000)
    // The address does not name this tab, so it is opened again.
    const redrawn = ['renderSales', 'renderSales', 'switchSalesTab(first)']
    await waitForValue(() => page.evaluate(() => drawn), redrawn)
  })

  it('do not start a second refresh before the first has finished', async () => {
    const { page, tell } = await openWithStream('#/sales')
    await page.evaluate(() => {
      const switchSalesTab = () =>
        new Promise((answer) => {
          drawn.push('asked')
          Object.assign(globalThis, { answer })
        })
      Object.assign(globalThis.erpModules ?? {}, { switchSalesTab })
    })
    for (let i = 0; i < 5; i++) {
      await tell('SALES')
      await page.clock.runFor(1000)
    }
    await waitForValue(() => page.evaluate(() => drawn), ['renderSales', 'asked'])
    await page.evaluate(() => (globalThis as unknown as { answer(): void }).answer())
    await page.clock.runFor(5000)
    await waitForValue(() => page.evaluate(() => drawn), ['renderSales', 'asked', 'asked'])
  })

  it('to the settings are loaded before the screen is redrawn', async () => {
    const { page, tell } = await openWithStream('#/sales')
    const start = await drawings(page)
    const asked = Promise.withResolvers<Route>()
    await page.route('**/api/tenant/settings?*', asked.resolve, { times: 1 })
    await tell('SETTINGS', 'UPDATE_SETTINGS')
    const question = await asked.promise
    await page.clock.runFor(2000)
    assert.equal(await drawings(page), start)
    await question.continue()
    await waitUntil(async () => {
      await page.clock.runFor(500)
      return (await drawings(page)) === start + 1
    })
  })

  it('arrive on a new connection after a minute of silence', async () => {
    const { page, beat } = await openWithStream('#/sales')
    const connections = () => page.evaluate(() => sources.length)
    for (let i = 0; i < 4; i++) {
      await beat()
      await page.clock.runFor(25_000)
    }
    await waitForValue(connections, 1)
    await page.clock.runFor(36_000)
    await waitForValue(connections, 2)
    await page.locator('#lan-topbar-pill[data-connected=false]').waitFor()
  })

  it('arrive again after any refusal, for example by a proxy while the server is off', async () => {
    const refusals = [...[502, 503, 504, 429].map((status) => ({ status })), { contentType: 'text/html' }]
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        await page.addInitScript(() => Reflect.deleteProperty(globalThis, 'SharedWorker'))
        await page.route('**/api/events/subscribe*', (route) => {
          const refusal = refusals.shift()
          return refusal ? route.fulfill(refusal) : route.continue()
        })
      },
    })
    await page.locator('#lan-topbar-pill[data-connected=false]').waitFor()
    await holdClock(page)
    await waitUntil(async () => {
      await page.clock.runFor(5000)
      return (await page.locator('#lan-topbar-pill[data-connected=true]').count()) > 0
    })
    assert.deepEqual([refusals, await countStreams()], [[], 1])
  })

  it('include an update of the program, after which the page suggests a reload', async () => {
    const { page, beat } = await openWithStream('#/sales')
    const notice = page.getByRole('alert').filter({ hasText: 'تم تحديث البرنامج' })
    await beat()
    await waitForValue(() => notice.count(), 0)
    for (let i = 0; i < 2; i++) await beat('two')
    await waitForValue(() => notice.count(), 1)
    const loaded = page.waitForEvent('load')
    await notice.getByRole('button').click()
    await loaded
  })

  it('include a restore that the page learns of only by the database’s id', async () => {
    const { page, beat } = await openWithStream('#/sales')
    const notice = page.getByRole('alert').filter({ hasText: 'تمت استعادة قاعدة البيانات' })
    for (let i = 0; i < 2; i++) await beat('one 7')
    await waitForValue(() => notice.count(), 0)
    await beat('one 8')
    await waitForValue(() => notice.count(), 1)
  })

  it('arrive on one connection for all pages of a browser', async () => {
    const first = await openApp('#/sales')
    await first.getByRole('heading', { name: 'renderSales' }).waitFor()
    const second = await first.context().newPage()
    await second.goto(`${server.url}/app`)
    await second.waitForLoadState('networkidle')

    const heard = second.waitForRequest('**/api/tenant/notifications')
    await addCustomer('و')
    await heard
    await waitUntil(async () => (await drawings(first)) > 1)
    assert.equal(await countStreams(), 1)
  })

  it('are loaded after an interrupted connection', async () => {
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        await page.addInitScript(() => Reflect.deleteProperty(globalThis, 'SharedWorker'))
        const cut = { contentType: 'text/event-stream', body: 'retry: 100\n\n' }
        const interrupt = async (route: Route) => {
          await page.getByRole('heading', { name: 'renderSales' }).waitFor()
          await route.fulfill(cut)
        }
        await page.route('**/api/events/subscribe*', interrupt, { times: 1 })
      },
    })
    await waitUntil(async () => (await drawings(page)) === 2)
  })

  it('are loaded if they happened before the stream was connected', async () => {
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        await page.addInitScript(() => Reflect.deleteProperty(globalThis, 'SharedWorker'))
        await page.route('**/api/events/subscribe*', async (route) => {
          await page.getByRole('heading', { name: 'renderSales' }).waitFor()
          await addCustomer('ز')
          await route.continue()
        })
      },
    })
    await waitUntil(async () => (await drawings(page)) === 2)
  })

  it('cause few requests, however many there are', async () => {
    const page = await openApp('#/sales')
    await waitUntil(async () => (await countStreams()) === 1)
    let asked = 0
    page.on('request', (request) => {
      if (request.url().endsWith('/tenant/notifications')) asked++
    })
    // At once, because a slow server would otherwise make pauses in which the page may ask.
    await Promise.all(Array.from({ length: 60 }, (_, i) => addCustomer(`عميل ${i}`)))
    await waitUntil(() => asked > 0)
    assert.ok(asked < 6, `${asked} requests`)
  })

  it('by a restore leave the page open until the user reloads it', async () => {
    const restored = 'data: {"type":"RECORD_MUTATED","module":"system","action":"DATABASE_RESTORED"}\n\n'
    let starts = 0
    let questions = 0
    const page = await openApp('#/sales', {
      prepare: async (page) => {
        // Phones lack shared workers, so each page has its own stream.
        await page.addInitScript(() => Reflect.deleteProperty(globalThis, 'SharedWorker'))
        // The restore has ended all sessions, so the server refuses the next connection.
        await page.route('**/api/events/subscribe*', (route) => route.fulfill({ status: 401 }))
        const answer = { contentType: 'text/event-stream', body: `retry: 10\n${restored}` }
        await page.route('**/api/events/subscribe*', (route) => route.fulfill(answer), { times: 1 })
        page.on('domcontentloaded', () => starts++)
        page.on('request', (request) => {
          if (request.url().endsWith('/auth/me')) questions++
        })
      },
    })
    const notice = page.getByRole('alert').filter({ hasText: 'تمت استعادة قاعدة البيانات' })
    await notice.waitFor()
    const banner = await notice.boundingBox()
    const screen = await page.locator('#app-view-container').boundingBox()
    const reload = await notice.getByRole('button').boundingBox()
    assert.ok(
      banner && screen && reload && reload.y + reload.height <= screen.y,
      'the screen covers the message',
    )
    await page.locator('#typed').fill('لم يحفظ بعد')
    await page.locator('#lan-topbar-pill[data-connected=false]').waitFor()
    await page.evaluate(() => fetch('/api/health').then((response) => response.text()))
    // Asking for the session would reveal that it has ended, and lead away from this page.
    assert.deepEqual([starts, questions], [1, 1])
    await notice.getByRole('button').click()
    await waitUntil(() => starts === 2)
    await page.getByRole('heading', { name: 'renderSales' }).waitFor()
    await waitForValue(() => notice.count(), 0)
  })
})

it('rights can be checked by module, or all those that a search shows', async () => {
  const page = await openApp()
  const counts = await page.evaluate(() => {
    const box = (mod: string) => `<input type="checkbox" class="user-perm-checkbox" data-mod="${mod}">`
    document.body.insertAdjacentHTML(
      'beforeend',
      `<b id="perm-counter-badge"></b><p class="perm-resource-row">${box('hr')}${box('hr')}</p>
       <p class="perm-resource-row" hidden>${box('hr')}${box('sales')}</p>`,
    )
    const { toggleAllUserPerms, toggleModulePerms } =
      globalThis as unknown as typeof import('./permissionBoxes.ts')
    const steps = [
      () => toggleAllUserPerms(true),
      () => toggleModulePerms('hr'),
      () => toggleModulePerms('hr'),
    ]
    return steps.map((step) => {
      step()
      return document.getElementById('perm-counter-badge')?.textContent
    })
  })
  assert.deepEqual(
    counts,
    [2, 3, 0].map((ticked) => `تم تحديد (${ticked}) من (4) صلاحية`),
  )
})
