/** The prices and units that invoices and returns offer for products in packs. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../../../src/db/connections.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

declare const erpModules: Record<string, (id?: string) => Promise<void>>
declare function closeModal(force: boolean): boolean

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  await stored('POST', 'warehouses', { name: 'المخزن', is_default: true })
  page = await openPage(`${server.url}/app#/sales`, ADMIN)
  page.on('dialog', (dialog) => dialog.accept())
  // The buttons are drawn once the page knows the rights of the user, without which no form opens.
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات' }).first().waitFor()
})

async function stored<T = { id: string }>(method: string, path: string, body: object): Promise<T> {
  const answer = await server.api<T>(method, `tenant/${path}`, body)
  assert.ok(answer.success, answer.message)
  return answer.data
}

const product = (name: string, more: object = {}) =>
  stored('POST', 'products', { name, pack_unit: 'كرتونة', pieces_per_pack: 12, ...more })

async function open(member: string, id?: string): Promise<void> {
  await page.evaluate(
    ([name, id]) => {
      closeModal(true)
      void erpModules[name as string]?.(id)
    },
    [member, id],
  )
}

const row = () => page.locator('.invoice-lines tbody tr')
const field = (name: string) => row().locator(`[name=${name}]`)
const offers = (rate: string) => waitForValue(() => field('rate').inputValue(), rate)

async function choose(name: string): Promise<void> {
  await row().locator('.picker-input').fill(name)
  await page.locator('.picker-list:not([hidden]) [role=option]', { hasText: name }).first().click()
}

it('keeps a typed price when the new unit has no known price', async () => {
  await product('صابون')
  await product('شاي', { cost_price: 20 })
  await open('openCreatePurchaseInvoiceModal')
  await choose('صابون')
  await field('quantity').fill('5')
  await field('rate').fill('240')
  await field('unit').selectOption('PACK')
  await offers('240')
  await page.locator('.invoice-total', { hasText: '1,368.00' }).waitFor()
  // Choosing another product replaces the price that came with the first.
  await choose('شاي')
  await offers('20.00')
  await field('unit').selectOption('PACK')
  await offers('240.00')
  await choose('صابون')
  await offers('0.00')
})

it('offers a price with all its decimals', async () => {
  await product('برغي', { sale_price: 0.045 })
  await open('openCreateSalesInvoiceModal')
  await choose('برغي')
  await offers('0.045')
  await field('quantity').fill('1000')
  await page.locator('.invoice-total', { hasText: '51.30' }).waitFor()
})

it("keeps unit and price of an invoiced carton after the product's pack has changed", async () => {
  const { id } = await product('زيت', { sale_price: 16, pack_sale_price: 180, stock_quantity: 100 })
  const carton = { product_id: id, quantity: 2, unit: 'كرتونة', unit_price: 180, tax_rate: 0 }
  const invoice = { invoice_date: '2026-03-15', auto_post: true, items: [carton] }
  const sold = await stored('POST', 'sales-invoices', invoice)
  await stored('PUT', `products/${id}`, { pieces_per_pack: 24 })

  await open('openEditSalesInvoiceModal', sold.id)
  await waitForValue(() => field('unit').inputValue(), 'STORED')
  await field('unit').selectOption('BASE')
  await offers('16.00')
  await field('unit').selectOption('STORED')
  await offers('180.00')

  await open('openCreateSalesReturnModal', sold.id)
  await field('mode').selectOption('pack')
  await offers('180.00')
  await field('packs').fill('1')
  await page.locator('.invoice-total', { hasText: '180.00' }).waitFor()
})

it('returns whole boards although the invoice stores their quantity rounded to 3 decimals', async () => {
  const { id } = await product('لوح', { pack_unit: 'لوح', pieces_per_pack: 2.9768, stock_quantity: 8.93 })
  const board = { product_id: id, quantity: 1, unit: 'لوح', unit_price: 100, tax_rate: 0 }
  const invoice = { invoice_date: '2026-03-15', auto_post: true, items: [board] }
  for (let left = 3; left > 0; left--) {
    const sold = await stored('POST', 'sales-invoices', invoice)
    await open('openCreateSalesReturnModal', sold.id)
    await row().getByText('1 لوح', { exact: false }).first().waitFor()
    await page.getByRole('button', { name: 'إرجاع كامل الفاتورة' }).click()
    await waitForValue(() => field('packs').inputValue(), '1')
    await waitForValue(() => field('loose').inputValue(), '0')
    await page.locator('.invoice-total', { hasText: '100.00' }).waitFor()
  }
  await page.locator('[name=return_reason]').fill('كسر')
  await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const back = 'SELECT base_quantity FROM sales_return_lines'
  await waitForValue(async () => db.all(back), [{ base_quantity: 2.976 }])
})

it('keeps the sale price of a carton when the cost changes', async () => {
  const { id } = await product('سكر', { cost_price: 10, sale_price: 16, pack_sale_price: 180 })
  await open('openEditProductModal', id)
  await page.locator('[name=edit-prod-cost]').fill('11')
  await waitForValue(() => page.locator('[name=edit-prod-pack-cost]').inputValue(), '132.00')
  await waitForValue(() => page.locator('[name=edit-prod-pack-sale]').inputValue(), '180')
})
