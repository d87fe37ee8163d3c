/**
 * Corrects purchases and returns after their goods were sold, and checks that the result is the same as if they had
 * been entered correctly at once.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { RequestData } from '../http/requestFields.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { heldOn } from '../stock/days.ts'
import { getProductLedger } from '../stock/moves/ledger.ts'
import { createManualMove } from '../stock/moves/recording.ts'
import { getProduct } from '../stock/products/products.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { getInvoice } from './invoices/reading.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { replaceReturn } from './returns/replacing.ts'
import { SIDES } from './sides.ts'
import { createPayment, getPayment } from './vouchers/vouchers.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
const warehouse_id = createWarehouse(ctx, { name: 'المخزن' }).id
insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })
for (const id of ['sup', 'carrier']) insertRow('suppliers', { id, company_id: COMPANY, code: id, name: id })

const balances = () =>
  new Map(
    db
      .all<{ code: string; balance: number }>('SELECT code, balance FROM accounts')
      .map(({ code, balance }) => [code, balance]),
  )

const trade = { warehouse_id, invoice_date: '2026-02-10', auto_post: true }
let products = 0

/** Carries out a history with a new product. Returns its quantity and cost, and the changes of all account balances. */
function outcomeOf(history: (product_id: string) => void) {
  const productId = `prd_${++products}`
  insertRow('products', { id: productId, company_id: COMPANY, name: productId, cost_price: 10 })
  const before = balances()
  history(productId)
  assertBooksAgree()
  assertStockAgrees()
  const { stock_quantity, cost_price } = getProduct(COMPANY, productId) ?? {}
  const moved = [...balances()].map(([code, now]) => [code, round(now - (before.get(code) ?? 0))] as const)
  return { stock_quantity, cost_price, moved: moved.filter(([, amount]) => amount !== 0) }
}

it('a wrong purchase can be corrected after its goods were sold', () => {
  const purchase = (
    product_id: string,
    { quantity = 10, unit_cost = 10, ...more }: RequestData,
  ): RequestData => ({
    ...trade,
    supplier_id: 'sup',
    ...more,
    items: [{ product_id, quantity, unit_cost, tax_rate: 14 }],
  })
  const sell = (product_id: string) =>
    createInvoice(ctx, sales, { ...trade, items: [{ product_id, quantity: 9, unit_price: 30 }] })
  const twin = outcomeOf((id) => {
    createInvoice(ctx, purchases, purchase(id, {}))
    sell(id)
  })
  for (const wrong of [{ unit_cost: 100 }, { quantity: 12 }, { freight_amount: 7 }, { supplier_id: '' }]) {
    const corrected = outcomeOf((id) => {
      const typed = createInvoice(ctx, purchases, purchase(id, wrong))
      sell(id)
      assert.throws(() => voidInvoice(ctx, purchases, typed.id, ''), /فاستخدم «تصحيح»/)
      const right = updateInvoice(ctx, purchases, typed.id, purchase(id, { freight_amount: 0 }))
      assert.match(getInvoice(COMPANY, purchases, typed.id)?.notes ?? '', new RegExp(right.invoice_number))
    })
    assert.deepEqual(corrected, twin, JSON.stringify(wrong))
  }
  outcomeOf((id) => {
    const typed = createInvoice(ctx, purchases, purchase(id, {}))
    sell(id)
    const correct = (more: RequestData) => updateInvoice(ctx, purchases, typed.id, purchase(id, more))
    assert.throws(() => correct({ quantity: 8 }), /غير كافٍ/)
    assert.equal(correct({ notes: 'تسلمها أحمد' }).id, typed.id, 'unchanged amounts keep the invoice')
  })
})

it('the stock card shows no balance that never existed after corrections', async () => {
  const ids = ['line_1', 'line_2', 'line_3']
  for (const id of [...ids, 'added']) insertRow('products', { id, company_id: COMPANY, name: id })
  const form = (quantity: number, productIds = ids) => ({
    ...trade,
    items: productIds.map((product_id) => ({ product_id, quantity, unit_cost: 10, unit_price: 10 })),
  })
  const bought = createInvoice(ctx, purchases, form(10))
  const sold = createInvoice(ctx, sales, form(6))
  const right = updateInvoice(ctx, purchases, bought.id, form(20, [...ids, 'added']))
  updateInvoice(ctx, purchases, right.id, form(12, [...ids, 'added']))
  updateInvoice(ctx, sales, sold.id, form(7))
  const cardOf = async (productId: string) =>
    (await getProductLedger(COMPANY, productId)).movements.map((row) => row.running_balance)
  for (const id of ids) assert.deepEqual(await cardOf(id), [10, 0, 20, 0, 12, 6, 5], id)
  assert.deepEqual(await cardOf('added'), [20, 0, 12])
})

