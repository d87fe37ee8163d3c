/** Work on days outside the active fiscal year. The tests follow a company into its new year. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../../../src/db/connections.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, OTHER_ADMIN, openPage, startServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

declare const erpModules: Record<string, (id: string) => unknown>

fillRealisticYear()
const server = await startServer()

async function add(path: string, body: object, userId = ADMIN): Promise<string> {
  const answer = await server.api<{ id: string }>('POST', `tenant/${path}`, body, userId)
  assert.ok(answer.success, `${path}: ${answer.message}`)
  return answer.data.id
}

const warehouse_id = await add('warehouses', { name: 'المخزن', is_default: true })
await add('products', { name: 'زيت', cost_price: 60, stock_quantity: 7, warehouse_id })
const keys = ['inventory.product.view', 'inventory.product.create']
const roleId = await add('roles', { name: 'أمين مخزن', permissions: keys })
const KEEPER = await add('users', { name: 'منى', username: 'mona', password: '123456', roleId })

const NEW_YEARS_DAY = '2027-01-01T08:00:00Z'

const openScreen = (route: string, userId = ADMIN): Promise<Page> =>
  openPage(`${server.url}/app#/${route}`, userId, NEW_YEARS_DAY)

const press = (page: Page, name: string) =>
  page.locator('.modal-footer').getByRole('button', { name }).click()
const send = (page: Page) => page.locator('.modal-footer .btn-primary').click()
const isClosed = (page: Page) => page.locator('.modal-content').waitFor({ state: 'detached' })

const ADD = 'إضافة السنة المالية 2027'
const ASK = 'اطلب إضافتها من'
const refusal = (page: Page) => page.locator('.form-error', { hasText: 'لم تُضف السنة المالية 2027 بعد' })

async function enterProduct(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
  await page.locator('#prod-name').fill('غراء')
  await page.locator('#prod-stock').fill('5')
  await send(page)
  await refusal(page).waitFor()
}

it('tells users without the right whom to ask for a missing year', async () => {
  const page = await openScreen('inventory', KEEPER)
  await enterProduct(page)
  await refusal(page).getByText(ASK).waitFor()
  await waitForValue(() => refusal(page).getByRole('button').count(), 0)
})

it('offers to add a missing year on the start screen and in a refused form, which keeps its input', async () => {
  const start = await openScreen('dashboard')
  await start.locator('.widgets-notice').getByRole('button', { name: ADD }).waitFor()
  const page = await openScreen('inventory')
  await enterProduct(page)

  await refusal(page).getByRole('button', { name: ADD }).click()
  await page.getByRole('dialog', { name: 'إضافة سنة مالية جديدة' }).waitFor()
  await waitForValue(() => page.locator('#start_date').inputValue(), '2027-01-01')
  await send(page)
  await waitForValue(() => page.locator('#prod-name').inputValue(), 'غراء')
  await refusal(page).waitFor({ state: 'detached' })
  await page.locator('.modal-footer .btn-primary:focus').waitFor()
  await send(page)
  await isClosed(page)
  await page.locator('table', { hasText: 'غراء' }).waitFor()
  assert.match(page.url(), /#\/inventory/)
  await start.locator('.widgets-year', { hasText: 'السنة المالية 2027' }).waitFor()
  await waitForValue(() => start.getByRole('button', { name: ADD }).count(), 0)
  const sales = await openScreen('sales')
  await sales.getByText('السنة المعروضة هي السنة المالية 2027؛ ما سُجل في السنوات السابقة محفوظ').waitFor()
})

const TURN = 'الانتقال إلى'
const waitForToast = (page: Page, text: string) =>
  page.locator('.toast-warning', { hasText: text }).first().waitFor()

const openSale = async (page: Page) => {
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات' }).first().click()
  await page.locator('.invoice-lines [name=description]').fill('خدمة')
  await page.locator('.invoice-lines [name=rate]').fill('100')
}

it('tells when a document belongs to another year, and offers to activate it for a refused sale', async () => {
  const last = db.get<{ id: string }>("SELECT id FROM fiscal_years WHERE start_date = '2026-01-01'")
  await server.api('POST', `tenant/fiscal-years/${last?.id}/set-active`)
  const items = [{ description: 'خدمة', quantity: 1, unit_price: 100 }]
  const sold = await add('sales-invoices', { invoice_date: '2026-12-20', auto_post: true, items })
  const start = await openScreen('dashboard')
  const way = start.locator('.widgets-notice').getByRole('button', { name: TURN })
  await way.waitFor()

  const page = await openScreen('sales')
  // Confirms that the sale has no customer.
  page.on('dialog', (question) => question.accept())
  await openSale(page)
  await Promise.all([waitForToast(page, 'سُجّل في السنة المالية 2027'), press(page, 'حفظ كمسودة')])
  await openSale(page)
  await press(page, 'حفظ وترحيل الفاتورة')
  await page.locator('.form-error').getByRole('button', { name: TURN }).click()
  await page.locator('.modal-footer .btn-primary:focus').waitFor()
  await press(page, 'حفظ وترحيل الفاتورة')
  await isClosed(page)
  await page.locator('tbody tr', { hasText: 'مرحلة (مستحقة)' }).waitFor()
  await way.waitFor({ state: 'detached' })

  // December's sale is in no list of the new year, so it is opened by id.
  await page.evaluate((id) => void erpModules.openViewSalesInvoiceModal?.(id), sold)
  await press(page, 'إلغاء الفاتورة')
  await page.locator('#reason').fill('خطأ')
  await page.getByLabel('تاريخ إلغاء الفاتورة').fill('2026-12-22')
  await Promise.all([waitForToast(page, 'هي قوائم السنة المالية 2027'), press(page, 'تأكيد إلغاء الفاتورة')])
  assert.equal(dayOfLastReversal(), '2026-12-22')
})

const dayOfLastReversal = () =>
  db.get<{ date: string }>(
    "SELECT date FROM journal_entries WHERE reference_type = 'REVERSAL' ORDER BY rowid DESC LIMIT 1",
  )?.date

it('cancels a voucher, which its entry opens, and an expense of a year that is only in view', async () => {
  const party_id = await add('customers', { name: 'مكتبة الأمل' })
  const cheque = { type: 'CUSTOMER_RECEIPT', party_id, amount: 100, date: '2026-12-20' }
  const voucher = await add('payments', cheque)
  await add('expenses', { category: 'إيجار', amount: 60, date: '2026-12-20' })
  const entry = db.get<{ id: string }>('SELECT id FROM journal_entries WHERE reference_id = ?', voucher)
  const year = db.get<{ id: string }>("SELECT id FROM fiscal_years WHERE start_date = '2026-01-01'")
  await server.api('POST', `tenant/fiscal-years/${year?.id}/view`)
  const page = await openScreen('accounting')
  await page.locator('.workspace-head').waitFor()
  await page.evaluate((id) => void erpModules.openViewJournalEntryModal?.(id), entry?.id as string)
  await press(page, 'فتح المستند')
  await press(page, 'إلغاء السند')
  await page.locator('#reason').fill('شيك مرتد')
  await press(page, 'تأكيد إلغاء السند')
  await isClosed(page)
  assert.equal(dayOfLastReversal(), '2027-01-01')

  await page.goto(`${server.url}/app#/accounting/expenses`)
  await page.locator('tbody tr', { hasText: 'إيجار' }).getByRole('button', { name: 'إلغاء وعكس' }).click()
  await page.getByLabel('تاريخ القيد العكسي').fill('2026-12-31')
  await page.locator('#reason').fill('مكرر')
  await press(page, 'تأكيد إلغاء وعكس القيد')
  await isClosed(page)
  assert.equal(dayOfLastReversal(), '2026-12-31')
  await server.api('POST', 'tenant/fiscal-years/clear-viewing')
})

/** Buys 50 pieces of a new product in the previous year, and 20 by mistake. */
async function buyTooMuch(name: string) {
  const product_id = await add('products', { name })
  const buy = (invoice_date: string, quantity: number) => {
    const items = [{ product_id, quantity, unit_cost: 10 }]
    return add('purchase-invoices', { invoice_date, warehouse_id, items, auto_post: true })
  }
  await buy('2026-12-10', 50)
  return { wrong: await buy('2026-12-20', 20), product_id }
}

