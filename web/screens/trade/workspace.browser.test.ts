import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../../../src/db/connections.ts'
import { getAccountByCode } from '../../../src/ledger/chart/accounts.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  openPage,
  startServer,
  type TestServer,
  TODAY,
} from '../../../tests/harness.ts'
import { Keyboard } from '../../../tests/keyboard.ts'
import { waitForValue } from '../../../tests/waiting.ts'

declare function closeModal(force: boolean): boolean

let server: TestServer
let page: Page

interface Invoice {
  id: string
  invoice_number: string
}

async function sell(unit_price: number, auto_post = true): Promise<Invoice> {
  const lines = [{ description: 'خدمة', quantity: 1, unit_price, tax_rate: 14 }]
  const body = { invoice_date: '2026-03-15', items: lines, auto_post }
  const answer = await server.api<Invoice>('POST', 'tenant/sales-invoices', body)
  assert.ok(answer.success, answer.message)
  return answer.data
}

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/app#/sales`, ADMIN)
})

const rowOf = ({ invoice_number }: Invoice) => page.locator('tbody tr', { hasText: invoice_number })

it('shows the state of each invoice in the list of sales, and posts a draft', async () => {
  const open = await sell(100)
  const gone = await sell(900)
  const draft = await sell(50, false)
  await server.api('POST', `tenant/sales-invoices/${gone.id}/void`, { reason: 'خطأ' })

  await rowOf(open).getByText('مرحلة (مستحقة)').waitFor()
  await rowOf(gone).getByText('ملغاة').waitFor()
  const shown = await rowOf(open).innerText()
  for (const text of ['عميل نقدي', '100.00', '14.00', '114.00']) assert.ok(shown.includes(text), shown)
  // A void invoice has nothing left to pay.
  await rowOf(gone)
    .filter({ hasText: /1,026\.00\D*0\.00\D*0\.00\D*ملغاة/ })
    .waitFor()

  const questions: string[] = []
  page.on('dialog', (dialog) => {
    questions.push(dialog.message())
    return dialog.accept()
  })
  await page.route('**/post', async (route) => {
    await page.getByText('جارٍ ترحيل الفاتورة...').waitFor()
    await route.continue()
  })
  await rowOf(draft).getByRole('button', { name: 'ترحيل الفاتورة' }).click()
  await rowOf(draft).getByText('مرحلة (مستحقة)').waitFor()
  await waitForValue(() => rowOf(draft).getByRole('button', { name: 'ترحيل الفاتورة' }).count(), 0)
  assert.match(questions.join(), /^لم تختر عميلاً.*57\.00/)
})

it('lists returns and customers on their tabs, and purchases in a workspace of their own', async () => {
  await page.getByRole('tab', { name: 'مردودات المبيعات' }).click()
  await page.getByText('لا توجد فواتير مردودات مبيعات مسجلة').waitFor()
  await server.api('POST', 'tenant/customers', { name: 'مؤسسة الأمل', phone: '01000000000' })
  await page.getByRole('tab', { name: 'سجل العملاء' }).click()
  await page.locator('tbody tr', { hasText: 'مؤسسة الأمل' }).getByText('محلي').waitFor()
  await page.goto(`${server.url}/app#/purchasing`)
  await page.getByText('لا توجد فواتير مشتريات مسجلة بعد').waitFor()
})

