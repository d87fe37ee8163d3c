/**
 * Applies random movements to production orders. After each one, work in progress, stock and ledger must
 * agree.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { createLot } from '../../stock/lots/lots.ts'
import { recordDirectLaborAndOverhead, recordProductionCostAllocation } from './costs.ts'
import { cancelProductionOrder, closeProductionOrder } from './ending.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { reverseMaterialIssue } from './issueReversal.ts'
import { completeProductionOrder, releaseProductionOrder } from './lifecycle.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { reverseFinishedGoodsReceipt } from './receiptReversal.ts'
import { returnMaterialsFromProduction } from './returns.ts'
import { recordScrapAndLoss } from './scrap.ts'

const STEPS = 800
const ctx = ctxOf()

// Three decimal places reveal amounts that are rounded to two.
settings.write(COMPANY, 'number_decimal_places', '3', 'general')
const bomId = addBill()
for (const product of [FLOUR, BAG, SALT]) stockUp(product, 100_000)
const lotId = createLot(ctx, { productId: FLOUR, lotNumber: 'L1', initialQuantity: 5000 }).id

/** A fixed seed, so that a failure can be reproduced. */
let state = 20260315
function random(below: number): number {
  state = (state * 48271) % 2147483647
  return state % below
}
const pick = <T>(list: readonly T[]): T => list[random(list.length)] as T
const quantity = () => (1 + random(80)) / 8
const amount = () => (1 + random(50_000)) / 1000
const date = () => `2026-0${3 + random(4)}-1${random(10)}`
const material = () => pick([FLOUR, FLOUR, BAG, SALT])

const ids: string[] = []

const steps = {
  plan() {
    const { id } = addOrder(bomId, 10 + random(40))
    ids.push(releaseProductionOrder(ctx, id).id)
  },
  issueAll: (id: string) => issueMaterialsToProduction(ctx, id, { date: date() }),
  issue: (id: string) =>
    issueMaterialsToProduction(ctx, id, {
      date: date(),
      warehouseId: STORE,
      items: [
        { productId: FLOUR, quantity: quantity(), lotId: pick([lotId, '']) },
        { productId: material(), quantity: quantity(), unitCost: pick([undefined, amount()]) },
      ],
    }),
  giveBack: (id: string) =>
    returnMaterialsFromProduction(ctx, id, {
      date: date(),
      warehouseId: pick([STORE, SHOP]),
      items: [{ productId: material(), quantity: quantity(), unitCost: pick([undefined, amount()]) }],
    }),
  reverse: (id: string) =>
    reverseMaterialIssue(ctx, id, {
      date: date(),
      productId: material(),
      quantity: pick([undefined, quantity()]),
    }),
  work: (id: string) =>
    recordDirectLaborAndOverhead(ctx, id, { date: date(), laborHours: random(4), machineHours: random(3) }),
  allocateCost: (id: string) =>
    recordProductionCostAllocation(ctx, id, {
      date: date(),
      costType: pick(['LABOR', 'MACHINE', 'OVERHEAD', 'PACKAGING', 'OTHER_DIRECT', 'SCRAP']),
      amount: amount(),
    }),
  scrap: (id: string) =>
    recordScrapAndLoss(ctx, id, {
      date: date(),
      productId: material(),
      quantity: quantity(),
      scrapCost: pick([undefined, amount()]),
      recoverableValue: pick([undefined, amount()]),
    }),
  receive: (id: string) =>
    receiveFinishedGoods(ctx, id, {
      date: date(),
      quantity: quantity(),
      markAsCompleted: random(6) === 0,
      warehouseId: pick([STORE, SHOP]),
    }),
  reverseReceipt: (id: string) => reverseFinishedGoodsReceipt(ctx, id, { date: date(), quantity: random(3) }),
  complete: (id: string) => completeProductionOrder(ctx, id),
  close: (id: string) => closeProductionOrder(ctx, id, { date: date() }),
  cancel: (id: string) => cancelProductionOrder(ctx, id, { date: date(), reason: 'صرف خامات رقم SM-00001' }),
}

type Step = keyof typeof steps

const ALL_STEPS = Object.keys(steps) as Step[]
/** Steps that do not end an order, chosen more often than the others. */
const FREQUENT_STEPS: readonly Step[] = [
  'issueAll',
  'issue',
  'receive',
  'receive',
  'scrap',
  'giveBack',
  'reverse',
]

const read = (query: string): number => db.get<{ value: number }>(query, COMPANY)?.value ?? 0

/** Difference between the work in progress account and the costs held by the orders. */
const wipDiscrepancy = () =>
  round(
    read("SELECT balance AS value FROM accounts WHERE company_id = ? AND code = '1250'") -
      read('SELECT TOTAL(wip_cost) AS value FROM production_orders WHERE company_id = ?'),
    3,
  )

it(`work in progress, stock and ledger agree after each of ${STEPS} random movements`, () => {
  const done = new Map<string, number>()
  for (let step = 0; step < STEPS; step++) {
    const name = pick(random(2) ? FREQUENT_STEPS : ALL_STEPS)
    const id = random(3) ? ids.at(-1 - random(4)) : pick(ids)
    if (name !== 'plan' && !id) continue
    try {
      steps[name](id ?? '')
      done.set(name, (done.get(name) ?? 0) + 1)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
    }
    const what = `step ${step} (${name})`
    assert.equal(wipDiscrepancy(), 0, `Work in progress differs from the orders after ${what}.`)
    assertStockAgrees(what)
    if (step % 20 === 0) assertBooksAgree(what)
  }
  assertBooksAgree('all steps')
  for (const name of ALL_STEPS) assert.ok((done.get(name) ?? 0) > 3, `Rarely succeeded: ${name}`)
  const made = read(`SELECT TOTAL(produced_quantity) AS value FROM production_orders WHERE company_id = ?`)
  assert.equal(
    read(`SELECT stock_quantity AS value FROM products WHERE company_id = ? AND id = '${BREAD}'`),
    made,
  )
})
