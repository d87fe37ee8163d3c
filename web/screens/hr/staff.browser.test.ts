import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import {
  getProtectionConfig,
  setProtectionPassword,
  switchProtection,
} from '../../../src/access/protection.ts'
import { db } from '../../../src/db/connections.ts'
import { PERMISSIONS } from '../../../src/db/permissionCatalogue.ts'
import { insertRow } from '../../../src/db/rows.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, COMPANY, openPage, startServer, type TestServer, TODAY } from '../../../tests/harness.ts'
import { readPrintout } from '../../../tests/printouts.ts'
import { waitForValue } from '../../../tests/waiting.ts'
import { openWalker } from '../../../tests/walk.ts'
import type { Member } from '../../kit/act.ts'

const YEAR = TODAY.slice(0, 4)
const LAST_DAY = `${YEAR}-12-31`

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  insertRow('users', {
    id: 'user_mona',
    company_id: COMPANY,
    name: 'منى',
    username: 'mona',
    status: 'ACTIVE',
  })
  insertRow('user_roles', { id: 'ur_mona', user_id: 'user_mona', role_id: 'role_company_admin' })
  server = await startServer()
  page = await openPage(`${server.url}/app#/hr`, ADMIN)
})

const dialog = () => page.getByRole('dialog')
const rowOf = (text: string) => page.locator('tbody tr', { hasText: text }).first()
const press = (name: string) => dialog().getByRole('button', { name, exact: true }).last().click()
const tab = (name: string) => page.getByRole('tab', { name, exact: true }).click()

async function pickEmployee(): Promise<void> {
  const field = dialog().locator('#employee_id')
  await field.fill('كريم')
  await field.press('Enter')
}

it('a department, a shift and an employee can be created, and an edit keeps their assignment', async () => {
  await page.getByRole('button', { name: 'إضافة قسم', exact: true }).click()
  await page.fill('#name', 'الإنتاج')
  await press('حفظ القسم')
  await rowOf('الإنتاج').waitFor()
  await tab('الورديات وجداول الدوام')
  await page.getByRole('button', { name: 'إضافة وردية / جدول دوام' }).click()
  await page.fill('#name', 'الصباحية')
  await page.fill('#start_time', '08:00')
  await page.fill('#end_time', '16:00')
  await page.check('[name=is_default]')
  await press('حفظ الوردية')
  await rowOf('الصباحية').getByText('الافتراضية').waitFor()

  await page.getByRole('button', { name: 'إضافة موظف جديد' }).first().click()
  await page.fill('#first_name', 'كريم')
  await page.fill('#last_name', 'سعد')
  await dialog().locator('#department_id').selectOption({ label: 'الإنتاج (DEP-001)' })
  await press('+ إضافة وظيفة')
  await page.fill('#name', 'نجار')
  await press('حفظ الوظيفة')
  await dialog().locator('#position_id option:checked', { hasText: 'نجار' }).waitFor({ state: 'attached' })
  await page.fill('#basic_salary', '4500.75')
  await press('حفظ الموظف وإنشاء الحساب المالي')
  await rowOf('كريم سعد').waitFor()

  // Without access to these lists, the form must not send the fields that use them.
  const hidden = /tenant\/(departments|positions|work-shifts)$/
  const refusal = { status: 403, json: { success: false, error: 'لا صلاحية', message: 'لا صلاحية' } }
  await page.route(hidden, (route) => route.fulfill(refusal))
  await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#phone', '01012345678')
  const sent = page.waitForRequest((request) => request.method() === 'PUT')
  await press('حفظ التعديلات ومزامنة الحساب المالي')
  const body = (await sent).postDataJSON()
  assert.deepEqual(body, {
    phone: '01012345678',
    asRead: { phone: '' },
    managerApproval: body.managerApproval,
  })
  await rowOf('01012345678').waitFor()
  await page.unroute(hidden)

  await rowOf('كريم سعد').getByRole('button', { name: 'ملف' }).click()
  await dialog().getByText('التفاصيل الشخصية والإدارية').waitFor()
  await press('إغلاق')
})