it('sells scanned products with payment, and shows and corrects the invoice', async () => {
  const ok = async <T>(method: string, path: string, body?: object) => {
    const answer = await server.api<T>(method, `tenant/${path}`, body)
    assert.ok(answer.success, `${path}: ${answer.message}`)
    return answer.data
  }
  const { id: warehouse } = await ok<{ id: string }>('POST', 'warehouses', {
    name: 'المخزن',
    is_default: true,
  })
  const product = { sku: 'P-1', barcode: '6221', name: 'زيت', sale_price: 100, cost_price: 60 }
  const pack = { unit: 'piece', pack_unit: 'كرتونة', pieces_per_pack: 12, pack_sale_price: 1140 }
  await ok('POST', 'products', {
    ...product,
    ...pack,
    stock_quantity: 50,
    warehouse_id: warehouse,
  })

  await page.goto(`${server.url}/app#/sales`)
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات' }).click()
  const search = page.locator('#sinv-product-search')
  const keyboard = await Keyboard.of(page)
  const row = page.locator('.invoice-lines tbody tr')
  const scanned = async (quantity: string) => {
    await search.focus()
    await keyboard.scan('6221')
    await waitForValue(() => row.locator('[name=quantity]').inputValue(), quantity)
  }
  await scanned('1')
  await row.locator('[name=quantity]').fill('1,000')
  await scanned('1001')
  await row.locator('[name=quantity]').fill('١')
  const paid = page.locator('[name=paid_amount]')
  await page.getByRole('button', { name: 'كامل المبلغ' }).click()
  await waitForValue(() => paid.inputValue(), '114.00')
  // The payment follows the total until the user types another amount.
  await scanned('2')
  await page.locator('.invoice-total', { hasText: '228.00' }).waitFor()
  await waitForValue(() => paid.inputValue(), '228.00')
  // A colleague has just added the product, and the slow answer makes the clerk press Enter again.
  await ok('POST', 'products', { name: 'سمن', barcode: '6333', sale_price: 7, warehouse_ids: [warehouse] })
  const pressed = Promise.withResolvers<void>()
  await page.route('**/lookup?*', async (route) => {
    await pressed.promise
    await route.continue()
  })
  await search.focus()
  await keyboard.scan('6333')
  await keyboard.press('Enter')
  pressed.resolve()
  await waitForValue(
    () =>
      row.locator('[name=quantity]').evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value)),
    ['2', '1'],
  )
  await row.last().getByRole('button', { name: 'حذف السطر' }).click()
  await page.locator('[name=discount]').fill('١٠٠')
  await paid.fill('٥٠')
  await page.locator('.invoice-total', { hasText: '114.00' }).waitFor()
  await page.locator('.invoice-sums', { hasText: '64.00' }).waitFor()
  await page.locator('[name=discount]').fill('')
  await row.locator('[name=unit]').selectOption('PACK')
  await row.locator('[name=quantity]').fill('0')
  await page.getByRole('button', { name: 'حفظ وترحيل الفاتورة' }).click()
  await page.getByText('أدخل كمية البند رقم 1').waitFor()
  await row.locator('[name=quantity]').fill('1')
  await page.getByRole('button', { name: 'كامل المبلغ' }).click()
  await page.getByText('مدفوعة بالكامل (Fully Paid)').waitFor()
  await page.getByRole('button', { name: 'حفظ وترحيل الفاتورة' }).click()
  const sold = page.locator('tbody tr', { hasText: '1,299.60' }).first()
  await sold.getByText('مسددة بالكامل').waitFor()

  await sold.getByRole('button', { name: 'عرض وتعديل' }).click()
  await page.getByText('سجل التحصيلات وسندات القبض المرتبطة (1)').waitFor()
  await page.getByRole('button', { name: 'تعديل الفاتورة' }).click()
  await waitForValue(() => row.locator('[name=unit]').inputValue(), 'PACK')
  await page.locator('[name=notes]').fill('يسلم صباحاً')
  await page.getByRole('button', { name: 'حفظ تعديلات الفاتورة' }).click()
  await page.getByText('تم حفظ تعديلات فاتورة المبيعات بنجاح.').waitFor()
  await sold.getByText('مسددة بالكامل').waitFor()
  assertBooksAgree('a sale at the counter')
  assertStockAgrees('a sale at the counter')
})

