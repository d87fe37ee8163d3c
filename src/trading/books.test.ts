/** Runs random trading actions and checks after each that parties, accounts, ledger and stock agree. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { assertBooksAgree } from '../../tests/books.ts'
import { TODAY } from '../../tests/company.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { restoreDatabaseBeforeEach } from '../../tests/restoredDatabase.ts'
import { updateCompanySettings } from '../company/companySettings.ts'
import { bookDecimals, getCompanyLocalizationConfig } from '../company/localization.ts'
import { settings } from '../company/settings.ts'
import { fiscalFigures } from '../dashboard/figures.ts'
import { getMonthlyBusinessAnalytics } from '../dashboard/monthlyAnalytics.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { calculateProductProfitability } from '../manufacturing/costing/profitability.ts'
import { reconciliationAudit } from '../reports/reconciliationAudit.ts'
import { getCashFlowStatement } from '../reports/summaries.ts'
import { agreementOf } from '../stock/agreement.ts'
import { getWarehouseMovementReport } from '../stock/moves/movementReport.ts'
import { createStockMove } from '../stock/moves/recording.ts'
import { foldStock, readMoves } from '../stock/reading.ts'
import { createExpense, expenseList } from './expenses.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { postInvoice } from './invoices/posting.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { postReturn } from './returns/posting.ts'
import { getInvoiceReturnableItems } from './returns/returnable.ts'
import { SIDES, type TradeSide } from './sides.ts'
import { createPayment, voidPayment } from './vouchers/vouchers.ts'

const STEPS = 300
const ctx = ctxOf()

createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
for (const id of ['wh_1', 'wh_2'])
  insertRow('warehouses', { id, company_id: COMPANY, code: id, name: id, is_default: id === 'wh_1' })
for (const id of ['prd_1', 'prd_2', 'prd_3'])
  insertRow('products', {
    id,
    company_id: COMPANY,
    sku: id,
    name: id,
    unit: 'piece',
    ...(id === 'prd_3' ? { pack_unit: 'كرتونة', pieces_per_pack: 12 } : {}),
  })
for (const { parties } of Object.values(SIDES))
  for (const id of [1, 2])
    insertRow(parties, {
      id: `${parties}_${id}`,
      company_id: COMPANY,
      code: `P${id}`,
      name: `${parties} ${id}`,
    })

restoreDatabaseBeforeEach()

function randomInvoice({ parties, partyId, priceColumn }: TradeSide): Record<string, unknown> {
  const items = Array.from({ length: 1 + randomBelow(4) }, () => ({
    product_id: pick(['prd_1', 'prd_2', 'prd_3', '']),
    quantity: 1 + randomBelow(parties === 'suppliers' ? 40 : 8),
    is_pack: randomBelow(4) === 0,
    [priceColumn]: randomBelow(100_000) / 1000,
    discount_rate: pick([0, 0, 5, 12.5]),
    tax_rate: pick([14, 14, 5, 0]),
  }))
  return {
    [partyId]: pick([`${parties}_1`, `${parties}_2`, '']),
    invoice_date: `2026-0${1 + randomBelow(3)}-1${randomBelow(5)}`,
    warehouse_id: pick(['wh_1', 'wh_1', 'wh_2', '']),
    items,
    discount_amount: pick([0, 0, 3.33]),
    tax_inclusive: randomBelow(3) === 0,
    freight_amount: pick([0, 7.77]),
  }
}

/** Returns a random part of what is left of an invoice, at its prices. */
function randomReturn(side: TradeSide, invoiceId: string): Record<string, unknown> {
  const { lines } = getInvoiceReturnableItems(COMPANY, side, invoiceId)
  return {
    original_invoice_id: invoiceId,
    return_date: `2026-03-1${randomBelow(5)}`,
    warehouse_id: pick(['wh_1', 'wh_2', '']),
    refund_method: pick(['CASH', 'ON_ACCOUNT']),
    refund_amount: pick([0, 5]),
    lines: lines.map(({ id, remaining_base_quantity: left }) => ({
      original_line_id: id,
      loose_quantity: pick([left, randomBelow(Math.floor(left) + 1), 0]),
    })),
  }
}

