/** Whatever a workshop does that also trades: its goods are worth what its inventory accounts say. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../core/numbers.ts'
import { settings } from '../src/company/settings.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { Refusal } from '../src/http/refusal.ts'
import { type FiscalYear, fiscalYears, makeActive } from '../src/ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { accountMovements } from '../src/ledger/journal/days.ts'
import { cancelProductionOrder } from '../src/manufacturing/orders/ending.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { returnMaterialsFromProduction } from '../src/manufacturing/orders/returns.ts'
import { recordScrapAndLoss } from '../src/manufacturing/orders/scrap.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import { reverseDocument } from '../src/stock/documents/reversal.ts'
import { updateProduct } from '../src/stock/products/maintenance.ts'
import { getProducts } from '../src/stock/products/products.ts'
import { stockOfYear } from '../src/stock/reading.ts'
import { transferStock } from '../src/stock/warehouses/transfers.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { updateInvoice } from '../src/trading/invoices/editing.ts'
import { voidInvoice } from '../src/trading/invoices/voiding.ts'
import { cancelReturn } from '../src/trading/returns/cancelling.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { getInvoiceReturnableItems } from '../src/trading/returns/returnable.ts'
import { SIDES, type TradeSide } from '../src/trading/sides.ts'
import { assertBooksAgree, assertStockAgrees } from './books.ts'
import { addYear } from './fiscal.ts'
import { COMPANY, ctxOf } from './harness.ts'
import { pick, random } from './random.ts'
import { BAG, BREAD, bill, FLOUR, order, SALT, SHOP, STORE } from './workshop.ts'

const STEPS = 400
const ctx = ctxOf()
const GOODS = [FLOUR, BAG, SALT, BREAD]
const PLACES = [STORE, SHOP]

for (const id of ['fy_2026', addYear(2027)]) generateFiscalYearPeriods(ctx, id)
for (const { parties } of Object.values(SIDES))
  insertRow(parties, { id: parties, company_id: COMPANY, code: parties, name: parties })
const recipe = bill()

/** The year that the company works in. Documents of the one before still come late, and those of the next one early. */
let year = 2026
const anyDay = (): string => `${random(8) === 0 ? 4053 - year : year}-0${1 + random(9)}-${10 + random(19)}`
const inAnyOrder = () => (random(2) ? PLACES : PLACES.toReversed()) as [string, string]
const price = (): number => (1 + random(4000)) / 160

function trade(side: TradeSide): Record<string, unknown> {
  const items = Array.from({ length: 1 + random(3) }, () => ({
    product_id: pick(GOODS),
    quantity: side.name === 'sales' ? 1 + random(9) : 5 + random(60) / 4,
    [side.rate]: price(),
    discount_rate: pick([0, 0, 7.5]),
  }))
  const more =
    side.name === 'purchases' ? { freight_amount: pick([0, 7.77]), discount_amount: pick([0, 3.33]) } : {}
  return {
    [side.partyId]: side.parties,
    invoice_date: anyDay(),
    warehouse_id: pick(PLACES),
    items,
    auto_post: true,
    ...more,
  }
}

function sendBack(side: TradeSide): void {
  const id = any(side.invoices.table, "status IN ('POSTED', 'PAID')")
  const { lines } = getInvoiceReturnableItems(COMPANY, side, id)
  createReturn(ctx, side, {
    ...{ original_invoice_id: id, return_date: anyDay(), post_now: true, warehouse_id: pick(PLACES) },
    lines: lines.map((line) => ({
      original_line_id: line.id,
      loose_quantity: pick([line.remaining_base_quantity, 1]),
    })),
  })
}

function writeDocument(docType: string): void {
  const [source, destination] = inAnyOrder()
  const items = [
    {
      productId: pick(GOODS),
      quantity: (1 + random(80)) / 4,
      unitCost: docType === 'RECEIPT' ? price() : undefined,
    },
  ]
  const places = { sourceWarehouseId: source, destinationWarehouseId: destination }
  postDocument(ctx, createDocument(ctx, { docType, documentDate: anyDay(), ...places, items }).id)
}

/** Any row of a table that meets a condition. */
function any(table: string, condition: string): string {
  const found = db.all<{ id: string }>(`SELECT id FROM ${table} WHERE ${condition} ORDER BY rowid`)
  if (found.length === 0) throw new Refusal(`There is none in ${table}.`)
  return pick(found).id
}

const { sales, purchases } = SIDES
const posted = "status IN ('POSTED', 'PAID')"
const atWork = "status IN ('RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED')"
const ordered = () => any('production_orders', atWork)

