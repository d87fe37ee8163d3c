import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Page } from 'playwright-core'
import { type SettingGroup, saveSettings } from '../../../src/backoffice/settings/values.ts'
import { centralDb, db } from '../../../src/db/connections.ts'
import { appPaths } from '../../../src/db/paths.ts'
import { insertRow } from '../../../src/db/rows.ts'
import {
  ctxOf,
  openPage,
  PASSWORD,
  PLATFORM_ADMIN,
  signIn,
  startServer,
  tokenOf,
} from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

const { url, api } = await startServer()

const openSettings = async (tab?: string): Promise<Page> => {
  const page = await openPage(`${url}/super-admin?token=${signIn(PLATFORM_ADMIN)}#/settings`)
  await page.getByRole('tab').first().waitFor()
  if (tab) await page.getByRole('tab', { name: tab }).click()
  return page
}
const SECURITY = 'إعدادات الأمان والجلسات'
const SYSTEM = 'إعدادات النظام والنسخ الاحتياطي'
const dialog = (page: Page) => page.locator('.modal-content')
const toast = (page: Page, text: string) => page.locator('.toast', { hasText: text }).waitFor()

const save = (group: SettingGroup, body: Record<string, unknown>) =>
  saveSettings(ctxOf(PLATFORM_ADMIN, body), group)

const stored = (key: string): unknown =>
  centralDb.get(
    'SELECT setting_value FROM superadmin_settings WHERE user_id = ? AND setting_key = ?',
    PLATFORM_ADMIN,
    key,
  )?.setting_value

test('a form keeps values that were not changed, even if they are not among its choices', async () => {
  save('security', { session_timeout_minutes: 45, inactivity_timeout_minutes: 7 })
  save('system', { display_timezone: 'Africa/Tunis', backup_retention_days: 45 })
  const page = await openSettings(SECURITY)
  await page.locator('#sa-sec-save-btn').click()
  await toast(page, 'تم حفظ إعدادات الأمان بنجاح.')
  await page.getByRole('tab', { name: SYSTEM }).click()
  await page.locator('#sa-sys-time-fmt').selectOption('12h')
  await page.locator('#sa-sys-auto-backup').uncheck()
  await page.locator('#sa-sys-save-btn').click()
  await toast(page, 'تم حفظ إعدادات النظام وتوقيت العرض بنجاح.')
  const keys = [
    'session_timeout_minutes',
    'inactivity_timeout_minutes',
    'display_timezone',
    'backup_retention_days',
  ]
  assert.deepEqual(keys.map(stored).map(String), ['45', '7', 'Africa/Tunis', '45'])

  // The form is drawn again from the saved values, without a request.
  await page.getByRole('tab', { name: SECURITY }).click()
  await page.getByRole('tab', { name: SYSTEM }).click()
  await waitForValue(() => page.locator('#sa-sys-time-fmt').inputValue(), '12h')
  await waitForValue(() => page.locator('#sa-sys-auto-backup').isChecked(), false)
})

test('sessions on other devices can be ended', async () => {
  const tokens = [signIn(PLATFORM_ADMIN), signIn(PLATFORM_ADMIN)]
  const isOpen = (token?: string) =>
    centralDb.get('SELECT 1 FROM sessions WHERE token = ?', token ?? '') !== undefined
  const page = await openSettings(SECURITY)
  const ends = page.getByRole('button', { name: 'إنهاء الجلسة' })
  await ends.first().waitFor()
  const count = await ends.count()
  await ends.first().click()
  await dialog(page).getByRole('button', { name: 'تأكيد إنهاء الجلسة' }).click()
  await toast(page, 'تم إنهاء الجلسة بنجاح.')
  await ends.nth(count - 1).waitFor({ state: 'detached' })
  assert.equal(tokens.filter(isOpen).length, 1)
  await page.getByRole('button', { name: 'إنهاء كافة الجلسات الأخرى' }).click()
  await dialog(page).getByRole('button', { name: 'تأكيد إنهاء كافة الجلسات الأخرى' }).click()
  await page.getByText('الجلسات النشطة للمسؤول العام (1)').waitFor()
  assert.equal(tokens.filter(isOpen).length, 0)
})

test('an inactive administrator is signed out, counted from his last activity', async () => {
  save('security', {
    session_timeout_minutes: 1440,
    inactivity_logout_enabled: true,
    inactivity_timeout_minutes: 5,
  })
  const page = await openPage(`${url}/super-admin?token=${signIn(PLATFORM_ADMIN)}#/overview`)
  await page.clock.install()
  await page.reload()
  await page.locator('.figure-card').first().waitFor()
  await page.clock.runFor('30:00')
  await page.evaluate(() => {
    location.hash = '#/settings'
  })
  await page.getByRole('tab').first().waitFor()
  await page.clock.runFor('04:45')
  await waitForValue(() => page.locator('#sa-app').isVisible(), true)
  await page.mouse.move(200, 300)
  await page.clock.runFor('04:45')
  await waitForValue(() => page.locator('#sa-app').isVisible(), true)
  await page.clock.runFor('00:30')
  await page.locator('#sa-login-screen').waitFor()
})

