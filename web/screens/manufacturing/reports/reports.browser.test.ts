import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { before, describe, it } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { insertRow } from '../../../../src/db/rows.ts'
import { issueMaterialsToProduction } from '../../../../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../../../../src/manufacturing/orders/lifecycle.ts'
import { ADMIN, COMPANY, ctxOf, openPage, startServer, type TestServer } from '../../../../tests/harness.ts'
import { waitForValue } from '../../../../tests/waiting.ts'
import { addBill, addOrder, BAG, FLOUR, stockUp } from '../../../../tests/workshop.ts'

let server: TestServer
let page: Page

before(async () => {
  const ctx = ctxOf()
  for (const product of [FLOUR, BAG]) stockUp(product, 100)
  const bread = addBill({ name: `خبز "الدار" <b>` })
  addOrder(bread, 10)
  issueMaterialsToProduction(ctx, releaseProductionOrder(ctx, addOrder(bread, 20).id).id, {})
  // More rows than the page renders at once.
  for (let i = 0; i < 150; i++) addOrder(bread, 1)
  insertRow('warehouses', { id: 'wh_new', company_id: COMPANY, code: 'W-9', name: 'الجديد', is_active: 1 })
  server = await startServer()
  page = await openPage(`${server.url}/app#/reports/manufacturing`, ADMIN)
  await waitForReport('1. ')
})

const REPORTS = '**/manufacturing-reports/'
const rows = () => page.locator('.table-container tbody tr:not(.table-gap)')
const card = (label: string) => page.locator('.figure-card', { has: page.getByText(label, { exact: true }) })
const choose = (id: string, value: string) => page.selectOption(`#mfg-${id}`, value)

/** Waits until the selected report is loaded. */
async function waitForReport(title: string): Promise<void> {
  await page.locator('#mfg-report-selector option:checked', { hasText: title }).waitFor({ state: 'attached' })
  await page.locator('#mfg-report-content .figures').waitFor()
}

