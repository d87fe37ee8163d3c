import assert from 'node:assert/strict'
import { it } from 'node:test'
import { setImmediate } from 'node:timers/promises'
import { sum } from '../../core/aggregates.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { RequestData } from '../http/requestFields.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { makeActive } from '../ledger/fiscal/context.ts'
import { createFiscalYear, getFiscalYears } from '../ledger/fiscal/years.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { voidInvoice } from '../trading/invoices/voiding.ts'
import { cancelReturn } from '../trading/returns/cancelling.ts'
import { createReturn } from '../trading/returns/creation.ts'
import { getInvoiceReturnableItems } from '../trading/returns/returnable.ts'
import { SIDES } from '../trading/sides.ts'
import { getSalesAndCustomersReport } from './salesReport.ts'
import type { SalesFilters } from './types.ts'

const ctx = ctxOf()
const company_id = COMPANY
seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
for (const [id, name] of [
  ['amal', 'مكتبة الأمل'],
  ['nour', 'مكتبة النور'],
  ['idle', 'لم يشتر بعد'],
])
  insertRow('customers', { id, company_id, code: `C-${id}`, name })

const sell = (data: RequestData) =>
  createInvoice(ctx, SIDES.sales, {
    invoice_date: '2026-03-10',
    auto_post: true,
    items: [{ description: 'خدمة', quantity: 2, unit_price: 57, tax_rate: 14 }],
    ...data,
  })
const EVERYTHING = {
  fiscalYearId: null,
  periodId: null,
  customerId: null,
  status: null,
  dateFrom: null,
  dateTo: null,
}
const accountOf = (code: string) => getAccountByCode(COMPANY, code)?.id ?? ''
const report = (filters: Partial<SalesFilters> = {}) =>
  getSalesAndCustomersReport(COMPANY, { ...EVERYTHING, ...filters })

it('sums the sales and agrees with the ledger for all kinds of documents', async () => {
  const empty = await report()
  assert.deepEqual([empty.invoices, empty.customers, empty.reconciliation.isReconciled], [[], [], true])

  // 114 including tax is a revenue of 100.
  sell({ customer_id: 'amal', tax_inclusive: true })
  const discounted = sell({ customer_id: 'nour', discount_amount: 14 })
  sell({ customer_id: 'nour', auto_post: false })
  voidInvoice(ctx, SIDES.sales, sell({ customer_id: 'amal' }).id, { reason: 'خطأ' })
  const { lines } = getInvoiceReturnableItems(COMPANY, SIDES.sales, discounted.id)
  createReturn(ctx, SIDES.sales, {
    original_invoice_id: discounted.id,
    return_date: '2026-03-12',
    auto_post: true,
    items: lines.map(({ id }) => ({ original_line_id: id, quantity: 1 })),
  })

  // Without its own account, input VAT is deducted from output VAT.
  db.run("DELETE FROM accounts WHERE code LIKE '125%'")
  createInvoice(ctx, SIDES.purchases, {
    invoice_date: '2026-03-11',
    auto_post: true,
    items: [{ description: 'ورق', quantity: 1, unit_cost: 300, tax_rate: 14 }],
  })

  const sales = accountOf('411000')
  const retained = accountOf('211002')
  createJournalEntry(ctx, {
    date: '2026-12-31',
    reference_type: 'CLOSING',
    status: 'POSTED',
    lines: [
      { account_id: sales, debit: 150 },
      { account_id: retained, credit: 150 },
    ],
  })
  createJournalEntry(ctx, {
    date: '2026-03-01',
    reference_type: 'OPENING',
    status: 'POSTED',
    lines: [
      { account_id: retained, debit: 640_000 },
      { account_id: sales, credit: 640_000 },
    ],
  })

  const { summary, reconciliation, customers, invoices } = await report()
  assert.deepEqual(
    [
      reconciliation.customerControl,
      reconciliation.revenueReconciliation,
      reconciliation.taxReconciliation,
    ].map(({ difference }) => difference),
    [0, 0, 0],
  )
  assert.equal(reconciliation.isReconciled, true)
  // The figures shown must be the ones that were compared.
  for (const pair of [reconciliation.revenueReconciliation, reconciliation.taxReconciliation])
    assert.equal(pair.comparedLedger, pair.comparedDocuments)
  const { glVatMovement, invoicedTax } = reconciliation.taxReconciliation
  assert.ok(glVatMovement < invoicedTax, 'the ledger excludes the tax of returns')
  assert.deepEqual(
    [summary.totalInvoices, summary.postedInvoices, summary.draftInvoices, summary.cancelledInvoices],
    [4, 2, 1, 1],
  )
  assert.deepEqual([summary.grossSales, summary.discounts, summary.netSales], [328, 14, 314])
  assert.equal(
    sum(
      invoices.filter(({ status }) => status !== 'VOID'),
      'subtotal',
    ),
    summary.netSales,
  )
  assert.deepEqual(
    customers.map(({ name, invoices_count, net_sales }) => [name, invoices_count, net_sales]),
    [
      ['مكتبة النور', 2, 214],
      ['مكتبة الأمل', 1, 100],
    ],
  )
})

