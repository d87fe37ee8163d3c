import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { appPaths } from '../../src/db/paths.ts'
import { leaveOutApplication, openedCompany } from '../../tests/emptyApplication.ts'
import { PASSWORD as NILE_PASSWORD, openPage, startServer } from '../../tests/harness.ts'
import { Keyboard } from '../../tests/keyboard.ts'
import { waitForValue } from '../../tests/waiting.ts'

const COMPANY = 'شركة الأفق للصناعات؟'
const EMAIL = 'info@ufuq.example.com'
const PASSWORD = ' Ufuq-2026 '
const ADDRESS = '12 nile street'

const newHome = () => mkdtempSync(join(appPaths().home, 'new-'))

const next = (page: Page) => page.locator('section:not([hidden]) [type=submit]').click()

/** Fills in all steps of the wizard and stops before its last button. */
async function fillWizard(page: Page): Promise<void> {
  await next(page)
  await page.getByLabel('اسم الشركة بالعربية').fill(` ${COMPANY} `)
  await page.getByLabel('البريد الإلكتروني للشركة').fill(EMAIL)
  await page.getByLabel('رقم السجل التجاري').fill('CR-10928')
  await page.locator('#companyAddress').focus()
  // As fast as a scanner, and the Enter key leads to the next step.
  await (await Keyboard.of(page)).scan(ADDRESS)
  // The folder in the markup is only valid on Windows.
  await page.waitForFunction(() => {
    const { value, defaultValue } = document.getElementById('dataPathInput') as HTMLInputElement
    return value !== defaultValue
  })
  await next(page)
  await page.getByLabel('اسم المسؤول بالكامل').fill('ليلى حسن')
  await page.getByLabel('اسم المستخدم للدخول').fill('laila')
  await page.getByLabel('كلمة المرور', { exact: false }).first().fill(PASSWORD)
  await page.getByLabel('تأكيد كلمة المرور').fill(PASSWORD)
  await next(page)
}

/** Lets the server execute the next request to a path, but the page gets no answer. */
const loseAnswer = (page: Page, path: string) =>
  page.route(
    `**/api/${path}`,
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )

const alert = (page: Page, text: string) => page.locator('#alertBox', { hasText: text }).waitFor()

test('a new installation is set up in a configured folder, and its administrator can sign in again', async () => {
  const home = newHome()
  const folder = join(home, 'books')
  const { url } = await startServer({ QORVELIUM_HOME: home, QORVELIUM_DATA_DIR: folder })
  const page = await openPage(`${url}/desktop-login`)
  // Users whose company is in another folder or on another computer must not set up a second one here.
  for (const field of ['#companyEmail', '#username', '#password']) await page.locator(field).fill(EMAIL)
  await page.getByRole('button', { name: 'تسجيل الدخول' }).click()
  await page.locator('.alert', { hasText: /فافتحه في المعالج.*على جهاز آخر، فلا تبدأ الإعداد هنا/ }).waitFor()
  await page.getByRole('button', { name: 'ابدأ معالج إعداد الشركة' }).click()
  await fillWizard(page)
  await waitForValue(
    () => page.locator('#summary').innerText(),
    new RegExp(`${COMPANY}[^]*${EMAIL}[^]*laila`),
  )
  await next(page)
  await page.waitForURL('**/app/dashboard')
  await page.locator('#sidebar-company-name', { hasText: COMPANY }).waitFor()
  // Printed documents take the company's details from this record.
  await waitForValue(
    () =>
      page.evaluate(() => {
        const { currentCompany } = globalThis as {
          currentCompany?: { commercial_reg: string; address: string }
        }
        return [currentCompany?.commercial_reg, currentCompany?.address]
      }),
    ['CR-10928', ADDRESS],
  )
  assert.ok(existsSync(join(folder, 'database', 'qorvelium.db')))

  await page.evaluate(() => localStorage.clear())
  await leaveOutApplication(page)
  await page.goto(`${url}/desktop-login`)
  await page.getByLabel('البريد الإلكتروني للشركة').fill(EMAIL)
  await page.getByLabel('اسم المستخدم').fill('laila')
  await page.locator('#password').fill(PASSWORD)
  await page.getByRole('button', { name: 'تسجيل الدخول' }).click()
  assert.equal(await openedCompany(page), COMPANY)
})

/** Has no company until the wizard has created one. */
const installation = await startServer({ QORVELIUM_HOME: newHome() })

