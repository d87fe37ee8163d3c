/**
 * Checks that a corrected sale leaves the same stock and balances as a sale entered correctly at once, with any counts
 * in between.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { TODAY } from '../../../tests/company.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { pick, randomBelow } from '../../../tests/random.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { heldOn } from '../../stock/days.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { createStockMove } from '../../stock/moves/recording.ts'
import { createWarehouse } from '../../stock/warehouses/maintenance.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { createInvoice } from './creation.ts'
import { updateInvoice } from './editing.ts'
import { voidInvoice } from './voiding.ts'

const HISTORIES = 30
const { sales, purchases } = SIDES
const ctx = ctxOf()
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
const [STORE, SHOP] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [
  string,
  string,
]

/** Quantity, day in February and warehouse of a document. */
interface Form {
  quantity: number
  day: number
  warehouse: string
}

/** `sale` links a correction to its sale. */
type Step = Form & ({ what: 'purchase' | 'count' } | { what: 'sale' | 'correction' | 'void'; sale: number })

const dayOf = (day: number): string => `2026-02-${String(day).padStart(2, '0')}`

/** Inventory, cost of goods sold, count losses and count gains. */
const ACCOUNTS = ['123%', '311006', '311005', '421000']

const balances = () =>
  ACCOUNTS.map(
    (code) =>
      db.get<{ total: number }>('SELECT TOTAL(balance) AS total FROM accounts WHERE code LIKE ?', code)
        ?.total ?? 0,
  )

let products = 0

/**
 * Carries out the steps with a new product. Returns its quantity on each day, and the changes of the account balances.
 */
function carryOut(steps: readonly Step[], { byHand = false } = {}) {
  const productId = `prd_${++products}`
  insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: 10 })
  const before = balances()
  const sold = new Map<number, string>()
  const formOf = (side: TradeSide, { quantity, day, warehouse }: Form) => ({
    invoice_date: dayOf(day),
    warehouse_id: warehouse,
    auto_post: true,
    items: [{ product_id: productId, quantity, [side.priceColumn]: side === sales ? 25 : 10, tax_rate: 0 }],
  })
  for (const step of steps) {
    if (step.what === 'purchase') createInvoice(ctx, purchases, formOf(purchases, step))
    else if (step.what === 'sale') sold.set(step.sale, createInvoice(ctx, sales, formOf(sales, step)).id)
    else if (step.what === 'correction')
      updateInvoice(ctx, sales, sold.get(step.sale) as string, formOf(sales, step))
    else if (step.what === 'void') voidInvoice(ctx, sales, sold.get(step.sale) as string, '')
    else if (byHand) {
      const move = { productId, type: 'ADJUSTMENT', quantity: step.quantity, warehouseId: step.warehouse }
      createStockMove(ctx, { ...move, date: dayOf(step.day) })
    } else {
      const items = [{ productId, quantity: step.quantity }]
      const head = { docType: 'COUNT', documentDate: dayOf(step.day), sourceWarehouseId: step.warehouse }
      postDocument(ctx, createDocument(ctx, { ...head, items }).id)
    }
  }
  const days = [...Array.from({ length: 28 }, (_, i) => dayOf(i + 1)), TODAY]
  const held = [STORE, SHOP].map((warehouse) => days.map((day) => heldOn(COMPANY, productId, warehouse, day)))
  return { held, moved: balances().map((balance, i) => round(balance - (before[i] as number))) }
}

/** The same history in which each sale is entered at once as last corrected. */
const withoutCorrections = (steps: readonly Step[]): Step[] =>
  steps
    .filter(({ what }) => what !== 'correction')
    .map((step) => {
      if (step.what !== 'sale') return step
      const last = steps.findLast((one) => one.what === 'correction' && one.sale === step.sale) ?? step
      return { ...last, what: 'sale', sale: step.sale }
    })

const bought = { what: 'purchase', quantity: 100, day: 1, warehouse: STORE } as const
const sale = (quantity: number, day: number, warehouse = STORE) =>
  ({ what: 'sale', sale: 1, quantity, day, warehouse }) as const
const corrected = (quantity: number, day: number, warehouse = STORE) =>
  ({ ...sale(quantity, day, warehouse), what: 'correction' }) as const
const counted = (quantity: number, day: number) =>
  ({ what: 'count', quantity, day, warehouse: STORE }) as const
const voided = { ...sale(0, 0), what: 'void' } as const