it('payments of a purchase move to the invoice that replaces it', () => {
  const items = (unit_cost: number) => [{ description: 'نقل', quantity: 1, unit_cost, tax_rate: 0 }]
  const buy = (unit_cost: number) =>
    createInvoice(ctx, purchases, { ...trade, supplier_id: 'carrier', items: items(unit_cost) })
  const [first, second] = [buy(100), buy(50)]
  const voucher = createPayment(ctx, {
    type: 'SUPPLIER_PAYMENT',
    party_id: 'carrier',
    amount: 120,
    date: '2026-02-11',
    invoice_id: first.id,
  })
  const right = updateInvoice(ctx, purchases, first.id, { items: items(130) })
  assert.partialDeepStrictEqual(right, { status: 'POSTED', paid_amount: 100, remaining_amount: 30 })
  assert.deepEqual(
    getPayment(COMPANY, voucher.id)?.paid_invoices.map((paid) => [paid.invoice_id, paid.allocated_amount]),
    [
      [right.id, 100],
      [second.id, 20],
    ],
  )
  assert.throws(() => updateInvoice(ctx, purchases, right.id, { items: items(90) }), /سندات الصرف/)
  assert.equal(updateInvoice(ctx, purchases, right.id, { items: items(100) }).status, 'PAID')
  assertBooksAgree()
})

it('too large a return of a sale can be corrected after one piece was sold again', () => {
  const sell = (product_id: string, quantity: number) =>
    createInvoice(ctx, sales, {
      ...trade,
      customer_id: 'cust',
      items: [{ product_id, quantity, unit_price: 30 }],
    })
  const begin = (product_id: string) => {
    const items = [{ product_id, quantity: 10, unit_cost: 10 }]
    createInvoice(ctx, purchases, { ...trade, items })
    return sell(product_id, 10)
  }
  const back = ({ id, lines }: ReturnType<typeof sell>, quantity: number): RequestData => ({
    original_invoice_id: id,
    return_date: '2026-02-12',
    post_now: true,
    refund_method: 'CASH',
    lines: [{ original_line_id: lines[0]?.id, quantity }],
  })
  const twin = outcomeOf((id) => {
    createReturn(ctx, sales, back(begin(id), 1))
    sell(id, 1)
  })
  const corrected = outcomeOf((id) => {
    const sold = begin(id)
    const typed = createReturn(ctx, sales, back(sold, 10))
    sell(id, 1)
    assert.throws(() => cancelReturn(ctx, sales, typed.id, ''), /غير كافٍ.*فاستخدم «تصحيح»/)
    assert.throws(() => createReturn(ctx, sales, back(sold, 1)), /تتجاوز/)
    assert.throws(() => replaceReturn(ctx, sales, typed.id, back(sold, 11)), /تتجاوز/)
    assert.throws(() => replaceReturn(ctx, sales, typed.id, { ...back(sold, 1), post_now: false }), /ينقص: 1/)
    assert.equal(replaceReturn(ctx, sales, typed.id, back(sold, 1)).status, 'POSTED')
  })
  assert.deepEqual(corrected, twin)
})

it('too large a return to a supplier can be corrected while nothing is in stock', () => {
  const begin = (product_id: string) =>
    createInvoice(ctx, purchases, { ...trade, items: [{ product_id, quantity: 10, unit_cost: 10 }] })
  const back = ({ id, lines }: ReturnType<typeof begin>, quantity: number): RequestData => ({
    original_invoice_id: id,
    return_date: '2026-02-12',
    post_now: true,
    refund_method: 'CASH',
    lines: [{ original_line_id: lines[0]?.id, quantity }],
  })
  const twin = outcomeOf((id) => createReturn(ctx, purchases, back(begin(id), 1)))
  const corrected = outcomeOf((id) => {
    const bought = begin(id)
    const typed = createReturn(ctx, purchases, back(bought, 10))
    replaceReturn(ctx, purchases, typed.id, back(bought, 1))
  })
  assert.deepEqual(corrected, twin)
})

