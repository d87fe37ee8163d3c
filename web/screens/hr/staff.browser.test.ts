import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { insertRow } from '../../../src/db/rows.ts'
import { fillBelievableYear } from '../../../tests/demoYear.ts'
import { ADMIN, COMPANY, openPage, startServer, type TestServer } from '../../../tests/harness.ts'

let server: TestServer
let page: Page

before(async () => {
  fillBelievableYear()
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

it('somebody gets a department and a shift, is hired, and keeps both through an edit', async () => {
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
  await page.fill('#basic_salary', '4500.75')
  await press('حفظ الموظف وإنشاء الحساب المالي')
  await rowOf('كريم سعد').waitFor()

  // Whoever may not see these lists changes nothing that stands in them.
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

it('two people have his record open: both keep their work, and one is told of what both have changed', async () => {
  const mona = await openPage(`${server.url}/app#/hr`, 'user_mona')
  for (const one of [mona, page]) {
    await one.locator('tbody tr', { hasText: 'كريم سعد' }).getByRole('button', { name: 'تعديل' }).click()
    await one.locator('#address').waitFor()
  }
  const save = (one: Page) =>
    one.getByRole('button', { name: 'حفظ التعديلات ومزامنة الحساب المالي', exact: true }).click()
  await mona.fill('#contract_end_date', '2026-12-31')
  await mona.fill('#notes', 'لا يُجدد عقده')
  await save(mona)
  await mona.getByRole('dialog').waitFor({ state: 'hidden' })

  await page.fill('#address', 'طنطا')
  await page.fill('#notes', 'انتقل إلى طنطا')
  await save(page)
  await dialog().getByText('وآخر من عدّله: منى').waitFor()
  // What he has typed stays. Without the field that is hers as well, the rest is saved.
  await page.fill('#notes', '')
  await save(page)
  await dialog().waitFor({ state: 'hidden' })
  await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
  const shown = ['#address', '#contract_end_date', '#notes'].map((field) => page.inputValue(field))
  assert.deepEqual(await Promise.all(shown), ['طنطا', '2026-12-31', 'لا يُجدد عقده'])
  await press('إلغاء')
  await mona.context().close()
})

it('he comes late, is corrected, and the record tells of both', async () => {
  await page.getByRole('button', { name: 'تسجيل حضور/انصراف' }).click()
  await pickEmployee()
  await page.fill('#check_in', '08:40')
  await dialog().getByText('متأخر: 40 دقيقة').waitFor()
  await page.fill('#attendance_date', '2026-12-22')
  await press('حفظ سجل الحضور')
  await rowOf('كريم سعد').getByText('حضور متأخر').waitFor()
  await rowOf('كريم سعد').getByRole('button', { name: 'تعديل' }).click()
  await page.fill('#check_in', '08:00')
  await page.selectOption('#status', 'PRESENT')
  await page.fill('#adjustment_reason', 'مأمورية')
  await page.fill('#managerPassword', 'x')
  await press('حفظ التعديل وتوثيق المراجعة')
  await rowOf('كريم سعد').getByText('حضور منتظم').waitFor()
  await rowOf('كريم سعد').getByRole('button', { name: 'السجل' }).click()
  await dialog().getByText('تعديل يدوي للحضور').waitFor()
  await dialog().getByText('إجمالي الحركات المسجلة: 2').waitFor()
  await press('إغلاق النافذة')
})

it('leave is asked for, granted and taken back, and the balance follows', async () => {
  await tab('الإجازات والأرصدة')
  await page.getByRole('button', { name: 'احتساب الاستحقاق الدوري' }).click()
  await page
    .locator('#leave-balances')
    .getByText(/: 21 يوم/)
    .waitFor()
  await page.getByRole('button', { name: 'تقديم طلب إجازة' }).first().click()
  await pickEmployee()
  await dialog().locator('#leave_type_id').selectOption({ index: 1 })
  await page.fill('#start_date', '2026-12-28')
  await page.fill('#end_date', '2026-12-29')
  await press('تقديم الطلب للاعتماد')
  const request = page.locator('#leave-requests tbody tr').first()
  await request.getByRole('button', { name: 'اعتماد' }).click()
  await request.getByText('معتمدة').waitFor()
  await page.getByRole('button', { name: 'توسيع الكل' }).click()
  await page.locator('#leave-balances').getByText('-2').first().waitFor()
  await request.getByRole('button', { name: 'عكس/إلغاء' }).click()
  await request.getByText('معكوسة').waitFor()
  await page.getByRole('button', { name: 'أنواع وسياسات الإجازات' }).click()
  await dialog().getByText('LVT-001').waitFor()
  await press('إغلاق')
})
