import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { verifyPassword } from '../../src/access/passwords.ts'
import { centralDb } from '../../src/db/connections.ts'
import { CLERK, openPage, PASSWORD, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'

const { url } = await startServer()

/** Every special character in it must be escaped in markup and scripts. */
const SPECIAL_NAME = `O'Neil "<i>&amp;</i>" \\ شركاه`
const NILE = 'شركة النيل للتجارة والتوزيع'
const DELTA = 'مؤسسة الدلتا للمقاولات'

async function openConsole(identifier: string): Promise<Page> {
  const page = await openPage(`${url}/super-admin`)
  await page.locator('#admin-identifier').fill(identifier)
  await page.locator('#admin-password').fill(PASSWORD)
  await page.keyboard.press('Enter')
  await page.locator('.figure-card').first().waitFor()
  return page
}

const open = (page: Page, screen: string) => page.locator('#sidebar-nav a', { hasText: screen }).click()
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
const row = (page: Page, text: string) => page.locator('#sa-container tr', { hasText: text })
const toast = (page: Page, text: string) => page.locator('.toast', { hasText: text }).waitFor()

async function fill(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [id, text] of Object.entries(fields)) await page.locator(`.modal-content #${id}`).fill(text)
}

async function makeAdministrator(page: Page, username: string, company: string): Promise<void> {
  await open(page, 'صلاحيات الأدمن')
  await press(page, 'إضافة مسؤول مفوض جديد')
  await fill(page, { name: username, username, email: `${username}@platform.example`, password: PASSWORD })
  await page.locator('[name=admin_scope][value=SELECTED]').check()
  await page.locator('.company-checklist label', { hasText: company }).locator('input').check()
  for (const key of ['companies:view_assigned', 'companies:view_users', 'users:reset_password'])
    await page.locator(`.permission-panel [value="${key}"]`).check()
  await press(page, 'حفظ وإنشاء المسؤول المفوض')
  await row(page, `${username}@platform.example`).getByText('1 منشأة محددة').waitFor()
}

test('the primary administrator creates a company and an administrator for it, resets a password, suspends and deletes', async () => {
  const page = await openConsole('superadmin')
  await open(page, 'الشركات والعملاء')
  await press(page, 'إضافة شركة جديدة')
  await fill(page, { name: SPECIAL_NAME, email: 'office@oneil.example' })
  await press(page, 'إنشاء الشركة')
  await toast(page, `تم إنشاء الشركة "${SPECIAL_NAME}" بنجاح!`)
  await row(page, SPECIAL_NAME).waitFor()
  await makeAdministrator(page, 'samir', SPECIAL_NAME)

  await open(page, 'مستخدمو المنصة والصلاحيات')
  await row(page, 'كريم منصور').getByRole('button', { name: 'بيانات الدخول' }).click()
  await press(page, 'إعادة تعيين كلمة المرور')
  await fill(page, { newPassword: 'Clerk-2027', confirmPassword: 'Clerk-2027' })
  await press(page, 'حفظ وتأكيد كلمة المرور الجديدة')
  await page.locator('.modal-content').waitFor({ state: 'detached' })
  const clerk = centralDb.get<{ hash: string }>('SELECT password_hash AS hash FROM users WHERE id = ?', CLERK)
  assert.ok(clerk && verifyPassword('Clerk-2027', clerk.hash))

  await open(page, 'الشركات والعملاء')
  await row(page, SPECIAL_NAME).getByRole('button', { name: 'إيقاف' }).click()
  await fill(page, { reason: '  ' })
  await press(page, 'تأكيد إيقاف الشركة')
  await page.getByText('سبب الإيقاف مطلوب لإتمام العملية.').waitFor()
  await fill(page, { reason: 'بطلب رسمي من العميل' })
  await press(page, 'تأكيد إيقاف الشركة')
  await row(page, SPECIAL_NAME).getByRole('button', { name: 'تفعيل واستئناف' }).waitFor()

  await row(page, SPECIAL_NAME).getByRole('button', { name: 'حذف الشركة وجميع بياناتها' }).click()
  const submit = page.getByRole('button', { name: 'حذف الشركة نهائياً' })
  await page.locator('#confirm_explicit_checkbox').check()
  await fill(page, { confirm_company_name_input: SPECIAL_NAME.toLowerCase() })
  await waitForValue(() => submit.isDisabled(), true)
  await fill(page, { confirm_company_name_input: ` ${SPECIAL_NAME} ` })
  await submit.click()
  await page.getByText('تم تنفيذ الحذف بنجاح تام:').waitFor()
  await press(page, 'إغلاق وتحديث قائمة الشركات')
  await row(page, SPECIAL_NAME).waitFor({ state: 'detached' })
  await waitForValue(() => row(page, NILE).count(), 1)
})

test('an administrator of one company sees no other company', async () => {
  await makeAdministrator(await openConsole('superadmin'), 'nada', NILE)
  const page = await openConsole('nada')
  const links = page.locator('#sidebar-nav a:visible')
  await waitForValue(
    () => links.allInnerTexts(),
    ['نظرة عامة', 'الشركات والعملاء', 'مستخدمو المنصة والصلاحيات'],
  )
  const figures = page.locator('.figure-value')
  await waitForValue(async () => (await figures.allInnerTexts()).slice(0, 2), ['1', '2'])

  await open(page, 'الشركات والعملاء')
  await row(page, NILE).waitFor()
  await waitForValue(() => row(page, DELTA).count(), 0)
  // The button is there for all administrators, but the server refuses.
  await row(page, NILE).getByRole('button', { name: 'حذف الشركة وجميع بياناتها' }).click()
  await page.getByText('صلاحيات غير كافية: ليس لديك صلاحية حذف الشركات في لوحة المشرف العام.').waitFor()
  await page.locator('.modal-footer').getByRole('button', { name: 'إغلاق' }).click()

  await open(page, 'مستخدمو المنصة والصلاحيات')
  await row(page, 'كريم منصور').waitFor()
  const text = await page.locator('#sa-container').innerText()
  for (const stranger of ['هالة فؤاد', DELTA, 'superadmin', 'platform@example.com'])
    assert.ok(!text.includes(stranger), stranger)

  // Typing the address of a hidden screen gives no access either.
  await page.evaluate(() => {
    location.hash = '#/admins'
  })
  await page.getByText('عذراً، صلاحية الوصول محظورة').waitFor()
})
