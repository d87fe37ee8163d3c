import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { platformInquiriesDb } from '../../../src/db/central.ts'
import { holdClock, openPage, PLATFORM_ADMIN, startServer, tokenOf } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

const { url } = await startServer()

const COUNT = 16
/** Name and address break markup, scripts and links in which they are not escaped. */
const NAME = `O'Neil "<b onclick='x'>`
const EMAIL = 'oneil@example.com?bcc=x@example.com'

before(() => {
  for (let i = 0; i < COUNT; i++)
    platformInquiriesDb.run(
      `INSERT INTO customer_inquiries (id, full_name, email, category, subject, message, status, created_at)
       VALUES (?, ?, ?, 'SALES', 'الباقات', ?, ?, ?)`,
      `inq_${i}`,
      i ? `زائر ${i}` : NAME,
      i ? `visitor${i}@example.com` : EMAIL,
      'سطر أول\nسطر ثان',
      i % 2 ? 'REPLIED' : 'NEW',
      `2026-01-${10 + i} 08:00:00`,
    )
})

const openInbox = async (): Promise<Page> => {
  const page = await openPage(`${url}/super-admin?token=${tokenOf(PLATFORM_ADMIN)}#/inquiries`)
  await rows(page).first().waitFor()
  return page
}
const rows = (page: Page) => page.locator('.inbox-table tbody tr')
const dialog = (page: Page) => page.locator('.modal-content')
const badge = (page: Page) => page.locator('#sa-inquiries-badge')
const toast = (page: Page, text: string) => page.locator('.toast', { hasText: text }).waitFor()

test('typing a search loses no letter while answers arrive', async () => {
  const page = await openInbox()
  const search = page.locator('#sa-inquiry-search')
  const searches: string[] = []
  page.on('request', (request) => {
    const query = new URL(request.url()).searchParams
    if (query.has('search')) searches.push([...query.values()].join())
  })
  // The page's clock stands still, so the letters count as typed in one go on a slow machine too.
  await holdClock(page)
  const type = async (letters: string, found: string) => {
    await search.pressSequentially(letters)
    const asked = page.waitForRequest(`**/inquiries?*search=${found}`)
    await page.clock.runFor(1000)
    await asked
  }
  await type('onei', 'onei')
  await search.press('End')
  await type('l', 'oneil')
  await page.clock.resume()
  await waitForValue(() => search.inputValue(), 'oneil')
  assert.deepEqual(searches, ['1,15,ALL,ALL,onei', '1,15,ALL,ALL,oneil'])
  await rows(page).nth(1).waitFor({ state: 'detached' })
  await waitForValue(() => rows(page).locator('strong').first().innerText(), NAME)

  await page.getByRole('button', { name: /^مغلق/ }).click()
  await page.getByText('لا توجد استفسارات مطابقة').waitFor()
  await page.getByRole('button', { name: /^الكل/ }).click()
  await page.getByRole('button', { name: 'مسح نص البحث' }).click()
  await page.getByText(`من أصل ${COUNT} استفسار`).waitFor()
})

test('an inquiry can be answered, annotated and closed, and is then no longer counted as new', async () => {
  const page = await openInbox()
  await badge(page).getByText('8', { exact: true }).waitFor()
  await page.locator('#sa-inquiry-search').fill('oneil')
  await rows(page).nth(1).waitFor({ state: 'detached' })
  await rows(page).getByRole('button', { name: 'عرض' }).click()
  const link = await dialog(page).getByRole('link', { name: 'فتح في برنامج البريد' }).getAttribute('href')
  assert.equal(
    link,
    `mailto:oneil@example.com%3Fbcc%3Dx%40example.com?subject=${encodeURIComponent('Re: الباقات')}`,
  )
  await page.locator('#status').selectOption('CLOSED')
  await page.locator('#admin_notes').fill('  تم الاتصال ')
  await dialog(page).getByRole('button', { name: 'حفظ التعديلات' }).click()
  await rows(page).getByText('مغلق').waitFor()
  await badge(page).getByText('7', { exact: true }).waitFor()
  const stored = platformInquiriesDb.get(
    "SELECT status, admin_notes FROM customer_inquiries WHERE id = 'inq_0'",
  )
  assert.deepEqual({ ...stored }, { status: 'CLOSED', admin_notes: 'تم الاتصال' })
})

test('times are shown in the time zone of the device, not in that of a remembered company', async () => {
  const page = await openInbox()
  await page.evaluate(() => localStorage.setItem('qorvelium_company', '{"timezone":"America/New_York"}'))
  await page.reload()
  await rows(page).first().getByText('10:00 ص').waitFor()
})

test('an inbox that cannot be loaded is not shown as empty, and the badge keeps its number', async () => {
  const page = await openInbox()
  await badge(page).getByText('7', { exact: true }).waitFor()
  const refusal = { status: 400, json: { success: false, message: 'قاعدة البيانات مشغولة.' } }
  await page.route('**/superadmin/inquiries**', (route) => route.fulfill(refusal), { times: 2 })
  await page.getByRole('button', { name: 'تحديث القائمة' }).click()
  await page.getByText('قاعدة البيانات مشغولة.').waitFor()
  await waitForValue(() => badge(page).innerText(), '7')
  await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
  await rows(page).first().waitFor()
})

test('deleting the last inquiry of the last page leads to the page before', async () => {
  const page = await openInbox()
  await page.getByRole('button', { name: 'التالي' }).click()
  await rows(page).nth(1).waitFor({ state: 'detached' })
  await rows(page).getByRole('button', { name: 'حذف الاستفسار' }).click()
  await dialog(page).getByRole('button', { name: 'حذف الاستفسار' }).click()
  await toast(page, 'تم حذف طلب الاستفسار بنجاح.')
  await page.getByText(`من أصل ${COUNT - 1} استفسار (الصفحة 1 من 1)`).waitFor()
  await waitForValue(() => rows(page).count(), 15)
})

test('an open inquiry keeps the typed notes until it is deleted', async () => {
  const page = await openInbox()
  await rows(page).first().getByRole('button', { name: 'عرض' }).click()
  const notes = page.locator('#admin_notes')
  await notes.fill('لم يُحفظ بعد')
  const answer = (isMeant: boolean) => {
    page.once('dialog', (question) => (isMeant ? question.accept() : question.dismiss()))
    return dialog(page).getByRole('button', { name: 'حذف الاستفسار' }).click()
  }
  await answer(false)
  await waitForValue(() => notes.inputValue(), 'لم يُحفظ بعد')
  const refusal = { status: 404, json: { success: false, message: 'طلب الاستفسار غير موجود.' } }
  await page.route('**/superadmin/inquiries/*', (route) => route.fulfill(refusal), { times: 1 })
  await answer(true)
  await dialog(page).getByText('طلب الاستفسار غير موجود.').waitFor()
  await waitForValue(() => notes.inputValue(), 'لم يُحفظ بعد')
  await answer(true)
  await toast(page, 'تم حذف طلب الاستفسار بنجاح.')
  await notes.waitFor({ state: 'detached' })
})
