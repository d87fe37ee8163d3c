/** Writes and undoes documents dated before existing counts, and checks that stock and ledger agree. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { Refusal } from '../http/refusal.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { type FiscalYear, makeActive } from '../ledger/fiscal/context.ts'
import { computeAccountMovementsMapForFy } from '../ledger/fiscal/maps.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { heldOn } from '../stock/days.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { createManualMove } from '../stock/moves/recording.ts'
import { foldStock, readMoves } from '../stock/reading.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { transferStock } from '../stock/warehouses/transfers.ts'
import { computeProductStockMapForFy, computeWarehouseStatsMapForFy } from '../stock/yearMaps.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { getInvoiceReturnableItems } from './returns/returnable.ts'
import { SIDES, type TradeSide } from './sides.ts'

const STEPS = 330
/** All goods are bought at this cost, so that their value follows from their quantity. */
const COST = 10
const PRODUCTS = ['prd_tea', 'prd_salt']
const { sales, purchases } = SIDES
const ctx = ctxOf()

const years = [2025, 2026].map((year) =>
  createFiscalYear(ctx, { name: `${year}`, start_date: `${year}-01-01`, end_date: `${year}-12-31` }),
)
seedDefaultAccounts(COMPANY)
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
for (const id of PRODUCTS) insertRow('products', { id, company_id: COMPANY, name: id, cost_price: COST })
const warehouses = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [string, string]

/** The year of new documents. Documents of the first year may be undone during the second. */
let year = 2025
const anyDay = (): string => `${year}-0${1 + randomBelow(3)}-1${randomBelow(9)}`
const line = () => ({
  product_id: pick(PRODUCTS),
  quantity: 1 + randomBelow(9),
  unit_price: COST,
  unit_cost: COST,
  tax_rate: 0,
})
const invoice = () => ({
  warehouse_id: pick(warehouses),
  invoice_date: anyDay(),
  auto_post: true,
  items: [line(), line()],
})

function writeDocument(
  docType: string,
  quantity: number,
  productId = pick(PRODUCTS),
  documentDate = anyDay(),
): void {
  const [sourceWarehouseId, destinationWarehouseId] = randomBelow(2) ? warehouses : warehouses.toReversed()
  const items = [{ productId, quantity, unitCost: COST }]
  const { id } = createDocument(ctx, {
    docType,
    documentDate,
    sourceWarehouseId,
    destinationWarehouseId,
    items,
  })
  postDocument(ctx, id)
}

/**
 * Counts goods on a day with other moves, so that later corrections of these have to stay before or after the count.
 */
function countOnBusyDay(): void {
  const productId = pick(PRODUCTS)
  const days = db.all<{ day: string }>(
    "SELECT DISTINCT move_date AS day FROM stock_moves WHERE product_id = ? AND type = 'OUT' AND move_date LIKE ?",
    productId,
    `${year}%`,
  )
  if (days.length > 0) writeDocument('COUNT', 20 + randomBelow(60), productId, pick(days).day)
}

function onRandom(
  table: string,
  act: (id: string) => unknown,
  condition = "status IN ('POSTED', 'PAID')",
): void {
  const found = db.all<{ id: string }>(`SELECT id FROM ${table} WHERE ${condition}`)
  if (found.length > 0) act(pick(found).id)
}

function sendBack(side: TradeSide, id: string): void {
  const { lines, invoice } = getInvoiceReturnableItems(COMPANY, side, id)
  const all = lines.map((sold) => ({
    original_line_id: sold.id,
    loose_quantity: sold.remaining_base_quantity,
  }))
  const [, return_date] = [anyDay(), invoice.invoice_date].sort()
  createReturn(ctx, side, { original_invoice_id: id, return_date, lines: all, post_now: true })
}

