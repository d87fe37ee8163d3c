import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../../../../src/db/connections.ts'
import { insertRow } from '../../../../src/db/rows.ts'
import { recomputeStockDays } from '../../../../src/db/stockDays.ts'
import { getAccountByCode } from '../../../../src/ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../../../src/ledger/chart/template.ts'
import { insertEntry } from '../../../../src/ledger/journal/writer.ts'
import { createStockMove, type StockMoveData } from '../../../../src/stock/moves/recording.ts'
import { createWarehouse } from '../../../../src/stock/warehouses/maintenance.ts'
import { addYear } from '../../../../tests/fiscal.ts'
import { ADMIN, COMPANY, ctxOf, openPage, startServer } from '../../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../../tests/waiting.ts'

let page: Page

before(async () => {
  addYear(2026, { is_active: 1 })
  seedDefaultAccounts(COMPANY)
  const ctx = ctxOf()
  const store = createWarehouse(ctx, { name: 'المخزن' }).id
  const shop = createWarehouse(ctx, { name: 'المعرض' }).id
  for (const [id, name] of [
    ['prd_tea', 'شاي <b>'],
    ['prd_salt', 'ملح'],
  ])
    insertRow('products', { id, company_id: COMPANY, name, sku: id, unit: 'kg', cost_price: 3 })
  const move = (type: string, quantity: number, date: string, more: StockMoveData = {}) =>
    createStockMove(ctx, { type, quantity, date, productId: 'prd_tea', warehouseId: store, ...more })
  move('IN', 1250, '2026-01-10')
  move('OUT', 250, '2026-02-10')
  move('TRANSFER', 400, '2026-03-10', { destinationWarehouseId: shop })
  move('IN', 10, '2026-04-10', { productId: 'prd_salt' })
  const server = await startServer()
  page = await openPage(`${server.url}/app#/inventory`, ADMIN)
  await page.getByRole('tab', { name: 'تقرير حركة وأرصدة المستودعات' }).click()
})

const rows = () => page.locator('tbody tr')
const apply = () => page.getByRole('button', { name: 'عرض التقرير' }).click()
const card = (label: string) => page.locator('.figure-card', { hasText: label }).locator('.figure-value')

it('shows all moves with the running balance, and the difference to the ledger', async () => {
  await rows().nth(3).waitFor()
  const quantities = await page.locator('tbody td:nth-child(5)').allInnerTexts()
  assert.deepEqual(quantities, ['+1,250', '-250', '400', '+10'])
  await waitForValue(() => card('رصيد آخر المدة').innerText(), '1,010')
  await page.getByText('يوجد فارق تسوية بين المخزون التشغيلي والحساب المالي').waitFor()
  await waitForValue(() => page.locator('.verdict-totals').innerText(), /فارق التسوية:\s*EGP\s3,030\.00/)
  await rows().first().getByRole('button', { name: 'عرض' }).click()
  await page.getByRole('dialog').getByText('شاي <b>').first().waitFor()
  await page.keyboard.press('Escape')
})

it('keeps the filters after a refresh until they are reset', async () => {
  await page.getByLabel('المستودع / الفرع').selectOption({ index: 2 })
  await apply()
  await page.getByText('تحويل وارد من المخزن').waitFor()
  await waitForValue(() => rows().count(), 1)
  await page.getByLabel('من تاريخ:').fill('2026-03-11')
  await apply()
  await page.getByText('لا توجد حركات مسجلة للفترة والمستودع المحدد').waitFor()
  await waitForValue(() => card('رصيد أول المدة').innerText(), '400')

  await page.getByRole('button', { name: 'إعادة تعيين الفلاتر' }).click()
  await rows().nth(3).waitFor()
  await waitForValue(() => page.getByLabel('من تاريخ:').inputValue(), '2026-01-01')
  const product = page.getByLabel('الصنف / المنتج')
  await product.fill('ملح')
  await page.getByRole('option', { name: 'ملح' }).click()
  await apply()
  await page.waitForFunction(() => document.querySelectorAll('tbody tr').length === 1)
  const answered = page.waitForResponse(/warehouse-movements/)
  await page.evaluate(() => globalThis.erpModules?.refreshActiveModule?.())
  assert.match((await answered).url(), /productId=prd_salt/)
  await waitForValue(() => product.inputValue(), 'ملح')
})