it('a dismissed employee gets a last working day, which is removed when the employee returns', async () => {
  const stored = () =>
    db.get('SELECT status, is_active, termination_date FROM employees WHERE name = ?', 'كريم سعد')
  const edit = async (status: string) => {
    await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
    await page.selectOption('#status', status)
  }
  const save = async () => {
    await press('حفظ التعديلات ومزامنة الحساب المالي')
    await dialog().waitFor({ state: 'hidden' })
  }
  await edit('TERMINATED')
  await page.fill('#termination_date', '')
  await press('حفظ التعديلات ومزامنة الحساب المالي')
  await dialog().locator('#termination_date:invalid').waitFor()
  // Selecting the status again proposes today.
  await page.selectOption('#status', 'ON_LEAVE')
  await page.selectOption('#status', 'TERMINATED')
  await save()
  assert.deepEqual(stored(), { status: 'TERMINATED', is_active: 0, termination_date: TODAY })
  await edit('ACTIVE')
  await save()
  assert.deepEqual(stored(), { status: 'ACTIVE', is_active: 1, termination_date: null })
})

it('an edit asks for the manager password if protection was enabled after the form was opened', async () => {
  await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#work_location', 'طنطا')
  setProtectionPassword(COMPANY, 'حارس-1')
  switchProtection(COMPANY, true)
  await press('حفظ التعديلات ومزامنة الحساب المالي')
  await dialog().locator('#late-approval:focus').waitFor()
  // The placeholder sent instead of a password does not count as a failed attempt.
  assert.equal(getProtectionConfig(COMPANY).failedAttempts, 0)
  await page.keyboard.type('حارس-1')
  await press('حفظ التعديلات ومزامنة الحساب المالي')
  await dialog().waitFor({ state: 'hidden' })
  const stored = db.get<{ work_location: string }>('SELECT work_location FROM employees')
  assert.equal(stored?.work_location, 'طنطا')
  switchProtection(COMPANY, false)
})

it('two users can edit an employee at the same time, and conflicts are reported for fields that both changed', async () => {
  const mona = await openPage(`${server.url}/app#/hr`, 'user_mona')
  for (const one of [mona, page]) {
    await one.locator('tbody tr', { hasText: 'كريم سعد' }).getByRole('button', { name: 'تعديل' }).click()
    await one.locator('#address').waitFor()
  }
  const save = (one: Page) =>
    one.getByRole('button', { name: 'حفظ التعديلات ومزامنة الحساب المالي', exact: true }).click()
  await mona.fill('#contract_end_date', LAST_DAY)
  await mona.fill('#notes', 'لا يُجدد عقده')
  await save(mona)
  await mona.getByRole('dialog').waitFor({ state: 'hidden' })

  await page.fill('#address', 'طنطا')
  await page.fill('#notes', 'انتقل إلى طنطا')
  await save(page)
  await dialog().getByText('وآخر من عدّله: منى').waitFor()
  // The form keeps the input. Without the field that both users changed, the rest is saved.
  await page.fill('#notes', '')
  await save(page)
  await dialog().waitFor({ state: 'hidden' })
  await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
  const shown = () =>
    Promise.all(['#address', '#contract_end_date', '#notes'].map((field) => page.inputValue(field)))
  await waitForValue(shown, ['طنطا', LAST_DAY, 'لا يُجدد عقده'])
  await press('إلغاء')
})

it('a late check-in can be corrected, and the history shows both records', async () => {
  await page.getByRole('button', { name: 'تسجيل حضور/انصراف' }).click()
  await pickEmployee()
  await page.fill('#check_in', '08:40')
  await dialog().getByText('متأخر: 40 دقيقة').waitFor()
  await page.fill('#attendance_date', '2026-12-22')
  await press('حفظ سجل الحضور')
  await rowOf('كريم سعد').getByText('حضور متأخر').waitFor()
  await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#check_in', '08:00')
  await page.fill('#check_out', '18:43')
  await page.selectOption('#status', 'PRESENT')
  await page.fill('#adjustment_reason', 'مأمورية')
  await press('حفظ التعديل وتوثيق المراجعة')
  await rowOf('كريم سعد').getByText('حضور منتظم').waitFor()
  await rowOf('كريم سعد').getByRole('button', { name: 'السجل' }).click()
  await dialog().getByText('تعديل يدوي للحضور').waitFor()
  await dialog().getByText('إجمالي الحركات المسجلة: 2').waitFor()
  await press('إغلاق النافذة')
  await page.getByTitle('تبديل اتجاه الترتيب').click()
  await page.getByRole('button', { name: '↑ تصاعدي' }).waitFor()
  await page.getByRole('button', { name: 'التاريخ ▲' }).click()
  await page.getByRole('button', { name: '↓ تنازلي' }).waitFor()
  // All columns fit, so that the actions are visible without scrolling.
  const place = page.locator('#hr-attendance > .table-wrap:has(tbody)')
  await waitForValue(() => place.evaluate((shown) => shown.clientWidth > 0), true)
  assert.equal(await place.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth), 0)
})

