/** Forms that are already open find records that colleagues add meanwhile. */
import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { fillRealisticYear } from './demoYear.ts'
import { ADMIN, CLERK, startServer } from './harness.ts'
import { waitForValue } from './waiting.ts'
import { openWalker, type Walker } from './walk.ts'

fillRealisticYear()
const server = await startServer()

/** The page of a walker receives no live events, so its forms have to ask the server. */
async function openSales(userId: string): Promise<Walker> {
  const walker = await openWalker(server.url, userId)
  await walker.openApplication('#/sales')
  return walker
}

const walker = await openSales(ADMIN)
const { page } = walker
// Takes half of the time of another page. The application forgets the lists that it has loaded.
beforeEach(async () => {
  await page.reload()
  await walker.waitUntilLoaded()
})

const add = async <T>(list: string, record: object) => {
  const answer = await server.api<T>('POST', `tenant/${list}`, record)
  assert.ok(answer.success, answer.message)
  return answer.data
}

async function openInvoice(): Promise<void> {
  await page.evaluate('void erpModules.openCreateSalesInvoiceModal()')
  await walker.waitUntilLoaded()
}

it('finds in an open form the customer and the product that a colleague has just added', async () => {
  await add('customers', { name: 'عميل قديم' })
  await add('products', { name: 'صنف قديم', sale_price: 5 })
  await openInvoice()
  const choose = async (field: string, text: string) => {
    await page.locator(field).fill(text)
    await page.keyboard.press('Enter')
    await waitForValue(() => page.locator(field).inputValue(), text)
    // The input beside the field holds the id, and stays empty if the text matches no record.
    await waitForValue(() => page.locator(`${field} + input`).inputValue().then(Boolean), true)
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

it('finds new and renamed products even if the search result arrives after the user has left the field', async () => {
  const { id } = await add<{ id: string }>('products', { name: 'صنف سابق' })
  await openInvoice()
  const field = page.locator('.invoice-lines .picker-input').first()
  await field.click()
  await page.locator('.invoice-lines .picker-option').first().waitFor()
  await add('products', { name: 'صنف متأخر', sale_price: 9 })
  await server.api('PUT', `tenant/products/${id}`, { name: 'اسم آخر' })
  const late = Promise.withResolvers<void>()
  await page.route('**/tenant/products*', async (route) => {
    await late.promise
    await route.fallback()
  })
  const asked = page.waitForRequest(/tenant\/products/)
  await field.fill('صنف متأخر')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Tab')
  await asked
  late.resolve()
  const chosen = page.locator('.invoice-lines .picker-input + input').first()
  await waitForValue(() => chosen.inputValue().then(Boolean), true)
  await waitForValue(() => field.inputValue(), 'صنف متأخر')

  await field.fill('اسم آخر')
  await page.keyboard.press('Enter')
  await waitForValue(() => chosen.inputValue(), id)
})

for (const [who, userId] of Object.entries({ 'an accountant': ADMIN, 'a seller': CLERK }))
  it(`offers ${who} the open invoice of a customer whom a colleague has just added`, async () => {
    const { page } = userId === ADMIN ? walker : await openSales(userId)
    await page.evaluate('void erpModules.openAddCustomerReceiptModal()')
    const field = page.locator('#pmt-account-search-input')
    await field.waitFor()
    const name = `عميل ${userId}`
    const { id } = await add<{ id: string }>('customers', { name })
    await add('sales-invoices', {
      invoice_number: `F-${userId}`,
      customer_id: id,
      invoice_date: '2026-03-10',
      auto_post: true,
      items: [{ description: 'توصيل', quantity: 1, unit_price: 75 }],
    })
    await field.fill(name)
    await page.keyboard.press('Enter')
    await page
      .locator('select[name=invoiceId] option', { hasText: `F-${userId}` })
      .waitFor({ state: 'attached' })
  })

it('finds in the open form for attendance the employee whom a colleague has just added', async () => {
  await add('employees', { name: 'موظف قديم', hire_date: '2026-01-01' })
  const { page } = await openWalker(server.url)
  await page.goto(`${server.url}/app#/hr/attendance`)
  await page.getByRole('button', { name: 'تسجيل حضور/انصراف' }).first().click()
  const field = page.locator('#employee_id')
  await field.waitFor()
  await add('employees', { name: 'موظف جديد', hire_date: '2026-01-01' })
  await field.fill('موظف جديد')
  await page.keyboard.press('Enter')
  await waitForValue(() => page.locator('#employee_id + input').inputValue().then(Boolean), true)
})

it('chooses the record whose whole name was typed, even if its search ends after the user has left the field', async () => {
  await openInvoice()
  await add('products', { name: 'أجرة تركيب', sale_price: 9 })
  await add('products', { name: 'أجرة تركيب نجف', sale_price: 12 })
  const search = Promise.withResolvers<void>()
  await page.route('**/api/tenant/products*', async (route) => {
    await search.promise
    await route.continue()
  })
  const product = page.locator('.invoice-lines .picker-input')
  const fault = () => product.evaluate((field: HTMLInputElement) => field.validationMessage)
  await product.fill('أجرة تركيب')
  await page.keyboard.press('Tab')
  await waitForValue(fault, 'ما زال البحث جارياً عما أُدخل هنا.')
  search.resolve()
  await waitForValue(() => page.locator('.invoice-lines [name=rate]').inputValue(), '9.00')
  await waitForValue(fault, '')

  await product.fill('أجرة')
  await page.keyboard.press('Tab')
  await waitForValue(fault, 'اختر من القائمة.')
  await waitForValue(() => product.inputValue(), 'أجرة')
})
