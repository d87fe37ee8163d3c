import assert from 'node:assert/strict'
import { it } from 'node:test'
import { OTHER_ADMIN, openPage, startServer } from '../../tests/harness.ts'

it('a company without a fiscal year is asked to confirm a first document far from today', async () => {
  const server = await startServer()
  await server.api('POST', 'tenant/warehouses', { name: 'المخزن', is_default: true }, OTHER_ADMIN)
  const page = await openPage(`${server.url}/locales/ar.json`, OTHER_ADMIN)
  await page.clock.install({ time: '2026-12-15T10:00:00Z' })
  const questions: string[] = []
  page.on('dialog', (dialog) => {
    questions.push(dialog.message())
    return dialog.accept()
  })
  await page.goto(`${server.url}/app#/inventory`)
  for (const [day, asked] of Object.entries({ '2026-02-01': 0, '2062-02-01': 1 })) {
    await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
    await page.locator('#prod-name').fill(day)
    await page.locator('#prod-opening-date').fill(day)
    await page.locator('.modal-footer .btn-primary').click()
    await page.locator('.modal-content').waitFor({ state: 'detached' })
    assert.equal(questions.length, asked, day)
  }
})
