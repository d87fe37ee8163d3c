import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page, Route } from 'playwright-core'
import { db } from '../../../src/db/connections.ts'
import { insertRow } from '../../../src/db/rows.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ADMIN, COMPANY, openPage, startServer } from '../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../tests/waiting.ts'

declare const erpModules: { refreshActiveModule(): Promise<void> }
declare const printed: string[]
declare function closeModal(force: boolean): boolean

/** Shows the list of sales invoices. Lower numbers are older. */
let page: Page

before(async () => {
  clearCalendar()
  addYear(2026, { is_active: 1 })
  db.transaction(() => {
    for (let i = 0; i < 1500; i++)
      insertRow('sales_invoices', {
        id: `sinv_${i}`,
        company_id: COMPANY,
        invoice_number: `INV-${String(i).padStart(4, '0')}`,
        invoice_date: new Date(Date.UTC(2026, 0, 1 + i / 5)).toISOString().slice(0, 10),
        total_amount: i === 3 ? 9999 : 1,
        status: 'POSTED',
      })
  })
  const server = await startServer()
  page = await openPage(`${server.url}/app#/sales`, ADMIN)
  await countIs('إجمالي: 1500')
})

const countIs = (text: string) =>
  page.waitForFunction((text) => document.querySelector('[id^=count-badge]')?.textContent === text, text)
const firstNumber = () => page.locator('.list tbody td:first-child').first().textContent()
const search = (text: string) => page.locator('.list input[type=search]').fill(text)

/** Opens the list again, which then has only its latest rows. */
async function reopenList(): Promise<void> {
  await page.getByRole('tab', { name: 'مردودات المبيعات' }).click()
  await page.locator('#count-badge-sales_invoices').waitFor({ state: 'detached' })
  await page.getByRole('tab', { name: 'فواتير المبيعات' }).click()
  await countIs('إجمالي: 1500')
}

/** Passes requests for older rows to `see`. */
const onOlderRows = (see: (route: Route) => unknown) =>
  page.route('**/tenant/sales-invoices', (route) => {
    const { 'x-list-part': part = 'totals' } = route.request().headers()
    return part === 'totals' ? route.continue() : see(route)
  })

it('loads older rows when the user scrolls to the end', async () => {
  await waitForValue(firstNumber, 'INV-1499')
  const list = page.locator('.list .table-wrap')
  await page.waitForFunction(() => document.querySelectorAll('.list tbody').length > 3)
  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
  await page.waitForFunction(() => document.querySelectorAll('.list tbody').length === 15)
  await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
  await page.getByText('INV-0000').waitFor()
  await list.evaluate((element) => element.scrollTo(0, 0))
})

it('keeps the position to which the user scrolls during a refresh', async () => {
  const list = page.locator('.list .table-wrap')
  const scrollTo = (top: number) =>
    list.evaluate(async (element, top) => {
      element.scrollTo(0, top)
      // The scroll event fires with the next frame.
      await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))
    }, top)
  await scrollTo(2000)
  const held: Route[] = []
  await page.route('**/tenant/sales-invoices', (route) => void held.push(route))
  const refreshed = page.evaluate(() => erpModules.refreshActiveModule())
  await waitUntil(() => held.length > 0)
  await scrollTo(400)
  await page.unroute('**/tenant/sales-invoices')
  for (const route of held) await route.continue()
  await refreshed
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  assert.equal(await list.evaluate(({ scrollTop }) => scrollTop), 400)
  await scrollTo(0)
})

/** The number of elements whose styles the browser recalculated during an action. */
async function countRestyled(act: () => Promise<unknown>): Promise<number> {
  const browser = await page.context().newCDPSession(page)
  let count = 0
  browser.on('Tracing.dataCollected', ({ value }) => {
    for (const { args } of value as { args?: { elementCount?: number } }[]) count += args?.elementCount ?? 0
  })
  const traceConfig = { includedCategories: ['devtools.timeline'] }
  await browser.send('Tracing.start', { traceConfig, transferMode: 'ReportEvents' })
  await act()
  const completed = new Promise<void>((resolve) => browser.once('Tracing.tracingComplete', () => resolve()))
  await browser.send('Tracing.end')
  await completed
  return count
}

