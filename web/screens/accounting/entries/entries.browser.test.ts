import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Dialog, Page } from 'playwright-core'
import type { AccountWithBalance } from '../../../../src/ledger/chart/accountList.ts'
import type { AccountingPeriod } from '../../../../src/ledger/fiscal/periods.ts'
import type { EntryWithLines } from '../../../../src/ledger/journal/queries.ts'
import { assertBooksAgree } from '../../../../tests/books.ts'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../../tests/harness.ts'
import { waitForValue } from '../../../../tests/waiting.ts'

let server: TestServer
let page: Page

before(async () => {
  fillRealisticYear()
  server = await startServer()
  page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.install({ time: '2026-09-20T10:00:00Z' })
  await page.goto(`${server.url}/app#/accounting`)
  page.on('dialog', (dialog) => dialog.accept())
})

const row = (text: string) => page.locator('tr', { hasText: text }).first()
const submit = () => page.locator('.modal-footer .btn-primary, .modal-footer .btn-danger')
const waitForToast = (text: string) => page.locator('.toast', { hasText: text }).first().waitFor()
const openNew = (name: string) =>
  page.locator('.workspace-actions').getByRole('button', { name, exact: true }).click()

/** Types texts and presses keys without using the mouse. */
async function type(...texts: string[]): Promise<void> {
  for (const text of texts) {
    if (/^(Enter|Tab|Shift\+Tab|Escape)$/.test(text)) await page.keyboard.press(text)
    // The driver types as fast as a scanner. After a pause, the rest of an account's code would count as scanned.
    else if (/^\d{6}$/.test(text)) await page.keyboard.insertText(text)
    else await page.keyboard.type(text)
  }
}

/** Chooses the account by its code. Enter waits for the list of accounts. */
const line = (code: string, side: 'debit' | 'credit', amount: string) =>
  type(code, 'Enter').then(async () => {
    await page.waitForFunction(() => document.activeElement?.getAttribute('name') === 'debit')
    await type(...(side === 'credit' ? ['Tab'] : []), amount)
    // Until the accounts have loaded, nothing is chosen, and the entry cannot be saved.
    await waitForValue(() => page.locator('.modal-content [aria-busy=true]').count(), 0)
  })

async function entry(text: string, path = 'journal-entries'): Promise<EntryWithLines> {
  const { data } = await server.api<{ id: string; description: string }[]>('GET', `tenant/${path}`)
  const id = data.find(({ description }) => description === text)?.id
  return (await server.api<EntryWithLines>('GET', `tenant/journal-entries/${id}`)).data
}

const linesOf = ({ lines }: EntryWithLines) =>
  lines.map(({ account_code, debit, credit }) => [account_code, debit, credit])

it('creates an entry by keyboard alone, as a draft', async () => {
  await openNew('قيد يومية')
  await submit().waitFor()
  await waitForValue(() => submit().isDisabled(), true)
  await type('إيجار وكهرباء', 'Tab')
  await line('322000', 'debit', '1500.25')
  await type('Enter')
  await line('323000', 'debit', '499.75')
  await page.getByText('✗ غير متوازن (الفرق: EGP 2,000.00)').waitFor()
  await type('Enter')
  await line('121000', 'credit', '2,000')
  await page.getByText('✓ القيد متوازن بدقة').waitFor()
  await submit().focus()
  await type('Enter')
  await waitForToast('القيد الآن مسودة')
  const written = await entry('إيجار وكهرباء')
  assert.deepEqual(
    [written.status, written.date, linesOf(written)],
    [
      'DRAFT',
      '2026-09-20',
      [
        ['322000', 1500.25, 0],
        ['323000', 499.75, 0],
        ['121000', 0, 2000],
      ],
    ],
  )
})

