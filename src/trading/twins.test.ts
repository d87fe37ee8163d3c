/**
 * Compares random histories with a twin. The history contains late documents, reversals and manual counts; the twin has
 * the remaining documents written in order of date. Stock, costs, account balances and reported profit must be the
 * same.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { TODAY } from '../../tests/company.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { calculateProductProfitability } from '../manufacturing/costing/profitability.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { createManualMove } from '../stock/moves/recording.ts'
import { updateProduct } from '../stock/products/maintenance.ts'
import { getProduct } from '../stock/products/products.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { createReturn } from './returns/creation.ts'
import { getInvoiceReturnableItems } from './returns/returnable.ts'
import { SIDES, type TradeSide } from './sides.ts'

const HISTORIES = 60
const STEPS = 14
const { sales, purchases } = SIDES
const ctx = ctxOf()
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
const store = createWarehouse(ctx, { name: 'المخزن' }).id

type Kind = 'buy' | 'sell' | 'receipt' | 'issue' | 'count' | 'count by hand'

interface Document {
  kind: Kind
  day: number
  quantity: number
  price: number
}

const dayOf = ({ day }: Document): string => `2026-03-${String(day).padStart(2, '0')}`

const trade = (side: TradeSide, productId: string, act: Document) => ({
  warehouse_id: store,
  invoice_date: dayOf(act),
  auto_post: true,
  items: [{ product_id: productId, quantity: act.quantity, [side.priceColumn]: act.price, tax_rate: 0 }],
})

function write(docType: string, productId: string, act: Document): string {
  const warehouses = { sourceWarehouseId: store, destinationWarehouseId: store }
  const items = [{ productId, quantity: act.quantity, ...(docType === 'RECEIPT' && { unitCost: act.price }) }]
  const { id } = createDocument(ctx, { docType, documentDate: dayOf(act), items, ...warehouses })
  postDocument(ctx, id, { allowNegativeStock: true })
  return id
}

const WRITE: Readonly<Record<Kind, (productId: string, act: Document) => string>> = {
  buy: (productId, act) => createInvoice(ctx, purchases, trade(purchases, productId, act)).id,
  sell: (productId, act) => createInvoice(ctx, sales, trade(sales, productId, act)).id,
  receipt: (productId, act) => write('RECEIPT', productId, act),
  issue: (productId, act) => write('ISSUE', productId, act),
  count: (productId, act) => write('COUNT', productId, act),
  'count by hand': (productId, act) =>
    createManualMove(ctx, { productId, type: 'ADJUSTMENT', quantity: act.quantity, date: dayOf(act) }).id,
}

function takeBack(kind: Kind, id: string): void {
  if (kind === 'buy') voidInvoice(ctx, purchases, id, '')
  else if (kind === 'sell') voidInvoice(ctx, sales, id, '')
  else reverseDocument(ctx, id, '')
}

const COST_OF_SALE = `SELECT TOTAL(debit - credit) AS cost FROM journal_lines
  JOIN journal_entries entry ON entry.id = entry_id JOIN accounts account ON account.id = account_id
  WHERE reference_id = ? AND status = 'POSTED' AND code = '311006'`

/** Returns some pieces to the supplier today. */
function sendBack(id: string, loose_quantity = 1): void {
  const [line] = getInvoiceReturnableItems(COMPANY, purchases, id).lines
  const lines = [{ original_line_id: line?.id, loose_quantity }]
  createReturn(ctx, purchases, { original_invoice_id: id, post_now: true, return_date: TODAY, lines })
}

let products = 0
function newProduct(): string {
  const id = `prd_${++products}`
  insertRow('products', { id, company_id: COMPANY, name: id, cost_price: 0 })
  return id
}

const balances = () =>
  db.get<{
    goods: number
    profit: number
  }>(`SELECT TOTAL(IIF(code LIKE '123%' AND is_posting, balance, 0)) AS goods,
    TOTAL(CASE type WHEN 'REVENUE' THEN balance WHEN 'EXPENSE' THEN -balance END) AS profit FROM accounts`) as {
    goods: number
    profit: number
  }

/**
 * Carries out a history with a new product. Returns its stock, the changes of the accounts, and the profit in the sales
 * report.
 */
async function outcomeOf(happens: (productId: string) => void) {
  const productId = newProduct()
  const before = balances()
  happens(productId)
  const after = balances()
  const { stock_quantity, cost_price } = getProduct(COMPANY, productId) ?? {}
  const [report] = await calculateProductProfitability(COMPANY, { productId })
  return {
    held: stock_quantity,
    cost: stock_quantity ? round(cost_price, 4) : 0,
    goods: round(after.goods - before.goods),
    profit: round(after.profit - before.profit),
    earned: report?.grossProfit,
  }
}

