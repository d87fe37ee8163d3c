import assert from 'node:assert/strict'
import { afterEach, beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../tests/books.ts'
import { COMPANY, ctxOf, TODAY } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { insertRow } from '../db/rows.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { type FiscalYear, fiscalYears, makeActive } from '../ledger/fiscal/context.ts'
import { computePartnerBalancesForFy } from '../ledger/fiscal/maps.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { CUSTOMERS, SUPPLIERS } from '../parties/kinds.ts'
import { getParties } from '../parties/parties.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import type { Purpose } from '../stock/documents/kinds.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { createStockMove } from '../stock/moves/recording.ts'
import { getProduct } from '../stock/products/products.ts'
import { availableStock } from '../stock/reading.ts'
import { getProductWarehouseStock } from '../stock/warehouses/stock.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { replaceReturn } from './returns/replacing.ts'
import { SIDES, type TradeSide } from './sides.ts'
import { createPayment, voidPayment } from './vouchers/vouchers.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()
seedDefaultAccounts(COMPANY)
for (const year of ['2025', '2026'])
  createFiscalYear(ctx, { name: year, start_date: `${year}-01-01`, end_date: `${year}-12-31` })
insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
insertRow('warehouses', { id: 'branch', company_id: COMPANY, code: 'W2', name: 'الفرع' })
insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })

const activate = (name: string) =>
  makeActive(COMPANY, fiscalYears(COMPANY).find((year) => year.name === name)?.id as string)

/** Enters opening balances of the new year. */
function openBalances(amount: number, credited?: string): void {
  const capital = getAccountByCode(COMPANY, '211000')?.id as string
  createJournalEntry(ctx, {
    date: '2026-01-01',
    reference_type: 'OPENING',
    description: 'أرصدة',
    status: 'POSTED',
    lines: [
      { account_id: capital, debit: amount },
      { account_id: credited ?? capital, credit: amount },
    ],
  })
}

beforeEach(() => activate('2026'))

it('documents of the previous year are undone in that year while it is active', () => {
  activate('2025')
  insertRow('products', { id: 'prd', company_id: COMPANY, sku: 'P1', name: 'دفتر', unit: 'piece' })
  insertRow('suppliers', { id: 'sup', company_id: COMPANY, code: 'S1', name: 'مطابع الشروق' })
  const terms = { auto_post: true, invoice_date: '2025-12-20' }
  const items = (quantity: number) => [{ product_id: 'prd', quantity, unit_price: 10 }]

  const bought = createInvoice(ctx, purchases, { ...terms, supplier_id: 'sup', items: items(10) })
  const { id } = createInvoice(ctx, sales, { ...terms, customer_id: 'cust', items: items(5) })
  const { lines } = updateInvoice(ctx, sales, id, { items: items(8) })
  const returned = createReturn(ctx, sales, {
    original_invoice_id: id,
    return_date: '2025-12-21',
    post_now: true,
    refund_method: 'CASH',
    lines: [{ original_line_id: lines[0]?.id, quantity: 1 }],
  })
  const receipt = createPayment(ctx, {
    type: 'CUSTOMER_RECEIPT',
    party_id: 'cust',
    amount: 5,
    date: '2025-12-22',
  })
  createStockMove(ctx, { type: 'ADJUSTMENT', productId: 'prd', quantity: 5, date: '2025-12-31' })

  voidPayment(ctx, receipt.id, '')
  cancelReturn(ctx, sales, returned.id, '')
  voidInvoice(ctx, sales, id, '')
  voidInvoice(ctx, purchases, bought.id, '')
  assertBooksAgree()
  // The count found 2 more than the books said.
  assert.equal(getProductWarehouseStock(COMPANY, 'wh', 'prd'), 2)
  assert.equal(getProduct(COMPANY, 'prd')?.stock_quantity, 2)
  for (const kind of [CUSTOMERS, SUPPLIERS])
    assert.deepEqual(
      getParties(COMPANY, kind).map(({ balance }) => balance),
      [0],
    )
  for (const [table, date] of [
    ['journal_entries', 'date'],
    ['stock_moves', 'move_date'],
  ])
    assert.equal(db.get(`SELECT 1 FROM ${table} WHERE ${date} > '2025-12-31'`), undefined)
})

