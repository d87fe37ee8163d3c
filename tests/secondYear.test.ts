/**
 * Every list and report shows the quantity and cost of a product in the selected fiscal year. All routes are
 * tried, so new ones are covered too.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../core/numbers.ts'
import { api } from '../src/api.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { makeActive } from '../src/ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { REPORTS } from '../src/manufacturing/reports/registry.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import type { Replenishment } from '../src/stock/replenishment/planning.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { addYear } from './fiscal.ts'
import { COMPANY, ctxOf, startServer } from './harness.ts'
import { addBill, addOrder, BREAD, FLOUR, STORE } from './workshop.ts'

const ctx = ctxOf()
const PREFIX = '/api/tenant/'

/**
 * The final quantity and cost of the flour in each year. These figures occur nowhere else, not even in times.
 */
const EARLIER = { held: 130.25, cost: 72.03 }
const LATER = { held: 90.37, cost: 84.41 }
type Figures = typeof EARLIER

insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مقهى النيل' })
// The stock of the later year is below this minimum, even with what it can still take over from the earlier
// one.
db.run('UPDATE products SET min_quantity = 125 WHERE id = ?', FLOUR)

/** Buys and sells flour until `held` is left. Returns the ids of the documents. */
function tradeFlourIn(yearId: string, day: string, { held, cost }: Figures) {
  generateFiscalYearPeriods(ctx, yearId)
  makeActive(COMPANY, yearId)
  const items = [{ productId: FLOUR, quantity: held + 8, unitCost: cost }]
  const receipt = { docType: 'RECEIPT', documentDate: day, destinationWarehouseId: STORE, items }
  postDocument(ctx, createDocument(ctx, receipt).id)
  const sale = createInvoice(ctx, SIDES.sales, {
    customer_id: 'cust',
    warehouse_id: STORE,
    invoice_date: day,
    auto_post: true,
    items: [{ product_id: FLOUR, quantity: 10, unit_price: 100 }],
  })
  const back = createReturn(ctx, SIDES.sales, {
    original_invoice_id: sale.id,
    return_date: day,
    auto_post: true,
    lines: [{ original_line_id: sale.lines[0]?.id, loose_quantity: 2 }],
  })
  return { yearId, sale: sale.id, back: back.id }
}

const earlier = tradeFlourIn(addYear(2025), '2025-03-01', EARLIER)
// A loaf takes one unit of flour and nothing else, so it costs the same.
const items = [{ rawMaterialId: FLOUR, quantity: 1 }]
const recipe = addBill({ yieldQuantity: 1, laborCost: 0, overheadCost: 0, items })
const late = addOrder(recipe, 300, { startDate: '2025-03-01' }).id
const later = tradeFlourIn('fy_2026', '2026-03-01', LATER)
const planned = addOrder(recipe, 300, { startDate: '2026-03-01' }).id

/** Fields that deliberately show figures of another time or of all years. */
const EXCEPTIONS: readonly [path: RegExp, names: RegExp][] = [
  [/^audit-logs/, /^new_values$/],
  [/^products/, /^raw_stock_quantity$/],
  [/^boms/, /^(raw_material|total|unit)_cost$/],
  // Stock left over from the previous year has the cost of that year.
  [/voucher-products$/, /^cost_price$/],
  // Shortages and purchase proposals refer to the year that the company works in, whichever is selected.
  [/^(notifications|inventory\/low-stock)/, /./],
  // The materials of an order may also be in stock on its start date, whichever year is selected.
  [/^production-orders\/:id\/requirements$/, /^(warehouse_available_quantity|total_company_stock)$/],
  // A proposal keeps the figures from which it was calculated.
  [/^replenishment/, /^(current_stock|available_stock|calculation_rationale)$/],
]

/** All numbers in a response, including those in texts, with the names of their fields. */
function figuresIn(answer: unknown, name = ''): { name: string; figure: number }[] {
  if (typeof answer === 'object' && answer !== null)
    return Object.entries(answer).flatMap(([key, value]) => figuresIn(value, /^\d+$/.test(key) ? name : key))
  return [...String(answer).matchAll(/\d+(?:\.\d+)?/g)].map(([text]) => ({ name, figure: Number(text) }))
}

const stockValue = (held: number, cost: number): number => round(held * cost, 2)

/**
 * The figures that a response would show if it used the quantity or cost of the other year, or added up both
 * years.
 */
function wrongFigures({ held, cost }: Figures, other: Figures): number[] {
  const quantities = [other.held, round(held + other.held, 4)]
  const values = quantities.flatMap((quantity) => [
    stockValue(quantity, cost),
    stockValue(quantity, other.cost),
  ])
  return [...quantities, other.cost, stockValue(held, other.cost), ...values]
}

const server = await startServer()
const paths = (api.find(({ prefix }) => prefix === PREFIX)?.routes ?? [])
  .filter(({ methods }) => methods.includes('GET'))
  .flatMap((route) => route.paths)

/**
 * Selects a year and checks all responses. Returns the paths that show the quantity, cost or value of the
 * flour.
 */
async function checkYear(
  { yearId, ...documents }: typeof earlier,
  own: Figures,
  other: Figures,
): Promise<string[]> {
  await server.api('POST', `tenant/fiscal-years/${yearId}/view`)
  // The dashboard updates the notifications.
  await server.api('GET', 'tenant/dashboard')
  const records = { STORE, FLOUR, BREAD, recipe, late, planned, ...documents }
  const named = Object.entries({ ...records, ...Object.fromEntries(REPORTS.map(({ key }) => [key, key])) })
  const right = [own.held, own.cost, stockValue(own.held, own.cost)]
  const mistaken = wrongFigures(own, other)
  const found: string[] = []
  for (const path of paths)
    for (const [name, id] of path.includes(':') ? named : [['', '']]) {
      const { data } = await server.api('GET', `tenant/${path.replace(/:\w+/g, id as string)}`)
      const exceptedNames = EXCEPTIONS.find(([start]) => start.test(path))?.[1]
      const figures = figuresIn(data).filter((one) => !exceptedNames?.test(one.name))
      const wrong = figures.filter(({ figure }) => mistaken.includes(figure))
      assert.deepEqual(wrong, [], `${path} ${name} in ${yearId}`)
      const dependsOnStartDate = name === 'late' && path.endsWith('/requirements')
      if (!dependsOnStartDate && figures.some(({ figure }) => right.includes(figure)))
        found.push(`${path} ${name}`.trim())
    }
  return found
}

it('all routes show the quantity and cost of a product in the selected year', async () => {
  const { data } = await server.api<Replenishment>('POST', 'tenant/replenishment/generate')
  assert.equal(data.plans.find(({ product_id }) => product_id === FLOUR)?.current_stock, LATER.held)
  const now = await checkYear(later, LATER, EARLIER)
  const then = await checkYear(earlier, EARLIER, LATER)
  for (const path of ['products/:id FLOUR', 'products/:id/ledger FLOUR', 'dashboard', 'replenishment/plans'])
    assert.ok(now.includes(path), path)
  assert.ok(now.length > 30, `Only ${now.length} paths show the product.`)
  assert.deepEqual([...new Set(now).symmetricDifference(new Set(then))], [])
})
