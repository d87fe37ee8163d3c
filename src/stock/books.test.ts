import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { insertRow } from '../db/rows.ts'
import { createStockMove } from './moves/recording.ts'
import { getProductWarehouseStock } from './warehouses/stock.ts'
import { transferStock } from './warehouses/transfers.ts'

const STEPS = 500
const ctx = ctxOf()

addYear(2026, { is_active: 1 })
// Goods may leave before they have come, so that every act finds something to do.
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
const products = ['prd_tea', 'prd_salt', 'prd_oil']
for (const id of products) insertRow('products', { id, company_id: COMPANY, name: id, cost_price: 3 })
const warehouses = ['wh_main', 'wh_shop']
for (const id of warehouses) insertRow('warehouses', { id, company_id: COMPANY, code: id, name: id })

/** The same numbers in every run, so that a failure can be repeated. */
let state = 20260315
function random(below: number): number {
  state = (state * 48271) % 2147483647
  return state % below
}
const pick = <T>(list: readonly T[]): T => list[random(list.length)] as T

const anyDay = (): string => `2026-0${1 + random(9)}-${10 + random(20)}`
const anyQuantity = (): number => (1 + random(4000)) / 8

/** Moves one product in one warehouse on any day, also before days that have been counted already. */
const move = (type: string) => () =>
  createStockMove(ctx, {
    type,
    productId: pick(products),
    warehouseId: pick(warehouses),
    quantity: anyQuantity(),
    date: anyDay(),
  })

/** Moves a part of everything that a warehouse has to the other one. */
function transfer(): void {
  const [from, to] = (random(2) ? warehouses : warehouses.toReversed()) as [string, string]
  const items = products
    .map((productId) => ({
      productId,
      quantity: Math.floor(getProductWarehouseStock(COMPANY, from, productId) / 2),
    }))
    .filter(({ quantity }) => quantity > 0)
  if (items.length > 0)
    transferStock(ctx, { fromWarehouseId: from, toWarehouseId: to, items, date: anyDay() })
}

const ACTS: readonly [name: string, act: () => unknown][] = [
  ['a receipt', move('IN')],
  ['an issue', move('OUT')],
  ['a count', move('ADJUSTMENT')],
  ['a transfer', transfer],
]

it('keeps in products and warehouses what all moves have left of them', () => {
  for (let step = 1; step <= STEPS; step++) {
    const [name, act] = pick(ACTS)
    act()
    assertStockAgrees(`${name} in step ${step}`)
    assertBooksAgree(`${name} in step ${step}`)
  }
})
