import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { makeActive } from '../../../src/ledger/fiscal/context.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { addYear } from '../../../tests/fiscal.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  openPage,
  startServer,
  type TestServer,
  TODAY,
} from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/app#/inventory`, ADMIN)
  page.on('dialog', (dialog) => dialog.accept())
})

const dialog = () => page.getByRole('dialog')
const rowOf = (text: string) => page.locator('tbody tr', { hasText: text })
const press = (name: string) => dialog().getByRole('button', { name, exact: true }).last().click()
const toast = (text: string) => page.getByText(text).first().waitFor()

async function choose(label: string, text: string): Promise<void> {
  const field = dialog().getByRole('combobox', { name: label }).last()
  await field.fill(text)
  await field.press('Enter')
  // Until the rows have loaded, nothing is chosen, and the form cannot be saved.
  await waitForValue(() => field.getAttribute('aria-busy'), null)
}

interface Held {
  name: string
  stock_quantity: number
  cost_price: number
}

const product = async (): Promise<Held> =>
  (await server.api<Held[]>('GET', 'tenant/products')).data.find(({ name }) => name === 'كابل نحاس') as Held

it('adds a warehouse from the form of a new product, and fills in its pack prices', async () => {
  const addWarehouse = async (code: string, name: string) => {
    await page.locator('#name:focus').waitFor()
    await page.fill('#code', code)
    await page.fill('#name', name)
    if (code === 'WH-A') await page.check('[name=is_default]')
    await press('حفظ المستودع')
  }
  await page.getByRole('button', { name: 'إضافة منتج جديد' }).click()
  await page.fill('#prod-name', 'كابل نحاس')
  // The first warehouse is added meanwhile, and the form keeps its input.
  await press('إنشاء مستودع جديد الآن')
  await addWarehouse('WH-A', 'المخزن الرئيسي')
  await dialog().getByRole('checkbox', { name: 'المخزن الرئيسي', checked: true }).waitFor()
  await waitForValue(() => page.inputValue('#prod-name'), 'كابل نحاس')
  await page.fill('#prod-cost', '2.5')
  await page.fill('#prod-sale', '4')
  await page.fill('#prod-pack-unit', 'لفة')
  await page.fill('#prod-pack-pieces', '12')
  await waitForValue(() => page.inputValue('#prod-pack-cost'), '30.00')
  await press('حفظ المنتج')
  await rowOf('كابل نحاس').getByText('1 لفة = 12 قطعة').waitFor()
  await page.getByRole('tab', { name: 'المستودعات', exact: true }).click()
  await page.getByRole('button', { name: 'مستودع جديد' }).first().click()
  await addWarehouse('WH-B', 'مخزن الفرع')
  await rowOf('مخزن الفرع').waitFor()
  await page.getByRole('tab', { name: 'دليل الأصناف' }).click()
})

it('keeps the product of a receipt while its warehouse changes quickly', async () => {
  await page.getByRole('button', { name: 'سند إضافة مخزنية' }).click()
  const warehouse = dialog().getByLabel('المستودع المستلم')
  await warehouse.selectOption({ label: 'المخزن الرئيسي (WH-A)' })
  await choose('الصنف / المنتج', 'كابل')
  await page.keyboard.type('5')
  await waitForValue(() => dialog().getByLabel('الكمية المستلمة').inputValue(), '5')
  const answers = Promise.withResolvers<void>()
  await page.route('**/voucher-products*', async (route) => {
    await answers.promise
    await route.continue()
  })
  await warehouse.selectOption({ label: 'مخزن الفرع (WH-B)' })
  await warehouse.selectOption({ label: 'المخزن الرئيسي (WH-A)' })
  answers.resolve()
  const product = dialog().getByRole('combobox', { name: 'الصنف / المنتج' })
  await waitForValue(() => product.inputValue(), 'كابل نحاس')
  await page.unroute('**/voucher-products*')
  await warehouse.selectOption({ index: 0 })
  await dialog().getByText('يرجى اختيار مستودع الاستلام أولاً').waitFor()
  await warehouse.selectOption({ label: 'مخزن الفرع (WH-B)' })
  await waitForValue(() => product.inputValue(), '')
  await press('إلغاء')
})

