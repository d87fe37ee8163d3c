/**
 * Undoes a wrong document of each kind and then enters a stock count of an earlier day. The result must be the same as if
 * the wrong document had never been written.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../core/numbers.ts'
import { db } from '../src/db/connections.ts'
import { v188 } from '../src/db/migrations/188_materials_of_cancelled_orders.ts'
import { insertRow } from '../src/db/rows.ts'
import { documentKinds } from '../src/ledger/documentKinds.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createBom } from '../src/manufacturing/bills/maintenance.ts'
import { cancelProductionOrder } from '../src/manufacturing/orders/ending.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { reverseMaterialIssue } from '../src/manufacturing/orders/issueReversal.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { reverseFinishedGoodsReceipt } from '../src/manufacturing/orders/receiptReversal.ts'
import { OPENING_CANCEL } from '../src/stock/documentKinds.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { DOCUMENT_TYPES } from '../src/stock/documents/kinds.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import { reverseDocument } from '../src/stock/documents/reversal.ts'
import { createManualMove } from '../src/stock/moves/recording.ts'
import { getWarehouseStock } from '../src/stock/warehouses/stock.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { updateInvoice } from '../src/trading/invoices/editing.ts'
import { voidInvoice } from '../src/trading/invoices/voiding.ts'
import { cancelReturn } from '../src/trading/returns/cancelling.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { replaceReturn } from '../src/trading/returns/replacing.ts'
import { SIDES, type TradeSide } from '../src/trading/sides.ts'
import { assertBooksAgree, assertStockAgrees } from './books.ts'
import { COMPANY, ctxOf, TODAY } from './harness.ts'
import { addOrder, BAG, SHOP, STORE, stockUp } from './workshop.ts'

const ctx = ctxOf()
const { sales, purchases } = SIDES
const [BEFORE, WRONG_DAY, COUNTED_DAY] = ['2026-03-01', '2026-03-05', '2026-03-10']
const HELD = 100
const MISTAKEN = 36
generateFiscalYearPeriods(ctx, 'fy_2026')
stockUp(BAG, 1000)

const trade = (side: TradeSide, productId: string, quantity: number, invoice_date: string) =>
  createInvoice(ctx, side, {
    warehouse_id: STORE,
    invoice_date,
    auto_post: true,
    items: [{ product_id: productId, quantity, [side.priceColumn]: 10, tax_rate: 0 }],
  })

/** Writes a document with wrong goods of a product and undoes it today. */
type Mistake = (productId: string) => unknown

const invoice =
  (side: TradeSide): Mistake =>
  (productId) =>
    voidInvoice(ctx, side, trade(side, productId, MISTAKEN, WRONG_DAY).id, '')

const goodsBack =
  (side: TradeSide): Mistake =>
  (productId) => {
    const { id, lines } = trade(side, productId, MISTAKEN, BEFORE)
    const returned = createReturn(ctx, side, {
      original_invoice_id: id,
      return_date: WRONG_DAY,
      post_now: true,
      // Two lines of one product are two moves, and both have to be undone.
      lines: [10, MISTAKEN - 10].map((quantity) => ({ original_line_id: lines[0]?.id, quantity })),
    })
    cancelReturn(ctx, side, returned.id, '')
    voidInvoice(ctx, side, id, '')
  }

const warehouseDocument =
  (docType: string): Mistake =>
  (productId) => {
    const warehouses = {
      sourceWarehouseId: STORE,
      destinationWarehouseId: docType === 'TRANSFER' ? SHOP : STORE,
    }
    const items = [{ productId, quantity: MISTAKEN }]
    const { id } = createDocument(ctx, { docType, documentDate: WRONG_DAY, ...warehouses, items })
    postDocument(ctx, id)
    reverseDocument(ctx, id, '')
  }

/** Starts an order that makes one product of another on the wrong day. */
function startOrder(finishedProductId: string, rawMaterialId: string): string {
  const items = [{ rawMaterialId, quantity: 1 }]
  const bill = { name: finishedProductId, finishedProductId, yieldQuantity: 1, outputUnit: 'piece', items }
  const { id } = addOrder(createBom(ctx, bill).id, MISTAKEN, { destinationWarehouseId: STORE })
  releaseProductionOrder(ctx, id)
  issueMaterialsToProduction(ctx, id, { date: WRONG_DAY })
  return id
}

/** Receives finished goods, of which only `quantity` were really ready. */
const receipt =
  (quantity: number): Mistake =>
  (productId) => {
    const id = startOrder(productId, BAG)
    receiveFinishedGoods(ctx, id, { quantity: MISTAKEN, date: WRONG_DAY })
    reverseFinishedGoodsReceipt(ctx, id, { quantity })
    if (!quantity) cancelProductionOrder(ctx, id, { date: TODAY })
  }

const MISTAKES: Readonly<Record<string, Mistake>> = {
  'a purchase': invoice(purchases),
  'a sale': invoice(sales),
  'a return to the supplier': goodsBack(purchases),
  'a return of a customer': goodsBack(sales),
  ...Object.fromEntries(DOCUMENT_TYPES.map((type) => [type, warehouseDocument(type)])),
  'finished goods': receipt(0),
  'materials issued to an order': (productId) =>
    reverseMaterialIssue(ctx, startOrder(newProduct(), productId), { productId, date: TODAY }),
}

const BALANCES = `SELECT TOTAL(IIF(code LIKE '123%' AND is_posting, balance, 0)) AS goods,
  TOTAL(CASE type WHEN 'REVENUE' THEN balance WHEN 'EXPENSE' THEN -balance END) AS profit FROM accounts`

