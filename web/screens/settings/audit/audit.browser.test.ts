import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { before, it } from 'node:test'
import type { Page, Route } from 'playwright-core'
import { logAudit } from '../../../../src/audit/recorder.ts'
import { db } from '../../../../src/db/connections.ts'
import { insertRow } from '../../../../src/db/rows.ts'
import { ADMIN, CLERK, COMPANY, openPage, startServer, type TestServer } from '../../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../../tests/waiting.ts'

const FORMULA = '=HYPERLINK("http://x.test","افتح")'
const MARKUP = '"><img src=x onerror="document.title=1">, <b>شركة</b>'

declare const currentCompany: { timezone: string }

let server: TestServer
let page: Page

before(async () => {
  server = await startServer()
  db.run('DELETE FROM audit_logs')
  const { data } = await server.api<{ id: string }>('POST', 'tenant/customers', { name: MARKUP })
  await server.api('PUT', `tenant/customers/${data.id}`, { address: MARKUP, phone: '+20 100' })
  const voucher = { entityType: 'PaymentVoucher', entityId: 'pmt_1', businessCode: '+REC-1' }
  const byClerk = { companyId: COMPANY, userId: CLERK, userName: FORMULA }
  const newValues = { status: 'VOID' }
  logAudit({ ...byClerk, action: 'VOID_PAYMENT_VOUCHER', module: 'SALES', ...voucher, newValues })
  logAudit({ ...byClerk, action: 'MANAGER_AUTH_FAILED', module: 'SECURITY' })
  page = await openPage(`${server.url}/app#/settings/audit`, ADMIN)
})

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const count = (text: string) => page.locator('#audit-count', { hasText: text }).waitFor()
const search = (text: string) => page.getByRole('searchbox').fill(text)

