/** Users whose role covers one kind of record do their whole job, and see nothing beyond it. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { PERMISSIONS } from '../src/db/permissionCatalogue.ts'
import { insertRow } from '../src/db/rows.ts'
import { createEmployee } from '../src/hr/employees/maintenance.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createExpense } from '../src/trading/expenses.ts'
import { createPayment } from '../src/trading/vouchers/creation.ts'
import type { Voucher } from '../src/trading/vouchers/reading.ts'
import { companyRoutes, pathWithId } from './companyRoutes.ts'
import { COMPANY, ctxOf, openPage, startServer } from './harness.ts'
import { readPrintout } from './printouts.ts'
import { waitForValue } from './waiting.ts'
import { SALT, STORE } from './workshop.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, 'fy_2026')
const party = { company_id: COMPANY, code: 'P-1' }
insertRow('customers', { id: 'customer', ...party, name: 'شركة الأمل' })
insertRow('customers', { id: 'customer in credit', ...party, code: 'P-2', name: 'متجر النور' })
insertRow('suppliers', { id: 'supplier', ...party, name: 'مصنع الدلتا' })
const [wages, capital] = ['321000', '211000'].map((code) => getAccountByCode(COMPANY, code))
/** Only wages and capital reach millions, so that a test finds them in every answer. */
const [MILLIONS, SECRET] = [5_000_000, 'أجر مارس']
const [receipt, deposit, payment, pay] = [
  { type: 'CUSTOMER_RECEIPT', party_id: 'customer', amount: 50 },
  { type: 'CUSTOMER_RECEIPT', counter_account_id: capital?.id, amount: 2 * MILLIONS, notes: SECRET },
  { type: 'SUPPLIER_PAYMENT', party_id: 'supplier', amount: 50 },
  { type: 'SUPPLIER_PAYMENT', counter_account_id: wages?.id, amount: MILLIONS, notes: SECRET },
].map((voucher) => createPayment(ctx, voucher)) as [Voucher, Voucher, Voucher, Voucher]
const employee = createEmployee(ctx, { name: 'منى حسن', basic_salary: MILLIONS, notes: SECRET })
createExpense(ctx, { category: 'رواتب', amount: MILLIONS, description: SECRET })

const { url, api } = await startServer()

/** Adds a user who has the permissions that start with one of these texts. */
function addUser(permissions: string): string {
  const id = `only ${permissions}`
  insertRow('roles', { id, company_id: COMPANY, name: id, code: id })
  const isGiven = (permission: string) => permissions.split(' ').some((start) => permission.startsWith(start))
  for (const { id: permission_id } of PERMISSIONS.filter((one) => isGiven(one.id)))
    insertRow('role_permissions', { id: `${id} ${permission_id}`, role_id: id, permission_id })
  insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
  insertRow('user_roles', { id, user_id: id, role_id: id })
  return id
}

const openAs = (permissions: string, address: string): Promise<Page> =>
  openPage(`${url}/app${address}`, addUser(permissions))

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const rowOf = (page: Page, text: string) => page.locator('tbody tr', { hasText: text })

it('no answer tells users without rights to staff and ledger what employees are paid and owners invest', async () => {
  const user = addUser('sales. purchasing. inventory warehouse. manufacturing. projects.')
  const ids = [deposit, pay, employee, wages, capital].flatMap((one) => one?.id ?? [])
  const revealing: string[] = []
  let answered = 0
  for (const [method, path] of companyRoutes) {
    if (method !== 'GET') continue
    for (const id of path.includes(':') ? [...ids, pay.journal_entry_id ?? ''] : ['']) {
      const place = pathWithId(path, id)
      const { status, data, message } = await api('GET', `tenant/${place}`, undefined, user)
      if (status === 403) break
      if (status === 200) answered++
      if (/:-?\d{7}|\d,\d{3},\d{3}|أجر مارس/.test(JSON.stringify([data, message]))) revealing.push(place)
    }
  }
  assert.deepEqual(revealing, [])
  assert.ok(answered > 50)
})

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

