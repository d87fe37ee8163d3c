import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getEligiblePaymentAccounts } from '../../ledger/chart/paymentAccounts.ts'
import { SIDES } from '../sides.ts'
import { createInvoice } from './creation.ts'
import { updateInvoice } from './editing.ts'
import { postInvoice } from './posting.ts'
import { getInvoice } from './reading.ts'
import { voidInvoice } from './voiding.ts'

const ctx = ctxOf()
const count = (table: string) => db.get<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table}`)?.n

for (const side of Object.values(SIDES)) {
  const { table } = side.invoices
  const partyId = `${side.party}_1`
  insertRow(side.parties, { id: partyId, company_id: COMPANY, code: 'P1', name: 'شركة الأمل' })
  const create = (data: RequestData = {}) =>
    createInvoice(ctx, side, { [side.partyId]: partyId, items: [{ [side.priceColumn]: 100 }], ...data })

  describe(`a payment made together with an invoice of ${side.name}`, () => {
    it('pays it by a voucher when it is created or posted', () => {
      const paid = create({ auto_post: true, paid_amount: 114 })
      const posted = postInvoice(ctx, side, create().id, { paid_amount: '50', notes: 'دفعة أولى' })
      assert.deepEqual(
        [paid, posted].map((invoice) => [invoice.status, invoice.paid_amount, invoice.remaining_amount]),
        [
          ['PAID', 114, 0],
          ['POSTED', 50, 64],
        ],
      )
      for (const invoice of [paid, posted])
        assert.deepEqual(
          invoice.payments.map(({ id, voucher_number }) => [id, voucher_number]),
          [[invoice.payment_voucher_id, invoice.payment_voucher_number]],
        )
      assert.match(String(paid.payments[0]?.notes), new RegExp(`${paid.invoice_number}$`))
      assertBooksAgree()

      // The payment is not voided with the invoice. It stays as a credit.
      assert.equal(voidInvoice(ctx, side, paid.id, '').paid_amount, 114)
      assert.equal(getInvoice(COMPANY, side, paid.id)?.payments[0]?.status, 'POSTED')
      assertBooksAgree('voiding')
    })

    it('is stored with a draft and recorded when the draft is posted', () => {
      const { id: account_id } = getEligiblePaymentAccounts(COMPANY)[0] as { id: string }
      const payment = { amount: 60, payment_method: 'BANK', account_id, reference: 'TR-7' }
      const draft = create({ draft_payment: payment })
      assert.deepEqual([draft.status, draft.paid_amount, draft.kept_payment], ['DRAFT', 0, payment])
      assert.throws(() => create({ draft_payment: { ...payment, amount: 115 } }), /أكبر من إجمالي/)
      const edited = updateInvoice(ctx, side, draft.id, { items: draft.lines, notes: 'عاجل' })
      assert.deepEqual(edited.kept_payment, payment)

      const posted = postInvoice(ctx, side, draft.id)
      assert.deepEqual([posted.paid_amount, posted.remaining_amount, posted.kept_payment], [60, 54, null])
      assert.deepEqual(
        posted.payments.map(({ reference, date }) => [reference, date]),
        [['TR-7', draft.invoice_date]],
      )
      assertBooksAgree()
    })

    it('is refused if it exceeds the total, and ignored for a draft', () => {
      const before = [count(table), count('erp_payments')]
      assert.throws(() => create({ auto_post: true, paid_amount: 114.02 }), {
        message: 'مبلغ السداد المدخل (114.02) أكبر من إجمالي الفاتورة (114).',
      })
      assert.throws(() => create({ paid_amount: 5, account_id: 'none' }), /حساب الخزينة أو البنك/)
      assert.deepEqual([count(table), count('erp_payments')], before)
      // With three decimals, 0.01 is not a rounding difference.
      settings.write(COMPANY, 'number_decimal_places', '3', 'general')
      assert.throws(() => postInvoice(ctx, side, create().id, { paid_amount: 114.01 }), /أكبر من إجمالي/)
      settings.write(COMPANY, 'number_decimal_places', '2', 'general')
      assert.deepEqual([create({ paid_amount: 114 }).status, count('erp_payments')], ['DRAFT', before[1]])
    })
  })
}
