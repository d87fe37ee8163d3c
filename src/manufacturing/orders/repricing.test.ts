/** The correction of a purchase also corrects the cost of production that used its materials. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addEntry, addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, TODAY } from '../../../tests/harness.ts'
import { addOrder, STORE } from '../../../tests/workshop.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { replaceCompanyDatabase } from '../../db/exchange.ts'
import { v186 } from '../../db/migrations/186_ends_of_orders.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { getAccountByCode } from '../../ledger/chart/accounts.ts'
import { fiscalYears } from '../../ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { computeAccountMovementsMapForFy } from '../../ledger/fiscal/maps.ts'
import { agreementOf } from '../../stock/agreement.ts'
import { createInvoice } from '../../trading/invoices/creation.ts'
import { updateInvoice } from '../../trading/invoices/editing.ts'
import { voidInvoice } from '../../trading/invoices/voiding.ts'
import { createReturn } from '../../trading/returns/creation.ts'
import { SIDES } from '../../trading/sides.ts'
import { createBom } from '../bills/maintenance.ts'
import { keepEarlierPrices } from './earlierIssues.ts'
import { cancelProductionOrder, closeProductionOrder } from './ending.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { reverseMaterialIssue } from './issueReversal.ts'
import { releaseProductionOrder } from './lifecycle.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { recordScrapAndLoss } from './scrap.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, 'fy_2026')
addYear(2027)

const balances = () =>
  Object.fromEntries(
    db
      .all<{ code: string; balance: number }>(
        "SELECT code, balance FROM accounts WHERE is_posting AND (code LIKE '123%' OR code IN ('1250', '311006', '5030'))",
      )
      .map(({ code, balance }) => [code, balance]),
  )

let workshops = 0

/** Buys 20 boards at 10,000 by mistake and issues 10 of them to an order for ten doors. */
function buyAndIssueBoards({ day = '2026-03-05', unitCost }: { day?: string; unitCost?: number } = {}) {
  const [board, door] = ['board', 'door'].map((name) => `${name}_${++workshops}`) as [string, string]
  for (const id of [board, door])
    insertRow('products', { id, company_id: COMPANY, name: id, sku: id, unit: 'piece', cost_price: 0 })
  const items = [{ rawMaterialId: board, quantity: 1 }]
  const bomId = createBom(ctx, {
    name: door,
    finishedProductId: door,
    yieldQuantity: 1,
    outputUnit: 'piece',
    items,
  }).id
  const before = balances()
  const purchase = (unit_cost: number) => ({
    warehouse_id: STORE,
    invoice_date: day,
    auto_post: true,
    items: [{ product_id: board, quantity: 20, unit_cost, tax_rate: 0 }],
  })
  const sale = { warehouse_id: STORE, invoice_date: day, auto_post: true }
  const mistake = createInvoice(ctx, SIDES.purchases, purchase(10_000)).id
  const orderId = releaseProductionOrder(ctx, addOrder(bomId, 10, { destinationWarehouseId: STORE }).id).id
  issueMaterialsToProduction(ctx, orderId, {
    items: [{ productId: board, quantity: 10, unitCost }],
    date: day,
  })
  return {
    board,
    orderId,
    /** Sells doors and returns a function that creates a sales return for some of them. */
    sell(quantity: number) {
      const items = [{ product_id: door, quantity, unit_price: 0, tax_rate: 0 }]
      const { id, lines } = createInvoice(ctx, SIDES.sales, { ...sale, items })
      return (loose_quantity: number) =>
        createReturn(ctx, SIDES.sales, {
          original_invoice_id: id,
          return_date: TODAY,
          post_now: true,
          lines: [{ original_line_id: lines[0]?.id, loose_quantity }],
        })
    },
    receive: (quantity: number, date = day) => receiveFinishedGoods(ctx, orderId, { quantity, date }),
    correct: () => updateInvoice(ctx, SIDES.purchases, mistake, purchase(100)),
    voidAndReplace() {
      voidInvoice(ctx, SIDES.purchases, mistake, '')
      createInvoice(ctx, SIDES.purchases, purchase(100))
    },
    /** Changes of the account balances by account code, followed by the cost of a door in each year. */
    outcome() {
      assertBooksAgree()
      assertStockAgrees()
      const now = balances()
      const grown = Object.keys(now).map((code) => [code, round((now[code] ?? 0) - (before[code] ?? 0))])
      const costs = db.all<{ cost: number }>(
        'SELECT cost_price AS cost FROM product_costs WHERE product_id = ? ORDER BY fiscal_year_id',
        door,
      )
      return [Object.fromEntries(grown.filter(([, amount]) => amount)), ...costs.map(({ cost }) => cost)]
    },
  }
}

