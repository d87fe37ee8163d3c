/**
 * Random histories with late documents, reversals and counts. Their stock, work in progress, accounts and
 * profit must match those of a second workshop, in which the remaining documents were written once and in the
 * order of their dates.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { addOrder, STORE } from '../../tests/workshop.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { ensureCogsPostingAccount } from '../ledger/chart/guaranteed.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { createManualMove } from '../stock/moves/recording.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { updateInvoice } from '../trading/invoices/editing.ts'
import { voidInvoice } from '../trading/invoices/voiding.ts'
import { SIDES, type TradeSide } from '../trading/sides.ts'
import { createBom } from './bills/maintenance.ts'
import { calculateProductionOrderCosting } from './costing/orderCosting.ts'
import { recordProductionCostAllocation } from './orders/costs.ts'
import { cancelProductionOrder, closeProductionOrder } from './orders/ending.ts'
import { issueMaterialsToProduction } from './orders/issue.ts'
import { reverseMaterialIssue } from './orders/issueReversal.ts'
import { releaseProductionOrder } from './orders/lifecycle.ts'
import { receiveFinishedGoods } from './orders/receipt.ts'
import { reverseFinishedGoodsReceipt } from './orders/receiptReversal.ts'
import { returnMaterialsFromProduction } from './orders/returns.ts'
import { recordScrapAndLoss } from './orders/scrap.ts'

const HISTORIES = 25
const STEPS = 20
const ctx = ctxOf()
const { sales, purchases } = SIDES
generateFiscalYearPeriods(ctx, 'fy_2026')
addYear(2027)
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')

/** Usual purchase prices, and the components of manufactured goods. */
const BOUGHT = { board: 100, glue: 7 } as const
const MADE = { door: { board: 2, glue: 1 }, gate: { door: 2 } } as const
type Bought = keyof typeof BOUGHT
type Made = keyof typeof MADE
type Good = Bought | Made
const MATERIALS = Object.keys(BOUGHT) as Bought[]
const needsOf = (made: Made) => Object.entries(MADE[made]) as [Good, number][]
/**
 * The first two orders fill the stock, because goods sold without stock take the cost of their bill at that
 * moment.
 */
const ORDERED: readonly { made: Made; quantity: number }[] = [
  { made: 'door', quantity: 100 },
  { made: 'gate', quantity: 20 },
  { made: 'door', quantity: 10 },
  { made: 'door', quantity: 10 },
  { made: 'gate', quantity: 10 },
]
const madeBy = ({ order }: Pick<Operation, 'order'>): Made =>
  (ORDERED[order] as (typeof ORDERED)[number]).made

/** A set of products and orders that no other history uses. */
interface Workshop {
  idOf: Record<Good, string>
  orders: readonly string[]
}

interface Operation {
  kind: keyof typeof KINDS
  day: number
  good: Good
  quantity: number
  /** Factor on the usual purchase price. */
  priceFactor?: number
  /** Index in `ORDERED`, if the operation belongs to a production order. */
  order: number
}

interface WrittenOperation extends Operation {
  ids: readonly string[]
}

/** How an operation is written and undone. `write` returns the ids that are needed to undo it. */
interface Kind {
  write(shop: Workshop, act: Operation): string[] | object
  takeBack?(shop: Workshop, act: WrittenOperation): void
}

let workshops = 0
function newWorkshop(): Workshop {
  const number = ++workshops
  const named = [...MATERIALS, 'door', 'gate'].map((good) => [good, `${good}_${number}`])
  const idOf: Workshop['idOf'] = Object.fromEntries(named)
  for (const id of Object.values(idOf))
    insertRow('products', { id, company_id: COMPANY, name: id, sku: id, unit: 'piece', cost_price: 0 })
  const billOf = (made: Made) => {
    const items = needsOf(made).map(([good, quantity]) => ({ rawMaterialId: idOf[good], quantity }))
    const product = { name: idOf[made], finishedProductId: idOf[made], yieldQuantity: 1, outputUnit: 'piece' }
    return createBom(ctx, { ...product, laborCost: 10, items }).id
  }
  const bills = { door: billOf('door'), gate: billOf('gate') }
  const orders = ORDERED.map(
    ({ made, quantity }) =>
      releaseProductionOrder(ctx, addOrder(bills[made], quantity, { destinationWarehouseId: STORE }).id).id,
  )
  return { idOf, orders }
}

