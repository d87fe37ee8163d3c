/** Random business of a workshop that also trades, with checks of its stock value. */
import assert from 'node:assert/strict'
import { round } from '../core/numbers.ts'
import { settings } from '../src/company/settings.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { Refusal } from '../src/http/refusal.ts'
import { fiscalYears, makeActive } from '../src/ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createFiscalYear } from '../src/ledger/fiscal/years.ts'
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
import { getWarehouseMovementReport } from '../src/stock/moves/movementReport.ts'
import { updateProduct } from '../src/stock/products/maintenance.ts'
import { getProducts } from '../src/stock/products/products.ts'
import { stockInYear, stockOfYear } from '../src/stock/reading.ts'
import { transferStock } from '../src/stock/warehouses/transfers.ts'
import { withCostsOfYear } from '../src/stock/yearCosts.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { updateInvoice } from '../src/trading/invoices/editing.ts'
import { voidInvoice } from '../src/trading/invoices/voiding.ts'
import { cancelReturn } from '../src/trading/returns/cancelling.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { getInvoiceReturnableItems } from '../src/trading/returns/returnable.ts'
import { SIDES, type TradeSide } from '../src/trading/sides.ts'
import { assertBooksAgree, assertStockAgrees } from './books.ts'
import { withYearUntilNext } from './fiscal.ts'
import { COMPANY, ctxOf } from './harness.ts'
import { performRandomAction, pick, randomBelow } from './random.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE } from './workshop.ts'

const STEPS_PER_YEAR_SWITCH = 8
const ctx = ctxOf()
ctx.clientLocalDate = '2027-01-20'
// Sales may exceed the stock.
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
const GOODS = [FLOUR, BAG, SALT, BREAD]
const WAREHOUSES = [STORE, SHOP]
/** A service. Random actions also turn it into goods, and the salt into a service. */
const GRINDING = 'prd_grinding'
insertRow('products', { id: GRINDING, company_id: COMPANY, name: GRINDING, item_type: 'SERVICE' })

/** The ids of the fiscal years. `setUpNextYear` adds the second one. */
const YEARS = ['fy_2026']
const addPeriods = (id: string) => {
  generateFiscalYearPeriods(ctx, id)
  // Costs in a closed month must stay as they were reported.
  db.run("UPDATE accounting_periods SET status = 'CLOSED' WHERE period_number = 2")
}
addPeriods('fy_2026')
const idOf = (of: number) => YEARS[of - 2026] as string
for (const { parties } of Object.values(SIDES))
  insertRow(parties, { id: parties, company_id: COMPANY, code: parties, name: parties })
const recipe = addBill()

/**
 * The year that the company works in, 2026 or 2027: `4053 - year` is the other one. Some documents have dates
 * in that other year.
 */
let year = 2026
const randomDateIn = (of: number): string => `${of}-0${1 + randomBelow(9)}-${10 + randomBelow(19)}`
const randomDate = (): string => randomDateIn(randomBelow(6) === 0 ? 4053 - year : year)
const shuffledWarehouses = () => (randomBelow(2) ? WAREHOUSES : WAREHOUSES.toReversed()) as [string, string]
const randomPrice = (): number => (1 + randomBelow(4000)) / 160

function randomInvoice(side: TradeSide): Record<string, unknown> {
  const items = Array.from({ length: 1 + randomBelow(3) }, () => ({
    product_id: pick([...GOODS, GRINDING]),
    quantity: side.name === 'sales' ? 1 + randomBelow(9) : 5 + randomBelow(60) / 4,
    [side.priceColumn]: randomPrice(),
    discount_rate: pick([0, 0, 7.5]),
  }))
  const more =
    side.name === 'purchases' ? { freight_amount: pick([0, 7.77]), discount_amount: pick([0, 3.33]) } : {}
  return {
    [side.partyId]: side.parties,
    // Sales only take place in the year that the company works in.
    invoice_date: side.name === 'sales' ? randomDateIn(year) : randomDate(),
    warehouse_id: pick(WAREHOUSES),
    items,
    auto_post: true,
    ...more,
  }
}

function returnGoods(side: TradeSide): void {
  const id = randomId(side.invoices.table, "status IN ('POSTED', 'PAID')")
  const { lines, invoice } = getInvoiceReturnableItems(COMPANY, side, id)
  const [, return_date] = [randomDate(), invoice.invoice_date].sort()
  createReturn(ctx, side, {
    original_invoice_id: id,
    return_date,
    post_now: true,
    warehouse_id: pick(WAREHOUSES),
    lines: lines.map((line) => ({
      original_line_id: line.id,
      loose_quantity: pick([line.remaining_base_quantity, 1]),
    })),
  })
}

