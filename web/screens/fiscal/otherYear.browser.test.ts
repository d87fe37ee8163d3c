import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { ADMIN, openPage, startServer } from '../../../tests/harness.ts'

declare const erpModules: Record<string, (id: string) => unknown>

fillRealisticYear()
addYear(2027)
const server = await startServer()
await server.api('POST', 'tenant/fiscal-years/fy_2027/generate-periods')
await server.api('POST', 'tenant/customers', { name: 'مقهى النيل' })
const sold = await server.api<{ id: string }>('POST', 'tenant/sales-invoices', {
  invoice_date: '2026-12-20',
  auto_post: true,
  items: [{ description: 'خدمة', quantity: 1, unit_price: 100 }],
})

/** Opens a page in January, when the new fiscal year exists but is not active yet. */
async function openInJanuary(route: string): Promise<Page> {
  const page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.install({ time: '2027-01-05T08:00:00Z' })
  // Confirms that the sale has no customer.
  page.on('dialog', (question) => question.accept())
  await page.goto(`${server.url}/app#/${route}`)
  return page
}

const TURN = 'الانتقال إلى'
const waitForToast = (page: Page, text: string) =>
  page.locator('.toast-warning', { hasText: text }).first().waitFor()

const openSale = async (page: Page) => {
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات' }).first().click()
  await page.locator('.invoice-lines [name=description]').fill('خدمة')
  await page.locator('.invoice-lines [name=rate]').fill('100')
}
const press = (page: Page, name: string) =>
  page.locator('.modal-footer').getByRole('button', { name }).click()

it('tells when a document belongs to another year, and offers to activate it for a refused sale', async () => {
  const start = await openInJanuary('dashboard')
  const way = start.locator('.widgets-year').getByRole('button', { name: TURN })
  await way.waitFor()

  const page = await openInJanuary('sales')
  await openSale(page)
  await Promise.all([waitForToast(page, 'سُجّل في سنة 2027'), press(page, 'حفظ كمسودة')])
  await openSale(page)
  await press(page, 'حفظ وترحيل الفاتورة')
  await page.locator('.form-error').getByRole('button', { name: TURN }).click()
  await page.locator('.modal-footer .btn-primary:focus').waitFor()
  await press(page, 'حفظ وترحيل الفاتورة')
  await page.locator('.modal-content').waitFor({ state: 'detached' })
  await page.locator('tbody tr', { hasText: 'مرحلة (مستحقة)' }).waitFor()
  await way.waitFor({ state: 'detached' })

  // December's sale is in no list of the new year, so it is opened by id.
  await page.evaluate((id) => void erpModules.openViewSalesInvoiceModal?.(id), sold.data.id)
  await press(page, 'إلغاء الفاتورة')
  await page.locator('#reason').fill('خطأ')
  await Promise.all([waitForToast(page, 'هي قوائم سنة 2027'), press(page, 'تأكيد إلغاء الفاتورة')])
})
