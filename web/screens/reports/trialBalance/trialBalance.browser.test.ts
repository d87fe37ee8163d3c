import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer } from '../../../../tests/harness.ts'
import { waitForValue } from '../../../../tests/waiting.ts'

declare const erpModules: { refreshActiveModule(): Promise<void> }

let page: Page

before(async () => {
  fillRealisticYear()
  const server = await startServer()
  page = await openPage(`${server.url}/app#/reports/trial-balance`, ADMIN)
})

const apply = () => page.getByRole('button', { name: 'تطبيق الفلترة' }).click()
const amountsOf = (code: string) =>
  page.locator('tbody tr', { hasText: code }).first().locator('td.num').allInnerTexts()

it('shows accounts, balance check and audit of the year', async () => {
  await page.getByText('✓ ميزان المراجعة متزن حسابياً').waitFor()
  await waitForValue(() => amountsOf('211000'), ['—', '—', '—', '750,000.00', '—', '750,000.00'])
  const totals = await page.locator('tfoot td.num').allInnerTexts()
  assert.equal(totals[2], totals[3])
  await waitForValue(() => page.getByLabel('من تاريخ:').inputValue(), '2026-01-01')
  await page.getByText('2. مراقبة العملاء (122)').waitFor()
  await page.getByRole('button', { name: 'إخفاء لوحة الفحص والمطابقة' }).click()
  await page.getByText('2. مراقبة العملاء (122)').waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'عرض لوحة الفحص والمطابقة' }).waitFor()
})

it('applies dates, level and drafts, and shows failures', async () => {
  await page.getByLabel('من تاريخ:').fill('2026-02-01')
  await page.getByLabel('مستوى العرض الشجري').selectOption('1')
  await page.getByLabel('تضمين القيود غير المرحلة').check()
  await page.getByText('تنبيه المعاينة التجريبية:').waitFor()
  await page.getByRole('button', { name: 'تحديث الميزان' }).click()
  await page.waitForFunction(() => document.querySelectorAll('tbody tr').length <= 5)
  // The figures still contain drafts.
  await page.getByLabel('تضمين القيود غير المرحلة').uncheck()
  await waitForValue(() => page.getByText('تنبيه المعاينة التجريبية:').isVisible(), true)

  await page.getByLabel('السنة المالية').selectOption('')
  await waitForValue(() => page.getByLabel('من تاريخ:').inputValue(), '')
  await page.route('**/trial-balance-statement*', (route) => route.abort(), { times: 1 })
  await apply()
  await page.getByText('تعذر تحميل تقرير ميزان المراجعة').waitFor()
  await waitForValue(() => page.getByLabel('مستوى العرض الشجري').inputValue(), '1')
  await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
  await page.locator('tbody tr').first().waitFor()
  await page.getByRole('button', { name: 'إعادة الضبط' }).click()
  await page.locator('tbody tr', { hasText: '211000' }).waitFor()
})

it('prints and exports the loaded report, even if the form has changed', async () => {
  await page.getByLabel('إلى تاريخ:').fill('2026-03-31')
  const paper = await page.evaluate(() => {
    const printed = Promise.withResolvers<string>()
    const printHtml = async (text: string) => {
      printed.resolve(text)
      return { success: true }
    }
    Object.assign(globalThis, { zorozirerIdazere: { printHtml } })
    document.querySelector<HTMLElement>('section [aria-label="طباعة"]')?.click()
    return printed.promise
  })
  const other = await page.context().newPage()
  await other.setContent(paper)
  const text = await other.locator('body').innerText()
  await other.close()
  for (const part of ['من 2026-01-01 إلى 2026-12-31', '750,000.00', 'من واقع القيود المحاسبية المرحلة'])
    assert.ok(text.includes(part), `${part} is missing in ${text}`)

  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'تصدير إكسل' }).click()
  const file = await download
  assert.equal(file.suggestedFilename(), 'Trial_Balance_2026-12-31.xlsx')
})

it('keeps the horizontal scroll position after a refresh', async () => {
  await page.setViewportSize({ width: 390, height: 800 })
  const table = page.locator('.table-wrap', { hasText: '211000' })
  await table.evaluate((element) => element.scrollTo(-200, 0))
  await page.evaluate(() => erpModules.refreshActiveModule())
  await waitForValue(() => table.evaluate(({ scrollLeft }) => scrollLeft), -200)
  await page.setViewportSize({ width: 1366, height: 860 })
})

it('opens the ledger of an account with the same dates', async () => {
  await page.locator('tbody tr', { hasText: '211000' }).getByRole('button', { name: 'كشف' }).click()
  await page.getByText('رصيد أول المدة - رأس المال').waitFor()
  await waitForValue(() => page.getByLabel('إلى تاريخ:').inputValue(), '2026-12-31')
})
