/** The accounting screens together, as an accountant meets them. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { assertBooksAgree } from './books.ts'
import { ADMIN, openPage, startServer, type TestServer } from './harness.ts'

let server: TestServer
let page: Page

before(async () => {
  server = await startServer()
  page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.setFixedTime('2026-02-03T10:00:00Z')
  await page.goto(`${server.url}/app#/accounting`)
})

const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click()
const openTab = (name: string) => page.getByRole('tab', { name }).click()
const rowOf = (text: string) => page.locator('tr', { hasText: text }).first()
const said = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()

/** An entry of two lines; the colleague has a workstation of his own. */
async function post(date: string, debit: string, credit: string, amount: number, path = 'journal-entries') {
  const { data: accounts } = await server.api<{ id: string; code: string }[]>('GET', 'tenant/accounts')
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id
  return server.api<{ id: string; entry_number: string }>('POST', `tenant/${path}`, {
    date,
    description: `قيد ${amount}`,
    status: 'POSTED',
    lines: [
      { account_id: idOf(debit), debit: amount },
      { account_id: idOf(credit), credit: amount },
    ],
  })
}

it('a month goes from the first fiscal year to printed books', async () => {
  await press('حفظ التهيئة وبدء استخدام النظام المالي')
  await page.locator('.workspace-place', { hasText: 'فترة 2 (فبراير 2026)' }).waitFor()

  await press('دمج الدليل الموحد')
  await press('تأكيد وتنفيذ الدمج الآن')
  await said('تم دمج الدليل الموحد بنجاح')
  await press('إضافة حساب')
  await page.fill('#code', '121900')
  await page.fill('#name_ar', 'خزينة المعرض')
  await press('حفظ الحساب')
  await said('تمت إضافة الحساب بنجاح.')

  await post('2026-01-01', '121004', '211000', 100_000, 'opening-entries')
  await post('2026-01-15', '121900', '411000', 5_000.5)
  const mistake = await post('2026-01-20', '121900', '411000', 777)
  await server.api('POST', `tenant/journal-entries/${mistake.data.id}/reverse`, { reason: 'مكرر' })

  await openTab('السنوات والفترات المالية')
  await rowOf('فترة 1 (يناير 2026)').getByText('إغلاق الفترة').click()
  await page.getByLabel(/أقر بأنني/).check()
  await page.fill('#managerPassword', 'سر')
  await press('تأكيد إغلاق الفترة')
  await rowOf('فترة 1 (يناير 2026)').getByText('إعادة فتح الفترة').waitFor()
  assert.equal((await post('2026-01-31', '121900', '411000', 1)).success, false)

  await openTab('ميزان المراجعة')
  await page.getByText('✓ ميزان المراجعة متوازن').waitFor()
  await rowOf('121900').getByText('كشف').click()
  await page.locator('tfoot', { hasText: 'EGP 5,000.50' }).waitFor()
  const [workbook] = await Promise.all([page.waitForEvent('download'), page.getByLabel('تصدير إكسل').click()])
  assert.match(workbook.suggestedFilename(), /121900/)
  const [sheet] = await Promise.all([page.waitForEvent('popup'), page.getByLabel('طباعة').click()])
  await sheet.getByText('قيد 5000.5').waitFor()
  await sheet.close()
  assertBooksAgree()
})

it('what a colleague posts appears in the open tab, and takes nothing from the user', async () => {
  await openTab('القيود الافتتاحية')
  await rowOf('قيد 100000').waitFor()
  await post('2026-02-01', '121004', '211000', 2_000, 'opening-entries')
  await rowOf('قيد 2000').waitFor()

  await openTab('ميزان المراجعة')
  const until = page.getByLabel('إلى:')
  await until.fill('2026-02-28')
  const heard = page.waitForResponse(/notifications/)
  await post('2026-02-02', '121900', '411000', 3_000)
  await heard
  // Whatever the event has started would have been drawn by the time another request is answered.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 600)))
  assert.equal(await until.inputValue(), '2026-02-28')
  await press('تطبيق الفلترة')
  await rowOf('121900').getByText('EGP 8,000.50').first().waitFor()
  assert.equal(await page.locator('.tab[aria-selected=true]').innerText(), 'ميزان المراجعة')
})
