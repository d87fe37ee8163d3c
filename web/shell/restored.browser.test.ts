import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { createBackup } from '../../src/backup/create.ts'
import { restoreBackup } from '../../src/backup/restore.ts'
import { closeDatabase, db } from '../../src/db/connections.ts'
import { ADMIN, openPage, PASSWORD, signIn, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'

it('saves into the restored database after signing in again, but not from a page opened before the restore', async () => {
  const server = await startServer()
  const enter = async (page: Page, token: string) => {
    await page.addInitScript((token) => Object.assign(localStorage, { reduveroz_oveva: token }), token)
    await page.goto(`${server.url}/app#/inventory`)
    await page.locator('#lan-topbar-pill[data-connected=true]').waitFor()
  }
  const old = await openPage(`${server.url}/locales/ar.json`)
  const token = signIn(ADMIN)
  await enter(old, token)
  await old.getByRole('button', { name: 'إضافة منتج' }).first().click()
  await old.locator('#prod-name').fill('كُتب قبل الاستعادة')
  const { filePath } = createBackup()
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
  closeDatabase()
  const restore = { method: 'POST', headers, body: JSON.stringify({ filePath }) }
  assert.equal((await fetch(`${server.url}/api/storage/backup/restore`, restore)).status, 200)
  const notice = (page: Page) => page.getByRole('alert').filter({ hasText: 'تمت استعادة قاعدة البيانات' })
  await notice(old).waitFor()
  await old.locator('.modal-footer .btn-primary').click()
  await old.locator('.modal-content').getByText('ما كتبته ما زال أمامك').waitFor()
  await waitForValue(() => old.locator('#prod-name').inputValue(), 'كُتب قبل الاستعادة')

  const page = await old.context().newPage()
  await enter(page, signIn(ADMIN))
  await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
  await page.locator('#prod-name').fill('كُتب بعد الاستعادة')
  await page.locator('.modal-footer .btn-primary').click()
  await waitForValue(
    () => db.get("SELECT 1 AS stands FROM products WHERE name = 'كُتب بعد الاستعادة'")?.stands,
    1,
  )
  await waitForValue(() => notice(page).count(), 0)
  await server.stop()
})

it('tells a page that was disconnected during a restore, and refuses its input', async () => {
  const server = await startServer()
  const page = await openPage(`${server.url}/app#/inventory`, ADMIN)
  await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
  await page.locator('#prod-name').fill('كُتب قبل الاستعادة')
  await page.locator('#lan-topbar-pill[data-connected=true]').waitFor()

  // The server restarts with the restored database, so the page learns of it only when it reconnects.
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
  await waitForValue(() => page.locator('#prod-name').inputValue(), 'كُتب قبل الاستعادة')
  assert.equal(db.get("SELECT 1 FROM products WHERE name = 'كُتب قبل الاستعادة'"), undefined)
})