const TODAY = 15
/** The first day of the next fiscal year. */
const NEW_YEAR = 32
const dayOf = (day: number): string => {
  const [month, date] = day < NEW_YEAR ? ['2026-03', day] : ['2027-01', day - NEW_YEAR + 1]
  return `${month}-${String(date).padStart(2, '0')}`
}
/** A reversal cannot be dated before its original. */
const undoingDay = ({ day }: Operation): string => dayOf(Math.max(day, TODAY))
const orderOf = ({ orders }: Workshop, act: Operation): string => orders[act.order] as string

const invoice = (
  side: TradeSide,
  { idOf }: Workshop,
  { good, day, quantity, priceFactor = 1 }: Operation,
) => ({
  warehouse_id: STORE,
  invoice_date: dayOf(day),
  auto_post: true,
  items: [
    {
      product_id: idOf[good],
      quantity,
      [side.priceColumn]: good in BOUGHT ? BOUGHT[good as Bought] * priceFactor : 500,
      tax_rate: 0,
    },
  ],
})

const trade = (side: TradeSide): Kind => ({
  write: (shop, act) => [createInvoice(ctx, side, invoice(side, shop, act)).id],
  takeBack: (_shop, { ids: [id = ''] }) => void voidInvoice(ctx, side, id, ''),
})

const goodsOf = ({ idOf }: Workshop, { good, quantity, day }: Operation) => ({
  productId: idOf[good],
  quantity,
  date: dayOf(day),
})

const KINDS = {
  buy: trade(purchases),
  sell: trade(sales),
  count: {
    write(shop, act) {
      const { date, ...item } = goodsOf(shop, act)
      const document = { docType: 'COUNT', documentDate: date, sourceWarehouseId: STORE, items: [item] }
      const { id } = createDocument(ctx, document)
      postDocument(ctx, id, { allowNegativeStock: true })
      return [id]
    },
    takeBack: (_shop, { ids: [id = ''] }) => void reverseDocument(ctx, id, ''),
  },
  'count by hand': {
    write: (shop, act) =>
      createManualMove(ctx, { ...goodsOf(shop, act), type: 'ADJUSTMENT', warehouseId: STORE }),
  },
  /** Issues the components for a number of finished goods. */
  issue: {
    write(shop, act) {
      const items = needsOf(madeBy(act)).map(([good, needed]) => ({
        productId: shop.idOf[good],
        quantity: needed * act.quantity,
      }))
      issueMaterialsToProduction(ctx, orderOf(shop, act), { items, date: dayOf(act.day) })
      return items.map(({ productId }) => latestMove(productId))
    },
    takeBack(shop, act) {
      const date = undoingDay(act)
      db.transaction(() => {
        for (const stockMoveId of act.ids)
          reverseMaterialIssue(ctx, orderOf(shop, act), { stockMoveId, date })
      })
    },
  },
  'give back': {
    write: (shop, act) => returnMaterialsFromProduction(ctx, orderOf(shop, act), goodsOf(shop, act)),
  },
  scrap: { write: (shop, act) => recordScrapAndLoss(ctx, orderOf(shop, act), goodsOf(shop, act)) },
  wages: {
    write: (shop, act) =>
      recordProductionCostAllocation(ctx, orderOf(shop, act), {
        costType: 'LABOR',
        amount: 10 * act.quantity,
        date: dayOf(act.day),
      }),
  },
  receive: {
    write: (shop, act) => receiveFinishedGoods(ctx, orderOf(shop, act), goodsOf(shop, act)),
    takeBack: (shop, act) =>
      void reverseFinishedGoodsReceipt(ctx, orderOf(shop, act), { date: undoingDay(act) }),
  },
  close: { write: (shop, act) => closeProductionOrder(ctx, orderOf(shop, act), { date: dayOf(act.day) }) },
  cancel: { write: (shop, act) => cancelProductionOrder(ctx, orderOf(shop, act), { date: dayOf(act.day) }) },
} satisfies Record<string, Kind>