describe('the page of manufacturing reports', () => {
  it('shows orders with links, and searches them', async () => {
    await card('إجمالي أوامر التشغيل').getByText('152').waitFor()
    await rows().first().getByRole('button', { name: /^PRD-/ }).click()
    await page.getByRole('dialog').getByText(/PRD-/).first().waitFor()
    await page.keyboard.press('Escape')

    await page.fill('#mfg-filter-search', 'لا يوجد "<i>"')
    await page.getByText('لا توجد نتائج مطابقة للبحث عن "لا يوجد "<i>""').waitFor()
    await card('إجمالي أوامر التشغيل').getByText('0', { exact: true }).waitFor()
    await page.getByRole('button', { name: 'مسح كلمة البحث وعرض كل السجلات' }).click()
    await rows().first().waitFor()
    await waitForValue(() => page.inputValue('#mfg-filter-search'), '')
  })

  it('searches categories and products, and limits the products to the selected category', async () => {
    const field = page.locator('#mfg-filter-prod')
    const list = page.locator('#mfg-filter-prod-list')
    const names = () => list.locator('.picker-name').allTextContents()
    const search = async (text: string) => {
      await field.fill(text)
      await list.filter({ hasNotText: 'جاري البحث...' }).waitFor()
    }
    const find = async (text: string, name: string) => {
      const answered = page.waitForResponse(`${REPORTS}**`)
      await search(text)
      await field.press('Enter')
      await answered
      await waitForValue(() => field.inputValue(), name)
    }
    await field.click()
    await waitForValue(async () => (await names()).includes(FLOUR), true)
    await find('تعبئه وتغليف', 'تعبئة وتغليف')
    await field.click()
    await waitForValue(async () => (await names())[0], BAG)
    await waitForValue(async () => (await names()).includes(FLOUR), false)
    await find(BAG, BAG)
    // A warehouse that never held the product removes it from the filters.
    await choose('filter-wh', 'wh_new')
    await page.getByText('لا توجد بيانات مسجلة في هذا التقرير').waitFor()
    await waitForValue(() => field.inputValue(), 'تعبئة وتغليف')
    await page.getByRole('button', { name: 'إعادة ضبط الفلاتر' }).click()
    await rows().first().waitFor()
    await waitForValue(() => field.inputValue(), '')
    await waitForValue(() => page.inputValue('#mfg-filter-wh'), '')
    await find(FLOUR, FLOUR)
    const answered = page.waitForResponse(`${REPORTS}**`)
    await field.fill('')
    await field.blur()
    assert.ok(!(await answered).url().includes('productId'))
  })

  it('ignores the response for earlier filters', async () => {
    await page.route(`${REPORTS}*status=DRAFT*`, () => {})
    const ended = page.waitForEvent('requestfailed', (request) => request.url().includes('status=DRAFT'))
    await choose('filter-status', 'DRAFT')
    await choose('filter-status', 'IN_PROGRESS')
    await card('إجمالي أوامر التشغيل').getByText('1', { exact: true }).waitFor()
    await ended
    await page.evaluate(() => new Promise(requestAnimationFrame))
    await waitForValue(() => rows().count(), 1)
    await choose('filter-status', 'ALL')
    await waitForReport('1. ')
  })

  it('prints all rows, and exports the loaded report after the next one fails', async () => {
    const [paper] = await Promise.all([
      page.waitForEvent('popup'),
      page.getByRole('button', { name: 'طباعة ومعاينة PDF' }).click(),
    ])
    await paper.locator('tbody tr').nth(151).waitFor({ state: 'attached' })
    await paper.getByText('من تاريخ: 2026-01-01 | إلى تاريخ: 2026-12-31').waitFor()
    await paper.close()

    await page.route(`${REPORTS}wip_report*`, (route) => route.fulfill({ status: 500, body: '-' }))
    await choose('report-selector', 'wip_report')
    await page.getByText('فشل تحميل التقرير (500)').waitFor()
    const [download] = await Promise.all([
      page.waitForEvent('download'),
      page.getByRole('button', { name: 'تصدير إكسل' }).click(),
    ])
    assert.match(download.suggestedFilename(), /^production_order_register_\d{4}-\d\d-\d\d\.xlsx$/)
    const file = unzipSync(readFileSync(await download.path()))
    const texts = strFromU8(file['xl/sharedStrings.xml'] as Uint8Array)
    for (const text of ['سجل أوامر التشغيل ومتابعة الحالات', 'رصيد WIP', 'IN_PROGRESS'])
      assert.ok(texts.includes(text), text)
    await page.unroute(`${REPORTS}wip_report*`)
    await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
    await page.getByText('متطابق تماماً ✓ (0.00)').waitFor()
  })

  it('shows no links to orders if the user may only read reports', async () => {
    const role = { name: 'مراجع', permissions: ['accounting.report.view'] }
    const { id: roleId } = (await server.api<{ id: string }>('POST', 'tenant/roles', role)).data
    const user = { name: 'منى', username: 'mona', password: '123456', roleId }
    const { id } = (await server.api<{ id: string }>('POST', 'tenant/users', user)).data
    const auditor = await openPage(`${server.url}/app#/reports/manufacturing`, id)
    await auditor.getByRole('cell', { name: /^PRD-/ }).first().waitFor()
    await waitForValue(() => auditor.locator('.table-container button').count(), 0)
  })

  it('shows a message if there is nothing to export, and the refusal of the server', async () => {
    const refusal = { success: false, message: 'انتهت صلاحيتك منذ قليل.' }
    const clerk = await openPage(`${server.url}/locales/ar.json`, ADMIN)
    await clerk.route(`${REPORTS}*`, (route) => route.fulfill({ status: 403, json: refusal }))
    await clerk.goto(`${server.url}/app#/reports/manufacturing`)
    await clerk.getByText(refusal.message).waitFor()
    const said = new Promise((resolve) => {
      clerk.once('dialog', async (dialog) => {
        resolve(dialog.message())
        await dialog.accept()
      })
    })
    await clerk.getByRole('button', { name: 'تصدير إكسل' }).click()
    assert.equal(await said, 'لا توجد بيانات متاحة للتصدير في هذا التقرير')
  })
})