interface Written extends Document {
  id: string
  /**
   * How the document was undone: 'there' if a count already covered it when it was written, so that the reversal takes
   * its place; otherwise 'today'.
   */
  end?: 'there' | 'today'
  /** How many documents had been written when this one was undone. */
  undoneAfter?: number
  /** One piece was returned to the supplier. */
  isReturned?: boolean
}

/** Whether a count has found the goods of a document before it was undone. */
const isCounted = (act: Written, acts: readonly Written[]): boolean =>
  acts
    .slice(acts.indexOf(act) + 1, act.undoneAfter)
    .some((one) => isCount(one) && !one.end && one.day >= act.day)

/**
 * Writes the remaining documents in order of date. Documents undone today are included if a count had found their goods.
 */
function writeInOrder(productId: string, acts: readonly Written[]): void {
  const written = acts
    .filter((act) => !act.end || (act.end === 'today' && isCounted(act, acts)))
    .map((act) =>
      act.isReturned && !isCounted(act, acts)
        ? { ...act, quantity: act.quantity - 1, isReturned: false }
        : act,
    )
    .toSorted((one, other) => one.day - other.day)
    .map((act) => ({ ...act, id: WRITE[act.kind](productId, act) }))
  for (const { kind, id, end, isReturned } of written)
    if (end) takeBack(kind, id)
    else if (isReturned) sendBack(id)
}

async function assertTwins(
  runHistory: (productId: string) => void,
  acts: readonly Written[],
  steps: unknown,
): Promise<void> {
  const outcome = await outcomeOf(runHistory)
  const twin = await outcomeOf((productId) => writeInOrder(productId, acts))
  // Up to a few cents may still wait to be booked.
  const isAlike = Object.entries(outcome).every(([figure, amount]) => {
    return Math.abs(Number(amount) - Number(twin[figure as keyof typeof twin])) < 0.1
  })
  assert.ok(isAlike, JSON.stringify({ outcome, twin, steps }, undefined, 1))
  assertBooksAgree()
  assertStockAgrees()
}

const KINDS = ['buy', 'buy', 'sell', 'sell', 'sell', 'receipt', 'issue', 'count'] as const

const anyAct = (kind: Kind = pick(KINDS)): Document => ({
  kind,
  day: 1 + randomBelow(14),
  quantity: kind === 'count' ? 20 + randomBelow(60) : 1 + randomBelow(kind === 'buy' ? 40 : 9),
  price: 5 + randomBelow(20),
})

const isCount = ({ kind }: Document): boolean => kind.startsWith('count')

function endOf(act: Written, acts: readonly Written[]): Written['end'] {
  const row = acts.indexOf(act)
  const isKnown = acts.some((one) => isCount(one) && !one.end && one.day > act.day && acts.indexOf(one) < row)
  return isCount(act) || isKnown ? 'there' : 'today'
}

/** Corrects, returns or undoes an earlier document. After a count, documents are only undone completely. */
function change(productId: string, act: Written, acts: readonly Written[]): void {
  const how = acts.some(isCount) ? 0 : randomBelow(3)
  if (how === 1 && act.kind === 'sell') {
    Object.assign(act, anyAct('sell'))
    updateInvoice(ctx, sales, act.id, trade(sales, productId, act))
  } else if (how === 1 && act.kind === 'buy' && act.quantity > 1) {
    sendBack(act.id)
    act.isReturned = true
  } else {
    act.end = endOf(act, acts)
    act.undoneAfter = acts.length
    takeBack(act.kind, act.id)
  }
}

it('late, corrected, returned and reversed documents lead to the same result as writing the rest in order', async () => {
  for (let history = 1; history <= HISTORIES; history++) {
    const acts: Written[] = []
    const steps: object[] = []
    const write = (productId: string, act: Document) =>
      acts.push({ ...act, id: WRITE[act.kind](productId, act) })
    const runHistory = (productId: string) => {
      write(productId, { kind: 'buy', day: 1, quantity: 100, price: 10 })
      for (let step = 1; step < STEPS; step++) {
        const standing = acts.slice(1).filter(({ end, isReturned }) => !end && !isReturned)
        const act = standing.length > 0 && randomBelow(4) === 0 ? pick(standing) : undefined
        // A second count could contradict the first about goods that were taken back in between.
        const isSettled = acts.some((one) => one.end === 'today' && isCounted(one, acts))
        if (act) change(productId, act, acts)
        else write(productId, anyAct(isSettled ? pick(['buy', 'sell']) : undefined))
        steps.push({ ...(act ?? acts.at(-1)) })
      }
    }
    await assertTwins(runHistory, acts, steps)
  }
})

const FIRST: Written = { kind: 'buy', day: 1, quantity: 100, price: 10, id: '' }