it('keeps the products of an invoice that is corrected while the product list cannot be loaded', async () => {
  const lines = () =>
    db.all('SELECT product_id, quantity, unit, conversion_factor, total_amount FROM sales_invoice_lines')
  const before = lines()
  const sold = page.locator('tbody tr', { hasText: '1,299.60' }).first()
  await page.route(/tenant\/products/, (route) => route.abort())
  await page.reload()
  await sold.getByRole('button', { name: 'عرض وتعديل' }).click()
  await page.getByRole('button', { name: 'تعديل الفاتورة' }).click()
  await page.locator('[name=notes]').fill('يسلم مساءً')
  await page.getByRole('button', { name: 'حفظ تعديلات الفاتورة' }).click()
  await page.getByText('تم حفظ تعديلات فاتورة المبيعات بنجاح.').waitFor()
  await page.unroute(/tenant\/products/)
  assert.deepEqual(lines(), before)
  assertStockAgrees('a note')
})

it('refuses a correction without the customer, and a return before its invoice or of more than is left', async () => {
  const customer = (await server.api<{ id: string }>('POST', 'tenant/customers', { name: 'معرض الندى' })).data
  const items = ['تركيب', 'صيانة'].map((description) => ({ description, quantity: 2, unit_price: 139 }))
  const invoice = { customer_id: customer.id, invoice_date: '2026-03-15', items, auto_post: true }
  const sold = (await server.api<Invoice>('POST', 'tenant/sales-invoices', invoice)).data
  await page.reload()
  await rowOf(sold).getByRole('button', { name: 'عرض وتعديل' }).click()
  await page.getByRole('button', { name: 'تعديل الفاتورة' }).click()
  await page.locator('#sinv-cust').fill('')
  await page.getByRole('button', { name: 'حفظ تعديلات الفاتورة' }).click()
  await page.locator('.field', { hasText: 'هذا الحقل مطلوب.' }).locator('#sinv-cust:focus').waitFor()
  await page.keyboard.press('Escape')

  await rowOf(sold).getByRole('button', { name: 'مردود' }).click()
  for (const line of [0, 1]) await page.locator('.return-lines [name=loose]').nth(line).fill('3')
  await page.locator('[name=return_reason]').fill('زيادة بالطلب')
  await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
  const refusal = page.getByRole('dialog').getByRole('alert')
  for (const name of ['تركيب', 'صيانة']) await refusal.getByText(`الكمية المرتجعة للصنف (${name})`).waitFor()
  await page.locator('[name=return_date]').fill('2026-03-14')
  await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
  await page.locator('.field', { hasText: /يسبق تاريخ فاتورته .*2026-03-15/ }).waitFor()
  await page.getByRole('button', { name: 'إلغاء', exact: true }).click()
})