describe('documents of the previous year, once the new one has opened with its goods and debts,', () => {
  const years = fiscalYears(COMPANY).toReversed() as [FiscalYear, FiscalYear]
  let openings = 0
  /** The id of both the product and its supplier. */
  let id = ''
  const itemsOf = (quantity: number) => [{ product_id: id, quantity, unit_price: 10, tax_rate: 0 }]
  const buy = (quantity: number) =>
    createInvoice(ctx, purchases, {
      auto_post: true,
      invoice_date: '2025-12-20',
      supplier_id: id,
      warehouse_id: 'wh',
      items: itemsOf(quantity),
    }).id
  /** For each fiscal year: the quantity of the product, and the amount owed to the supplier. */
  const found = () =>
    years.map((year) => [
      availableStock(COMPANY, { productId: id, fiscalYearId: year.id }),
      computePartnerBalancesForFy(COMPANY, year).supplierBalanceMap.get(id) ?? 0,
    ])
  const right = [
    [100, 1000],
    [100, 1000],
  ]
  let early = ''
  let known = ''

  beforeEach(() => {
    id = `mill_${++openings}`
    insertRow('products', { id, company_id: COMPANY, sku: id, name: 'لوح', unit: 'piece' })
    insertRow('suppliers', { id, company_id: COMPANY, code: id, name: `المنشرة ${openings}` })
    early = buy(20)
    known = buy(80)
    const opening = createDocument(ctx, {
      docType: 'RECEIPT',
      documentDate: '2026-01-01',
      destinationWarehouseId: 'wh',
      items: [{ productId: id, quantity: 100, unitCost: 10 }],
    })
    postDocument(ctx, opening.id)
    openBalances(1000, findOwned<{ account_id: string }>('suppliers', COMPANY, id)?.account_id)
    assert.deepEqual(found(), right)
  })
  afterEach(() => {
    db.run('UPDATE fiscal_years SET is_closed = 0')
    assertBooksAgree()
  })

  it('are corrected there, but undone in the new one', () => {
    const corrected = updateInvoice(ctx, purchases, known, { items: itemsOf(70) })
    assert.deepEqual(found(), [[90, 900], right[1]], 'reversal and new invoice are in the same year')
    updateInvoice(ctx, purchases, corrected.id, { items: itemsOf(80) })
    assert.deepEqual(found(), right)
    voidInvoice(ctx, purchases, early, '')
    assert.deepEqual(found(), [right[0], [80, 800]])
  })

  it('are undone there if they were written later', () => {
    const late = buy(10)
    const paid = createPayment(ctx, {
      type: 'SUPPLIER_PAYMENT',
      party_id: id,
      amount: 5,
      date: '2025-12-21',
    })
    assert.deepEqual(found(), [[110, 1095], right[1]])
    voidPayment(ctx, paid.id, '')
    voidInvoice(ctx, purchases, late, '')
    assert.deepEqual(found(), right)
  })

  it('can be moved into the new one', () => {
    const moved = { invoice_date: '2026-02-01', items: itemsOf(10) }
    const misdated = updateInvoice(ctx, purchases, buy(10), moved)
    assert.deepEqual(found(), [right[0], [110, 1100]])
    voidInvoice(ctx, purchases, misdated.id, '')
    assert.deepEqual(found(), right)
  })

  it('are undone on a chosen day if their year is closed', () => {
    const closed = buy(10)
    db.run('UPDATE fiscal_years SET is_closed = 1 WHERE id = ?', years[0].id)
    assert.throws(() => voidInvoice(ctx, purchases, closed, ''), { code: 'CANCELLATION_DAY' })
    voidInvoice(ctx, purchases, closed, '', { date: TODAY })
    assert.deepEqual(found(), [
      [110, 1100],
      [90, 900],
    ])
  })
})

