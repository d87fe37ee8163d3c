/** Credits reduce what a party is asked to pay, and documents without a party leave no credit behind. */
import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../tests/books.ts'
import { clearCalendar } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { RequestData } from '../http/requestFields.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { ensureCustomerAdvanceAccount } from '../ledger/chart/linked.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { type FiscalYear, fiscalYears, makeActive } from '../ledger/fiscal/context.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { CUSTOMERS, SUPPLIERS } from '../parties/kinds.ts'
import { getParty } from '../parties/parties.ts'
import { reconcileAll } from '../platform/notifications/runs.ts'
import { createInvoice } from './invoices/creation.ts'
import { getInvoice, type InvoiceAnswer } from './invoices/reading.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { SIDES } from './sides.ts'
import { createPayment, voidPayment } from './vouchers/vouchers.ts'

const ctx = ctxOf()
seedDefaultAccounts(COMPANY)

const addYear = (year: number) =>
  createFiscalYear(ctx, {
    name: `${year}`,
    start_date: `${year}-01-01`,
    end_date: `${year}-12-31`,
    is_active: true,
  })

let party = 0
let partyId: string
beforeEach(() => {
  clearCalendar()
  addYear(2026)
  for (const table of ['erp_payments', 'notifications', 'journal_lines']) db.run(`DELETE FROM ${table}`)
  db.run('UPDATE accounts SET balance = 0')
  for (const { parties, invoices, returns } of Object.values(SIDES)) {
    for (const { table } of [returns, invoices]) db.run(`DELETE FROM ${table}`)
    db.run(`DELETE FROM ${parties}`)
    partyId = `party_${++party}`
  }
  for (const { parties } of Object.values(SIDES))
    insertRow(parties, { id: partyId, company_id: COMPANY, code: partyId, name: 'شركة الأمل' })
})

/** The balance of the cash box. */
const cash = () =>
  db.get<{ cash: number }>(
    "SELECT TOTAL(balance) AS cash FROM accounts WHERE company_id = ? AND code LIKE '121%'",
    COMPANY,
  )?.cash

