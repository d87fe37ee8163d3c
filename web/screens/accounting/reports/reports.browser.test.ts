import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer } from '../../../../tests/harness.ts'
import { waitForValue } from '../../../../tests/waiting.ts'

let page: Page

before(async () => {
  fillRealisticYear()
  const server = await startServer()
  page = await openPage(`${server.url}/app#/accounting/trial`, ADMIN)
})

/** The texts of a row's cells, with normal instead of non-breaking spaces. */
async function cellsOf(row: string): Promise<string[]> {
  const texts = await page.locator('tr', { hasText: row }).first().locator('td').allInnerTexts()
  return texts.map((text) => text.replaceAll('\u00a0', ' '))
}

it('the trial balance shows whether it is balanced, in six or two columns', async () => {
  await page.getByText('✓ ميزان المراجعة متوازن ومطابق لمعايير القيد المزدوج').waitFor()
  assert.deepEqual((await cellsOf('211000')).slice(3, 9), [
    '-',
    '-',
    '-',
    'EGP 750,000.00',
    '-',
    'EGP 750,000.00',
  ])

  await page.getByLabel('من:').fill('2026-12-31')
  await page.getByLabel('إلى:').fill('2026-12-01')
  await page.getByText('تطبيق الفلترة').click()
  await page.getByText('تاريخ البداية يجب أن يسبق تاريخ النهاية.').waitFor()
  await page.getByLabel('إلى:').fill('2026-12-31')

  await page.getByLabel('من:').fill('2026-02-01')
  await page.getByText('تطبيق الفلترة').click()
  await page.locator('tr', { hasText: '211000' }).locator('td').nth(4).getByText('750,000').waitFor()
  assert.deepEqual((await cellsOf('211000')).slice(3, 9), [
    '-',
    'EGP 750,000.00',
    '-',
    '-',
    '-',
    'EGP 750,000.00',
  ])

  await page.getByText('عمودين (ختامي)').click()
  assert.deepEqual((await cellsOf('211000')).slice(3, 5), ['-', 'EGP 750,000.00'])

  await page.getByText('كل الفترات').click()
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('#tb-dateFrom')?.value === '2026-01-01',
  )
})

it('an account in the trial balance opens its ledger, where another one can be searched', async () => {
  await page.locator('tr', { hasText: '211000' }).getByText('كشف').click()
  await page.getByText('رصيد أول المدة - رأس المال').waitFor()
  assert.match((await cellsOf('OP-2026-0001')).join(' '), /EGP 750,000.00 EGP 750,000.00$/)
  await waitForValue(() => page.locator('.figure-note').last().innerText(), 'دائن ✓')

  await page.locator('#gl-account').fill('الخزينة الرئ')
  await page.keyboard.press('Enter')
  await page.getByText('مبيعات نقدية للفرع الرئيسي').first().waitFor()
  await waitForValue(() => page.locator('tbody tr').count(), 27)

  // An abandoned search restores the shown account.
  const search = page.locator('#gl-account')
  const shown = await search.inputValue()
  for (const leave of ['Escape', 'Tab']) {
    await page.keyboard.type('خزينة')
    await waitForValue(() => search.inputValue(), 'خزينة')
    await page.keyboard.press(leave)
    await waitForValue(() => search.inputValue(), shown)
    await search.click()
  }

  await page.getByLabel('من تاريخ:').fill('2026-09-01')
  await page.getByText('بحث', { exact: true }).click()
  await page.getByText('(قبل تاريخ 2026-09-01)').waitFor()
  await waitForValue(() => page.locator('tbody tr').count(), 3)
})

it('prints and exports the ledger as shown', async () => {
  const [workbook] = await Promise.all([page.waitForEvent('download'), page.getByLabel('تصدير إكسل').click()])
  assert.match(workbook.suggestedFilename(), /^دفتر_الأستاذ_121000_.*\.xlsx$/)
  const [sheet] = await Promise.all([page.waitForEvent('popup'), page.getByLabel('طباعة').click()])
  await sheet.getByText('دفتر الأستاذ العام — 121000 / الخزينة الرئيسية').first().waitFor()
  await waitForValue(() => sheet.locator('tbody tr').count(), 3)
})

it('deselecting an account moves the focus to the search', async () => {
  await page.getByRole('button', { name: 'إلغاء اختيار الحساب' }).click()
  await page.getByText('يرجى اختيار حساب مالي').waitFor()
  await page.locator('#gl-account:focus').waitFor()
  await waitForValue(() => page.inputValue('#gl-account'), '')
})
