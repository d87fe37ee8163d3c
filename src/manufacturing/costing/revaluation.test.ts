import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE } from '../../../tests/workshop.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { getWarehouseMovementReport } from '../../stock/moves/movementReport.ts'
import { updateProduct } from '../../stock/products/maintenance.ts'
import { getProduct } from '../../stock/products/products.ts'
import { toggleBomActive, updateBom } from '../bills/maintenance.ts'
import { cancelProductionOrder } from '../orders/ending.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'
import { returnMaterialsFromProduction } from '../orders/returns.ts'

const ctx = ctxOf()

function post(docType: string, warehouses: object, item: object): void {
  const document = createDocument(ctx, { docType, documentDate: '2026-03-02', ...warehouses, items: [item] })
  postDocument(ctx, document.id)
}
const receive = (productId: string, quantity: number, unitCost: number) =>
  post('RECEIPT', { destinationWarehouseId: STORE }, { productId, quantity, unitCost })

/** Account balance and stock value of each warehouse. */
const accountsAndStock = () =>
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
    accountsAndStock(),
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

const IN_STOCK = 'توجد كمية من المنتج بالمخازن، وتبقى بالتكلفة التي دخلت بها.'

const costOf = (productId: string) => getProduct(COMPANY, productId)?.cost_price

it('finished goods keep their production cost until a user changes it', async () => {
  receive(FLOUR, 105, 2)
  receive(BAG, 10, 0.5)
  const recipe = addBill()
  const { id } = addOrder(recipe, 10)
  releaseProductionOrder(ctx, id)
  issueMaterialsToProduction(ctx, id, {})
  receiveFinishedGoods(ctx, id, { quantity: 10 })
  await assertWorth('ten loaves at 2.1', 200, 21)

  receive(FLOUR, 100, 4)
  updateProduct(ctx, BAG, { cost_price: 7 })
  const { costSync, unitCost } = updateBom(ctx, recipe, { laborCost: 400 })
  assert.deepEqual([unitCost, costSync?.synchronized, costSync?.message], [48.7, false, IN_STOCK])
  assert.match(toggleBomActive(ctx, recipe).message + toggleBomActive(ctx, recipe).message, /بنجاح\.$/)
  await assertWorth('higher costs of flour, bags and labour', 600, 21)
  updateProduct(ctx, BREAD, { cost_price: 5.555 })
  await assertWorth('cost of bread set by hand', 600, 55.55)
  updateProduct(ctx, FLOUR, { cost_price: 1 })
  await assertWorth('lower cost of flour', 200, 55.55)
  post('ISSUE', { sourceWarehouseId: SHOP }, { productId: BREAD, quantity: 10 })
  await assertWorth('last loaf issued', 200, 0)
  // Without stock, the cost follows the bill again.
  assert.equal(costOf(BREAD), 47.7)

  // Without ledger posting for manufacturing, the inventory accounts still include purchases.
  settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'false', 'manufacturing')
  updateProduct(ctx, FLOUR, { cost_price: 2 })
  await assertWorth('higher cost of flour without ledger posting for manufacturing', 400, 0)
})

it('a higher cost of a component leaves existing stock of other products unchanged', async () => {
  settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'true', 'manufacturing')
  const items = [{ rawMaterialId: BREAD, quantity: 1 }]
  addBill({ finishedProductId: SALT, outputUnit: 'kg', yieldQuantity: 1, items })
  receive(SALT, 4, 400)
  receive(BAG, 10, 7)
  const { id } = addOrder(addBill({ laborCost: 0, overheadCost: 0 }), 10, { startDate: '2026-03-02' })
  releaseProductionOrder(ctx, id)
  issueMaterialsToProduction(ctx, id, {})
  issueMaterialsToProduction(ctx, id, { items: [{ productId: FLOUR, quantity: 95 }] })
  receiveFinishedGoods(ctx, id, { quantity: 10 })
  assert.deepEqual([costOf(BREAD), costOf(SALT)], [27, 400])
  await assertWorth('bread with ten times the flour', 1800, 270)
})

it('returned materials are valued at their issue cost, despite later price changes', async () => {
  receive(BAG, 10, 7)
  const { id } = addOrder(addBill(), 10)
  releaseProductionOrder(ctx, id)
  issueMaterialsToProduction(ctx, id, {})
  receive(FLOUR, 100, 4)
  await assertWorth('higher cost of flour', 2190, 270)
  returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity: 5 })
  await assertWorth('unused flour returned', 2200, 270)
  issueMaterialsToProduction(ctx, id, {})
  cancelProductionOrder(ctx, id, {})
  await assertWorth('order cancelled', 2270, 270)
})
