/** The prices and units that invoices and returns offer for products in packs. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../../../src/db/connections.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { Keyboard } from '../../../tests/keyboard.ts'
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

  await open('openCreatePurchaseInvoiceModal')
  await field('rate').fill('18')
  await choose('شاي')
  await offers('18')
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

it('keeps the agreed price of a carton when the number of its pieces is corrected', async () => {
  const { id } = await product('أرز', { cost_price: 10 })
  const carton = { product_id: id, quantity: 5, unit: 'كرتونة', conversion_factor: 12, unit_cost: 115 }
  const draft = await stored('POST', 'purchase-invoices', { invoice_date: '2026-03-15', items: [carton] })
  await stored('PUT', `products/${id}`, { pieces_per_pack: 24 })
  await open('openEditPurchaseInvoiceModal', draft.id)
  await waitForValue(() => field('unit').inputValue(), 'STORED')
  await field('rate').fill('118')
  await field('unit').selectOption('PACK')
  await offers('118')
  await field('unit').selectOption('BASE')
  await offers('10.00')
  await field('unit').selectOption('PACK')
  await offers('240.00')
})

it('computes the prices of a piece from those of a dozen, and replaces no typed price', async () => {
  await open('openAddProductModal')
  const value = (name: string) => page.locator(`[name=prod-${name}]`)
  const show = (prices: Record<string, string>) =>
    waitForValue(async () => {
      const shown = Object.keys(prices).map(async (name) => [name, await value(name).inputValue()])
      return Object.fromEntries(await Promise.all(shown))
    }, prices)
  // The form opens in the name.
  await page.locator('[name=prod-name]:focus').waitFor()
  const keyboard = await Keyboard.of(page)
  await keyboard.scan('6221000000017')
  await show({ name: '', barcode: '6221000000017' })
  // Entering a field selects its text, which the code must not replace.
  await value('name').fill('جورب')
  await value('name').selectText()
  await keyboard.scan('6221000000024')
  await show({ name: 'جورب', barcode: '6221000000024' })
  await value('pack-cost').fill('600')
  await value('pack-unit').fill('دستة')
  await value('pack-pieces').fill('10')
  await show({ cost: '60', 'pack-cost': '600', sale: '0.00', 'pack-sale': '' })
  await value('pack-pieces').fill('12')
  await value('pack-sale').fill('900')
  await show({ cost: '50', 'pack-cost': '600', sale: '75.00' })
  await value('sale').fill('80')
  await value('pack-unit').fill('')
  await value('pack-unit').fill('دستة')
  await show({ sale: '80', 'pack-sale': '900' })
  // Without a typed price, the pack costs as much as its pieces.
  await value('pack-sale').fill('')
  await value('sale').fill('70')
  await show({ 'pack-sale': '840.00' })
  await value('sale').fill('0')
  await value('pack-sale').fill('900')
  await show({ sale: '0', 'pack-sale': '900' })
  await value('stock').fill('24')
  await page.getByRole('button', { name: 'حفظ المنتج' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  const saved = "SELECT barcode, cost_price, sale_price, pack_sale_price FROM products WHERE name = 'جورب'"
  assert.deepEqual(db.all(saved), [
    { barcode: '6221000000024', cost_price: 50, sale_price: 0, pack_sale_price: 900 },
  ])
})

it('keeps the sale price of a carton when the cost changes', async () => {
  const { id } = await product('سكر', { cost_price: 10, sale_price: 16, pack_sale_price: 180 })
  await open('openEditProductModal', id)
  await page.locator('[name=edit-prod-cost]').fill('11')
  await waitForValue(() => page.locator('[name=edit-prod-pack-cost]').inputValue(), '132.00')
  await waitForValue(() => page.locator('[name=edit-prod-pack-sale]').inputValue(), '180')
})