const accountsOfParties = () =>
  db
    .all<{ account_id: string }>(
      'SELECT account_id FROM customers UNION ALL SELECT account_id FROM suppliers',
    )
    .map(({ account_id }) => account_id)

/** A payment for an invoice, for a party in general, or without a party. */
function randomPayment({ voucher, parties, invoices }: TradeSide): Record<string, unknown> {
  const open = documents(invoices.table, 'POSTED')
  return {
    type: voucher,
    amount: randomBelow(200_000) / 1000,
    date: `2026-03-1${randomBelow(5)}`,
    ...pick([
      open.length > 0 ? { invoice_id: pick(open) } : { party_name: 'طرف' },
      { party_id: `${parties}_1` },
      { party_name: 'طرف غير مسجل' },
      // The account of any party, which may even be a supplier who pays.
      { counterAccountId: pick(accountsOfParties()) },
    ]),
  }
}

/** The documents of a table with one of these statuses. */
function documents(table: string, ...states: string[]): string[] {
  const rows = db.all<{ id: string }>(
    `SELECT id FROM ${table} WHERE status IN (SELECT value FROM json_each(?)) ORDER BY rowid DESC`,
    JSON.stringify(states),
  )
  return rows.map(({ id }) => id)
}

/** Runs an action on a random document, if there is one. */
function onRandom(table: string, states: string[], act: (id: string) => unknown): void {
  const found = documents(table, ...states)
  if (found.length > 0) act(pick(found))
}

type Act = [name: string, act: (side: TradeSide) => unknown]

const ACTIONS: readonly Act[] = [
  ['a draft', (side) => createInvoice(ctx, side, randomInvoice(side))],
  ['a posted invoice', (side) => createInvoice(ctx, side, { ...randomInvoice(side), auto_post: true })],
  ['a posting', (side) => onRandom(side.invoices.table, ['DRAFT'], (id) => postInvoice(ctx, side, id))],
  [
    'an edit',
    (side) =>
      onRandom(side.invoices.table, side.name === 'sales' ? ['DRAFT', 'POSTED', 'PAID'] : ['DRAFT'], (id) =>
        updateInvoice(ctx, side, id, randomInvoice(side)),
      ),
  ],
  [
    'a void',
    (side) =>
      onRandom(side.invoices.table, ['DRAFT', 'POSTED', 'PAID'], (id) => voidInvoice(ctx, side, id, '')),
  ],
  [
    'a return',
    (side) =>
      onRandom(side.invoices.table, ['POSTED', 'PAID'], (id) =>
        createReturn(ctx, side, { ...randomReturn(side, id), post_now: randomBelow(3) > 0 }),
      ),
  ],
  [
    'the posting of a return',
    (side) => onRandom(side.returns.table, ['DRAFT'], (id) => postReturn(ctx, side, id)),
  ],
  [
    'the cancellation of a return',
    (side) => onRandom(side.returns.table, ['DRAFT', 'POSTED'], (id) => cancelReturn(ctx, side, id, '')),
  ],
  ['a voucher', (side) => createPayment(ctx, randomPayment(side))],
  ['the void of a voucher', () => onRandom('erp_payments', ['POSTED'], (id) => voidPayment(ctx, id, ''))],
  ['an expense', () => createExpense(ctx, { amount: (1 + randomBelow(90_000)) / 100, date: TODAY })],
  [
    'the reversal of an expense, or of that reversal',
    () => reverseExpense(pick(expenseList(COMPANY).all())?.id),
  ],
]

/** Reverses the latest posted entry of an expense: its own, or a reversal of it. */
function reverseExpense(expenseId: string): void {
  const entry = db.get<{ id: string }>(
    `WITH RECURSIVE own (id, status) AS (
       SELECT id, status FROM journal_entries WHERE reference_id = ?
       UNION ALL SELECT je.id, je.status FROM own JOIN journal_entries je ON je.reference_id = own.id)
     SELECT id FROM own WHERE status = 'POSTED'`,
    expenseId,
  )
  reverseJournalEntry(ctx, entry?.id ?? '')
}

