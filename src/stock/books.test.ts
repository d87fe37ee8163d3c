import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { round } from '../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { pick, randomBelow } from '../../tests/random.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { getAccount } from '../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { createDocument } from './documents/drafts.ts'
import { type DocumentType, kindOf } from './documents/kinds.ts'
import { postDocument } from './documents/posting.ts'
import { reverseDocument } from './documents/reversal.ts'
import { createStockMove } from './moves/recording.ts'
import { createWarehouse } from './warehouses/maintenance.ts'
import { getProductWarehouseStock } from './warehouses/stock.ts'
import { transferStock } from './warehouses/transfers.ts'

const STEPS = 500
/** The currency of the company has three decimals, like the dinar. */
const DECIMALS = 3
const ctx = ctxOf()

addYear(2026, { is_active: 1 })
seedDefaultAccounts(COMPANY)
settings.write(COMPANY, 'number_decimal_places', `${DECIMALS}`, 'general')
const products = ['prd_tea', 'prd_salt', 'prd_oil']
for (const id of products) insertRow('products', { id, company_id: COMPANY, name: id, cost_price: 3 })
const accounts = new Map(
  ['المخزن', 'المعرض']
    .map((name) => createWarehouse(ctx, { name }))
    .map(({ id, account_id }) => [id, account_id]),
)
const warehouses = [...accounts.keys()]

const inAnyOrder = () => (randomBelow(2) ? warehouses : warehouses.toReversed()) as [string, string]

const anyDay = (): string => `2026-0${1 + randomBelow(9)}-${10 + randomBelow(19)}`
const anyQuantity = (): number => (1 + randomBelow(4000)) / 8

/** Moves a random product on a random day, which may lie before an existing count. */
const move = (type: string) => () =>
  createStockMove(ctx, {
    type,
    productId: pick(products),
    warehouseId: pick(warehouses),
    quantity: anyQuantity(),
    date: anyDay(),
  })

/** Transfers half of all products in one warehouse to the other. */
function transfer(): void {
  const [from, to] = inAnyOrder()
  const items = products
    .map((productId) => ({
      productId,
      quantity: Math.floor(getProductWarehouseStock(COMPANY, from, productId) / 2),
    }))
    .filter(({ quantity }) => quantity > 0)
  if (items.length > 0)
    transferStock(ctx, { fromWarehouseId: from, toWarehouseId: to, items, date: anyDay() })
}

/** The direction in which each document type changes the stock of its source and destination. */
const DOCUMENTS = {
  RECEIPT: [0, 1],
  FG_RECEIPT: [0, 1],
  PROD_RETURN: [0, 1],
  ISSUE: [-1, 0],
  PROD_ISSUE: [-1, 0],
  TRANSFER: [-1, 1],
  ADJUSTMENT: [1, 0],
  COUNT: [1, 0],
} as const satisfies Record<DocumentType, readonly [source: number, destination: number]>
const KINDS = Object.keys(DOCUMENTS) as (keyof typeof DOCUMENTS)[]

/** The value that documents have added to each warehouse. */
const worth = new Map(warehouses.map((id) => [id, 0]))
const posted: { id: string; values: [warehouseId: string, value: number][] }[] = []

function addValues(values: [warehouseId: string, value: number][]): void {
  for (const [id, value] of values) worth.set(id, round((worth.get(id) ?? 0) + value, DECIMALS))
}

/** Posts a document of a random type for one product, within the available quantity. */
function writeDocument(documentDate: string): void {
  const [docType, productId, [from, to]] = [pick(KINDS), pick(products), inAnyOrder()]
  const [atSource, atDestination] = DOCUMENTS[docType]
  const available = Math.floor(getProductWarehouseStock(COMPANY, from, productId) / 2)
  const quantity = atSource < 0 ? available : anyQuantity()
  if (quantity <= 0) return
  const unitCost = docType.endsWith('RECEIPT') ? anyQuantity() / 10 : undefined
  const { id, items } = createDocument(ctx, {
    docType,
    documentDate,
    sourceWarehouseId: from,
    destinationWarehouseId: to,
    purpose: pick(['', ...Object.keys(kindOf(docType).purposes ?? {})]),
    items: [{ productId, quantity, unitCost }],
  })
  postDocument(ctx, id)
  const value = sum(items, ({ difference_quantity, unit_cost }) => difference_quantity * unit_cost, DECIMALS)
  const values: [string, number][] = [
    [from, atSource * value],
    [to, atDestination * value],
  ]
  addValues(values)
  posted.push({ id, values })
}

function reverseAny(): void {
  const [document] = posted.splice(randomBelow(posted.length), 1)
  if (!document) return
  reverseDocument(ctx, document.id, '')
  addValues(document.values.map(([id, value]) => [id, -value]))
}

/**
 * Amounts that were booked in addition to the documents: corrected count results and differences from changed costs.
 */
const otherBookings = (accountId: string | null | undefined): number =>
  db.get<{ value: number }>(
    `SELECT TOTAL(line.debit - line.credit) AS value FROM journal_lines line JOIN journal_entries je ON je.id = line.entry_id
     WHERE line.account_id = ? AND (je.reference_type = 'COST_CHANGE' OR je.description LIKE 'فرق %' OR je.id IN (
       SELECT reversal_entry_id FROM journal_entries WHERE description LIKE 'فرق %'))`,
    accountId,
  )?.value ?? 0

function assertWorth(after: string): void {
  for (const [id, value] of worth) {
    const account = getAccount(COMPANY, accounts.get(id))
    assert.equal(
      round(account?.balance, DECIMALS),
      round(value + otherBookings(account?.id), DECIMALS),
      `${id} after ${after}`,
    )
  }
}

it('keeps the inventory accounts equal to the value of the stock after random documents', () => {
  for (let step = 0; step < STEPS; step++) {
    writeDocument(`2026-01-${10 + Math.floor((step * 20) / STEPS)}`)
    const goods = db.get<{ value: number }>('SELECT SUM(stock_quantity * cost_price) AS value FROM products')
    const booked = [...accounts.values()].map((id) => getAccount(COMPANY, id)?.balance)
    const difference = Math.abs((goods?.value ?? 0) - sum(booked, undefined, DECIMALS))
    assert.ok(difference <= 0.01, `${difference} after step ${step}`)
    assertWorth(`step ${step}`)
  }
})

const ACTIONS: readonly [name: string, act: () => unknown][] = [
  ['a receipt', move('IN')],
  ['an issue', move('OUT')],
  ['a count', move('ADJUSTMENT')],
  ['a transfer', transfer],
  ['a document', () => writeDocument(anyDay())],
  ['a reversal', reverseAny],
]

const daysKept = () =>
  db.all(
    `SELECT product_id, warehouse_id, day, held_in_year AS held, ROUND(worth_in_year, 6) AS worth FROM stock_days
     ORDER BY product_id, warehouse_id, day`,
  )

it('keeps products, warehouses and daily balances equal to the sum of all moves after random actions', () => {
  // Allow negative stock, so that every random action can be carried out.
  settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
  for (let step = 1; step <= STEPS; step++) {
    const [name, act] = pick(ACTIONS)
    act()
    const after = `${name} in step ${step}`
    assertStockAgrees(after)
    assertBooksAgree(after)
    assertWorth(after)
  }
  const kept = daysKept()
  recomputeStockDays(db)
  assert.deepEqual(kept, daysKept())
})
