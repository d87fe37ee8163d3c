import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../tests/demoYear.ts'
import { addYear } from '../../tests/fiscal.ts'
import { ADMIN, openPage, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'
import type { PageSession } from './session.ts'

declare const erpModules: Record<string, (id: string) => unknown>

fillRealisticYear()
addYear(2025, { is_closed: 1 })
addYear(2027)
const server = await startServer()

const changeYear = (path: string) => server.api('POST', `tenant/fiscal-years/${path}`)
const open = async (route: string): Promise<Page> => {
  const page = await openPage(`${server.url}/app#/${route}`, ADMIN)
  await page.locator('.workspace-head').waitFor()
  return page
}
const filters = (page: Page) => page.locator('#trial-filters')
const notice = (page: Page) => page.getByText('وضع استعراض سنة مالية مغلقة')
const newInvoice = (page: Page) => page.getByRole('button', { name: 'فاتورة مبيعات', exact: false })

it('open pages follow the company to a closed year, back, and to another active year', async () => {
  const sales = await open('sales')
  const returns = sales.getByRole('tab', { name: 'مردودات المبيعات' })
  await returns.click()
  const isOnReturns = () => returns.getAttribute('aria-selected')
  const offered = await newInvoice(sales).count()
  assert.ok(offered > 0)
  const countStreams = async () =>
    (await server.api<{ connectedWorkstations: number }>('GET', 'system/network-info')).data
      .connectedWorkstations
  const report = await openPage(`${server.url}/app#/reports/trial-balance`, ADMIN)
  await filters(report).locator('select').last().selectOption({ index: 1 })
  await waitForValue(countStreams, 2)

  await changeYear('fy_2025/view')
  await notice(sales).waitFor()
  await waitForValue(isOnReturns, 'true')
  await waitForValue(() => newInvoice(sales).count(), 0)
  await waitForValue(() => filters(report).locator('[type=date]').first().inputValue(), '2025-01-01')
  const stock = await open('inventory/documents')
  await notice(stock).waitFor()
  await waitForValue(countStreams, 3)

  await changeYear('clear-viewing')
  for (const page of [sales, stock]) await notice(page).waitFor({ state: 'detached' })
  await waitForValue(() => newInvoice(sales).count(), offered)
  await waitForValue(isOnReturns, 'true')
  assert.match(stock.url(), /inventory\/documents$/)

  await changeYear('fy_2027/set-active')
  const activeYear = (page: Page) =>
    page.evaluate(() => (globalThis as unknown as PageSession).currentActiveFiscalYear?.id)
  for (const page of [sales, stock]) await waitForValue(() => activeYear(page), 'fy_2027')
})

/** Members that post a document and first open a form. */
const WRITERS = [
  'openAddCustomerReceiptModal',
  'openAddSupplierPaymentModal',
  'openEditSalesInvoiceModal',
  'openEditPurchaseInvoiceModal',
  'openCorrectSalesReturnModal',
  'openCorrectPurchaseReturnModal',
]

it('opens no form for a new posting while a closed year is shown', async () => {
  await changeYear('fy_2025/view')
  const page = await open('sales')
  await notice(page).waitFor()
  for (const name of WRITERS) {
    await page.evaluate((member) => erpModules[member]?.('any'), name)
    await page
      .locator('.toast-error')
      .filter({ hasText: 'يمنع تسجيل أو تعديل أي حركات جديدة' })
      .first()
      .waitFor()
    await waitForValue(() => page.locator('.modal-content').count(), 0)
    await page.evaluate(() => globalThis.QorveliumNotifications?.clearAll())
  }
  await changeYear('clear-viewing')
})
