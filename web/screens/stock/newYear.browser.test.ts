import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { ADMIN, openPage, startServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

fillRealisticYear()
const server = await startServer()

async function add(path: string, body: object): Promise<string> {
  const answer = await server.api<{ id: string }>('POST', `tenant/${path}`, body)
  assert.ok(answer.success, `${path}: ${answer.message}`)
  return answer.data.id
}

const warehouse_id = await add('warehouses', { name: 'المخزن', is_default: true })
await add('products', { name: 'زيت', cost_price: 60, stock_quantity: 7, warehouse_id })
await add(`fiscal-years/${addYear(2027)}/generate-periods`, {})
await add('fiscal-years/fy_2027/set-active', {})

it("leads from a count of last year's stock to the receipt that brings it into the ledger", async () => {
  const page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.install({ time: '2027-01-01T08:00:00Z' })
  await page.goto(`${server.url}/app#/inventory/moves`)
  const dialog = page.getByRole('dialog').last()
  await page.getByRole('button', { name: 'حركة يدوية' }).first().click()
  await dialog.locator('#type').selectOption('ADJUSTMENT')
  await dialog.getByRole('combobox', { name: 'المنتج' }).fill('زيت')
  await page.keyboard.press('Enter')
  await dialog.getByText('بقي منه 7 من السنة المالية السابقة').waitFor()
  await dialog.getByRole('button', { name: 'سند إضافة مخزنية' }).click()
  await waitForValue(() => dialog.locator('#quantity').inputValue(), '7')
  await dialog.locator('#quantity').fill('10')
  await dialog.getByText('ما زاد على الباقي (3)').waitFor()
  await dialog.locator('#quantity').fill('7')
  await dialog.getByRole('button', { name: 'حفظ وترحيل فوراً' }).click()
  // The count keeps its input while the receipt is saved, and no stock is left to bring in.
  await dialog.locator('#move-line', { hasText: /الرصيد: 7 / }).waitFor()
  await waitForValue(() => dialog.getByText('بقي منه').count(), 0)
})