it('opens a dialog without restyling the long list behind it', async () => {
  const rows = await page.locator('.list tr').count()
  const dialog = page.locator('.modal-content')
  const count = await countRestyled(async () => {
    await page.getByRole('button', { name: 'إضافة عميل جديد' }).click()
    await dialog.locator('input').first().fill('عميل')
    await page.evaluate(() => closeModal(true))
    await dialog.waitFor({ state: 'detached' })
  })
  assert.ok(
    count > 20 && count < 4 * rows,
    `${count} elements were restyled with ${rows} rows behind the dialog.`,
  )
})

it('searches all rows, even if the text changes while they load or an answer is lost', async () => {
  await reopenList()
  await onOlderRows((route) => route.abort())
  await search('INV-00')
  await page.getByRole('button', { name: 'إعادة المحاولة' }).waitFor()
  await page.unroute('**/tenant/sales-invoices')

  const held: Route[] = []
  await onOlderRows((route) => held.push(route))
  await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
  await page.getByText('جارٍ البحث في كل السجلات...').waitFor()
  await search('INV-0003')
  for (const route of held) await route.continue()
  await page.unroute('**/tenant/sales-invoices')
  await countIs('نتائج البحث: 1 من أصل 1500')

  // Another workstation changes the row that was found.
  db.run("UPDATE sales_invoices SET invoice_number = 'INV-0003-B' WHERE id = 'sinv_3'")
  await page.evaluate(() => erpModules.refreshActiveModule())
  await waitForValue(firstNumber, 'INV-0003-B')
  await search('')
})

it('ignores a search for blanks, also after a reload', async () => {
  await search('  ')
  await countIs('إجمالي: 1500')
  await page.reload()
  await countIs('إجمالي: 1500')
  await search('')
})

it('sorts and prints all rows, not only the loaded ones', async () => {
  // Since the last reload, only the latest rows are loaded.
  await page.selectOption('#sort-select-sales_invoices', 'total_amount')
  await page.waitForFunction(() => document.querySelector('.list tbody td')?.textContent === 'INV-0003-B')
  await page.selectOption('#sort-select-sales_invoices', 'invoice_date')

  await reopenList()
  await page.evaluate(() => {
    const printHtml = async (text: string) => {
      printed.push(text)
      return { success: true }
    }
    Object.assign(globalThis, { printed: [], zorozirerIdazere: { printHtml } })
  })
  await page.getByRole('button', { name: 'طباعة', exact: true }).first().click()
  await page.waitForFunction(() => printed.length === 1)
  const count = await page.evaluate(() => printed[0]?.match(/<td class="print-ordinal">\d/g)?.length)
  assert.equal(count, 1500)
  await countIs('إجمالي: 1500')
})

it('restores the scroll position after returning from another tab or screen', async () => {
  const list = page.locator('.list .table-wrap')
  const row = list.locator('tr', { hasText: 'INV-0100' })
  const place = async () => Math.round((await row.boundingBox())?.y ?? 0)
  await list.evaluate((element) => element.scrollTo(0, 0.93 * element.scrollHeight))
  await row.waitFor()
  await row.scrollIntoViewIfNeeded()
  const before = await place()
  await page.getByRole('tab', { name: 'مردودات المبيعات' }).click()
  await list.waitFor({ state: 'detached' })
  await page.evaluate(() => location.assign('#/purchasing'))
  await page.getByRole('tab', { name: 'سجل الموردين' }).waitFor()
  await page.evaluate(() => location.assign('#/sales/invoices'))
  await waitForValue(place, before)

  // A new search starts at the top.
  await search('INV-0')
  await waitForValue(() => list.evaluate(({ scrollTop }) => scrollTop), 0)
})

it('keeps the visible rows in place when others are added above them', async () => {
  await search('')
  await reopenList()
  const list = page.locator('.list .table-wrap')
  await list.evaluate((element) => element.scrollTo(0, 2000))
  const row = list.locator('tr', { hasText: 'INV-1450' })
  const place = async () => Math.round((await row.boundingBox())?.y ?? 0)
  await row.waitFor()
  const before = await place()
  for (const number of ['INV-1501', 'INV-1502', 'INV-1503'])
    insertRow('sales_invoices', {
      id: number,
      company_id: COMPANY,
      invoice_number: number,
      invoice_date: '2026-12-30',
      status: 'POSTED',
    })
  await page.evaluate(() => erpModules.refreshActiveModule())
  await countIs('إجمالي: 1503')
  await waitForValue(place, before)
})
