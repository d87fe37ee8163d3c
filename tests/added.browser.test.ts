/** What colleagues add while a form is open is found in it. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillBelievableYear } from './demoYear.ts'
import { startServer } from './harness.ts'
import { becomes } from './until.ts'
import { openWalker } from './walk.ts'

fillBelievableYear()
const server = await startServer()

it('finds in an open form the customer and the product that a colleague has just added', async () => {
  const add = async (list: string, record: object) => {
    const answer = await server.api('POST', `tenant/${list}`, record)
    assert.ok(answer.success, answer.message)
  }
  await add('customers', { name: 'عميل قديم' })
  await add('products', { name: 'صنف قديم', sale_price: 5 })
  // It hears of no other page.
  const walker = await openWalker(server.url)
  const { page } = walker
  await walker.begin('#/sales')
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات', exact: true }).click()
  await walker.loaded()
  const choose = async (field: string, text: string) => {
    await page.locator(field).fill(text)
    await page.keyboard.press('Enter')
    await becomes(() => page.locator(field).inputValue(), text)
    // A text that stands for no record has no id beside it.
    await becomes(() => page.locator(`${field} + input`).inputValue().then(Boolean), true)
  }
  await choose('#sinv-cust', 'عميل قديم')
  await add('customers', { name: 'عميل جديد' })
  await choose('#sinv-cust', 'عميل جديد')
  const line = '.invoice-lines .picker-input'
  await add('products', { name: 'صنف جديد', sale_price: 7 })
  await choose(line, 'صنف جديد')

  await page.locator('#sinv-cust').fill('لا أحد')
  await page.locator('#sinv-cust-list', { hasText: 'لا توجد نتائج مطابقة' }).waitFor()
})