test('the wizard keeps what was typed, and leads to the fields with errors', async () => {
  const page = await openPage(`${installation.url}/desktop-login`)
  await page.getByRole('button', { name: 'ابدأ معالج إعداد الشركة' }).click()
  await page.waitForURL('**/first-run')
  await next(page)
  const email = page.getByLabel('البريد الإلكتروني للشركة')
  await page.getByLabel('اسم الشركة بالعربية').fill(COMPANY)
  await email.fill('info@nour_trading.com')
  await next(page)
  await alert(page, 'بريد إلكتروني صالح')
  await email.fill(EMAIL)
  await next(page)

  const folder = page.locator('#dataPathInput')
  await waitForValue(() => folder.inputValue(), /QorveliumERP_Data$/)
  const proposed = await folder.inputValue()
  await folder.fill('books')
  await next(page)
  await alert(page, 'المسار الكامل')
  await folder.fill(proposed)
  await next(page)
  await page.getByLabel('اسم المسؤول بالكامل').fill('ليلى حسن')

  for (const field of [folder, email]) {
    await page.goBack()
    await field.waitFor()
  }
  await waitForValue(() => email.inputValue(), EMAIL)
  // Steps that were skipped are checked before anything is sent.
  await page.evaluate(() =>
    Object.assign((globalThis as unknown as { wizardState: object }).wizardState, { currentStep: 5 }),
  )
  await next(page)
  await alert(page, 'اسم المستخدم')
  await waitForValue(() => page.evaluate(() => document.activeElement?.id), 'adminUsername')
})

test('after a lost answer, the second attempt opens the company that was created', async () => {
  const { url } = installation
  const owner = await openPage(`${url}/first-run`)
  await leaveOutApplication(owner)
  await loseAnswer(owner, 'setup/first-run')
  await fillWizard(owner)
  await next(owner)
  await alert(owner, 'تعذر الاتصال بالخادم')
  await next(owner)
  assert.equal(await openedCompany(owner), COMPANY)

  const guest = await openPage(`${url}/register`)
  await leaveOutApplication(guest)
  await loseAnswer(guest, 'auth/register')
  await guest.locator('#full-name').fill('سارة')
  await guest.locator('#email').fill('sara@example.com')
  for (const field of ['#password', '#confirm-password']) await guest.locator(field).fill(PASSWORD)
  await next(guest)
  await guest.locator('#company-name').fill('شركة النور')
  await next(guest)
  await next(guest)
  await guest.locator('.alert', { hasText: 'تعذر الاتصال بالخادم' }).waitFor()
  await next(guest)
  assert.equal(await openedCompany(guest), 'شركة النور')
})

test('a second company is announced, and the first one can be opened again from its folder', async () => {
  const { url } = await startServer()
  const page = await openPage(`${url}/desktop-login`)
  await leaveOutApplication(page)
  await page.locator('#setupText', { hasText: 'ولا يستطيع مستخدمو المنشآت الحالية الدخول' }).waitFor()
  await page.locator('#btnStartSetupWizard').click()
  const notice = page.locator('section:not([hidden]) .change-notice')
  await notice.waitFor()
  const folder = await notice.locator('.path').innerText()
  await fillWizard(page)
  await notice.waitFor()
  await next(page)
  await page.waitForURL('**/app/dashboard')
  await page.goBack()
  assert.equal(await openedCompany(page), COMPANY)

  // Users of the first company, which is closed now.
  const nile = await openPage(`${url}/desktop-login`)
  await nile.locator('#authSubtitle', { hasText: COMPANY }).waitFor()
  await nile.locator('#companyEmail').fill('info@nile.example.com')
  await nile.locator('#username').fill('clerk')
  await nile.locator('#password').fill(NILE_PASSWORD)
  await nile.locator('#btnSubmit').click()
  await alert(nile, `يعمل هذا الخادم الآن لمنشأة "${COMPANY}"`)

  await leaveOutApplication(nile)
  await nile.goto(`${url}/first-run`)
  await nile.locator('#openExistingBtn').click()
  // A user who has only a backup is told what to do with it.
  await nile.getByRole('button', { name: 'إعداد المنشأة أولاً' }).click()
  await nile.locator('#companyStep').waitFor()
  await nile.goBack()
  await nile.locator('#openExistingBtn').click()
  // The proposed folder for a new company is free, so it would contain nothing to open.
  await waitForValue(() => nile.locator('#dataPathInput').inputValue(), folder)
  const mistyped = `${folder}-`
  await nile.locator('#dataPathInput').fill(mistyped)
  await next(nile)
  await alert(nile, 'لا يوجد مجلد بهذا المسار')
  assert.equal(existsSync(mistyped), false)
  mkdirSync(mistyped)
  await next(nile)
  await alert(nile, 'لا توجد في هذا المجلد منشأة')
  await nile.locator('#dataPathInput').fill(folder)
  await next(nile)
  await nile.locator('#occupant', { hasText: 'شركة النيل' }).waitFor()
  await nile.locator('#reopenUsername').fill('admin')
  await nile.locator('#reopenPassword').fill('wrong')
  await next(nile)
  await alert(nile, 'كلمة المرور غير صحيحة')
  await nile.locator('#reopenPassword').fill(NILE_PASSWORD)
  await loseAnswer(nile, 'setup/resume')
  await next(nile)
  await alert(nile, 'تعذر الاتصال بالخادم')
  await next(nile)
  assert.match(await openedCompany(nile), /^شركة النيل/)
})
