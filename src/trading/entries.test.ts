/** Entries of documents can only be undone by undoing the document. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree } from '../../tests/books.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { createProduct } from '../stock/products/creation.ts'
import { createInvoice } from './invoices/creation.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { SIDES } from './sides.ts'
import { createPayment, getPayment, voidPayment } from './vouchers/vouchers.ts'

const ctx = ctxOf()
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })

const receive = () =>
  createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'cust', amount: 5, date: '2026-03-01' })

it('the journal refuses to reverse entries of documents, and reversals of voided documents', () => {
  createProduct(ctx, { name: 'دفتر', sku: 'P1', cost_price: 6, stock_quantity: 10 })
  const sale = createInvoice(ctx, SIDES.sales, {
    customer_id: 'cust',
    invoice_date: '2026-03-01',
    auto_post: true,
    items: [{ unit_price: 100, tax_rate: 0 }],
  })
  const receipt = receive()
  const refuseAll = () => {
    const entries = db.all<{ id: string }>("SELECT id FROM journal_entries WHERE status = 'POSTED'")
    const messages = entries.map(({ id }) => {
      try {
        reverseJournalEntry(ctx, id)
        return 'undone'
      } catch (error) {
        return (error as Error).message
      }
    })
    for (const source of ['(دفتر)', sale.invoice_number, receipt.voucher_number])
      assert.ok(
        messages.some((message) => message.includes(source)),
        source,
      )
    assert.equal(messages.includes('undone'), false)
  }
  refuseAll()
  voidPayment(ctx, receipt.id, '')
  voidInvoice(ctx, SIDES.sales, sale.id, '')
  refuseAll()
  assertBooksAgree()
})

it('voiding a voucher fails completely if its audit record cannot be written', () => {
  const { id } = receive()
  db.exec(`CREATE TRIGGER lost BEFORE INSERT ON audit_logs WHEN NEW.action = 'VOID_PAYMENT_VOUCHER'
    BEGIN SELECT RAISE(ROLLBACK, 'disk is full'); END`)
  assert.throws(() => voidPayment(ctx, id, ''))
  assert.equal(getPayment(COMPANY, id)?.status, 'POSTED')
  db.exec('DROP TRIGGER lost')
})