/** How to undo all documents, in an order in which none blocks another. */
const UNDOING: readonly [table: string, states: string[], undo: (id: string) => unknown][] = [
  ['erp_payments', ['POSTED'], (id) => voidPayment(ctx, id, '')],
  ['sales_returns', ['DRAFT', 'POSTED'], (id) => cancelReturn(ctx, SIDES.sales, id, '')],
  ['purchase_returns', ['DRAFT', 'POSTED'], (id) => cancelReturn(ctx, SIDES.purchases, id, '')],
  ['sales_invoices', ['DRAFT', 'POSTED', 'PAID'], (id) => voidInvoice(ctx, SIDES.sales, id, '')],
  ['purchase_invoices', ['DRAFT', 'POSTED', 'PAID'], (id) => voidInvoice(ctx, SIDES.purchases, id, '')],
]

function assertStockAgrees(after: string): void {
  const moved = foldStock(readMoves(COMPANY))
  for (const { id, kept } of db.all<{ id: string; kept: number }>(
    'SELECT id, ROUND(stock_quantity, 4) AS kept FROM products',
  )) {
    assert.equal(kept, moved.get(id) ?? 0, `After ${after} ${id} is kept as ${kept}`)
    assert.ok(kept >= 0, `After ${after} ${id} is missing`)
  }
}

/** The entry of each sale contains the cost of its goods when they left. Each move may differ by rounding. */
function assertCostsAgree(after: string): void {
  const { decimals } = getCompanyLocalizationConfig(COMPANY)
  const wrong = db.all(
    `SELECT invoice_number, booked, worth FROM sales_invoices invoice
     JOIN (SELECT reference_id, TOTAL(debit - credit) AS booked FROM journal_lines
       JOIN journal_entries entry ON entry.id = entry_id JOIN accounts ON accounts.id = account_id
       WHERE reference_type = 'SALES' AND entry.status = 'POSTED' AND code = '311006' GROUP BY reference_id) entry
       ON entry.reference_id = invoice.id
     JOIN (SELECT reference_id, COUNT(*) AS moves, SUM(IIF(type = 'OUT', 1, -1) * quantity * unit_cost) AS worth
       FROM stock_moves GROUP BY reference_id) moved ON moved.reference_id = invoice.id
     WHERE status IN ('POSTED', 'PAID') AND ABS(booked - worth) > moves * ?`,
    10 ** -decimals,
  )
  assert.deepEqual(wrong, [], `After ${after}`)
}

/**
 * For each party, the remaining amounts of its invoices minus its unallocated credit equal the balance of its account.
 * Credits from returns that exceed their invoice are part of the unallocated credit.
 */
function assertDemandsAgree(after: string): void {
  for (const { name, parties, partyId, invoices, returns } of Object.values(SIDES)) {
    const onSide = name === 'sales' ? 1 : -1
    const wrong = db.all(
      `WITH invoice AS (
         SELECT ${partyId} AS party, remaining_amount AS demanded, total_amount AS total,
           (SELECT TOTAL(paid.amount) FROM voucher_allocations paid JOIN erp_payments payment ON payment.id = voucher_id
            WHERE paid.invoice_id = invoice.id AND payment.status = 'POSTED') AS paid,
           (SELECT TOTAL(total_amount - IIF(refund_method = 'CASH', refund_amount, 0)) FROM ${returns.table}
            WHERE original_invoice_id = invoice.id AND status = 'POSTED') AS credited
         FROM ${invoices.table} invoice WHERE status IN ('POSTED', 'PAID')),
       party AS (
         SELECT party.id, (SELECT TOTAL(debit - credit) * ${onSide} FROM journal_lines line
             WHERE line.account_id = party.account_id) AS balance,
           (SELECT TOTAL(credit - debit) * ${onSide} FROM erp_payments payment
              JOIN journal_lines line ON line.entry_id = payment.journal_entry_id
            WHERE line.account_id = party.account_id AND payment.status = 'POSTED' AND return_id IS NULL) AS received
         FROM ${parties} party)
       SELECT party.*, TOTAL(demanded) AS demanded, TOTAL(paid) AS paid
       FROM party LEFT JOIN invoice ON invoice.party = party.id GROUP BY party.id
       HAVING ABS(balance - (TOTAL(demanded) - TOTAL(MAX(0, paid + credited - total)) - (received - TOTAL(paid)))) > 0.00001`,
    )
    assert.deepEqual(wrong, [], `After ${after}`)
  }
}