const ACTIONS: readonly [name: string, act: () => unknown][] = [
  ['a purchase', () => createInvoice(ctx, purchases, invoice())],
  ['a sale', () => createInvoice(ctx, sales, invoice())],
  ['an edit', () => onRandom('sales_invoices', (id) => updateInvoice(ctx, sales, id, invoice()))],
  ['the void of a sale', () => onRandom('sales_invoices', (id) => voidInvoice(ctx, sales, id, ''))],
  [
    'the void of a purchase',
    () => onRandom('purchase_invoices', (id) => voidInvoice(ctx, purchases, id, '')),
  ],
  ['a return', () => onRandom('sales_invoices', (id) => sendBack(sales, id))],
  ['the end of a return', () => onRandom('sales_returns', (id) => cancelReturn(ctx, sales, id, ''))],
  ['a count', () => writeDocument('COUNT', 20 + randomBelow(60))],
  ['a count between moves', countOnBusyDay],
  ['a correction', () => writeDocument('ADJUSTMENT', 1 + randomBelow(9))],
  ['a receipt', () => writeDocument('RECEIPT', 1 + randomBelow(9))],
  ['an issue', () => writeDocument('ISSUE', 1 + randomBelow(9))],
  ['a transfer by document', () => writeDocument('TRANSFER', 1 + randomBelow(9))],
  [
    'a transfer',
    () => {
      const [fromWarehouseId, toWarehouseId] = warehouses
      transferStock(ctx, {
        fromWarehouseId,
        toWarehouseId,
        date: anyDay(),
        productId: pick(PRODUCTS),
        quantity: 1,
      })
    },
  ],
  [
    'a reversal',
    () =>
      onRandom(
        'warehouse_documents',
        (id) => reverseDocument(ctx, id, ''),
        `status = 'POSTED' AND reversal_document_id IS NULL
         AND id NOT IN (SELECT reversal_document_id FROM warehouse_documents WHERE reversal_document_id <> '')`,
      ),
  ],
]

const daysKept = (): Row[] =>
  db.all(
    `SELECT product_id, warehouse_id, fiscal_year_id, day, held_in_year,
       ROUND(worth_in_year, 2) AS worth_in_year, ROUND(uncosted_in_year, 4) AS uncosted_in_year, is_latest, last_move_id FROM stock_days ORDER BY product_id, warehouse_id, day`,
  )

/** The balance of the inventory accounts in one fiscal year, or in both. */
function goodsInLedger(year?: FiscalYear): number {
  const moved = computeAccountMovementsMapForFy(COMPANY, year)
  const accounts = db.all<{ id: string }>("SELECT id FROM accounts WHERE code LIKE '123%' AND is_posting = 1")
  return sum(accounts, ({ id }) => (moved.get(id)?.debit ?? 0) - (moved.get(id)?.credit ?? 0))
}

function assertQuantitiesAgree(after: string): void {
  assertStockAgrees(after)
  for (const year of years) {
    const ofYear = { sql: 'sm.fiscal_year_id = ?', params: [year.id] }
    const moved = foldStock(readMoves(COMPANY, ofYear))
    assert.deepEqual([...computeProductStockMapForFy(COMPANY, year)].sort(), [...moved].sort(), after)
    const inWarehouses = [...computeWarehouseStatsMapForFy(COMPANY, year).values()]
    assert.equal(sum(inWarehouses, 'total_stock_quantity', 4), sum([...moved.values()], undefined, 4), after)
  }
}

it('a sale dated before a count leaves the counted stock and its value unchanged, and so does its void', () => {
  year = 2026
  makeActive(COMPANY, years[1]?.id as string)
  const [productId, warehouse_id] = ['prd_oil', warehouses[0]]
  insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: COST })
  const [before, ofCount] = ['2026-03-09', '2026-03-10']
  const trade = (side: TradeSide, quantity: number, invoice_date: string) =>
    createInvoice(ctx, side, {
      warehouse_id,
      invoice_date,
      auto_post: true,
      items: [{ ...line(), product_id: productId, quantity }],
    })
  const found = () => [heldOn(COMPANY, productId, warehouse_id, ofCount), goodsInLedger()]

  trade(purchases, 100, '2026-03-01')
  const items = [{ productId, quantity: 100 }]
  const count = { docType: 'COUNT', documentDate: ofCount, sourceWarehouseId: warehouse_id, items }
  postDocument(ctx, createDocument(ctx, count).id)
  const sold = trade(sales, 10, before)
  assert.deepEqual(found(), [100, 1000])
  assert.equal(heldOn(COMPANY, productId, warehouse_id, before), 90)
  updateInvoice(ctx, sales, sold.id, { items: [{ ...line(), product_id: productId, quantity: 30 }] })
  assert.deepEqual(found(), [100, 1000])
  voidInvoice(ctx, sales, sold.id, '')
  const [fromWarehouseId, toWarehouseId] = warehouses
  transferStock(ctx, { fromWarehouseId, toWarehouseId, date: before, productId, quantity: 5 })
  assert.deepEqual(found(), [100, 1050])
  assertQuantitiesAgree('a transfer')
})

