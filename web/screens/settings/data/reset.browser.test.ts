import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../../../../src/db/connections.ts'
import { assertBooksAgree } from '../../../../tests/books.ts'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer } from '../../../../tests/harness.ts'
import { waitForValue } from '../../../../tests/waiting.ts'

it("resets a company only after the phrase, the manager's password and a confirmation", async () => {
  fillRealisticYear()
  const server = await startServer()
  const password = 'حماية 2026'
  const protection = { enabled: true, newPassword: password, confirmPassword: password }
  assert.ok((await server.api('POST', 'tenant/transaction-security', protection)).success)
  const page = await openPage(`${server.url}/app#/settings/danger-zone`, ADMIN)
  let sent = 0
  page.on('request', (request) => {
    if (request.url().endsWith('/reset-business-data')) sent++
  })
  const toast = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()
  const send = page.getByRole('button', { name: 'تأكيد وتنفيذ' })
  const agree = page.getByRole('button', { name: 'حذف بيانات العمليات', exact: true })
  const phrase = page.locator('#confirmation')
  const manager = page.locator('#managerPassword')

  await phrase.fill('RESET')
  await send.click()
  await toast('يرجى كتابة عبارة التأكيد بدقة: حذف بيانات العمليات')
  await phrase.fill(' حذف بيانات العمليات ')
  await manager.fill('  ')
  await send.click()
  await toast('يرجى إدخال كلمة مرور حماية العمليات (المدير) للمتابعة.')
  assert.equal(sent, 0)

  await manager.fill('خطأ')
  await send.click()
  await agree.click()
  await toast('كلمة مرور حماية العمليات غير صحيحة')
  await waitForValue(() => manager.inputValue(), 'خطأ')
  assert.notDeepEqual(db.all('SELECT 1 FROM journal_entries'), [])

  await manager.fill(password)
  await send.click()
  await agree.click()
  await page.waitForURL('**/app#/dashboard')
  assert.deepEqual(db.all('SELECT 1 FROM journal_entries UNION ALL SELECT 1 FROM products'), [])
  assertBooksAgree('the reset')
})