/** The expense list, the dashboard, the cash flow statement and the ledger show the same total. */
function assertExpensesAgree(after: string): void {
  const spent = expenseList(COMPANY)
    .all()
    .filter(({ status }) => status === 'POSTED')
  const booked = db.get<{ amount: number }>(
    `SELECT TOTAL(debit - credit) AS amount FROM journal_lines line JOIN accounts ON accounts.id = account_id
     WHERE type = 'EXPENSE' AND code LIKE '32%'`,
  )?.amount
  const { months } = getMonthlyBusinessAnalytics(COMPANY, 'fy', TODAY)
  const everywhere = [
    sum(spent, 'amount'),
    fiscalFigures(COMPANY).expenses(),
    months.find(({ key }) => TODAY.startsWith(key))?.expenses,
    getCashFlowStatement(COMPANY).operatingExpenses,
  ]
  for (const amount of everywhere)
    assert.ok(
      Math.abs((amount ?? 0) - (booked ?? 0)) < 0.001,
      `After ${after}: ${everywhere}, and not ${booked}`,
    )
}

function assertStockValueAgrees(after: string): void {
  const booked = db.get<{ worth: number }>(
    `SELECT TOTAL(debit - credit) AS worth FROM journal_lines JOIN accounts ON accounts.id = account_id
     WHERE code LIKE '123%'`,
  )?.worth
  const { worth, agrees } = agreementOf({ companyId: COMPANY }, booked ?? 0)
  assert.ok(agrees, `After ${after} goods for ${worth} are booked as ${booked}`)
}

/** The reconciliation reports find no differences, even while small amounts wait to be booked. */
async function assertReportsAgree(): Promise<void> {
  const { inventoryReconciliation, customerReconciliation, supplierReconciliation } =
    await reconciliationAudit(COMPANY, getCompanyLocalizationConfig(COMPANY).decimals)
  const found = [inventoryReconciliation, customerReconciliation, supplierReconciliation]
  assert.deepEqual(
    found.map(({ status }) => status),
    ['RECONCILED', 'RECONCILED', 'RECONCILED'],
  )
  assert.equal((await getWarehouseMovementReport(COMPANY, {})).reconciliation.is_reconciled, true)
}

/** The sales report shows the same revenue (without tax and returns) and the same cost as the ledger. */
async function assertEarningsAgree(): Promise<void> {
  const net = 'TOTAL(line.total_amount - line.tax_amount)'
  const { others = 0, booked = 0 } =
    db.get<{ others: number; booked: number }>(
      `SELECT (SELECT ${net} FROM sales_invoice_lines line JOIN sales_invoices invoice ON invoice.id = invoice_id
           WHERE product_id IS NULL AND status IN ('POSTED', 'PAID'))
         - (SELECT ${net} FROM sales_return_lines line JOIN sales_returns returned ON returned.id = return_id
           WHERE product_id IS NULL AND status = 'POSTED') AS others,
         (SELECT TOTAL(credit - debit) FROM journal_lines JOIN accounts ON accounts.id = account_id
           WHERE code LIKE '411%') AS booked`,
    ) ?? {}
  const earned = await calculateProductProfitability(COMPANY)
  const products = sum(earned, 'netRevenue', 4)
  assert.ok(Math.abs(products + others - booked) < 0.001, `${products} + ${others} is not ${booked}`)
  const { cost = 0, entries = 0 } =
    db.get<{ cost: number; entries: number }>(
      `SELECT TOTAL(debit - credit) AS cost, COUNT(*) AS entries FROM journal_lines JOIN accounts ON accounts.id = account_id
       JOIN journal_entries entry ON entry.id = entry_id
       WHERE code = '311006' AND reference_type IN ('SALES', 'SALES_RETURN', 'COST_CHANGE') AND status = 'POSTED'`,
    ) ?? {}
  const gone = sum(earned, 'costOfGoodsSold', 4)
  // A correction rounds the total once, not each part.
  const cent = 10 ** -bookDecimals(COMPANY)
  assert.ok(Math.abs(gone - cost) < cent * (entries + 1), `${gone} is not ${cost}`)
}