test('a delegated administrator is told that only the primary one has access', async () => {
  insertRow('users', { id: 'user_delegate', name: 'ندى', is_super_admin: 1, company_access_scope: 'ALL' })
  const page = await openPage(`${url}/super-admin?token=${tokenOf('user_delegate')}#/settings`)
  await page.getByText('عذراً، صلاحية الوصول محظورة').waitFor()
  await page.getByRole('link', { name: 'العودة إلى نظرة عامة' }).click()
  await page.locator('.figure-card').first().waitFor()
})

test('a backup is created, downloaded and restored', async () => {
  const page = await openSettings(SYSTEM)
  await page.locator('#sa-manual-backup-btn').click()
  await page.locator('.backup-latest').getByText('(Verified)').waitFor()
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'تنزيل النسخة' }).click()
  const name = (await download).suggestedFilename()
  const file = join(appPaths().home, 'fetched', name)
  await (await download).saveAs(file)
  assert.match(name, /\.qvlt$/)

  save('dashboard', { language: 'en' })
  await page.getByRole('button', { name: 'استعادة نسخة' }).click()
  await dialog(page).getByText('البيانات المحاسبية للمنشآت والشركات').waitFor()
  const restore = dialog(page).getByRole('button', { name: 'تأكيد وبدء الاستعادة' })
  const backups = dialog(page).getByLabel(/^النسخة/)
  await waitForValue(() => backups.innerText(), new RegExp(name))
  await page.locator('#confirmation').fill('استعاده')
  await restore.click()
  await dialog(page).getByText('بدقة لتأكيد العملية').waitFor()
  await page.locator('#confirmation').fill(' استعادة ')
  await page.getByText('رفع ملف نسخة احتياطية من جهازك').click()
  await restore.click()
  await dialog(page).getByText('يرجى اختيار ملف النسخة الاحتياطية المراد رفعه.').waitFor()
  const upload = page.locator('#sa-restore-file-input')
  await upload.setInputFiles({ name: 'backup.QVLT', mimeType: '', buffer: Buffer.from('x') })
  await restore.click()
  await dialog(page).getByText('صيغة الملف غير مدعومة').waitFor()
  // Larger uploads are cut off on their way, which looks as if the server could not be reached.
  await upload.setInputFiles({ name: 'large.bak', mimeType: '', buffer: Buffer.alloc(8_000_000) })
  await restore.click()
  await dialog(page).getByText('حجم الملف أكبر مما يستقبله الخادم').waitFor()
  await upload.setInputFiles(file)
  // The database file must not be open elsewhere while it is replaced.
  db.close()
  await restore.click()
  await toast(page, 'تمت استعادة قاعدة بيانات المنصة المركزية بنجاح')
  assert.equal(stored('language'), undefined)
})

test('the administrator changes his profile and his password, and signs in again', async () => {
  const page = await openSettings()
  await page.getByRole('button', { name: 'تعديل البيانات' }).click()
  await page.locator('#email').fill('Owner@Platform.example')
  await dialog(page).getByRole('button', { name: 'حفظ البيانات' }).click()
  await page.locator('.settings-facts').getByText('owner@platform.example').waitFor()
  await waitForValue(() => page.locator('#sa-admin-email').innerText(), 'owner@platform.example')

  const change = async (current: string, next: string, confirmation = next) => {
    await page.locator('#currentPassword').fill(current)
    await page.locator('#newPassword').fill(next)
    await page.locator('#confirmPassword').fill(confirmation)
    await page.getByRole('button', { name: 'تغيير كلمة المرور وتأمين الحساب' }).click()
  }
  const alert = page.locator('#sa-change-pwd-alert')
  await change(PASSWORD, 'Owner-2027', 'Owner-2028')
  await alert.getByText('غير متطابقين').waitFor()
  await change('wrong-password', 'Owner-2027')
  await alert.getByText('كلمة المرور الحالية غير صحيحة.').waitFor()
  await waitForValue(() => page.locator('#newPassword').inputValue(), 'Owner-2027')
  await change(PASSWORD, 'Owner-2027')
  await page.locator('#sa-login-screen').getByText('يرجى تسجيل الدخول بكلمة المرور الجديدة').waitFor()
  const login = { identifier: 'superadmin', password: 'Owner-2027' }
  assert.equal((await api('POST', 'superadmin/login', login, null)).status, 200)
})