it('records a receipt for an open invoice, shows it and voids it', async () => {
  const { id: parent_id } = getAccountByCode(COMPANY, '121') ?? {}
  await server.api('POST', 'tenant/accounts', {
    code: '1105',
    name_ar: 'درج المحل',
    type: 'ASSET',
    parent_id,
  })
  const open = page.locator('tbody tr', { hasText: 'INV-2026-0001' })
  await open.getByRole('button', { name: 'سند قبض' }).click()
  await page.getByText('سداد مرتبط بفاتورة مبيعات رقم:').waitFor()
  const amount = page.locator('[name=amount]')
  await waitForValue(() => amount.inputValue(), '114')
  await waitForValue(
    () => page.locator('#pmt-account-search-input').count(),
    0,
    'asks for no account for an invoice without a customer',
  )
  await amount.fill('١١٤')
  // The payment method follows the chosen account.
  const accounts = page.locator('#pmt-account-id')
  await accounts.getByText('1105 - درج المحل').waitFor({ state: 'attached' })
  for (const kind of ['BANK', 'CASH']) {
    const value = await accounts.locator(`[data-kind=${kind}]`).first().getAttribute('value')
    await accounts.selectOption(value)
    await waitForValue(() => page.locator('[name=payment_method]').inputValue(), kind)
  }
  // A cheque fits every bank account, so the choice stays.
  const bank = await accounts.locator('[data-kind=BANK]').last().getAttribute('value')
  await accounts.selectOption(bank)
  await page.locator('[name=payment_method]').selectOption('CHEQUE')
  await waitForValue(() => accounts.inputValue(), bank)
  await page.locator('[name=date]').fill('2026-03-12')
  await page.getByRole('button', { name: 'حفظ وترحيل سند القبض' }).click()
  await open.getByText('مسددة بالكامل').waitFor()
  assertBooksAgree('a receipt')
  const [credited] = db.all<{ code: string }>(
    `SELECT code FROM journal_lines line JOIN accounts ON accounts.id = account_id
     WHERE credit = 114 ORDER BY line.rowid DESC LIMIT 1`,
  )
  assert.equal(credited?.code, '122000')

  await open.getByRole('button', { name: 'عرض' }).click()
  await page.getByRole('button', { name: /^REC-/ }).click()
  await page.getByText('سند قبض مالي').waitFor()
  await page.getByRole('button', { name: 'إلغاء السند' }).click()
  await page.locator('[name=reason]').fill('خطأ في المبلغ')
  await page.getByText(/تاريخ السند نفسه: \W*2026-03-12/).waitFor()
  await waitForValue(() => page.locator('[name=date]').inputValue(), TODAY)
  const setMonth = (status: string) =>
    db.run('UPDATE accounting_periods SET status = ? WHERE ? BETWEEN start_date AND end_date', status, TODAY)
  setMonth('CLOSED')
  await page.getByRole('button', { name: 'تأكيد إلغاء السند' }).click()
  await page.getByRole('alert').getByText('فترته المحاسبية مغلقة').waitFor()
  setMonth('OPEN')
  await page.locator('[name=date]').fill('2026-03-12')
  await page.getByRole('button', { name: 'تأكيد إلغاء السند' }).click()
  await open.getByText('مرحلة (مستحقة)').waitFor()
  assert.deepEqual(
    db.get("SELECT date FROM journal_entries WHERE reference_type = 'REVERSAL' ORDER BY rowid DESC LIMIT 1"),
    { date: '2026-03-12' },
  )
  assertBooksAgree('the receipt was voided')
})

it('returns part of a pack for cash, and a purchase in full', async () => {
  const sold = page.locator('tbody tr', { hasText: '1,299.60' }).first()
  await sold.getByRole('button', { name: 'مردود' }).click()
  const line = page.locator('.return-lines tbody tr')
  await line.getByRole('cell', { name: '1 كرتونة (12 قطعة)', exact: true }).waitFor()
  await line.locator('[name=mode]').selectOption('pack')
  await line.locator('[name=packs]').fill('1.5')
  await line.getByText('تجاوز المتبقي').waitFor()
  await page.getByRole('button', { name: 'إرجاع كامل الفاتورة' }).click()
  await page.locator('.invoice-total', { hasText: '1,299.60' }).waitFor()
  await line.locator('[name=packs]').fill('٠٫٥')
  await page.locator('.invoice-total', { hasText: '649.80' }).waitFor()
  await page.locator('[name=return_reason]').fill('زيادة بالطلب')
  await page.locator('[name=refund_method]').selectOption('CASH')
  const account = page.locator('#sret-refund-account-id')
  const offered = await account.inputValue()
  await account.selectOption('')
  await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
  await page.locator('#sret-refund-account-id:focus').waitFor()
  await account.selectOption(offered)
  await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
  const returned = page.locator('tbody tr', { hasText: '649.80' })
  await returned.getByText('مرحل ومسوى').waitFor()
  await returned.getByRole('button', { name: 'عرض' }).click()
  await page.getByText('سداد نقدي فوري للعميل').waitFor()
  await page.getByRole('button', { name: 'إغلاق' }).last().click()
  assertBooksAgree('a return')
  assertStockAgrees('a return')

  await page.goto(`${server.url}/app#/purchasing`)
  await page.getByRole('button', { name: 'فاتورة مشتريات جديدة' }).click()
  await page.locator('#pinv-product-search').fill('زيت')
  await page.locator('#pinv-product-search').press('Enter')
  await page.locator('.invoice-lines [name=quantity]').fill('10')
  await page.locator('[name=freight_amount]').fill('16')
  await page.locator('.invoice-total', { hasText: '700.00' }).waitFor()
  await page.getByRole('button', { name: 'حفظ وترحيل الفاتورة' }).click()
  const bought = page.locator('tbody tr', { hasText: '700.00' }).first()
  await bought.getByText('مرحلة (مستحقة)').waitFor()
  await bought.getByRole('button', { name: 'مردود' }).click()
  await page.getByRole('button', { name: 'إرجاع كامل الفاتورة' }).click()
  await page.locator('[name=return_reason]').fill('أصناف تالفة')
  await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
  await page.getByText('مرحل ومسوى').waitFor()
  assertBooksAgree('a purchase that went back')
  assertStockAgrees('a purchase that went back')
})

