/**
 * A manufactured product costs what its bill of materials says while none is in stock. Returned goods keep
 * the cost at which they left.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { insertRow } from '../src/db/rows.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { updateBom } from '../src/manufacturing/bills/maintenance.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { returnMaterialsFromProduction } from '../src/manufacturing/orders/returns.ts'
import { getProduct } from '../src/stock/products/products.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { voidInvoice } from '../src/trading/invoices/voiding.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { assertBooksAgree, assertStockAgrees } from './books.ts'
import { COMPANY, ctxOf } from './harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, stockUp } from './workshop.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, 'fy_2026')
insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مقهى النيل' })
for (const product of [FLOUR, BAG]) stockUp(product, 100)

const sell = () =>
  createInvoice(ctx, SIDES.sales, {
    customer_id: 'cust',
    warehouse_id: SHOP,
    invoice_date: '2026-03-02',
    auto_post: true,
    items: [{ product_id: BREAD, quantity: 10, unit_price: 5 }],
  })

it('goods that come back from a sale or from production keep the cost at which they left', () => {
  const recipe = addBill()
  const made = releaseProductionOrder(ctx, addOrder(recipe, 10).id).id
  issueMaterialsToProduction(ctx, made, {})
  receiveFinishedGoods(ctx, made, { quantity: 10 })
  const assertCosts = (laborCost: number, after: string, expected: [number, number]) => {
    const { stock_quantity, cost_price } = getProduct(COMPANY, BREAD) ?? {}
    assert.deepEqual([stock_quantity, cost_price], expected, after)
    updateBom(ctx, recipe, { laborCost })
  }

  const voided = sell()
  assertCosts(94, 'all are sold', [0, 2.1])
  voidInvoice(ctx, SIDES.sales, voided.id, 'خطأ')
  assertCosts(194, 'their invoice is void', [10, 2.1])
  const { id, lines } = sell()
  assertCosts(194, 'all are sold again', [0, 21.1])
  createReturn(ctx, SIDES.sales, {
    original_invoice_id: id,
    return_date: '2026-03-03',
    auto_post: true,
    lines: [{ original_line_id: lines[0]?.id, loose_quantity: 4 }],
  })
  assertCosts(294, 'four are sent back', [4, 2.1])

  const items = [{ rawMaterialId: BREAD, quantity: 1 }]
  const crumbs = addBill({ finishedProductId: SALT, outputUnit: 'kg', yieldQuantity: 1, items })
  const using = releaseProductionOrder(ctx, addOrder(crumbs, 4, { sourceWarehouseId: SHOP }).id).id
  issueMaterialsToProduction(ctx, using, {})
  assertCosts(294, 'all are used', [0, 31.1])
  returnMaterialsFromProduction(ctx, using, { productId: BREAD, quantity: 3 })
  assertCosts(294, 'three are left over', [3, 2.1])

  assertStockAgrees()
  assertBooksAgree()
  // No gain or loss was booked for the changed bill.
  assert.equal(getAccountByCode(COMPANY, '5030')?.balance ?? 0, 0)
})
