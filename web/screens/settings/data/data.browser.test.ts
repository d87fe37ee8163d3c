import assert from 'node:assert/strict'
import { dirname, join } from 'node:path'
import { before, it } from 'node:test'
import type { Page, Route } from 'playwright-core'
import { db } from '../../../../src/db/connections.ts'
import { appPaths } from '../../../../src/db/paths.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../../tests/books.ts'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { ADMIN, OTHER_ADMIN, openPage, startServer, type TestServer } from '../../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../../tests/waiting.ts'

let server: TestServer
/** Most tests share this page, because starting the application takes longer than they do. */
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/app#/apps`, ADMIN)
})

/** Opens a screen of the shared page anew, even if it is already open. */
async function open(address: string): Promise<void> {
  for (const screen of ['apps', `settings/${address}`]) await page.goto(`${server.url}/app#/${screen}`)
}

const tab = (name: string) => page.getByRole('tab', { name }).click()
const toast = (text: string) => page.locator('.toast', { hasText: text }).waitFor()
const refusal = (message: string, more = {}) => ({ status: 500, json: { success: false, message, ...more } })

// The first test, because the page remembers the result of the check.
it('shows the database at once, and the result of its integrity check when it arrives', async () => {
  await open('backups')
  // A live event may send the request a second time.
  const held: Route[] = []
  const hold = () => page.route('**/api/storage/config', (route) => void held.push(route))
  const release = async () => {
    await page.unroute('**/api/storage/config')
    await Promise.all(held.splice(0).map((route) => route.continue()))
  }
  await hold()
  await tab('حالة قاعدة البيانات')
  const figures = page.locator('#db-pane-status .figures')
  await figures.getByText('جارٍ الفحص...').waitFor()
  await figures.getByText('المساحة الحرة على القرص').waitFor()
  await waitUntil(() => held.length > 0)
  await release()
  await figures.getByText('سليمة ومتصلة').waitFor()

  // Later refreshes replace all figures at once.
  const before = await figures.innerText()
  assert.ok((await server.api('POST', 'storage/backup')).success)
  await hold()
  await tab('حالة قاعدة البيانات')
  await waitUntil(() => held.length > 0)
  await page.evaluate(() => fetch('/api/health').then((response) => response.text()))
  await waitForValue(() => figures.innerText(), before)
  await release()
  await waitUntil(async () => (await figures.innerText()) !== before)
  await figures.getByText('سليمة ومتصلة').waitFor()
})

