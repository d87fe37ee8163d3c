/*
 * Checks the aging of receivables, the cash flow and the projects on one set of data that is never
 * emptied between the tests. Their order therefore matters: the invoices written for the aging are
 * the revenue of the project at the end, and the entries of the first cash flow test supply the
 * opening balance of the last. Amounts are chosen so that an entry counted twice, or in the wrong
 * period, changes a total.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { insertAccount } from '../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { createExpense } from '../trading/expenses.ts'
import { createPayment, voidPayment } from '../trading/vouchers/vouchers.ts'
import { createProject } from './projects.ts'
import {
  getAccountsPayableAging,
  getAccountsReceivableAging,
  getCashFlowStatement,
  getProjectProfitability,
} from './summaries.ts'

const company_id = COMPANY
seedDefaultAccounts(COMPANY)
addYear(2026, { is_active: 1 })
insertRow('customers', { id: 'cust', company_id, code: 'C1', name: 'النيل' })
// Has the same code as the customer above but belongs to the other company. The projects must
// refuse it.
insertRow('customers', { id: 'cust_delta', company_id: OTHER_COMPANY, code: 'C1', name: 'غريب' })

/**
 * Shared by the helpers for invoices, entries and payments, so their ids and numbers cannot
 * collide.
 */
let written = 0
/**
 * Each invoice totals 100 with a tax of 20, so its net value is 80. Whatever does not remain is
 * paid.
 */
const invoice = (invoice_date: string, status: string, remaining_amount: number, due_date?: string) =>
  insertRow('sales_invoices', {
    id: `sinv_${++written}`,
    company_id,
    invoice_number: `INV-${written}`,
    customer_id: 'cust',
    invoice_date,
    due_date,
    status,
    total_amount: 100,
    paid_amount: 100 - remaining_amount,
    remaining_amount,
    tax_amount: 20,
  })

// On 1 April the first invoice is 31 days past its due date. The second has no due date and is
// aged from its own date, also 31 days, so 40 + 20 = 60 fall into the second bucket. The third is
// 30 days old and stays in the first with 7. The draft and the invoice of 2025 are left out.
it('ages receivables of the year by their due date', () => {
  invoice('2026-01-01', 'POSTED', 40, '2026-03-01')
  invoice('2026-03-01', 'PARTIALLY_PAID', 20)
  invoice('2026-03-02', 'PARTIAL', 7)
  invoice('2026-01-01', 'DRAFT', 100)
  invoice('2025-12-31', 'POSTED', 100)
  const aging = getAccountsReceivableAging(COMPANY, '2026-04-01')
  assert.partialDeepStrictEqual(aging, {
    asOfDate: '2026-04-01',
    totalOutstanding: 67,
    current0_30: 7,
    days31_60: 60,
    items: [{ customer_code: 'C1', customer_name: 'النيل', bucket: '31-60', remaining: 40 }],
  })
  assert.equal(getAccountsPayableAging(COMPANY).totalOutstanding, 0)
  assert.throws(() => getAccountsReceivableAging(COMPANY, 'yesterday'), /غير صحيح/)
})

