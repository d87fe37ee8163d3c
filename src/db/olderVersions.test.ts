import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { insertAccount } from '../ledger/chart/accounts.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { createStockMove } from '../stock/moves/recording.ts'
import { initDatabase } from './bootstrap.ts'
import { db } from './connections.ts'
import { insertRow } from './rows.ts'
import type { Row } from './sql.ts'

it('journal entries written by an earlier version are included in the daily balances at the next start', (test) => {
  const cash = insertAccount(COMPANY, { code: '121900', name_ar: 'الصندوق', type: 'ASSET', category: null })
  const sales = insertAccount(COMPANY, {
    code: '411900',
    name_ar: 'المبيعات',
    type: 'REVENUE',
    category: null,
  })
  const sell = (amount: number) =>
    createJournalEntry(ctxOf(), {
      date: '2026-03-15',
      lines: [
        { account_id: cash.id, debit: amount },
        { account_id: sales.id, credit: amount },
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
  const warnings = mock.calls.filter(({ arguments: [text] }) => /rebuilding/.test(text))
  assert.equal(warnings.length, 1, 'The tables were rebuilt again.')
})

it('stock moves without journal entries written by an earlier version are included too, and the stock of earlier years is kept', (test) => {
  for (const year of [2025, 2026]) addYear(year, { is_active: year === 2026 ? 1 : 0 })
  const product = { id: 'prd_tea', company_id: COMPANY }
  insertRow('products', { ...product, name: 'شاي' })
  createStockMove(ctxOf(), { productId: product.id, type: 'IN', date: '2025-03-01', quantity: 10 })
  insertRow('stock_moves', {
    id: 'sm_older',
    company_id: COMPANY,
    move_number: 'SM-OLDER',
    product_id: product.id,
    type: 'ADJUSTMENT',
    reference_type: 'MANUAL',
    quantity: 4,
    move_date: '2026-03-01',
    fiscal_year_id: 'fy_2026',
  })
  db.run('UPDATE products SET stock_quantity = 4')

  test.mock.method(console, 'warn', () => {})
  initDatabase()
  assertStockAgrees('the start')
  assert.deepEqual(db.all('SELECT stock_quantity FROM products'), [{ stock_quantity: 14 }])
})
