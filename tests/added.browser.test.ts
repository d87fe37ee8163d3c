/** What colleagues add while a form is open is found in it. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillBelievableYear } from './demoYear.ts'
import { startServer } from './harness.ts'
import { becomes } from './until.ts'
import { openWalker } from './walk.ts'

fillBelievableYear()
const server = await startServer()

async function add(list: string, record: object): Promise<void> {
  const answer = await server.api('POST', `tenant/${list}`, record)
  assert.ok(answer.success, answer.message)
}

it('finds in an open form the customer and the product that a colleague has just added', async () => {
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

it('refuses a text that is left before the search has found the product that a colleague has just added', async () => {
  const walker = await openWalker(server.url)
  const { page } = walker
  await walker.begin('#/sales')
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات', exact: true }).click()
  await walker.loaded()
  await add('products', { name: 'أجرة تركيب', sale_price: 9 })
  const search = Promise.withResolvers<void>()
  await page.route('**/api/tenant/products*', async (route) => {
    await search.promise
    await route.continue()
  })
  const product = page.locator('.invoice-lines .picker-input')
  const fault = () => product.evaluate((field: HTMLInputElement) => field.validationMessage)
  await product.fill('أجرة تركيب')
  await page.keyboard.press('Tab')
  await becomes(fault, 'ما زال البحث جارياً عما أُدخل هنا.')
  search.resolve()
  await becomes(fault, 'اختر من القائمة.')
  await becomes(() => product.inputValue(), 'أجرة تركيب')
})