it('keeps cost centres and inactive accounts when a draft is edited', async () => {
  const { data: accounts } = await server.api<AccountWithBalance[]>('GET', 'tenant/accounts')
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id
  await server.api('POST', 'tenant/journal-entries', {
    date: '2026-09-10',
    description: 'صيانة الفرع',
    lines: [
      { account_id: idOf('324001'), debit: 700, memo: 'زيت', cost_center_id: 'cc_1' },
      { account_id: idOf('121000'), credit: 700 },
    ],
  })
  await server.api('POST', `tenant/accounts/${idOf('324001')}/toggle-active`, { is_active: 0 })
  await page.locator('#global-topbar-refresh-btn').click()
  await row('صيانة الفرع').getByLabel('تعديل').click()
  await waitForValue(() => page.locator('#line-1').inputValue(), /324001/)

  await page.locator('#description').fill('صيانة فرع المعادي')
  await page.getByRole('button', { name: 'إضافة طرف قيد آخر' }).click()
  await page.locator('#line-3').locator('xpath=ancestor::tr').getByLabel('مدين').fill('5')
  await waitForValue(() => submit().isDisabled(), true)
  await page.locator('#line-3').locator('xpath=ancestor::tr').getByLabel('دائن').fill('5')
  await submit().click()
  await page.getByText('يرجى تحديد الحساب المالي لكل طرف يحتوي على مبالغ.').waitFor()
  await page.getByLabel('حذف السطر').last().click()
  await page.locator('#line-1').locator('xpath=ancestor::tr').getByLabel('مدين').fill('750')
  await page.locator('#line-2').locator('xpath=ancestor::tr').getByLabel('دائن').fill('750')
  await submit().click()
  // The server refuses new amounts on an inactive account, and the dialog keeps the input.
  await page.locator('.form-error', { hasText: 'معطل' }).waitFor()

  await server.api('POST', `tenant/accounts/${idOf('324001')}/toggle-active`, { is_active: 1 })
  await submit().click()
  await waitForToast('تم حفظ تعديلات القيد بنجاح.')
  const { lines } = await entry('صيانة فرع المعادي')
  assert.deepEqual(
    lines.map(({ memo, cost_center_id }) => [memo, cost_center_id]),
    [
      ['زيت', 'cc_1'],
      ['', null],
    ],
  )
})

it('posts and reverses an entry from its details', async () => {
  await row('إيجار وكهرباء').getByLabel('عرض').click()
  await page.locator('.modal-footer').getByText('ترحيل القيد للأستاذ العام').click()
  await waitForToast('تم ترحيل القيد المحاسبي بنجاح.')
  await row('إيجار وكهرباء').getByLabel('إلغاء وعكس').click()
  await submit().click()
  await page.getByText('هذا الحقل مطلوب.').waitFor()
  await page.locator('#reason').fill('سُجل مرتين')
  await submit().click()
  await waitForToast('بنجاح (REV-')
  await row('إيجار وكهرباء').getByLabel('عرض').click()
  await page.locator('.text-danger', { hasText: 'سُجل مرتين' }).waitFor()
  await waitForValue(
    () => page.locator('.modal-footer button').allInnerTexts(),
    ['إغلاق', 'طباعة القيد (PDF)'],
  )
  await type('Escape')
  assertBooksAgree()
})