it('shows the amount of a return as it will be posted, although prices and quantities on screen are rounded', async () => {
  const nails = { description: 'مسامير', unit: 'كرتونة', conversion_factor: 3000, unit_price: 1000 }
  const fees = { description: 'مصروفات دراسية', unit: 'سنة', unit_price: 16200 }
  const cases = [
    { line: nails, returned: '1500', credit: '500.00' },
    { line: fees, returned: '0.6667', credit: '10,800.54' },
  ]
  for (const { line, returned, credit } of cases) {
    const invoice = { invoice_date: '2026-03-15', items: [{ ...line, tax_rate: 0 }], auto_post: true }
    const sold = (await server.api<Invoice>('POST', 'tenant/sales-invoices', invoice)).data
    await page.goto(`${server.url}/app#/sales`)
    await rowOf(sold).getByRole('button', { name: 'مردود' }).click()
    await page.locator('.return-lines [name=loose]').fill(returned)
    await page.locator('.invoice-total', { hasText: credit }).waitFor()
    await page.locator('[name=return_reason]').fill('زيادة بالطلب')
    await page.getByRole('button', { name: 'اعتماد وترحيل المردود' }).click()
    await page.locator('tbody tr', { hasText: credit }).getByText('مرحل ومسوى').waitFor()
  }
})

it('keeps typed and chosen values while the lines of the invoice to return are loading', async () => {
  const addPlace = async (code: string) =>
    (await server.api<{ id: string }>('POST', 'tenant/warehouses', { name: code, code })).data.id
  const id = await addPlace('WH-Q')
  const chosen = await addPlace('WH-R')
  const pens = {
    sku: 'PEN',
    name: 'أقلام',
    pack_unit: 'كرتونة',
    pieces_per_pack: 12,
    item_type: 'FINISHED_GOODS',
  }
  const goods = { ...pens, warehouse_ids: [id], warehouse_id: id, stock_quantity: 100 }
  const product = (await server.api<{ id: string }>('POST', 'tenant/products', goods)).data
  const carton = {
    product_id: product.id,
    unit: 'كرتونة',
    conversion_factor: 12,
    quantity: 1,
    unit_price: 60,
  }
  const invoice = { invoice_date: '2026-03-15', items: [carton, carton], auto_post: true, warehouse_id: id }
  const sold = (await server.api<Invoice>('POST', 'tenant/sales-invoices', invoice)).data
  const { promise, resolve } = Promise.withResolvers<void>()
  await page.route('**/returnable-items', (route) => promise.then(() => route.continue()))
  await page.goto(`${server.url}/app#/sales`)
  await rowOf(sold).getByRole('button', { name: 'مردود' }).click()
  const search = page.locator('#sret-invoice-search')
  // The field of the invoice has the focus, so typing at once searches for another one.
  await page.locator('#sret-invoice-search:focus').waitFor()
  await page.keyboard.type('7')
  await page.locator('[name=warehouse_id]').selectOption(chosen)
  await page.getByRole('button', { name: 'إرجاع كامل الفاتورة' }).click()
  resolve()
  const units = page.locator('.return-lines [name=mode]')
  const packs = page.locator('.return-lines [name=packs]')
  await waitForValue(
    () => packs.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value)),
    ['1', '1'],
  )
  await waitForValue(() => page.locator('[name=warehouse_id]').inputValue(), chosen)
  await waitForValue(() => search.inputValue(), '7')
  // A blank text restores the choice, now with the invoice number that has been loaded.
  await search.fill(' ')
  await units.last().focus()
  await waitForValue(() => search.inputValue(), sold.invoice_number)
  // Choosing the same invoice again does not load its lines again.
  await packs.last().fill('0.5')
  await search.fill(sold.invoice_number)
  await page.keyboard.press('Enter')
  await waitForValue(() => page.locator('[name=invoice]').inputValue(), sold.id)
  assert.deepEqual(await packs.evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value)), [
    '1',
    '0.5',
  ])
  await units.last().focus()
  for (const unit of ['pack', 'base']) {
    await page.keyboard.press('ArrowDown')
    await waitForValue(() => units.last().inputValue(), unit)
  }
  await page.unroute('**/returnable-items')
  await page.evaluate(() => closeModal(true))
})

