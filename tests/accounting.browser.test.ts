/** A month of accounting in the screens, from the first fiscal year to printed reports. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { assertBooksAgree } from './books.ts'
import { ADMIN, openPage, startServer, type TestServer } from './harness.ts'
import { waitForValue } from './waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  server = await startServer()
  page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.install({ time: '2026-02-03T10:00:00Z' })
  page.on('dialog', (question) => question.accept())
  await page.goto(`${server.url}/app#/accounting`)
})

const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click()
const openTab = (name: string) => page.getByRole('tab', { name }).click()
const rowOf = (text: string) => page.locator('tr', { hasText: text }).first()
const waitForToast = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()

/** Fills the two lines of the open entry form. */
async function enterLines(debit: string, credit: string, amount: string): Promise<void> {
  for (const [i, [code, side]] of [[debit, 'debit'] as const, [credit, 'credit'] as const].entries()) {
    await page.fill(`#line-${i + 1}`, code)
    await page
      .locator(`#line-${i + 1}-list`)
      .getByRole('option')
      .first()
      .click()
    await page.locator(`[name=${side}]`).nth(i).fill(amount)
  }
}

/** Writes a draft and posts it from the list. */
async function enterSale(description: string, amount: string): Promise<void> {
  await press('قيد يومية')
  await page.fill('#description', description)
  await page.fill('#date', '2026-01-15')
  await enterLines('121900', '411000', amount)
  await press('حفظ وترحيل القيد')
  await rowOf(description).getByText('ترحيل', { exact: true }).click()
  await rowOf(description).getByText('مرحل').waitFor()
}

/** Posts an entry through the API, as a colleague at another workstation would. */
async function post(date: string, debit: string, credit: string, amount: number, path = 'journal-entries') {
  const { data: accounts } = await server.api<{ id: string; code: string }[]>('GET', 'tenant/accounts')
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id
  return server.api('POST', `tenant/${path}`, {
    date,
    description: `قيد ${amount}`,
    status: 'POSTED',
    lines: [
      { account_id: idOf(debit), debit: amount },
      { account_id: idOf(credit), credit: amount },
    ],
  })
}

it('covers a month of accounting, from the first fiscal year to printed reports', async () => {
  await press('حفظ التهيئة وبدء استخدام النظام المالي')
  await page.locator('.workspace-place', { hasText: 'فترة 2 (فبراير 2026)' }).waitFor()

  await press('دمج الدليل الموحد')
  await press('تأكيد وتنفيذ الدمج الآن')
  await waitForToast('تم دمج الدليل الموحد بنجاح')
  await press('إضافة حساب')
  await page.fill('#code', '121900')
  await page.fill('#name_ar', 'خزينة المعرض')
  await page.fill('#parent_id', '121')
  await page.keyboard.press('Enter')
  await page.selectOption('#category', 'CASH')
  await press('حفظ الحساب')
  await waitForToast('تمت إضافة الحساب بنجاح.')

  await press('قيد افتتاحي')
  const january = page.locator('#period_id option', { hasText: 'يناير' })
  await page.selectOption('#period_id', await january.getAttribute('value'))
  await enterLines('121004', '211000', '100000')
  await press('حفظ وترحيل للأستاذ العام')
  await rowOf('EGP 100,000.00').getByText('مرحل للأستاذ ✓').waitFor()

  await openTab('قيود اليومية العامة')
  await enterSale('مبيعات نقدية', '5000.50')
  await enterSale('مبيعات مكررة', '777')
  await rowOf('مبيعات مكررة').getByTitle('إلغاء وعكس').click()
  await page.fill('#reason', 'سُجلت مرتين')
  await press('تأكيد إلغاء وعكس القيد')
  await rowOf('مبيعات مكررة').getByText('ملغي').first().waitFor()

  const protection = { enabled: true, newPassword: 'Guard-1', confirmPassword: 'Guard-1' }
  await server.api('POST', 'tenant/transaction-security', protection)
  await page.waitForFunction(() => Object(globalThis).companySettings.tx_protection_enabled === 'true')
  await openTab('السنوات والفترات المالية')
  await rowOf('فترة 1 (يناير 2026)').getByText('إغلاق الفترة').click()
  await page.getByLabel(/أقر بأنني/).check()
  await page.fill('#managerPassword', 'Guard-1')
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
  await sheet.getByText('مبيعات نقدية').waitFor()
  await sheet.close()
  assertBooksAgree()
})

it('shows what a colleague posts, but does not reload a report while its filters are being changed', async () => {
  await openTab('القيود الافتتاحية')
  await rowOf('EGP 100,000.00').waitFor()
  await post('2026-02-01', '121004', '211000', 2_000, 'opening-entries')
  await rowOf('قيد 2000').waitFor()

  await openTab('ميزان المراجعة')
  const until = page.getByLabel('إلى:')
  await until.fill('2026-02-28')
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  const heard = page.waitForRequest(/notifications/)
  await post('2026-02-02', '121900', '411000', 3_000)
  await heard
  await page.clock.runFor(5_000)
  await waitForValue(
    async () => [await until.inputValue(), asked.filter((url) => url.includes('trial'))],
    ['2026-02-28', []],
  )

  await press('تطبيق الفلترة')
  await rowOf('121900').getByText('EGP 8,000.50').first().waitFor()
  await waitForValue(() => page.locator('.tab[aria-selected=true]').innerText(), 'ميزان المراجعة')
})
