import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Dialog, Page, Route } from 'playwright-core'
import type { SessionDetails } from '../../../src/access/types.ts'
import type { RolesAnswer } from '../../../src/company/roles.ts'
import type { CompanyUser } from '../../../src/company/users.ts'
import { db } from '../../../src/db/connections.ts'
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { ADMIN, OTHER_ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue, waitUntil } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  server = await startServer()
  page = await openPage(`${server.url}/app#/settings/users`, ADMIN)
})

const dialog = () => page.getByRole('dialog')
const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click()
const toast = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()
const open = (route: string) => page.goto(`${server.url}/app#/settings/${route}`)
const rowOf = (text: string) => page.locator('tbody tr', { hasText: text }).first()

const roles = async () => (await server.api<RolesAnswer>('GET', 'tenant/roles')).data.roles
const keysOf = async (id: string) => (await roles()).find((role) => role.id === id)?.permissions ?? []

it('gives a user the permissions of the role and additional ones, and changes phone and role', async () => {
  const SALES = 'role_sales'
  const BUYING = 'role_purchasing'
  const MORE = 'accounting.journal.view'
  const KEPT = 'sales.customer.view'
  const clerk = async () =>
    (await server.api<CompanyUser[]>('GET', 'tenant/users')).data.find(({ username }) => username === 'منى_1')
  const mayDo = async (...expected: string[]) => {
    const id = (await clerk())?.id
    const { data } = await server.api<SessionDetails>('GET', 'auth/me', undefined, id)
    assert.deepEqual(data.permissions.toSorted(), [...new Set(expected)].sort())
    const { status } = await server.api('GET', 'tenant/customers', undefined, id)
    assert.equal(status, expected.includes(KEPT) ? 200 : 403)
  }
  const box = (key: string) => dialog().locator(`.user-perm-checkbox[value="${key}"]`)
  const edit = () => rowOf('منى_1').getByRole('button', { name: 'تعديل الصلاحيات' }).click()
  const save = async () => {
    await press('حفظ وتحديث الصلاحيات')
    await dialog().waitFor({ state: 'detached' })
  }

  await press('إضافة / دعوة مستخدم جديد')
  await page.fill('#username', 'منى_1')
  await page.fill('#name', 'منى <b>سالم</b>')
  await page.fill('#password', '12345')
  await page.selectOption('#roleId', SALES)
  await press('حفظ وإنشاء حساب المستخدم')
  await dialog().getByText('كلمة المرور يجب أن لا تقل عن 6 أحرف.').waitFor()
  await page.fill('#password', '123456')
  await press('حفظ وإنشاء حساب المستخدم')
  await rowOf('منى_1').getByText('منى <b>سالم</b>').waitFor()
  const selling = await keysOf(SALES)
  await mayDo(...selling)

  await edit()
  await waitForValue(async () => [await box(KEPT).isChecked(), await box(KEPT).isDisabled()], [true, true])
  await dialog().getByPlaceholder('بحث في الصلاحيات').fill('قيود اليوميه')
  await waitForValue(() => box('hr.employee.view').isVisible(), false)
  await dialog().getByRole('group', { name: 'قيود اليومية' }).getByRole('checkbox', { name: 'عرض' }).check()
  await save()
  await mayDo(...selling, MORE)

  await edit()
  await page.fill('#phone', '01012345678')
  const sent = page.waitForRequest((request) => request.method() === 'PUT')
  await save()
  assert.deepEqual((await sent).postDataJSON(), { phone: '01012345678', asRead: { phone: '' } })
  await mayDo(...selling, MORE)

  await edit()
  await page.selectOption('#roleId', BUYING)
  await waitForValue(async () => [await box(KEPT).isChecked(), await box(MORE).isChecked()], [false, true])
  await save()
  const buying = await keysOf(BUYING)
  await mayDo(...buying, MORE)

  // Permissions without a checkbox are kept, and so are those that a colleague grants meanwhile.
  await server.api('PUT', `tenant/users/${(await clerk())?.id}`, {
    permissions: [MORE, 'projects.project.view'],
  })
  await press('تحديث البيانات')
  await toast('تم تحديث البيانات بنجاح.')
  await edit()
  await server.api('PUT', `tenant/users/${(await clerk())?.id}`, {
    permissions: [MORE, 'projects.project.view', 'hr.shift.view'],
  })
  await box(MORE).uncheck()
  await box(KEPT).check()
  await page.selectOption('#roleId', '')
  await save()
  await mayDo(KEPT, 'projects.project.view', 'hr.shift.view')
})