/** Random documents after the first purchase, one a day. Each count finds the expected quantity. */
function actsWithRightCounts(kinds: readonly Kind[]): Written[] {
  let held = FIRST.quantity
  return Array.from({ length: STEPS }, (_, step): Written => {
    const act = anyAct(pick(kinds))
    if (!isCount(act)) held += ['buy', 'receipt'].includes(act.kind) ? act.quantity : -act.quantity
    return { ...act, quantity: isCount(act) ? held : act.quantity, day: step + 2, id: '' }
  })
}

it('manual counts explained by late documents lead to the same result as writing all in order', async () => {
  for (let history = 1; history <= HISTORIES; history++) {
    const acts = actsWithRightCounts(['buy', 'sell', 'sell', 'receipt', 'issue', 'count by hand'])
    const mixed = [FIRST, ...acts.toSorted(() => randomBelow(3) - 1)]
    const runHistory = (productId: string) => {
      for (const act of mixed) WRITE[act.kind](productId, act)
    }
    await assertTwins(runHistory, [FIRST, ...acts], mixed)
  }
})

it('a purchase with a wrong price leaves no difference after it is undone', async () => {
  const at = (kind: Kind, day: number, quantity: number, price: number): Document => ({
    kind,
    day,
    quantity,
    price,
  })
  const waysBack: readonly [kind: Kind, takeBack: (id: string) => void][] = [
    ['buy', (id) => takeBack('buy', id)],
    ['buy', (id) => sendBack(id, 10)],
    ['receipt', (id) => takeBack('receipt', id)],
  ]
  for (const price of [1, 90, 110, 10_000])
    for (const [kind, goBack] of waysBack) {
      const outcome = await outcomeOf((productId) => {
        WRITE.buy(productId, at('buy', 1, 10, 100))
        const mistake = WRITE[kind](productId, at(kind, 2, 10, price))
        WRITE.sell(productId, at('sell', 3, 9, 150))
        goBack(mistake)
      })
      assert.deepEqual(
        outcome,
        { held: 1, cost: 100, goods: 100, profit: 450, earned: 450 },
        `${kind} at ${price}`,
      )
    }
})

it('a wrong pack size can be corrected in product, purchase and sale', async () => {
  for (const cartons of [1, 3]) {
    const outcome = await outcomeOf((productId) => {
      updateRow('products', productId, { unit: 'piece', pack_unit: 'carton', pieces_per_pack: 24 })
      const inCartons = (side: TradeSide, quantity: number, price: number) => {
        const form = trade(side, productId, { kind: 'buy', day: side === sales ? 2 : 1, quantity, price })
        return { ...form, items: form.items.map((item) => ({ ...item, unit: 'carton', is_pack: true })) }
      }
      const bought = createInvoice(ctx, purchases, inCartons(purchases, cartons, 240))
      const sold = createInvoice(ctx, sales, inCartons(sales, 1, 400))
      updateRow('products', productId, { pieces_per_pack: 12 })
      voidInvoice(ctx, purchases, bought.id, '')
      createInvoice(ctx, purchases, inCartons(purchases, cartons, 240))
      updateInvoice(ctx, sales, sold.id, inCartons(sales, 1, 400))
      const { cost } = db.get<{ cost: number }>(COST_OF_SALE, sold.id) ?? {}
      assert.equal(cost, 240, 'in the entry of the sale')
    })
    const left = cartons - 1
    assert.deepEqual(outcome, {
      held: 12 * left,
      cost: left && 20,
      goods: 240 * left,
      profit: 160,
      earned: 160,
    })
  }
})

it('a cost entered by a user stays when earlier purchases are undone', async () => {
  const outcome = await outcomeOf((productId) => {
    WRITE.buy(productId, { kind: 'buy', day: 1, quantity: 10, price: 100 })
    const mistake = WRITE.buy(productId, { kind: 'buy', day: 2, quantity: 10, price: 1 })
    updateProduct(ctx, productId, { cost_price: 120 })
    voidInvoice(ctx, purchases, mistake, '')
  })
  assert.deepEqual(outcome, { held: 10, cost: 120, goods: 1200, profit: 200, earned: 200 })
})

it('the reported profit of a product equals the ledger, even if a user changes its cost in between', async () => {
  for (let history = 1; history <= HISTORIES; history++) {
    const mixed = actsWithRightCounts(['buy', 'sell', 'sell', 'count']).toSorted(() => randomBelow(3) - 1)
    const changedAfter = randomBelow(STEPS)
    const { earned = 0, profit } = await outcomeOf((productId) => {
      WRITE.buy(productId, FIRST)
      for (const [step, act] of mixed.entries()) {
        WRITE[act.kind](productId, act)
        if (step === changedAfter) updateProduct(ctx, productId, { cost_price: 5 + randomBelow(20) })
      }
    })
    assert.ok(Math.abs(earned - profit) < 0.1, JSON.stringify({ earned, profit, changedAfter, mixed }))
  }
})