const print = async (): Promise<string> =>
  page.evaluate(async () => {
    const printed = Promise.withResolvers<string>()
    const printHtml = async (text: string) => {
      printed.resolve(text)
      return { success: true }
    }
    Object.assign(globalThis, { zorozirerIdazere: { printHtml } })
    document.querySelector<HTMLElement>('[aria-label="معاينة وطباعة التقرير (PDF)"]')?.click()
    return printed.promise
  })

it('prints the shown report, and mentions the ledger only if it agrees', async () => {
  await page.getByRole('button', { name: 'إعادة تعيين الفلاتر' }).click()
  await rows().nth(3).waitFor()
  const paper = await print()
  const other = await page.context().newPage()
  await other.setContent(paper)
  const text = await other.locator('body').innerText()
  await other.close()
  for (const part of [
    'كافة المستودعات والفروع (شامل)',
    'من تاريخ 2026-01-01 إلى تاريخ 2026-12-31',
    'شاي <b>',
    'فارق تسوية:',
  ])
    assert.ok(text.includes(part), `${part} is missing in ${text}`)
  assert.ok(!text.includes('مطابق للأستاذ العام'))

  const accountOf = (code: string) => getAccountByCode(COMPANY, code)?.id ?? ''
  const opening = { date: '2026-05-01', entry_number: 'JE-1', description: '', reference_type: 'OPENING' }
  insertEntry({ ...opening, company_id: COMPANY, created_by: null }, [
    { account_id: accountOf('123000'), debit: 3030 },
    { account_id: accountOf('211000'), credit: 3030 },
  ])
  // The shown dates do not affect the comparison.
  await page.getByLabel('إلى تاريخ:').fill('2026-01-15')
  await apply()
  await page.getByText('مطابق تماماً مع الأستاذ العام').waitFor()
  assert.ok((await print()).includes('— مطابق للأستاذ العام (123)'))
})

it('loads the moves of a long report while scrolling, and prints all of them', async () => {
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 5000)
     INSERT INTO stock_moves (id, company_id, move_number, product_id, type, quantity, stock_change, move_date, fiscal_year_id)
     SELECT 'busy_' || i, ?, 'B-' || i, 'prd_tea', 'IN', 1, 1, DATE('2026-01-01', (i / 20) || ' days'),
       (SELECT id FROM fiscal_years WHERE company_id = ?) FROM n`,
    COMPANY,
    COMPANY,
  )
  recomputeStockDays(db)
  let sent = 0
  await page.route(/warehouse-movements/, async (route) => {
    const response = await route.fetch()
    const moves = (await response.text()).split('"move_number"').length - 1
    sent += moves
    await route.fulfill({ response })
  })
  await page.getByRole('button', { name: 'إعادة تعيين الفلاتر' }).click()
  await waitForValue(() => card('رصيد آخر المدة').innerText(), '6,010')
  const olderRows = page.getByText('جارٍ تحميل باقي السجلات...')
  await olderRows.waitFor({ state: 'attached' })
  await waitUntil(() => sent > 0)
  assert.ok(sent < 1000, `${sent} moves were loaded.`)

  await page.locator('#movement-rows tbody').nth(1).waitFor({ state: 'attached' })
  await waitUntil(async () => {
    // A slow server sends fewer moves at a time.
    await olderRows.evaluateAll(([marker]) => marker?.scrollIntoView())
    return sent > 3000
  })
  const paper = await print()
  assert.equal(paper.match(/B-\d+/g)?.length, 5000)
})
