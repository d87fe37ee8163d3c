import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { pairingCodeOf } from '../../core/pairing.ts'
import { getSession } from '../../src/access/sessions.ts'
import { leaveOutApplication } from '../../tests/emptyApplication.ts'
import { ADMIN, signIn as newSession, openPage, PASSWORD, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'
import type { DesktopBridge, NetworkConfig } from '../kit/index.ts'

const { url } = await startServer()
const COMPANY_EMAIL = 'info@nile.example.com'

async function signIn(page: Page, password: string): Promise<void> {
  await page.locator('#companyEmail').fill(COMPANY_EMAIL)
  await page.locator('#username').fill('admin')
  await page.locator('#password').fill(password)
  await page.locator('#btnSubmit').click()
}

const alert = (page: Page, text: string) => page.locator('.alert', { hasText: text }).waitFor()

test('the sign-in page shows what is wrong, and remembers the user as long as he wants', async () => {
  const page = await openPage(`${url}/desktop-login?expired=1`)
  await leaveOutApplication(page)
  await alert(page, 'انتهت صلاحية الجلسة')
  await page.locator('#username').fill('   ')
  await page.locator('#btnSubmit').click()
  await alert(page, 'يرجى ملء جميع الحقول المطلوبة.')
  await signIn(page, 'wrong')
  await alert(page, 'متبقي 4 محاولات')

  await page.locator('#rememberMe').check()
  await signIn(page, PASSWORD)
  await page.waitForURL('**/app/dashboard')

  await page.goto(`${url}/desktop-login`)
  await page.waitForURL('**/app/dashboard')
  await page.evaluate(() => {
    for (const key of ['reduveroz_oveva', 'ziredarar_uziraze_duvor']) localStorage.removeItem(key)
  })
  await page.goto(`${url}/desktop-login`)
  await page.waitForFunction(() => document.activeElement?.id === 'password')
  const values = () =>
    page
      .locator('#desktopLoginForm .input')
      .evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value))
  await waitForValue(values, [COMPANY_EMAIL, 'admin', ''])

  // The remembered user stays if the server cannot answer.
  const failure = { status: 503, json: { success: false, message: 'الخادم مشغول.' } }
  for (const question of ['setup/status', 'auth/validate-saved-identity']) {
    await page.route(`**/api/${question}`, (route) => route.fulfill(failure), { times: 1 })
    await page.reload({ waitUntil: 'networkidle' })
    await waitForValue(values, [COMPANY_EMAIL, 'admin', ''], question)
  }

  await page.locator('#rememberMe').uncheck()
  await page.reload({ waitUntil: 'networkidle' })
  await waitForValue(values, ['', '', ''])
})

test('the remembered user is filled in late without overwriting what is typed or moving the focus', async () => {
  const page = await openPage(`${url}/locales/ar.json`)
  await page.addInitScript((companyEmail) => {
    const { promise, resolve } = Promise.withResolvers()
    const answer = () => resolve({ companyEmail, username: 'admin', rememberMe: true })
    Object.assign(globalThis, { answer, zorozirerIdazere: { getRememberedIdentity: () => promise } })
    const { fetch } = globalThis
    const check = Promise.withResolvers<void>()
    globalThis.fetch = async (path, init) => {
      const response = await fetch(path, init)
      if (path !== '/api/auth/validate-saved-identity') return response
      const text = await response.text()
      // The page reads the response as a blob, and goes on as soon as it has the text.
      const read = async () => {
        setTimeout(check.resolve)
        return text
      }
      return Object.assign(response, { blob: async () => ({ text: read }) })
    }
    Object.assign(globalThis, { isChecked: check.promise })
  }, COMPANY_EMAIL)
  const fieldsAfter = async (action: () => Promise<unknown>) => {
    await page.goto(`${url}/desktop-login`)
    await action()
    return page.evaluate(async () => {
      const { answer, isChecked } = globalThis as unknown as { answer(): void; isChecked: Promise<void> }
      answer()
      await isChecked
      // The page needs a few tasks to read it.
      for (let tasks = 0; tasks < 5; tasks++) await new Promise((next) => setTimeout(next))
      const [email, user] = [...document.querySelectorAll<HTMLInputElement>('#desktopLoginForm .input')]
      return [document.activeElement?.id, email?.value, user?.value]
    })
  }
  assert.deepEqual(await fieldsAfter(async () => {}), ['password', COMPANY_EMAIL, 'admin'])
  assert.deepEqual(await fieldsAfter(() => page.keyboard.type('sa')), ['companyEmail', 'sa', ''])
  assert.deepEqual(await fieldsAfter(() => page.locator('#username').click()), [
    'username',
    COMPANY_EMAIL,
    'admin',
  ])
})

