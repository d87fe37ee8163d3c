import assert from 'node:assert/strict'
import { it } from 'node:test'
import { createBackup } from '../../src/backup/create.ts'
import { restoreBackup } from '../../src/backup/restore.ts'
import { closeDatabase, db } from '../../src/db/connections.ts'
import { ADMIN, openPage, PASSWORD, startServer } from '../../tests/harness.ts'
import { becomes } from '../../tests/until.ts'

it('whoever was away during a restore hears of it, and saves nothing into other books', async () => {
  const server = await startServer()
  const page = await openPage(`${server.url}/app#/inventory`, ADMIN)
  await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
  await page.locator('#prod-name').fill('كُتب قبل الاستعادة')
  await page.locator('#lan-topbar-pill[data-connected=true]').waitFor()

  // The server is started again since, and the page hears of the restore all the same.
  const { filePath } = createBackup()
  await server.stop()
  await page.locator('#lan-topbar-pill[data-connected=false]').waitFor()
  restoreBackup(filePath)
  closeDatabase()
  await startServer({ PORT: new URL(server.url).port })

  const question = page.getByRole('dialog').filter({ hasText: 'انتهت جلسة العمل' })
  await question.locator('[type=password]').fill(PASSWORD)
  await question.getByRole('button', { name: 'متابعة العمل' }).click()
  await page.getByRole('alert').filter({ hasText: 'تمت استعادة قاعدة البيانات' }).waitFor()
  await page.locator('.modal-footer .btn-primary').click()
  await page.locator('.modal-content').getByText('استُعيدت من نسخة احتياطية بعد أن فُتحت هذه الصفحة').waitFor()
  await becomes(() => page.locator('#prod-name').inputValue(), 'كُتب قبل الاستعادة')
  assert.equal(db.get("SELECT 1 FROM products WHERE name = 'كُتب قبل الاستعادة'"), undefined)
})