it('while the current year is missing, documents are undone on the last day of their own year', () => {
  const ctx = ctxOf()
  ctx.clientLocalDate = '2027-01-05'
  // Otherwise vouchers of the previous year would count in the new one too.
  openBalances(5)
  const receive = (date: string) =>
    createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'cust', amount: 5, date })
  assert.throws(() => receive('2027-01-05'), { code: 'NO_FISCAL_YEAR' })
  for (const date of ['2025-12-22', '2026-12-30']) voidPayment(ctx, receive(date).id, '')
  assert.deepEqual(
    db.all("SELECT date FROM journal_entries WHERE reference_type = 'REVERSAL' ORDER BY rowid DESC LIMIT 2"),
    [{ date: '2026-12-31' }, { date: '2025-12-31' }],
  )
  assertBooksAgree()
})

describe('a mistake leaves no trace once it is undone', () => {
  let products = 0

  /**
   * Carries out a history with a new product, of which `left` pieces were bought in the previous year. Returns its
   * quantity and cost, and what was booked, by year.
   */
  function outcomeOf(history: (productId: string) => void, left = 100) {
    const productId = `prd_${++products}`
    insertRow('products', { id: productId, company_id: COMPANY, name: productId, unit: 'piece' })
    const { row } = db.get<{ row: number }>('SELECT IFNULL(MAX(rowid), 0) AS row FROM journal_entries') ?? {}
    if (left) trade(productId, purchases, '2025-12-20', left)
    history(productId)
    assertBooksAgree()
    const held = fiscalYears(COMPANY).map(({ id }) =>
      availableStock(COMPANY, { productId, fiscalYearId: id }),
    )
    const booked = db.all(
      `SELECT SUBSTR(date, 1, 4) AS year, code, ROUND(SUM(debit - credit), 2) AS amount
       FROM journal_entries entry JOIN journal_lines ON entry_id = entry.id JOIN accounts ON accounts.id = account_id
       WHERE entry.rowid > ? GROUP BY year, code HAVING amount <> 0`,
      row,
    )
    return { held, cost: getProduct(COMPANY, productId)?.cost_price, booked }
  }

  const trade = (product_id: string, side: TradeSide, invoice_date: string, quantity: number, price = 10) =>
    createInvoice(ctx, side, {
      auto_post: true,
      invoice_date,
      warehouse_id: 'wh',
      items: [{ product_id, quantity, [side.priceColumn]: price, tax_rate: 0 }],
    })

  function move(
    productId: string,
    docType: string,
    documentDate: string,
    quantity: number,
    purpose?: Purpose,
  ): string {
    const warehouses = {
      sourceWarehouseId: 'wh',
      destinationWarehouseId: docType === 'TRANSFER' ? 'branch' : 'wh',
    }
    const items = [{ productId, quantity, unitCost: 10 }]
    const { id } = createDocument(ctx, { docType, documentDate, items, purpose, ...warehouses })
    postDocument(ctx, id)
    return id
  }

  /** Writes an invoice of the previous year and returns how to void it. Negative quantities are sold. */
  const add =
    (quantity: number, date = '2025-12-10') =>
    (productId: string) => {
      activate('2025')
      const [side, price] = quantity > 0 ? ([purchases, 10] as const) : ([sales, 30] as const)
      const { id } = trade(productId, side, date, Math.abs(quantity), price)
      activate('2026')
      return () => voidInvoice(ctx, side, id, '')
    }

  const receive =
    (quantity: number, date = '2026-01-01') =>
    (productId: string) =>
      move(productId, 'RECEIPT', date, quantity)

  const count =
    (quantity: number, date = '2025-12-31') =>
    (productId: string) =>
      move(productId, 'COUNT', date, quantity)

  it('if it was dated into the previous year, whose goods the new one has received without it', () => {
    const day = '2025-12-28'
    const documentOf = (type: string) => (productId: string) => {
      const id = move(productId, type, day, 19)
      return () => reverseDocument(ctx, id, '')
    }
    const buy = (productId: string) => {
      const { id } = trade(productId, purchases, day, 19)
      return () => voidInvoice(ctx, purchases, id, '')
    }
    const mistakes: Readonly<Record<string, (productId: string) => () => unknown>> = {
      receipt: documentOf('RECEIPT'),
      issue: documentOf('ISSUE'),
      transfer: documentOf('TRANSFER'),
      purchase: buy,
      'purchase before a count': (productId) => {
        move(productId, 'COUNT', '2025-12-31', 100)
        return buy(productId)
      },
    }
    const open = (productId: string) => move(productId, 'RECEIPT', '2026-01-01', 100, 'OPENING')
    const deliver = (productId: string) => move(productId, 'RECEIPT', '2026-01-08', 19, 'PURCHASE')
    const right = outcomeOf((productId) => {
      open(productId)
      deliver(productId)
    })
    for (const [name, make] of Object.entries(mistakes)) {
      const madeBefore = outcomeOf((productId) => {
        const undo = make(productId)
        open(productId)
        deliver(productId)
        undo()
      })
      assert.deepEqual(madeBefore, right, `${name} before the opening`)
      const madeAfter = outcomeOf((productId) => {
        open(productId)
        const undo = make(productId)
        deliver(productId)
        undo()
      })
      assert.deepEqual(madeAfter, right, `${name} after the opening`)
    }
  })

  it('in both years if the new one has opened with its goods, else only in its own', () => {
    const late = add(5, '2025-12-28')
    const moveToBranch = (quantity: number) => (productId: string) =>
      move(productId, 'TRANSFER', '2025-12-05', quantity)
    type Step = (productId: string) => unknown
    /**
     * 50 pieces were bought. What happens before and after a wrong invoice is written, and how many pieces each year has
     * once it is voided.
     */
    const cases: Readonly<Record<string, [wrong: number, before: Step[], after: Step[], held: number[]]>> = {
      'opened with them': [20, [], [receive(70)], [50, 70]],
      'opened with a sale': [-20, [], [receive(30)], [50, 30]],
      'a late invoice since': [20, [], [receive(70), late], [50, 75]],
      'a late invoice and a delivery since': [
        20,
        [],
        [receive(70), receive(8, '2026-01-10'), late],
        [58, 75],
      ],
      'more received on the same day': [-20, [], [receive(30), receive(3)], [53, 30]],
      'received on two days, one missing': [20, [], [receive(40), receive(29, '2026-01-02')], [49, 70]],
      'counted without them': [20, [], [receive(48)], [48, 50]],
      'counted without a sale': [-20, [], [receive(48)], [48, 50]],
      'opened before': [20, [receive(48)], [receive(21, '2026-02-01')], [69, 50]],
      'counted while an invoice was missing': [20, [], [receive(61), add(11)], [61, 61]],
      'a wrong sale, counted while another was missing': [-20, [], [receive(32), add(-18)], [32, 32]],
      'opened with them, but counted without': [
        20,
        [],
        [receive(70), receive(8, '2026-01-02'), count(69, '2026-01-03'), add(11)],
        [69, 61],
      ],
      'opened and counted with them': [
        20,
        [],
        [receive(70), receive(8, '2026-01-02'), count(78, '2026-01-03')],
        [58, 70],
      ],
      'opened without a few pieces, and one lost since': [
        3,
        [],
        [receive(50), count(49, '2026-01-03')],
        [49, 50],
      ],
      'opened without a wrong sale of one piece, and one lost since': [
        -1,
        [],
        [receive(50), count(49, '2026-01-03')],
        [49, 50],
      ],
      'opened with them, and counted since without': [
        20,
        [],
        [receive(70), count(50, '2026-01-03')],
        [50, 50],
      ],
      'a late invoice of goods already counted': [20, [], [count(70), receive(70), add(30)], [50, 70]],
      'counted since': [20, [], [receive(70), count(68)], [50, 68]],
      'goods of two warehouses received into one': [20, [moveToBranch(15)], [receive(70)], [50, 70]],
      'another warehouse not yet opened': [20, [moveToBranch(20)], [receive(50)], [30, 70]],
    }
    for (const [name, [wrong, before, after, held]] of Object.entries(cases)) {
      const { held: found } = outcomeOf((productId) => {
        for (const step of before) step(productId)
        const undo = add(wrong)(productId)
        for (const step of after) step(productId)
        undo()
      }, 50)
      assert.deepEqual(found, held, name)
    }
  })

  it('in both years even while the company works in the previous one again', () => {
    const { held } = outcomeOf((productId) => {
      const undo = add(20)(productId)
      receive(70)(productId)
      activate('2025')
      undo()
      activate('2026')
    }, 50)
    assert.deepEqual(held, [50, 70])
  })

  it('after its month is open again, if this year has opened without it', () => {
    const setDecember = (status: string) =>
      db.run("UPDATE accounting_periods SET status = ? WHERE end_date = '2025-12-31'", status)
    const { held } = outcomeOf((productId) => {
      const undo = add(-20)(productId)
      receive(50)(productId)
      setDecember('CLOSED')
      assert.throws(undo, /ألغه بتاريخ 2025-12-31 بعد إعادة فتحها، أو بتاريخ 2026-03-15 إن كان يشمله/)
      setDecember('OPEN')
      undo()
    }, 50)
    assert.deepEqual(held, [50, 50])
  })

  it('on the day that the user chooses if the quantities do not tell which years contain it', () => {
    const day = '2025-12-10'
    type Undo = (date?: string) => unknown
    const tradeWrongly = (side: TradeSide) => (productId: string) => {
      const { id } = trade(productId, side, day, 20, 30)
      return (date?: string) => voidInvoice(ctx, side, id, '', { date })
    }
    const receiveWrongly = (productId: string) => {
      const id = move(productId, 'RECEIPT', day, 20)
      return (date?: string) => reverseDocument(ctx, id, '', { date })
    }
    const returnWrongly = (productId: string) => {
      const { id, lines } = trade(productId, sales, '2025-12-05', 20, 30)
      const returned = createReturn(ctx, sales, {
        original_invoice_id: id,
        return_date: day,
        post_now: true,
        refund_method: 'CASH',
        lines: [{ original_line_id: lines[0]?.id, loose_quantity: 20 }],
      })
      return (date?: string) => cancelReturn(ctx, sales, returned.id, '', { date })
    }
    /** 50 pieces were bought. How many the new year has received, and how many each year has after either choice. */
    const cases: [
      write: (productId: string) => Undo,
      received: number,
      today: number[],
      inOwnYear: number[],
    ][] = [
      [tradeWrongly(purchases), 60, [40, 70], [60, 50]],
      [tradeWrongly(purchases), 100, [80, 70], [100, 50]],
      [tradeWrongly(sales), 40, [60, 30], [40, 50]],
      [receiveWrongly, 60, [40, 70], [60, 50]],
      [returnWrongly, 40, [20, 50], [40, 30]],
    ]
    for (const [write, received, today, inOwnYear] of cases)
      for (const [date, held] of [
        [ctx.clientLocalDate, today],
        ['2025-12-31', inOwnYear],
        [day, inOwnYear],
      ] as const) {
        const { held: found } = outcomeOf((productId) => {
          activate('2025')
          const undo = write(productId)
          activate('2026')
          move(productId, 'RECEIPT', '2026-01-01', received)
          assert.throws(
            undo,
            /في 2026 هذا المستند؟ ألغه بتاريخ 2025-12-31 إن كانت لا تشمله، أو بتاريخ 2026-03-15 إن كانت تشمله/,
          )
          assert.throws(() => undo('2025-12-09'), /لا يمكن أن يسبق تاريخ المستند/)
          undo(date)
        }, 50)
        assert.deepEqual(found, held, `${write.name} ${date}`)
      }
  })

  it('on the day that the user chooses if figures contradict each other', () => {
    const undoAfter =
      (...steps: ((productId: string) => unknown)[]) =>
      (productId: string) => {
        const undo = add(20)(productId)
        for (const step of steps) step(productId)
        undo()
      }
    const voidWithOther = (received: number) => (productId: string) => {
      const other = `other_${received}`
      insertRow('products', { id: other, company_id: COMPANY, name: other, unit: 'piece' })
      add(50)(other)
      activate('2025')
      const { id } = createInvoice(ctx, purchases, {
        auto_post: true,
        invoice_date: '2025-12-10',
        warehouse_id: 'wh',
        items: [productId, other].map((product_id) => ({
          product_id,
          quantity: 20,
          unit_cost: 10,
          tax_rate: 0,
        })),
      })
      activate('2026')
      receive(70)(productId)
      receive(received)(other)
      voidInvoice(ctx, purchases, id, '')
    }
    /** As many pieces were lost in both warehouses as were sold by mistake. */
    const loseInTwoWarehouses = (productId: string) => {
      move(productId, 'TRANSFER', '2025-12-05', 15)
      const undo = add(-3)(productId)
      receive(34)(productId)
      const { id } = createDocument(ctx, {
        docType: 'RECEIPT',
        documentDate: '2026-01-01',
        destinationWarehouseId: 'branch',
        items: [{ productId, quantity: 13, unitCost: 10 }],
      })
      postDocument(ctx, id)
      undo()
    }
    const histories: Readonly<Record<string, [left: number, history: (productId: string) => void]>> = {
      'pieces were lost in two warehouses': [50, loseInTwoWarehouses],
      'only one of two products was received with it': [50, voidWithOther(50)],
      'pieces of the other product were lost too': [50, voidWithOther(43)],
      'goods without it, balances with it': [50, undoAfter(receive(50), () => openBalances(5))],
      'a later receipt completes the quantity': [50, undoAfter(receive(52), receive(18, '2026-02-01'))],
      'counted while an invoice is still missing': [50, undoAfter(receive(61))],
      'a late invoice of the same quantity': [50, undoAfter(receive(70), add(20))],
      'a count has found as many pieces': [50, undoAfter(receive(49), count(69, '2026-01-03'))],
      'opening stock, or a delivery in its place': [0, undoAfter(receive(20, '2026-01-08'))],
    }
    for (const [name, [left, history]] of Object.entries(histories))
      assert.throws(() => outcomeOf(history, left), /هل تشمل الأرصدة الافتتاحية/, name)
  })

  it('unless its goods have left in the previous year', () => {
    const { held } = outcomeOf((productId) => {
      activate('2025')
      const { id } = trade(productId, purchases, '2025-12-20', 10)
      const sold = trade(productId, sales, '2025-12-21', 10)
      const returnOn = (return_date: string) => ({
        original_invoice_id: sold.id,
        return_date,
        post_now: true,
        lines: [{ original_line_id: sold.lines[0]?.id, loose_quantity: 5 }],
      })
      const returned = createReturn(ctx, sales, returnOn('2025-12-22'))
      trade(productId, sales, '2025-12-23', 5)
      activate('2026')
      const itemsOf = (quantity: number) => [{ product_id: productId, quantity, unit_cost: 10, tax_rate: 0 }]
      for (const [missing, correct] of [
        [6, () => updateInvoice(ctx, purchases, id, { items: itemsOf(4) })],
        [10, () => updateInvoice(ctx, purchases, id, { invoice_date: '2026-02-01', items: itemsOf(10) })],
        [5, () => replaceReturn(ctx, sales, returned.id, returnOn('2026-02-01'))],
      ] as const)
        assert.throws(correct, new RegExp(`غير كافٍ لإتمام العملية \\(ينقص: ${missing}\\)`))
    }, 0)
    assert.deepEqual(held, [0, 0])
  })

  it('if the price of a purchase was wrong, even if more had left than was there', () => {
    const allowNegative = (isAllowed: boolean) =>
      settings.write(COMPANY, 'allow_negative_stock', `${isAllowed}`, 'inventory')
    const sellMissing = (productId: string, quantity: number) => {
      allowNegative(true)
      add(-quantity)(productId)
      allowNegative(false)
    }
    const correct = (id: string, product_id: string, quantity: number, more = {}) =>
      updateInvoice(ctx, purchases, id, {
        items: [{ product_id, quantity, unit_cost: 10, tax_rate: 0 }],
        ...more,
      })
    const [right, corrected] = [10, 7].map((price) => {
      const { held, booked } = outcomeOf((productId) => {
        sellMissing(productId, 25)
        const { id } = trade(productId, purchases, '2025-12-20', 20, price)
        assert.throws(() => correct(id, productId, 19), /ينقص: 6/)
        if (price !== 10) correct(id, productId, 20)
      }, 0)
      assert.deepEqual(held, [0, -5])
      return booked
    })
    assert.deepEqual(corrected, right)

    // What the previous year lacks is no reason to take goods from the new one.
    const moveToNewYear = (productId: string) => {
      const { id } = trade(productId, purchases, '2025-12-20', 10)
      receive(60)(productId)
      trade(productId, sales, '2026-01-10', 58)
      sellMissing(productId, 70)
      correct(id, productId, 4, { invoice_date: '2026-02-01' })
    }
    assert.throws(() => outcomeOf(moveToNewYear, 50), /ينقص: 4/)
  })

  it('if too much of a purchase of the previous year was returned', () => {
    const [right, corrected] = [[1], [19, 1]].map((quantities) =>
      outcomeOf((productId) => {
        const { id, lines } = trade(productId, purchases, '2025-12-21', 20)
        trade(productId, purchases, '2026-01-05', 20)
        const returns = quantities.map((loose_quantity) => () => {
          const line = { original_line_id: lines[0]?.id, loose_quantity }
          const terms = { original_invoice_id: id, return_date: '2026-02-01', post_now: true }
          return createReturn(ctx, purchases, { ...terms, lines: [line] }).id
        })
        for (const [position, giveBack] of returns.entries()) {
          const returned = giveBack()
          if (position < returns.length - 1) cancelReturn(ctx, purchases, returned, '')
        }
        trade(productId, purchases, '2026-02-10', 20, 30)
        trade(productId, sales, '2026-02-11', 30, 50)
      }),
    )
    assert.deepEqual(corrected, right)
  })

  it('if goods of the previous year were returned before their purchase is voided', () => {
    const [right, corrected] = [false, true].map((isMistaken) =>
      outcomeOf((productId) => {
        const { id, lines } = trade(productId, purchases, '2025-12-21', 20)
        receive(120)(productId)
        const returned =
          isMistaken &&
          createReturn(ctx, purchases, {
            original_invoice_id: id,
            return_date: '2026-02-01',
            post_now: true,
            lines: [{ original_line_id: lines[0]?.id, loose_quantity: 20 }],
          })
        trade(productId, purchases, '2026-02-10', 20, 30)
        if (returned) cancelReturn(ctx, purchases, returned.id, '')
        voidInvoice(ctx, purchases, id, '')
      }),
    )
    assert.deepEqual(corrected, right)
  })

  it('if it was a purchase before goods sold in the previous year came back', () => {
    const [right, corrected] = [false, true].map((isMistaken) =>
      outcomeOf((productId) => {
        activate('2025')
        const { id, lines } = trade(productId, sales, '2025-12-21', 100, 20)
        activate('2026')
        if (isMistaken) voidInvoice(ctx, purchases, trade(productId, purchases, '2026-01-05', 20, 70).id, '')
        createReturn(ctx, sales, {
          original_invoice_id: id,
          return_date: '2026-02-01',
          post_now: true,
          lines: [{ original_line_id: lines[0]?.id, loose_quantity: 5 }],
        })
      }),
    )
    assert.equal(right?.cost, 10)
    assert.deepEqual(corrected, right)
  })
})
