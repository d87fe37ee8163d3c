/** A line with a service is booked like a line that has only a description, and moves no stock. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { updateRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { createManualMove } from '../stock/moves/recording.ts'
import { createProduct } from '../stock/products/creation.ts'
import { getLowStockProducts } from '../stock/products/lowStock.ts'
import { availableStock } from '../stock/reading.ts'
import { getInventoryValuationReport } from '../stock/replenishment/valuation.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { getWarehouseStock, getWarehouseVoucherProducts } from '../stock/warehouses/stock.ts'
import { transferStock } from '../stock/warehouses/transfers.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { SIDES, type TradeSide } from './sides.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
const [store, shop] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [
  string,
  string,
]
const fitting = createProduct(ctx, {
  name: 'تركيب',
  item_type: 'SERVICE',
  cost_price: 40,
  sale_price: 100,
  warehouse_ids: [store],
})

const balances = () =>
  db.all<{ code: string; balance: number }>(
    'SELECT code, ROUND(balance, 2) AS balance FROM accounts WHERE ROUND(balance, 2) <> 0 ORDER BY code',
  )

/** Posts, corrects, returns and voids a line. Returns the account balances after each step. */
function tradeInAllWays(side: TradeSide, named: object) {
  const steps: [string, ReturnType<typeof balances>][] = []
  const after = (step: string) => {
    assertBooksAgree(step)
    assertStockAgrees(step)
    steps.push([step, balances()])
  }
  const line = (quantity: number) => ({ ...named, quantity, [side.priceColumn]: 50, tax_rate: 14 })
  const { id, lines } = createInvoice(ctx, side, {
    auto_post: true,
    invoice_date: '2026-03-01',
    items: [line(2)],
  })
  after('posting')
  if (side.name === 'sales') {
    updateInvoice(ctx, side, id, { items: [{ id: lines[0]?.id, ...line(3) }] })
    after('a correction')
  }
  const returned = createReturn(ctx, side, {
    original_invoice_id: id,
    post_now: true,
    return_date: '2026-03-02',
    lines: [{ original_line_id: lines[0]?.id, quantity: 1 }],
  })
  after('a return')
  cancelReturn(ctx, side, returned.id, '')
  after('the end of the return')
  voidInvoice(ctx, side, id, '')
  after('the void')
  return steps
}

for (const side of Object.values(SIDES))
  it(`a service is booked like a line without a product, in ${side.name}`, () => {
    const service = tradeInAllWays(side, { product_id: fitting.id })
    assert.deepEqual(service, tradeInAllWays(side, { description: 'تركيب' }))
    assert.deepEqual(db.all('SELECT * FROM stock_moves'), [])
  })

it('a service cannot be stored in a warehouse', () => {
  const head = { destinationWarehouseId: store, documentDate: '2026-03-01' }
  const [productId, quantity] = [fitting.id, 1]
  const attempts = {
    'a move by hand': () => createManualMove(ctx, { productId, quantity, type: 'IN' }),
    'a receipt': () => createDocument(ctx, { docType: 'RECEIPT', ...head, items: [{ productId, quantity }] }),
    'a transfer': () =>
      transferStock(ctx, { fromWarehouseId: store, toWarehouseId: shop, productId, quantity }),
    'opening stock': () => createProduct(ctx, { name: 'صيانة', item_type: 'SERVICE', stock_quantity: 5 }),
  }
  for (const [name, attempt] of Object.entries(attempts)) assert.throws(attempt, /خدمة/, name)
  assert.deepEqual(getWarehouseStock(COMPANY, store).items, [])
  assert.deepEqual(getWarehouseVoucherProducts(COMPANY, store), [])
  assert.deepEqual(getInventoryValuationReport(COMPANY).items, [])
  assert.deepEqual(getLowStockProducts(COMPANY), [])
})

it('a product that becomes a service keeps its stock until it is issued', () => {
  const { id: product_id } = createProduct(ctx, { name: 'صيانة دورية' })
  const trade = (side: TradeSide, quantity: number) =>
    createInvoice(ctx, side, {
      auto_post: true,
      invoice_date: '2026-03-01',
      warehouse_id: store,
      items: [{ product_id, quantity, [side.priceColumn]: 10, tax_rate: 0 }],
    })
  const held = () => availableStock(COMPANY, { productId: product_id })
  trade(SIDES.purchases, 5)
  const sold = trade(SIDES.sales, 2)
  updateRow('products', product_id, { item_type: 'SERVICE' })
  const later = trade(SIDES.sales, 9)
  assert.equal(held(), 3)
  voidInvoice(ctx, SIDES.sales, sold.id, '')
  voidInvoice(ctx, SIDES.sales, later.id, '')
  assert.equal(held(), 5)
  // Goods sold or bought while the product was a service have moved no stock, even if it is goods by now.
  const [bought, serviced] = [trade(SIDES.purchases, 9), trade(SIDES.sales, 3)]
  updateRow('products', product_id, { item_type: 'FINISHED_GOODS' })
  const returned = createReturn(ctx, SIDES.purchases, {
    original_invoice_id: bought.id,
    post_now: true,
    return_date: '2026-03-02',
    lines: [{ original_line_id: bought.lines[0]?.id, quantity: 1 }],
  })
  updateInvoice(ctx, SIDES.sales, serviced.id, { notes: 'عاجل', items: serviced.lines })
  assert.equal(held(), 5)
  cancelReturn(ctx, SIDES.purchases, returned.id, '')
  voidInvoice(ctx, SIDES.purchases, bought.id, '')
  assert.equal(held(), 5)
  updateRow('products', product_id, { item_type: 'SERVICE' })

  const issue = createDocument(ctx, {
    docType: 'ISSUE',
    sourceWarehouseId: store,
    documentDate: '2026-03-01',
    items: [{ productId: product_id, quantity: 5 }],
  })
  postDocument(ctx, issue.id)
  assert.deepEqual(getWarehouseStock(COMPANY, store).items, [])
  assertBooksAgree()
  assertStockAgrees()
})

for (const side of Object.values(SIDES))
  it(`a line traded as a service moves no stock even if the product is goods by now, in ${side.name}`, () => {
    const { id: product_id } = createProduct(ctx, {
      name: `معايرة ${side.word}`,
      item_type: 'SERVICE',
      cost_price: 4,
    })
    const line = { quantity: 5, [side.priceColumn]: 10, tax_rate: 0 }
    const { id, lines } = createInvoice(ctx, side, {
      auto_post: true,
      invoice_date: '2026-03-01',
      items: [{ product_id, ...line }],
    })
    const before = balances()
    updateRow('products', product_id, { item_type: 'FINISHED_GOODS' })
    if (side.name === 'sales')
      updateInvoice(ctx, side, id, { notes: 'عاجل', items: [{ id: lines[0]?.id, ...line }] })
    assert.deepEqual(balances(), before)
    const returned = createReturn(ctx, side, {
      original_invoice_id: id,
      post_now: true,
      return_date: '2026-03-02',
      lines: [{ original_line_id: lines[0]?.id, quantity: 2 }],
    })
    assert.equal(availableStock(COMPANY, { productId: product_id }), 0)
    cancelReturn(ctx, side, returned.id, '')
    assert.deepEqual(balances(), before)
  })