const latestMove = (productId: string): string =>
  db.get<{ id: string }>('SELECT id FROM stock_moves WHERE product_id = ? ORDER BY rowid DESC', productId)
    ?.id ?? ''

function write(shop: Workshop, act: Operation): WrittenOperation {
  const ids = KINDS[act.kind].write(shop, act)
  return { ...act, ids: Array.isArray(ids) ? ids : [] }
}

const belongsToOrder = ({ kind }: Operation): boolean =>
  !['buy', 'sell', 'count', 'count by hand'].includes(kind)
const belongsToSameOrder = (act: Operation) => (one: Operation) =>
  belongsToOrder(one) && one.order === act.order

const act = (kind: Operation['kind'], good: Good, quantity: number, order = 0): Operation => ({
  kind,
  day: 1,
  good,
  quantity,
  order,
})

/** Purchases for all orders, the production of the first two orders, and a first issue for the others. */
const INITIAL_OPERATIONS: readonly Operation[] = [
  ...MATERIALS.map((good) => act('buy', good, 300)),
  ...[0, 1].flatMap((order) => {
    const { made, quantity } = ORDERED[order] as (typeof ORDERED)[number]
    return [act('issue', made, quantity, order), act('receive', made, quantity, order)]
  }),
  ...[2, 3, 4].map((order) => act('issue', 'door', 3, order)),
]

const FREQUENT_KINDS = [
  'buy',
  'sell',
  'sell',
  'issue',
  'issue',
  'issue',
  'receive',
  'receive',
  'scrap',
  'give back',
] as const

/** Operations of the same production order are dated in sequence. */
function randomOperation(acts: readonly Operation[]): Operation {
  const kind = pick([...FREQUENT_KINDS, 'wages', 'close', 'count'] as const)
  const order = 2 + randomBelow(3)
  const isOfMaterial = ['scrap', 'give back'].includes(kind)
  const materials = isOfMaterial ? needsOf(madeBy({ order })).map(([good]) => good) : MATERIALS
  const good = kind === 'sell' ? pick(['door', 'door', 'gate'] as const) : pick(materials)
  const act: Operation = { kind, day: 1 + randomBelow(TODAY - 1), good, quantity: 1 + randomBelow(6), order }
  if (kind === 'buy') return { ...act, quantity: 10 + randomBelow(300), priceFactor: pick([0.5, 1, 2, 10]) }
  if (kind === 'count') return { ...act, day: TODAY + 1 + randomBelow(12), quantity: 160 + randomBelow(9) }
  const before = acts.findLast(belongsToSameOrder(act))
  return belongsToOrder(act) ? { ...act, day: Math.min(TODAY - 1, (before?.day ?? 1) + randomBelow(3)) } : act
}

/**
 * Corrects or reverses an operation. In a production order, only the last operation can be reversed, or all
 * of them by cancelling the order. Returns the remaining operations.
 */