it('after random actions, balances equal the sum of the moves and the ledger the value of the stock', () => {
  const done = new Map<string, number>()
  for (let step = 1; step <= STEPS; step++) {
    year = step < STEPS / 3 ? 2025 : 2026
    makeActive(COMPANY, years.find(({ name }) => name === `${year}`)?.id as string)
    const [name, act] = pick(ACTIONS)
    const after = `${name} in step ${step}`
    try {
      act()
      done.set(name, (done.get(name) ?? 0) + 1)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
    assertQuantitiesAgree(after)
    assertBooksAgree(after)
    for (const year of years) {
      const goods = sum([...computeProductStockMapForFy(COMPANY, year).values()], undefined, 4)
      assert.equal(goodsInLedger(year), round(goods * COST), `In ${year.name} after ${after}`)
    }
  }
  assert.ok(
    db.get('SELECT 1 FROM stock_moves WHERE in_place_of IS NOT NULL'),
    'no correction took the position of an earlier move',
  )
  for (const [name] of ACTIONS) assert.ok((done.get(name) ?? 0) > 2, `${name} succeeded too rarely`)
  const kept = daysKept()
  recomputeStockDays(db)
  assert.deepEqual(kept, daysKept())
})

it('the gain or loss of a count is reduced by what later documents explain', () => {
  year = 2026
  makeActive(COMPANY, years[1]?.id as string)
  const warehouse_id = warehouses[0]
  const day = (date: number) => `2026-04-${date}`
  const balances = () =>
    db.all<{ code: string; balance: number }>(
      "SELECT code, balance FROM accounts WHERE is_posting AND type IN ('REVENUE', 'EXPENSE') ORDER BY code",
    )
  const trade = (product_id: string, quantity: number, invoice_date: string, price = COST) => ({
    warehouse_id,
    invoice_date,
    auto_post: true,
    items: [{ ...line(), product_id, quantity, unit_price: price, unit_cost: price }],
  })
  const count = (productId: string, quantity: number, documentDate: string) =>
    postDocument(
      ctx,
      createDocument(ctx, {
        docType: 'COUNT',
        documentDate,
        sourceWarehouseId: warehouse_id,
        items: [{ productId, quantity }],
      }).id,
    )
  const histories: Record<string, { earned: object; happens(productId: string): void }> = {
    'a manual count before it, and a sale before both': {
      earned: { 411000: 300, 311006: 200 },
      happens(productId) {
        count(productId, 80, day(20))
        createManualMove(ctx, { productId, type: 'ADJUSTMENT', quantity: 80, date: day(15) })
        createInvoice(ctx, sales, trade(productId, 20, day(12), 15))
      },
    },
    'a corrected purchase before it': {
      earned: { 311005: 200 },
      happens(productId) {
        count(productId, 100, day(20))
        const { id } = createInvoice(ctx, purchases, trade(productId, 200, day(12)))
        db.transaction(() => {
          // Other goods were moved earlier in the same transaction.
          createManualMove(ctx, { productId: PRODUCTS[0], type: 'IN', quantity: 1 })
          updateInvoice(ctx, purchases, id, trade(productId, 20, day(12)))
        })
      },
    },
    'a transfer before a manual count, written after a more expensive purchase': {
      earned: {},
      happens(productId) {
        const [fromWarehouseId, toWarehouseId] = warehouses
        const found = { type: 'ADJUSTMENT', warehouseId: toWarehouseId, quantity: 20 }
        createManualMove(ctx, { ...found, productId, date: day(15) })
        createInvoice(ctx, purchases, trade(productId, 80, day(16), 2 * COST))
        transferStock(ctx, { fromWarehouseId, toWarehouseId, productId, quantity: 20, date: day(12) })
      },
    },
  }
  for (const [name, { earned, happens }] of Object.entries(histories)) {
    const productId = `prd ${name}`
    insertRow('products', { id: productId, company_id: COMPANY, name, cost_price: COST })
    createInvoice(ctx, purchases, trade(productId, 100, day(10)))
    const before = new Map(balances().map(({ code, balance }) => [code, balance]))
    happens(productId)
    const grown = balances().map(({ code, balance }) => [code, round(balance - (before.get(code) ?? 0))])
    assert.deepEqual(Object.fromEntries(grown.filter(([, amount]) => amount)), earned, name)
  }
})
