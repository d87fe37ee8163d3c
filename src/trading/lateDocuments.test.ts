/** Documents that are entered late, dated before an existing count, and counts that are reversed. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { heldOn } from '../stock/days.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { getWarehouseMovementReport } from '../stock/moves/movementReport.ts'
import { createStockMove } from '../stock/moves/recording.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { transferStock } from '../stock/warehouses/transfers.ts'
import { createInvoice } from './invoices/creation.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { createReturn } from './returns/creation.ts'
import { SIDES, type TradeSide } from './sides.ts'

const COST = 10
const { sales, purchases } = SIDES
const ctx = ctxOf()
addYear(2026, { is_active: 1 })
generateFiscalYearPeriods(ctx, 'fy_2026')
seedDefaultAccounts(COMPANY)
const [store, shop] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [
  string,
  string,
]

let productId = ''
interface Written {
  id?: string | null
  lines?: readonly { id: string }[]
}

/** The latest document written by each action. */
const latest = new Map<string, Written>()
const latestId = (act: string) => latest.get(act)?.id ?? ''

const trade = (side: TradeSide) => (date: string, quantity: number) =>
  createInvoice(ctx, side, {
    warehouse_id: store,
    invoice_date: date,
    auto_post: true,
    items: [{ product_id: productId, quantity, unit_price: COST, unit_cost: COST, tax_rate: 0 }],
  })

const write = (docType: string) => (documentDate: string, quantity: number) => {
  const warehouses = { sourceWarehouseId: store, destinationWarehouseId: shop }
  const items = [{ productId, quantity }]
  return postDocument(ctx, createDocument(ctx, { docType, documentDate, ...warehouses, items }).id).document
}

const ACTIONS: Readonly<Record<string, (date: string, quantity: number) => Written | undefined>> = {
  buy: trade(purchases),
  sell: trade(sales),
  count: write('COUNT'),
  'first count': write('COUNT'),
  'count by hand': (date, quantity) =>
    void createStockMove(ctx, { productId, type: 'ADJUSTMENT', warehouseId: store, date, quantity }),
  issue: write('ISSUE'),
  move: write('TRANSFER'),
  transfer: (date, quantity) =>
    transferStock(ctx, { fromWarehouseId: store, toWarehouseId: shop, date, productId, quantity }),
  'send back': (return_date, loose_quantity) =>
    createReturn(ctx, purchases, {
      original_invoice_id: latestId('buy'),
      return_date,
      warehouse_id: store,
      post_now: true,
      lines: [{ original_line_id: latest.get('buy')?.lines?.[0]?.id, loose_quantity }],
    }),
  'undo the count': () => void reverseDocument(ctx, latestId('count'), ''),
  'undo the first count': () => void reverseDocument(ctx, latestId('first count'), ''),
  'void the sale': () => void voidInvoice(ctx, sales, latestId('sell'), ''),
}

/** The balances of the inventory accounts, cost of goods sold and count losses. */
function booked(): number[] {
  const balances = ['123%', '311006', '311005'].map((code) =>
    db.get<{ worth: number }>(
      'SELECT TOTAL(balance) AS worth FROM accounts WHERE code LIKE ? AND is_posting = 1',
      code,
    ),
  )
  return balances.map((found) => found?.worth ?? 0)
}

/** Each history starts with a purchase of 100 on 10 March. An action names its quantity and its day in March. */
const HISTORIES: readonly [acts: string, left: number, used: number, lost: number][] = [
  ['count 90 on 13, undo the count', 100, 0, 0],
  ['count 90 on 13, sell 10 on 12, undo the count', 90, 10, 0],
  ['count 90 on 13, undo the count, sell 10 on 12', 90, 10, 0],
  ['count 90 on 13, sell 10 on 12, undo the count, void the sale', 100, 0, 0],
  ['count 90 on 13, undo the count, buy 50 on 12', 150, 0, 0],
  ['first count 90 on 12, count 88 on 14, undo the first count', 88, 0, 12],
  ['first count 90 on 12, count 88 on 12, undo the first count', 88, 0, 12],
  ['count 90 on 12, undo the count, count 95 on 12', 95, 0, 5],
  // A manual count books nothing. Later documents explain its result.
  ['count by hand 90 on 13, sell 10 on 12', 90, 10, 0],
  ['count by hand 120 on 13, buy 20 on 12', 120, 0, 0],
  ['count by hand 90 on 13, count 85 on 14, sell 10 on 12', 85, 10, 5],
  ['sell 10 on 12, count by hand 90 on 13, void the sale', 100, 0, 0],
  // Nothing is in stock today, but enough was there on that day.
  ['count 95 on 13, sell 95 on 14, issue 5 on 12', 0, 100, 0],
  ['count 95 on 13, sell 95 on 14, move 5 on 12', 5, 95, 0],
  ['count 95 on 13, sell 95 on 14, transfer 5 on 12', 5, 95, 0],
  ['count 95 on 13, sell 95 on 14, send back 5 on 12', 0, 95, 0],
]