it('shows the progress of a backup, and then its result', async () => {
  await open('backups')
  const held: Route[] = []
  await page.route('**/api/storage/backup/create', (route) => void held.push(route))
  const progress = { operation: 'backup', label: 'كتابة ملف النسخة الاحتياطية', percent: 40 }
  await page.route('**/api/storage/progress', (route) =>
    route.fulfill({ json: { success: true, data: progress } }),
  )
  const button = page.locator('#btnCreateBackup')
  await button.click()
  const box = page.locator('#backupResultContainer')
  await box.getByText(progress.label).waitFor()
  await waitForValue(() => box.locator('progress').getAttribute('value'), '40')
  await waitForValue(() => button.isDisabled(), true)

  await held[0]?.fulfill(refusal('القرص <b>ممتلئ</b>.'))
  await box.getByText('القرص <b>ممتلئ</b>.').waitFor()
  await waitForValue(() => button.innerText(), 'إنشاء وحفظ النسخة الاحتياطية الآن')
  // The result is still there after switching tabs.
  await tab('نقل موقع البيانات')
  assert.match(page.url(), /#\/settings\/database\/migration$/)
  await tab('إنشاء نسخة')
  await waitForValue(() => box.isVisible(), true)
  for (const path of ['backup/create', 'progress']) await page.unroute(`**/api/storage/${path}`)
})

it('restores only the file that was chosen last, and only after it has been validated', async () => {
  await open('database/restore')
  const held: Record<string, Route> = {}
  await page.route('**/api/storage/backup/validate', (route) => {
    held[route.request().postDataJSON().filePath] = route
  })
  const choose = async (name: string) => {
    await page.locator('#restoreFileWebInput').setInputFiles({ name, mimeType: '', buffer: Buffer.from('') })
    await waitUntil(() => name in held)
  }
  const answer = (name: string, companyName: string) =>
    held[name]?.fulfill({ json: { success: true, data: { valid: true, companyName } } })
  const button = page.locator('#btnRestoreBackup')
  const card = page.locator('#restoreValidationCard')

  await button.waitFor()
  await page.evaluate(() =>
    (globalThis as unknown as Record<string, () => void>).confirmAndExecuteRestore?.(),
  )
  await toast('يرجى اختيار ملف نسخة احتياطية صالح أولاً.')
  await choose('a"\\n.qvlt')
  await choose('b.qvlt')
  await answer('a"\\n.qvlt', 'شركة أخرى')
  // Once this request is answered, the page has handled the answer before it.
  await page.evaluate(() => fetch('/api/health').then((response) => response.text()))
  await waitForValue(() => button.isDisabled(), true)
  await answer('b.qvlt', 'شركة <i>النيل</i>')
  await card.getByText('شركة <i>النيل</i>').waitFor()
  await waitForValue(() => button.isEnabled(), true)

  const result = page.locator('#restoreResultContainer')
  const kept = result.getByText('تم الحفاظ على قاعدة البيانات السابقة دون أي تلف.')
  const outcomes = [
    [refusal('فشل أول'), 1],
    [refusal('فشل ثان', { code: 'ROLLBACK_FAILED' }), 0],
  ] as const
  for (const [outcome, comforts] of outcomes) {
    await page.route('**/api/storage/backup/restore', (route) => route.fulfill(outcome), { times: 1 })
    await button.click()
    await page.getByRole('button', { name: 'متابعة وتطبيق الاستعادة' }).click()
    await result.getByText(outcome.json.message).waitFor()
    await waitForValue(() => kept.count(), comforts)
  }

  await choose('old.qvlt')
  await held['old.qvlt']?.fulfill({ ...refusal('نسخة مشفرة.', { code: 'PASSWORD_REQUIRED' }), status: 400 })
  await card.getByLabel('كلمة مرور النسخة').fill(' سر ')
  delete held['old.qvlt']
  const opened = page.waitForRequest('**/api/storage/backup/validate')
  await card.getByRole('button', { name: 'فتح النسخة' }).click()
  assert.deepEqual((await opened).postDataJSON(), { filePath: 'old.qvlt', password: ' سر ' })
  await waitUntil(() => 'old.qvlt' in held)
  await answer('old.qvlt', 'شركة قديمة')
  await card.getByText('شركة قديمة').waitFor()
  const restoring = page.waitForRequest('**/api/storage/backup/restore')
  await page.route('**/api/storage/backup/restore', (route) => route.fulfill(refusal('فشل')), { times: 1 })
  await button.click()
  await page.getByRole('button', { name: 'متابعة وتطبيق الاستعادة' }).click()
  assert.equal((await restoring).postDataJSON().password, ' سر ')

  await choose('c.qvlt')
  await waitForValue(() => button.isDisabled(), true)
  await held['c.qvlt']?.fulfill({ ...refusal('ملف تالف.'), status: 400 })
  await card.getByText('النسخة الاحتياطية غير صالحة للاستعادة:').waitFor()
  await waitForValue(() => button.isDisabled(), true)
  await page.unroute('**/api/storage/backup/validate')
})

it('accepts the full path of a backup outside the backup folder, and shows where that folder is', async () => {
  await open('database/restore')
  const folder = join(dirname(db.getActivePath()), 'backups')
  await page.locator('#db-pane-restore').getByText(folder, { exact: true }).waitFor()
  await page
    .locator('#restoreFileWebInput')
    .setInputFiles({ name: 'usb.qvlt', mimeType: '', buffer: Buffer.from('') })
  const card = page.locator('#restoreValidationCard')
  await card.getByText(folder).waitFor()

  const stick = join(appPaths().home, 'قرص خارجي', 'usb.qvlt')
  assert.ok((await server.api('POST', 'storage/backup/create', { destinationPath: stick })).success)
  await page.getByLabel('المسار الكامل لملف النسخة').fill(stick)
  await page.getByRole('button', { name: 'فحص هذا الملف' }).click()
  await card.getByText('النسخة الاحتياطية صالحة وجاهزة للاستعادة').waitFor()
})

it('creates a backup at the path chosen in the desktop program, or none if the user cancels', async () => {
  await page.evaluate(() => {
    const paths = [undefined, 'D:\\new\\backup.qvlt']
    Object.assign(globalThis, {
      zorozirerIdazere: {
        chooseBackupSavePath: async () => ({ canceled: paths.length > 1, filePath: paths.shift() }),
        createBackup: async ({ path }: { path: string }) => ({ success: false, error: `تعذر: ${path}` }),
      },
    })
  })
  await open('database/backup')
  const button = page.locator('#btnCreateBackup')
  const box = page.locator('#backupResultContainer')
  await button.click()
  await waitForValue(() => box.isHidden(), true)
  await button.click()
  await box.getByText('تعذر: D:\\new\\backup.qvlt').waitFor()
  await page.evaluate(() => Reflect.deleteProperty(globalThis, 'zorozirerIdazere'))
})

it('tells another company on the server who manages the data', async () => {
  const page = await openPage(`${server.url}/app#/settings/database/backup`, OTHER_ADMIN)
  await page.getByText('يدير قاعدة بياناته مدير المنشأة المالكة له').waitFor()
  // Neither a backup nor another try is offered.
  await waitForValue(() => page.locator('#btnCreateBackup, .status-card button').count(), 0)
})

it('shows and moves the data folder on a page without the database screen', async () => {
  const page = await openPage(`${server.url}/app#/settings/danger-zone`, ADMIN)
  await page.locator('#safe-reset').waitFor()
  await page.evaluate(() => {
    Reflect.deleteProperty(globalThis, 'renderUnifiedDatabaseManagementView')
    const { erpModules } = globalThis as unknown as Record<'erpModules', typeof import('./location.ts')>
    return erpModules.renderDataLocation(document.querySelector('.view') as HTMLElement)
  })
  await page.locator('#btn-manual-backup').click()
  await page.getByText('تم إنشاء النسخة الاحتياطية المحلية بنجاح!').waitFor()
  await page.keyboard.press('Escape')
  await page.getByText(/[1-9] نسخة متوفرة/).waitFor()

  await page.getByRole('button', { name: 'بدء معالج نقل' }).click()
  const target = page.locator('#target-migration-path')
  await waitForValue(() => target.inputValue(), 'C:\\QORVELIUM Data')
  await target.fill(appPaths().dataDir)
  await page.locator('#btn-execute-migration').click()
  await page.getByText('المجلد المحدد هو نفس المجلد النشط حالياً.').first().waitFor()
  await page.getByRole('button', { name: 'إعادة المحاولة' }).waitFor()
})

it('moves the data to another folder, and leaves it in place if that fails', async () => {
  await open('data-location')
  const move = async (target: string) => {
    await page.locator('#unified-target-migration-path').fill(target)
    await page.locator('#btn-execute-unified-migration').click()
  }
  const box = page.locator('#unified-migration-status-box')
  await move('  ')
  await toast('يرجى تحديد مسار المجلد الجديد.')
  await move(appPaths().dataDir)
  await page.getByRole('button', { name: 'بدء النقل', exact: true }).click()
  await box.getByText('تم الاحتفاظ ببياناتك في المسار الحالي دون أي تغيير أو ضرر.').waitFor()

  const target = join(appPaths().home, "قرص 'آخر'")
  await move(target)
  db.close()
  await page.getByRole('button', { name: 'بدء النقل', exact: true }).click()
  await box.getByText('تم نقل موقع تخزين البيانات والتحقق بنجاح تام!').waitFor()
  db.switchPath(join(target, 'database', 'qorvelium.db'))
  await tab('حالة قاعدة البيانات')
  await page.locator('.places').getByText(target, { exact: true }).waitFor()
})

it('restores invoices and balances from a backup', async () => {
  const invoicesAndBalances = () => [
    db.all('SELECT id, status, total_amount FROM sales_invoices ORDER BY id'),
    db.all('SELECT id, balance FROM accounts ORDER BY id'),
  ]
  await open('backups')
  const before = invoicesAndBalances()
  await page.locator('#btnCreateBackup').click()
  await page.getByText('تم إنشاء النسخة الاحتياطية بنجاح!').waitFor()

  const items = [{ description: 'خدمة', quantity: 1, unit_price: 700 }]
  const sale = { invoice_date: '2026-03-15', items, auto_post: true }
  assert.ok((await server.api('POST', 'tenant/sales-invoices', sale)).success)
  assert.notDeepEqual(invoicesAndBalances(), before)

  await tab('حالة قاعدة البيانات')
  const backup = page.locator('tbody tr', { hasText: 'QORVELIUM_Backup_' }).first()
  await backup.getByRole('button', { name: 'استعادة' }).click()
  await page.getByText('النسخة الاحتياطية صالحة وجاهزة للاستعادة').waitFor()
  await page.locator('#btnRestoreBackup').click()
  // The server cannot replace a file that this test still has open.
  db.close()
  await page.getByRole('button', { name: 'متابعة وتطبيق الاستعادة' }).click()
  const result = page.locator('#restoreResultContainer')
  await result.getByText('تمت استعادة قاعدة البيانات بنجاح تام!').waitFor()
  assert.deepEqual(invoicesAndBalances(), before)
  assertBooksAgree('the restore')
  assertStockAgrees('the restore')

  // The restore has ended the session, but the result stays until the user reloads.
  await tab('حالة قاعدة البيانات')
  await page.getByText('تمت استعادة قاعدة البيانات من نسخة احتياطية.').waitFor()
  await tab('استعادة نسخة')
  await result.getByRole('button', { name: 'تحديث وتطبيق البيانات الآن' }).click()
  await page.waitForURL('**/desktop-login?expired=1')
  await page.locator('.alert', { hasText: 'استُعيدت البيانات من نسخة احتياطية' }).waitFor()
})
