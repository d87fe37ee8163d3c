/** What trading leaves on the shelf, in its account and in the cost of what was sold. */
import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { round } from '../../core/numbers.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { fiscalYears, makeActive } from '../ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { shelfInYear } from '../stock/reading.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { transferStock } from '../stock/warehouses/transfers.ts'
import { createInvoice } from './invoices/creation.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { SIDES } from './sides.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()
addYear(2025)
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
const [store, shop] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [
  string,
  string,
]

let product: string
let products = 0
let before: Record<string, number>
beforeEach(() => {
  product = `prd_${++products}`
  insertRow('products', { id: product, company_id: COMPANY, name: product, unit: 'piece' })
  before = balances()
})

const trade = (side: typeof sales, quantity: number, price: number, more: object = {}) =>
  createInvoice(ctx, side, {
    ...{ auto_post: true, invoice_date: '2026-03-01', warehouse_id: store },
    items: [{ product_id: product, quantity, [side.rate]: price, tax_rate: 0 }],
    ...more,
  })

function balances(): Record<string, number> {
  const rows = db.all<{ code: string; balance: number }>(
    'SELECT code, ROUND(balance, 2) AS balance FROM accounts',
  )
  return Object.fromEntries(rows.map(({ code, balance }) => [code, balance]))
}

/** What a year has of the product at its cost of today, and what it has moved on the account of the warehouse. */
function worthIn(name: string): number[] {
  const year = fiscalYears(COMPANY).find((one) => one.name === name)
  const { cost, held } = shelfInYear(COMPANY, year, product)
  const account = db.get<{ id: string }>("SELECT id FROM accounts WHERE code = '123000'")?.id as string
  const { debit = 0, credit = 0 } = accountMovements(COMPANY, { year }).get(account) ?? {}
  return [(held.get(store) ?? 0) * cost, round(debit - credit)]
}

/** The cost of the product, and what the goods of both warehouses and the cost of sales have moved since the test began. */
function outcome(): number[] {
  const { cost } = db.get<{ cost: number }>(
    'SELECT cost_price AS cost FROM products WHERE id = ?',
    product,
  ) ?? { cost: 0 }
  const now = balances()
  const moved = ['123000', '123001', '311006'].map(
    (code) => Math.round(((now[code] ?? 0) - (before[code] ?? 0)) * 100) / 100,
  )
  return [cost, ...moved]
}

it('a purchase that is voided after a sale leaves the others at their own cost', () => {
  trade(purchases, 10, 10)
  const mistake = trade(purchases, 10, 100)
  trade(sales, 3, 20)
  assert.deepEqual(outcome(), [55, 935, 0, 165])
  voidInvoice(ctx, purchases, mistake.id, '')
  assert.deepEqual(outcome(), [10, 70, 0, 30])
})

it('what is undone leaves the others at the cost that they would have had without it', () => {
  trade(purchases, 10, 10)
  const place = { sourceWarehouseId: store, destinationWarehouseId: store, documentDate: '2026-03-01' }
  const receipt = createDocument(ctx, {
    ...{ docType: 'RECEIPT', ...place },
    items: [{ productId: product, quantity: 10, unitCost: 100 }],
  })
  postDocument(ctx, receipt.id)
  reverseDocument(ctx, receipt.id, '')
  assert.deepEqual(outcome(), [10, 100, 0, 0], 'a receipt')

  const { id, lines } = trade(purchases, 10, 100)
  const sentBack = createReturn(ctx, purchases, {
    ...{ original_invoice_id: id, post_now: true, return_date: '2026-03-02', warehouse_id: store },
    lines: [{ original_line_id: lines[0]?.id, loose_quantity: 10 }],
  })
  assert.deepEqual(outcome(), [10, 100, 0, 0], 'a purchase that went back')
  cancelReturn(ctx, purchases, sentBack.id, '')
  assert.deepEqual(outcome(), [55, 1100, 0, 0], 'and has stayed after all')
  voidInvoice(ctx, purchases, id, '')

  const sold = trade(sales, 5, 30)
  trade(purchases, 5, 40)
  assert.deepEqual(outcome(), [25, 250, 0, 50])
  voidInvoice(ctx, sales, sold.id, '')
  assert.deepEqual(outcome(), [20, 300, 0, 0], 'a sale')
})

it('a purchase of last year leaves the cost of this one alone', () => {
  trade(purchases, 8, 10)
  trade(purchases, 8, 20, { invoice_date: '2025-12-30' })
  assert.equal(outcome()[0], 10)
})

it('whatever leaves piece by piece takes all of its cost along, and brings it back', () => {
  trade(purchases, 300, 1 / 300, {
    items: [{ product_id: product, quantity: 300, unit_cost: 0.0333, tax_rate: 0 }],
  })
  const worth = outcome()[1] as number
  const sold = Array.from({ length: 300 }, () => trade(sales, 1, 0.1))
  assert.deepEqual(outcome().slice(1), [0, 0, worth])
  for (const { id, lines } of sold)
    createReturn(ctx, sales, {
      ...{ original_invoice_id: id, post_now: true, return_date: '2026-03-02', warehouse_id: store },
      lines: [{ original_line_id: lines[0]?.id, loose_quantity: 1 }],
    })
  assert.deepEqual(outcome().slice(1), [worth, 0, 0])
})

it('a thousand cheap pieces in a pack are worth what the pack has cost', () => {
  const bags = {
    product_id: product,
    quantity: 100,
    unit: 'كرتونة',
    conversion_factor: 1000,
    unit_cost: 12.35,
    tax_rate: 0,
  }
  trade(purchases, 0, 0, { items: [bags] })
  assert.deepEqual(outcome(), [0.01235, 1235, 0, 0])
})

it('goods that were sold from another warehouse have left nothing in the account of either', () => {
  trade(purchases, 10, 5)
  transferStock(ctx, { fromWarehouseId: store, toWarehouseId: shop, productId: product, quantity: 10 })
  assert.deepEqual(outcome(), [5, 0, 50, 0])
  trade(sales, 10, 8, { warehouse_id: shop })
  assert.deepEqual(outcome(), [5, 0, 0, 50])
})

it('each year has costs of its own, also when the company goes back to the old one', () => {
  const december = { invoice_date: '2026-12-30' }
  const years = () => Object.fromEntries(fiscalYears(COMPANY).map(({ name, id }) => [name, id]))
  const old = fiscalYears(COMPANY).find(({ is_active }) => is_active)?.name as string
  const before = worthIn(old)[1] as number
  trade(purchases, 8, 10)
  trade(purchases, 8, 20, { invoice_date: '2027-01-05' })
  assert.deepEqual(outcome(), [15, 240, 0, 0], 'before the new year is set up')
  createFiscalYear(ctx, { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31', is_active: true })
  assert.deepEqual(worthIn('2027'), [160, 160])

  trade(purchases, 8, 40, december)
  makeActive(COMPANY, years()[old] as string)
  assert.deepEqual(worthIn(old), [400, round(before + 400)])
  trade(sales, 4, 90, december)
  assert.deepEqual(worthIn(old), [300, round(before + 300)])
  makeActive(COMPANY, years()['2027'] as string)
  assert.deepEqual(worthIn('2027'), [160, 160])
  const changed = db.all(
    "SELECT 1 FROM journal_entries WHERE reference_type = 'COST_CHANGE' AND reference_id = ?",
    product,
  )
  assert.deepEqual(changed, [], 'Nothing has gained or lost.')
})
