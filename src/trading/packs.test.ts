/** Goods traded in packs, including packs with an uneven content and packs whose size has changed. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { db } from '../db/connections.ts'
import type { RequestData } from '../http/requestFields.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { createProduct } from '../stock/products/creation.ts'
import { updateProduct } from '../stock/products/maintenance.ts'
import { getProduct } from '../stock/products/products.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import type { InvoiceAnswer } from './invoices/reading.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { getInvoiceReturnableItems } from './returns/returnable.ts'
import { SIDES, type TradeSide } from './sides.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
seedDefaultAccounts(COMPANY)
const warehouse = createWarehouse(ctx, { name: 'المخزن', is_default: true }).id

const packed = (pack_unit: string, pieces_per_pack: number, more: RequestData = {}): string =>
  createProduct(ctx, { name: pack_unit, pack_unit, pieces_per_pack, ...more }).id

const trade = (side: TradeSide, product_id: string, quantity: number, price: number, unit = 'لوح') =>
  createInvoice(ctx, side, {
    invoice_date: '2026-03-01',
    auto_post: true,
    items: [{ product_id, quantity, unit, unit_price: price, unit_cost: price, tax_rate: 0 }],
  })

const held = (id: string) => getProduct(COMPANY, id)?.stock_quantity

const giveBack = (side: TradeSide, { id }: InvoiceAnswer, packs: number) =>
  createReturn(ctx, side, {
    original_invoice_id: id,
    return_date: '2026-03-02',
    post_now: true,
    lines: getInvoiceReturnableItems(COMPANY, side, id).lines.map(({ original_line_id }) => ({
      original_line_id,
      pack_quantity: packs,
      loose_quantity: 0,
    })),
  })

const leftOf = (side: TradeSide, { id }: InvoiceAnswer) =>
  getInvoiceReturnableItems(COMPANY, side, id).lines[0]?.remaining_base_quantity

it('the last board can be sold and returned, although invoices round its content', () => {
  for (const pack of [2.9768, 2.9762]) {
    const board = packed('لوح', pack)
    const bought = trade(purchases, board, 3, 100)
    const sold = [1, 2, 3].map(() => trade(sales, board, 1, 150))
    assert.equal(held(board), 0, `${pack}`)
    assert.throws(() => trade(sales, board, 1, 150), /غير كافٍ/)

    const last = sold.at(-1) as InvoiceAnswer
    const [line] = last.lines
    const items = [
      { id: line?.id, product_id: board, quantity: 1, unit: 'لوح', unit_price: 160, tax_rate: 0 },
    ]
    updateInvoice(ctx, sales, last.id, { items })
    assert.equal(held(board), 0, 'changing the price moves no goods')
    giveBack(sales, last, 1)
    assert.equal(leftOf(sales, last), 0)
    for (const { id } of sold.slice(0, 2)) voidInvoice(ctx, sales, id, '')

    const together = trade(sales, board, 3, 150)
    assert.equal(held(board), 0)
    const parts = [1, 1, 1].map(() => giveBack(sales, together, 1))
    assert.equal(leftOf(sales, together), 0)
    assert.throws(() => giveBack(sales, together, 1), /تتجاوز الكمية المتبقية/)
    for (const { id } of parts) cancelReturn(ctx, sales, id, '')
    giveBack(sales, together, 3)
    assert.equal(leftOf(sales, together), 0)

    trade(sales, board, 2, 150)
    giveBack(purchases, bought, 1)
    assert.equal(held(board), 0)
    assertBooksAgree(`boards of ${pack}`)
    assertStockAgrees(`boards of ${pack}`)
  }
})

it('exactly as many boards can be sold as there are, after any sales, returns, voids and corrections', () => {
  for (const pack of [2.9768, 1.3325, 3.6688]) {
    const board = packed('لوح', pack)
    const sold: InvoiceAnswer[] = []
    let boards = 0
    const assertResult = (change: number, act: () => unknown) => {
      const isThere = boards + change >= 0
      if (!isThere) return assert.throws(act, /غير كافٍ/, `${boards} boards of ${pack}, ${change}`)
      act()
      boards += change
    }
    for (let step = 0; step < 100; step++) {
      const count = 1 + randomBelow(4)
      const last = sold.pop()
      const before = last?.lines[0]?.quantity ?? 0
      const items = [
        { id: last?.lines[0]?.id, product_id: board, quantity: count, unit: 'لوح', unit_price: step },
      ]
      const acts = [
        () => assertResult(before, () => last && giveBack(sales, last, before)),
        () => assertResult(before, () => last && voidInvoice(ctx, sales, last.id, '')),
        () => assertResult(before - count, () => last && updateInvoice(ctx, sales, last.id, { items })),
        () => assertResult(count, () => trade(purchases, board, count, 100)),
      ]
      if (last) pick(acts)()
      else acts[3]?.()
      for (let i = 0; i < 2; i++) assertResult(-count, () => sold.push(trade(sales, board, count, 150)))
    }
    assertBooksAgree(`boards of ${pack}`)
    assertStockAgrees(`boards of ${pack}`)
  }
})

it('a hundred boards can be issued one by one, but a partial board does not count as a whole one', () => {
  const board = packed('لوح', 2.9768)
  trade(purchases, board, 100, 100)
  for (let i = 0; i < 99; i++) trade(sales, board, 1, 150)
  const last = trade(sales, board, 1, 150)
  assert.equal(held(board), 0)
  giveBack(sales, last, 1)
  assert.equal(leftOf(sales, last), 0)
  const issue = (quantity: number, unit: string) => {
    const items = [{ productId: board, quantity, unit }]
    const head = { docType: 'ISSUE', documentDate: '2026-03-03', sourceWarehouseId: warehouse }
    postDocument(ctx, createDocument(ctx, { ...head, items }).id)
  }
  issue(1, 'لوح')
  assert.equal(held(board), 0)
  trade(purchases, board, 1, 100)
  issue(0.1, 'قطعة')
  assert.throws(() => issue(1, 'لوح'), /غير كافٍ/)
  assert.throws(() => trade(sales, board, 1, 150), /غير كافٍ/)
  assertStockAgrees('a hundred boards')
})

it('a returned pack has the size that it had on its invoice', () => {
  const tea = packed('كرتونة', 12)
  trade(purchases, tea, 10, 60, 'كرتونة')
  const sold = trade(sales, tea, 2, 90, 'كرتونة')
  updateProduct(ctx, tea, { pieces_per_pack: 24 })
  const [line] = getInvoiceReturnableItems(COMPANY, sales, sold.id).lines
  assert.deepEqual([line?.pieces_per_pack, line?.remaining_breakdown], [12, '2 كرتونة (24 قطعة)'])
  assert.deepEqual(
    line?.available_units.map(({ label }) => label),
    ['قطعة (وحدة أساسية)', 'كرتونة (12 قطعة)'],
  )
  assert.equal(giveBack(sales, sold, 1).total_amount, 90)
  assert.equal(held(tea), 108)
})

it('the notes of stock moves give the content of a pack in the unit of the product', () => {
  const rice = packed('شيكارة', 50, { unit: 'kg' })
  const items = [{ productId: rice, quantity: 3, unit: 'شيكارة', unitCost: 1100 }]
  const head = { docType: 'RECEIPT', documentDate: '2026-03-01', destinationWarehouseId: warehouse }
  const received = createDocument(ctx, { ...head, items })
  postDocument(ctx, received.id)
  for (const { id } of [received, ...[purchases, sales].map((side) => trade(side, rice, 3, 1200, 'شيكارة'))])
    assert.match(
      String(db.get<{ notes: string }>('SELECT notes FROM stock_moves WHERE reference_id = ?', id)?.notes),
      / \(3 شيكارة = 150 كيلو جرام\)$/,
    )
})

it('the cost of a pack follows from that of its pieces unless a user sets it', () => {
  const oil = packed('كرتونة', 12, { cost_price: 5 })
  const cost = () => getProduct(COMPANY, oil)?.pack_cost_price
  assert.equal(cost(), 60)
  trade(purchases, oil, 1, 100, 'كرتونة')
  assert.equal(cost(), 100)
  assert.equal(updateProduct(ctx, oil, { cost_price: 8, pack_cost_price: 95 }).pack_cost_price, 95)
})
