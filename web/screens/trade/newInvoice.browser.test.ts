import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Dialog, Page } from 'playwright-core'
import { updateRow } from '../../../src/db/rows.ts'
import { assertBooksAgree } from '../../../tests/books.ts'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

let server: TestServer
let page: Page

async function add<T = { id: string }>(path: string, body: object): Promise<T> {
  const answer = await server.api<T>('POST', `tenant/${path}`, body)
  assert.ok(answer.success, `${path}: ${answer.message}`)
  return answer.data
}

before(async () => {
  fillRealisticYear()
  server = await startServer()
  const { id } = await add('warehouses', { name: 'المخزن' })
  updateRow('warehouses', id, { is_default: 0 })
  await add('products', { name: 'زيت زيتون', warehouse_ids: [id] })
  page = await openPage(`${server.url}/app#/dashboard`, ADMIN)
})

const SIDES = [
  {
    side: 'sales',
    create: 'إنشاء فاتورة مبيعات',
    parties: 'customers',
    party: 'sinv-cust',
    voucher: 'CUSTOMER_RECEIPT',
    question: /لم تختر عميلاً.*1,117\.20/,
  },
  {
    side: 'purchasing',
    create: 'فاتورة مشتريات جديدة',
    parties: 'suppliers',
    party: 'pinv-sup',
    voucher: 'SUPPLIER_PAYMENT',
    question: /لم تختر مورداً.*1,117\.20/,
  },
]

for (const { side, create, parties, party, voucher, question } of SIDES)
  it(`${side}: takes typed text as a line, asks who owes the invoice, and charges a party less its deposit`, async () => {
    const { id } = await add(parties, { name: 'مؤسسة الأمل' })
    await add('payments', { type: voucher, party_id: id, amount: 1000, date: '2026-03-14' })
    await page.goto(`${server.url}/app#/${side}`)
    await page.getByRole('button', { name: create }).first().click()
    const dialog = page.getByRole('dialog')
    const post = () => dialog.getByRole('button', { name: 'حفظ وترحيل الفاتورة' }).click()
    await waitForValue(
      () => dialog.locator('[name=warehouse_id] option:checked').innerText(),
      /المخزن/,
      'preselects the only warehouse',
    )

    const line = dialog.locator('.invoice-lines tbody tr')
    const product = line.locator('.picker-input')
    const description = line.locator('[name=description]')
    await line.locator('[name=rate]').fill('980')
    for (const [refused, listed] of [
      ['زيت', 'زيت زيتون'],
      ['6221001', 'لا يوجد صنف بهذا الاسم أو الكود'],
    ] as const) {
      await product.fill(refused)
      // While the search is still running, the form gives another reason.
      await line.getByRole('listbox').getByText(listed).waitFor()
      await post()
      await line.getByText('اختر من القائمة.').waitFor()
      await waitForValue(() => description.inputValue(), '')
    }
    for (const [text, key] of [
      ['أجرة نقل', 'Tab'],
      ['أجرة تركيب', 'Enter'],
    ] as const) {
      await product.fill(text)
      await product.press(key)
      await waitForValue(() => description.inputValue(), text)
      await waitForValue(() => product.inputValue(), '')
    }

    const asked = new Promise<string>((resolve) =>
      page.once('dialog', (dialog: Dialog) => {
        resolve(dialog.message())
        void dialog.dismiss()
      }),
    )
    await post()
    assert.match(await asked, question)
    await dialog.locator(`#${party}:focus`).waitFor()

    await page.keyboard.type('الأمل')
    await page.keyboard.press('Enter')
    await dialog.getByRole('button', { name: 'كامل المبلغ' }).click()
    await waitForValue(() => dialog.locator('[name=paid_amount]').inputValue(), '117.20')
    await post()
    await dialog.waitFor({ state: 'detached' })
    const { data } = await server.api<{ owed: number }>('GET', `tenant/${parties}/${id}`)
    assert.equal(data.owed, 0)
    assertBooksAgree(side)
  })

it('asks who owes the rest when a correction raises an invoice without a customer', async () => {
  const items = [{ description: 'أجرة إصلاح', quantity: 1, unit_price: 50, tax_rate: 0 }]
  const { id } = await add('sales-invoices', { invoice_date: '2026-03-15', auto_post: true, items })
  await page.goto(`${server.url}/app#/sales`)
  const questions: string[] = []
  page.on('dialog', (question) => {
    questions.push(question.message())
    return question.accept()
  })
  const correct = async (field: string, value: string) => {
    await page.locator('tbody tr', { hasText: 'عميل نقدي' }).getByRole('button', { name: 'عرض' }).click()
    await page.getByRole('button', { name: 'تعديل الفاتورة' }).click()
    await page.locator(`[name=${field}]`).fill(value)
    await page.getByRole('button', { name: 'حفظ تعديلات الفاتورة' }).click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  await correct('notes', 'ضمان شهر')
  assert.deepEqual(questions, [])
  await correct('rate', '80')
  assert.match(questions.join(), /^لم تختر عميلاً.*80\.00/)
  const { data } = await server.api<{ total_amount: number }>('GET', `tenant/sales-invoices/${id}`)
  assert.equal(data.total_amount, 80)
})