it('lets a seller without rights to accounts record money on account, also for an invoice of last year', async () => {
  const customer = { name: 'مكتبة النور', phone: '0223456789' }
  const { id } = (await server.api<{ id: string }>('POST', 'tenant/customers', customer)).data
  await server.api('POST', 'tenant/customers', { ...customer, phone: '0227654321' })
  const lines = [{ description: 'خدمة', quantity: 1, unit_price: 100, tax_rate: 0 }]
  const invoice = { customer_id: id, invoice_date: '2026-03-10', items: lines, auto_post: true }
  const old = await server.api<Invoice>('POST', 'tenant/sales-invoices', invoice)
  db.run("UPDATE sales_invoices SET invoice_date = '2025-12-20' WHERE id = ?", old.data.id)

  const seller = await openPage(`${server.url}/app#/dashboard`, CLERK)
  await seller
    .getByRole('button', { name: /سند قبض/ })
    .first()
    .click()
  // Another customer has the same name, so the list shows their telephone numbers, and finds them by these.
  const search = seller.locator('#pmt-account-search-input')
  await search.fill(customer.name)
  await seller.locator('.picker-option', { hasText: customer.phone }).waitFor()
  await search.fill(customer.phone)
  await search.press('Enter')
  await seller.getByText('الرصيد الحالي: ').waitFor()
  const offered = seller.locator('[name=invoiceId] option', { hasText: old.data.invoice_number })
  await offered.waitFor({ state: 'attached' })
  await waitForValue(() => seller.locator('[name=notes]').getAttribute('placeholder'), /مكتبة النور/)
  const amount = seller.locator('[name=amount]')
  await amount.fill('1,000')
  await seller.locator('[name=invoiceId]').selectOption({ index: 1 })
  await waitForValue(() => amount.inputValue(), '1,000')
  await seller.locator('[name=invoiceId]').selectOption('')
  await amount.fill('100')
  await seller.getByRole('button', { name: 'حفظ وترحيل سند القبض' }).click()
  await seller.getByText('تم تسجيل سند الدفع').waitFor()
  const paid = await server.api<{ status: string }>('GET', `tenant/sales-invoices/${old.data.id}`)
  assert.equal(paid.data.status, 'PAID')
  assertBooksAgree('money on account')
})

