import assert from 'node:assert/strict'
import { it } from 'node:test'
import { ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, FLOUR, stockUp } from '../../../tests/workshop.ts'
import { issueMaterialsToProduction } from '../../manufacturing/orders/issue.ts'
import { reverseMaterialIssue } from '../../manufacturing/orders/issueReversal.ts'
import { releaseProductionOrder } from '../../manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../../manufacturing/orders/receipt.ts'
import { reverseFinishedGoodsReceipt } from '../../manufacturing/orders/receiptReversal.ts'
import { recordScrapAndLoss } from '../../manufacturing/orders/scrap.ts'
import { db } from '../connections.ts'
import { v130 } from './130_costs_of_production_by_day.ts'

const ctx = ctxOf()

it('migration 130 restores the links between production moves and their reversals', () => {
  for (const product of [FLOUR, BAG]) stockUp(product, 1000)
  const day = { date: '2026-03-02' }
  for (const target of [10, 20]) {
    const { id } = releaseProductionOrder(ctx, addOrder(addBill(), target).id)
    for (const quantity of [1, 2]) {
      issueMaterialsToProduction(ctx, id, { ...day, items: [{ productId: FLOUR, quantity }] })
      reverseMaterialIssue(ctx, id, { ...day, productId: FLOUR })
    }
    issueMaterialsToProduction(ctx, id, day)
    for (const quantity of [1, 2, 3]) receiveFinishedGoods(ctx, id, { ...day, quantity })
    for (const _ of [3, 2]) reverseFinishedGoodsReceipt(ctx, id, day)
    receiveFinishedGoods(ctx, id, { ...day, quantity: 4 })
    recordScrapAndLoss(ctx, id, { ...day, productId: BAG, quantity: 1 })
  }
  const readLinks = () => [
    db.all('SELECT id, undoes FROM stock_moves ORDER BY rowid'),
    db.all('SELECT id, stock_move_id FROM production_finished_goods_receipts ORDER BY rowid'),
  ]
  const known = readLinks()
  db.run('UPDATE stock_moves SET undoes = NULL')
  db.run('UPDATE production_finished_goods_receipts SET stock_move_id = NULL')
  db.run('UPDATE production_scrap_logs SET last_move = NULL')
  db.transaction(() => v130.up(db.getDatabase()))
  assert.deepEqual(readLinks(), known)
  assert.equal(db.get('SELECT 1 FROM production_scrap_logs WHERE last_move IS NULL'), undefined)
})
