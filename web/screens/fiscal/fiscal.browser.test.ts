import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { addEntry } from '../../../tests/fiscal.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

/** Global in the page. */
declare const erpModules: { refreshActiveModule(): Promise<void> }

let server: TestServer
let page: Page

before(async () => {
  server = await startServer()
  page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.setFixedTime('2026-06-15T10:00:00Z')
  await page.goto(`${server.url}/app#/accounting`)
})

const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click()
const openTab = () => page.getByRole('tab', { name: 'السنوات والفترات المالية' }).click()
/** A toast may disappear quickly, so start waiting for it before the action. */
const toast = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()
const workingIn = (period: string) => page.locator('.workspace-place', { hasText: period }).waitFor()
const rowOf = (text: string) => page.locator('tr', { hasText: text }).first()

const years = async () => (await server.api<FiscalYear[]>('GET', 'tenant/fiscal-years')).data
const periodsOf = async (year?: FiscalYear) =>
  (await server.api<AccountingPeriod[]>('GET', `tenant/accounting-periods?fiscal_year_id=${year?.id}`)).data

it('sets up the first year with edited periods, which a refresh keeps', async () => {
  const colleague = await openPage(`${server.url}/app#/accounting`, ADMIN)
  await colleague.getByText('اختيار').first().waitFor()
  await rowOf('فترة 6 (يونيو 2026)').getByText('فترة اليوم الحالي').waitFor()
  await press('تعديل الفترات يدوياً')
  await page.getByLabel('اسم الفترة المحاسبية').nth(1).fill('شهر الافتتاح')
  await Promise.all([toast('تم تعيين (5) فترة'), press(/إغلاق الفترات السابقة/)])
  await page.evaluate(() => erpModules.refreshActiveModule())
  await press('إنهاء التعديل (معاينة)')
  await rowOf('فترة 8').getByText('اختيار').click()
  await page.getByLabel('الفترة المحاسبية المختارة للبدء').selectOption('8')
  await rowOf('فترة 9').getByText('✓ مختارة للبدء').waitFor()
  await page.getByLabel('الفترة المحاسبية المختارة للبدء').selectOption('7')
  await press('حفظ التهيئة وبدء استخدام النظام المالي')

  await workingIn('فترة 8 (أغسطس 2026)')
  await page.locator('.workspace-place').getByText('يدوي').waitFor()
  // The other user does not have to set up the year as well.
  await colleague.locator('.workspace-place', { hasText: 'فترة 6 (يونيو 2026)' }).waitFor()
  const periods = await periodsOf((await years())[0])
  assert.deepEqual(
    [periods[1]?.name, periods.filter(({ status }) => status === 'OPEN').length, periods.length],
    ['شهر الافتتاح', 7, 12],
  )
})

it('creates missing periods of a year on the setup screen', async () => {
  await openTab()
  await press('إضافة سنة مالية جديدة')
  await page.getByText('سيتم إنشاء 12 فترة').waitFor()
  await page.getByLabel('نظام تقسيم الفترات المحاسبية').selectOption('QUARTERLY')
  await page.getByText('سيتم إنشاء 4 فترة').waitFor()
  await page.getByLabel('توليد الفترات المحاسبية تلقائياً').uncheck()
  // A year of 24 months requires a confirmation, which the browser dismisses here.
  await page.getByLabel('تاريخ النهاية').fill('2028-12-31')
  await press('حفظ السنة المالية')
  await page.getByText('يرجى مراجعة تاريخ نهاية السنة المالية.').waitFor()
  await page.getByLabel('تاريخ النهاية').fill('2027-12-31')
  // Adding the next year does not activate it by default.
  const isActive = page.getByLabel('تعيين هذه السنة كسنة نشطة افتراضية')
  await waitForValue(() => isActive.isChecked(), false)
  await isActive.check()
  await press('حفظ السنة المالية')

  await rowOf('الربع الأول (يناير - مارس 2027)').waitFor()
  await waitForValue(() => page.getByLabel('اسم / مسمى السنة المالية').inputValue(), 'السنة المالية 2027')

  // Periods of the previous dates, which are no longer shown, do not prevent saving.
  await page.route('**/preview-periods', (route) => route.abort())
  await page.getByLabel('تاريخ البداية').fill('2027-02-01')
  await page.getByText('خطأ في توليد المعاينة').waitFor()
  await page.unroute('**/preview-periods')
  await press('حفظ التهيئة وبدء استخدام النظام المالي')
  await workingIn('الربع الأول')
  assert.deepEqual(
    (await years()).map(({ periods_count, is_active }) => [periods_count, is_active]),
    [
      [4, 1],
      [12, 0],
    ],
  )
})

