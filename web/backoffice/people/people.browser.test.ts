import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../../../src/db/connections.ts'
import { insertRow } from '../../../src/db/rows.ts'
import {
  ADMIN,
  COMPANY,
  OTHER_COMPANY,
  openPage,
  PLATFORM_ADMIN,
  startServer,
  tokenOf,
} from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

const { url, api } = await startServer()

const openConsole = (screen: string): Promise<Page> =>
  openPage(`${url}/super-admin?token=${tokenOf(PLATFORM_ADMIN)}#/${screen}`)

const toast = (page: Page, text: string) => page.locator('.toast', { hasText: text }).waitFor()
const dialog = (page: Page) => page.locator('.modal-content')
const send = (page: Page) => dialog(page).locator('.modal-footer [type=submit]').click()
const closed = (page: Page) => dialog(page).waitFor({ state: 'detached' })

/** Breaks markup and scripts in which it is not escaped. */
const NAME = `منى O'Neil "<b onclick='x'>`

/** Simulates a page that was loaded without encryption, in a browser that cannot copy in any other way. */
function withoutClipboard(): void {
  Object.defineProperty(navigator, 'clipboard', { value: undefined })
  document.execCommand = () => false
}

test('a temporary password works and is shown once, and a failed copy is reported', async () => {
  const page = await openConsole('users')
  await page.evaluate(withoutClipboard)
  await page.getByPlaceholder('ابحث بالاسم').fill(COMPANY)
  const row = page.locator('tr', { hasText: `admin@${COMPANY}` })
  await row.getByRole('button', { name: 'بيانات الدخول' }).click()
  await dialog(page).getByRole('button', { name: 'إنشاء كلمة مرور مؤقتة' }).click()
  const password = await dialog(page).locator('.temp-password-result input').inputValue()
  assert.equal(password.length, 12)
  await dialog(page).getByRole('button', { name: 'نسخ كلمة المرور' }).click()
  await toast(page, 'يرجى تحديد كلمة المرور ونسخها يدوياً')

  await page.keyboard.press('Escape')
  await closed(page)
  await row.getByRole('button', { name: 'بيانات الدخول' }).click()
  await dialog(page).getByText('تم التعيين (مشفرة').waitFor()
  await waitForValue(async () => (await page.content()).includes(password), false)
  const login = { email: `admin@${COMPANY}.example.com`, password }
  assert.equal((await api('POST', 'auth/login', login, null)).status, 200)
})

test('a user can be given a new password, disabled and enabled again', async () => {
  const page = await openConsole('users')
  const row = page.locator('tr', { hasText: `clerk@${COMPANY}` })
  await row.getByRole('button', { name: 'بيانات الدخول' }).click()
  await dialog(page).getByRole('button', { name: 'إعادة تعيين كلمة المرور' }).click()
  await page.locator('#newPassword').fill('Clerk-2027')
  await page.locator('#confirmPassword').fill('Clerk-2028')
  await send(page)
  await dialog(page).locator('.form-error', { hasText: 'غير متطابقتين' }).waitFor()
  await page.locator('#confirmPassword').fill('Clerk-2027')
  await send(page)
  await closed(page)
  const signIn = async () =>
    (await api('POST', 'auth/login', { email: `clerk@${COMPANY}.example.com`, password: 'Clerk-2027' }, null))
      .status
  assert.equal(await signIn(), 200)

  await row.getByRole('button', { name: 'تعطيل' }).click()
  await send(page)
  await row.getByText('معطل').waitFor()
  assert.notEqual(await signIn(), 200)
  await row.getByRole('button', { name: 'تفعيل' }).click()
  await send(page)
  await row.getByText('نشط').waitFor()
  assert.equal(await signIn(), 200)
})