/** The cells of a CSV file with all fields quoted. */
const readCsv = (text: string): string[][] =>
  text
    .slice(1, -2)
    .split(/\r\n(?=")/)
    .map((line) =>
      [...line.matchAll(/"((?:[^"]|"")*)"(?:,|$)/g)].map(([, cell = '']) => cell.replaceAll('""', '"')),
    )

async function exported(): Promise<{ name: string; rows: string[][] }> {
  const [file] = await Promise.all([page.waitForEvent('download'), press('تصدير Excel')])
  return { name: file.suggestedFilename(), rows: readCsv(await readFile(await file.path(), 'utf8')) }
}

it('exports the audit log as shown, and lets no name in it become a formula or markup', async () => {
  await count('4 عملية مسجلة')
  const { name, rows } = await exported()
  assert.match(name, /^سجل_التدقيق_والرقابة_\d{4}-\d\d-\d\d\.csv$/)
  assert.deepEqual(
    rows.map((row) => row.length),
    [9, 9, 9, 9, 9],
  )
  const [headers, failure = [], voided = [], changed = []] = rows
  assert.deepEqual(headers?.slice(0, 2), ['التاريخ والوقت', 'المستخدم المنفذ'])
  assert.deepEqual([failure[1], failure[7]], [`'${FORMULA}`, 'فشلت'])
  assert.deepEqual([voided[4], voided[6]], ['إلغاء سند مالي', 'سند مالي (+REC-1)'])
  assert.equal(changed[6], `عميل (${MARKUP})`)
  const shownTime = await page.locator('#audit-rows tr').nth(2).locator('td').first().innerText()
  assert.equal(changed[0], shownTime.split(/\s*\n\s*/).join(' — '))

  await search('POST')
  await page.getByText('لا توجد سجلات تدقيق مطابقة للمحددات').waitFor()
  await press('تصدير Excel')
  await page.locator('.toast', { hasText: 'لا توجد سجلات تدقيق لتصديرها.' }).waitFor()

  // Search ignores spaces around the text and spelling variants of Arabic letters.
  await search(' الغاء ')
  await count('1 من 4 عملية')
  assert.deepEqual((await exported()).rows, [headers, voided])
  await press('إعادة ضبط')
  await page.getByLabel('جميع وحدات النظام').selectOption('المبيعات والعملاء')
  await page.getByLabel('جميع العمليات').selectOption('إضافة عميل')
  await count('1 من 4 عملية')

  const [paper] = await Promise.all([page.waitForEvent('popup'), press('طباعة')])
  await paper.locator('tbody tr').waitFor()
  await waitForValue(() => paper.locator('tbody tr').count(), 1)
  await waitForValue(() => paper.locator('tbody').innerText(), /<b>شركة<\/b>/)
  await paper.close()
  await waitForValue(() => page.locator('img[src=x]').count(), 0)
})

it('shows all changes of an entry', async () => {
  await press('إعادة ضبط')
  const open = (act: string) => page.locator('#audit-rows tr', { hasText: act }).getByRole('button').click()
  const dialog = page.getByRole('dialog')
  await open('تعديل عميل')
  await dialog.getByText('القيمة السابقة').waitFor()
  await dialog.getByRole('row', { name: 'الهاتف لا توجد قيمة سابقة +20 100' }).waitFor()
  await dialog.getByRole('cell', { name: MARKUP }).waitFor()
  await page.keyboard.press('Escape')

  // An old value that was not recorded is shown as unknown, not as empty.
  await open('إلغاء سند مالي')
  await dialog.getByRole('cell', { name: 'غير مسجلة' }).waitFor()
  await page.keyboard.press('Escape')

  await open('فشل التحقق')
  await dialog.getByText('لا توجد فروق تفصيلية').waitFor()
  await dialog.getByText('المعلومات الفنية والتشخيصية').click()
  // The IP address was not recorded, so it is shown as missing.
  await waitForValue(
    () => dialog.locator('details').innerText(),
    /عنوان الشبكة \(IP\)\s+-\s+الرمز الإجرائي\s+MANAGER_AUTH_FAILED/,
  )
  await press('إغلاق النافذة')
})

const moveCompany = (zone: string) =>
  page.evaluate((timezone) => {
    currentCompany.timezone = timezone
  }, zone)

it("names the exported file by the date in the company's time zone", async () => {
  // It is already the morning of the 15th in London.
  await moveCompany('Pacific/Honolulu')
  assert.match((await exported()).name, /_2026-03-14\.csv$/)
  await moveCompany('Africa/Cairo')
})

it('keeps the search while new entries arrive', async () => {
  await search('فشل')
  await count('1 من 4 عملية')
  // The same event refreshes the notifications and the screen.
  const bell = page.waitForResponse(/notifications/)
  await server.api('PUT', 'tenant/settings', { default_tax_rate: '10' })
  await bell
  await press('إعادة ضبط')
  await count('5 عملية مسجلة')
})

it('finds, exports and prints old entries like the latest ones', async () => {
  const act = { company_id: COMPANY, user_name: 'مراجع', action: 'UPDATE_CUSTOMER', module: 'SALES' }
  db.transaction(() => {
    for (let i = 0; i < 1000; i++)
      insertRow('audit_logs', {
        ...act,
        id: `old_${i}`,
        entity_name: `عميل ${i}`,
        entity_type: 'Customer',
        entity_id: `gone_${i}`,
        created_at: new Date(Date.UTC(2025, 0, 1) + i * 60_000).toISOString(),
      })
    db.run("UPDATE audit_logs SET action = 'CREATE_BRANCH', entity_type = 'Branch' WHERE id = 'old_0'")
  })
  await press('تحديث البيانات')
  await count('1005 عملية مسجلة')
  // The filter offers actions that only old entries have.
  await page.getByLabel('جميع العمليات').selectOption('إضافة فرع')
  await count('1 من 1005 عملية')
  await press('إعادة ضبط')

  // Another user's action may reload the latest entries while the older ones are loading.
  await page.reload()
  await count('1005 عملية مسجلة')
  const held: Route[] = []
  await page.route('**/api/tenant/audit-logs*', (route) => void held.push(route))
  await page.getByLabel('جميع العمليات').selectOption('إضافة فرع')
  await waitUntil(() => held.length === 1)
  const refreshed = page.evaluate(() => globalThis.erpModules?.refreshActiveModule?.())
  await page.unroute('**/api/tenant/audit-logs*')
  await held[0]?.continue()
  await refreshed
  await count('1 من 1005 عملية')
  await press('إعادة ضبط')
  assert.equal((await exported()).rows.length, 1006)
  const [paper] = await Promise.all([page.waitForEvent('popup'), press('طباعة')])
  await paper.locator('tbody tr').nth(1004).waitFor({ state: 'attached' })
  await paper.close()
  db.run("DELETE FROM audit_logs WHERE id LIKE 'old_%'")
})

it('describes a row that the server has sent without a description', async () => {
  const row = { id: '1', action: 'DELETE_SUPPLIER', entity_type: 'Supplier', old_values: '{"name":"الدلتا"}' }
  await page.waitForFunction(() => 'QorveliumAuditLocalization' in globalThis)
  await page.route('**/api/tenant/audit-logs*', (route) =>
    route.fulfill({ json: { success: true, data: [row] } }),
  )
  await press('تحديث البيانات')
  await page.locator('#audit-rows').getByText('حذف المورد: الدلتا.').waitFor()
  const cells = await page.locator('#audit-rows td').allInnerTexts()
  assert.deepEqual(cells.slice(1, 4), ['النظام', 'مدير النظام', 'شركة النيل للتجارة والتوزيع'])
  assert.match(cells[6] ?? '', /مورد\s+الدلتا\s+محذوف/)
  await page.unroute('**/api/tenant/audit-logs*')
})

it('shows a refused request as an error, not as an empty log', async () => {
  const refusal = { status: 403, json: { success: false, message: 'انتهت الجلسة.' } }
  await page.route('**/api/tenant/audit-logs*', (route) => route.fulfill(refusal))
  await page.reload()
  await page.getByText('انتهت الجلسة.').waitFor()
  await waitForValue(() => page.locator('#audit-rows').count(), 0)
})