for (const [acts, left, used, lost] of HISTORIES)
  it(`${acts}: ${left} are left, ${used} used and ${lost} lost`, () => {
    productId = `prd_${acts}`
    insertRow('products', { id: productId, company_id: COMPANY, name: acts, cost_price: COST })
    const before = booked()
    for (const act of `buy 100 on 10, ${acts}`.split(', ')) {
      const [, name = act, quantity, day] = /^(.+) (\d+) on (\d+)$/.exec(act) ?? []
      const written = ACTIONS[name]?.(`2026-03-${day}`, Number(quantity))
      if (written) latest.set(name, written)
    }
    const held = [store, shop].map((warehouse) => heldOn(COMPANY, productId, warehouse, '2026-12-31'))
    assert.equal((held[0] ?? 0) + (held[1] ?? 0), left)
    assert.deepEqual(
      booked().map((worth, account) => worth - (before[account] ?? 0)),
      [left, used, lost].map((quantity) => quantity * COST),
    )
    assertBooksAgree()
    assertStockAgrees()
  })

it('the unexplained part of a manual count is not booked, and the movement report shows it', async () => {
  productId = 'prd_unexplained'
  insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: COST })
  const before = booked()
  ACTIONS.buy?.('2026-03-10', 100)
  ACTIONS['count by hand']?.('2026-03-13', 85)
  const unexplained = async () =>
    (await getWarehouseMovementReport(COMPANY)).reconciliation.manual_moves_value
  const all = await unexplained()
  const sold = ACTIONS.sell?.('2026-03-12', 10)
  assert.deepEqual(
    booked().map((worth, account) => worth - (before[account] ?? 0)),
    [900, 100, 0],
  )
  assert.equal((await unexplained()) - all, 100)
  voidInvoice(ctx, sales, sold?.id ?? '', '')
  assert.equal(await unexplained(), all)
})

it('a count adds up packs and pieces of the same product', () => {
  productId = 'prd_cartons'
  const packs = { unit: 'piece', pack_unit: 'carton', pieces_per_pack: 12 }
  insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: COST, ...packs })
  ACTIONS.buy?.('2026-03-10', 100)
  const before = booked()
  const items = [
    { productId, quantity: 7, unit: 'carton', is_pack: true },
    { productId, quantity: 5, unit: 'piece' },
  ]
  const head = { docType: 'COUNT', documentDate: '2026-03-13', sourceWarehouseId: store }
  const { id, items: lines } = createDocument(ctx, { ...head, items })
  assert.equal(
    round(
      sum(lines, (line) => line.difference_quantity * line.conversion_factor),
      2,
    ),
    -11,
  )
  postDocument(ctx, id)
  const outcome = () => [
    heldOn(COMPANY, productId, store, '2026-12-31'),
    ...booked().map((worth, account) => worth - (before[account] ?? 0)),
  ]
  assert.deepEqual(outcome(), [89, -110, 0, 110])
  ACTIONS.issue?.('2026-03-12', 4)
  assert.deepEqual(outcome(), [89, -110, 40, 70])
  reverseDocument(ctx, id, '')
  assert.deepEqual(outcome(), [96, -40, 40, 0])
})

it('stored daily balances equal the sum of the moves', () => {
  const days = () =>
    db.all(`SELECT product_id, warehouse_id, day, held_in_year, worth_in_year FROM stock_days
      ORDER BY product_id, warehouse_id, day`)
  const kept = days()
  recomputeStockDays(db)
  assert.deepEqual(kept, days())
})