function writeDocument(docType: string): void {
  const [source, destination] = shuffledWarehouses()
  const items = [
    {
      productId: pick(GOODS),
      quantity: (1 + randomBelow(80)) / 4,
      unitCost: docType === 'RECEIPT' ? randomPrice() : undefined,
    },
  ]
  const warehouses = { sourceWarehouseId: source, destinationWarehouseId: destination }
  postDocument(ctx, createDocument(ctx, { docType, documentDate: randomDate(), ...warehouses, items }).id)
}

/** The id of a random row that meets a condition. */
function randomId(table: string, condition: string): string {
  const found = db.all<{ id: string }>(`SELECT id FROM ${table} WHERE ${condition} ORDER BY rowid`)
  if (found.length === 0) throw new Refusal(`There is none in ${table}.`)
  return pick(found).id
}

const { sales, purchases } = SIDES
const posted = "status IN ('POSTED', 'PAID')"
let voidable = posted
const inProgress = "status IN ('RELEASED', 'IN_PROGRESS', 'PARTIALLY_COMPLETED')"
const randomOrder = () => randomId('production_orders', inProgress)

export const ACTIONS: Readonly<Record<string, () => unknown>> = {
  purchase: () => createInvoice(ctx, purchases, randomInvoice(purchases)),
  'another purchase': () => createInvoice(ctx, purchases, randomInvoice(purchases)),
  sale: () => createInvoice(ctx, sales, randomInvoice(sales)),
  'another sale': () => createInvoice(ctx, sales, randomInvoice(sales)),
  'corrected sale': () => updateInvoice(ctx, sales, randomId('sales_invoices', posted), randomInvoice(sales)),
  'voided purchase': () => voidInvoice(ctx, purchases, randomId('purchase_invoices', voidable), ''),
  'voided sale': () => voidInvoice(ctx, sales, randomId('sales_invoices', posted), ''),
  'return from a customer': () => returnGoods(sales),
  'return to a supplier': () => returnGoods(purchases),
  'cancelled return': () => cancelReturn(ctx, sales, randomId('sales_returns', "status = 'POSTED'"), ''),
  'cancelled return to a supplier': () =>
    cancelReturn(ctx, purchases, randomId('purchase_returns', posted), ''),
  receipt: () => writeDocument('RECEIPT'),
  issue: () => writeDocument('ISSUE'),
  count: () => writeDocument('COUNT'),
  'transfer by document': () => writeDocument('TRANSFER'),
  'reversed document': () => reverseDocument(ctx, randomId('warehouse_documents', posted), ''),
  transfer() {
    const [fromWarehouseId, toWarehouseId] = shuffledWarehouses()
    transferStock(ctx, {
      fromWarehouseId,
      toWarehouseId,
      productId: pick(GOODS),
      quantity: 1 + randomBelow(9),
      date: randomDate(),
    })
  },
  order: () =>
    releaseProductionOrder(ctx, addOrder(recipe, 5 + randomBelow(20), { startDate: `${year}-03-01` }).id),
  'issue of materials': () => issueMaterialsToProduction(ctx, randomOrder(), { date: randomDate() }),
  'return of materials': () =>
    returnMaterialsFromProduction(ctx, randomOrder(), {
      productId: FLOUR,
      quantity: 1,
      unitCost: randomPrice(),
      date: randomDate(),
    }),
  'receipt of bread': () =>
    receiveFinishedGoods(ctx, randomOrder(), { quantity: 1 + randomBelow(8), date: randomDate() }),
  'recovered scrap': () =>
    recordScrapAndLoss(ctx, randomOrder(), { productId: FLOUR, quantity: 1, recoverableValue: 1.5 }),
  'cancelled order': () => cancelProductionOrder(ctx, randomOrder(), {}),
  'new cost': () => updateProduct(ctx, pick(GOODS), { cost_price: randomPrice() }),
  'another type': () =>
    updateProduct(ctx, pick([SALT, GRINDING]), { item_type: pick(['SERVICE', 'RAW_MATERIAL']) }),
  'look at the products': () => getProducts(COMPANY),
  // Switches back to the earlier year, and forward again.
  'another year'() {
    if (YEARS.length < 2) throw new Refusal('There is no other.')
    year = 4053 - year
    makeActive(COMPANY, idOf(year))
  },
}