function change(
  shop: Workshop,
  act: WrittenOperation,
  acts: readonly WrittenOperation[],
): WrittenOperation[] {
  const ofOrder = acts.filter(belongsToSameOrder(act))
  const without = (gone: readonly WrittenOperation[]) => acts.filter((one) => !gone.includes(one))
  const side = { sell: sales, buy: purchases }[act.kind as string]
  if (side && randomBelow(2)) {
    const corrected = {
      ...act,
      quantity: 1 + randomBelow(6),
      day: pick([act.day, 1 + randomBelow(TODAY - 1)]),
    }
    if (act.priceFactor) corrected.priceFactor = pick([0.5, 1, 2])
    const { id } = updateInvoice(ctx, side, act.ids[0] ?? '', invoice(side, shop, corrected))
    return acts.map((one) => (one === act ? { ...corrected, ids: [id] } : one))
  }
  if (
    belongsToOrder(act) &&
    randomBelow(3) === 0 &&
    ofOrder.every(({ kind }) => ['issue', 'give back'].includes(kind))
  ) {
    cancelProductionOrder(ctx, orderOf(shop, act), {})
    return without(ofOrder)
  }
  const { takeBack }: Kind = KINDS[act.kind]
  if (!takeBack || (belongsToOrder(act) && ofOrder.at(-1) !== act))
    throw new Refusal('Later operations depend on it.')
  takeBack(shop, act)
  return without([act])
}

const FIGURES = `SELECT TOTAL(IIF(code LIKE '123%', amount, 0)) AS goods,
  TOTAL(IIF(code = '1250', amount, 0)) AS inProgress,
  TOTAL(IIF(type IN ('REVENUE', 'EXPENSE'), -amount, 0)) AS profit,
  TOTAL(IIF(code LIKE '123%' AND date < '2027', amount, 0)) AS goodsOfFirstYear,
  TOTAL(IIF(type IN ('REVENUE', 'EXPENSE') AND date < '2027', -amount, 0)) AS profitOfFirstYear
  FROM (SELECT account.code, account.type, date, debit - credit AS amount FROM journal_lines
    JOIN journal_entries entry ON entry.id = entry_id JOIN accounts account ON account.id = account_id)`

/** Cost of sales of a product: its stock moves and their later cost changes. */
const COST_OF_SALES = `SELECT TOTAL(cost) AS cost FROM (
  SELECT -stock_change * unit_cost AS cost FROM stock_moves WHERE product_id = ? AND reference_type LIKE 'SALES%'
  UNION ALL SELECT amount FROM sale_cost_changes WHERE product_id = ?)`

/** Runs operations in a new workshop and returns the resulting stock, costs and changes of accounts. */
function outcomeOf(runOperations: (shop: Workshop) => void): Record<string, number> {
  const shop = newWorkshop()
  const before = db.get<Record<string, number>>(FIGURES) ?? {}
  runOperations(shop)
  const after = db.get<Record<string, number>>(FIGURES) ?? {}
  const accountChanges = Object.keys(after).map((name) => [
    name,
    round((after[name] ?? 0) - (before[name] ?? 0)),
  ])
  const stockFigures = Object.entries(shop.idOf).flatMap(([good, id]) => {
    const { held = 0, cost = 0 } =
      db.get<Record<string, number>>(
        'SELECT stock_quantity AS held, cost_price AS cost FROM products WHERE id = ?',
        id,
      ) ?? {}
    return [
      [good, held],
      [`cost of ${good}`, held && round(cost, 4)],
      [`cost of sold ${good}`, db.get<{ cost: number }>(COST_OF_SALES, id, id)?.cost ?? 0],
    ]
  })
  const orders = shop.orders.flatMap((id, order) => {
    const costing = calculateProductionOrderCosting(COMPANY, id)
    // The second workshop never started this order.
    if (costing.status === 'CANCELLED') return []
    return SHOWN_OF_ORDER.map((name) => [`${name} of order ${order}`, costing[name]])
  })
  return Object.fromEntries([...accountChanges, ...stockFigures, ...orders])
}

/** Figures shown in the costing tab and in the production reports. */
const SHOWN_OF_ORDER = [
  'actualDirectMaterialCost',
  'actualScrapCost',
  'totalActualProductionCost',
  'wipValue',
  'lostCost',
  'costPerGoodFinishedUnit',
] as const