it('proposes the cost of a product on a receipt, and keeps a typed cost if none is known', async () => {
  await server.api('POST', 'tenant/products', { name: 'صامولة' })
  await page.getByRole('button', { name: 'سند إضافة مخزنية' }).click()
  await dialog().getByLabel('المستودع المستلم').selectOption({ label: 'المخزن الرئيسي (WH-A)' })
  const offers = (cost: string) => waitForValue(() => page.inputValue('#unitCost'), cost)
  await choose('الصنف / المنتج', 'كابل')
  await offers('2.5')
  await choose('الصنف / المنتج', 'صامولة')
  await offers('0')
  await page.fill('#unitCost', '7')
  await choose('الصنف / المنتج', 'كابل')
  await offers('2.5')
  await page.fill('#unitCost', '7')
  await choose('الصنف / المنتج', 'صامولة')
  await page.locator('#voucher-line', { hasText: 'الرصيد: 0' }).waitFor()
  await offers('7')

  // The products of the day load slowly, so the cost is typed before the choice is made.
  const answer = Promise.withResolvers<void>()
  await page.route('**/voucher-products*', (route) => answer.promise.then(() => route.continue()))
  await page.fill('#documentDate', '2026-03-14')
  await page.fill('#productId', 'كابل')
  await page.press('#productId', 'Enter')
  await page.fill('#unitCost', '3')
  answer.resolve()
  await waitForValue(() => page.inputValue('#productId'), 'كابل نحاس')
  await offers('3')
  await waitForValue(() => page.locator('#voucher-total').textContent(), /3\.00$/)
  await page.unroute('**/voucher-products*')
  await press('إلغاء')
})

it('receives, issues and transfers goods, and saves a draft once if its posting fails', async () => {
  await page.getByRole('button', { name: 'سند إضافة مخزنية' }).click()
  await dialog().getByLabel('المستودع المستلم').selectOption({ label: 'المخزن الرئيسي (WH-A)' })
  await choose('الصنف / المنتج', 'كابل')
  await page.fill('#quantity', '25')
  await page.fill('#unitCost', '3')
  await dialog().getByText('75.00').waitFor()
  await page.selectOption('#purpose', 'PURCHASE')
  await page.route('**/warehouse-documents/*/post', (route) => route.abort(), { times: 1 })
  await press('حفظ وترحيل فوراً')
  await dialog().getByText('ولكن فشل الترحيل').waitFor()
  await press('حفظ وترحيل فوراً')
  await rowOf('إذن استلام وارد').getByText('مرحل ومقيد بالدفاتر').waitFor()
  await waitForValue(() => page.locator('tbody tr').count(), 1)
  assert.deepEqual([(await product()).stock_quantity, (await product()).cost_price], [25, 3])

  await page.getByRole('button', { name: 'سند صرف مخزني' }).click()
  await dialog().getByLabel('المستودع المصدر').selectOption({ label: 'المخزن الرئيسي (WH-A)' })
  await choose('الصنف / المنتج', 'كابل')
  await page.fill('#quantity', '50')
  await dialog().getByText('تتجاوز الرصيد المتاح').waitFor()
  await page.fill('#quantity', '5')
  await page.selectOption('#purpose', 'USED')
  await page.fill('#notes', 'عينات')
  await press('حفظ وترحيل فوراً')
  await rowOf('إذن صرف صادر').waitFor()

  await page.getByRole('button', { name: 'التحويل بين المستودعات' }).click()
  await dialog().getByLabel('المستودع المصدر').selectOption({ label: 'المخزن الرئيسي (WH-A)' })
  await dialog().getByLabel('المستودع الوجهة').selectOption({ label: 'مخزن الفرع (WH-B)' })
  await choose('الصنف', 'كابل')
  await dialog().locator('[name=quantity]').fill('8')
  await press('تنفيذ التحويل بين المستودعات')
  await toast('تم تنفيذ التحويل بين المستودعات وتحديث الأرصدة بنجاح.')
  assert.equal((await product()).stock_quantity, 20)
})