it('selects the period of a typed date for an opening entry, and refuses dates outside all periods', async () => {
  await openNew('قيد افتتاحي')
  const date = page.locator('#date')
  await date.focus()
  await type('01012026', 'Tab', 'Tab')
  await waitForValue(() => date.inputValue(), '2026-01-01')
  await waitForValue(
    () => page.locator('#period_id option:checked').innerText(),
    /فترة 1 .*\[فترة بداية السنة/,
  )
  const twice = page.getByText('وإلا سُجّلت البضاعة مرتين')
  await page.locator('#line-1').focus()
  await line('123000', 'debit', '9000')
  await twice.waitFor()
  await page.locator('#line-1').fill('')
  await line('121004', 'debit', '9000')
  await waitForValue(() => twice.count(), 0)
  await type('Enter')
  await line('211000', 'credit', '9000')
  await date.focus()
  await type('01012030', 'Tab', 'Tab')
  await page.getByText('يقع خارج نطاق الفترات المحاسبية المعتمدة').waitFor()
  await submit().click()
  await page.locator('.field-error', { hasText: 'يجب أن يقع ضمن نطاق الفترة' }).waitFor()
  await date.focus()
  await type('01012026', 'Tab')
  // Enter in a field must not post the entry.
  await page.locator('#notes').fill('محضر جرد')
  await type('Enter')
  await waitForValue(() => submit().isEnabled(), true)
  await date.focus()
  await type('01022026')
  await page.keyboard.press('Control+Enter')
  await waitForToast('تم حفظ وترحيل القيد الافتتاحي')
  await page.locator('.tab[aria-selected=true]', { hasText: 'القيود الافتتاحية' }).waitFor()
  const written = await entry('الأرصدة الافتتاحية للمؤسسة لبداية النشاط', 'opening-entries')
  assert.deepEqual(
    [written.status, written.period_name, written.date],
    ['POSTED', 'فترة 1 (يناير 2026)', '2026-01-02'],
  )
})

it('reverses an opening entry on its own date, and prefills the next one with its lines', async () => {
  const amounts = () =>
    page
      .locator('.entry-lines input:is([name=debit], [name=credit])')
      .evaluateAll((inputs) => inputs.map((input) => (input as HTMLInputElement).value))
  const opening = 'الأرصدة الافتتاحية للمؤسسة لبداية النشاط'
  await row(opening).getByLabel('إلغاء وعكس').click()
  await waitForValue(() => page.locator('#date').inputValue(), '2026-01-02')
  await page.locator('#reason').fill('رصيد البنك خطأ')
  await submit().click()
  await waitForToast('يبدأ القيد الافتتاحي الجديد بسطور القيد الملغى')
  const { reversal_entry_id } = await entry(opening, 'opening-entries')
  const { data } = await server.api<EntryWithLines>('GET', `tenant/journal-entries/${reversal_entry_id}`)
  assert.equal(data.date, '2026-01-02')

  await openNew('قيد افتتاحي')
  await waitForValue(amounts, ['9000', '', '', '9000'])
  await waitForValue(() => page.locator('#date').inputValue(), '2026-01-02')
  await page.locator('.entry-lines [name=debit]').first().fill('8000')
  await page.locator('.entry-lines [name=credit]').last().fill('8000')
  await submit().click()
  await waitForToast('تم حفظ وترحيل القيد الافتتاحي')
  await openNew('قيد افتتاحي')
  await waitForValue(amounts, ['', '', '', ''])
  await type('Escape')
  assertBooksAgree()
})

it('accepts input while the balances of another date are loading', async () => {
  await openNew('قيد يومية')
  await type('شراء وقود', 'Tab')
  await line('322000', 'debit', '10')
  const held: (() => unknown)[] = []
  await page.route('**/tenant/accounts?as_of=*', (route) => void held.push(() => route.continue()))
  await page.locator('#date').fill('2026-08-01')
  await page.locator('#line-2').click()
  await type('121000', 'Enter')
  await page.waitForFunction(() => document.activeElement?.getAttribute('name') === 'debit')
  await type('Tab', '10')
  await page.getByText('✓ القيد متوازن بدقة').waitFor()
  assert.equal(held.length, 1)
  for (const go of held) await go()
  await page.unroute('**/tenant/accounts?as_of=*')
  // Until the accounts are known, the form refuses to be submitted.
  await waitForValue(
    async () => [await page.inputValue('#line-1'), await page.inputValue('#line-2')].join(),
    /^322000 — .*,121000 — /,
  )
  await submit().click()
  await waitForToast('القيد الآن مسودة')
})

it('puts an amount into the right field if it is typed before the accounts have loaded', async () => {
  const held: (() => unknown)[] = []
  await page.route('**/tenant/accounts?as_of=*', (route) => void held.push(() => route.continue()))
  await page.locator('.workspace-actions').getByRole('button', { name: 'قيد يومية', exact: true }).dblclick()
  await page.locator('#description:focus').waitFor()
  await type('شراء وقود', 'Tab', '322000', 'Enter', '150')
  await page.waitForFunction(() => document.activeElement?.getAttribute('name') === 'debit')
  for (const go of held) await go()
  await page.unroute('**/tenant/accounts?as_of=*')
  await page.waitForFunction(() =>
    /^322000 — /.test(document.querySelector<HTMLInputElement>('#line-1')?.value ?? ''),
  )
  await type('.5')
  await waitForValue(() => page.locator('[name=debit]').first().inputValue(), '150.5')

  const questions: string[] = []
  const note = (question: Dialog) => void questions.push(question.message())
  page.on('dialog', note)
  await page.goBack({ waitUntil: 'commit', timeout: 1000 }).catch(() => {})
  await submit().waitFor({ state: 'detached' })
  page.off('dialog', note)
  assert.equal(questions.length, 1)
})

it('accepts input while accounts are loading, even if the first request fails', async () => {
  const answers = Promise.withResolvers<void>()
  const days: string[] = []
  await page.route('**/tenant/accounts?as_of=*', async (route) => {
    days.push(route.request().url().slice(-10))
    await answers.promise
    if (days.length === 2) await route.abort()
    else await route.continue()
  })
  await openNew('قيد يومية')
  await page.locator('#description:focus').waitFor()
  await type('شراء وقود', 'Tab', '322000', 'Enter')
  await page.locator('[name=debit]:focus').waitFor()
  await page.locator('#date').fill('2026-08-01')
  await page.locator('#line-2').click()
  await waitForValue(() => days.length, 2)
  answers.resolve()
  await page.locator('#line-1[aria-invalid=true]').waitFor()
  await page.unroute('**/tenant/accounts?as_of=*')

  await page.locator('#date').fill('2026-08-02')
  for (const [field, code] of [
    ['#line-1', '322000'],
    ['#line-2', '121000'],
  ] as const) {
    await page.locator(field).fill(code)
    await type('Enter')
    await waitForValue(() => page.locator(field).inputValue(), new RegExp(`^${code} — `))
  }
  // Enter moves from the first line to the account of the next one, where typing replaces the code.
  await page.locator('[name=debit]').first().focus()
  await type('Enter', '323000', 'Enter')
  await waitForValue(() => page.locator('#line-2').inputValue(), /^323000 — /)
  await type('Escape')
})

it("posts an adjustment to a closed period only with the manager's password", async () => {
  const { data: periods } = await server.api<AccountingPeriod[]>('GET', 'tenant/accounting-periods')
  const march = periods.find(({ start_date }) => start_date === '2026-03-01')
  const protection = { enabled: true, newPassword: 'Guard-1', confirmPassword: 'Guard-1' }
  await server.api('POST', 'tenant/transaction-security', protection)
  const closed = await server.api('POST', `tenant/accounting-periods/${march?.id}/close`, {
    managerPassword: 'Guard-1',
  })
  assert.equal(closed.success, true, closed.message)
  await page.waitForFunction(() => Object(globalThis).companySettings.tx_protection_enabled === 'true')

  await openNew('قيد تسوية')
  await page.locator('#description').fill('إهلاك الربع الأول')
  await page.locator('#category').selectOption({ label: 'إهلاك أصول ثابتة (Depreciation)' })
  await waitForValue(() => page.locator('#txPassword').isVisible(), false)
  await page.locator('#period_id').selectOption(march?.id ?? '')
  await waitForValue(() => page.locator('#date').inputValue(), '2026-03-31')
  await page.locator('#line-1').focus()
  await line('324002', 'debit', '120')
  await type('Enter')
  await line('121000', 'credit', '120')

  await submit().click()
  await page.locator('.form-error', { hasText: 'تتطلب إدخال كلمة مرور' }).waitFor()
  await type('wrong')
  await submit().click()
  await page.locator('.form-error', { hasText: 'مغلقة. لا يمكن ترحيل قيود' }).waitFor()
  await page.locator('#txPassword').fill('Guard-1')
  await submit().click()
  await waitForToast('تم حفظ وترحيل قيد التسوية')
  const { notes, date } = await entry('إهلاك الربع الأول', 'adjustment-entries')
  assert.deepEqual([notes, date], ['[تصنيف التسوية: إهلاك أصول ثابتة (Depreciation)]', '2026-03-31'])
  assertBooksAgree()
})

it('records an expense once, and reverses it from its list', async () => {
  await page.goto(`${server.url}/app#/accounting/expenses`)
  await page
    .getByRole('button', { name: /تسجيل مصروف/ })
    .first()
    .click()
  await page.locator('#amount').fill('0')
  await submit().click()
  await page.locator('.form-error', { hasText: 'أكبر من الصفر' }).waitFor()
  await page.locator('#amount').fill('٢٥٠٫٥')
  await page.locator('#description').fill('فاتورة الإنترنت')
  const account = page.locator('#payment_account_id')
  const chosen = () => account.locator(':checked').innerText()
  await waitForValue(chosen, /^121000/)
  await page.selectOption('#payment_method', 'BANK')
  await waitForValue(chosen, /^121004/)
  const deposits = await account.locator('option', { hasText: '121006' }).getAttribute('value')
  await account.selectOption(deposits)
  await submit().dblclick()
  await waitForToast('تم تسجيل المصروف بنجاح.')
  await row('فاتورة الإنترنت').getByText('EGP 250.50').waitFor()
  const { data } = await server.api<unknown[]>('GET', 'tenant/expenses')
  assert.equal(data.length, 1)
  // The account of the last payment is not proposed for the next one.
  await page
    .getByRole('button', { name: /تسجيل مصروف/ })
    .first()
    .click()
  await waitForValue(chosen, /^121000/)
  await page.selectOption('#payment_method', 'BANK')
  await waitForValue(chosen, /^121004/)
  await page.keyboard.press('Escape')
  await row('فاتورة الإنترنت').getByLabel('إلغاء وعكس').click()
  await page.locator('#reason').fill('مبلغ خاطئ')
  await page.locator('#txPassword').fill('Guard-1')
  await submit().click()
  await row('فاتورة الإنترنت').getByText('ملغى').waitFor()
  assertBooksAgree()
})

it('warns of accrued wages from production orders when wages are entered as an expense', async () => {
  const { data: accounts } = await server.api<AccountWithBalance[]>('GET', 'tenant/accounts')
  const idOf = (wanted: string) => accounts.find(({ code }) => code === wanted)?.id
  const lines = [
    { account_id: idOf('124000'), debit: 300 },
    { account_id: idOf('233000'), credit: 300 },
  ]
  const order = { date: '2026-09-20', description: 'أجور أمر إنتاج', lines }
  const { data } = await server.api<EntryWithLines>('POST', 'tenant/journal-entries', order)
  await server.api('POST', `tenant/journal-entries/${data.id}/post`)

  await page
    .getByRole('button', { name: /تسجيل مصروف/ })
    .first()
    .click()
  const hint = (owed: string) =>
    page.locator('#accrued-wages', { hasText: `(233000) مستحقات قدرها EGP ${owed}` })
  await page.selectOption('#category', 'رواتب')
  await hint('300.00').waitFor()
  await page.selectOption('#category', 'مرافق')
  await hint('300.00').waitFor({ state: 'hidden' })

  // The voucher that the hint recommends.
  const voucher = await server.api('POST', 'tenant/payments', {
    type: 'SUPPLIER_PAYMENT',
    amount: 100,
    date: '2026-09-20',
    managerPassword: 'Guard-1',
    counter_account_id: idOf('233000'),
    account_id: idOf('121000'),
  })
  assert.equal(voucher.status, 201, voucher.message)
  await page.selectOption('#category', 'رواتب')
  await hint('200.00').waitFor()
  await page.keyboard.press('Escape')
  assertBooksAgree()
})

it('reverses an entry of a past year on the last day of that year', async () => {
  await page.clock.setFixedTime('2027-01-10T10:00:00Z')
  await page.goto(`${server.url}/app#/accounting/entries`)
  await page.reload()
  const text = 'كهرباء ومياه وغاز'
  await row(text).getByLabel('إلغاء وعكس').click()
  await waitForValue(() => page.locator('#date').inputValue(), '2026-12-31')
  await page.locator('#reason').fill('سُجل مرتين')
  await page.locator('#txPassword').fill('Guard-1')
  await submit().click()
  await waitForToast('بنجاح (REV-')
  const { data } = await server.api<EntryWithLines[]>('GET', 'tenant/journal-entries')
  assert.ok(data.some(({ reference_type: type, date }) => type === 'REVERSAL' && date === '2026-12-31'))
})