/** The value of the goods in each warehouse in a year, and the balance of its account. */
function stockValues(id: string): { year: string; warehouse: string; shelf: number; account: number }[] {
  const ofYear = fiscalYears(COMPANY).find((one) => one.id === id)
  const products = db.all<{ id: string; cost_price: number }>('SELECT id, cost_price FROM products')
  const costs = new Map(withCostsOfYear(ofYear, products).map((row) => [row.id, row.cost_price]))
  const moved = accountMovements(COMPANY, { year: ofYear })
  return db
    .all<{ id: string; account_id: string }>('SELECT id, account_id FROM warehouses')
    .map((warehouse) => {
      const { debit, credit } = moved.get(warehouse.account_id) ?? { debit: 0, credit: 0 }
      const shelf = stockOfYear(COMPANY, { id }, { warehouseId: warehouse.id }).reduce(
        (total, { product_id, quantity }) => total + quantity * (costs.get(product_id) ?? 0),
        0,
      )
      return { year: id, warehouse: warehouse.id, shelf: round(shelf), account: round(debit - credit) }
    })
}

/** All figures that must stay the same when the company switches to another year. */
async function figures(): Promise<unknown> {
  const ofYears = YEARS.map(async (fiscalYearId) => {
    const year = fiscalYears(COMPANY).find(({ id }) => id === fiscalYearId)
    const { movements, ...report } = await getWarehouseMovementReport(COMPANY, { fiscalYearId })
    const shelves = GOODS.map((id) => stockInYear(COMPANY, fiscalYearId, id))
    const goods = shelves.map(({ cost, held }) => ({ cost, held }))
    return { goods, report, moves: movements.length, books: [...accountMovements(COMPANY, { year })] }
  })
  return {
    ofYears: await Promise.all(ofYears),
    entries: db.get('SELECT COUNT(*), MAX(rowid) FROM journal_entries'),
  }
}

async function assertSwitchingYearsChangesNothing(after: string): Promise<void> {
  const before = await figures()
  for (const turned of [4053 - year, year]) {
    makeActive(COMPANY, idOf(turned))
    assert.deepEqual(await figures(), before, `Turned to ${turned} after ${after}`)
  }
}

/**
 * Performs random actions and counts them by name. After each, the difference between stock value and
 * accounts must be as small as before, in all years.
 */
export async function performRandomActions(steps: number): Promise<ReadonlyMap<string, number>> {
  const done = new Map<string, number>()
  const gapsIn = (values: ReturnType<typeof stockValues>) =>
    values.map(({ shelf, account }) => shelf - account)
  const before = gapsIn(YEARS.flatMap(stockValues))
  for (let step = 1; step <= steps; step++) {
    const name = performRandomAction(ACTIONS)
    if (!name) continue
    done.set(name, (done.get(name) ?? 0) + 1)
    const after = `${name} in step ${step}`
    const values = YEARS.flatMap(stockValues)
    const apart = gapsIn(values).map((gap, i) => Math.abs(gap - (before[i] as number)))
    assert.ok(Math.max(...apart) <= 0.1, `After ${after}: ${JSON.stringify(values)}`)
    assertBooksAgree(after)
    assertStockAgrees(after)
    if (step % STEPS_PER_YEAR_SWITCH === 0 && YEARS.length > 1)
      await assertSwitchingYearsChangesNothing(after)
  }
  return done
}

/**
 * Posts documents of the next year as earlier versions did: in the current one, because their own was
 * missing.
 */
export function postNextYearEarly(steps: number): void {
  year = 2027
  for (let step = 0; step < steps; step++) withYearUntilNext(2026, () => performRandomAction(ACTIONS))
  year = 2026
}

export function setUpNextYear(): void {
  const range = { start_date: '2027-01-01', end_date: '2027-12-31' }
  YEARS.push(createFiscalYear(ctx, { name: '2027', ...range }).id)
}

export function assertStockValueAgrees(): void {
  const goods = YEARS.flatMap(stockValues)
  for (const { shelf, account } of goods) assert.ok(Math.abs(shelf - account) <= 0.1, JSON.stringify(goods))
  assertBooksAgree()
  assertStockAgrees()
}

export function switchToEarlierYear(): void {
  if (year !== 2026) ACTIONS['another year']?.()
}

/** From now on, random actions void only those purchases that meet a condition. */
export function limitVoidedPurchases(purchases: string): void {
  voidable = `${posted} AND (${purchases})`
}