it('proposes the remaining amount of the chosen invoice on a receipt', async () => {
  const { id } = (await server.api<{ id: string }>('POST', 'tenant/customers', { name: 'مؤسسة الربيع' })).data
  for (const unit_price of [5000, 70]) {
    const items = [{ description: 'خدمة', quantity: 1, unit_price, tax_rate: 0 }]
    const invoice = { customer_id: id, invoice_date: '2026-03-10', items, auto_post: true }
    await server.api('POST', 'tenant/sales-invoices', invoice)
  }
  const seller = await openPage(`${server.url}/app#/dashboard`, ADMIN)
  await seller
    .getByRole('button', { name: /سند قبض/ })
    .first()
    .click()
  const choose = async (name: string) => {
    await seller.locator('#pmt-account-search-input').fill(name)
    await seller.locator('.picker-option', { hasText: name }).click()
  }
  await choose('الربيع')
  const invoices = seller.locator('[name=invoiceId]')
  await waitForValue(() => invoices.locator('option').count(), 3)
  const amount = seller.locator('[name=amount]')
  await invoices.focus()
  const proposed = new Set<string>()
  for (let i = 1; i <= 2; i++) {
    await seller.keyboard.press('ArrowDown')
    await waitForValue(() => invoices.evaluate((list: HTMLSelectElement) => list.selectedIndex), i)
    proposed.add(await amount.inputValue())
  }
  assert.deepEqual(proposed, new Set(['5000', '70']))
  await choose('معرض الندى')
  await waitForValue(() => amount.inputValue(), '')
  await choose('الربيع')
  await waitForValue(() => invoices.locator('option').count(), 3)
  await amount.fill('60')
  await invoices.selectOption({ index: 2 })
  await waitForValue(() => amount.inputValue(), '60')

  // The banner of the invoice that the dialog was opened for disappears when another choice is made.
  const given = `'${await invoices.inputValue()}', '${id}', 70, 'INV'`
  await seller.evaluate(`closeModal(true); void erpModules.openAddCustomerReceiptModal(${given})`)
  const banner = seller.getByText('سداد مرتبط بفاتورة مبيعات رقم:')
  await banner.waitFor()
  await invoices.selectOption('')
  await banner.waitFor({ state: 'hidden' })
})

it('names all invoices that a receipt has paid, with a link to each', async () => {
  const ask = async <T>(path: string, body: object) => {
    const answer = await server.api<T>('POST', `tenant/${path}`, body)
    assert.ok(answer.success, answer.message)
    return answer.data
  }
  const party = await ask<{ id: string }>('customers', { name: 'معرض الصفا' })
  const items = [{ description: 'خدمة', quantity: 1, unit_price: 300, tax_rate: 0 }]
  const sale = { customer_id: party.id, invoice_date: '2026-03-16', items, auto_post: true }
  const first = await ask<Invoice>('sales-invoices', sale)
  const second = await ask<Invoice>('sales-invoices', sale)
  const money = { type: 'CUSTOMER_RECEIPT', party_id: party.id, invoice_id: first.id }
  await ask('payments', { ...money, amount: 500, date: '2026-03-17' })

  const seller = await openPage(`${server.url}/app#/sales`, ADMIN)
  const sold = seller.locator('tbody tr', { hasText: second.invoice_number })
  await sold.getByRole('button', { name: 'عرض' }).click()
  await seller.getByRole('button', { name: /^REC-/ }).click()
  await seller.getByText('الفواتير المسددة بالسند').waitFor()
  const paid = await seller
    .locator('.modal-body tbody tr')
    .evaluateAll((rows) =>
      rows.map((row) =>
        [0, 3, 4].map((i) => (row as HTMLTableRowElement).cells[i]?.textContent.split(/\s/).at(-1)),
      ),
    )
  assert.deepEqual(paid, [
    [first.invoice_number, '300.00', '0.00'],
    [second.invoice_number, '200.00', '100.00'],
  ])
  await seller.getByRole('button', { name: second.invoice_number }).click()
  await seller.getByText(`تفاصيل فاتورة المبيعات (${second.invoice_number})`).waitFor()
})