async function receiveInNewYear(productId: string, quantity: number): Promise<void> {
  const receipt = await add('warehouse-documents', {
    docType: 'RECEIPT',
    documentDate: '2027-01-01',
    destinationWarehouseId: warehouse_id,
    items: [{ productId, quantity, unitCost: 10 }],
  })
  await server.api('POST', `tenant/warehouse-documents/${receipt}/post`)
}

it('shows the new day if a colleague opens the stock of this year while a document is being voided', async () => {
  const { wrong, product_id } = await buyTooMuch('سكر')
  const page = await openScreen('purchasing')
  await page.locator('.workspace-head').waitFor()
  await page.evaluate((id) => void erpModules.openVoidPurchaseInvoiceModal?.(id), wrong)
  await waitForValue(() => page.getByLabel('تاريخ إلغاء الفاتورة').inputValue(), '2026-12-31')
  await receiveInNewYear(product_id, 70)
  await page.locator('#reason').fill('مكررة')
  await press(page, 'تأكيد إلغاء الفاتورة')
  await page.locator('.form-error', { hasText: 'بدلاً من' }).waitFor()
  await waitForValue(() => page.locator('.modal-body [type=date]').count(), 1)
  await waitForValue(() => page.getByLabel('تاريخ إلغاء المستند الخاطئ').inputValue(), '2027-01-01')
  await press(page, 'تأكيد إلغاء الفاتورة')
  await isClosed(page)
  assert.equal(dayOfLastReversal(), '2027-01-01')
})

