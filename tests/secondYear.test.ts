/**
 * In its second year a company is told the same of a product wherever it asks: what there is of it in the year that it looks
 * at, and what it costs there. New lists are tried as soon as there are any.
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
import { BREAD, bill, FLOUR, order, STORE } from './workshop.ts'

const ctx = ctxOf()
const PREFIX = '/api/tenant/'

/** What each year has of the flour in the end, and what it costs there: figures that nothing else comes to, no time either. */
const EARLIER = { held: 130.25, cost: 72.03 }
const LATER = { held: 90.37, cost: 84.41 }
type Figures = typeof EARLIER

insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مقهى النيل' })
// Less than this is left in the later year, also with what is still to be brought in from the earlier one.
db.run('UPDATE products SET min_quantity = 125 WHERE id = ?', FLOUR)

/** Trades in the flour until so much is left, and gives the documents of that. */
function workIn(yearId: string, day: string, { held, cost }: Figures) {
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

const earlier = workIn(addYear(2025), '2025-03-01', EARLIER)
// A loaf costs as much as the flour that it takes.
const items = [{ rawMaterialId: FLOUR, quantity: 1 }]
const recipe = bill({ yieldQuantity: 1, laborCost: 0, overheadCost: 0, items })
const late = order(recipe, 300, { startDate: '2025-03-01' }).id
const later = workIn('fy_2026', '2026-03-01', LATER)
const planned = order(recipe, 300, { startDate: '2026-03-01' }).id

/** What answers keep from another time or say of all years, and call so. */
const KEPT: readonly [path: RegExp, names: RegExp][] = [
  [/^audit-logs/, /^new_values$/],
  [/^products/, /^raw_stock_quantity$/],
  [/^boms/, /^(raw_material|total|unit)_cost$/],
  // What the year before has left comes at what it had cost there.
  [/voucher-products$/, /^cost_price$/],
  // What is missing, and what to buy, is said of the year that the company works in, whatever it looks at.
  [/^(notifications|inventory\/low-stock)/, /./],
  // What an order needs may also be there on the day on which it starts, whichever year is on screen.
  [/^production-orders\/:id\/requirements$/, /^(warehouse_available_quantity|total_company_stock)$/],
  // A proposal stays as it was worked out.
  [/^replenishment/, /^(current_stock|available_stock|calculation_rationale)$/],
]

/** All figures of an answer with the names of their fields, also those that stand in texts. */
function figuresIn(answer: unknown, name = ''): { name: string; figure: number }[] {
  if (typeof answer === 'object' && answer !== null)
    return Object.entries(answer).flatMap(([key, value]) => figuresIn(value, /^\d+$/.test(key) ? name : key))
  return [...String(answer).matchAll(/\d+(?:\.\d+)?/g)].map(([text]) => ({ name, figure: Number(text) }))
}

const worth = (held: number, cost: number): number => round(held * cost, 2)

/** What would be said by whoever counts the other year, alone or as well, or takes its costs. */
function mistakenFor({ held, cost }: Figures, other: Figures): number[] {
  const quantities = [other.held, round(held + other.held, 4)]
  const values = quantities.flatMap((quantity) => [worth(quantity, cost), worth(quantity, other.cost)])
  return [...quantities, other.cost, worth(held, other.cost), ...values]
}

const server = await startServer()
const paths = (api.find(({ prefix }) => prefix === PREFIX)?.rows ?? [])
  .filter(({ methods }) => methods.includes('GET'))
  .flatMap((row) => row.paths)

/** Looks at a year, and gives all addresses that say what it has of the flour, what that costs or what it is worth. */
async function sayingSo(
  { yearId, ...documents }: typeof earlier,
  own: Figures,
  other: Figures,
): Promise<string[]> {
  await server.api('POST', `tenant/fiscal-years/${yearId}/view`)
  // Brings the bell up to date at once.
  await server.api('GET', 'tenant/dashboard')
  const records = { STORE, FLOUR, BREAD, recipe, late, planned, ...documents }
  const named = Object.entries({ ...records, ...Object.fromEntries(REPORTS.map(({ key }) => [key, key])) })
  const right = [own.held, own.cost, worth(own.held, own.cost)]
  const mistaken = mistakenFor(own, other)
  const found: string[] = []
  for (const path of paths)
    for (const [name, id] of path.includes(':') ? named : [['', '']]) {
      const { data } = await server.api('GET', `tenant/${path.replace(/:\w+/g, id as string)}`)
      const kept = KEPT.find(([start]) => start.test(path))?.[1]
      const figures = figuresIn(data).filter((one) => !kept?.test(one.name))
      const wrong = figures.filter(({ figure }) => mistaken.includes(figure))
      assert.deepEqual(wrong, [], `${path} ${name} in ${yearId}`)
      const isOfItsDay = name === 'late' && path.endsWith('/requirements')
      if (!isOfItsDay && figures.some(({ figure }) => right.includes(figure)))
        found.push(`${path} ${name}`.trim())
    }
  return found
}

it('bell, dashboard, lists and reports say of a product what its card and its ledger say, in both years', async () => {
  const { data } = await server.api<Replenishment>('POST', 'tenant/replenishment/generate')
  assert.equal(data.plans.find(({ product_id }) => product_id === FLOUR)?.current_stock, LATER.held)
  const now = await sayingSo(later, LATER, EARLIER)
  const then = await sayingSo(earlier, EARLIER, LATER)
  for (const path of ['products/:id FLOUR', 'products/:id/ledger FLOUR', 'dashboard', 'replenishment/plans'])
    assert.ok(now.includes(path), path)
  assert.ok(now.length > 30, `Only ${now.length} say anything.`)
  assert.deepEqual([...new Set(now).symmetricDifference(new Set(then))], [])
})
