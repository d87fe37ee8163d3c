import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { CREDENTIALS, lost, refusing, startAuthority } from '../../../src/einvoice/authority.fixture.ts'
import { addInvoice } from '../../../src/einvoice/invoices.fixture.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { ADMIN, CLERK, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

/** Global in the page. */
declare const erpModules: Record<string, (...args: unknown[]) => unknown>

let authority: Awaited<ReturnType<typeof startAuthority>>
let server: TestServer
let page: Page
let unansweredInvoice: string

before(async () => {
  addYear(2026, { is_active: 1 })
  addInvoice({ invoice_number: 'INV-7', customer_name: '<b>مكتبة "الأمل"' }, [{ quantity: 3 }])
  unansweredInvoice = addInvoice({ invoice_number: 'INV-8' })
  authority = await startAuthority()
  server = await startServer(authority.env)
  page = await openPage(`${server.url}/app#/sales`, ADMIN)
})

const button = (name: string) => page.getByRole('button', { name, exact: true })

it('saves and tests the connection settings', async () => {
  await page.locator('tbody tr', { hasText: 'INV-7' }).waitFor()
  await page.evaluate(() => void erpModules.openEtaSettingsModal?.())
  await button('فحص الاتصال بالضرائب (Test Connection)').click()
  await page.locator('#eta-test-box', { hasText: 'كود العميل (Client ID)' }).waitFor()

  await page.getByLabel('رقم التسجيل الضريبي (9 أرقام)').fill('12')
  await button('حفظ الإعدادات').click()
  await page.locator('.form-error', { hasText: '9 أرقام صحيحة' }).waitFor()
  await page.getByLabel('رقم التسجيل الضريبي (9 أرقام)').fill('123-456-789')
  await page.getByLabel('تفعيل تكامل الفاتورة الإلكترونية المصرية').check()
  await page.getByLabel('المحافظة').fill('الإسكندرية')
  await page.getByLabel('كود العميل (Client ID)').fill(CREDENTIALS.client_id)
  await page.getByLabel('الرمز السري (Client Secret)').fill(CREDENTIALS.client_secret)
  await button('حفظ الإعدادات').click()
  await page.getByText('تم حفظ إعدادات منظومة الفاتورة الإلكترونية بنجاح.').waitFor()

  await page.evaluate(() => void erpModules.openEtaSettingsModal?.())
  await waitForValue(() => page.getByLabel('الرمز السري (Client Secret)').inputValue(), '••••••••')
  await button('حفظ الإعدادات').click()
  await page.locator('.modal-content').waitFor({ state: 'detached' })
})

it('submits an invoice, follows its status and cancels it', async () => {
  const row = page.locator('tbody tr', { hasText: 'INV-7' })
  authority.next(/documentsubmissions/, refusing(422, { error: 'مكرر' }))
  await row.getByRole('button', { name: 'الضرائب' }).click()
  await page.locator('.eta-summary', { hasText: '342.00 EGP' }).waitFor()
  await button('تأكيد الإرسال للضرائب').click()
  await page.locator('.form-error', { hasText: '(كود 422): مكرر' }).waitFor()

  // The invoice may have arrived, so sending it again requires a confirmation.
  authority.next(/documentsubmissions/, lost)
  await button('تأكيد الإرسال للضرائب').click()
  await page.locator('.form-error', { hasText: 'وربما وصلت' }).waitFor()
  const looked = page.getByLabel(/راجعت بوابة مصلحة الضرائب/)
  await button('تأكيد الإرسال للضرائب').click()
  await waitForValue(() => looked.evaluate((box) => box.matches(':invalid')), true)
  assert.equal(authority.documents.size, 1)
  await looked.check()
  await button('تأكيد الإرسال للضرائب').click()
  await page.locator('.modal-content').waitFor({ state: 'detached' })

  const document = [...authority.documents.values()].at(-1)
  assert.equal(document?.document.issuer.address.governorate, 'الإسكندرية')
  Object.assign(document ?? assert.fail(), { status: 'Invalid', steps: [{ status: 'Invalid', name: 'x' }] })
  await row.getByRole('button', { name: 'الضرائب' }).click()
  await button('تحديث الحالة').click()
  await page.locator('.eta-errors', { hasText: 'Invalid' }).waitFor()
  Object.assign(document ?? assert.fail(), { status: 'Valid', steps: [] })
  await button('تحديث الحالة').click()
  await page.locator('.eta-latest', { hasText: 'VALID' }).locator('.badge-success').waitFor()
  await waitForValue(
    () => page.getByRole('link', { name: 'رابط الفاتورة بالضرائب' }).getAttribute('href'),
    /\/share\/LONG$/,
  )
  await button('إلغاء بالضرائب').click()
  await page.getByLabel('أدخل سبب إلغاء الفاتورة').waitFor()
  await page.locator('.modal-footer').getByRole('button', { name: 'إلغاء بالضرائب' }).click()
  await page.locator('.eta-latest', { hasText: 'CANCELLED' }).waitFor()

  await page.getByLabel('نوع الإرسال').selectOption('SCHEDULE')
  await page.getByLabel('موعد الإرسال المجدول').fill('2099-05-01T10:00')
  await button('تأكيد الإرسال للضرائب').click()
  await page.getByText(/بنجاح للإرسال إلى مصلحة الضرائب في: .*10:00 ص/).waitFor()
  await row.getByRole('button', { name: 'الضرائب' }).click()
  await page.locator('.eta-latest', { hasText: '2099-05-01 10:00' }).waitFor()
  await button('إلغاء الجدولة').click()
  await page.locator('.eta-latest', { hasText: 'CANCELLED' }).waitFor()
  await page.keyboard.press('Escape')
})

