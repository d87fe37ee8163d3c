import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import type { Page, Request } from 'playwright-core'
import { generateId, sha256 } from '../../src/access/passwords.ts'
import { platformInquiriesDb } from '../../src/db/central.ts'
import { appPaths } from '../../src/db/paths.ts'
import { insertRow } from '../../src/db/rows.ts'
import { leaveOutApplication, openedCompany } from '../../tests/emptyApplication.ts'
import { ADMIN, openPage, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'

const { url, api } = await startServer({
  NODE_ENV: 'development',
  QORVELIUM_UPLOAD_SECRET: 'upload',
  QORVELIUM_SMTP_URL: 'smtp://127.0.0.1:1',
  QORVELIUM_MAIL_FROM: 'erp@example.com',
})

const alert = (page: Page, text: string) => page.locator('.alert', { hasText: text }).waitFor()

test('no page is wider than its window', async () => {
  const page = await openPage(url)
  const missing: string[] = []
  page.on('response', (response) => response.status() < 400 || missing.push(response.url()))
  const names = [
    'desktop-login',
    'first-run',
    'register',
    'forgot-password',
    'upload-installer',
    'super-admin',
  ]
  for (const name of ['', ...names]) {
    await page.goto(`${url}/${name}`)
    for (const width of [1366, 390]) {
      await page.setViewportSize({ width, height: 860 })
      const excess = await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)
      assert.ok(excess <= 0, `/${name} at ${width}: ${excess}`)
    }
  }
  assert.deepEqual(missing, [])
})

test('the sign-in page with its setup button fits the window of a laptop', async () => {
  const page = await openPage(`${url}/desktop-login`)
  await page.setViewportSize({ width: 1366, height: 650 })
  const setup = page.locator('#btnStartSetupWizard')
  await setup.waitFor()
  const { y = 0, height = 0 } = (await setup.boundingBox()) ?? {}
  assert.ok(y + height <= 650, `The button ends at ${y + height}.`)
})

test('a click before the script of the page has loaded is not lost', async () => {
  const page = await openPage(url)
  await page.route('**/register.js', async (route) => {
    await setTimeout(1000)
    await route.continue()
  })
  await page.goto(`${url}/register`, { waitUntil: 'commit' })
  await page.locator('section:not([hidden]) [type=submit]').click()
  await page.locator('.alert').waitFor()
})

test('an inquiry is sent once, and its result is shown', async () => {
  const page = await openPage(url)
  const sent: Request[] = []
  await page.route('**/api/public/inquiries', (route) => {
    sent.push(route.request())
    return sent.length === 1 ? route.fulfill({ status: 429, json: { success: false } }) : route.continue()
  })
  const send = page.locator('#contact-form-submit-btn')
  await page.locator('#contact-form-name').fill('<b>منى</b>')
  await page.locator('#contact-form-email').fill('mona@example.com')
  await page.locator('#contact-form-message').fill('   ')
  await send.click()
  await alert(page, 'يرجى استكمال جميع الحقول الإلزامية المطلوبة.')
  assert.equal(sent.length, 0)

  await page.locator('#contact-form-message').fill('هل يعمل البرنامج على جهازين؟')
  await send.click()
  await alert(page, 'تم تجاوز الحد المسموح به لإرسال الاستفسارات مؤقتاً.')
  await send.dblclick()
  await alert(page, 'شكراً لتواصلك يا <b>منى</b>. تم استلام استفسارك بنجاح')
  assert.equal(sent.length, 2)
  const stored = platformInquiriesDb.all('SELECT full_name, email, category, message FROM customer_inquiries')
  const question = { category: 'SALES', message: 'هل يعمل البرنامج على جهازين؟' }
  assert.deepEqual(stored, [{ full_name: '<b>منى</b>', email: 'mona@example.com', ...question }])
  await waitForValue(() => page.locator('#contact-form-name').inputValue(), '')
})

test('a missing installer leads to the sign-in on the computer of the server, and shows the reason on others', async () => {
  const page = await openPage(url)
  const download = page.locator('#hero a[download]')
  await download.click()
  await page.waitForURL('**/desktop-login')

  // Simulates another computer of the network: the same server under a name that is not the local one.
  const otherName = url.replace(/127\.0\.0\.1|localhost/, 'erp.localhost')
  await page.goto(otherName)
  await download.click()
  await page.locator('.toast-error', { hasText: 'حزمة تثبيت ويندوز جاري تجهيزها' }).waitFor()

  mkdirSync(appPaths().downloadsDir, { recursive: true })
  writeFileSync(join(appPaths().downloadsDir, 'QORVELIUM-ERP-Windows.zip'), 'installer')
  const saved = page.waitForEvent('download')
  await download.click()
  assert.equal((await saved).suggestedFilename(), 'QORVELIUM-ERP-Windows.zip')
})