for (const side of Object.values(SIDES)) {
  const invoice = (price: number, data: RequestData = {}) =>
    createInvoice(ctx, side, {
      [side.partyId]: partyId,
      invoice_date: '2026-02-01',
      auto_post: true,
      items: [{ [side.priceColumn]: price, tax_rate: 0 }],
      ...data,
    })
  const withoutParty = (price: number, paid_amount: number) =>
    invoice(price, { [side.partyId]: '', paid_amount })
  const giveBack = ({ id, lines }: InvoiceAnswer, data: RequestData = {}) =>
    createReturn(ctx, side, {
      original_invoice_id: id,
      return_date: '2026-02-02',
      post_now: true,
      lines: [{ original_line_id: lines[0]?.id, quantity: 1 }],
      ...data,
    })
  const owed = () => getParty(COMPANY, side.name === 'sales' ? CUSTOMERS : SUPPLIERS, partyId)?.owed
  /** The amounts in the notifications about overdue invoices. */
  const overdue = () => {
    reconcileAll(COMPANY, true)
    return db
      .all<{ message: string }>("SELECT message FROM notifications WHERE dedup_key LIKE '%OVERDUE%'")
      .map(({ message }) => message.match(/متبقي (\S+)/)?.[1])
  }
  const inflow = side.name === 'sales' ? 1 : -1

  describe(`in ${side.name}`, () => {
    it('a credit reduces the amount owed, but pays no invoice', () => {
      giveBack(invoice(300, { paid_amount: 300 }))
      const { id } = invoice(500, { due_date: '2026-02-10' })
      assert.deepEqual([owed(), overdue()], [200, ['200']])
      createPayment(ctx, { type: side.voucher, party_id: partyId, invoice_id: id, amount: 200 })
      assert.equal(getInvoice(COMPANY, side, id)?.remaining_amount, 300)
      assert.deepEqual([owed(), overdue()], [0, []])
      invoice(400, { due_date: '2026-02-11' })
      assert.deepEqual([owed(), overdue()], [400, ['300', '100']], 'not more than the total owed')
    })

    it('an invoice shows the credit of its party that older invoices do not need', () => {
      createPayment(ctx, { type: side.voucher, party_id: partyId, amount: 600, date: '2026-01-10' })
      const invoices = [
        invoice(500),
        invoice(300, { invoice_date: '2026-02-03' }),
        invoice(50, { auto_post: false, invoice_date: '2026-02-04' }),
      ]
      const credits = () => invoices.map(({ id }) => getInvoice(COMPANY, side, id)?.party_credit)
      assert.deepEqual(credits(), [600, 100, 0])
      createPayment(ctx, { type: side.voucher, party_id: partyId, invoice_id: invoices[1]?.id, amount: 200 })
      assert.deepEqual(credits(), [600, 100, 0])
      addYear(2027)
      assert.deepEqual(credits(), [600, 100, 0], 'the balance is not brought forward yet')
    })

    if (side.name === 'sales')
      it("money on a customer's account for advance payments reduces the amount owed", () => {
        const { id: advance_account_id } = ensureCustomerAdvanceAccount(COMPANY, partyId)
        const advance = { counterAccountId: advance_account_id, amount: 600, date: '2026-01-10' }
        createPayment(ctx, { type: side.voucher, ...advance })
        const { id } = invoice(800, { due_date: '2026-02-10' })
        const figures = () => [owed(), overdue(), getInvoice(COMPANY, side, id)?.party_credit]
        assert.deepEqual(figures(), [200, ['200'], 600])
        addYear(2027)
        assert.deepEqual(figures(), [200, ['200'], 600], 'the balance is not brought forward yet')
        const namesake = { id: 'namesake', company_id: COMPANY, code: 'namesake', name: 'شركة الأمل' }
        insertRow('customers', { ...namesake, advance_account_id })
        db.run('DELETE FROM notifications')
        assert.deepEqual(figures(), [800, ['800'], 0], 'a shared account counts for none of them')
      })

    it('an unpaid invoice of a later year does not count as a credit while an earlier year is active', () => {
      const { id: earlier } = fiscalYears(COMPANY)[0] as FiscalYear
      addYear(2027)
      const { id } = invoice(300, { invoice_date: '2027-01-05' })
      makeActive(COMPANY, earlier)
      assert.equal(getInvoice(COMPANY, side, id)?.party_credit, 0)
    })

    it('an amount from the previous year is owed once, before and after its balance is brought forward', () => {
      invoice(500, { due_date: '2026-02-10' })
      addYear(2027)
      assert.deepEqual([owed(), overdue()], [500, ['500']])
      const { account_id } = db.get<{ account_id: string }>(
        `SELECT account_id FROM ${side.parties} WHERE id = ?`,
        partyId,
      ) as { account_id: string }
      const [capital = '', cashBox = ''] = ['211000', '121000'].map(
        (code) => getAccountByCode(COMPANY, code)?.id,
      )
      const bringForward = (accountId: string) =>
        createJournalEntry(ctx, {
          date: '2027-01-01',
          reference_type: 'OPENING',
          status: 'POSTED',
          lines: [
            { account_id: inflow > 0 ? accountId : capital, debit: 500 },
            { account_id: inflow > 0 ? capital : accountId, credit: 500 },
          ],
        })
      bringForward(cashBox)
      assert.deepEqual([owed(), overdue()], [500, ['500']], 'only other accounts are brought forward yet')
      bringForward(account_id)
      assert.deepEqual([owed(), overdue()], [500, ['500']])
      const { id } = invoice(200, { invoice_date: '2027-01-05' })
      for (const amount of [500, 200])
        createPayment(ctx, { type: side.voucher, party_id: partyId, amount, date: '2027-01-06' })
      assert.deepEqual([owed(), overdue()], [0, []])
      assert.equal(
        getInvoice(COMPANY, side, id)?.status,
        'PAID',
        'the opening entry only repeats the old invoice',
      )
    })

    it('a return for an invoice without a party refunds exactly what was paid, in cash', () => {
      const paid = withoutParty(57, 57)
      assert.throws(() => giveBack(paid), /يلزم رده نقداً/)
      const refunded = giveBack(paid, { refund_method: 'CASH' })
      assert.deepEqual([refunded.refund_amount, cash()], [57, 0])
      assert.throws(() => voidPayment(ctx, `${refunded.payment_voucher_id}`, ''), /يلزم رده نقداً/)
      cancelReturn(ctx, side, refunded.id, '')
      assert.equal(cash(), 57 * inflow)

      const [inPart, unpaid] = [withoutParty(100, 30), withoutParty(40, 0)]
      assert.equal(giveBack(inPart, { refund_method: 'CASH' }).refund_amount, 30)
      assert.equal(giveBack(unpaid, { refund_method: 'CASH' }).refund_method, 'ON_ACCOUNT')
      assert.equal(giveBack(withoutParty(40, 0)).refund_method, 'ON_ACCOUNT')
      assert.equal(cash(), 57 * inflow)
      assertBooksAgree()
    })

    it('voiding an invoice also voids the payment made with it if requested, or if there is no party', () => {
      const [kept, undone] = [invoice(100, { paid_amount: 60 }), invoice(100, { paid_amount: 100 })]
      createPayment(ctx, { type: side.voucher, party_id: partyId, invoice_id: kept.id, amount: 40 })
      voidInvoice(ctx, side, undone.id, '', { voidsPayment: true })
      assert.deepEqual([cash(), owed()], [100 * inflow, 0])
      voidInvoice(ctx, side, kept.id, '', { voidsPayment: true })
      assert.deepEqual([cash(), owed()], [40 * inflow, -40], 'the later payment stays as a credit')
      voidInvoice(ctx, side, invoice(7, { paid_amount: 7 }).id, '')
      assert.deepEqual([cash(), owed()], [47 * inflow, -47])

      voidInvoice(ctx, side, withoutParty(57, 57).id, '')
      assert.equal(cash(), 47 * inflow)
      assertBooksAgree()
    })
  })
}
