import assert from 'node:assert/strict'
import { before, describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, startServer, type TestServer } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import type { ProposedDay } from '../../ledger/fiscal/cancellationDay.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { accountMovements } from '../../ledger/journal/days.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { openInvoices } from '../../reports/openInvoices.ts'
import { createInvoice } from '../invoices/creation.ts'
import { SIDES } from '../sides.ts'

const DAY = '2026-02-10'
const items = [{ description: 'توصيل', quantity: 1, unit_price: 100, tax_rate: 0 }]

let server: TestServer
before(async () => {
  generateFiscalYearPeriods(ctxOf(), addYear(2026, { is_active: 1 }))
  seedDefaultAccounts(COMPANY)
  for (const table of ['customers', 'suppliers'])
    insertRow(table, { id: 'party', company_id: COMPANY, code: 'party', name: 'شركة الأمل' })
  createInvoice(ctxOf(), SIDES.sales, {
    customer_id: 'party',
    invoice_date: '2026-02-01',
    auto_post: true,
    items,
  })
  server = await startServer()
})

/** What a wrong voucher distorts on later days: the cash box and the amounts that customers owe. */
function stateOn(day: string): { cash: number; owed: number[] } {
  const cashBox = getAccountByCode(COMPANY, '121000')?.id ?? ''
  const { debit, credit } = accountMovements(COMPANY, { accountIds: [cashBox], to: day }).get(cashBox) ?? {
    debit: 0,
    credit: 0,
  }
  const owed = openInvoices(COMPANY, SIDES.sales, day).map(({ remaining_amount }) => remaining_amount)
  return { cash: debit - credit, owed }
}

interface Way {
  path: string
  body: object
  /** Amounts that customers owe afterwards, because an invoice itself is voided today. */
  stillOwed?: number[]
  cancel(id: string, date: string): [path: string, body: object]
}

const voucher = (type: string): Way => ({
  path: 'payments',
  body: { type, party_id: 'party', amount: 60 },
  cancel: (id, date) => [`payments/${id}/void`, { reason: 'خطأ', date }],
})

const expense = (bodyWith: (date: string) => object): Way => ({
  path: 'expenses',
  body: { category: 'إيجار', amount: 60 },
  cancel: (id, date) => {
    const entry = db.get<{ id: string }>('SELECT id FROM journal_entries WHERE reference_id = ?', id)
    return [`journal-entries/${entry?.id}/cancel`, bodyWith(date)]
  },
})

const WAYS: Readonly<Record<string, Way>> = {
  'a receipt': voucher('CUSTOMER_RECEIPT'),
  'a payment': voucher('SUPPLIER_PAYMENT'),
  'the payment of an invoice that is voided': {
    path: 'sales-invoices',
    body: { items, invoice_date: DAY, auto_post: true, paid_amount: 100 },
    stillOwed: [100],
    cancel: (id, paymentVoidDate) => [`sales-invoices/${id}/void`, { reason: 'خطأ', paymentVoidDate }],
  },
  'an expense': expense((date) => ({ reason: { reason: 'خطأ', date } })),
  'an expense whose day is sent beside the reason': expense((date) => ({ reason: 'خطأ', date })),
}

describe('cancelled on its own day, nothing is left on any day of', () => {
  for (const [name, { path, body, stillOwed = [], cancel }] of Object.entries(WAYS))
    it(name, async () => {
      const { cash, owed } = stateOn('2026-02-28')
      const { data, message } = await server.api<{ id: string }>('POST', `tenant/${path}`, {
        date: DAY,
        ...body,
      })
      assert.notEqual(stateOn('2026-02-28').cash, cash, message)
      const refusalOn = async (date: string) => {
        const [cancelling, reason] = cancel(data.id, date)
        const answer = await server.api('POST', `tenant/${cancelling}`, reason)
        return answer.status === 200 ? undefined : answer.message
      }
      const setFebruary = (status: string) =>
        db.run(
          'UPDATE accounting_periods SET status = ? WHERE ? BETWEEN start_date AND end_date',
          status,
          DAY,
        )
      assert.match((await refusalOn('2026-02-09')) ?? '', /لا يمكن أن يسبق/)
      setFebruary('CLOSED')
      assert.match((await refusalOn(DAY)) ?? '', /فترته المحاسبية مغلقة/)
      setFebruary('OPEN')
      assert.equal(await refusalOn(DAY), undefined)
      assert.deepEqual(stateOn('2026-02-28'), { cash, owed: [...owed, ...stillOwed] })
      assertBooksAgree(name)
    })
})

it('a later year does not take back a voucher that its opening balances leave out', async () => {
  generateFiscalYearPeriods(ctxOf(), addYear(2025))
  const receive = async () => {
    const receipt = { type: 'CUSTOMER_RECEIPT', party_id: 'party', amount: 60, date: '2025-12-20' }
    return (await server.api<{ id: string }>('POST', 'tenant/payments', receipt)).data.id
  }
  const cancel = async (id: string, date?: string) =>
    (await server.api('POST', `tenant/payments/${id}/void`, { reason: 'شيك مرتجع', date })).message
  const done = 'تم إلغاء سند الدفع بنجاح.'
  assert.match(await cancel(await receive(), DAY), RegExp(done), 'There are no opening balances yet.')

  const known = await receive()
  const [cashBox = '', capital = ''] = ['121000', '211000'].map((code) => getAccountByCode(COMPANY, code)?.id)
  const lines = [
    { account_id: cashBox, debit: 60 },
    { account_id: capital, credit: 60 },
  ]
  createJournalEntry(ctxOf(), { date: '2026-01-01', reference_type: 'OPENING', status: 'POSTED', lines })
  const late = await receive()
  assert.match(await cancel(late, DAY), /لا يتجاوز 2025-12-31/)
  assert.match(await cancel(late, '2025-12-31'), RegExp(done))
  assert.match(await cancel(known, DAY), RegExp(done))

  const lateInClosedMonth = await receive()
  const setDecember = (status: string) =>
    db.run("UPDATE accounting_periods SET status = ? WHERE end_date = '2025-12-31'", status)
  setDecember('CLOSED')
  const path = `tenant/payments/${lateInClosedMonth}/cancellation-day`
  const { reason } = (await server.api<ProposedDay>('GET', path)).data
  assert.match(reason ?? '', /فترته المحاسبية مغلقة/)
  assert.equal(await cancel(lateInClosedMonth), reason, 'without a chosen day')
  setDecember('OPEN')
  assert.match(await cancel(lateInClosedMonth), RegExp(done))
  assertBooksAgree()
})