const ACTS: Readonly<Record<string, () => unknown>> = {
  purchase: () => createInvoice(ctx, purchases, trade(purchases)),
  'another purchase': () => createInvoice(ctx, purchases, trade(purchases)),
  sale: () => createInvoice(ctx, sales, trade(sales)),
  'another sale': () => createInvoice(ctx, sales, trade(sales)),
  'corrected sale': () => updateInvoice(ctx, sales, any('sales_invoices', posted), trade(sales)),
  'voided purchase': () => voidInvoice(ctx, purchases, any('purchase_invoices', posted), ''),
  'voided sale': () => voidInvoice(ctx, sales, any('sales_invoices', posted), ''),
  'return from a customer': () => sendBack(sales),
  'return to a supplier': () => sendBack(purchases),
  'cancelled return': () => cancelReturn(ctx, sales, any('sales_returns', "status = 'POSTED'"), ''),
  'cancelled return to a supplier': () => cancelReturn(ctx, purchases, any('purchase_returns', posted), ''),
  receipt: () => writeDocument('RECEIPT'),
  issue: () => writeDocument('ISSUE'),
  count: () => writeDocument('COUNT'),
  'transfer by document': () => writeDocument('TRANSFER'),
  'reversed document': () => reverseDocument(ctx, any('warehouse_documents', posted), ''),
  transfer() {
    const [fromWarehouseId, toWarehouseId] = inAnyOrder()
    transferStock(ctx, {
      fromWarehouseId,
      toWarehouseId,
      productId: pick(GOODS),
      quantity: 1 + random(9),
      date: anyDay(),
    })
  },
  order: () => releaseProductionOrder(ctx, order(recipe, 5 + random(20), { startDate: `${year}-02-01` }).id),
  'issue of materials': () => issueMaterialsToProduction(ctx, ordered(), { date: anyDay() }),
  'return of materials': () =>
    returnMaterialsFromProduction(ctx, ordered(), {
      productId: FLOUR,
      quantity: 1,
      unitCost: price(),
      date: anyDay(),
    }),
  'receipt of bread': () => receiveFinishedGoods(ctx, ordered(), { quantity: 1 + random(8), date: anyDay() }),
  'recovered scrap': () =>
    recordScrapAndLoss(ctx, ordered(), { productId: FLOUR, quantity: 1, recoverableValue: 1.5 }),
  'cancelled order': () => cancelProductionOrder(ctx, ordered(), {}),
  'new cost': () => updateProduct(ctx, pick(GOODS), { cost_price: price() }),
  'look at the products': () => getProducts(COMPANY),
  // January goes back to December, and on again.
  'another year'() {
    year = 4053 - year
    makeActive(COMPANY, `fy_${year}`)
  },
}

/** What the goods of each warehouse are worth in a year, and what its account says. */
function worth({ id }: FiscalYear): { place: string; shelf: number; account: number }[] {
  const costs = new Map(
    db
      .all<{ id: string; cost_price: number }>('SELECT id, cost_price FROM products')
      .map((row) => [row.id, row.cost_price]),
  )
  const ofYear = fiscalYears(COMPANY).find((one) => one.id === id)
  const moved = accountMovements(COMPANY, { year: ofYear })
  return db
    .all<{ id: string; account_id: string }>('SELECT id, account_id FROM warehouses')
    .map((warehouse) => {
      const { debit, credit } = moved.get(warehouse.account_id) ?? { debit: 0, credit: 0 }
      const shelf = stockOfYear(COMPANY, { id }, { warehouseId: warehouse.id }).reduce(
        (total, { product_id, quantity }) => total + quantity * (costs.get(product_id) ?? 0),
        0,
      )
      return { place: warehouse.id, shelf: round(shelf), account: round(debit - credit) }
    })
}

it('after each act of two years shelves and accounts say the same', () => {
  const done = new Map<string, number>()
  // Goods may leave before they have come.
  settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
  for (let step = 1; step <= STEPS; step++) {
    const name = pick(Object.keys(ACTS))
    try {
      ACTS[name]?.()
      done.set(name, (done.get(name) ?? 0) + 1)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      continue
    }
    const after = `${name} in step ${step}`
    const places = worth({ id: `fy_${year}` } as FiscalYear)
    const gaps = places.map(({ shelf, account }) => Math.abs(shelf - account))
    assert.ok(Math.max(...gaps) <= 0.1, `After ${after}: ${JSON.stringify(places)}`)
    assertBooksAgree(after)
    assertStockAgrees(after)
  }
  for (const name of Object.keys(ACTS)) assert.ok((done.get(name) ?? 0) > 1, `Hardly ever ${name}`)
})