it('leave can be requested, approved and reversed, and the balance follows', async () => {
  await tab('الإجازات والأرصدة')
  await page.getByRole('button', { name: 'احتساب الاستحقاق الدوري' }).click()
  await press('احتساب الاستحقاق')
  await page
    .locator('#leave-balances')
    .getByText(/: 21 يوم/)
    .waitFor()
  await page.getByRole('button', { name: 'تقديم طلب إجازة' }).first().click()
  await pickEmployee()
  await dialog().locator('#leave_type_id').selectOption({ index: 1 })
  // From Friday to Monday: the balance loses two days, because the weekend is left out.
  await page.fill('#start_date', `${YEAR}-12-25`)
  await page.fill('#end_date', `${YEAR}-12-28`)
  await dialog().getByLabel('استبعاد أيام العطلة').check()
  await press('تقديم الطلب للاعتماد')
  const request = page.locator('#leave-requests tbody tr').first()
  await request.getByRole('button', { name: 'اعتماد' }).waitFor()
  // The details are opened while the new balances are still loading.
  const balancesResponse = Promise.withResolvers<void>()
  await page.route(/leave-balances\?year/, (route) => balancesResponse.promise.then(() => route.fallback()))
  await request.getByRole('button', { name: 'اعتماد' }).click()
  await request.getByText('معتمدة').waitFor()
  await page.getByRole('button', { name: 'توسيع الكل' }).click()
  balancesResponse.resolve()
  await page.locator('#leave-balances').getByText('-2').first().waitFor()
  await page
    .getByText(/تفاصيل استحقاقات وأرصدة إجازات: كريم سعد .* قسم: الإنتاج/)
    .locator('..')
    .getByText(`سنة الرصيد: ${YEAR}`)
    .waitFor()
  await request.getByRole('button', { name: 'عكس/إلغاء' }).click()
  await press('تأكيد المتابعة')
  await request.getByText('معكوسة').waitFor()
  await page.selectOption('#hr-leaveTypeId', { index: 2 })
  await request.getByText('معكوسة').waitFor({ state: 'detached' })
  await page.selectOption('#hr-leaveTypeId', '')
  await page.getByRole('button', { name: 'أنواع وسياسات الإجازات' }).click()
  await dialog().getByText('LVT-001').waitFor()
  await press('إغلاق')
})

