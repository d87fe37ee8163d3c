import { test } from 'node:test'
import type { Page, Route } from 'playwright-core'
import { insertRow, updateRow } from '../../../src/db/rows.ts'
import { OTHER_COMPANY, openPage, PLATFORM_ADMIN, startServer, tokenOf } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

const { url } = await startServer()
const LIST = '**/api/superadmin/companies?*'
const NILE = 'شركة النيل للتجارة والتوزيع'
const DELTA = 'مؤسسة الدلتا للمقاولات'

const openCompanies = (): Promise<Page> =>
  openPage(`${url}/super-admin?token=${tokenOf(PLATFORM_ADMIN)}#/companies`)

const askToDelete = (page: Page, company: string) =>
  page.locator('tr', { hasText: company }).getByRole('button', { name: 'حذف الشركة وجميع بياناتها' }).click()

test('a refusal and a failure are not shown as an empty list', async () => {
  const page = await openCompanies()
  await page.locator('tr', { hasText: NILE }).waitFor()
  const answers: [status: number, message: string, shown: string][] = [
    [400, 'database is locked', 'database is locked'],
    [403, 'Access Denied', 'Access Denied'],
  ]
  for (const [status, message, shown] of answers) {
    const answer = (route: Route) => route.fulfill({ status, json: { success: false, message } })
    await page.route(LIST, answer)
    await page.reload()
    await page.locator('.status-card', { hasText: shown }).waitFor()
    await page.getByRole('button', { name: 'إضافة شركة جديدة' }).waitFor()
    await page.unroute(LIST, answer)
  }
})

test('a late preview does not appear in the dialog of another company', async () => {
  const page = await openCompanies()
  const held: Route[] = []
  await page.route('**/comp_nile/deletion-preview', (route) => void held.push(route))
  const dialog = page.locator('.modal-content')
  const asked = page.waitForRequest('**/comp_nile/deletion-preview')
  await askToDelete(page, NILE)
  await asked
  await dialog.getByRole('button', { name: 'إغلاق' }).click()
  await askToDelete(page, DELTA)
  await dialog.locator('mark', { hasText: DELTA }).waitFor()

  const answered = page.waitForResponse('**/comp_nile/deletion-preview')
  await held[0]?.continue()
  await (await answered).finished()
  await page.evaluate(() => new Promise(requestAnimationFrame))
  await waitForValue(() => dialog.locator('mark').innerText(), DELTA)

  // After a refused deletion, the form keeps its content and the list shows the new status.
  const refuse = (route: Route) => {
    updateRow('companies', OTHER_COMPANY, { status: 'DELETED' })
    return route.fulfill({ status: 400, json: { success: false, message: 'القرص ممتلئ' } })
  }
  await page.route('**/api/superadmin/companies/comp_delta', refuse)
  await page.locator('#confirm_company_name_input').fill(DELTA)
  await page.locator('#confirm_explicit_checkbox').check()
  await page.getByRole('button', { name: 'حذف الشركة نهائياً' }).click()
  await dialog.getByText('تعذر استكمال حذف الشركة: القرص ممتلئ').waitFor()
  await page.locator('tr', { hasText: DELTA }).getByText('حذف لم يكتمل').waitFor()
  await waitForValue(() => page.locator('#confirm_company_name_input').inputValue(), DELTA)
  await page.unroute('**/api/superadmin/companies/comp_delta', refuse)
  await page.getByRole('button', { name: 'حذف الشركة نهائياً' }).click()
  await page.getByText('تم حذف سجل الشركة و1 مستخدم').waitFor()
})

test('an incomplete deletion is shown and can be undone', async () => {
  insertRow('companies', { id: 'comp_half', name: 'نصف محذوفة', status: 'DELETED' })
  const page = await openCompanies()
  const company = page.locator('tr', { hasText: 'نصف محذوفة' })
  await company.getByText('حذف لم يكتمل').waitFor()
  await company.getByRole('button', { name: 'استكمال الحذف' }).waitFor()
  await company.getByRole('button', { name: 'التراجع عن الحذف' }).click()
  await page.getByRole('button', { name: 'تفعيل واستئناف' }).click()
  await company.getByRole('button', { name: 'إيقاف' }).waitFor()
  await waitForValue(() => page.getByText('حذف لم يكتمل').count(), 0)
})

test('every company can be found by its page and by a search', async () => {
  for (let i = 0; i < 25; i++)
    insertRow('companies', {
      id: `comp_new_${i}`,
      name: `شركة جديدة ${i}`,
      status: 'ACTIVE',
      created_at: '2030-01-01',
    })
  const page = await openCompanies()
  const nile = page.locator('tr', { hasText: NILE })
  await page.getByText('جميع الشركات والعملاء (27)').waitFor()
  await page.locator('tr', { hasText: 'شركة جديدة 24' }).getByText('0 مستخدم').waitFor()
  await waitForValue(() => nile.count(), 0)
  await page.getByRole('button', { name: 'التالي' }).click()
  await nile.waitFor()
  await page.locator('#sa-company-search').fill('لا أحد')
  await page.getByText('لا توجد شركات مطابقة').waitFor()
  await page.locator('#sa-company-search').fill('النيل')
  await nile.getByRole('button', { name: 'إيقاف' }).waitFor()
})