it('keeps permissions outside the matrix when a role is saved, and locks shared roles for other companies', async () => {
  await open('roles')
  await page.getByRole('button', { name: 'التصنيع' }).click()
  const before = await keysOf('role_production')
  assert.ok(before.includes('manufacturing.bom.print_list'))
  await page.locator('input[value="manufacturing.bom.delete"]').uncheck()
  await press(/^حفظ الصلاحيات/)
  await toast('تم حفظ وتحديث صلاحيات الدور بنجاح.')
  const after = before.filter((key) => key !== 'manufacturing.bom.delete')
  assert.deepEqual((await keysOf('role_production')).toSorted(), after.toSorted())
  await page.locator('.role-entry[aria-current]').getByText(String(after.length)).waitFor()

  // A colleague removes a permission while this form adds another.
  const TAKEN = 'manufacturing.bom.edit'
  const GIVEN = 'sales.customer.view'
  await page.locator(`input[value="${GIVEN}"]`).check()
  await server.api('PUT', 'tenant/roles/role_production/permissions', {
    permissions: after.filter((key) => key !== TAKEN),
  })
  await press(/^حفظ الصلاحيات/)
  await page.waitForFunction(
    (key) => document.querySelector<HTMLInputElement>(`input[value="${key}"]`)?.checked === false,
    TAKEN,
  )
  const both = [...after.filter((key) => key !== TAKEN), GIVEN]
  assert.deepEqual((await keysOf('role_production')).toSorted(), both.toSorted())
  await page.locator('.role-entry[aria-current]', { hasText: 'التصنيع' }).waitFor()

  // Unsaved changes to a role are asked about before another one is shown.
  await page.locator(`input[value="${TAKEN}"]`).check()
  await page.getByRole('button', { name: 'المحاسب' }).click()
  await page.locator('.role-entry[aria-current]', { hasText: 'التصنيع' }).waitFor()
  page.once('dialog', (question) => question.accept())
  await press('دور مخصص')
  await page.fill('#name', 'مراقب جودة')
  await press('إنشاء الدور')
  await page.locator('.role-entry[aria-current]', { hasText: 'مراقب جودة' }).getByText('0').waitFor()

  const guest = await openPage(`${server.url}/app#/settings/roles`, OTHER_ADMIN)
  await guest.getByText('هذا الدور النظامي مشترك بين جميع المنشآت').waitFor()
  await waitForValue(() => guest.locator('.matrix input:enabled').count(), 0)
  await waitForValue(() => guest.getByRole('button', { name: 'حفظ الصلاحيات' }).count(), 0)
})

