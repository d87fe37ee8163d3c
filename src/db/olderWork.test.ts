import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { insertAccount } from '../ledger/chart/accounts.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { initDatabase } from './bootstrap.ts'
import { db } from './connections.ts'
import { insertRow } from './rows.ts'
import type { Row } from './sql.ts'

it('what an earlier version has written meanwhile is found in the journal at the next start', (test) => {
  const [cash, sales] = [
    insertAccount(COMPANY, { code: '121900', name_ar: 'الصندوق', type: 'ASSET', category: null }),
    insertAccount(COMPANY, { code: '411900', name_ar: 'المبيعات', type: 'REVENUE', category: null }),
  ].map(({ id }) => id)
  const sell = (amount: number) =>
    createJournalEntry(ctxOf(), {
      date: '2026-03-15',
      lines: [
        { account_id: String(cash), debit: amount },
        { account_id: String(sales), credit: amount },
      ],
      status: 'POSTED',
    })
  sell(1000)
  const known = db.all<Row>('SELECT * FROM account_days')
  sell(3000)
  db.run('DELETE FROM account_days')
  for (const row of known) insertRow('account_days', row)
  assert.throws(() => assertBooksAgree())

  const { mock } = test.mock.method(console, 'warn', () => {})
  initDatabase()
  assertBooksAgree('the start')
  assertStockAgrees('the start')
  initDatabase()
  const told = mock.calls.filter(({ arguments: [text] }) => /reckoning anew/.test(text))
  assert.equal(told.length, 1, 'nothing is reckoned twice')
})