it('asks on which day to undo a purchase that is moved into this year, if the quantities do not tell', async () => {
  const { wrong, product_id } = await buyTooMuch('دقيق')
  await receiveInNewYear(product_id, 60)
  const page = await openScreen('purchasing')
  await page.locator('.workspace-head').waitFor()
  await page.evaluate((id) => void erpModules.openEditPurchaseInvoiceModal?.(id), wrong)
  await page.locator('[name=invoice_date]').fill('2027-01-01')
  await send(page)
  await page.locator('.form-error', { hasText: 'هل تشمل الأرصدة الافتتاحية' }).waitFor()
  await page.getByLabel('تاريخ إلغاء المستند الخاطئ').fill('2026-12-31')
  await send(page)
  await isClosed(page)
  const reversal = db.get(
    `SELECT reversal.date FROM journal_entries reversal JOIN journal_entries je ON je.reversal_entry_id = reversal.id
     WHERE je.reference_id = ?`,
    wrong,
  )
  assert.deepEqual(reversal, { date: '2026-12-20' }, 'it leaves no trace in its own year')
})

it("leads from a count of last year's stock to the receipt that brings it into the ledger", async () => {
  const page = await openScreen('inventory/moves')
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

it('a company without a fiscal year is asked to confirm a first document far from today', async () => {
  await add('warehouses', { name: 'المخزن', is_default: true }, OTHER_ADMIN)
  const page = await openPage(`${server.url}/app#/inventory`, OTHER_ADMIN)
  const questions: string[] = []
  page.on('dialog', (question) => {
    questions.push(question.message())
    return question.accept()
  })
  for (const [day, asked] of Object.entries({ '2025-04-01': 0, '2062-02-01': 1 })) {
    await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
    await page.locator('#prod-name').fill(day)
    await page.locator('#prod-opening-date').fill(day)
    await send(page)
    await isClosed(page)
    assert.equal(questions.length, asked, day)
  }
})
