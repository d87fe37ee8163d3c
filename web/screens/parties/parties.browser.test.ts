import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page

interface Party {
  id: string
  name: string
  account_id: string
  advance_account_code: string | null
}

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/app#/sales`, ADMIN)
})

const dialog = () => page.getByRole('dialog')
const rowOf = (name: string) => page.locator('tbody tr', { hasText: name })
const toast = (text: string) => page.getByText(text).first().waitFor()

async function customers(): Promise<Party[]> {
  return (await server.api<Party[]>('GET', 'tenant/customers')).data
}

it('adds a customer once despite a second press, adds an account for advances without losing input, and deletes the customer', async () => {
  await page.getByRole('button', { name: 'إضافة عميل جديد' }).click()
  await page.fill('#cust-name', 'شركة "النور" <b>')
  await page.route('**/api/tenant/customers', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 400))
    await route.continue()
  })
  await dialog().getByRole('button', { name: 'حفظ العميل' }).click()
  await page.keyboard.press('Enter')
  await toast('تمت إضافة العميل بنجاح.')
  await page.unroute('**/api/tenant/customers')
  await rowOf('النور').waitFor()
  assert.equal((await customers()).filter(({ name }) => name.includes('النور')).length, 1)

  await rowOf('النور').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#edit-cust-name', 'شركة النور الجديدة')
  await page.getByRole('button', { name: 'ربط / إنشاء حساب دفعات مقدمة' }).click()
  await toast('تم إنشاء وربط حساب الدفعات المقدمة بنجاح.')
  await page.locator('#cust-advance-row', { hasText: 'دفعات مقدمة - ' }).waitFor()
  // The statement would replace the form, which asks first; the test browser declines.
  await dialog().getByRole('button', { name: 'حركة الحساب' }).first().click()
  await waitForValue(() => page.inputValue('#edit-cust-name'), 'شركة النور الجديدة')
  await dialog().getByRole('button', { name: 'حفظ التعديلات' }).click()
  await toast('تم تحديث بيانات العميل بنجاح.')

  await rowOf('النور الجديدة').getByRole('button', { name: 'حذف' }).click()
  await dialog().getByRole('button', { name: 'تأكيد الحذف نهائياً' }).click()
  await toast('تم حذف العميل بنجاح.')
  assert.equal((await customers()).filter(({ name }) => name.includes('النور')).length, 0)
})

it('keeps an invoice open while its missing customer is added under the name that was typed', async () => {
  await page.getByRole('tab', { name: 'فواتير المبيعات' }).click()
  await page.getByRole('button', { name: 'إنشاء فاتورة مبيعات', exact: true }).click()
  await page.fill('[name=discount]', '7.50')
  await page.fill('#sinv-cust', 'ورشة الفجر')
  await dialog().getByRole('button', { name: 'إضافة عميل' }).click()
  await waitForValue(() => page.inputValue('#cust-name'), 'ورشة الفجر')
  await dialog().getByRole('button', { name: 'حفظ العميل' }).click()
  await waitForValue(() => page.inputValue('#sinv-cust'), /ورشة الفجر/)
  await waitForValue(() => page.inputValue('[name=discount]'), '7.50')
  const added = (await customers()).find(({ name }) => name === 'ورشة الفجر')
  await waitForValue(() => page.inputValue('[name=party]'), added?.id as string)
  page.once('dialog', (question) => question.accept())
  await page.keyboard.press('Escape')
})

it('shows the statement that was requested last, prints it and opens the ledger', async () => {
  const { data } = await server.api<Party>('POST', 'tenant/customers', { name: 'مؤسسة الأمل' })
  const items = [{ description: 'خدمة', quantity: 1, unit_price: 100, tax_rate: 14 }]
  for (const invoice_date of ['2026-03-15', '2026-05-01']) {
    const body = { customer_id: data.id, invoice_date, items, auto_post: true }
    assert.ok((await server.api('POST', 'tenant/sales-invoices', body)).success)
  }
  await page.getByRole('tab', { name: 'سجل العملاء' }).click()
  await rowOf('الأمل').getByRole('button', { name: 'حركة الحساب' }).click()
  await dialog().getByText('مدين (مستحق على العميل)').waitFor()
  await waitForValue(() => dialog().locator('tbody tr').count(), 2)

  // Delays the answer for April until after the one for the whole year.
  await page.route('**/general-ledger?*dateFrom*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 600))
    await route.continue()
  })
  await page.fill('#partner-act-from', '2026-04-01')
  await dialog().getByRole('button', { name: 'تصفية' }).click()
  await dialog().getByRole('button', { name: 'عرض كامل المدة' }).click()
  await page.waitForTimeout(900)
  await waitForValue(() => dialog().locator('tbody tr').count(), 2)

  await page.fill('#partner-act-from', '2026-04-01')
  await dialog().getByRole('button', { name: 'تصفية' }).click()
  await dialog().getByText('عدد الحركات: 1 حركة').waitFor()
  await page.unroute('**/general-ledger?*dateFrom*')
  const figures = await dialog().locator('.figures').innerText()
  for (const figure of ['114.00', '228.00', 'الرصيد الختامي — مدين'])
    assert.ok(figures.includes(figure), figures)
  const paperNow = () =>
    page.evaluate(() => {
      const { buildPrintablePartnerActivityHtml: build, _currentActivityReportData: data } =
        globalThis.erpModules as never as {
          buildPrintablePartnerActivityHtml(data: unknown): string
          _currentActivityReportData: unknown
        }
      return build(data)
    })
  assert.match(await paperNow(), /من تاريخ 01\/04\/2026 حتى تاريخه/)

  await page.fill('#partner-act-from', '2025-04-01')
  await page.fill('#partner-act-to', '2025-04-30')
  await dialog().getByRole('button', { name: 'تصفية' }).click()
  await dialog().getByText('هذه الأيام تقع في سنة مالية أخرى').waitFor()
  const ofOtherDays = await paperNow()
  assert.match(ofOtherDays, /هذه الأيام تقع في سنة مالية أخرى/)
  assert.doesNotMatch(ofOtherDays, /رصيد متزن|لا توجد حركات/)

  await dialog().getByRole('button', { name: 'فتح في الأستاذ العام' }).click()
  await page.getByText('رصيد آخر المدة النهائي').waitFor()
})