/** Simulates the desktop window and records what the page asks of it. */
async function openInWindow(
  address: string,
  config: Partial<NetworkConfig>,
  refusal?: string,
): Promise<Page> {
  const page = await openPage(`${url}/locales/ar.json`)
  await page.addInitScript(
    ({ config, refusal }) => {
      const asked: unknown[] = []
      const note = (name: string, answer: unknown) => async (argument: unknown) => {
        asked.push([name, argument])
        return answer
      }
      Object.assign(globalThis, {
        asked,
        zorozirerIdazere: {
          isDesktop: true,
          getNetworkConfig: async () => ({ config }),
          getAutostartStatus: async () => ({ openAtLogin: true }),
          setAutostartStatus: note('autostart', {}),
          testServerConnection: note('test', { success: true, message: 'ok' }),
          saveNetworkConfig: note('save', { success: !refusal, error: refusal }),
          restartApp: note('restart', undefined),
        },
      })
    },
    { config, refusal },
  )
  await page.goto(address)
  return page
}

const asked = (page: Page) => page.evaluate(() => (globalThis as unknown as { asked: unknown[] }).asked)
const CLIENT = {
  mode: 'client',
  serverHost: '192.168.1.20',
  serverPort: 3000,
  serverUrl: 'http://192.168.1.20:3000',
} as const
/** Its text contains a slash, as that of every fourth code does. */
const CODE = pairingCodeOf({
  host: '192.168.1.7',
  port: 3100,
  companyId: 'c',
  companyName: 'شركة الأفق؟؟؟',
  ts: 7,
})
const HOST_OF_CODE = {
  mode: 'client',
  serverHost: '192.168.1.7',
  serverPort: 3100,
  serverUrl: 'http://192.168.1.7:3100',
}

test('a workstation connects to the host that was tested, and can become a host itself again', async () => {
  const page = await openInWindow(`${url}/desktop-login`, CLIENT)
  await page.getByRole('button', { name: 'محطة عمل LAN (متصل بـ: 192.168.1.20)' }).click()
  await page.locator('#lanServerUrlInput').fill(CODE)
  await page.locator('#btnTestLanConn').click()
  await page.locator('#lanConnTestResult', { hasText: '✓ ok' }).waitFor()
  await page.locator('#btnSaveLanConfig').click()
  const tested = ['test', HOST_OF_CODE.serverUrl]
  await waitForValue(async () => (await asked(page)).slice(0, 3), [tested, tested, ['save', HOST_OF_CODE]])

  // The host is tested on saving too. Otherwise a mistyped address could lead to a computer without a
  // company, where a second one would be set up.
  await page.reload()
  await page.evaluate(() => {
    const { zorozirerIdazere: window } = globalThis as unknown as { zorozirerIdazere: DesktopBridge }
    window.testServerConnection = async () => ({ success: true, isConfigured: false })
  })
  await page.locator('#btnLanConfig').click()
  await page.locator('#btnSaveLanConfig').click()
  await page.locator('.toast-error', { hasText: 'لا توجد فيه أي منشأة' }).waitFor()
  assert.deepEqual(await asked(page), [])

  // The user chooses the role before the stored settings are loaded, which must not undo his choice.
  await page.route('**/api/lan/status', (route) => setTimeout(() => route.continue(), 300))
  await page.reload()
  await page.locator('#btnLanConfig').click()
  await page.locator('#radioRoleServer').click()
  await page.locator('#btnSaveLanConfig').click()
  await page.waitForFunction(() => (globalThis as unknown as { asked: unknown[] }).asked.length === 3)
  await waitForValue(
    async () => (await asked(page)).slice(0, 2),
    [
      ['autostart', true],
      [
        'save',
        { mode: 'server', serverHost: '192.168.1.20', serverPort: 3000, serverUrl: 'http://localhost:3000' },
      ],
    ],
  )
})

