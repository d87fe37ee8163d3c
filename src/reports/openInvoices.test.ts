import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf, TODAY } from '../../tests/harness.ts'
import { insertRow } from '../db/rows.ts'
import { ensureLinkedAccount } from '../ledger/chart/linked.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { voidInvoice } from '../trading/invoices/voiding.ts'
import { cancelReturn } from '../trading/returns/cancelling.ts'
import { createReturn } from '../trading/returns/creation.ts'
import { SIDES } from '../trading/sides.ts'
import { createPayment, voidPayment } from '../trading/vouchers/vouchers.ts'
import { NO_MOVEMENT, netDebit } from './amounts.ts'
import { getAccountsReceivableAging } from './summaries.ts'

const ctx = ctxOf()
const { sales } = SIDES
const company_id = COMPANY
seedDefaultAccounts(COMPANY)
addYear(2026, { is_active: 1 })
generateFiscalYearPeriods(ctx, 'fy_2026')
insertRow('warehouses', { id: 'wh', company_id, code: 'W1', name: 'المخزن', is_default: 1 })
insertRow('customers', { id: 'cust', company_id, code: 'C1', name: 'النيل' })
insertRow('products', {
  id: 'care',
  company_id,
  sku: 'S1',
  name: 'صيانة',
  unit: 'hour',
  item_type: 'SERVICE',
})
const account = ensureLinkedAccount(COMPANY, 'customer', 'cust')?.id ?? ''

const sell = (invoice_date: string) =>
  createInvoice(ctx, sales, {
    customer_id: 'cust',
    invoice_date,
    auto_post: true,
    items: [{ product_id: 'care', quantity: 10, unit_price: 100, tax_rate: 0 }],
  })
const pay = (invoice_id: string, date: string, amount: number) =>
  createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'cust', invoice_id, date, amount })
const giveBack = ({ id, lines }: ReturnType<typeof sell>, return_date: string, quantity: number) =>
  createReturn(ctx, sales, {
    original_invoice_id: id,
    return_date,
    auto_post: true,
    lines: [{ original_line_id: lines[0]?.id, quantity }],
  })

it('shows the amounts that were open on an earlier day', () => {
  const settled = sell('2026-01-01')
  const returned = sell('2026-01-02')
  const voided = sell('2026-01-03')
  const mistaken = sell('2026-01-04')
  sell('2026-02-20')
  pay(settled.id, '2026-01-10', 300)
  pay(settled.id, '2026-02-10', 700)
  giveBack(returned, '2026-01-20', 2)
  cancelReturn(ctx, sales, giveBack(returned, '2026-02-15', 1).id, 'خطأ')
  voidInvoice(ctx, sales, voided.id, 'خطأ')
  voidPayment(ctx, pay(mistaken.id, '2026-01-25', 400).id, 'خطأ')

  const open = {
    '2026-01-09': [1000, 1000, 1000, 1000],
    '2026-01-31': [700, 800, 1000, 600],
    '2026-02-15': [700, 1000, 600],
  }
  for (const [day, remaining] of Object.entries(open)) {
    const { items, totalOutstanding } = getAccountsReceivableAging(COMPANY, day)
    assert.deepEqual(
      items.map((item) => item.remaining),
      remaining,
      day,
    )
    const owed = accountMovements(COMPANY, { to: day, accountIds: [account] }).get(account) ?? NO_MOVEMENT
    assert.equal(totalOutstanding, netDebit(owed), `the ledger on ${day}`)
  }
})

it('counts payments of an invoice until it was voided, even if they were refunded later', () => {
  const owedOn = (day: string) => {
    const { items } = getAccountsReceivableAging(COMPANY, day)
    return items.filter(({ id }) => id === mistaken.id).map(({ remaining }) => remaining)
  }
  const mistaken = sell('2026-01-05')
  const receipts = [pay(mistaken.id, '2026-01-25', 400), pay(mistaken.id, '2026-02-05', 600)]
  voidInvoice(ctx, sales, mistaken.id, 'خطأ')
  for (const { id } of receipts) voidPayment(ctx, id, 'خطأ')
  assert.deepEqual(['2026-01-10', '2026-01-31', '2026-02-15'].map(owedOn), [[1000], [600], []])
})

it('counts a refund for a return until its voucher was voided', () => {
  const sold = sell('2026-01-06')
  const returned = createReturn(ctx, sales, {
    original_invoice_id: sold.id,
    return_date: '2026-01-20',
    auto_post: true,
    refund_method: 'CASH',
    refund_amount: 150,
    lines: [{ original_line_id: sold.lines[0]?.id, quantity: 2 }],
  })
  const owedOn = (day: string) =>
    getAccountsReceivableAging(COMPANY, day).items.find(({ id }) => id === sold.id)?.remaining
  const days = ['2026-01-10', '2026-01-31', TODAY]
  assert.deepEqual(days.map(owedOn), [1000, 950, 950])
  voidPayment(ctx, returned.payment_voucher_id ?? '', 'خطأ')
  assert.deepEqual(days.map(owedOn), [1000, 950, 800])
  cancelReturn(ctx, sales, returned.id, 'خطأ')
  assert.deepEqual(days.map(owedOn), [1000, 950, 1000])
})
