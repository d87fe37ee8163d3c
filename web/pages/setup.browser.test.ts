import assert from 'node:assert/strict'
import { existsSync, mkdtempSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { appPaths } from '../../src/db/paths.ts'
import { openPage, startServer } from '../../tests/harness.ts'

const COMPANY = 'شركة الأفق للصناعات؟'
const EMAIL = 'info@ufuq.example.com'
const PASSWORD = ' Ufuq-2026 '

const next = (page: Page) => page.locator('section:not([hidden]) [type=submit]').click()

/** Answers all that the wizard asks, and stops in front of its last button. */
async function fillWizard(page: Page): Promise<void> {
  await next(page)
  await page.getByLabel('اسم الشركة بالعربية').fill(` ${COMPANY} `)
  await page.getByLabel('البريد الإلكتروني للشركة').fill(EMAIL)
  await next(page)
  await next(page)
  await page.getByLabel('اسم المسؤول بالكامل').fill('ليلى حسن')
  await page.getByLabel('اسم المستخدم للدخول').fill('laila')
  await page.getByLabel('كلمة المرور', { exact: false }).first().fill(PASSWORD)
  await page.getByLabel('تأكيد كلمة المرور').fill(PASSWORD)
  await next(page)
}

for (const [where, folder] of [
  ['in the usual folder', undefined],
  ['where the machine says', 'books'],
] as const)
  test(`a new installation is set up, and works on after a restart, ${where}`, async () => {
    const home = mkdtempSync(join(appPaths().home, 'new-'))
    const env = { QORVELIUM_HOME: home, ...(folder && { QORVELIUM_DATA_DIR: join(home, folder) }) }
    const server = await startServer(env)
    const page = await openPage(`${server.url}/desktop-login`)
    await page.getByRole('button', { name: 'ابدأ معالج إعداد الشركة' }).click()
    await fillWizard(page)
    assert.match(await page.locator('#summary').innerText(), new RegExp(`${COMPANY}[^]*${EMAIL}[^]*laila`))
    await next(page)
    await page.waitForURL('**/app/dashboard')
    await page.locator('#sidebar-company-name', { hasText: COMPANY }).waitFor()
    if (folder) assert.ok(existsSync(join(home, folder, 'database', 'qorvelium.db')))
    await server.stop()

    const restarted = await startServer(env)
    const morning = await openPage(`${restarted.url}/desktop-login`)
    await morning.getByLabel('البريد الإلكتروني للشركة').fill(EMAIL)
    await morning.getByLabel('اسم المستخدم').fill('laila')
    await morning.locator('#password').fill(PASSWORD)
    await morning.getByRole('button', { name: 'تسجيل الدخول' }).click()
    await morning.waitForURL('**/app/dashboard')
    await morning.locator('#sidebar-company-name', { hasText: COMPANY }).waitFor()
  })
