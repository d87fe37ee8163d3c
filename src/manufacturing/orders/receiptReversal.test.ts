import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, TODAY } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { getLots } from '../../stock/lots/lots.ts'
import { getSerials } from '../../stock/lots/serials.ts'
import { createStockMove } from '../../stock/moves/recording.ts'
import { availableStock } from '../../stock/reading.ts'
import { cancelProductionOrder } from './ending.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { releaseProductionOrder } from './lifecycle.ts'
import { getProductionOrder } from './orders.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { reverseFinishedGoodsReceipt } from './receiptReversal.ts'

const ctx = ctxOf()
const bomId = addBill()
for (const product of [FLOUR, BAG]) stockUp(product, 1000)
const started = () => {
  const { id } = releaseProductionOrder(ctx, addOrder(bomId, 10).id)
  return issueMaterialsToProduction(ctx, id, {}).id
}
const bread = () => availableStock(COMPANY, { productId: BREAD, warehouseId: SHOP })
const stateOf = (id: string) => {
  const found = getProductionOrder(COMPANY, id)
  return [found?.status, found?.produced_quantity, found?.wip_cost, bread()]
}
const undo = (id: string, data = {}) => reverseFinishedGoodsReceipt(ctx, id, data)

it('a reversed receipt restores the order, the stock and the costs before it', () => {
  const id = started()
  receiveFinishedGoods(ctx, id, { quantity: 2 })
  const before = stateOf(id)
  const units = { lotNumber: 'L-7', serialNumbers: ['S-1', 'S-2'] }
  const { receipts } = receiveFinishedGoods(ctx, id, { quantity: 5, markAsCompleted: true, ...units })
  assert.equal(stateOf(id)[0], 'COMPLETED')

  assert.throws(() => undo(id, { receiptId: receipts[1]?.id }), /الاستلام الأحدث أولاً/)
  undo(id, { receiptId: receipts[0]?.id })
  assert.deepEqual(stateOf(id), before)
  assert.deepEqual([getLots(COMPANY, {}).length, getSerials(COMPANY).length], [0, 0])
  assertBooksAgree()
  assertStockAgrees()

  // The corrected receipt can use the same lot and serial numbers. An order without receipts can be
  // cancelled.
  receiveFinishedGoods(ctx, id, { quantity: 1, ...units })
  undo(id)
  undo(id)
  assert.throws(() => undo(id), /لا يوجد استلام/)
  assert.equal(cancelProductionOrder(ctx, id, {}).status, 'CANCELLED')
  assert.equal(availableStock(COMPANY, { productId: FLOUR, warehouseId: STORE }), 1000)
  assertBooksAgree()
})

it('refuses to reverse a receipt on a day before it', () => {
  const id = started()
  const received = stateOf(receiveFinishedGoods(ctx, id, { quantity: 10, date: '2026-03-02' }).id)
  assert.throws(() => undo(id, { date: '2026-03-01' }), /لا يمكن أن يسبق تاريخ الاستلام \(2026-03-02\)/)
  assert.deepEqual(stateOf(id), received)
  undo(id, { date: '2026-03-02' })
})

it('refuses to reverse a receipt if its goods have left the warehouse', () => {
  const id = started()
  receiveFinishedGoods(ctx, id, { quantity: 10 })
  createStockMove(ctx, { type: 'OUT', productId: BREAD, warehouseId: SHOP, quantity: 1, date: '2026-03-02' })
  assert.throws(() => undo(id), /المتاح في المستودع من المنتج \(9\) أقل من الكمية المستلمة \(10\)/)
})

it('reverses part of a receipt after some of its goods were sold, and keeps counted stock', () => {
  const shelf = { productId: BREAD, warehouseId: SHOP, date: TODAY }
  const id = started()
  receiveFinishedGoods(ctx, id, { quantity: 10 })
  createStockMove(ctx, { ...shelf, type: 'OUT', quantity: bread() - 7 })
  assert.throws(() => undo(id, { quantity: 10 }), /يجب أن تكون أقل من المستلمة \(10\)/)
  assert.throws(() => undo(id, { quantity: 2 }), /المتاح في المستودع من المنتج \(7\)/)
  undo(id, { quantity: 4 })
  const { status, produced_quantity, receipts } = getProductionOrder(COMPANY, id) ?? {}
  assert.deepEqual([status, produced_quantity, receipts?.length, bread()], ['PARTIALLY_COMPLETED', 4, 1, 1])

  createStockMove(ctx, { ...shelf, type: 'ADJUSTMENT', quantity: 2 })
  const late = started()
  receiveFinishedGoods(ctx, late, { quantity: 8, date: '2026-03-02', markAsCompleted: true })
  undo(late, { quantity: 4 })
  assert.deepEqual(stateOf(late), ['COMPLETED', 4, 0, 2])
  assertBooksAgree()
  assertStockAgrees()
})

it('reverses a receipt of last year in that year if its balances were not carried forward', () => {
  addYear(2025)
  const date = '2025-12-30'
  for (const productId of [FLOUR, BAG])
    createStockMove(ctx, { type: 'IN', productId, warehouseId: STORE, quantity: 10, date })
  const { id } = releaseProductionOrder(ctx, addOrder(bomId, 10, { startDate: date }).id)
  issueMaterialsToProduction(ctx, id, {})
  receiveFinishedGoods(ctx, id, { quantity: 10 })
  undo(id)
  assert.deepEqual(
    db.get(
      `SELECT move_date, quantity FROM stock_moves WHERE reference_id = ? AND reference_type = 'FINISHED_GOODS_REVERSAL'`,
      id,
    ),
    { move_date: '2025-12-31', quantity: 10 },
  )
  assertBooksAgree()
  assertStockAgrees()
})