it("saves the company's profile and settings, and does not offer closed fiscal years", async () => {
  const year = (name: number) =>
    server.api<FiscalYear>('POST', 'tenant/fiscal-years', {
      name: String(name),
      start_date: `${name}-01-01`,
      end_date: `${name}-12-31`,
    })
  const { data: old } = await year(2025)
  const { data: next } = await year(2027)
  const { data: closed } = await year(2024)
  await server.api('POST', `tenant/fiscal-years/${old.id}/set-active`)
  await server.api('PUT', 'tenant/settings', { default_tax_rate: '5' })
  db.run('UPDATE fiscal_years SET is_closed = 1 WHERE id = ?', closed.id)
  await page.evaluate(() => {
    const { erpModules } = globalThis as unknown as { erpModules: Record<string, unknown> }
    erpModules.renderEtaSettings = (view: HTMLElement) => view.replaceChildren('invoices')
  })

  await open('company')
  await page.getByRole('tab', { name: 'الفاتورة الإلكترونية' }).click()
  await page.getByText('invoices').waitFor()
  await page.getByRole('tab', { name: 'بيانات الشركة' }).click()
  await page.fill('#prof-name', 'النيل "الدولية" <i>')
  await page.selectOption('#prof-country', 'Kuwait')
  await press('حفظ بيانات الشركة')
  await page.locator('#sidebar-company-name', { hasText: 'النيل "الدولية" <i>' }).waitFor()
  await page.getByRole('tab', { name: 'الفاتورة الإلكترونية' }).waitFor({ state: 'detached' })

  await page.getByRole('tab', { name: 'الإعدادات الإقليمية والمالية' }).click()
  const option = (one: FiscalYear) => page.locator(`#set-active-fiscal-year option[value="${one.id}"]`)
  await waitForValue(
    async () => [await option(closed).isDisabled(), await option(next).isDisabled()],
    [true, false],
  )
  // A focused field keeps its value during a refresh.
  await page.focus('#set-active-fiscal-year')
  await page.selectOption('#set-active-fiscal-year', next.id)
  await waitForValue(() => page.inputValue('#set-fy-end-date'), '2027-12-31')
  const activeYear = () =>
    page.evaluate(
      () => (globalThis as unknown as { currentActiveFiscalYear: FiscalYear }).currentActiveFiscalYear?.id,
    )
  assert.notEqual(await activeYear(), next.id)
  // Changing the currency or the fiscal year asks for confirmation.
  const agree = (dialog: Dialog) => dialog.accept()
  page.on('dialog', agree)
  await page.selectOption('#set-currency', 'KWD')
  await page.fill('#set-tax-rate', '')
  await press('حفظ الإعدادات')
  await page.locator('.field:has(#set-tax-rate) .field-error').waitFor()
  await page.fill('#set-tax-rate', '0')
  await press('حفظ الإعدادات')
  await toast('تم حفظ إعدادات الشركة والعملة والمنطقة الزمنية بنجاح.')
  await waitForValue(activeYear, next.id)
  const { data } = await server.api<Record<string, unknown>>('GET', 'tenant/settings')
  assert.deepEqual(
    [
      data.currency,
      data.country,
      data.number_decimal_places,
      data.default_tax_rate,
      data.current_fiscal_year_id,
    ],
    ['KWD', 'Kuwait', '3', '0', next.id],
  )

  // A colleague changes the fiscal year and a prefix while the tax rate is being edited here.
  await page.fill('#set-tax-rate', '5')
  await server.api('POST', `tenant/fiscal-years/${old.id}/set-active`)
  await server.api('PUT', 'tenant/settings', { invoice_prefix: 'S-' })
  await press('حفظ الإعدادات')
  const stored = async () => {
    const { data } = await server.api<Record<string, unknown>>('GET', 'tenant/settings')
    return [data.default_tax_rate, data.invoice_prefix, data.current_fiscal_year_id]
  }
  await waitForValue(stored, ['5', 'S-', old.id])
  await waitForValue(activeYear, old.id)

  // The chosen year is closed before the form is saved.
  await page.waitForFunction(
    (id) => document.querySelector<HTMLSelectElement>('#set-active-fiscal-year')?.value === id,
    old.id,
  )
  await page.focus('#set-active-fiscal-year')
  await page.selectOption('#set-active-fiscal-year', next.id)
  db.run('UPDATE fiscal_years SET is_closed = 1 WHERE id = ?', next.id)
  await press('حفظ الإعدادات')
  await toast('لم تتغير السنة المالية النشطة')
  page.off('dialog', agree)

  page.once('dialog', (question) => question.accept())
  await page.focus('#set-inv-prefix')
  await page.fill('#set-inv-prefix', 'X-')
  await press('تحديث البيانات')
  await page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('#set-inv-prefix')?.value === 'S-',
  )
})

it('reports a conflict when two managers change the same field of a user or of the company', async () => {
  const told = 'لأن السجل تغيّر بعد أن فتحته'
  await open('users')
  await rowOf('منى_1').getByRole('button', { name: 'تعديل الصلاحيات' }).click()
  await page.fill('#phone', '0111')
  const { data } = await server.api<CompanyUser[]>('GET', 'tenant/users')
  const clerk = data.find(({ username }) => username === 'منى_1')
  await server.api('PUT', `tenant/users/${clerk?.id}`, { phone: '0122' })
  await press('حفظ وتحديث الصلاحيات')
  await dialog().getByText(told).waitFor()
  await page.evaluate(() => (globalThis as unknown as { closeModal(force: true): void }).closeModal(true))

  await open('company')
  await page.getByRole('tab', { name: 'بيانات الشركة' }).click()
  const shown = await page.inputValue('#prof-tax-number')
  await page.fill('#prof-tax-number', '111')
  await server.api('PUT', 'tenant/profile', { tax_number: '222', phone: '0133' })
  await press('حفظ بيانات الشركة')
  await toast(told)
  await page.fill('#prof-tax-number', shown)
  const { data: profile } = await server.api<{ tax_number: string }>('GET', 'tenant/profile')
  assert.equal(profile.tax_number, '222')
})