it("shows and reverses a document, and lists all moves in the product's ledger", async () => {
  await page.getByRole('tab', { name: 'سندات المخازن' }).click()
  await rowOf('إذن صرف صادر').getByRole('button', { name: 'عرض' }).click()
  await dialog().getByText('أصناف وبنود السند (1)').waitFor()
  await press('عكس وإلغاء')
  await page.fill('#reason', 'خطأ')
  await press('تأكيد عكس السند')
  await toast('تم عكس السند المخزني بنجاح.')
  assert.equal((await product()).stock_quantity, 25)

  await page.getByRole('tab', { name: 'دليل الأصناف' }).click()
  await rowOf('كابل نحاس').getByRole('button', { name: 'حركة الصنف' }).click()
  await dialog().getByText('إجمالي الحركات المسجلة في الفترة: 4 حركة').waitFor()
  await page.fill('#ledger-search', 'لا شيء كهذا')
  await dialog().getByText('إجمالي الحركات المسجلة في الفترة: 0 حركة').waitFor()
  await page.fill('#ledger-search', '')
  await dialog().getByRole('button', { name: 'عرض الحركة' }).first().click()
  await dialog().getByText('الرصيد بعد الحركة بالمستودع').waitFor()
  await press('إغلاق النافذة')

  await page.getByRole('tab', { name: 'المستودعات', exact: true }).click()
  await rowOf('مخزن الفرع').getByRole('button', { name: 'رصيد الأصناف' }).click()
  await dialog().getByText('إجمالي رصيد الوحدات').waitFor()
  await waitForValue(async () => (await dialog().locator('tbody tr').innerText()).includes('24.00'), true)
  await press('إغلاق')
  assertBooksAgree()
  assertStockAgrees()
})

it('shows the change that a count makes, and sets the stock of its warehouse only', async () => {
  const before = (await product()).stock_quantity
  await page.getByRole('tab', { name: 'سجل الحركات' }).click()
  await page.getByRole('button', { name: 'حركة يدوية' }).click()
  const warehouse = dialog().getByLabel('المستودع')
  await waitForValue(() => warehouse.locator('option:checked').innerText(), /WH-A/)
  await warehouse.selectOption({ label: 'مخزن الفرع (WH-B)' })
  await choose('المنتج', 'كابل')
  const line = dialog().locator('#move-line')
  await waitForValue(() => line.innerText(), 'الرصيد: 8 قطعة')
  await page.fill('#quantity', '0')
  await press('تنفيذ الحركة المخزنية')
  await dialog().getByText('يجب أن تكون أكبر من الصفر').waitFor()
  await dialog().getByLabel('نوع الحركة').selectOption('ADJUSTMENT')
  await waitForValue(() => line.innerText(), 'الرصيد: 8 ← 0: −8 قطعة')
  await page.fill('#quantity', '6.5')
  await waitForValue(() => line.innerText(), 'الرصيد: 8 ← 6.5: −1.5 قطعة')
  await page.fill('#date', '2026-03-14')
  await waitForValue(
    () => line.innerText(),
    'الرصيد: 0 ← 6.5: +6.5 قطعة',
    'the cable was received a day later',
  )
  await page.fill('#date', TODAY)
  await waitForValue(() => line.innerText(), 'الرصيد: 8 ← 6.5: −1.5 قطعة')
  await press('تنفيذ الحركة المخزنية')
  await toast('تم تسجيل الحركة المخزنية وتحديث الرصيد بنجاح.')
  assert.equal((await product()).stock_quantity, before - 1.5)
  // The next count starts with the same warehouse.
  await page.getByRole('button', { name: 'حركة يدوية' }).click()
  await waitForValue(() => warehouse.locator('option:checked').innerText(), /WH-B/)
  await waitForValue(() => dialog().getByLabel('نوع الحركة').inputValue(), 'ADJUSTMENT')
  await press('إلغاء')
})

it('checks a backdated issue against the stock on its day', async () => {
  const before = (await product()).stock_quantity
  await page.getByRole('button', { name: 'سند صرف مخزني' }).click()
  await dialog().getByLabel('المستودع المصدر').selectOption({ label: 'مخزن الفرع (WH-B)' })
  await choose('الصنف / المنتج', 'كابل')
  await page.fill('#quantity', '8')
  const short = dialog().getByText('تتجاوز الرصيد المتاح')
  await short.waitFor()
  await page.fill('#documentDate', '2026-03-14')
  await short.waitFor({ state: 'detached' })
  await page.selectOption('#purpose', 'USED')
  await page.fill('#notes', 'عينات منسية')
  await press('حفظ وترحيل فوراً')
  await toast('تم إنشاء وترحيل سند الصرف المخزني')
  assert.equal((await product()).stock_quantity, before)
})