test('a visitor signs up with the default settings, and is told what is missing in his form', async () => {
  const page = await openPage(`${url}/register`)
  await leaveOutApplication(page)
  const next = page.locator('section:not([hidden]) [type=submit]')
  const fill = async (fields: Record<string, string>) => {
    for (const [id, text] of Object.entries(fields)) await page.locator(`#${id}`).fill(text)
    await next.click()
  }
  await fill({ 'full-name': 'منى سالم', email: 'mona@sahl.example.com', password: '1234567' })
  await alert(page, 'يجب ألا تقل كلمة المرور عن 8 أحرف.')
  await fill({ password: '12345678', 'confirm-password': '12345679' })
  await alert(page, 'كلمتا المرور غير متطابقتين.')
  await fill({ 'confirm-password': '12345678' })
  await fill({ 'company-name': '  ' })
  await alert(page, 'يرجى إدخال اسم الشركة أو المؤسسة.')
  await fill({ 'company-name': 'شركة السهل' })
  await next.click()
  assert.equal(await openedCompany(page), 'شركة السهل')
})

test('a forgotten password is replaced with a valid token only', async () => {
  const page = await openPage(`${url}/forgot-password`)
  await page.locator('#email').fill('nobody@example.com')
  await page.locator('#requestForm [type=submit]').click()
  await page.getByRole('button', { name: 'هل تملك رمز إعادة التعيين؟' }).click()

  insertRow('password_resets', {
    id: generateId(),
    user_id: ADMIN,
    token: sha256('the token'),
    expires_at: new Date(Date.now() + 60_000).toISOString(),
  })
  await page.goto(`${url}/forgot-password?token=another`)
  await page.locator('#newPassword').fill('Nile-2027')
  await page.locator('#resetForm [type=submit]').click()
  await alert(page, 'رابط إعادة التعيين غير صالح')
  await page.goto(`${url}/forgot-password?token=the+token`)
  await page.locator('#newPassword').fill('1234567')
  await page.locator('#resetForm [type=submit]').click()
  await alert(page, 'لا تقل عن 8 أحرف')
  await page.locator('#newPassword').fill('Nile-2027')
  await page.locator('#resetForm [type=submit]').click()
  await page.waitForURL('**/desktop-login')
  const signIn = { companyEmail: 'info@nile.example.com', username: 'admin', password: 'Nile-2027' }
  assert.equal((await api('POST', 'license/desktop-login', signIn, null)).status, 200)
})

test('an installer arrives complete although chunks and answers get lost', async () => {
  const page = await openPage(`${url}/upload-installer`)
  await page.clock.install()
  const choose = (name: string, content: Buffer) => {
    const path = join(appPaths().home, name)
    writeFileSync(path, content)
    return page.locator('#fileInput').setInputFiles(path)
  }
  await choose('empty.zip', Buffer.alloc(0))
  await alert(page, 'الملف المختار فارغ.')
  await waitForValue(() => page.locator('#uploadBtn').isDisabled(), true)

  // One chunk gets lost, then the answer to another, and once the server has lost all chunks.
  const file = randomBytes(3 * 1_048_576 + 1)
  let count = 0
  await page.route('**/api/admin/upload-chunk?*', async (route) => {
    count++
    if (count === 2) return route.abort()
    if (count === 4) return route.fulfill({ status: 409 })
    if (count === 6) await route.fetch()
    return count === 6 ? route.fulfill({ status: 502 }) : route.continue()
  })
  await choose('release.zip', file)
  await waitForValue(() => page.locator('#targetFileName').inputValue(), 'QORVELIUM-ERP-Windows.zip')
  await page.locator('#uploadSecret').fill('upload')
  await page.locator('#uploadBtn').click()
  const done = page.locator('.alert[data-kind=success]')
  while (!(await done.isVisible())) await page.clock.fastForward(1500)
  assert.deepEqual(readFileSync(join(appPaths().downloadsDir, 'QORVELIUM-ERP-Windows.zip')), file)
})

test('the reference page draws all its samples, and none is wider than the page', async () => {
  const page = await openPage(url)
  const faults: string[] = []
  page.on('pageerror', (error) => faults.push(error.message))
  page.on('response', (response) => {
    if (response.status() >= 400) faults.push(`${response.status()} ${response.url()}`)
  })
  await page.goto(`${url}/kit`, { waitUntil: 'networkidle' })
  for (const width of [1366, 390]) {
    await page.setViewportSize({ width, height: 860 })
    const { empty, excess } = await page.evaluate(() => ({
      empty: [...document.querySelectorAll('.sections [id]:not(iframe, input, textarea, [hidden])')]
        .filter(({ childNodes }) => childNodes.length === 0)
        .map(({ id }) => id),
      excess: document.documentElement.scrollWidth - document.documentElement.clientWidth,
    }))
    assert.deepEqual({ faults, empty, excess }, { faults: [], empty: [], excess: 0 })
  }
})
