import assert from 'node:assert/strict'
import { it } from 'node:test'
import { readMoves, type StockMove } from '../../../src/stock/reading.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { ADMIN, COMPANY, openPage, startServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'

const LAST_DAY = '2026-12-31'

stockUp(FLOUR, 8)
stockUp(BAG, 30)
const { id } = addOrder(addBill(), 10, { startDate: LAST_DAY })
const server = await startServer()
await server.api('POST', `tenant/fiscal-years/${addYear(2027)}/generate-periods`)
await server.api('POST', 'tenant/fiscal-years/fy_2027/set-active')
const released = await server.api('POST', `tenant/production-orders/${id}/release`)
assert.ok(released.success, released.message)

it('production and a transfer can be dated to 31 December on 2 January', async () => {
  const page = await openPage(`${server.url}/app#/manufacturing/orders`, ADMIN, '2027-01-02T08:00:00Z')
  const dialog = page.getByRole('dialog')
  const date = dialog.locator('#date')
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click()
  const isPosted = () => dialog.waitFor({ state: 'detached' })
  const order = page.locator('tbody tr', { hasText: 'PRD-' })

  await order.getByRole('button', { name: 'صرف الخامات' }).click()
  await waitForValue(() => date.inputValue(), '2027-01-02')
  const available = dialog.locator('#available-1')
  await waitForValue(
    () => available.innerText(),
    '0 كيلو جرام',
    'Flour of the old year is available in the new one.',
  )
  await date.fill(LAST_DAY)
  await waitForValue(() => available.innerText(), '8 كيلو جرام')
  await press('تأكيد صرف الخامات')
  await isPosted()

  await order.getByRole('button', { name: 'تفاصيل' }).click()
  await press('إرجاع خامات')
  await dialog.locator('#issue-1').fill('1')
  await date.fill(LAST_DAY)
  await press('تأكيد إرجاع الخامات')
  await isPosted()

  await order.getByRole('button', { name: 'استلام' }).click()
  await date.fill(LAST_DAY)
  await press('تأكيد استلام المنتج التام وإيداعه بالمستودع')
  await isPosted()

  await order.getByRole('button', { name: 'تفاصيل' }).click()
  await press('عكس الاستلام')
  await dialog.locator('#quantity').fill('7')
  await date.fill(LAST_DAY)
  await press('تأكيد عكس الاستلام')
  await isPosted()

  await order.getByRole('button', { name: 'تفاصيل' }).click()
  await press('إقفال الأمر')
  await date.fill('2026-12-30')
  await press('تأكيد الإقفال')
  await dialog.getByText(`لا يُقفل الأمر قبل آخر استلام لمنتجه (${LAST_DAY})`).waitFor()
  await date.fill(LAST_DAY)
  await press('تأكيد الإقفال')
  await isPosted()

  await page.goto(`${server.url}/app#/inventory/warehouses`)
  await page.getByRole('button', { name: 'تحويل' }).first().click()
  await dialog.locator('#fromWarehouseId').selectOption(SHOP)
  await dialog.locator('#toWarehouseId').selectOption(STORE)
  await dialog.getByRole('combobox', { name: 'الصنف' }).fill(BREAD)
  await page.keyboard.press('Enter')
  const loaves = dialog.locator('tbody tr td:nth-child(3) b')
  await waitForValue(() => loaves.innerText(), '0')
  await date.fill(LAST_DAY)
  await waitForValue(() => loaves.innerText(), '7')
  await press('تنفيذ التحويل بين المستودعات')
  await isPosted()

  const moves = readMoves<StockMove & { move_date: string }>(COMPANY, {
    sql: "sm.reference_type <> 'MANUAL'",
    params: [],
  })
  assert.deepEqual(
    moves.map(({ type, product_id, quantity, move_date }) => [type, product_id, quantity, move_date]),
    [
      ['OUT', BAG, 10, LAST_DAY],
      ['OUT', FLOUR, 5, LAST_DAY],
      ['IN', FLOUR, 1, LAST_DAY],
      ['IN', BREAD, 8, LAST_DAY],
      ['OUT', BREAD, 8, LAST_DAY],
      ['IN', BREAD, 7, LAST_DAY],
      ['TRANSFER', BREAD, 1, LAST_DAY],
    ],
  )
  assertBooksAgree()
  assertStockAgrees()
})
