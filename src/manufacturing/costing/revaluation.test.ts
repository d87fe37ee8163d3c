import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { BAG, BREAD, bill, FLOUR, order, SHOP, STORE } from '../../../tests/workshop.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { getWarehouseMovementReport } from '../../stock/moves/movementReport.ts'
import { updateProduct } from '../../stock/products/maintenance.ts'
import { getProduct } from '../../stock/products/products.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'

const ctx = ctxOf()

function post(docType: string, place: object, item: object): void {
  const document = createDocument(ctx, { docType, documentDate: '2026-03-02', ...place, items: [item] })
  postDocument(ctx, document.id)
}
const receive = (productId: string, quantity: number, unitCost: number) =>
  post('RECEIPT', { destinationWarehouseId: STORE }, { productId, quantity, unitCost })

/** For each warehouse what its account says, and what its goods are worth. */
const worth = () =>
  db
    .all<{ account: number; shelf: number }>(
      `SELECT account.balance AS account, TOTAL(held.quantity * product.cost_price) AS shelf
       FROM warehouses warehouse JOIN accounts account ON account.id = warehouse.account_id
       LEFT JOIN warehouse_stock held ON held.warehouse_id = warehouse.id
       LEFT JOIN products product ON product.id = held.product_id
       WHERE warehouse.id IN (?, ?) GROUP BY warehouse.id ORDER BY warehouse.id = ? DESC`,
      STORE,
      SHOP,
      STORE,
    )
    .map(({ account, shelf }) => [round(account), round(shelf)])

async function assertWorth(after: string, store: number, shop: number): Promise<void> {
  assert.deepEqual(
    worth(),
    [
      [store, store],
      [shop, shop],
    ],
    after,
  )
  assert.equal((await getWarehouseMovementReport(COMPANY)).reconciliation.discrepancy, 0, after)
  assertBooksAgree(after)
  assertStockAgrees(after)
}

it('accounts and shelves say the same, whatever becomes of the cost of what is made', async () => {
  receive(FLOUR, 105, 2)
  receive(BAG, 10, 0.5)
  const { id } = order(bill(), 10)
  releaseProductionOrder(ctx, id)
  issueMaterialsToProduction(ctx, id, {})
  receiveFinishedGoods(ctx, id, { quantity: 10 })
  await assertWorth('ten loaves at 2.1', 200, 21)

  receive(FLOUR, 100, 4)
  assert.equal(getProduct(COMPANY, BREAD)?.cost_price, 2.6)
  await assertWorth('dearer flour', 600, 26)
  updateProduct(ctx, BREAD, { cost_price: 5.555 })
  await assertWorth('a cost that somebody says', 600, 55.55)
  updateProduct(ctx, FLOUR, { cost_price: 1 })
  await assertWorth('cheaper flour, and bread with it', 200, 16)
  post('ISSUE', { sourceWarehouseId: SHOP }, { productId: BREAD, quantity: 10 })
  await assertWorth('the last loaf', 200, 0)

  // Who keeps production out of his ledger has in it what he buys.
  settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'false', 'manufacturing')
  updateProduct(ctx, FLOUR, { cost_price: 2 })
  await assertWorth('dearer flour without production', 400, 0)
})