for (const [permissions, title, party] of [
  ['purchasing.invoice.post', 'سند صرف', 'مصنع الدلتا'],
  ['sales.collection.view sales.collection.create', 'سند قبض', 'شركة الأمل'],
] as const)
  it(`a user with only the rights ${permissions} finds the party of a voucher and a cash box`, async () => {
    const page = await openAs(permissions, '#/accounting')
    await button(page, title).click()
    await page.locator('#pmt-account-search-input').fill(party)
    await page.keyboard.press('Enter')
    await page.locator('#amount').fill('20')
    await waitForValue(() => page.locator('#pmt-account-id').innerText(), /^(?!.*الرصيد).*الخزينة/s)
    await page.locator('.modal-footer [type=submit]').click()
    await page.locator('tbody').getByText('20.00').waitFor()
  })

it('a user with the rights inventory.receipt.* writes, prints and reverses a warehouse document', async () => {
  const page = await openAs('inventory.receipt.', '#/inventory')
  await button(page, 'سند إضافة مخزنية').first().click()
  await page.getByLabel('المستودع المستلم').selectOption(STORE)
  await page.getByRole('combobox', { name: 'الصنف / المنتج' }).fill(SALT)
  await page.keyboard.press('Enter')
  await page.locator('#unitCost').fill('3')
  await page.locator('#purpose').selectOption('OPENING')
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
  // The customers may exist, so he is told what he lacks instead of being asked to add one.
  await page.getByRole('tab', { name: 'تقرير المبيعات والعملاء' }).click()
  await page.locator('#rep-customer-select').fill('الأمل')
  await waitForValue(
    () => page.locator('.picker-empty').allInnerTexts(),
    ['تنقصك صلاحية "عرض: العملاء". اطلبها من مدير الشركة، ثم أعد تحميل الصفحة.'],
  )
  // The ledger names the entries without links, because he may not open them.
  await page.evaluate(() => {
    location.hash = '#/accounting/trial'
  })
  await button(page, '121000').click()
  const entry = rowOf(page, deposit.journal_entry_number ?? '')
  await entry.waitFor()
  await waitForValue(() => entry.getByRole('button').count(), 0)
})

it('a user who only writes invoices chooses from lists without costs and balances of accounts', async () => {
  createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'customer in credit', amount: 30 })
  const page = await openAs('sales.invoice.', '#/sales')
  await page.locator('.workspace-actions [data-act-click*=openCreateSalesInvoiceModal]').click()
  await page.locator('#sinv-cust').fill('متجر النور')
  await page.getByRole('option', { name: 'متجر النور' }).click()
  await page.locator('#sinv-product-search').fill(SALT)
  await page.getByRole('listbox').getByRole('option').first().click()
  await page.locator('.invoice-lines [name=rate]').fill('100')
  await button(page, 'كامل المبلغ').click()
  // 114 with tax, less what the customer has paid in advance.
  await waitForValue(() => page.locator('#paid_amount').inputValue(), '84.00')
  for (const list of ['customers', 'products', 'accounts/payment-eligible']) {
    const { data } = await api<object[]>('GET', `tenant/${list}`, undefined, 'only sales.invoice.')
    assert.ok(data.length > 0)
    assert.doesNotMatch(JSON.stringify(data), /"\w*(cost|balance|credit_limit)/)
  }
})

it('a user who writes purchases, bills of materials or stock receipts gets the costs that the form proposes', async () => {
  for (const [permission, path] of [
    ['purchasing.invoice.create', 'products'],
    ['manufacturing.bom.create', 'products'],
    ['inventory.receipt.create', `warehouses/${STORE}/voucher-products?type=RECEIPT`],
  ] as const) {
    const { data } = await api<object[]>('GET', `tenant/${path}`, undefined, addUser(permission))
    assert.match(JSON.stringify(data), /"cost_price":2,/)
  }
})