describe('the cash flow', () => {
  const cash = insertAccount(COMPANY, {
    code: '121901',
    name_ar: 'خزينة',
    type: 'ASSET',
    category: 'CASH',
  }).id
  const capital = insertAccount(COMPANY, {
    code: '219',
    name_ar: 'رأس المال',
    type: 'EQUITY',
    category: null,
  }).id
  // Writes a journal entry that moves money into cash, but no voucher.
  const receive = (date: string, amount: number, reference_type: string) =>
    insertEntry(
      {
        company_id,
        entry_number: `JE-${++written}`,
        date,
        description: 'قيد',
        created_by: null,
        reference_type,
      },
      [
        { account_id: cash, debit: amount },
        { account_id: capital, credit: amount },
      ],
    )
  // Writes a voucher alone, without a journal entry. A test can thus tell which of the two a
  // figure is taken from.
  const pay = (type: string, date: string, amount: number) => {
    const id = `pay_${++written}`
    insertRow('erp_payments', {
      id,
      company_id,
      voucher_number: id,
      type,
      date,
      amount,
      status: 'POSTED',
      party_id: 'cust',
      party_name: 'النيل',
      account_id: cash,
    })
  }

  // The opening balance is 400 + 50 = 450. The opening entry of 400 counts although it is dated
  // after the start, while the reversed 1000 and its reversal do not. The voucher of 70 in January
  // has no entry and changes nothing. Receipts of 9 less payments of 4 + 2 give 3, so the period
  // closes at 453.
  it('starts with valid opening entries and earlier movements', () => {
    const mistaken = receive('2026-01-01', 1000, 'OPENING')
    reverseJournalEntry(ctxOf(), mistaken, 'خطأ', { date: '2026-03-05' })
    receive('2026-03-05', 400, 'OPENING')
    receive('2026-01-20', 50, 'MANUAL')
    receive('2026-03-20', 9, 'CUSTOMER_RECEIPT')
    pay('CUSTOMER_RECEIPT', '2026-03-20', 9)
    pay('SUPPLIER_PAYMENT', '2026-03-21', 4)
    pay('CUSTOMER_RECEIPT', '2026-01-21', 70)
    insertRow('expenses', { id: 'exp', company_id, date: '2026-03-22', amount: 2 })
    assert.deepEqual(getCashFlowStatement(COMPANY, '2026-03-01'), {
      openingBalance: 450,
      operatingReceipts: 9,
      customerReceipts: 9,
      supplierPayments: 4,
      operatingExpenses: 2,
      totalDisbursements: 6,
      netCashFlow: 3,
      closingBalance: 453,
      receiptsCount: 1,
      paymentsCount: 2,
    })
  })

  it('keeps the closing balance of a past period when vouchers are cancelled later', () => {
    const ctx = ctxOf()
    const flow = (from: string, to: string) => {
      const { customerReceipts, operatingExpenses, closingBalance } = getCashFlowStatement(COMPANY, from, to)
      return [customerReceipts, operatingExpenses, closingBalance]
    }
    // The month of booking, the month of cancellation, and both together.
    const days: [from: string, to: string][] = [
      ['2026-05-01', '2026-05-31'],
      ['2026-06-01', '2026-06-30'],
      ['2026-05-01', '2026-06-30'],
    ]
    // Taken before anything is booked, because earlier tests left movements behind. Only the
    // changes are compared.
    const before = days.map((window) => flow(...window))
    const receipt = createPayment(ctx, {
      type: 'CUSTOMER_RECEIPT',
      date: '2026-05-02',
      amount: 30,
      party_id: 'cust',
    })
    const { id } = createExpense(ctx, { date: '2026-05-03', amount: 10 })
    // `voidPayment` is given no date of its own. This moves the cancellation into June, as the
    // expected changes require.
    ctx.clientLocalDate = '2026-06-05'
    voidPayment(ctx, receipt.id, '')
    const entry = db.get<{ id: string }>('SELECT id FROM journal_entries WHERE reference_id = ?', id)
    reverseJournalEntry(ctx, `${entry?.id}`, '', { date: '2026-06-05' })
    const changes = days.map((window, i) =>
      flow(...window).map((figure, column) => figure - (before[i]?.[column] ?? 0)),
    )
    // May keeps its receipt of 30 and expense of 10, so its closing balance stays 20 higher. June
    // takes both back, which brings its closing balance to the old level, and over both months
    // nothing is left.
    assert.deepEqual(changes, [
      [30, 10, 20],
      [-30, -10, 0],
      [0, 0, 0],
    ])
  })

  // Without a start date nothing comes before the period, so it opens at 0. With one, only entries
  // before March count: 1000 + 50 = 1050. The reversal and the opening entry of 400 are dated 5
  // March and come later.
  it('counts nothing twice without fiscal years', () => {
    db.run('DELETE FROM fiscal_years')
    assert.equal(getCashFlowStatement(COMPANY).openingBalance, 0)
    assert.equal(getCashFlowStatement(COMPANY, '2026-03-01').openingBalance, 1050)
    // Puts the year back for the tests that follow.
    addYear(2026, { is_active: 1 })
  })
})

describe('projects', () => {
  it('get a free code, and refuse taken codes and customers of other companies', () => {
    const code = (data: Record<string, unknown> = {}) =>
      createProject(COMPANY, { name: 'مبنى', ...data }).code
    // The given code is trimmed before it is stored. The next free one is 4, so the gap at 2 is
    // not filled.
    assert.deepEqual([code(), code({ code: ' PRJ-0003 ' }), code()], ['PRJ-0001', 'PRJ-0003', 'PRJ-0004'])
    // One reason for refusal each: a taken code, a blank name, a customer of the other company and
    // an invalid date.
    for (const wrong of [
      { code: 'PRJ-0001' },
      { name: ' ' },
      { customer_id: 'cust_delta' },
      { end_date: 'x' },
    ])
      assert.throws(() => code(wrong), { name: 'Refusal' })
  })

  // Three invoices of the aging test count, each with its net 80, which makes 240. The draft and
  // the one of 2025 do not. The collected part is the paid share of the net value: 60, 80 and 93
  // percent of 80 give 48 + 64 + 74.4 = 186.4. Expenses of 60 exceed the budget of 50, which is
  // passed as text.
  it('earn the invoices of their customer minus their expenses', () => {
    const { id } = createProject(COMPANY, { name: 'جسر', customer_id: 'cust', budget: '50' })
    insertRow('expenses', { id: 'exp_2', company_id, date: '2026-05-01', amount: 60, project_id: id })
    assert.partialDeepStrictEqual(getProjectProfitability(COMPANY, id), {
      project: { id, status: 'ACTIVE', spent: 0 },
      invoicedRevenue: 240,
      collectedRevenue: 186.4,
      actualExpenses: 60,
      isOverBudget: true,
    })
    assert.throws(() => getProjectProfitability(OTHER_COMPANY, id), /غير مسجل/)
  })
})