it('the balance form shows the stored values and sends only changed ones', async () => {
  const employee_id = db.get<{ id: string }>("SELECT id FROM employees WHERE name = 'كريم سعد'")?.id
  const leave_type_id = db.get<{ id: string }>("SELECT id FROM leave_types WHERE code = 'LVT-001'")?.id
  const lastYear = Number(YEAR) - 1
  const balance = { employee_id, leave_type_id, year: lastYear }
  const change = (days: object) => server.api('POST', 'tenant/leave-balances', { ...balance, ...days })
  await change({ opening_balance: 4, carried_forward_days: 6 })

  // The response is delayed, and the form cannot be saved before it arrives.
  const isAsked = Promise.withResolvers<void>()
  const mayAnswer = Promise.withResolvers<void>()
  await page.route(/leave-balances\?employee_id/, async (route) => {
    isAsked.resolve()
    await mayAnswer.promise
    await route.continue()
  })
  await page.getByRole('button', { name: 'ضبط الرصيد الافتتاحي / التسويات' }).click()
  await page.fill('#year', String(lastYear))
  await pickEmployee()
  await isAsked.promise
  const save = dialog().getByRole('button', { name: 'حفظ وتحديث الرصيد' })
  await waitForValue(
    async () => [await save.isDisabled(), await page.isDisabled('#manual_adjustment_days')],
    [true, true],
  )
  mayAnswer.resolve()
  await page.locator('#opening_balance:enabled').waitFor()
  const shown = ['opening_balance', 'accrued_days', 'carried_forward_days', 'manual_adjustment_days']
  await waitForValue(() => Promise.all(shown.map((id) => page.inputValue(`#${id}`))), ['4', '0', '6', '0'])

  // Another user changes a different field, which is kept, and then the same one, which must not be
  // overwritten.
  await change({ opening_balance: 5 })
  await page.fill('#manual_adjustment_days', '2.3')
  await save.click()
  await dialog().getByText('أدخل عددًا من مضاعفات 0.5.').waitFor()
  await page.fill('#manual_adjustment_days', '2')
  await change({ manual_adjustment_days: 1 })
  await save.click()
  await dialog().getByText('لم يُحفظ شيء، لأن السجل تغيّر بعد أن فتحته').waitFor()
  await change({ manual_adjustment_days: 0 })
  await save.click()
  await dialog().waitFor({ state: 'hidden' })
  await page.unroute(/leave-balances\?employee_id/)

  // Balances of the previous year remain accessible.
  await page.getByLabel('سنة الأرصدة').selectOption(String(lastYear))
  await page.locator('#leave-balances').getByText('إجازة سنوية اعتيادية: 13 يوم').waitFor()
  await page.getByRole('heading', { name: `لعام (${lastYear})` }).waitFor()
  const requests = page.locator('#leave-requests')
  await page.getByLabel('سنة الطلبات').selectOption(String(lastYear))
  await requests.getByText('لا توجد طلبات إجازات').waitFor()
  await page.getByLabel('سنة الطلبات').selectOption(YEAR)
  await requests.getByText('كريم سعد').waitFor()
})

it('a shift that another user has just deactivated stays inactive', async () => {
  await tab('الورديات وجداول الدوام')
  // The user opens another tab during the request and stays there.
  await page.route(/toggle-status/, async (route) => {
    db.run("UPDATE work_shifts SET is_active = 0 WHERE name = 'الصباحية'")
    await tab('الأقسام الإدارية')
    await route.continue()
  })
  await rowOf('الصباحية').getByRole('button', { name: 'تعطيل' }).click()
  await page.locator('.toast', { hasText: 'الوردية' }).first().waitFor()
  await page.getByRole('tab', { name: 'الأقسام الإدارية', selected: true }).waitFor()
  await tab('الورديات وجداول الدوام')
  await rowOf('الصباحية').getByText('معطلة').waitFor()
  assert.equal(db.get<{ is_active: number }>('SELECT is_active FROM work_shifts')?.is_active, 0)
})

it('a user with view permissions is offered no forbidden action', async () => {
  const user = { id: 'user_reader', company_id: COMPANY, name: 'ناظر', username: 'reader', status: 'ACTIVE' }
  insertRow('users', user)
  insertRow('roles', { id: 'role_reader', company_id: COMPANY, name: 'ناظر', code: 'READER' })
  insertRow('user_roles', { id: 'ur_reader', user_id: user.id, role_id: 'role_reader' })
  for (const { id } of PERMISSIONS.filter(({ module, action }) => module === 'hr' && action === 'view'))
    insertRow('role_permissions', { id: `rp_${id}`, role_id: 'role_reader', permission_id: id })
  // A pending request offers more actions than others.
  db.run("UPDATE leave_requests SET status = 'PENDING'")

  const walker = await openWalker(server.url, user.id)
  const { page: reader } = walker
  const refusals: string[] = []
  reader.on('response', (got) => got.status() === 403 && refusals.push(got.url()))
  await walker.openApplication('#/hr')
  /** Actions on the page that this user must not call. */
  const forbidden = () =>
    reader.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('[data-act-click]')]
        .map(({ dataset }) => String(JSON.parse(dataset.actClick ?? '[]')[1]))
        .filter((name) => (erpModules?.[name] as Member | undefined)?.isAllowed?.() === false),
    )
  const pressed: string[] = []
  const tabs = reader.locator('.view [role=tab]')
  await tabs.first().waitFor()
  for (let i = 0; i < (await tabs.count()); i++) {
    await tabs.nth(i).click()
    await walker.waitUntilLoaded()
    const buttons = reader.locator('.view button:not([role=tab])[data-act-click]')
    for (let j = 0; j < (await buttons.count()); j++) {
      const name = (await buttons.nth(j).getAttribute('title')) || (await buttons.nth(j).textContent())
      pressed.push(String(name).trim())
      await buttons.nth(j).dispatchEvent('click')
      await walker.waitUntilLoaded()
      const asks = reader.locator('.modal-footer [type=submit]')
      await waitForValue(
        async () => [await asks.count(), await forbidden()],
        [0, []],
        `${name} leads to a forbidden action.`,
      )
      await reader.evaluate('closeModal(true)')
    }
  }
  assert.ok(pressed.includes('السجل') && pressed.includes('أنواع وسياسات الإجازات'), pressed.join(', '))
  assert.deepEqual(refusals, [])
})