let products = 0
function newProduct(): string {
  const id = `prd_${++products}`
  insertRow('products', { id, company_id: COMPANY, name: id, sku: id, unit: 'piece' })
  return id
}

function count(productId: string, quantity: number, isByHand: boolean): void {
  const goods = { productId, quantity }
  if (isByHand) createManualMove(ctx, { ...goods, type: 'ADJUSTMENT', warehouseId: STORE, date: COUNTED_DAY })
  else {
    const head = { docType: 'COUNT', documentDate: COUNTED_DAY, sourceWarehouseId: STORE }
    postDocument(ctx, createDocument(ctx, { ...head, items: [goods] }).id)
  }
}

/**
 * Makes a mistake with a new product and then counts it. `held` is the quantity that the books should expect, and `now`
 * the current stock. Returns stock, cost and changed balances.
 */
function outcomeOf(mistake: Mistake | undefined, isByHand: boolean, found: number, held = HELD, now = held) {
  const productId = newProduct()
  const before = db.get<Record<string, number>>(BALANCES) ?? {}
  trade(purchases, productId, HELD, BEFORE)
  mistake?.(productId)
  const shown = getWarehouseStock(COMPANY, STORE, COUNTED_DAY).items.find(
    ({ product_id }) => product_id === productId,
  )
  assert.deepEqual([shown?.quantity, shown?.held_on_day], [now, held])
  count(productId, found, isByHand)
  assertStockAgrees()
  assertBooksAgree()
  const after = db.get<Record<string, number>>(BALANCES) ?? {}
  const changes = Object.keys(after).map((name) => [name, round((after[name] ?? 0) - (before[name] ?? 0))])
  const stock = db.get('SELECT stock_quantity, cost_price FROM products WHERE id = ?', productId)
  return { ...stock, ...Object.fromEntries(changes) }
}

it('a count of an earlier day finds the goods as if documents undone since had never been written', () => {
  for (const isByHand of [false, true])
    for (const found of [HELD, HELD - 3]) {
      const twin = outcomeOf(undefined, isByHand, found)
      for (const [name, mistake] of Object.entries(MISTAKES))
        assert.deepEqual(outcomeOf(mistake, isByHand, found), twin, name)
    }
  // Opening stock is corrected on its own day, so a count never comes in between.
  const undoing = documentKinds()
    .flatMap(({ moves = {} }) => Object.entries(moves))
    .flatMap(([type, rule]) => (['reversal', 'productBack'].includes(rule) ? type : []))
    .filter((type) => type !== OPENING_CANCEL)
  const tried = db.all<{ type: string }>(
    'SELECT DISTINCT reference_type AS type FROM stock_moves WHERE undoes IS NOT NULL',
  )
  assert.deepEqual(
    undoing.filter((type) => !tried.some((move) => move.type === type)),
    [],
    'kinds of reversals without a mistake above',
  )
})

it('materials of a cancelled order are back in stock, although counts did not find them while they were away', () => {
  const onShelf = HELD - MISTAKEN
  for (const isByHand of [false, true])
    for (const isCountedBefore of [false, true]) {
      const cancelled: Mistake = (productId) => {
        if (isCountedBefore) count(productId, onShelf, isByHand)
        cancelProductionOrder(ctx, startOrder(newProduct(), productId), { date: TODAY })
      }
      const outcome = outcomeOf(cancelled, isByHand, onShelf, onShelf, HELD)
      assert.deepEqual(outcome, outcomeOf(undefined, isByHand, HELD))
    }
  const away = () => db.all('SELECT id FROM stock_moves WHERE was_away ORDER BY id')
  const written = away()
  db.run('UPDATE stock_moves SET was_away = NULL')
  v188.up(db.getDatabase())
  assert.deepEqual(away(), written, 'marked by the migration')
})

const february = (status: string) =>
  db.run("UPDATE accounting_periods SET status = ? WHERE start_date = '2026-02-01'", status)

/** Corrects a document of February today, after the month was closed. */
function inClosedMonth<Document>(write: () => Document, correct: (written: Document) => unknown): void {
  const written = write()
  february('CLOSED')
  correct(written)
  february('OPEN')
}

/** Corrections after which 30 more pieces are there than without the documents. */
const CORRECTIONS: Readonly<Record<string, Mistake>> = {
  'finished goods': receipt(30),
  'a purchase': (productId) =>
    inClosedMonth(
      () => trade(purchases, productId, MISTAKEN, '2026-02-05'),
      ({ id }) =>
        updateInvoice(ctx, purchases, id, {
          invoice_date: TODAY,
          items: [{ product_id: productId, quantity: 30, unit_cost: 10, tax_rate: 0 }],
        }),
    ),
  'a return': (productId) => {
    const { id, lines } = trade(purchases, productId, 50, '2026-02-05')
    const returned = (return_date: string, quantity: number) => ({
      original_invoice_id: id,
      return_date,
      post_now: true,
      lines: [{ original_line_id: lines[0]?.id, quantity }],
    })
    inClosedMonth(
      () => createReturn(ctx, purchases, returned('2026-02-06', MISTAKEN)),
      (wrong) => replaceReturn(ctx, purchases, wrong.id, returned(TODAY, 20)),
    )
  },
}

it('goods of a document that was corrected since are there to be counted in the right quantity', () => {
  for (const isByHand of [false, true])
    for (const [name, correction] of Object.entries(CORRECTIONS)) {
      const { stock_quantity } = outcomeOf(correction, isByHand, HELD + 29, HELD + 30)
      assert.equal(stock_quantity, HELD + 29, name)
    }
})