test('the primary administrator creates an administrator for one company, changes his rights and deletes him', async () => {
  const page = await openConsole('admins')
  await page.getByRole('button', { name: 'إضافة مسؤول مفوض جديد' }).click()
  for (const [field, value] of Object.entries({
    name: NAME,
    username: 'samir',
    email: 'samir@example.com',
    password: 'Samir-2026',
  }))
    await page.locator(`#${field}`).fill(value)
  await page.getByText('شركات ومنشآت محددة فقط').click()
  await send(page)
  await dialog(page).locator('.form-error', { hasText: 'شركة واحدة على الأقل' }).waitFor()

  // A company that the search hides stays selected, and Enter in the search field does not send the form.
  const companies = dialog(page).locator('.company-boxes')
  await companies.locator(`[value=${COMPANY}]`).check()
  await dialog(page).getByPlaceholder('فلترة الشركات').fill('الدلتا')
  await page.keyboard.press('Enter')
  await companies.locator(`[value=${COMPANY}]`).waitFor({ state: 'hidden' })
  const ofUsers = dialog(page).locator('.permission-category', { hasText: 'مستخدمو الشركات' })
  await ofUsers.getByRole('button', { name: 'تحديد الكل' }).click()
  await ofUsers.getByText('4 / 4 صلاحيات محددة').waitFor()
  await send(page)

  const row = page.locator('tr', { hasText: 'samir@example.com' })
  await row.getByText('4 / 17').waitFor()
  await row.getByText('1 منشأة محددة').waitFor()
  await waitForValue(() => row.innerText(), /O'Neil "<b onclick='x'>/)

  // Saving a form without the catalogue would take away all permissions.
  await page.route(
    '**/permission-catalog',
    (route) => route.fulfill({ status: 500, json: { success: false } }),
    {
      times: 1,
    },
  )
  await row.getByRole('button', { name: 'الصلاحيات' }).click()
  await toast(page, 'تعذر تحميل بيانات الصلاحيات.')
  await waitForValue(() => dialog(page).count(), 0)
  await row.getByRole('button', { name: 'الصلاحيات' }).click()
  await dialog(page).getByRole('button', { name: 'إلغاء تحديد الكل' }).click()
  await dialog(page).locator('[value="audit:view_logs"]').check()
  await dialog(page).getByText('كافة الشركات والمنشآت').click()
  await send(page)
  await row.getByText('1 / 17').waitFor()
  await row.getByText('كافة المنشآت').waitFor()

  await row.getByRole('button', { name: 'تعديل البيانات' }).click()
  await page.locator('#phone').fill(' 01012345678 ')
  await send(page)
  await row.getByText('01012345678').waitFor()
  await row.getByRole('button', { name: 'كلمة المرور' }).click()
  await page.locator('#new_password').fill('كلمة-سر-جديدة')
  await page.locator('#confirm_password').fill('كلمة-سر-جديدة')
  await send(page)
  await dialog(page).getByText('أحرف وأرقام معاً').waitFor()
  for (const field of ['new_password', 'confirm_password']) await page.locator(`#${field}`).fill('Samir-2027')
  await send(page)
  await closed(page)
  const login = { identifier: 'samir', password: 'Samir-2027' }
  assert.equal((await api('POST', 'superadmin/login', login, null)).status, 200)

  await row.getByRole('button', { name: 'إيقاف حساب المسؤول' }).click()
  await send(page)
  await row.getByText('معلق').waitFor()
  await row.getByRole('button', { name: 'حذف حساب المسؤول' }).click()
  await dialog(page).getByText(`"${NAME}"`).waitFor()
  await send(page)
  await row.waitFor({ state: 'detached' })
})

test('all users are listed and counted, even if there are hundreds', async () => {
  db.transaction(() => {
    for (let i = 0; i < 600; i++)
      insertRow('users', {
        id: `user_${i}`,
        name: `موظف ${i}`,
        email: `staff${i}@example.com`,
        status: 'ACTIVE',
        company_id: COMPANY,
        created_at: '2030-01-01 00:00:00',
      })
  })
  const page = await openConsole('users')
  const total = page.locator('.figure-card', { hasText: 'إجمالي مستخدمي المنصة' }).locator('.figure-value')
  await waitForValue(async () => Number(await total.innerText()) > 600, true)
  await page.getByPlaceholder('ابحث بالاسم').fill(`admin@${OTHER_COMPANY}`)
  await page.locator('tr', { hasText: `admin@${OTHER_COMPANY}` }).waitFor()
})

test('only a missing right is shown as an empty list, and late answers are not drawn', async () => {
  const page = await openConsole('overview')
  await page.locator('.figure-card').first().waitFor()
  const refuse = (status: number) =>
    page.route(
      '**/users?limit=*',
      (route) => route.fulfill({ status, json: { success: false, message: 'قاعدة البيانات مشغولة.' } }),
      { times: 1 },
    )
  await refuse(500)
  await page.evaluate(() => {
    location.hash = '#/users'
  })
  await page.getByText('قاعدة البيانات مشغولة.').waitFor()
  await refuse(403)
  await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
  await page.getByText('لا يوجد مستخدمون مسجلون لهذه المنشأة').first().waitFor()

  await page.getByRole('button', { name: 'تحديث' }).click()
  let release = () => {}
  const held = new Promise<void>((resolve) => {
    release = resolve
  })
  await page.route(`**/users/${ADMIN}/credentials`, (route) => held.then(() => route.continue()))
  const details = (email: string) =>
    page.locator('tr', { hasText: email }).getByRole('button', { name: 'بيانات الدخول' })
  await details(`admin@${COMPANY}`).click()
  await page.keyboard.press('Escape')
  await details(`admin@${OTHER_COMPANY}`).click()
  await dialog(page).getByText(`admin@${OTHER_COMPANY}`).waitFor()
  const late = page.waitForResponse(`**/users/${ADMIN}/credentials`)
  release()
  await (await late).finished()
  await waitForValue(() => dialog(page).innerText(), new RegExp(`admin@${OTHER_COMPANY}`))
})