it('shows renamed customers as on their invoices, together with the current name', async () => {
  db.run("UPDATE customers SET name = 'النور الحديثة' WHERE id = 'nour'")
  const { customers, invoices } = await report()
  assert.deepEqual(
    customers.map(({ name, current_name }) => [name, current_name]),
    [
      ['مكتبة النور', 'النور الحديثة'],
      ['مكتبة الأمل', null],
    ],
  )
  const ofNour = invoices.find(({ customer_id }) => customer_id === 'nour')
  assert.deepEqual([ofNour?.customer_name, ofNour?.current_customer_name], ['مكتبة النور', 'النور الحديثة'])
})

it('reports tax that was posted without an invoice, but not payments to the tax office', async () => {
  const vat = accountOf('233002')
  const bank = accountOf('121004')
  const book = (debited: string, credited: string, amount: number, reference_type = 'MANUAL') =>
    createJournalEntry(ctx, {
      reference_type,
      date: '2026-03-20',
      description: 'قيد يدوي',
      status: 'POSTED',
      lines: [
        { account_id: debited, debit: amount },
        { account_id: credited, credit: amount },
      ],
    })
  const difference = async () => (await report()).reconciliation.taxReconciliation.difference
  book(vat, bank, 5)
  book(bank, vat, 70, 'OPENING')
  assert.equal(await difference(), 0)
  const { id } = book(bank, vat, 500)
  assert.equal(await difference(), 500)
  reverseJournalEntry(ctx, id)
  assert.equal(await difference(), 0)
})

it('agrees with the ledger while invoices are being posted', async () => {
  // Invoices without value, so that the sum takes more than one step.
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 9000)
     INSERT INTO sales_invoices (id, company_id, invoice_number, invoice_date, customer_name, status)
     SELECT 'empty_' || i, ?, 'E-' || i, DATE('2026-02-01', (i / 40) || ' days'), 'بلا قيمة', 'POSTED' FROM n`,
    COMPANY,
  )
  let isRead = false
  const reading = report().finally(() => {
    isRead = true
  })
  let sales = 0
  for (; !isRead; await setImmediate()) {
    // Alternates between an early and a late date, because these are summed in different steps.
    sell({ customer_id: 'nour', invoice_date: sales++ % 2 ? '2026-09-01' : '2026-01-20' })
  }
  assert.ok(sales > 5, 'sales are posted while the report is read')
  const { customerControl, revenueReconciliation, taxReconciliation } = (await reading).reconciliation
  assert.deepEqual(
    [customerControl, revenueReconciliation, taxReconciliation].map(({ difference }) => difference),
    [0, 0, 0],
  )
  db.run("DELETE FROM sales_invoices WHERE id LIKE 'empty_%'")
})

it('filters by customer or status, but always compares the whole company', async () => {
  const one = await report({ customerId: 'amal' })
  assert.deepEqual([one.summary.totalInvoices, one.reconciliation.isReconciled], [2, true])
  assert.deepEqual(
    (await report({ status: 'CANCELLED' })).invoices.map(({ status }) => status),
    ['VOID'],
  )
  assert.partialDeepStrictEqual((await report({ customerId: 'idle' })).customers, [
    { id: 'idle', name: 'لم يشتر بعد', invoices_count: 0, balance_nature: 'ZERO' },
  ])
  db.run("UPDATE customers SET balance = balance + 5 WHERE id = 'idle'")
  const { customerControl, isReconciled } = (await report({ status: 'DRAFT' })).reconciliation
  assert.deepEqual([isReconciled, customerControl.difference], [false, 5])
})

it('agrees with the ledger in every month if documents are cancelled in a later one', async () => {
  const agree = async (after: string) => {
    for (const month of ['2026-05', '2026-06', '2027-01']) {
      const { reconciliation } = await report({ dateFrom: `${month}-01`, dateTo: `${month}-28` })
      const { revenueReconciliation: revenue, taxReconciliation: tax } = reconciliation
      assert.deepEqual([revenue.difference, tax.difference], [0, 0], `${month} after ${after}`)
    }
  }
  createFiscalYear(ctx, { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' })
  const [first, second, third] = [1, 2, 3].map(() =>
    sell({ invoice_date: '2026-05-10', customer_id: 'amal' }),
  )
  const { lines } = getInvoiceReturnableItems(COMPANY, SIDES.sales, third?.id ?? '')
  const returned = createReturn(ctx, SIDES.sales, {
    original_invoice_id: third?.id,
    return_date: '2026-05-12',
    auto_post: true,
    items: lines.map(({ id }) => ({ original_line_id: id, quantity: 1 })),
  })
  await agree('the sales')
  const on = (clientLocalDate: string) => Object.assign(ctxOf(), { clientLocalDate })
  voidInvoice(on('2026-06-03'), SIDES.sales, first?.id ?? '', { reason: 'خطأ' })
  await agree('an invoice was voided in June')
  makeActive(COMPANY, getFiscalYears(COMPANY)[0]?.id ?? '')
  voidInvoice(on('2027-01-04'), SIDES.sales, second?.id ?? '', { reason: 'خطأ' })
  await agree('another one was voided in the next year')
  cancelReturn(on('2027-01-05'), SIDES.sales, returned.id, 'خطأ')
  await agree('a return was cancelled there')
})