it('a document with a wrong date disappears from the months in between, unless they were closed or counted', () => {
  const [wrongDay, rightDay, between] = ['2026-01-20', '2026-03-10', '2026-02-28']
  const ledgerOn = (date: string) =>
    db.all(
      `SELECT account_id, ROUND(TOTAL(debit - credit), 2) AS balance FROM journal_lines JOIN journal_entries entry ON entry.id = entry_id
       WHERE date <= ? GROUP BY account_id HAVING balance <> 0 ORDER BY account_id`,
      date,
    )
  const buy = (product_id: string, invoice_date: string) => ({
    ...trade,
    invoice_date,
    supplier_id: 'sup',
    items: [{ product_id, quantity: 10, unit_cost: 10, unit_price: 15 }],
  })
  const back = ({ id, lines }: ReturnType<typeof createInvoice>, return_date: string): RequestData => ({
    original_invoice_id: id,
    return_date,
    post_now: true,
    refund_method: 'CASH',
    lines: [{ original_line_id: lines[0]?.id, quantity: 4 }],
  })
  const begin = (product_id: string, side = purchases) => {
    const bought = createInvoice(ctx, purchases, buy(product_id, '2026-01-10'))
    return side === purchases ? bought : createInvoice(ctx, sales, buy(product_id, '2026-01-12'))
  }
  /** For each kind of document, a function that writes it on the wrong day and one that corrects the day. */
  const documents = {
    purchase(product_id: string) {
      begin(product_id)
      const write = () => createInvoice(ctx, purchases, buy(product_id, wrongDay)).id
      return [write, (id: string) => updateInvoice(ctx, purchases, id, buy(product_id, rightDay))] as const
    },
    'return to a supplier': (product_id: string) => returned(product_id, purchases),
    'return of a customer': (product_id: string) => returned(product_id, sales),
  }
  const returned = (product_id: string, side: typeof purchases) => {
    const invoice = begin(product_id, side)
    const write = () => createReturn(ctx, side, back(invoice, wrongDay)).id
    return [write, (id: string) => replaceReturn(ctx, side, id, back(invoice, rightDay))] as const
  }
  const isFebruary = "start_date <= '2026-02-10' AND end_date >= '2026-02-10'"
  for (const [name, prepare] of Object.entries(documents))
    for (const confirmedBy of ['nothing', 'a count', 'a closed month'])
      outcomeOf((id) => {
        const [write, correctDay] = prepare(id)
        const booksOn = () => ({
          ledger: ledgerOn(between),
          held: heldOn(COMPANY, id, warehouse_id, between),
        })
        const before = booksOn()
        const wrong = write()
        const after = booksOn()
        assert.notDeepEqual(after, before)
        const quantity = after.held
        const count = { type: 'ADJUSTMENT', productId: id, warehouseId: warehouse_id, quantity }
        if (confirmedBy === 'a count') createManualMove(ctx, { ...count, date: '2026-02-20' })
        if (confirmedBy === 'a closed month')
          db.run(`UPDATE accounting_periods SET status = 'CLOSED' WHERE ${isFebruary}`)
        correctDay(wrong)
        assert.deepEqual(
          booksOn(),
          confirmedBy === 'nothing' ? before : after,
          `${name}, confirmed by ${confirmedBy}`,
        )
        db.run(`UPDATE accounting_periods SET status = 'OPEN' WHERE ${isFebruary}`)
      })
})

it('a purchase entered in the wrong year disappears from it, unless it was counted there', () => {
  addYear(2025)
  const days = [
    { wrong: '2025-02-10', right: '2026-02-10', later: '2025-06-30' },
    { wrong: '2026-02-10', right: '2025-12-10', later: '2026-02-28' },
  ]
  for (const { wrong, right, later } of days)
    for (const isCounted of [false, true])
      outcomeOf((product_id) => {
        const form = (invoice_date: string): RequestData => ({
          ...trade,
          invoice_date,
          supplier_id: 'sup',
          items: [{ product_id, quantity: 10, unit_cost: 10 }],
        })
        const typed = createInvoice(ctx, purchases, form(wrong))
        const count = { type: 'ADJUSTMENT', productId: product_id, warehouseId: warehouse_id, quantity: 10 }
        if (isCounted) createManualMove(ctx, { ...count, date: later })
        updateInvoice(ctx, purchases, typed.id, form(right))
        assert.equal(heldOn(COMPANY, product_id, warehouse_id, later), isCounted ? 10 : 0, wrong)
      })
})