function assertTwins(
  outcome: Record<string, number>,
  twin: Record<string, number>,
  history: readonly object[],
): void {
  // A few cents may still wait to be booked.
  const isAlike = Object.entries(outcome).every(
    ([name, figure]) => Math.abs(figure - (twin[name] ?? 0)) < 0.1,
  )
  const log = history.map((act) => JSON.stringify(act)).join('\n')
  assert.ok(isAlike, `${JSON.stringify(outcome)}\n${JSON.stringify(twin)}\n${log}`)
  assertBooksAgree()
  assertStockAgrees()
}

const inOrder = (acts: readonly Operation[]) => (shop: Workshop) => {
  for (const act of acts.toSorted((one, other) => one.day - other.day)) write(shop, act)
}

it('late documents, counts, corrections and reversals give the same result as documents written in sequence', () => {
  const done = new Set<string>()
  for (let history = 1; history <= HISTORIES; history++) {
    let acts: WrittenOperation[] = []
    const operations: object[] = []
    const outcome = outcomeOf((shop) => {
      acts = INITIAL_OPERATIONS.map((act) => write(shop, act))
      for (let step = 1; step <= STEPS; step++) {
        const back = randomBelow(4) === 0 ? pick(acts) : undefined
        if (back && acts.indexOf(back) < INITIAL_OPERATIONS.length) continue
        try {
          if (back) acts = change(shop, back, acts)
          else acts.push(write(shop, randomOperation(acts)))
        } catch (error) {
          if (!(error instanceof Refusal)) throw error
          continue
        }
        done.add(back ? `${back.kind} taken back` : (acts.at(-1)?.kind ?? ''))
        operations.push({ ...(back ?? acts.at(-1)), ...(back && { isTakenBack: true }) })
      }
    })
    assertTwins(outcome, outcomeOf(inOrder(acts)), operations)
  }
  assert.ok(done.size >= 14, [...done].join())
})

it('counts by hand give the same result if late documents and movements explain them', () => {
  for (let history = 1; history <= HISTORIES; history++) {
    const acts: Operation[] = [...INITIAL_OPERATIONS]
    const twin = outcomeOf((shop) => {
      for (const act of INITIAL_OPERATIONS) write(shop, act)
      for (let day = 2; day < TODAY; day++) {
        const act = { ...randomOperation([]), day }
        if (act.kind === 'count') {
          Object.assign(act, { kind: 'count by hand', good: pick([...MATERIALS, 'door', 'gate']) })
          act.quantity = heldOf(shop, act)
        }
        try {
          acts.push(write(shop, act))
        } catch (error) {
          if (!(error instanceof Refusal)) throw error
        }
      }
    })
    const mixed = shuffle(acts.slice(INITIAL_OPERATIONS.length))
    const outcome = outcomeOf((shop) => {
      for (const act of [...INITIAL_OPERATIONS, ...mixed]) write(shop, act)
    })
    assertTwins(outcome, twin, mixed)
  }
})

it('purchases corrected after New Year reach orders that ended short or were cancelled since', () => {
  for (let history = 1; history <= HISTORIES; history++) {
    const orders = [2, 3, 4].flatMap(endingNextYear)
    const bought = MATERIALS.map(
      (good): Operation => ({
        ...act('buy', good, 100),
        day: 2 + randomBelow(TODAY - 2),
        priceFactor: pick([0.5, 2]),
      }),
    )
    const outcome = outcomeOf((shop) => {
      for (const act of [...INITIAL_OPERATIONS, ...orders]) write(shop, act)
      for (const act of bought) {
        const { ids } = write(shop, { ...act, priceFactor: 10 })
        updateInvoice(ctx, purchases, ids[0] ?? '', invoice(purchases, shop, act))
      }
    })
    assertTwins(outcome, outcomeOf(inOrder([...INITIAL_OPERATIONS, ...bought, ...orders])), [
      ...bought,
      ...orders,
    ])
  }
})

