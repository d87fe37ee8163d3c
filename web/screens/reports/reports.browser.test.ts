import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { before, it } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import type { Page } from 'playwright-core'
import type { IncomeStatement } from '../../../src/reports/types.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  const { data } = await server.api<{ id: string }>('POST', 'tenant/customers', { name: 'مؤسسة الأمل' })
  const items = [{ description: 'خدمة', quantity: 1, unit_price: 1000, tax_rate: 14 }]
  const body = { customer_id: data.id, invoice_date: '2026-03-15', items, auto_post: true }
  assert.ok((await server.api('POST', 'tenant/sales-invoices', body)).success)
  page = await openPage(`${server.url}/app#/reports`, ADMIN)
})

const dialog = () => page.getByRole('dialog')
const tab = (name: string | RegExp) => page.getByRole('tab', { name }).click()

it('opens the entries behind a line of a statement, and returns to that line', async () => {
  const line = page.locator('tr', { hasText: '1. إجمالي المبيعات' })
  await line.getByRole('button', { name: /كشف/ }).click()
  const account = dialog().locator('tbody tr', { hasText: '411000' }).first()
  await account.getByRole('button', { name: 'كشف أستاذ' }).click()
  await page.getByText('تم الانتقال من تقرير قائمة الدخل').waitFor()
  await page.locator('tbody tr', { hasText: 'JE-SALES' }).first().waitFor()
  await page.getByRole('button', { name: /العودة إلى/ }).click()
  await dialog().getByText('استعراض الحسابات التفصيلية المساهمة').waitFor()
  await dialog().getByRole('button', { name: 'إغلاق النافذة' }).click()
})

it('mentions drafts in the workbook, which can be created offline', async () => {
  await page.getByLabel('تضمين المسودات').check()
  await page.getByRole('button', { name: 'تطبيق' }).click()
  await page.waitForFunction(
    () => (globalThis.erpModules?._currentIncomeStatement as IncomeStatement | null)?.filters.includeDrafts,
  )
  await page.context().setOffline(true)
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'تصدير إكسل' }).click(),
  ])
  await page.context().setOffline(false)
  const file = unzipSync(readFileSync(await download.path()))
  assert.match(strFromU8(file['xl/sharedStrings.xml'] as Uint8Array), /غير مرحلة \(مسودات\)/)
})

it('leaves a report without asking about changed filters', async () => {
  await page.getByLabel('من:').fill('2026-02-01')
  await page.evaluate(() => {
    location.hash = '#/sales'
  })
  await page.getByRole('tab', { name: 'سجل العملاء' }).waitFor()
  await page.goBack()
  await page.getByText('قائمة الدخل والأرباح والخسائر (Income Statement)').waitFor()
})

it('shows the other reports, and assigns an account to another line', async () => {
  await tab(/الميزانية العمومية/)
  await page.getByText('مجموع المركز المالي:').waitFor()
  await tab(/تقرير المبيعات/)
  await page.locator('#sales-report-rows tr', { hasText: 'مؤسسة الأمل' }).getByText('مدين').waitFor()
  // The test data contains sales without invoices.
  await page.getByText('ملخص تدقيق ومطابقة أرصدة المبيعات والعملاء').waitFor()
  await tab(/تصنيف وخرائط/)
  await page.fill('#map-search', 'خصم مسموح')
  await page.locator('#map-rows').getByRole('button', { name: 'تعديل' }).first().click()
  await page.fill('#line_item', 'خصومات')
  await dialog().getByRole('button', { name: 'حفظ وتحديث الخريطة' }).click()
  await page.getByText('تم تحديث تصنيف الحساب في القوائم المالية بنجاح.').waitFor()
  await page.fill('#map-search', 'خصومات')
  await page.locator('#map-rows').getByText('خصومات', { exact: true }).first().waitFor()
})

it('marks old figures while new ones load, and cancels requests of reports that were left', async () => {
  await page.goto(`${server.url}/app#/reports`)
  await page.reload()
  await page.getByRole('tab', { name: /قائمة الدخل/ }).click()
  await page.locator('.statement, .table-wrap').first().waitFor()
  const ended: string[] = []
  const reportIn = (url: string) => /tenant\/reports\/([\w-]+)/.exec(url)?.[1]
  page.on('requestfailed', (request) => ended.push(reportIn(request.url()) ?? ''))
  // None of these requests is answered, and a browser opens only six connections per server.
  await page.route('**/api/tenant/reports/**', () => {})
  const asks = (report: string, act: () => Promise<void>) =>
    Promise.all([page.waitForRequest((request) => reportIn(request.url()) === report), act()])
  await page.getByLabel('من:').fill('2026-03-01')
  await asks('income-statement', () => page.getByRole('button', { name: 'تطبيق' }).click())
  await page.locator('[data-waits]').waitFor()
  await page.getByLabel('من:').fill('2026-04-01')
  await asks('income-statement', () => page.getByRole('button', { name: 'تطبيق' }).click())
  await asks('balance-sheet', () => tab(/الميزانية العمومية/))
  await asks('sales-customers', () => tab(/تقرير المبيعات/))
  await asks('account-mappings', () => tab(/تصنيف وخرائط/))
  await page.evaluate(() => {
    location.hash = '#/settings/company'
  })
  const left = [
    'income-statement',
    'income-statement',
    'balance-sheet',
    'sales-customers',
    'account-mappings',
  ]
  await waitForValue(() => ended.filter(Boolean), left)
  await waitForValue(() => page.locator('.toast').count(), 0)
})