test('a host with a company asks before it becomes a workstation, and shows its real port', async () => {
  const page = await openInWindow(`${url}/desktop-login`, { mode: 'server', serverHost: '192.168.1.20' })
  await page.locator('#btnLanConfig').click()
  // The servers of tests accept only their own computer.
  await page.locator('#lanServerIpsList', { hasText: 'لا تستطيع الأجهزة الأخرى الاتصال' }).waitFor()
  await page.locator('#lanPairingField').waitFor({ state: 'hidden' })
  await page.route('**/api/lan/status', async (route) => {
    const answer = await (await route.fetch()).json()
    answer.data.localAddresses = [{ address: '192.168.1.9' }]
    await route.fulfill({ json: answer })
  })
  await page.locator('#btnCancelLan').click()
  await page.locator('#btnLanConfig').click()
  const hostUrl = `http://192.168.1.9:${new URL(url).port}`
  await page.locator('#lanServerIpsList', { hasText: hostUrl }).waitFor()
  await page.locator('#lanPairingField').waitFor()
  await page.locator('#radioRoleClient').check()
  await waitForValue(() => page.locator('#lanServerUrlInput').inputValue(), '192.168.1.20:3000')
  await page.locator('#btnSaveLanConfig').click()
  await page.getByText('يحفظ هذا الجهاز بيانات منشأة "شركة النيل للتجارة والتوزيع"').waitFor()
  assert.deepEqual(await asked(page), [])
  if (process.env.SHOT) await page.screenshot({ path: process.env.SHOT })
  await page.getByRole('button', { name: 'تحويل إلى محطة عمل' }).click()
  await waitForValue(async () => ((await asked(page)) as [string, NetworkConfig][])[1]?.[1].mode, 'client')
})

test('the desktop window does not let the next person continue the session of the previous user', async () => {
  const page = await openPage(`${url}/forgot-password`)
  await leaveOutApplication(page)
  /** Opens the sign-in page in one run of the program, while a session is still stored. */
  const openSignInPage = async (run: string, rememberedBy?: 'user' | 'setup', query = '') => {
    await page.addInitScript((given) => {
      Object.assign(globalThis, { zorozirerIdazere: { isDesktop: true, run: given } })
    }, run)
    const stored = {
      reduveroz_oveva: newSession(ADMIN),
      qorvelium_remember_identity: String(rememberedBy !== undefined),
      // The setup stores the user's name without being asked to.
      qorvelium_identity_of_setup: rememberedBy === 'setup' ? 'true' : '',
    }
    // The previous page may still be about to delete the stored session and the remembered user.
    await page.goto(`${url}/locales/ar.json`)
    await page.evaluate((values) => Object.assign(localStorage, values), stored)
    await page.goto(`${url}/desktop-login${query}`)
    return stored.reduveroz_oveva
  }
  const assertSignedOut = async (...visit: Parameters<typeof openSignInPage>) => {
    const token = await openSignInPage(...visit)
    // Nothing can be read while the page reloads.
    const readToken = () =>
      page.evaluate(() => localStorage.getItem('reduveroz_oveva')).catch(() => 'the page reloads')
    await waitForValue(readToken, null)
    await waitForValue(() => getSession(token), null)
    await waitForValue(() => page.url(), `${url}/desktop-login`)
  }
  await assertSignedOut('first')
  await openSignInPage('first')
  await page.waitForURL('**/app/dashboard')
  await assertSignedOut('first', 'user', '?leave=1')
  await openSignInPage('second', 'user')
  await page.waitForURL('**/app/dashboard')
  await assertSignedOut('third')
  await assertSignedOut('fourth', 'setup')
})