it('changes year and period together, or neither if the server refuses', async () => {
  await press('تغيير / تعديل')
  await page.getByLabel('1. السنة المالية').selectOption({ label: await labelOf('السنة المالية 2026') })
  await page.getByLabel('2. الفترة المحاسبية').getByText('فترة 6').waitFor({ state: 'attached' })
  await page.route('**/set-active', (route) => route.abort())
  await press('اعتماد الاختيار والدخول إلى المحاسبة')
  await toast('تعذر الاتصال بالخادم')
  await page.unroute('**/set-active')
  await press('إلغاء')
  await workingIn('الربع الأول')

  await press('تغيير / تعديل')
  await page.getByLabel('1. السنة المالية').selectOption({ label: await labelOf('السنة المالية 2026') })
  await press('اعتماد الاختيار والدخول إلى المحاسبة')
  await workingIn('فترة 6 (يونيو 2026)')
  assert.equal((await years())[1]?.is_active, 1)
})

it('asks for confirmation before activating a year that does not contain today', async () => {
  let question = ''
  page.once('dialog', (dialog) => {
    question = dialog.message()
    return dialog.dismiss()
  })
  await press('تغيير / تعديل')
  await page.getByLabel('1. السنة المالية').selectOption({ label: await labelOf('السنة المالية 2027') })
  await page.getByLabel('2. الفترة المحاسبية').getByText('الربع الأول').waitFor({ state: 'attached' })
  await press('اعتماد الاختيار والدخول إلى المحاسبة')
  await waitForValue(async () => question, /يتوقف ترحيل مبيعات اليوم/)
  await press('إلغاء')
  await workingIn('فترة 6 (يونيو 2026)')
  assert.equal((await years())[1]?.is_active, 1)
})

it('keeps the working period when the selection is cancelled, and shows changes of periods', async () => {
  const period = page.getByLabel('2. الفترة المحاسبية')
  const choose = async (name: string) =>
    period.selectOption({ label: (await period.locator('option', { hasText: name }).textContent()) ?? '' })
  await press('تغيير / تعديل')
  await choose('فترة 8')
  await press('اعتماد الاختيار والدخول إلى المحاسبة')
  await workingIn('فترة 8 (أغسطس 2026)')

  await press('تغيير / تعديل')
  await Promise.all([toast('تم التحديد التلقائي للسنة'), press(/تحديد تلقائي/)])
  await press('إلغاء')
  await workingIn('فترة 8 (أغسطس 2026)')

  await press('تغيير / تعديل')
  await press('استعراض وتعديل الفترات')
  await rowOf('فترة 10').getByText('إغلاق الفترة').click()
  await page.getByLabel(/أقر بأنني/).check()
  await press('تأكيد إغلاق الفترة')
  await period.locator('option:disabled', { hasText: 'فترة 10' }).waitFor({ state: 'attached' })
  await waitForValue(() => period.locator('option:checked').innerText(), /فترة 8/)

  addEntry('2026-11-10', { status: 'DRAFT' })
  await press('استعراض وتعديل الفترات')
  await rowOf('فترة 11').getByText('إغلاق الفترة').click()
  await press('الانتقال لقيود اليومية لتسوية المعلقات')
  await page.getByRole('tab', { name: 'قيود اليومية العامة', selected: true }).waitFor()
  await setWorkingPeriodToday()
})