it('a purchase price corrected on the same day causes no gain', () => {
  settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
  for (const correction of ['correct', 'voidAndReplace'] as const) {
    const shop = buyAndIssueBoards()
    shop.receive(5)
    assert.deepEqual(shop.outcome(), [{ 123000: 150_000, 1250: 50_000 }, 10_000])
    shop[correction]()
    assert.deepEqual(shop.outcome(), [{ 123000: 1500, 1250: 500 }, 100], correction)
    shop.receive(5)
    assert.deepEqual(shop.outcome(), [{ 123000: 2000 }, 100], correction)
  }
})

it('a price correction reaches materials issued on the day of the purchase', () => {
  const shop = buyAndIssueBoards()
  shop.correct()
  const other = { warehouse_id: STORE, invoice_date: '2026-03-05', auto_post: true }
  const items = (unit_cost: number) => [{ product_id: shop.board, quantity: 10, unit_cost, tax_rate: 0 }]
  const { id } = createInvoice(ctx, SIDES.purchases, { ...other, items: items(100) })
  issueMaterialsToProduction(ctx, shop.orderId, {
    items: [{ productId: shop.board, quantity: 10 }],
    date: '2026-03-05',
  })
  updateInvoice(ctx, SIDES.purchases, id, { ...other, items: items(300) })
  assert.deepEqual(shop.outcome()[0], { 123000: 2000, 1250: 3000 })
})

it('stock released by a corrected sale does not change the cost of earlier production', () => {
  const shop = buyAndIssueBoards()
  shop.correct()
  const terms = (day: string) => ({ warehouse_id: STORE, invoice_date: day, auto_post: true })
  const items = (quantity: number, price = 0) => [
    { product_id: shop.board, quantity, unit_price: price, unit_cost: price, tax_rate: 0 },
  ]
  issueMaterialsToProduction(ctx, shop.orderId, {
    items: [{ productId: shop.board, quantity: 15 }],
    date: '2026-03-06',
  })
  const sale = createInvoice(ctx, SIDES.sales, { ...terms('2026-03-07'), items: items(3) })
  updateInvoice(ctx, SIDES.sales, sale.id, { ...terms('2026-03-07'), items: items(2) })
  createInvoice(ctx, SIDES.purchases, { ...terms('2026-03-08'), items: items(7, 300) })
  // 10 more at 100, and 5 of the later ones at 300.
  assert.equal(shop.outcome()[0]?.[1250], 1000 + 1000 + 1500)
})

it('goods returned by customers take the corrected cost, not the cost at the time of sale', () => {
  const shop = buyAndIssueBoards()
  shop.receive(10)
  const returnDoors = shop.sell(10)
  shop.correct()
  returnDoors(4)
  assert.equal(shop.outcome()[1], 100)
})

it('surplus scrap takes no more of a price difference than of the original cost', () => {
  const shop = buyAndIssueBoards()
  shop.receive(8)
  recordScrapAndLoss(ctx, shop.orderId, { productId: shop.board, quantity: 5, date: '2026-03-05' })
  shop.correct()
  assert.deepEqual(shop.outcome(), [{ 123000: 1800 }, 100])
})

it('a correction changes costs computed by an earlier version in proportion', () => {
  const shop = buyAndIssueBoards()
  shop.receive(4)
  // The earlier version charged the doors less for their boards.
  db.run(
    'UPDATE production_finished_goods_receipts SET total_cost = 28000 WHERE production_order_id = ?',
    shop.orderId,
  )
  db.run("UPDATE stock_moves SET unit_cost = 7000 WHERE reference_id = ? AND type = 'IN'", shop.orderId)
  db.run('UPDATE production_orders SET wip_cost = 72000 WHERE id = ?', shop.orderId)
  shop.correct()
  const receipt = db.get(
    'SELECT total_cost FROM production_finished_goods_receipts WHERE production_order_id = ?',
    shop.orderId,
  )
  assert.deepEqual(receipt, { total_cost: 280 })
  // The earlier version did not store whether a unit cost was entered by hand.
  const early = buyAndIssueBoards({ unitCost: 70 })
  db.run('UPDATE stock_moves SET is_cost_said = NULL WHERE reference_id = ?', early.orderId)
  keepEarlierPrices()
  early.correct()
  early.receive(10)
  assert.equal(early.outcome()[1], 70)
})

it('a unit cost entered by hand for an issue survives a correction', () => {
  const shop = buyAndIssueBoards({ unitCost: 70 })
  shop.correct()
  shop.receive(10)
  assert.equal(shop.outcome()[1], 70)
})

it('a correction keeps the production costs of a closed month and books the difference as a gain', () => {
  const shop = buyAndIssueBoards({ day: '2026-02-10' })
  shop.receive(5)
  const close = "UPDATE accounting_periods SET status = ? WHERE company_id = ? AND start_date = '2026-02-01'"
  db.run(close, 'CLOSED', COMPANY)
  shop.correct()
  assert.deepEqual(shop.outcome(), [{ 123000: 51_000, 1250: 50_000, 311006: -99_000 }, 10_000])
  db.run(close, 'OPEN', COMPANY)
})