it('asks what an issue is for, shows it, and cancels a draft', async () => {
  await page.getByRole('button', { name: 'سند صرف مخزني' }).click()
  await dialog().getByLabel('المستودع المصدر').selectOption({ label: 'مخزن الفرع (WH-B)' })
  await choose('الصنف / المنتج', 'كابل')
  await page.fill('#notes', 'من المرتجع')
  await press('حفظ كمسودة')
  await waitForValue(() => page.evaluate(() => document.activeElement?.id), 'purpose')
  await page.selectOption('#purpose', 'LOST')
  await press('حفظ كمسودة')
  const draft = rowOf('مسودة')
  await draft.getByText('تالف أو مفقود').waitFor()
  await draft.getByRole('button', { name: 'عرض' }).click()
  await dialog().getByText('تالف أو مفقود').waitFor()
  await press('إلغاء المسودة')
  await press('إلغاء المسودة')
  await toast('تم إلغاء مسودة السند المخزني.')
  await waitForValue(() => draft.count(), 0)
})

it('accepts a fractional opening quantity for a new product, in the chosen warehouse', async () => {
  const { data } = await server.api<{ id: string; code: string }[]>('GET', 'tenant/warehouses')
  const main = data.find(({ code }) => code === 'WH-A')
  const makeMain = (is_default: boolean) => server.api('PUT', `tenant/warehouses/${main?.id}`, { is_default })
  await makeMain(false)
  await page.getByRole('button', { name: 'إضافة منتج جديد' }).click()
  await page.fill('#prod-name', 'غراء')
  await page.selectOption('#prod-unit', 'kg')
  await page.fill('#prod-stock', '20.5')
  // Without a main warehouse, the form proposes none.
  await press('حفظ المنتج')
  await dialog().getByText('اختر المستودع الذي يدخله الرصيد الافتتاحي.').waitFor()
  await page.selectOption('#prod-opening-warehouse', { label: 'مخزن الفرع' })
  await press('حفظ المنتج')
  await rowOf('غراء').getByText('مخزن الفرع (20.5)').waitFor()
  await makeMain(true)

  // Goods that only the branch has are proposed for it.
  await page.getByRole('button', { name: 'إضافة منتج جديد' }).click()
  await page.fill('#prod-name', 'صمغ')
  await page.fill('#prod-stock', '3')
  await dialog().locator('.prod-wh-item:checked').uncheck()
  await dialog().getByLabel('مخزن الفرع').check()
  await press('حفظ المنتج')
  await rowOf('صمغ').getByText('مخزن الفرع (3)').waitFor()
})

it('lets a user who may edit documents reverse them', async () => {
  const permissions = ['inventory.receipt.view', 'inventory.receipt.edit']
  const role = await server.api<{ id: string }>('POST', 'tenant/roles', { name: 'مراجع مخازن', permissions })
  const user = { name: 'سعاد', username: 'soad', password: '123456', roleId: role.data.id }
  const { data } = await server.api<{ id: string }>('POST', 'tenant/users', user)
  const view = await openPage(`${server.url}/app#/inventory`, data.id)
  const received = view.locator('tbody tr', { hasText: 'إذن استلام وارد' }).first()
  await received.getByRole('button', { name: 'عكس وإلغاء' }).waitFor()
  await received.getByRole('button', { name: 'عرض' }).click()
  await view.getByRole('dialog').getByRole('button', { name: 'عكس وإلغاء' }).waitFor()
})

it('archives a product with transactions instead of deleting it, and keeps its current cost', async () => {
  await page.getByRole('tab', { name: 'دليل الأصناف' }).click()
  await rowOf('كابل نحاس').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#edit-prod-barcode', '622100')
  await page.fill('#edit-prod-pack-pieces', '0.5')
  await press('حفظ التعديلات')
  await dialog().getByText('لا يمكن أن تكون القيمة أقل من 1.').waitFor()
  await page.fill('#edit-prod-pack-pieces', '12')
  const sent = page.waitForRequest((request) => request.method() === 'PUT')
  await press('حفظ التعديلات')
  assert.equal('cost_price' in (await sent).postDataJSON(), false)
  await toast('تم تحديث بيانات المنتج بنجاح.')
  await rowOf('كابل نحاس').getByRole('button', { name: 'حذف' }).click()
  await press('تأكيد الحذف نهائياً')
  await press('أرشفة المنتج بدلاً من الحذف')
  await rowOf('كابل نحاس').getByText('مؤرشف').waitFor()
  await rowOf('كابل نحاس').getByRole('button', { name: 'تنشيط' }).click()
  await rowOf('كابل نحاس').getByRole('button', { name: 'حذف' }).waitFor()
})