/** Runs random actions and checks the books after each. */
function trade(acts: readonly Act[]): void {
  const done = new Map<string, number>()
  for (let step = 1; step <= STEPS; step++) {
    const [name, act] = pick(acts)
    const side = pick([SIDES.sales, SIDES.purchases])
    const what = `${name} (${side.name}) in step ${step}`
    try {
      act(side)
      done.set(name, (done.get(name) ?? 0) + 1)
    } catch (error) {
      // Refusals are expected, for example if goods are not in stock.
      if (!(error instanceof Refusal)) throw error
    }
    assertBooksAgree(what)
    assertStockAgrees(what)
    assertCostsAgree(what)
    assertDemandsAgree(what)
    assertExpensesAgree(what)
    // Manual counts change the stock without an entry.
    if (acts === ACTIONS) assertStockValueAgrees(what)
  }
  for (const [name] of acts) assert.ok((done.get(name) ?? 0) > STEPS / 40, `${name} succeeded too rarely`)
}

for (const decimals of ['2', '3', '1', '0']) {
  it(`keeps ledger and stock equal with ${decimals} decimals, and leaves zero after everything is undone`, async () => {
    settings.write(COMPANY, 'number_decimal_places', decimals, 'general')
    trade(ACTIONS)
    await assertEarningsAgree()
    await assertReportsAgree()

    // Some returned goods were sold again, so undoing the returns needs stock that only comes back later.
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    for (const [table, states, undo] of UNDOING) for (const id of documents(table, ...states)) undo(id)
    for (const { status, id } of expenseList(COMPANY).all()) if (status === 'POSTED') reverseExpense(id)
    settings.write(COMPANY, 'allow_negative_stock', 'false', 'inventory')
    assertBooksAgree('undoing everything')
    const left = `SELECT id, balance AS left FROM accounts UNION ALL SELECT id, balance FROM customers
      UNION ALL SELECT id, balance FROM suppliers UNION ALL SELECT id, stock_quantity FROM products`
    assert.deepEqual(db.all(`SELECT * FROM (${left}) WHERE ABS(left) > 0.000001`), [])
  })
}

it('keeps ledger and stock equal if the company changes from two to three decimals', async () => {
  trade(ACTIONS)
  updateCompanySettings(ctx, { number_decimal_places: 3 })
  await assertReportsAgree()
  for (const id of documents('purchase_returns', 'POSTED')) cancelReturn(ctx, SIDES.purchases, id, '')
  await assertReportsAgree()
})

it('loses no fraction of the stock value while the company switches between two and three decimals', () => {
  for (const decimals of [3, 2, 3, 2, 3, 2]) {
    updateCompanySettings(ctx, { number_decimal_places: decimals })
    for (let step = 0; step < 30; step++)
      try {
        pick(ACTIONS)[1](pick([SIDES.sales, SIDES.purchases]))
      } catch (error) {
        if (!(error instanceof Refusal)) throw error
      }
    const { booked = 0, waiting = 0 } =
      db.get<{ booked: number; waiting: number }>(
        `SELECT TOTAL(debit - credit) AS booked, (SELECT TOTAL(amount) FROM stock_fractions) AS waiting
         FROM journal_lines JOIN accounts ON accounts.id = account_id WHERE code LIKE '123%'`,
      ) ?? {}
    const { worth } = agreementOf({ companyId: COMPANY }, booked)
    assert.ok(Math.abs(booked + waiting - worth) < 0.0001, `${booked} and ${waiting} waiting for ${worth}`)
  }
})

it('keeps parties, ledger and stock equal while goods are counted', () => {
  const count = () =>
    createStockMove(ctx, {
      type: 'ADJUSTMENT',
      productId: pick(['prd_1', 'prd_2', 'prd_3']),
      quantity: 1 + randomBelow(60),
      warehouseId: pick(['wh_1', 'wh_2']),
    })
  trade([...ACTIONS, ['a count', count]])
})
