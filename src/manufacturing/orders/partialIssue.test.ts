/**
 * Materials are issued in parts, with receipts in between. Each piece must cost what its own materials cost.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, FLOUR, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { setProductCost } from '../../stock/cost.ts'
import { closeProductionOrder } from './ending.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { reverseMaterialIssue } from './issueReversal.ts'
import { releaseProductionOrder } from './lifecycle.ts'
import { requireProductionOrder } from './orders.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { returnMaterialsFromProduction } from './returns.ts'
import { recordScrapAndLoss } from './scrap.ts'

const ctx = ctxOf()
for (const product of [FLOUR, BAG]) stockUp(product, 1000)
const costs = (productId: string, cost: number) => db.transaction(() => setProductCost(ctx, productId, cost))
costs(FLOUR, 100)
costs(BAG, 10)

/** For ten pieces. Each takes 1 kg of flour at 100, a bag at 10 and wages of 5. */
const recipe = addBill({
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
  const { id } = releaseProductionOrder(ctx, addOrder(recipe, 10).id)
  const issue = (productId: string) => (quantity: number) =>
    issueMaterialsToProduction(ctx, id, { items: [{ productId, quantity }] })
  const steps: Record<Act[0], (quantity: number) => unknown> = {
    flour: issue(FLOUR),
    bags: issue(BAG),
    back: (quantity) => returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity }),
    spoil: (quantity) => recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity }),
    make: (quantity) => receiveFinishedGoods(ctx, id, { quantity }),
    price: (cost) => costs(FLOUR, cost),
  }
  for (const [kind, quantity] of acts) steps[kind](quantity)
  const receipts = requireProductionOrder(COMPANY, id).receipts.toReversed()
  return { id, paid: receipts.map(({ unit_cost }) => Math.round(unit_cost * 100) / 100) }
}

it('finished goods cost what their materials cost, however these were issued', () => {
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
    'flour in two parts': [
      [
        ['flour', 5],
        ['bags', 10],
        ['make', 5],
        ['flour', 5],
        ['make', 5],
      ],
      [115, 115],
    ],
    'both materials in two parts': [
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
    'flour at a higher price later': [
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
    'some flour returned': [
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
    'most flour scrapped': [
      [
        ['flour', 10],
        ['bags', 10],
        ['spoil', 8],
        ['make', 2],
      ],
      [115],
    ],
    // The surplus cannot be assigned to single pieces, so all of them share it.
    'more flour than planned': [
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

it('closing an order after its issued materials are used up keeps the books in agreement', () => {
  const { id } = run([
    ['flour', 5],
    ['bags', 5],
    ['make', 5],
  ])
  assert.equal(requireProductionOrder(COMPANY, id).wip_cost, 25)
  closeProductionOrder(ctx, id)
  assertBooksAgree()
})

it('refuses the return of materials that are already in finished goods', () => {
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