/** Materials issued to an order in March, and how the order ended in January. */
function endingNextYear(order: number): Operation[] {
  const [[material]] = needsOf(madeBy({ order })) as [[Good, number]]
  const at = (day: number, kind: Operation['kind'], quantity = 1, good: Good = material): Operation => ({
    ...act(kind, good, quantity, order),
    day,
  })
  return [
    at(TODAY, 'issue', 1 + randomBelow(6)),
    ...pick([
      [at(NEW_YEAR, 'receive', 2), at(NEW_YEAR, 'close')],
      [at(TODAY, 'receive', 2), at(NEW_YEAR, 'close')],
      [at(NEW_YEAR, 'scrap'), at(NEW_YEAR, 'cancel')],
      [at(TODAY, 'give back'), at(NEW_YEAR, 'cancel')],
    ]),
  ]
}

it('a count by hand of a manufactured product causes no gain, even if its bill now gives another cost', () => {
  const { profit } = outcomeOf((shop) => {
    for (const one of INITIAL_OPERATIONS.slice(0, MATERIALS.length)) write(shop, one)
    // A request runs in one transaction.
    db.transaction(() => write(shop, act('count by hand', 'gate', 2)))
  })
  assert.equal(profit, 0)
})

it('a late purchase raises the cost of unsold finished goods, but not the cost of sales', () => {
  const outcome = outcomeOf((shop) => {
    for (const one of INITIAL_OPERATIONS) write(shop, one)
    write(shop, { ...act('issue', 'door', 2, 2), day: 6 })
    write(shop, { ...act('receive', 'door', 2, 2), day: 7 })
    write(shop, { ...act('buy', 'board', 200), day: 2, priceFactor: 10 })
  })
  assert.equal(outcome['cost of sold door'], 0)
})

it('late movements that are reversed leave the counted quantity unchanged', () => {
  const counted = (['board', 'glue', 'door'] as const).map(
    (good): Operation => ({ kind: 'count', day: TODAY - 1, good, quantity: 50, order: 0 }),
  )
  const outcome = outcomeOf((shop) => {
    for (const act of [...INITIAL_OPERATIONS, ...counted]) write(shop, act)
    for (const kind of ['issue', 'receive'] as const) {
      const late = write(shop, { kind, day: 5, good: 'door', quantity: 2, order: 2 })
      KINDS[kind].takeBack(shop, late)
    }
  })
  assertTwins(outcome, outcomeOf(inOrder([...INITIAL_OPERATIONS, ...counted])), counted)
})

it('a corrected sale that had emptied the stock keeps its unit cost, regardless of the current bill', () => {
  const shop = newWorkshop()
  for (const act of INITIAL_OPERATIONS) write(shop, act)
  const all: Operation = { ...act('sell', 'door', heldOf(shop, act('sell', 'door', 0))), day: 3 }
  const { ids } = write(shop, all)
  write(shop, { ...act('buy', 'board', 300), day: 5, priceFactor: 10 })
  updateInvoice(ctx, sales, ids[0] ?? '', invoice(sales, shop, { ...all, quantity: 5 }))
  const booked = db.get(
    `SELECT TOTAL(debit - credit) AS cost FROM journal_lines JOIN journal_entries entry ON entry.id = entry_id
     WHERE reference_id = ? AND reference_type = 'SALES' AND status = 'POSTED' AND account_id = ?`,
    ids[0],
    ensureCogsPostingAccount(COMPANY).id,
  )
  assert.deepEqual(booked, { cost: 5 * 217 })
  assertBooksAgree()
})

const heldOf = ({ idOf }: Workshop, { good }: Operation): number =>
  db.get<{ held: number }>('SELECT stock_quantity AS held FROM products WHERE id = ?', idOf[good])?.held ?? 0

/** Shuffles the operations, but keeps the sequence within each production order. */
function shuffle(acts: readonly Operation[]): Operation[] {
  const ofOrders = Map.groupBy(acts.filter(belongsToOrder), ({ order }) => order)
  return acts
    .toSorted(() => randomBelow(3) - 1)
    .map((act) => (belongsToOrder(act) && ofOrders.get(act.order)?.shift()) || act)
}
