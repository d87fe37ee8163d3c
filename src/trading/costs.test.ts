/** How trading changes the value of the stock, its inventory account and the cost of goods sold. */
import assert from 'node:assert/strict'
import { beforeEach, it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { addYear, withYearUntilNext } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf, TODAY } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { db } from '../db/connections.ts'
import { v183 } from '../db/migrations/183_places_of_purchase_discounts.ts'
import { v187 } from '../db/migrations/187_days_of_entered_costs.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { fiscalYears, makeActive } from '../ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { type JournalEntry, writeReversal } from '../ledger/journal/writer.ts'
import { setCostFromBill } from '../stock/cost.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { getWarehouseMovementReport } from '../stock/moves/movementReport.ts'
import { updateProduct } from '../stock/products/maintenance.ts'
import { requireProductWithFreshCost } from '../stock/products/products.ts'
import { stockInYear, totalQuantity } from '../stock/reading.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { transferStock } from '../stock/warehouses/transfers.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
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
    auto_post: true,
    invoice_date: '2026-03-01',
    warehouse_id: store,
    items: [{ product_id: product, quantity, [side.priceColumn]: price, tax_rate: 0 }],
    ...more,
  })

function balances(): Record<string, number> {
  const rows = db.all<{ code: string; balance: number }>(
    'SELECT code, ROUND(balance, 2) AS balance FROM accounts',
  )
  return Object.fromEntries(rows.map(({ code, balance }) => [code, balance]))
}

/** For a fiscal year: the value of the product's stock, and the balance of the warehouse's account. */
function worthIn(name: string): number[] {
  const year = fiscalYears(COMPANY).find((one) => one.name === name)
  const { cost, held } = stockInYear(COMPANY, year?.id, product)
  const account = db.get<{ id: string }>("SELECT id FROM accounts WHERE code = '123000'")?.id as string
  const { debit = 0, credit = 0 } = accountMovements(COMPANY, { year }).get(account) ?? {}
  return [(held.get(store) ?? 0) * cost, round(debit - credit)]
}

/**
 * The product's cost, and what the test has moved on the inventory accounts of both warehouses and on cost of goods
 * sold.
 */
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

it('voiding a purchase after a sale restores the cost of the other goods', () => {
  trade(purchases, 10, 10)
  const mistake = trade(purchases, 10, 100)
  trade(sales, 3, 20)
  assert.deepEqual(outcome(), [55, 935, 0, 165])
  voidInvoice(ctx, purchases, mistake.id, '')
  assert.deepEqual(outcome(), [10, 70, 0, 30])
})

it('undoing a document leaves the cost that the product would have without it', () => {
  trade(purchases, 10, 10)
  const head = { sourceWarehouseId: store, destinationWarehouseId: store, documentDate: '2026-03-01' }
  const receipt = createDocument(ctx, {
    docType: 'RECEIPT',
    ...head,
    items: [{ productId: product, quantity: 10, unitCost: 100 }],
  })
  postDocument(ctx, receipt.id)
  reverseDocument(ctx, receipt.id, '')
  assert.deepEqual(outcome(), [10, 100, 0, 0], 'a receipt')

  const { id, lines } = trade(purchases, 10, 100)
  const sentBack = createReturn(ctx, purchases, {
    original_invoice_id: id,
    post_now: true,
    return_date: '2026-03-02',
    warehouse_id: store,
    lines: [{ original_line_id: lines[0]?.id, loose_quantity: 10 }],
  })
  assert.deepEqual(outcome(), [10, 100, 0, 0], 'a returned purchase')
  cancelReturn(ctx, purchases, sentBack.id, '')
  assert.deepEqual(outcome(), [55, 1100, 0, 0], 'the return was cancelled')
  voidInvoice(ctx, purchases, id, '')

  const sold = trade(sales, 5, 30)
  trade(purchases, 5, 40)
  assert.deepEqual(outcome(), [25, 250, 0, 50])
  voidInvoice(ctx, sales, sold.id, '')
  assert.deepEqual(outcome(), [20, 300, 0, 0], 'a sale')
})

it('a purchase in the previous year does not change the cost of the current one', () => {
  trade(purchases, 8, 10)
  trade(purchases, 8, 20, { invoice_date: '2025-12-30' })
  assert.equal(outcome()[0], 10)
})

