import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { calculateProductProfitability } from '../../manufacturing/costing/profitability.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { updateProduct } from '../../stock/products/maintenance.ts'
import { createWarehouse } from '../../stock/warehouses/maintenance.ts'
import { createInvoice } from '../../trading/invoices/creation.ts'
import { voidInvoice } from '../../trading/invoices/voiding.ts'
import { SIDES, type TradeSide } from '../../trading/sides.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v181 } from './181_costs_of_sold_goods.ts'

it('migration 181 gives each product the profit that the ledger has booked', async () => {
  const ctx = ctxOf()
  generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
  seedDefaultAccounts(COMPANY)
  const [warehouse_id, shop] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id)
  const post = (side: TradeSide, product_id: string, quantity: number, rate: number) =>
    createInvoice(ctx, side, {
      invoice_date: '2026-01-05',
      warehouse_id,
      auto_post: true,
      items: [{ product_id, quantity, [side.priceColumn]: rate, tax_rate: 0 }],
    }).id
  const sell = (product: string, quantity: number) => post(SIDES.sales, product, quantity, 150)
  const move = (docType: string, productId: string, quantity: number) => {
    const places = { sourceWarehouseId: warehouse_id, destinationWarehouseId: shop }
    const items = [{ productId, quantity }]
    postDocument(ctx, createDocument(ctx, { docType, documentDate: '2026-01-05', ...places, items }).id)
  }
  /** What happens while a purchase at 1,000 a piece is in the books, which are then corrected to 100. */
  const corrected: Record<string, (product: string) => unknown> = {
    sold: (product) => sell(product, 5),
    'partly moved to another warehouse'(product) {
      move('TRANSFER', product, 4)
      sell(product, 5)
    },
    'partly issued, after a cancelled sale'(product) {
      voidInvoice(ctx, SIDES.sales, sell(product, 5), '')
      sell(product, 3)
      move('ISSUE', product, 2)
    },
  }
  const counted = 'counted, with a cost entered by a user'
  const early = 'sold before its purchase was entered'
  for (const id of [...Object.keys(corrected), counted, early])
    insertRow('products', { id, company_id: COMPANY, name: id })
  for (const [product, happen] of Object.entries(corrected)) {
    const wrong = post(SIDES.purchases, product, 20, 1000)
    happen(product)
    post(SIDES.purchases, product, 20, 100)
    voidInvoice(ctx, SIDES.purchases, wrong, '')
  }
  move('COUNT', counted, 10)
  updateProduct(ctx, counted, { cost_price: 100 })
  settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
  sell(early, 5)
  post(SIDES.purchases, early, 10, 100)

  v181.up(db.getDatabase())
  const profits = (await calculateProductProfitability(COMPANY)).map((row) => [
    row.productId,
    row.grossProfit,
  ])
  assert.deepEqual(Object.fromEntries(profits), {
    sold: 250,
    'partly moved to another warehouse': 250,
    'partly issued, after a cancelled sale': 150,
    [counted]: 1000,
    [early]: 250,
  })
})