it('keeps input typed while a form is being saved, and saves it the next time', async () => {
  await open('company')
  const save = () => press('حفظ بيانات الشركة')
  const stored = async () => {
    const { data } = await server.api<Record<string, unknown>>('GET', 'tenant/profile')
    return [data.phone, data.address]
  }
  await page.fill('#prof-phone', '0144')
  const road = Promise.withResolvers<void>()
  await page.route('**/api/tenant/profile', (route) => road.promise.then(() => route.fallback()))
  const sent = page.waitForRequest((request) => request.method() === 'PUT')
  await save()
  await sent
  await page.fill('#prof-phone', '0155')
  await page.fill('#prof-address', 'الإسكندرية')
  road.resolve()
  await waitForValue(stored, ['0144', null])
  await save()
  await waitForValue(stored, ['0155', 'الإسكندرية'])
  // Until the answer arrives, the page would ask whether to discard the input.
  await page.locator('#tab-profile [type=submit]:enabled').waitFor()
})

it('keeps showing what was saved when the answer of an earlier refresh arrives', async () => {
  await open('company')
  await page.getByRole('tab', { name: 'الإعدادات الإقليمية والمالية' }).click()
  await page.locator('#set-tax-rate').waitFor()
  const refreshes: Route[] = []
  await page.route('**/api/tenant/settings', (route) =>
    route.request().method() === 'GET' ? void refreshes.push(route) : route.fallback(),
  )
  await server.api('PUT', 'tenant/settings', { production_prefix: 'T-' })
  await waitUntil(() => refreshes.length === 1)
  const response = await refreshes[0]?.fetch()
  await page.fill('#set-tax-rate', '7')
  await press('حفظ الإعدادات')
  await toast('تم حفظ إعدادات الشركة والعملة والمنطقة الزمنية بنجاح.')
  await refreshes[0]?.fulfill({ response })
  await waitUntil(() => refreshes.length === 2)
  await waitForValue(() => page.inputValue('#set-tax-rate'), '7')
  await page.unroute('**/api/tenant/settings')
})

it('shows a refused list as an error', async () => {
  const refusal = { status: 401, json: { success: false, message: 'انتهت الجلسة.' } }
  await page.route('**/api/tenant/{branches,users}', (route) => route.fulfill(refusal))
  for (const route of ['branches', 'users']) {
    await open(route)
    await page.getByText('انتهت الجلسة.').waitFor()
    await waitForValue(() => page.locator('.view table').count(), 0)
  }
  await page.unroute('**/api/tenant/{branches,users}')
  await open('branches')
  await press('إضافة فرع')
  await page.fill('#code', 'BR-03')
  await page.fill('#name', 'فرع المنصورة')
  await dialog().getByRole('button', { name: 'إضافة فرع' }).click()
  await rowOf('BR-03').getByText('فرع المنصورة').waitFor()
  await page.getByText('فروع الشركة (2)').waitFor()
})

it('enables, tests and disables the protection password, and says when no password was checked', async () => {
  await open('security')
  const test = async (password: string, result: string) => {
    await page.fill('#tx-sec-test-input', password)
    await press('تحقق الآن')
    await page.locator('#tx-sec-test-result', { hasText: result }).waitFor()
  }
  await test('anything', 'الحماية متوقفة')
  await page.check('#tx-sec-enabled')
  await press('حفظ إعدادات الأمان')
  await toast('يجب تعيين كلمة مرور الحركات قبل تفعيل الحماية.')
  await page.fill('#tx-sec-new-pwd', 'secret')
  await page.fill('#tx-sec-confirm-pwd', 'secret ')
  await press('حفظ إعدادات الأمان')
  await toast('كلمة المرور الجديدة غير متطابقة مع التأكيد.')
  await page.fill('#tx-sec-confirm-pwd', 'secret')
  await press('حفظ إعدادات الأمان')
  await page.getByText('كلمة المرور مضبوطة ومفعلة').waitFor()
  await test('secret', 'كلمة المرور صحيحة ومعتمدة بنجاح!')
  await test('wrong', 'كلمة المرور غير صحيحة')
  await page.uncheck('#tx-sec-enabled')
  await page.fill('#tx-sec-current-pwd', 'secret')
  await press('حفظ إعدادات الأمان')
  await page.waitForFunction(() => !document.querySelector<HTMLInputElement>('#tx-sec-current-pwd')?.value)
  await test('wrong', 'الحماية متوقفة')
})

it('shows the support contact to a user without administration rights', async () => {
  const clerk = await openPage(`${server.url}/app#/settings/about`, 'user_nile_clerk')
  await clerk.getByText('قنوات الدعم الفني').waitFor()
  await clerk.getByRole('button', { name: 'عرض تفاصيل التشخيص' }).click()
  await clerk.getByText('● غير محدد').waitFor()
  await clerk.getByRole('button', { name: 'نسخ تقرير التشخيص للحافظة' }).click()
  await clerk.locator('.toast', { hasText: 'تم نسخ تقرير التشخيص للحافظة بنجاح.' }).waitFor()
})
