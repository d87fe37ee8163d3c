import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../../tests/harness.ts'
import { waitForValue } from '../../../../tests/waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/app#/accounting/accounts`, ADMIN)
})

const row = (code: string) =>
  page.locator('tr', { has: page.locator('td.code', { hasText: new RegExp(`^${code}$`) }) })
const submit = () => page.locator('.modal-footer [type=submit]').click()

it('keeps the tree expanded after an account has been added', async () => {
  await row('1').click()
  await row('12').click()
  await waitForValue(() => row('121').count(), 1)

  await page.getByText('إضافة حساب').click()
  await page.locator('#code').fill('121000')
  await page.locator('#name_ar').fill('خزينة المعرض')
  for (const [parent, type] of [
    ['321', 'EXPENSE'],
    ['121', 'ASSET'],
  ] as const) {
    await page.locator('#parent_id').fill(parent)
    await page.keyboard.press('Enter')
    await page.waitForFunction(
      (type) => document.querySelector<HTMLSelectElement>('#type')?.value === type,
      type,
    )
  }
  // Payments need to know whether the account is a cash box or a bank.
  await submit()
  await page.locator('select#category:focus').waitFor()
  await page.locator('#category').selectOption('CASH')
  await submit()
  await page.getByText('كود الحساب (121000) مسجل بالفعل.').waitFor()
  await waitForValue(() => page.locator('#name_ar').inputValue(), 'خزينة المعرض')

  await page.locator('#code').fill(' 121900 ')
  await submit()
  await page.getByText('تمت إضافة الحساب بنجاح.').waitFor()
  await row('121').click()
  await waitForValue(() => row('121900').innerText(), /خزينة المعرض.*مدين.*فرعي/s)
})

it('says that a posting account becomes a group, and asks only accounts for the kind of their money', async () => {
  await page.getByText('إضافة حساب').click()
  const warning = page.getByText('بعد الحفظ يصبح حساباً رئيسياً')
  const category = page.locator('#category')
  const chooseParent = async (code: string, isPosting: boolean) => {
    await page.locator('#parent_id').fill(code)
    await page.keyboard.press('Enter')
    await waitForValue(() => page.locator('#parent_id').inputValue(), new RegExp(`^${code} - `))
    await waitForValue(() => warning.isVisible(), isPosting)
  }
  await chooseParent('329001', true)
  await chooseParent('121', false)
  await page.locator('#code').fill('1218')
  await page.locator('#name_ar').fill('خزائن المزرعة')
  await category.waitFor()
  await page.locator('[name=is_posting]').uncheck()
  await category.waitFor({ state: 'hidden' })
  await submit()
  await waitForValue(() => row('1218').innerText(), /خزائن المزرعة.*رئيسي/s)

  // Once the group accepts entries, payments need to know its kind.
  await row('1218').getByTitle('تعديل الحساب').click()
  await page.locator('[name=is_posting]').check()
  await submit()
  await page.locator('select#category:focus').selectOption('BANK')
  await submit()
  await waitForValue(() => row('1218').innerText(), /خزائن المزرعة.*فرعي/s)
})

it('keeps unchanged fields when an account is edited', async () => {
  await page.route('**/tenant/accounts', (route) => route.abort())
  await row('121900').getByTitle('تعديل الحساب').click()
  await page.locator('.toast', { hasText: 'تعذر الاتصال بالخادم' }).waitFor()
  await page.unroute('**/tenant/accounts')

  await row('121900').getByTitle('تعديل الحساب').click()
  await waitForValue(() => page.locator('#parent_id').inputValue(), '121 - النقدية وما في حكمها')
  await waitForValue(() => page.locator('#category').inputValue(), 'CASH')
  await page.locator('#name_ar').fill('خزينة المعرض الجديد')
  await submit()
  await row('121900').getByText('خزينة المعرض الجديد').waitFor()
  const { data } = await server.api<{ code: string; [field: string]: unknown }[]>('GET', 'tenant/accounts')
  const [parent, account] = ['121', '121900'].map((code) => data.find((one) => one.code === code))
  assert.deepEqual(
    [account?.parent_id, account?.category, account?.name_en, account?.is_posting],
    [parent?.id, 'CASH', 'خزينة المعرض', 1],
  )
})

it('deletes only unused accounts', async () => {
  await row('121000').getByTitle('حذف الحساب نهائياً').click()
  await page.getByText('لا يمكن حذف هذا الحساب نهائياً').waitFor()
  await waitForValue(() => page.locator('.modal-body li').count(), 2)
  await waitForValue(() => page.locator('.modal-content [type=password]').count(), 0)
  await page.getByText('إغلاق', { exact: true }).click()

  const protection = { enabled: true, newPassword: 'Guard-1', confirmPassword: 'Guard-1' }
  assert.equal((await server.api('POST', 'tenant/transaction-security', protection)).success, true)
  await row('121900').getByTitle('حذف الحساب نهائياً').click()
  // The page may not know about the protection yet. The refusal then makes it ask for the password.
  await submit()
  await page.locator('#managerPassword').fill('wrong')
  await submit()
  await page.locator('.form-error', { hasText: 'كلمة' }).waitFor()
  await page.locator('#managerPassword').fill('Guard-1')
  await submit()
  await row('121900').waitFor({ state: 'detached' })
})

it("deactivates an account with a manager's approval", async () => {
  const { data } = await server.api<{ id: string; code: string }[]>('GET', 'tenant/accounts')
  const branch = data.find(({ code }) => code === '121001')
  page.once('dialog', (question) => question.accept())
  const switched = page.evaluate(`erpModules.toggleAccountActive('${branch?.id}', false)`)
  await page.locator('#managerPassword').fill('Guard-1')
  await submit()
  await switched
  await page.locator('tr.faded', { hasText: '121001' }).waitFor()
})

it('completes a chart from the standard one', async () => {
  const { data } = await server.api<{ id: string; code: string }[]>('GET', 'tenant/accounts')
  const stationery = data.find(({ code }) => code === '329001')
  const managerApproval = { password: 'Guard-1' }
  await server.api('DELETE', `tenant/accounts/${stationery?.id}`, { managerApproval })

  await page.getByText('دمج الدليل الموحد').click()
  await page.getByText('+1', { exact: true }).waitFor()
  await page.locator('#managerPassword').fill('Guard-1')
  await submit()
  await page.getByText('تم دمج الدليل الموحد بنجاح: تمت إضافة 1 حساب').waitFor()
  await page.locator('#search-input-accounts').fill('329001')
  await row('329001').waitFor()
})
