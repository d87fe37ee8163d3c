import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillBelievableYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'

let server: TestServer
let page: Page

interface Invoice {
  id: string
  invoice_number: string
}

async function sell(unit_price: number, auto_post = true): Promise<Invoice> {
  const lines = [{ description: 'خدمة', quantity: 1, unit_price, tax_rate: 14 }]
  const body = { invoice_date: '2026-03-15', items: lines, auto_post }
  const answer = await server.api<Invoice>('POST', 'tenant/sales-invoices', body)
  assert.ok(answer.success, answer.message)
  return answer.data
}

before(async () => {
  fillBelievableYear()
  server = await startServer()
})

const rowOf = ({ invoice_number }: Invoice) => page.locator('tbody tr', { hasText: invoice_number })

it('the register of sales shows how each invoice stands, and posts a draft', async () => {
  const [open, gone, draft] = [await sell(100), await sell(900), await sell(50, false)]
  await server.api('POST', `tenant/sales-invoices/${gone.id}/void`, { reason: 'خطأ' })

  page = await openPage(`${server.url}/app#/sales`, ADMIN)
  await rowOf(open).getByText('مرحلة (مستحقة)').waitFor()
  await rowOf(gone).getByText('ملغاة').waitFor()
  assert.match(await rowOf(open).innerText(), /عميل نقدي\s+EGP 100\.00\s+EGP 14\.00\s+EGP 114\.00/)

  page.on('dialog', (dialog) => dialog.accept())
  await rowOf(draft).getByRole('button', { name: 'ترحيل الفاتورة' }).click()
  await rowOf(draft).getByText('مرحلة (مستحقة)').waitFor()
  assert.equal(await rowOf(draft).getByRole('button', { name: 'ترحيل الفاتورة' }).count(), 0)
  if (process.env.SHOT) await page.screenshot({ path: `${process.env.SHOT}.png` })
})

it('the other tabs list returns and customers, and purchasing has its own', async () => {
  await page.getByRole('tab', { name: 'مردودات المبيعات' }).click()
  await page.getByText('لا توجد فواتير مردودات مبيعات مسجلة').waitFor()
  await server.api('POST', 'tenant/customers', { name: 'مؤسسة الأمل', phone: '01000000000' })
  await page.getByRole('tab', { name: 'سجل العملاء' }).click()
  await page.locator('tbody tr', { hasText: 'مؤسسة الأمل' }).getByText('محلي').waitFor()
  await page.goto(`${server.url}/app#/purchasing`)
  await page.getByText('لا توجد فواتير مشتريات مسجلة بعد').waitFor()
  if (process.env.SHOT) await page.screenshot({ path: `${process.env.SHOT}2.png` })
})
