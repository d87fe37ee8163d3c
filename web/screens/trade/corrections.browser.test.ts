/** Corrects wrong purchases and returns on screen, also after their goods have been sold. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page
let product_id: string

interface Written {
  id: string
  lines: { id: string }[]
}

const ask = async <T = Written>(method: string, path: string, body?: object): Promise<T> => {
  const answer = await server.api<T>(method, `tenant/${path}`, body)
  assert.ok(answer.success, `${path}: ${answer.message}`)
  return answer.data
}
const trade = (side: string, quantity: number, price: number) =>
  ask('POST', `${side}-invoices`, {
    invoice_date: '2026-03-10',
    auto_post: true,
    items: [{ product_id, quantity, unit_price: price, tax_rate: 0 }],
  })
const held = async () =>
  (await ask<{ stock_quantity: number }>('GET', `products/${product_id}`)).stock_quantity

before(async () => {
  server = await startServer()
  await ask('POST', 'warehouses', { name: 'المخزن', is_default: true })
  product_id = (await ask('POST', 'products', { name: 'ماكينة', sale_price: 30 })).id
  page = await openPage(`${server.url}/app#/purchasing`, ADMIN)
  page.on('dialog', (dialog) => dialog.accept())
})

it('corrects a purchase after its goods have been sold', async () => {
  await trade('purchase', 10, 100)
  await trade('sales', 9, 30)
  await page.reload()
  await page.locator('tbody tr', { hasText: '1,000.00' }).getByRole('button', { name: 'عرض وتعديل' }).click()
  await page.getByRole('button', { name: 'تصحيح الفاتورة' }).click()
  await page.locator('.invoice-lines [name=rate]').fill('10')
  await page.getByRole('button', { name: 'حفظ تعديلات الفاتورة' }).click()
  await page.getByText('تم تصحيح فاتورة المشتريات بنجاح.').waitFor()
  await page.locator('tbody tr', { hasText: '1,000.00' }).getByText('ملغاة').waitFor()
  await page.locator('tbody tr', { hasText: '100.00' }).getByText('مرحلة (مستحقة)').waitFor()
  assert.equal(await held(), 1)
})

it('offers only due date and notes of a posted purchase to a user who may neither cancel nor post', async () => {
  const permissions = ['purchasing.invoice.view', 'purchasing.invoice.edit']
  const { id: roleId } = await ask('POST', 'roles', { name: 'كاتب مشتريات', permissions })
  const clerk = await ask('POST', 'users', { name: 'منى', username: 'mona', password: '123456', roleId })
  const hers = await openPage(`${server.url}/app#/purchasing`, clerk.id)
  await hers
    .locator('tbody tr', { hasText: 'مرحلة (مستحقة)' })
    .getByRole('button', { name: 'عرض وتعديل' })
    .click()
  await hers.getByRole('button', { name: 'تصحيح الفاتورة' }).click()
  await hers.locator('[name=notes]').fill('يسدد على دفعتين')
  await waitForValue(() => hers.locator('.invoice-lines').count(), 0)
  await hers.getByRole('button', { name: 'حفظ التعديل' }).click()
  await hers.getByText('تم حفظ تاريخ الاستحقاق والملاحظات.').waitFor()
  const invoices = await ask<{ notes: string; status: string }[]>('GET', 'purchase-invoices')
  assert.deepEqual(
    invoices.filter(({ notes }) => notes === 'يسدد على دفعتين').map(({ status }) => status),
    ['POSTED'],
  )
})

it('corrects a return that was too large after a piece has been sold again, and discards a draft', async () => {
  const sold = await trade('sales', 1, 30)
  const back = (quantity: number, post_now: boolean) => ({
    original_invoice_id: sold.id,
    return_date: '2026-03-11',
    return_reason: 'زيادة',
    post_now,
    lines: [{ original_line_id: sold.lines[0]?.id, quantity, discount_rate: 50 }],
  })
  await ask('POST', 'sales-returns', back(1, true))
  await trade('sales', 1, 31)
  await page.goto(`${server.url}/app#/sales`)
  await page.getByRole('tab', { name: 'مردودات المبيعات' }).click()
  const row = page.locator('tbody tr', { hasText: 'SR-2026-0001' })
  await row.getByRole('button', { name: 'إلغاء' }).click()
  await page.locator('[name=reason]').fill('خطأ')
  await page.getByRole('button', { name: 'تأكيد الإلغاء وعكس القيود' }).click()
  await page.getByRole('alert').getByText('فاستخدم «تصحيح»').waitFor()
  await page.keyboard.press('Escape')

  await row.getByRole('button', { name: 'تصحيح' }).click()
  const quantity = page.locator('.return-lines [name=loose]')
  await waitForValue(() => quantity.inputValue(), '1')
  // The discount rate of the first return is kept.
  await waitForValue(() => page.locator('.return-lines [name=discount_rate]').inputValue(), '50')
  await page.locator('[name=return_reason]').fill('عيب تصنيع')
  await page.getByRole('button', { name: 'اعتماد التصحيح' }).click()
  await row.getByText('ملغي').waitFor()
  await page.locator('tbody tr', { hasText: 'SR-2026-0002' }).getByText('مرحل ومسوى').waitFor()
  assert.equal(await held(), 0)

  const other = await trade('purchase', 5, 10)
  await ask('POST', 'purchase-returns', {
    original_invoice_id: other.id,
    return_date: '2026-03-11',
    lines: [{ original_line_id: other.lines[0]?.id, quantity: 5 }],
  })
  await page.goto(`${server.url}/app#/purchasing`)
  await page.getByRole('tab', { name: 'مردودات المشتريات' }).click()
  const draft = page.locator('tbody tr', { hasText: 'PR-2026-0001' })
  await draft.getByRole('button', { name: 'إلغاء' }).click()
  await page.getByText('هذا المردود مسودة لم تُرحل').waitFor()
  await page.locator('[name=reason]').fill('خطأ')
  await page.getByRole('button', { name: 'إلغاء المسودة' }).click()
  await draft.getByText('ملغي').waitFor()
  assert.equal(await held(), 5)
  assertBooksAgree()
  assertStockAgrees()
})

it('shows what is left to pay after a return when an invoice is corrected', async () => {
  const { id, lines } = await ask('POST', 'sales-invoices', {
    invoice_date: '2026-03-10',
    auto_post: true,
    items: [{ quantity: 4, unit_price: 33, tax_rate: 0 }],
  })
  await ask('POST', 'sales-returns', {
    original_invoice_id: id,
    return_date: '2026-03-11',
    post_now: true,
    lines: [{ original_line_id: lines[0]?.id, quantity: 1 }],
  })
  const other = await openPage(`${server.url}/app#/sales`, ADMIN)
  await other.locator('tbody tr', { hasText: '132.00' }).getByRole('button', { name: 'عرض وتعديل' }).click()
  await other.getByRole('button', { name: 'تعديل الفاتورة' }).click()
  await other.locator('.invoice-sums div', { hasText: 'المتبقي المطلوب' }).getByText('99.00').waitFor()
})

it('changes nothing when a draft is discarded that a colleague has posted meanwhile', async () => {
  const { id, lines } = await trade('purchase', 2, 10)
  const returned = await ask('POST', 'purchase-returns', {
    original_invoice_id: id,
    return_date: '2026-03-11',
    lines: [{ original_line_id: lines[0]?.id, quantity: 2 }],
  })
  const draft = page.locator('tbody tr', { hasText: 'PR-2026-0002' })
  await draft.getByRole('button', { name: 'إلغاء' }).click()
  await page.locator('[name=reason]').fill('خطأ')
  await ask('POST', `purchase-returns/${returned.id}/post`)
  await page.getByRole('button', { name: 'إلغاء المسودة' }).click()
  await page.getByRole('alert').getByText('لأن السجل تغيّر').waitFor()
  assert.equal(await held(), 5)
})

it('proposes the main warehouse for returned goods if that of the invoice has been closed since', async () => {
  const { id: warehouse_id } = await ask('POST', 'warehouses', { name: 'فرع مغلق' })
  const open = async (id = '') => {
    await page.evaluate(`closeModal(true), void erpModules.openCreateSalesReturnModal(${JSON.stringify(id)})`)
    await page.getByRole('dialog').locator('#warehouse_id').waitFor()
  }
  const proposed = () => page.locator('#warehouse_id option:checked').textContent()
  const items = [{ description: 'تركيب', quantity: 1, unit_price: 20, tax_rate: 0 }]
  const sold = await ask('POST', 'sales-invoices', { warehouse_id, auto_post: true, items })
  await open(sold.id)
  await waitForValue(proposed, 'فرع مغلق')
  await ask('PATCH', `warehouses/${warehouse_id}/active`, { is_active: false })
  await open(sold.id)
  await page.locator('.return-invoice', { hasText: '20.00' }).waitFor()
  await waitForValue(proposed, 'المخزن')

  // Without a main warehouse, the user chooses.
  await ask('POST', 'warehouses', { name: 'مخزن ثان' })
  await ask('PUT', `warehouses/${(await ask<Written[]>('GET', 'warehouses'))[0]?.id}`, { is_default: false })
  await open()
  await waitForValue(proposed, 'اختر...')
})

it('shows a discount in per cent again when a draft is opened, and applies it to fewer pieces', async () => {
  const items = [{ description: 'قميص', quantity: 2, unit_price: 100, tax_rate: 0 }]
  const discount = { discount_type: 'PERCENT', discount_rate: 30 }
  const { id } = await ask('POST', 'sales-invoices', { ...discount, items })
  await page.evaluate(`closeModal(true), void erpModules.openEditSalesInvoiceModal('${id}')`)
  await page.locator('.invoice-lines [name=quantity]').fill('1')
  await page.locator('.invoice-total', { hasText: '70.00' }).waitFor()
  await waitForValue(() => page.locator('[name=discount]').inputValue(), '30')
})