test('in a browser, the server tests the host and the settings cannot be saved', async () => {
  const page = await openPage(`${url}/desktop-login`)
  await page.locator('#btnLanConfig').click()
  await page.locator('#radioRoleClient').check()
  await page.locator('#lanServerUrlInput').fill(url)
  // On a very busy machine, the host answers later than the server waits for it. Users then test again.
  const testHost = async () => {
    await page.locator('#btnTestLanConn').click()
    const result = page.locator('#lanConnTestResult:is([data-kind="success"], [data-kind="error"])')
    return result.innerText()
  }
  await waitForValue(testHost, /منشأة "شركة النيل للتجارة والتوزيع" \(العملة: EGP\)/)
  await page.locator('#btnSaveLanConfig').click()
  await page.locator('.toast-error', { hasText: 'إلا من تطبيق سطح المكتب' }).waitFor()
})

test('a workstation that cannot reach its host gets help from a page on its disk', async () => {
  const file = pathToFileURL(join(import.meta.dirname, '../../public/lan-disconnected.html')).href
  const page = await openInWindow(file, CLIENT, 'EACCES')
  await page.locator('#lblServerUrl', { hasText: CLIENT.serverUrl }).waitFor()

  await page.locator('#btnConfig').click()
  await page.locator('#txtHost').fill('192.168.1.5:4000')
  for (const button of ['#btnTest', '#btnSave']) await page.locator(button).click()
  await alert(page, 'حدث خطأ أثناء حفظ الإعدادات: EACCES')
  const signs = await page
    .locator('use')
    .evaluateAll((uses) => uses.map((use) => document.querySelector(use.getAttribute('href') ?? '')?.tagName))
  assert.ok(signs.length > 0 && signs.every((drawing) => drawing === 'symbol'), String(signs))
  await page.locator('#btnStandalone').click()
  await page.getByRole('button', { name: 'تحويل الجهاز' }).click()
  await page.locator('.form-error', { hasText: 'EACCES' }).waitFor()
  const [test, , save, standalone, ...others] = (await asked(page)) as [string, NetworkConfig][]
  assert.deepEqual(test, ['test', 'http://192.168.1.5:4000'])
  assert.deepEqual(
    [save?.[1].serverUrl, standalone?.[1].mode, others],
    ['http://192.168.1.5:4000', 'server', []],
  )
})

test('both pages work with stored network settings that lack an address', async () => {
  const page = await openInWindow(`${url}/desktop-login`, { mode: 'client' })
  await page.getByRole('button', { name: 'محطة عمل LAN (متصل بـ: الخادم)' }).click()
  await waitForValue(() => page.locator('#lanServerUrlInput').inputValue(), 'localhost:3000')

  const file = pathToFileURL(join(import.meta.dirname, '../../public/lan-disconnected.html')).href
  const helped = await openInWindow(file, { mode: 'client' })
  await helped.locator('#lblServerUrl', { hasText: 'http://localhost:3000' }).waitFor()
})

test('other machines get no buttons for what only the host may do', async () => {
  const page = await openPage(`${url}/locales/ar.json`)
  await page.setExtraHTTPHeaders({ 'X-Forwarded-For': '192.168.1.30' })
  await page.goto(`${url}/first-run`)
  await page.waitForURL('**/desktop-login')
  await page.locator('#setupCard').waitFor({ state: 'hidden' })
  await page.locator('#btnLanConfig').waitFor({ state: 'hidden' })
})

test('if the server cannot send mail, the page for forgotten passwords shows other ways', async () => {
  const page = await openPage(`${url}/forgot-password`)
  await alert(page, 'اطلب من مدير المنشأة تعيين كلمة مرور جديدة لك')
  await alert(page, 'npm run password')
  await page.locator('#requestForm').waitFor({ state: 'hidden' })
})
