/** Users whose role covers one kind of record do their whole job, and see nothing beyond it. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { PERMISSIONS } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createPayment } from '../src/trading/vouchers/creation.ts'
import type { Voucher } from '../src/trading/vouchers/reading.ts'
import { COMPANY, ctxOf, openPage, startServer } from './harness.ts'
import { readPrintout } from './printouts.ts'
import { waitForValue } from './waiting.ts'
import { SALT, STORE } from './workshop.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, 'fy_2026')
const party = { company_id: COMPANY, code: 'P-1' }
insertRow('customers', { id: 'customer', ...party, name: 'شركة الأمل' })
insertRow('suppliers', { id: 'supplier', ...party, name: 'مصنع الدلتا' })
const [wages, capital] = ['412', '211000'].map((code) => getAccountByCode(COMPANY, code))
const [receipt, deposit, payment, pay] = [
  { type: 'CUSTOMER_RECEIPT', party_id: 'customer' },
  { type: 'CUSTOMER_RECEIPT', counter_account_id: capital?.id },
  { type: 'SUPPLIER_PAYMENT', party_id: 'supplier' },
  { type: 'SUPPLIER_PAYMENT', counter_account_id: wages?.id },
].map((voucher) => createPayment(ctx, { ...voucher, amount: 50 })) as [Voucher, Voucher, Voucher, Voucher]

const { url, api } = await startServer()

/** Opens a screen for a new user who has the permissions that start with one of these texts. */
async function openAs(permissions: string, address: string): Promise<Page> {
  const id = `only ${permissions}`
  insertRow('roles', { id, company_id: COMPANY, name: id, code: id })
  const isGiven = (permission: string) => permissions.split(' ').some((start) => permission.startsWith(start))
  for (const { id: permission_id } of PERMISSIONS.filter((one) => isGiven(one.id)))
    insertRow('role_permissions', { id: `${id} ${permission_id}`, role_id: id, permission_id })
  insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
  insertRow('user_roles', { id, user_id: id, role_id: id })
  return openPage(`${url}/app${address}`, id)
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const rowOf = (page: Page, text: string) => page.locator('tbody tr', { hasText: text })

for (const [permissions, own] of [
  ['sales.collection.', receipt],
  ['purchasing.invoice.', payment],
] as const)
  it(`a user with the rights ${permissions}* sees, prints and voids only the voucher of his side`, async () => {
    const page = await openAs(permissions, '#/accounting')
    const number = own.voucher_number
    await rowOf(page, number).waitFor()
    await waitForValue(() => page.getByRole('tab').allInnerTexts(), ['سندات القبض والصرف'])
    await waitForValue(() => page.locator('tbody td:first-child').allInnerTexts(), [number])
    for (const voucher of [receipt, deposit, payment, pay]) {
      const { success } = await api('GET', `tenant/payments/${voucher.id}`, undefined, `only ${permissions}`)
      assert.equal(success, voucher === own)
    }
    await waitForValue(() => page.getByRole('button', { name: /سجل المصروفات|سنة مالية|تغيير/ }).count(), 0)

    const row = rowOf(page, number)
    const paper = await readPrintout(page, () => row.getByRole('button', { name: 'طباعة' }).click())
    assert.ok(paper.includes(number))
    await row.getByRole('button', { name: 'إلغاء' }).click()
    await page.getByLabel('سبب الإلغاء').fill('شيك مرتجع')
    await button(page, 'تأكيد إلغاء السند').click()
    await row.getByText('ملغي ومسترد').waitFor()
  })

it('a user who posts purchases, but writes none, pays a supplier', async () => {
  const page = await openAs('purchasing.invoice.post purchasing.supplier.view', '#/accounting')
  await button(page, 'سند صرف').click()
  await page.locator('#pmt-account-search-input').fill('مصنع الدلتا')
  await page.keyboard.press('Enter')
  await page.locator('#amount').fill('20')
  await button(page, 'حفظ وترحيل سند الصرف').click()
  await page.locator('tbody').getByText('20.00').waitFor()
})

it('a user who plans production, but sees no stock, opens an order', async () => {
  const page = await openAs('manufacturing.order. manufacturing.bom.view', '#/manufacturing')
  await button(page, 'أمر تشغيل جديد').click()
  const warehouse = page.locator('.modal-content option', { hasText: 'المخزن' })
  await warehouse.first().waitFor({ state: 'attached' })
})

it('a user with the rights inventory.receipt.* writes, prints and reverses a warehouse document', async () => {
  const page = await openAs('inventory.receipt.', '#/inventory')
  await button(page, 'سند إضافة مخزنية').first().click()
  await page.getByLabel('المستودع المستلم').selectOption(STORE)
  await page.getByRole('combobox', { name: 'الصنف / المنتج' }).fill(SALT)
  await page.keyboard.press('Enter')
  await page.locator('#unitCost').fill('3')
  // Until the products have loaded, nothing is chosen, and the form cannot be saved.
  await waitForValue(() => page.locator('.modal-content [aria-busy=true]').count(), 0)
  await button(page, 'حفظ وترحيل فوراً').click()

  const document = rowOf(page, 'إذن استلام وارد')
  await document.getByRole('button', { name: 'عكس وإلغاء' }).click()
  await page.getByLabel('سبب العكس والإلغاء').fill('خطأ في الإدخال')
  await button(page, 'تأكيد عكس السند').click()
  await document.getByText('معكوس/ملغي').waitFor()
  const reversal = await rowOf(page, 'إذن صرف صادر').locator('td').first().innerText()
  await document.getByText(`بالسند ${reversal}`).waitFor()
  await document.getByRole('button', { name: 'عرض' }).click()
  await page.getByText(`تم عكس هذا السند بالسند رقم: ${reversal}`).waitFor()
  const paper = await readPrintout(page, () => button(page, 'طباعة السند (PDF)').click())
  assert.ok(paper.includes(`الحالة: ملغي ومسترجع بالسند ${reversal}`))
})

it('a user who may only see reports chooses their year, period and warehouse', async () => {
  const page = await openAs('accounting.report.view', '#/reports')
  const optionsOf = (label: string) => page.getByLabel(label).locator('option')
  await optionsOf('السنة المالية').filter({ hasText: 'سنة 2026' }).waitFor({ state: 'attached' })
  await optionsOf('الفترة المحاسبية').filter({ hasText: 'مارس 2026' }).waitFor({ state: 'attached' })
  await page.getByRole('tab', { name: 'حركة وأرصدة المستودعات' }).click()
  await optionsOf('المستودع / الفرع').filter({ hasText: 'المخزن' }).waitFor({ state: 'attached' })
})

it('a form says once which lists it lacks, and does not ask to add what may exist', async () => {
  const page = await openAs('sales.invoice.', '#/sales')
  await page.locator('.workspace-actions [data-act-click*=openCreateSalesInvoiceModal]').click()
  const missing = (names: string) => `تنقصك صلاحية ${names}. اطلبها من مدير الشركة، ثم أعد تحميل الصفحة.`
  await waitForValue(
    () => page.getByText('تنقصك صلاحية').allInnerTexts(),
    [missing('"عرض: العملاء" و"عرض: الأصناف والمنتجات" و"عرض: المستودعات"')],
  )
  await page.locator('#sinv-product-search').fill(SALT)
  await waitForValue(
    () => page.locator('.picker-empty').allInnerTexts(),
    [missing('"عرض: الأصناف والمنتجات"')],
  )
})