it("proposes a payment less the customer's credit, and voids payments as the dialog announces", async () => {
  const ask = async <T>(path: string, body: object) => {
    const answer = await server.api<T>('POST', `tenant/${path}`, body)
    assert.ok(answer.success, answer.message)
    return answer.data
  }
  const party = await ask<{ id: string }>('customers', { name: 'معرض الوفاء' })
  const sell = (unit_price: number, more: object = {}) =>
    ask<Invoice & { lines: { id: string }[] }>('sales-invoices', {
      customer_id: party.id,
      invoice_date: '2026-03-16',
      auto_post: true,
      items: [{ description: 'خدمة', quantity: 1, unit_price, tax_rate: 0 }],
      ...more,
    })
  const paid = await sell(300, { paid_amount: 300 })
  await ask('sales-returns', {
    original_invoice_id: paid.id,
    return_date: '2026-03-17',
    post_now: true,
    lines: [{ original_line_id: paid.lines[0]?.id, quantity: 1 }],
  })
  const open = await sell(500)
  const { data: tills } = await server.api<{ id: string }[]>('GET', 'tenant/accounts/payment-eligible')
  const withoutParty = await sell(57, { customer_id: '', paid_amount: 57 })
  const ofParty = await sell(80, { paid_amount: 80 })
  const draft = await sell(90, { auto_post: false, draft_payment: { amount: 40, account_id: tills[0]?.id } })

  const seller = await openPage(`${server.url}/app#/sales`, ADMIN)
  // On a slow machine, Escape may come after a field was filled, and then asks whether to discard the form.
  seller.on('dialog', (question) => question.accept())
  const row = ({ invoice_number }: Invoice) => seller.locator('tbody tr', { hasText: invoice_number })
  await row(open).getByRole('button', { name: 'سند قبض' }).click()
  await waitForValue(() => seller.locator('[name=amount]').inputValue(), '200')
  await seller.getByText('رصيد لصالح العميل لم يُخصم من فواتيره المفتوحة').waitFor()
  await seller.keyboard.press('Escape')

  await row(withoutParty).getByRole('button', { name: 'مردود' }).click()
  await waitForValue(() => seller.locator('[name=refund_method]').inputValue(), 'CASH')
  await waitForValue(() => seller.locator('#sret-refund-account-id').inputValue(), /./)
  await seller.keyboard.press('Escape')

  for (const [invoice, text, vouchers] of [
    [withoutParty, 'لا حساب باسم «عميل نقدي»', ['VOID']],
    [ofParty, 'إلغاء سند السداد الذي سُجل مع الفاتورة أيضاً', ['VOID']],
    [draft, 'ولم يُسجل له سند', []],
  ] as const) {
    await row(invoice).getByRole('button', { name: 'إلغاء الفاتورة' }).click()
    await seller.getByText(text).waitFor()
    // Typing at once must write the reason; its blanks must not toggle the checkbox.
    await seller.keyboard.type('خطأ في الصنف')
    await seller.getByRole('button', { name: 'تأكيد إلغاء الفاتورة' }).click()
    await row(invoice).getByText('ملغاة').waitFor()
    const { data } = await server.api<{ payments: { status: string }[] }>(
      'GET',
      `tenant/sales-invoices/${invoice.id}`,
    )
    assert.deepEqual(
      data.payments.map(({ status }) => status),
      vouchers,
    )
  }
  assertBooksAgree('after voiding invoices with payments')
})

it('offers the supplier account of a company that is also a customer first in a payment', async () => {
  for (const path of ['customers', 'suppliers'])
    assert.ok((await server.api('POST', `tenant/${path}`, { name: 'شركة النور' })).success)
  for (const [open, group] of [
    ['openAddCustomerReceiptModal', '122000'],
    ['openAddSupplierPaymentModal', '231000'],
  ] as const) {
    await page.evaluate(`void erpModules.${open}()`)
    const account = page.locator('#pmt-account-search-input')
    await account.fill('شركة النور')
    // Two accounts have this name. The Enter key alone chooses neither.
    for (const key of ['Enter', 'ArrowDown', 'Enter']) await account.press(key)
    await waitForValue(() => account.inputValue(), new RegExp(`^${group}\\d+ - شركة النور`))
    await page.evaluate(() => closeModal(true))
  }
})