it('a correction reaches goods received before and after New Year', () => {
  const shop = buyAndIssueBoards({ day: '2026-12-20' })
  shop.receive(5)
  shop.receive(5, '2027-01-05')
  assert.deepEqual(shop.outcome(), [{ 123000: 200_000 }, 10_000, 10_000])
  shop.correct()
  assert.deepEqual(shop.outcome(), [{ 123000: 2000 }, 100, 100])
  for (const year of fiscalYears(COMPANY)) {
    const moved = computeAccountMovementsMapForFy(COMPANY, year)
    const { debit = 0, credit = 0 } = moved.get(getAccountByCode(COMPANY, '123000')?.id ?? '') ?? {}
    assert.ok(agreementOf({ companyId: COMPANY, yearId: year.id }, debit - credit).agrees, year.name)
  }
})

it('an unrelated correction after an upgrade causes no loss for issues priced by the earlier version', () => {
  const shop = buyAndIssueBoards()
  shop.correct()
  const purchase = (unit_cost: number) => ({
    warehouse_id: STORE,
    invoice_date: '2026-03-04',
    auto_post: true,
    items: [{ product_id: shop.board, quantity: 10, unit_cost, tax_rate: 0 }],
  })
  const late = createInvoice(ctx, SIDES.purchases, purchase(400))
  // The earlier version left the issue at 100 and put the whole difference on the remaining stock.
  db.run(
    `UPDATE stock_moves SET unit_cost = 100, is_cost_said = NULL WHERE reference_id = ? AND type = 'OUT'`,
    shop.orderId,
  )
  db.run('UPDATE product_costs SET cost_price = 250 WHERE product_id = ?', shop.board)
  // As after restoring a backup of that version.
  replaceCompanyDatabase(() => {}, { keepsSessions: true })
  const [before] = shop.outcome()
  voidInvoice(ctx, SIDES.purchases, createInvoice(ctx, SIDES.purchases, purchase(1)).id, '')
  assert.deepEqual(shop.outcome()[0], before)
  voidInvoice(ctx, SIDES.purchases, late.id, '')
  const left = db.get('SELECT cost_price FROM product_costs WHERE product_id = ?', shop.board)
  assert.deepEqual(left, { cost_price: 100 })
})

it('materials issued in December and returned in January take the corrected cost', () => {
  const shop = buyAndIssueBoards({ day: '2026-12-20' })
  reverseMaterialIssue(ctx, shop.orderId, { productId: shop.board, date: '2027-01-05' })
  shop.correct()
  assert.deepEqual(shop.outcome()[0], { 123000: 2000 })
})

it('a correction changes the loss of an order in the year in which it was lost', () => {
  const expenses = () =>
    ['fy_2026', 'fy_2027'].map(
      (year) =>
        db.get<{ amount: number }>(
          `SELECT ROUND(TOTAL(debit - credit), 2) AS amount FROM journal_lines
           JOIN journal_entries entry ON entry.id = entry_id JOIN accounts account ON account.id = account_id
           WHERE account.type = 'EXPENSE' AND fiscal_year_id = ?`,
          year,
        )?.amount ?? 0,
    )
  const date = '2027-01-10'
  const endings: [string, (shop: ReturnType<typeof buyAndIssueBoards>) => unknown, loss: number][] = [
    [
      'ended short',
      ({ orderId, receive }) => {
        receive(6)
        closeProductionOrder(ctx, orderId, { date })
      },
      400,
    ],
    [
      'scrapped',
      ({ orderId, board }) => recordScrapAndLoss(ctx, orderId, { productId: board, quantity: 3, date }),
      300,
    ],
    ['cancelled', ({ orderId }) => cancelProductionOrder(ctx, orderId, { date }), 0],
  ]
  for (const [how, end, loss] of endings) {
    const [ofFirstYear, ofNextYear = 0] = expenses()
    const shop = buyAndIssueBoards({ day: '2026-12-20' })
    end(shop)
    // Earlier versions did not store the day on which an order ended.
    updateRow('production_orders', shop.orderId, { ended_on: null })
    v186.up(db.getDatabase())
    shop.correct()
    assert.deepEqual(expenses(), [ofFirstYear, ofNextYear + loss], how)
    shop.outcome()
  }
})

it('a correction keeps the production costs of a year whose balances were carried forward', () => {
  const shop = buyAndIssueBoards({ day: '2026-12-20' })
  addEntry('2027-01-01', { reference_type: 'OPENING' })
  shop.correct()
  assert.deepEqual(shop.outcome()[0], { 123000: 1000, 1250: 100_000, 311006: -99_000 })
  db.run("DELETE FROM journal_entries WHERE reference_type = 'OPENING'")
})

it('a correction causes no gain if manufacturing is kept out of the ledger', () => {
  settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'false', 'manufacturing')
  const shop = buyAndIssueBoards()
  shop.receive(5)
  shop.correct()
  assert.deepEqual(shop.outcome(), [{ 123000: 2000 }, 100])
})