it('goods that leave piece by piece take exactly their whole value with them, and bring it back', () => {
  trade(purchases, 300, 1 / 300, {
    items: [{ product_id: product, quantity: 300, unit_cost: 0.0333, tax_rate: 0 }],
  })
  const worth = outcome()[1] as number
  const sold = Array.from({ length: 300 }, () => trade(sales, 1, 0.1))
  assert.deepEqual(outcome().slice(1), [0, 0, worth])
  for (const { id, lines } of sold)
    createReturn(ctx, sales, {
      original_invoice_id: id,
      post_now: true,
      return_date: '2026-03-02',
      warehouse_id: store,
      lines: [{ original_line_id: lines[0]?.id, loose_quantity: 1 }],
    })
  assert.deepEqual(outcome().slice(1), [worth, 0, 0])
})

it('a pack of a thousand cheap pieces is valued exactly', () => {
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

it('transferring and selling all goods leaves both inventory accounts at zero', () => {
  trade(purchases, 10, 5)
  transferStock(ctx, { fromWarehouseId: store, toWarehouseId: shop, productId: product, quantity: 10 })
  assert.deepEqual(outcome(), [5, 0, 50, 0])
  trade(sales, 10, 8, { warehouse_id: shop })
  assert.deepEqual(outcome(), [5, 0, 0, 50])
})

/** The changes of these account balances since the test began. */
const moved = (...codes: string[]) => {
  const now = balances()
  return codes.map((code) => round((now[code] ?? 0) - (before[code] ?? 0)))
}

const [GOODS, DISCOUNTS, COST, LOST, FOUND] = ['123000', '422001', '311006', '311005', '421000'] as const

it('a discount reduces the cost of the goods and leaves its own account at zero', () => {
  const { id } = trade(purchases, 10, 10, { discount_amount: 10 })
  assert.deepEqual([outcome()[0], ...moved(GOODS, DISCOUNTS, COST)], [9, 90, 0, 0])
  voidInvoice(ctx, purchases, id, '')
  assert.deepEqual(moved(GOODS, DISCOUNTS, COST), [0, 0, 0])
})

it('the movement report agrees with the stock after goods were returned to the supplier', async () => {
  const left = async () => {
    const { summary } = await getWarehouseMovementReport(COMPANY, { productId: product })
    return [summary.closing_quantity, summary.closing_value, summary.current_total_valuation]
  }
  trade(purchases, 10, 10)
  // Unit cost 14: 10, less 2 of the discount, plus 6 of the freight.
  const { id, lines } = trade(purchases, 10, 10, { discount_amount: 20, freight_amount: 60 })
  const back = createReturn(ctx, purchases, {
    original_invoice_id: id,
    post_now: true,
    return_date: '2026-03-02',
    warehouse_id: store,
    lines: [{ original_line_id: lines[0]?.id, quantity: 5 }],
  })
  assert.deepEqual(await left(), [15, 170, 170])
  cancelReturn(ctx, purchases, back.id, '')
  assert.deepEqual(await left(), [20, 240, 240])
  voidInvoice(ctx, purchases, id, '')
  assert.deepEqual(await left(), [10, 100, 100])
})

/** The value of the product in each warehouse at the end of a day, and at the beginning of the next one. */
async function reportedValues(day: string, next: string): Promise<number[]> {
  const values: number[] = []
  for (const warehouseId of [store, shop, 'ALL']) {
    const scope = { productId: product, warehouseId, sumsOnly: true }
    const { summary } = await getWarehouseMovementReport(COMPANY, { ...scope, dateTo: day })
    const later = await getWarehouseMovementReport(COMPANY, { ...scope, dateFrom: next })
    assert.equal(later.summary.opening_value, summary.closing_value, day)
    values.push(summary.closing_value)
  }
  return values
}

it('the movement report values a warehouse at the average cost, also after purchases for another one', async () => {
  trade(purchases, 200, 10, { invoice_date: '2026-03-02' })
  const transfer = { fromWarehouseId: store, toWarehouseId: shop, productId: product, quantity: 100 }
  transferStock(ctx, { ...transfer, date: '2026-03-03' })
  trade(purchases, 200, 25, { invoice_date: '2026-03-04' })
  trade(sales, 60, 50, { invoice_date: '2026-03-05', warehouse_id: shop })
  assert.deepEqual(await reportedValues('2026-03-03', '2026-03-04'), [1000, 1000, 2000])
  assert.deepEqual(await reportedValues('2026-03-04', '2026-03-05'), [5250, 1750, 7000])
  assert.deepEqual(await reportedValues('2026-03-05', '2026-03-06'), [5250, 700, 5950])
})

it('the movement report keeps the value of earlier days if their goods are undone or returned later', async () => {
  const goods = { productId: product, quantity: 100, unitCost: 100 }
  const head = { docType: 'RECEIPT', documentDate: '2026-03-03', destinationWarehouseId: store }
  trade(purchases, 100, 10, { invoice_date: '2026-03-02' })
  const mistake = trade(purchases, 100, 100, { invoice_date: '2026-03-03' })
  const faulty = trade(purchases, 100, 100, { invoice_date: '2026-03-03' })
  const receipt = createDocument(ctx, { ...head, items: [goods] })
  postDocument(ctx, receipt.id)
  const undo = {
    void: () => voidInvoice(ctx, purchases, mistake.id, ''),
    return: () =>
      createReturn(ctx, purchases, {
        original_invoice_id: faulty.id,
        post_now: true,
        return_date: '2026-03-10',
        lines: [{ original_line_id: faulty.lines[0]?.id, loose_quantity: 50 }],
      }),
    reverse: () => reverseDocument(ctx, receipt.id, ''),
  }
  for (const [way, act] of Object.entries(undo)) {
    act()
    assert.deepEqual(await reportedValues('2026-03-04', '2026-03-05'), [31_000, 0, 31_000], way)
  }
})

/** Enters a cost on a day of its own. */
const enterCost = (cost_price: number, clientLocalDate: string) =>
  updateProduct(Object.assign(ctxOf(), { clientLocalDate }), product, { cost_price })

it('an entered cost applies from its day until the next one, except to goods whose purchase is written later', async () => {
  const values = async () => [
    ...(await reportedValues('2026-03-04', '2026-03-05')),
    ...(await reportedValues('2026-03-09', '2026-03-10')),
    ...(await reportedValues('2026-03-10', '2026-03-11')),
  ]
  trade(purchases, 100, 10, { invoice_date: '2026-03-02' })
  enterCost(20, '2026-03-05')
  enterCost(30, '2026-03-10')
  assert.deepEqual(await values(), [1000, 0, 1000, 2000, 0, 2000, 3000, 0, 3000])
  trade(purchases, 100, 50, { invoice_date: '2026-03-03' })
  assert.deepEqual(await values(), [6000, 0, 6000, 7000, 0, 7000, 8000, 0, 8000])
  assert.equal(outcome()[0], 40)
})

it('goods that a user has declared free stay free after a later purchase is undone', async () => {
  trade(purchases, 100, 10, { invoice_date: '2026-03-02' })
  enterCost(0, '2026-03-05')
  const mistake = trade(purchases, 10, 50, { invoice_date: '2026-03-06' })
  voidInvoice(ctx, purchases, mistake.id, '')
  assert.deepEqual(outcome().slice(0, 2), [0, 0])
  enterCost(7, '2026-03-10')
  assert.deepEqual(await reportedValues('2026-03-05', '2026-03-06'), [0, 0, 0])
})

it('the cost entered last applies, even if the date on the computer is earlier than that of another user', () => {
  trade(purchases, 100, 10, { invoice_date: '2026-03-02' })
  enterCost(40, '2026-03-04')
  enterCost(30, '2026-03-05')
  enterCost(40, '2026-03-04')
  voidInvoice(ctx, purchases, trade(purchases, 10, 50, { invoice_date: '2026-03-06' }).id, '')
  assert.deepEqual(outcome().slice(0, 2), [40, 4000])
})

it('a purchase changes an entered cost, even if another company with later moves was deleted in between', () => {
  trade(purchases, 100, 10, { invoice_date: '2026-03-02' })
  const other = `other ${product}`
  insertRow('companies', { id: other, name: other, slug: other, email: `${product}@example.com` })
  insertRow('products', { id: other, company_id: other, name: other })
  for (const id of [1, 2, 3].map((n) => `${other} ${n}`))
    insertRow('stock_moves', {
      id,
      company_id: other,
      product_id: other,
      move_number: id,
      type: 'IN',
      quantity: 1,
    })
  enterCost(20, '2026-03-05')
  db.run('DELETE FROM companies WHERE id = ?', other)
  trade(purchases, 100, 40, { invoice_date: '2026-03-06' })
  voidInvoice(ctx, purchases, trade(purchases, 10, 50, { invoice_date: '2026-03-07' }).id, '')
  assert.deepEqual(outcome().slice(0, 2), [30, 6000])
})

it('migration 187 keeps the entered costs of earlier versions, with the day of the latest move at that time', async () => {
  trade(purchases, 100, 10, { invoice_date: '2026-03-02' })
  enterCost(30, TODAY)
  const entered = () => db.all('SELECT * FROM entered_costs WHERE product_id = ?', product)
  const before = entered()
  db.exec(`
    ALTER TABLE product_costs ADD COLUMN said_cost REAL;
    ALTER TABLE product_costs ADD COLUMN said_since INTEGER;
    UPDATE product_costs SET said_cost = unit_cost, said_since = last_move FROM entered_costs entered
    WHERE entered.product_id = product_costs.product_id AND entered.fiscal_year_id = product_costs.fiscal_year_id;
    DELETE FROM entered_costs;
    UPDATE stock_moves SET created_at = '${TODAY} 10:00:00'`)
  v187.up(db.getDatabase())
  assert.deepEqual(entered(), before)
})

it('the movement report keeps the value of earlier days if a bill of materials sets the cost later', async () => {
  trade(purchases, 100, 30, { invoice_date: '2026-03-02' })
  trade(sales, 100, 50, { invoice_date: '2026-03-20' })
  insertRow('boms', { id: product, company_id: COMPANY, finished_product_id: product, name: product })
  db.transaction(() => setCostFromBill(ctx, requireProductWithFreshCost(COMPANY, product, ''), 7))
  assert.equal(stockInYear(COMPANY, 'fy_2026', product).cost, 7)
  assert.deepEqual(await reportedValues('2026-03-15', '2026-03-16'), [3000, 0, 3000])
})

it('purchased services are booked as cost at once, alone or together with goods', () => {
  const repair = { description: 'صيانة', quantity: 1, unit_cost: 50, tax_rate: 0 }
  const alone = trade(purchases, 0, 0, { items: [repair] })
  assert.deepEqual(moved(GOODS, COST), [0, 50])
  const goods = { product_id: product, quantity: 10, unit_cost: 10, tax_rate: 0 }
  const both = trade(purchases, 0, 0, { items: [goods, repair], discount_amount: 15 })
  // The repair's share of the discount stays on the discount account.
  assert.deepEqual(moved(GOODS, COST, DISCOUNTS), [90, 100, 5])
  const back = createReturn(ctx, purchases, {
    original_invoice_id: both.id,
    post_now: true,
    return_date: '2026-03-02',
    warehouse_id: store,
    lines: both.lines.map(({ id }) => ({ original_line_id: id, quantity: 1 })),
  })
  assert.deepEqual(moved(GOODS, COST, DISCOUNTS), [81, 55, 5])
  cancelReturn(ctx, purchases, back.id, '')
  for (const { id } of [alone, both]) voidInvoice(ctx, purchases, id, '')
  assert.deepEqual(moved(GOODS, COST, DISCOUNTS), [0, 0, 0])
})

it('voiding a purchase reverses its services as services, even if the product is goods by now', () => {
  const fitting = `${product}_fitting`
  insertRow('products', { id: fitting, company_id: COMPANY, name: fitting, item_type: 'SERVICE' })
  const items = [product, fitting].map((product_id) => ({
    product_id,
    quantity: 10,
    unit_cost: 10,
    tax_rate: 0,
  }))
  const { id } = trade(purchases, 0, 0, { items, discount_amount: 20 })
  assert.deepEqual(moved(GOODS, COST, DISCOUNTS), [90, 100, 10])
  updateRow('products', fitting, { item_type: 'FINISHED_GOODS' })
  voidInvoice(ctx, purchases, id, '')
  assert.deepEqual(moved(GOODS, COST, DISCOUNTS), [0, 0, 0])
})

it('voiding an old purchase takes its discount back from the account that its version used', () => {
  const buy = () => trade(purchases, 10, 10, { discount_amount: 20 }).id
  const keepIn = (account: string, id: string) =>
    db.run('UPDATE journal_entries SET discount_kept_in = ? WHERE reference_id = ?', account, id)
  const first = buy()
  const difference = db.get<JournalEntry>('SELECT * FROM journal_entries ORDER BY rowid DESC LIMIT 1')
  writeReversal(difference as JournalEntry, { date: '2026-03-01', reason: '', authorizedBy: '' })
  assert.deepEqual(moved(GOODS, DISCOUNTS, COST), [100, 20, 0], 'on the inventory account')
  keepIn('INVENTORY', first)
  voidInvoice(ctx, purchases, first, '')
  assert.deepEqual(moved(GOODS, DISCOUNTS, COST), [0, 0, 0])

  const second = buy()
  keepIn('COST', second)
  voidInvoice(ctx, purchases, second, '')
  assert.deepEqual(moved(GOODS, DISCOUNTS, COST), [0, -20, -20], 'on cost of goods sold')
})

it('an update recognises the purchases of earlier versions, even if the clock was ahead at the one before', () => {
  const repair = { description: 'صيانة', quantity: 1, unit_cost: 50, tax_rate: 0 }
  const goods = { product_id: product, quantity: 10, unit_cost: 10, tax_rate: 0 }
  const own = [{ discount_amount: 20 }, { items: [goods, repair] }].map((more) =>
    trade(purchases, 10, 10, more),
  )
  const old = ['first', 'later'].map((id, i) => {
    const created_at = i ? '2026-01-02' : '2025-12-31'
    const entry = { company_id: COMPANY, entry_number: id, date: '2026-03-01', description: '', created_at }
    insertRow('journal_entries', { id, ...entry, reference_type: 'PURCHASE', reference_id: id })
    return id
  })
  const keptIn = () =>
    [...own.map(({ id }) => id), ...old].map(
      (id) =>
        db.get<JournalEntry>(
          "SELECT * FROM journal_entries WHERE reference_type = 'PURCHASE' AND reference_id = ?",
          id,
        )?.discount_kept_in,
    )
  const updated = (version: number, at: string) =>
    db.run('UPDATE schema_migrations SET applied_at = ? WHERE version = ?', at, version)
  updated(76, '2026-01-01')
  updated(88, '2999-01-01')
  db.transaction(() => v183.up(db.getDatabase()))
  assert.deepEqual(keptIn(), [null, null, 'INVENTORY', 'COST'])
  db.run("DELETE FROM journal_entries WHERE id IN ('first', 'later')")
})

it('goods received for free and then sold come back at no cost', () => {
  trade(purchases, 10, 0)
  const sold = trade(sales, 5, 8)
  trade(purchases, 5, 20)
  assert.deepEqual(outcome(), [10, 100, 0, 0])
  voidInvoice(ctx, sales, sold.id, '')
  assert.deepEqual(outcome(), [6.66666667, 100, 0, 0])
})

it('correcting a sale moves its goods on its own day, so that a later count keeps its result', () => {
  const years = fiscalYears(COMPANY)
  const held = () =>
    totalQuantity(stockInYear(COMPANY, years.find(({ is_active }) => is_active)?.id, product))
  const count = () => {
    const items = [{ productId: product, quantity: 80 }]
    const head = { sourceWarehouseId: store, destinationWarehouseId: store, documentDate: '2026-03-05' }
    postDocument(ctx, createDocument(ctx, { docType: 'COUNT', ...head, items }).id)
  }
  const sell = (quantity: number) => [{ product_id: product, quantity, unit_price: 30, tax_rate: 0 }]
  trade(purchases, 100, 10)
  const { id } = trade(sales, 20, 30)
  count()
  updateInvoice(ctx, sales, id, { items: sell(10) })
  // The count found 80 pieces. With only 10 sold instead of 20, another 10 are missing.
  assert.deepEqual([held(), ...moved(GOODS, COST, LOST)], [80, 800, 100, 100])
  updateInvoice(ctx, sales, id, { items: sell(30), invoice_date: '2026-03-01' })
  // With 30 sold, 70 pieces are expected. The count found 10 more, which offsets the loss.
  assert.deepEqual([held(), ...moved(GOODS, COST, LOST)], [80, 800, 300, 0])
  const days = db.all('SELECT DISTINCT move_date FROM stock_moves WHERE reference_id = ?', id)
  assert.deepEqual(days, [{ move_date: '2026-03-01' }])
  // The 20 pieces that had left before the count come back. The 10 added by the corrections were covered by the count.
  voidInvoice(ctx, sales, id, '')
  assert.deepEqual([held(), ...moved(GOODS, COST)], [90, 900, 0])
})

it('goods dated before a count are valued as of their day, and undoing them restores all accounts', () => {
  const count = (quantity: number, warehouseId = store) => {
    const head = { docType: 'COUNT', documentDate: '2026-03-05', sourceWarehouseId: warehouseId }
    postDocument(ctx, createDocument(ctx, { ...head, items: [{ productId: product, quantity }] }).id)
  }
  trade(purchases, 50, 10)
  count(100)
  assert.deepEqual([...outcome(), ...moved(FOUND)], [10, 1000, 0, 0, 500])
  const late = trade(purchases, 50, 20)
  assert.deepEqual([...outcome(), ...moved(FOUND)], [15, 1500, 0, 0, 0])
  voidInvoice(ctx, purchases, late.id, '')
  assert.deepEqual([...outcome(), ...moved(FOUND)], [10, 1000, 0, 0, 500])

  // The quantity is far greater than what was counted, but it can still be undone.
  const mistake = trade(purchases, 5000, 2)
  assert.deepEqual([...outcome(), ...moved(FOUND, LOST)], [2.07920792, 207.92, 0, 392.08, 0, 9900])
  voidInvoice(ctx, purchases, mistake.id, '')
  assert.deepEqual([...outcome(), ...moved(FOUND, LOST)], [10, 1000, 0, 0, 500, 0])

  const { id, lines } = trade(purchases, 100, 20, { invoice_date: '2026-03-02' })
  count(10, shop)
  const found = [...outcome(), ...moved(FOUND, LOST)]
  const sentBack = createReturn(ctx, purchases, {
    original_invoice_id: id,
    post_now: true,
    return_date: '2026-03-02',
    warehouse_id: store,
    lines: [shop, store].map((warehouse_id) => ({
      original_line_id: lines[0]?.id,
      loose_quantity: 10,
      warehouse_id,
    })),
  })
  cancelReturn(ctx, purchases, sentBack.id, '')
  assert.deepEqual([...outcome(), ...moved(FOUND, LOST)], found)
})

it('the movement report shows the same values for earlier days if documents were entered late', async () => {
  const dayOf = (day: number) => `2026-02-${String(day).padStart(2, '0')}`
  const acts = Array.from({ length: 20 }, (_, i) => {
    const [quantity, price, warehouse_id] = [1 + randomBelow(20), 5 + randomBelow(40), pick([store, shop])]
    const kind = pick(['buy', 'buy', 'sell', 'move', 'ISSUE', 'RECEIPT', 'enter cost'])
    const date = dayOf(i + 2)
    const write = () => {
      const more = { invoice_date: date, warehouse_id }
      if (kind === 'buy') return trade(purchases, quantity, price, more)
      if (kind === 'sell') return trade(sales, quantity, price, more)
      if (kind === 'enter cost') return enterCost(price, date)
      const [from, to] = warehouse_id === store ? [store, shop] : [shop, store]
      const goods = { productId: product, quantity }
      if (kind === 'move')
        return transferStock(ctx, { ...goods, fromWarehouseId: from, toWarehouseId: to, date })
      const items = [{ ...goods, ...(kind === 'RECEIPT' && { unitCost: price }) }]
      const warehouses = { sourceWarehouseId: warehouse_id, destinationWarehouseId: warehouse_id }
      return postDocument(
        ctx,
        createDocument(ctx, { docType: kind, documentDate: date, ...warehouses, items }).id,
      )
    }
    return { kind, write, writtenOn: i + randomBelow(10) }
  })
  // A cost is entered on its own day, when all earlier documents are known.
  for (const [i, { kind }] of acts.entries())
    if (kind === 'enter cost')
      for (const act of acts.slice(0, i + 1)) act.writtenOn = Math.min(act.writtenOn, i)
  const fill = () => {
    for (const warehouse_id of [store, shop])
      trade(purchases, 400, 10, { invoice_date: dayOf(1), warehouse_id })
  }
  fill()
  const inOrder: number[][] = []
  for (const { write } of acts) {
    write()
    const { cost, held } = stockInYear(COMPANY, 'fy_2026', product)
    const values = [store, shop].map((id) => (held.get(id) ?? 0) * cost)
    inOrder.push([...values, sum(values)])
  }
  product = `late ${product}`
  insertRow('products', { id: product, company_id: COMPANY, name: product, unit: 'piece' })
  fill()
  const late = acts.toSorted((one, other) => one.writtenOn - other.writtenOn)
  for (const { write } of late) write()
  for (const [i, expected] of inOrder.entries()) {
    const reported = await reportedValues(dayOf(i + 2), dayOf(i + 3))
    assert.ok(
      reported.every((value, i) => Math.abs(value - (expected[i] ?? 0)) < 0.05),
      JSON.stringify({ day: i + 2, reported, expected, late }),
    )
  }
})

it('each fiscal year keeps its own costs, even if the company returns to the previous one', () => {
  const december = { invoice_date: '2026-12-30' }
  const years = () => Object.fromEntries(fiscalYears(COMPANY).map(({ name, id }) => [name, id]))
  const old = fiscalYears(COMPANY).find(({ is_active }) => is_active)?.name as string
  // The other product was bought in both years, and everything bought in January has left again at the average of both.
  const other = `${product}_other`
  insertRow('products', { id: other, company_id: COMPANY, name: other, unit: 'piece' })
  const items = (unit_cost: number) => [{ product_id: other, quantity: 5, unit_cost, tax_rate: 0 }]
  trade(purchases, 0, 0, { ...december, items: items(10) })
  withYearUntilNext(2026, () => {
    trade(purchases, 0, 0, { invoice_date: '2027-01-05', items: items(20) })
    const head = { sourceWarehouseId: store, documentDate: '2027-01-06' }
    const issue = createDocument(ctx, {
      docType: 'ISSUE',
      ...head,
      items: [{ productId: other, quantity: 5 }],
    })
    postDocument(ctx, issue.id)
  })
  const before = worthIn(old)[1] as number
  trade(purchases, 8, 10)
  withYearUntilNext(2026, () => trade(purchases, 8, 20, { invoice_date: '2027-01-05' }))
  assert.deepEqual(outcome(), [15, 315, 0, 75], 'before the new year is created')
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
  assert.deepEqual(changed, [], 'no valuation difference is booked')
})

it('voiding a counted sale while another fiscal year is active changes stock and ledger of each year alike', () => {
  const gaps = () =>
    fiscalYears(COMPANY).map(({ name }) => {
      const [shelf = 0, account = 0] = worthIn(name)
      return round(shelf - account)
    })
  const activate = (of: string) => makeActive(COMPANY, `fy_${of}`)
  activate('2026')
  trade(purchases, 100, 10)
  const items = [{ productId: product, quantity: 100 }]
  const count = { docType: 'COUNT', documentDate: '2026-03-05', sourceWarehouseId: store, items }
  postDocument(ctx, createDocument(ctx, count).id)
  const { id } = trade(sales, 20, 30)
  const before = gaps()
  activate('2025')
  voidInvoice(Object.assign(ctxOf(), { clientLocalDate: '2027-01-20' }), sales, id, '')
  assert.deepEqual(gaps(), before)
})

it('goods moved by an earlier version without a fiscal year get their own cost when their year is created', () => {
  addYear(2028)
  trade(purchases, 8, 10, { invoice_date: '2028-12-30' })
  withYearUntilNext(2028, () => trade(purchases, 8, 20, { invoice_date: '2029-01-05' }))
  db.run("UPDATE stock_moves SET fiscal_year_id = NULL WHERE move_date > '2028-12-31'")
  recomputeStockDays(db)
  createFiscalYear(ctx, { name: '2029', start_date: '2029-01-01', end_date: '2029-12-31' })
  assert.deepEqual(worthIn('2029'), [160, 160])
})