/** The quantity in the warehouse at the end, and the changes of the `ACCOUNTS`. */
const CASES: readonly [name: string, steps: Step[], left: number, moved: number[]][] = [
  ['to the day before a count', [sale(10, 20), counted(90, 20), corrected(10, 19)], 90, [900, 100, 0, 0]],
  [
    'to more pieces on the day of a count',
    [sale(10, 20), counted(90, 20), corrected(12, 20)],
    90,
    [900, 120, 0, 20],
  ],
  ['to another warehouse', [sale(10, 20), counted(90, 20), corrected(10, 20, SHOP)], 90, [800, 100, 100, 0]],
  ['to the day of a count', [sale(10, 19), counted(90, 20), corrected(10, 20)], 90, [900, 100, 0, 0]],
  ['to a day after a count', [sale(10, 19), counted(90, 20), corrected(10, 21)], 80, [800, 100, 100, 0]],
  [
    'after a count of the same day',
    [counted(90, 20), sale(10, 20), corrected(12, 20)],
    78,
    [780, 120, 100, 0],
  ],
  ['twice', [sale(20, 19), counted(80, 20), corrected(10, 19), corrected(30, 19)], 80, [800, 300, 0, 100]],
  // Goods of a voided sale come back today, unless a count covered them.
  ['and voided', [sale(10, 10), counted(90, 20), corrected(10, 11), voided], 100, [1000, 0, 0, 0]],
  [
    'to another day and back, and voided',
    [sale(10, 10), counted(90, 20), corrected(10, 25), corrected(10, 10), voided],
    100,
    [1000, 0, 0, 0],
  ],
  [
    'to more pieces and voided',
    [sale(10, 20), counted(90, 20), corrected(12, 20), voided],
    100,
    [1000, 0, 0, 0],
  ],
  [
    'to a day before a count, and voided',
    [counted(100, 20), sale(10, 25), corrected(10, 11), voided],
    100,
    [1000, 0, 0, 0],
  ],
  [
    'to a day before two counts written at different times, and voided',
    [counted(80, 20), sale(10, 25), counted(95, 15), corrected(10, 10), voided],
    80,
    [800, 0, 200, 0],
  ],
]

for (const [name, steps, left, moved] of CASES)
  it(`a sale corrected ${name}`, () => {
    const outcome = carryOut([bought, ...steps])
    assert.deepEqual([outcome.held[0]?.at(-1), ...outcome.moved], [left, ...moved])
    assert.deepEqual(carryOut([bought, ...steps], { byHand: true }).held, outcome.held)
    if (!steps.includes(voided)) assert.deepEqual(outcome, carryOut(withoutCorrections([bought, ...steps])))
  })

it('goods in stock on the day of a sale can be sold on that day, even if a later count found none', () => {
  settings.write(COMPANY, 'allow_negative_stock', 'false', 'inventory')
  for (const last of [corrected(90, 19), corrected(95, 20), corrected(100, 18)]) {
    const steps = [bought, sale(90, 20), counted(0, 20), last]
    assert.deepEqual(carryOut(steps), carryOut(withoutCorrections(steps)))
  }
  const forgotten = { ...sale(10, 19), sale: 2 }
  assert.deepEqual(carryOut([bought, sale(90, 20), counted(0, 20), forgotten]).moved, [0, 1000, 0, 0])
  assert.throws(() => carryOut([bought, sale(90, 20), counted(0, 20), corrected(101, 20)]), /غير كافٍ/)
  assert.throws(() => carryOut([bought, sale(90, 20), counted(0, 20), corrected(90, 21)]), /غير كافٍ/)
  settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
})

it('goods added to a sale get the cost of its day, and later purchases do not change it', () => {
  const [sold, added] = ['sold', 'added'].map((id) => {
    insertRow('products', { id, company_id: COMPANY, name: id })
    return id
  })
  const trade = (
    side: TradeSide,
    day: number,
    price: number,
    ...lines: [id?: string, quantity?: number][]
  ) => ({
    invoice_date: dayOf(day),
    warehouse_id: STORE,
    auto_post: true,
    items: lines.map(([product_id, quantity]) => ({
      product_id,
      quantity,
      [side.priceColumn]: price,
      tax_rate: 0,
    })),
  })
  const buy = (day: number, price: number) =>
    createInvoice(ctx, purchases, trade(purchases, day, price, [sold, 10], [added, 10]))
  const costs = () =>
    [sold, added].map(
      (id) => db.get<{ cost: number }>('SELECT cost_price AS cost FROM products WHERE id = ?', id)?.cost,
    )
  buy(1, 10)
  const { id } = createInvoice(ctx, sales, trade(sales, 10, 50, [sold, 1]))
  updateInvoice(ctx, sales, id, trade(sales, 5, 50, [sold, 1]))
  buy(7, 40)
  updateInvoice(ctx, sales, id, trade(sales, 5, 50, [sold, 5], [added, 5]))
  assert.deepEqual(costs(), [30, 30])
  updateInvoice(ctx, sales, id, trade(sales, 8, 50, [sold, 5], [added, 5]))
  assert.deepEqual(costs(), [25, 25])
  updateInvoice(ctx, sales, id, trade(sales, 8, 50, [sold, 7]))
  assert.deepEqual(costs(), [25, 25])
  assertBooksAgree()
})

/** Uses only a few days, so that counts fall before and after other moves of the same day. */
const anyForm = (): Form => ({
  quantity: 1 + randomBelow(30),
  day: 2 + randomBelow(5),
  warehouse: pick([STORE, SHOP]),
})

function anyHistory(): Step[] {
  const steps: Step[] = [bought]
  let sold = 0
  for (let step = 0; step < 14; step++) {
    const what = pick(['purchase', 'count', 'count', 'sale', 'correction', 'correction'] as const)
    if (what === 'purchase' || what === 'count') steps.push({ ...anyForm(), what })
    else if (what === 'sale') steps.push({ ...anyForm(), what, sale: ++sold })
    else if (sold > 0) steps.push({ ...anyForm(), what, sale: 1 + randomBelow(sold) })
  }
  return steps
}

it('random corrections give the same result as correct sales', () => {
  for (let history = 1; history <= HISTORIES; history++) {
    const steps = anyHistory()
    assert.deepEqual(carryOut(steps), carryOut(withoutCorrections(steps)), JSON.stringify(steps, null, 1))
  }
  assertStockAgrees()
  assertBooksAgree()
})