it('requires a check on the portal before voiding an invoice that may be filed', async () => {
  authority.next(/documentsubmissions/, lost)
  const send = (act: string) => server.api('POST', `tenant/sales-invoices/${unansweredInvoice}/${act}`, {})
  await send('eta-submit')
  // Requests of a user who opened the invoice earlier.
  for (const act of ['eta-submit', 'eta-schedule']) assert.equal((await send(act)).code, 'MAY_BE_FILED')
  await page.evaluate((id) => void erpModules.openVoidSalesInvoiceModal?.(id, 'INV-8'), unansweredInvoice)
  await page.getByLabel('سبب الإلغاء').fill('خطأ')
  await button('تأكيد إلغاء الفاتورة').click()
  await page.locator('.form-error').getByRole('button', { name: 'راجعت بوابة مصلحة الضرائب' }).click()
  await page.locator('.form-error').waitFor({ state: 'detached' })
  await button('تأكيد إلغاء الفاتورة').click()
  await page.locator('.modal-content').waitFor({ state: 'detached' })
})

it('saves and tests the same connection on the tab of the company settings', async () => {
  await page.goto(`${server.url}/app#/settings/company/eta`)
  await page.getByLabel('الرقم التسلسلي للشهادة').fill(' 0A ')
  await button('حفظ الإعدادات').click()
  await page.getByText('تم حفظ إعدادات منظومة الفاتورة الإلكترونية بنجاح.').waitFor()
  await button('فحص الاتصال بالضرائب (Test Connection)').click()
  await page.locator('#app-eta-test-box', { hasText: 'نجاح الاتصال:' }).waitFor()
  await page.evaluate(() => erpModules.refreshActiveModule?.())
  await page.locator('#app-eta-test-box', { hasText: 'نجاح الاتصال:' }).waitFor()
  const { data } = await server.api<Record<string, unknown>>('GET', 'tenant/eta/settings')
  assert.deepEqual([data.certificate_serial, data.has_client_secret], ['0A', true])

  // Saved settings do not cause a question when the tab is left.
  await page.getByRole('tab', { name: 'بيانات الشركة' }).click()
  await page.locator('#prof-name').waitFor()
})

it('refuses the settings without the right', async () => {
  const clerk = await openPage(`${server.url}/app#/sales`, CLERK)
  await clerk.locator('tbody tr', { hasText: 'INV-7' }).waitFor()
  await clerk.evaluate(() => erpModules.openEtaSettingsModal?.())
  await clerk.getByText('لا تمتلك الصلاحية اللازمة').waitFor()
  const { status } = await server.api('GET', 'tenant/eta/settings', undefined, CLERK)
  assert.equal(status, 403)
})

it('switches e-invoicing off and on again on the same form', async () => {
  page = await openPage(`${server.url}/app#/settings/company`, ADMIN)
  await page.getByRole('tab', { name: 'الفاتورة الإلكترونية' }).click()
  for (const isOn of [false, true]) {
    await page.locator('#app-eta-enabled').setChecked(isOn)
    await button('حفظ الإعدادات').click()
    await waitForValue(async () => {
      const { data } = await server.api<{ enabled: boolean }>('GET', 'tenant/eta/settings')
      return data.enabled
    }, isOn)
  }
})