it('asks before a product with goods in stock becomes a service', async () => {
  const product = { name: 'علف دواجن', cost_price: 10, stock_quantity: 40 }
  const { data: made } = await server.api<{ id: string }>('POST', 'tenant/products', product)
  await page.reload()
  await rowOf(product.name).getByRole('button', { name: 'تعديل' }).click()
  const saveAsService = async (isService: boolean) => {
    await page.evaluate((isService) => {
      window.confirm = (question = '') => /رصيد هذا الصنف في المخازن \S*40\S* /.test(question) && isService
    }, isService)
    await page.selectOption('#edit-prod-item-type', 'SERVICE')
    await press('حفظ التعديلات')
    await waitForValue(() => dialog().locator('[aria-busy=true]').count(), 0)
    return (await server.api<{ item_type: string }>('GET', `tenant/products/${made.id}`)).data.item_type
  }
  assert.equal(await saveAsService(false), 'FINISHED_GOODS')
  assert.equal(await saveAsService(true), 'SERVICE')
})

it('corrects wrong opening stock from the dialog of its product', async () => {
  const { data: made } = await server.api<{ id: string }>('POST', 'tenant/products', {
    name: 'زيت محركات',
    cost_price: 10,
    stock_quantity: 1000,
  })
  await page.reload()
  await rowOf('زيت محركات').getByRole('button', { name: 'تعديل' }).click()
  await dialog().getByText('تغييرها يُقيد ربحاً أو خسارة').waitFor()
  await press('تصحيح الرصيد الافتتاحي')
  await dialog().getByLabel('الكمية').fill('100')
  // Enter must not post while the cost is still wrong.
  await dialog().getByLabel('الكمية').press('Enter')
  await dialog().getByLabel('تكلفة الوحدة').fill('12')
  await press('حفظ التصحيح')
  await toast('تم تصحيح الرصيد الافتتاحي')
  const { data } = await server.api<Held>('GET', `tenant/products/${made.id}`)
  assert.deepEqual([data.stock_quantity, data.cost_price], [100, 12])
  assertBooksAgree()
  assertStockAgrees()
})

it('explains in the product list why a new fiscal year starts without stock', async () => {
  const line = page.getByText('تبدأ كل سنة مالية (المعروضة: سنة 2027) ببضاعة تُدخل')
  await waitForValue(() => page.getByText('تبدأ كل سنة مالية').count(), 0)
  makeActive(COMPANY, addYear(2027))
  await page.reload()
  await line.waitFor()
})

it("shows today's stock in a count, whatever fiscal year the company works in", async () => {
  await page.getByRole('tab', { name: 'سجل الحركات' }).click()
  await page.getByRole('button', { name: 'حركة يدوية' }).click()
  await dialog().getByLabel('المستودع').selectOption({ label: 'مخزن الفرع (WH-B)' })
  await choose('المنتج', 'كابل')
  await waitForValue(() => dialog().locator('#move-line').innerText(), 'الرصيد: 6.5 قطعة')
  await press('إلغاء')
})

it('shows a seller the ledger of the viewed fiscal year, and lets him choose another', async () => {
  const { data } = await server.api<FiscalYear[]>('GET', 'tenant/fiscal-years')
  const old = data.find(({ start_date }) => start_date === '2026-01-01')
  for (const act of ['close', 'view']) await server.api('POST', `tenant/fiscal-years/${old?.id}/${act}`)
  const seller = await openPage(`${server.url}/app#/inventory`, CLERK)
  await seller
    .locator('tbody tr', { hasText: 'كابل نحاس' })
    .getByRole('button', { name: 'حركة الصنف' })
    .click()
  await seller.getByText('إجمالي الحركات المسجلة في الفترة').waitFor()
  // He may not open moves, so there is no column for their buttons.
  await waitForValue(() => seller.locator('#ledger-rows th').last().innerText(), 'المسؤول')
  const shown = ['#ledger-from', '#ledger-to'].map((day) => seller.inputValue(day))
  assert.deepEqual(await Promise.all(shown), ['2026-01-01', '2026-12-31'])
  await seller.locator('#ledger-year').selectOption({ label: 'سنة 2027 ★' })
  await waitForValue(() => seller.inputValue('#ledger-from'), '2027-01-01')
})
