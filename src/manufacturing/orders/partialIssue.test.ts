/** Materials come in part, and goods are received in between: each piece costs what it is made of. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { BAG, bill, FLOUR, order, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { setProductCost } from '../../stock/cost.ts'
import { closeProductionOrder } from './ending.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { releaseProductionOrder } from './lifecycle.ts'
import { requireProductionOrder } from './orders.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { returnMaterialsFromProduction } from './returns.ts'
import { reverseMaterialIssue } from './reversal.ts'
import { recordScrapAndLoss } from './scrap.ts'

const ctx = ctxOf()
for (const product of [FLOUR, BAG]) stockUp(product, 1000)
const costs = (productId: string, cost: number) => db.transaction(() => setProductCost(ctx, productId, cost))
costs(FLOUR, 100)
costs(BAG, 10)

/** Ten pieces, of which each takes a kilogram at 100 and a bag at 10, and 5 of wages. */
const recipe = bill({
  laborCost: 50,
  overheadCost: 0,
  items: [
    { rawMaterialId: FLOUR, quantity: 10 },
    { rawMaterialId: BAG, quantity: 10 },
  ],
})

type Act = readonly [kind: 'flour' | 'bags' | 'back' | 'spoil' | 'make' | 'price', quantity: number]

function run(acts: readonly Act[]): { id: string; paid: number[] } {
  costs(FLOUR, 100)
  const { id } = releaseProductionOrder(ctx, order(recipe, 10).id)
  const issue = (productId: string) => (quantity: number) =>
    issueMaterialsToProduction(ctx, id, { items: [{ productId, quantity }] })
  const does: Record<Act[0], (quantity: number) => unknown> = {
    flour: issue(FLOUR),
    bags: issue(BAG),
    back: (quantity) => returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity }),
    spoil: (quantity) => recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity }),
    make: (quantity) => receiveFinishedGoods(ctx, id, { quantity }),
    price: (cost) => costs(FLOUR, cost),
  }
  for (const [kind, quantity] of acts) does[kind](quantity)
  const receipts = requireProductionOrder(COMPANY, id).receipts.toReversed()
  return { id, paid: receipts.map(({ unit_cost }) => Math.round(unit_cost * 100) / 100) }
}

it('goods cost what is in them, however their materials have come', () => {
  const cases: Record<string, [acts: Act[], paid: number[]]> = {
    'all at once': [
      [
        ['flour', 10],
        ['bags', 10],
        ['make', 4],
        ['make', 6],
      ],
      [115, 115],
    ],
    'one of them in part': [
      [
        ['flour', 5],
        ['bags', 10],
        ['make', 5],
        ['flour', 5],
        ['make', 5],
      ],
      [115, 115],
    ],
    'piece by piece': [
      [
        ['flour', 5],
        ['bags', 5],
        ['make', 3],
        ['make', 2],
        ['flour', 5],
        ['bags', 5],
        ['make', 1],
        ['make', 4],
      ],
      [115, 115, 115, 115],
    ],
    'dearer later': [
      [
        ['flour', 5],
        ['bags', 10],
        ['make', 5],
        ['price', 200],
        ['flour', 5],
        ['make', 2],
        ['make', 3],
      ],
      [115, 215, 215],
    ],
    'some of it sent back': [
      [
        ['flour', 8],
        ['bags', 10],
        ['make', 5],
        ['back', 3],
        ['flour', 5],
        ['make', 5],
      ],
      [115, 115],
    ],
    'most of it spoiled': [
      [
        ['flour', 10],
        ['bags', 10],
        ['spoil', 8],
        ['make', 2],
      ],
      [115],
    ],
    // Nobody knows which pieces have taken the rest.
    'more than planned': [
      [
        ['flour', 20],
        ['bags', 10],
        ['make', 5],
        ['make', 5],
      ],
      [215, 215],
    ],
  }
  for (const [how, [acts, paid]] of Object.entries(cases)) assert.deepEqual(run(acts).paid, paid, how)
  assertBooksAgree()
})

it('an order that ends with what its materials were enough for has lost none of them', () => {
  const { id } = run([
    ['flour', 5],
    ['bags', 5],
    ['make', 5],
  ])
  assert.equal(requireProductionOrder(COMPANY, id).wip_cost, 25)
  closeProductionOrder(ctx, id)
  assertBooksAgree()
})

it('nothing comes back that is in finished goods', () => {
  const { id } = run([
    ['flour', 10],
    ['bags', 10],
    ['make', 9],
  ])
  const held = () => requireProductionOrder(COMPANY, id).wip_cost
  assert.throws(() => returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity: 2 }), /\(1\)/)
  assert.throws(() => reverseMaterialIssue(ctx, id, { productId: FLOUR, quantity: 2 }), /صافي الكمية/)
  assert.equal(held(), 115)
  returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity: 1 })
  reverseMaterialIssue(ctx, id, { productId: BAG, quantity: 1 })
  assert.equal(held(), 5)
  assertBooksAgree()
})
