import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { logSuperAdminAudit } from '../../../src/audit/backOffice.ts'
import { centralDb } from '../../../src/db/connections.ts'
import { appPaths } from '../../../src/db/paths.ts'
import { COMPANY, openPage, PLATFORM_ADMIN, startServer, TODAY, tokenOf } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

const { url } = await startServer()

const openAudit = async (): Promise<Page> => {
  const page = await openPage(`${url}/super-admin?token=${tokenOf(PLATFORM_ADMIN)}#/audit`)
  await page.locator('.list-pages').waitFor()
  return page
}
const rows = (page: Page) => page.locator('.audit-table tbody tr')
const dialog = (page: Page) => page.locator('.modal-content')

/** Breaks markup and scripts in which it is not escaped. */
const SPECIAL_NAME = `O'Neil "<b onclick='x'>`

before(() => {
  centralDb.run('DELETE FROM superadmin_audit_logs')
  for (let i = 0; i < 27; i++)
    logSuperAdminAudit({
      action: 'SUPER_ADMIN_LOGIN',
      module: 'AUTH',
      entityType: 'User',
      userName: 'System',
    })
  logSuperAdminAudit({
    action: 'COMPANY_SUSPENDED',
    module: 'SUPER_ADMIN',
    entityType: 'Company',
    entityId: COMPANY,
    companyId: COMPANY,
    userName: SPECIAL_NAME,
    oldValues: { status: 'ACTIVE', password_hash: 'secret-old' },
    newValues: { status: 'SUSPENDED', password_hash: 'secret-new' },
  })
  centralDb.run('UPDATE superadmin_audit_logs SET created_at = ?', `${TODAY}T07:00:00.000Z`)
})

test('the log can be searched and paged without losing what is being typed', async () => {
  const page = await openAudit()
  await waitForValue(() => rows(page).count(), 25)
  await page.getByRole('button', { name: 'التالي' }).click()
  await page.getByText('صفحة 2 من 2').waitFor()
  await waitForValue(() => rows(page).count(), 3)

  const search = page.getByPlaceholder('ابحث بالمستخدم')
  await search.fill("O'Neil")
  await page.getByLabel('الفترة').selectOption('today')
  await page.getByText('صفحة 1 من 2').waitFor()
  await waitForValue(() => search.inputValue(), "O'Neil")
  await search.press('Enter')
  await page.getByText('من إجمالي ١ عملية').waitFor()
  await waitForValue(() => rows(page).innerText(), /O'Neil "<b onclick='x'>/)

  await page.getByLabel('النتيجة').selectOption('FAILED')
  await page.getByText('لا توجد سجلات تدقيق مطابقة').waitFor()
  await page.getByRole('button', { name: 'إعادة ضبط خيارات البحث والتصفية' }).click()
  await page.getByText('من إجمالي ٢٨ عملية').waitFor()
  await waitForValue(() => search.inputValue(), '')
})

test('the answer to an earlier filter does not replace that to a later one', async () => {
  const page = await openAudit()
  await page.route('**/audit-logs?*module=AUTH*', () => {})
  const ended = page.waitForEvent('requestfailed', (request) => request.url().includes('module=AUTH'))
  await page.getByLabel('وحدة النظام').selectOption('AUTH')
  await page.getByLabel('وحدة النظام').selectOption('SUPER_ADMIN')
  await page.getByText('من إجمالي ١ عملية').waitFor()
  await ended
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await waitForValue(() => rows(page).count(), 1)
})

test('the details compare the changed values and hide secrets', async () => {
  const page = await openAudit()
  await rows(page).filter({ hasText: "O'Neil" }).getByRole('button', { name: 'تفاصيل' }).click()
  await dialog(page).getByText('مقارنة التغييرات والقيم المسجلة (2 حقول معدلة):').waitFor()
  const secret = dialog(page).locator('tr', { hasText: 'password_hash' })
  await waitForValue(() => secret.innerText(), /••••••••\s+••••••••/)

  await page.keyboard.press('Escape')
  centralDb.run(
    "DELETE FROM superadmin_audit_logs WHERE id = (SELECT MIN(id) FROM superadmin_audit_logs WHERE module = 'AUTH')",
  )
  await page.route('**/audit-logs/*', (route) => route.fulfill({ status: 404, json: { success: false } }))
  await rows(page).last().getByRole('button', { name: 'تفاصيل' }).click()
  await dialog(page).getByText('تعذر جلب تفاصيل سجل التدقيق من الخادم.').waitFor()
})

test('a log that cannot be loaded is not shown as empty', async () => {
  const page = await openAudit()
  const cases: [status: number, text: string][] = [
    [403, 'ليس لديك الصلاحية الكافية للوصول إلى سجلات التدقيق المركزية.'],
    [500, 'تعذر تحميل سجلات التدقيق من الخادم (رمز الخطأ: 500).'],
  ]
  for (const [status, text] of cases) {
    await page.route('**/audit-logs?*', (route) => route.fulfill({ status, json: { success: false } }), {
      times: 1,
    })
    await page.getByRole('button', { name: 'تحديث' }).click()
    await page.locator('.status-text', { hasText: text }).waitFor()
    await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
    await rows(page).first().waitFor()
  }
  await page.route('**/audit-logs?*', (route) => route.fulfill({ status: 403, json: { success: false } }))
  await page.getByRole('button', { name: 'تحديث' }).click()
  await page.getByRole('button', { name: 'تسجيل الدخول كمسؤول', exact: true }).click()
  await page.locator('#admin-login-form').waitFor()
})

test('emptying the log shows how much is deleted, requires the phrase, and leaves an archive', async () => {
  const page = await openAudit()
  await page.getByLabel('وحدة النظام').selectOption('SUPER_ADMIN')
  await page.getByText('من إجمالي ١ عملية').waitFor()
  const { total } =
    centralDb.get<{ total: number }>('SELECT COUNT(*) AS total FROM superadmin_audit_logs') ?? {}
  await page.getByRole('button', { name: 'إعادة ضبط السجل المركزي' }).click()
  await dialog(page).getByText(`${total} عملية مسجلة`).waitFor()

  const phrase = page.locator('#confirmation')
  const submit = dialog(page).locator('.btn-danger')
  for (const [text, isReady] of [
    ['reset_central_audit_log', false],
    [' RESET_CENTRAL_AUDIT_LOG ', true],
    ['RESET_CENTRAL_AUDIT_LO', false],
  ] as const) {
    await phrase.fill(text)
    await waitForValue(() => submit.isEnabled(), isReady, text)
  }
  await phrase.fill('RESET_CENTRAL_AUDIT_LOG')
  await submit.click()
  const toastText = await page.locator('.toast', { hasText: 'تم حفظ النسخة' }).innerText()
  const [file = ''] = /data\/backups\/\S+\.json/.exec(toastText) ?? []
  assert.ok(existsSync(join(appPaths().home, file)), toastText)
  assert.equal(centralDb.get('SELECT 1 FROM superadmin_audit_logs'), undefined)
})
