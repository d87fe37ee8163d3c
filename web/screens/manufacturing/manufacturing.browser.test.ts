import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { hashPassword } from '../../../src/access/passwords.ts'
import { settings } from '../../../src/company/settings.ts'
import { insertRow, updateRow } from '../../../src/db/rows.ts'
import type { ProductionOrderDetails } from '../../../src/manufacturing/orders/orders.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { ADMIN, COMPANY, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'
import { addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'

let server: TestServer
let page: Page

before(async () => {
  stockUp(FLOUR, 8)
  stockUp(BAG, 100)
  updateRow('products', SALT, { is_active: 0 })
  insertRow('products', {
    id: 'cornice',
    company_id: COMPANY,
    name: 'cornice',
    sku: 'cornice',
    unit: 'meter',
  })
  insertRow('warehouses', { id: 'wh_shut', company_id: COMPANY, code: 'X', name: 'مخزن مغلق', is_active: 0 })
  server = await startServer()
  page = await openPage(`${server.url}/app#/manufacturing`, ADMIN)
  page.on('dialog', (dialog) => dialog.accept())
})

const dialog = () => page.locator('#modal-backdrop')
const rowOf = (text: string) => page.locator('tbody tr', { hasText: text }).first()
const press = (name: string) => dialog().getByRole('button', { name, exact: true }).last().click()
const tab = (name: string) => page.getByRole('tab', { name }).click()

async function choose(id: string, text: string): Promise<void> {
  await page.fill(id, text)
  await page.press(id, 'Enter')
}

const orderNow = async (): Promise<ProductionOrderDetails> => {
  const { data } = await server.api<{ id: string }[]>('GET', 'tenant/production-orders')
  assert.equal(data.length, 1)
  return (await server.api<ProductionOrderDetails>('GET', `tenant/production-orders/${data[0]?.id}`)).data
}

it('a new bill shows its cost during editing, and sets the cost of its product', async () => {
  await page.getByRole('button', { name: 'إنشاء وصفة (BOM)' }).click()
  await page.fill('#bom-name', 'خبز "البلدي" <b>')
  await choose('#bom-prod', 'cornice')
  await waitForValue(() => page.locator('#bom-yield-unit').innerText(), 'متر')
  await choose('#bom-prod', 'bread')
  await waitForValue(() => page.inputValue('#bom-yield-unit'), 'piece')
  await page.fill('#bom-yield-qty', '10')
  await page.fill('#bom-labor-cost', '4')
  await page.fill('#bom-overhead-cost', '2')
  await choose('#bom-component-1', 'bread')
  await page.getByText('كأحد مكوناته المباشرة').waitFor()
  await choose('#bom-component-1', 'salt')
  // The form cannot be saved until this search has ended.
  await page.getByText('كود الصنف / الباركود غير مسجل بالنظام').waitFor()
  await waitForValue(
    () => dialog().locator('[name=raw_material_id]').inputValue(),
    '',
    'An archived product was selected.',
  )
  await choose('#bom-component-1', 'flour')
  await dialog().locator('[name=quantity]').first().fill('5')
  await dialog().locator('[name=scrap_percentage]').first().fill('10')
  await press('إضافة مادة خام / مكون')
  await dialog().locator('[name=item_category]').last().selectOption('PACKAGING')
  await choose('#bom-component-3', 'bag')
  await dialog().locator('[name=quantity]').last().fill('10')
  await page.fill('#bom-sim-qty', '25')
  const sums = async () => (await dialog().locator('#bom-estimate').innerText()).match(/\d+\.\d\d/g)
  await waitForValue<string[] | null>(sums, ['10.00', '5.00', '1.00', '4.00', '2.00', '22.00', '2.20'])
  await dialog().locator('#bom-simulated').getByText('55.00').waitFor()
  await press('حفظ شجرة المنتج (BOM)')
  await page.getByText('تمت مزامنة تكلفة المنتج بالمخازن إلى').waitFor()
  await rowOf('BOM-0001').getByText('نشطة للتصنيع').waitFor()
  await rowOf('BOM-0001').getByRole('button', { name: 'كشف' }).click()
  await dialog().getByText('خبز "البلدي" <b>').waitFor()
  const paper = page.waitForEvent('popup')
  await press('طباعة بطاقة الوصفة والتكاليف (PDF)')
  await (await paper).getByText('مهندس الإنتاج / الإعداد').waitFor()
  await press('إغلاق')
  const list = page.waitForEvent('popup')
  await page.getByRole('button', { name: 'طباعة قائمة التراكيب' }).click()
  await (await list).getByText('عدد السجلات').waitFor()
})

it('an unfinished order can be saved as a draft, and shows missing materials', async () => {
  await tab('أوامر الإنتاج والتشغيل')
  await page.getByRole('button', { name: 'إنشاء أول أمر تشغيل' }).click()
  await choose('#bom_id', 'bread')
  await page.fill('#target_quantity', '20')
  await dialog().getByText('يوجد عجز في (1) صنف بالمستودع المحدد').waitFor()
  await waitForValue(() => dialog().locator('option', { hasText: 'مخزن مغلق' }).count(), 0)
  await page.selectOption('#source_warehouse_id', STORE)
  await page.selectOption('#destination_warehouse_id', SHOP)
  await page.fill('#notes', 'طلب مدام هدى: لون رمادي')
  await page.keyboard.press('Escape')
  const question = page.getByRole('dialog', { name: 'تعديلات غير محفوظة بأمر الإنتاج' })
  await question.waitFor()
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  await waitForValue(() => page.inputValue('#target_quantity'), '20')
  await press('إلغاء')
  await page.getByRole('button', { name: 'حفظ كمسودة وإغلاق' }).click()
  await rowOf('PRD-').getByText('مسودة (Draft)').waitFor()
  assert.equal((await orderNow()).target_quantity, 20)

  await rowOf('PRD-').getByRole('button', { name: 'تفاصيل' }).click()
  const costs = dialog().locator('table', { has: page.locator('tr.total') })
  await costs.waitFor()
  await dialog().getByText('طلب مدام هدى: لون رمادي').waitFor()
  const variances = await costs.locator('tbody td:nth-child(4)').allTextContents()
  assert.deepEqual(
    [...new Set(variances)],
    ['EGP\u00a00.00'],
    'An order that has not started shows a variance.',
  )
  await page.keyboard.press('Escape')
})

it('a repeated request issues materials only once, and goods can be received in parts', async () => {
  stockUp(FLOUR, 12)
  const row = rowOf('PRD-')
  await row.getByRole('button', { name: 'إطلاق' }).click()
  await row.getByRole('button', { name: 'صرف الخامات' }).click()
  const keys: string[] = []
  await page.route('**/issue-materials', async (route) => {
    keys.push(route.request().postDataJSON().idempotencyKey)
    await route.fetch()
    if (keys.length === 1) await route.abort()
    else await route.fallback()
  })
  await press('تأكيد صرف الخامات')
  await dialog().getByText('تعذر الاتصال بالخادم').waitFor()
  await press('تأكيد صرف الخامات')
  await row.getByRole('button', { name: 'استلام' }).waitFor()
  assert.equal(new Set(keys).size, 1)
  const issued = (await orderNow()).materialIssues.map(({ issued_quantity }) => issued_quantity)
  assert.deepEqual(issued, [11, 20])

  await row.getByRole('button', { name: 'استلام' }).click()
  await page.fill('#quantity', '21')
  await press('تأكيد استلام المنتج التام وإيداعه بالمستودع')
  await dialog().locator('.field-error', { hasText: 'الحد الأقصى المصرح باستلامه' }).waitFor()
  await page.fill('#quantity', '8')
  await page.fill('#lotNumber', 'LOT-1')
  await press('تأكيد استلام المنتج التام وإيداعه بالمستودع')
  await row.getByText('مكتمل جزئياً (40%)').waitFor()
})

it('an order shows scrap and returns, and accepts the rest of its goods', async () => {
  const { id } = await orderNow()
  const path = `tenant/production-orders/${id}`
  await server.api('POST', `${path}/scrap`, { productId: FLOUR, quantity: 0.5, reason: 'احتراق' })
  await rowOf('PRD-').getByRole('button', { name: 'تفاصيل' }).click()
  await press('إرجاع خامات')
  await page.fill('#issue-1', '13')
  await press('تأكيد إرجاع الخامات')
  await dialog().getByText('أكبر من صافي الكمية المنصرفة (12)').waitFor()
  // The rest is enough for 9.9997 loaves, which the page shows as 10.
  await page.fill('#issue-1', '2.0003')
  await press('تأكيد إرجاع الخامات')
  await dialog().waitFor({ state: 'detached' })
  await rowOf('PRD-').getByRole('button', { name: 'تفاصيل' }).click()
  await dialog().getByText('متاح للاستلام (10)').waitFor()
  await dialog().getByText('LOT-1').waitFor()
  await press('استلام المنتج التام (المرحلة 3)')
  await waitForValue(() => page.inputValue('#quantity'), '10')
  await page.check('[name=markAsCompleted]')
  await press('تأكيد استلام المنتج التام وإيداعه بالمستودع')
  await rowOf('PRD-').getByText('مكتمل (Completed)').waitFor()

  const { data } = await server.api<{ id: string; stock_quantity: number }[]>('GET', 'tenant/products')
  const left = Object.fromEntries(data.map((product) => [product.id, product.stock_quantity]))
  assert.deepEqual([left[BREAD], left[FLOUR], left[BAG]], [18, 9, 82.0003])
  assertBooksAgree()
  assertStockAgrees()
})

it('a receipt can be corrected, and an unfinished order can be closed', async () => {
  const details = () => rowOf('PRD-').getByRole('button', { name: 'تفاصيل' }).click()
  await details()
  await press('عكس الاستلام')
  await page.fill('#quantity', '9')
  await press('تأكيد عكس الاستلام')
  await rowOf('PRD-').getByText('17 تم').waitFor()
  await details()
  await press('عكس الاستلام')
  await press('تأكيد عكس الاستلام')
  await rowOf('PRD-').getByText('مكتمل جزئياً (40%)').waitFor()
  await details()
  await press('إقفال الأمر')
  await press('تأكيد الإقفال')
  await rowOf('PRD-').getByText('مكتمل (Completed)').waitFor()
  assertBooksAgree()
  assertStockAgrees()
})

it('the manager password is required to edit or deactivate a bill and to cancel an order', async () => {
  settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
  settings.write(COMPANY, 'tx_protection_password_hash', hashPassword('Secret-1'), 'security')
  const { data } = await server.api<{ id: string }[]>('GET', 'tenant/boms')
  const planned = addOrder(data[0]?.id as string, 1)
  await page.getByRole('button', { name: 'تحديث', exact: true }).click()
  const row = rowOf(planned.order_number)
  await row.getByRole('button', { name: 'إلغاء' }).click()
  await page.locator('#managerPassword:focus').waitFor()
  await page.keyboard.type('wrong')
  await press('تأكيد الإلغاء نهائياً')
  await dialog().getByRole('alert').waitFor()
  await page.fill('#managerPassword', 'Secret-1')
  await press('تأكيد الإلغاء نهائياً')
  await row.getByText('ملغي (Cancelled)').waitFor()

  // The bill keeps an archived component, which new bills cannot select.
  updateRow('products', BAG, { is_active: 0 })
  await tab('قوائم المواد والوصفات')
  await rowOf('BOM-0001').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#managerPassword', 'Secret-1')
  await press('تأكيد وفتح نموذج التعديل')
  await waitForValue(() => page.inputValue('#bom-component-2'), BAG)
  await page.fill('#bom-labor-cost', '14')
  await press('حفظ تعديلات شجرة المنتج')
  await rowOf('BOM-0001').getByText('32.00').waitFor()
  await rowOf('BOM-0001').getByRole('button', { name: 'تعطيل' }).click()
  await page.fill('#managerPassword', 'Secret-1')
  await press('تأكيد تعطيل الوصفة')
  await rowOf('BOM-0001').getByText('معطلة').waitFor()
  await page.fill('#bom-search-input', 'لا شيء كهذا')
  await waitForValue(() => page.locator('#bom-rows tbody tr').count(), 0)
  await tab('تحليل تكاليف الإنتاج')
  await rowOf(BREAD).waitFor()
})

it('product profitability covers the fiscal year on screen', async () => {
  insertRow('sales_invoices', {
    id: 'sale',
    company_id: COMPANY,
    invoice_number: 'INV-1',
    invoice_date: '2025-06-01',
    status: 'POSTED',
  })
  insertRow('sales_invoice_lines', {
    id: 'loaves',
    invoice_id: 'sale',
    product_id: BREAD,
    quantity: 3,
    unit_price: 7,
  })
  await server.api('POST', `tenant/fiscal-years/${addYear(2025)}/view`)
  await page.reload()
  await tab('تحليل تكاليف الإنتاج')
  await rowOf(BREAD).getByText('21.00').first().waitFor()
})
