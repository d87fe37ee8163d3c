import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertStockAgrees } from '../../tests/books.ts'
import { addYear, withYearUntilNext } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { fiscalYears } from '../ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { SIDES } from '../trading/sides.ts'
import { stockInYear } from './reading.ts'
import { createWarehouse } from './warehouses/maintenance.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
const warehouse_id = createWarehouse(ctx, { name: 'المخزن' }).id
insertRow('products', { id: 'oil', company_id: COMPANY, name: 'زيت', unit: 'piece' })

const trade = (side: typeof SIDES.sales, quantity: number, price: number, invoice_date: string) =>
  createInvoice(ctx, side, {
    auto_post: true,
    invoice_date,
    warehouse_id,
    items: [{ product_id: 'oil', quantity, [side.priceColumn]: price, tax_rate: 0 }],
  })

/** For each fiscal year: value of the stock, balance of the inventory account, and cost of goods sold. */
const outcome = () =>
  fiscalYears(COMPANY).map((year) => {
    const { cost, held } = stockInYear(COMPANY, year.id, 'oil')
    const booked = ['123000', '311006'].map((code) => {
      const id = getAccountByCode(COMPANY, code)?.id ?? ''
      const { debit = 0, credit = 0 } = accountMovements(COMPANY, { year }).get(id) ?? {}
      return debit - credit
    })
    return [(held.get(warehouse_id) ?? 0) * cost, ...booked]
  })

it('separates the costs of two fiscal years that earlier versions had mixed', () => {
  trade(SIDES.purchases, 10, 50, '2026-12-20')
  withYearUntilNext(2026, () => trade(SIDES.purchases, 10, 150, '2027-01-05'))
  trade(SIDES.sales, 5, 200, '2026-12-28')
  // Earlier versions used the average of both years, and left the products at that cost.
  for (const table of ['products WHERE id', 'product_costs WHERE product_id'])
    db.run(table.replace(/(\w+)(.*)/, "UPDATE $1 SET cost_price = 100$2 = 'oil'"))
  const line = (code: string, amounts: object) => ({
    account_id: getAccountByCode(COMPANY, code)?.id,
    ...amounts,
  })
  createJournalEntry(ctx, {
    date: '2026-12-28',
    status: 'POSTED',
    lines: [line('311006', { debit: 250 }), line('123000', { credit: 250 })] as never,
  })
  assert.equal(outcome()[0]?.[2], 500)
  createFiscalYear(ctx, { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' })
  assert.deepEqual(outcome(), [
    [1500, 1500, 0],
    [250, 250, 250],
  ])
  assertStockAgrees()
})