it('a user who only enters attendance can select employees without access to salaries', async () => {
  insertRow('users', {
    id: 'user_gate',
    company_id: COMPANY,
    name: 'بواب',
    username: 'gate',
    status: 'ACTIVE',
  })
  insertRow('roles', { id: 'role_gate', company_id: COMPANY, name: 'بوابة', code: 'GATE' })
  insertRow('user_roles', { id: 'ur_gate', user_id: 'user_gate', role_id: 'role_gate' })
  for (const key of ['hr.attendance.view', 'hr.attendance.create'])
    insertRow('role_permissions', { id: `rg_${key}`, role_id: 'role_gate', permission_id: key })
  insertRow('work_shifts', {
    id: 'shift_night',
    company_id: COMPANY,
    code: 'SH-9',
    name: 'الليلية',
    is_active: 1,
    start_time: '22:00',
    end_time: '06:00',
    is_overnight: 1,
  })
  const gate = await openPage(`${server.url}/app#/hr`, 'user_gate')
  const asked = gate.waitForRequest(/employees\/choices/)
  await gate.getByRole('button', { name: 'تسجيل حضور/انصراف' }).first().click()
  await asked
  const { data } = await server.api<object[]>('GET', 'tenant/employees/choices', undefined, 'user_gate')
  assert.deepEqual(Object.keys(data[0] ?? {}).toSorted(), [
    'code',
    'department_name',
    'id',
    'name',
    'shift_id',
  ])
  await gate.locator('#employee_id').fill('كريم')
  await gate.locator('#employee_id').press('Enter')
  await gate.locator('#shift_id').selectOption('shift_night')
  await gate.fill('#attendance_date', '2026-12-20')
  await gate.getByRole('button', { name: 'حفظ سجل الحضور' }).click()
  await gate.locator('tbody tr', { hasText: '22:00' }).getByText('06:00').first().waitFor()
  await gate.getByLabel('الموظف', { exact: true }).fill('EMP-0001')
  await gate.keyboard.press('Enter')
  await waitForValue(() => gate.getByLabel('الموظف', { exact: true }).inputValue(), 'كريم سعد')
})

it('a quick check-in uses date and time in the time zone of the company', async () => {
  db.run("UPDATE companies SET timezone = 'Asia/Tokyo' WHERE id = ?", COMPANY)
  const abroad = await openPage(`${server.url}/app#/hr`, ADMIN)
  await abroad.getByRole('tab', { name: 'الحضور والانصراف', exact: true }).click()
  // 18:30 on 31 December in Cairo.
  await abroad.clock.setFixedTime('2026-12-31T16:30:00Z')
  await abroad.getByRole('button', { name: 'بصمة سريعة' }).click()
  const shown = () => Promise.all(['#attendance_date', '#time'].map((field) => abroad.inputValue(field)))
  await waitForValue(shown, ['2027-01-01', '01:30'])
})

it('printed lists name the fiscal year only if their figures belong to it', async () => {
  await server.api('POST', 'tenant/customers', { name: 'شركة الأمل' })
  for (const [address, hasYear] of [
    ['hr/employees', false],
    ['hr/departments', false],
    ['hr/positions', false],
    ['sales/customers', true],
  ] as const) {
    const list = await openPage(`${server.url}/app#/${address}`, ADMIN)
    const print = () => list.locator('.list').getByRole('button', { name: 'طباعة' }).first().click()
    const paper = await readPrintout(list, print)
    assert.deepEqual([address, paper.includes(`السنة المالية ${YEAR}`)], [address, hasYear])
  }
})