/** Selects today's period again. */
async function setWorkingPeriodToday(): Promise<void> {
  await press('تغيير / تعديل')
  await Promise.all([toast('تم التحديد التلقائي للسنة'), press(/تحديد تلقائي/)])
  await press('اعتماد الاختيار والدخول إلى المحاسبة')
  await workingIn('فترة 6 (يونيو 2026)')
}

const labelOf = async (text: string) =>
  (await page.locator('option', { hasText: text }).first().textContent()) ?? ''

it('closes a period only without drafts, and reopens it for a reason', async () => {
  addEntry('2026-07-10', { status: 'DRAFT' })
  await openTab()
  // A refresh caused by another user keeps the selected year.
  await page.waitForFunction(() => {
    const row = [...document.querySelectorAll('tr')].find((one) =>
      one.textContent?.includes('السنة المالية 2026'),
    )
    row?.click()
    if (row) void erpModules.refreshActiveModule()
    return row !== undefined
  })
  await rowOf('فترة 7').getByText('إغلاق الفترة').click()
  await page.getByText('يوجد عدد (1) قيود يومية مسودة').waitFor()
  await waitForValue(() => page.locator('.approval').count(), 0)
  await page.keyboard.press('Escape')

  await rowOf('فترة 9').getByText('إغلاق الفترة').click()
  const confirm = page.getByRole('button', { name: 'تأكيد إغلاق الفترة' })
  await confirm.waitFor()
  await waitForValue(() => confirm.isDisabled(), true)
  await page.getByLabel(/أقر بأنني/).check()
  await confirm.click()
  await rowOf('فترة 9').getByText('إعادة فتح الفترة').click()
  await page.getByLabel(/سبب إعادة فتح الفترة/).fill(' خطأ ')
  await press('تأكيد إعادة فتح الفترة')
  await page.getByText('5 أحرف على الأقل').waitFor()
  await page.getByLabel(/سبب إعادة فتح الفترة/).fill('تسوية ختامية')
  await press('تأكيد إعادة فتح الفترة')
  await rowOf('فترة 9').getByText('إغلاق الفترة').waitFor()
})

it('shows a closed year without changing the active one', async () => {
  await rowOf('السنة المالية 2027').getByText('إغلاق السنة').click()
  await press('تأكيد الإغلاق')
  await rowOf('السنة المالية 2027').getByText('عرض بيانات السنة').click()
  await page.getByText('وضع استعراض بيانات سنة مالية مغلقة: السنة المالية 2027').waitFor()
  await page.getByText('الفترات المحاسبية للسنة: السنة المالية 2027').waitFor()
  await press('العودة إلى السنة النشطة (السنة المالية 2026)')
  await workingIn('فترة 6 (يونيو 2026)')
  await page.getByText('★ السنة النشطة الافتراضية').waitFor()
})

it('returns the focus to its field after a colleague has opened another year', async () => {
  const seller = await openPage(`${server.url}/app#/accounting/accounts`, ADMIN)
  const search = seller.locator('[type=search]').first()
  await search.focus()
  await seller.clock.install()
  await seller.evaluate(() => document.querySelector('.view')?.classList.add('old'))
  const year = { id: 'other', name: 'السنة المالية 2028' }
  const isAnswered = Promise.withResolvers<void>()
  await seller.route('**/tenant/settings?*', async (route) => {
    const response = await route.fetch()
    const { data } = await response.json()
    await route.fulfill({ json: { success: true, data: { ...data, effective_fiscal_year: year } } })
    isAnswered.resolve()
  })
  await server.api('PUT', 'tenant/settings', { number_decimal_places: 3 })
  await isAnswered.promise
  while ((await seller.locator('.view.old').count()) > 0) await seller.clock.fastForward(5000)
  await search.and(seller.locator(':focus')).waitFor()
})
