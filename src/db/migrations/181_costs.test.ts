import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { calculateProductProfitability } from '../../manufacturing/costing/profitability.ts'
import { createWarehouse } from '../../stock/warehouses/maintenance.ts'
import { createInvoice } from '../../trading/invoices/creation.ts'
import { voidInvoice } from '../../trading/invoices/voiding.ts'
import { SIDES, type TradeSide } from '../../trading/sides.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v181 } from './181_costs_of_sold_goods.ts'

it('migration 181 finds corrections booked by a purchase, whose entries have no fiscal year', async () => {
  const ctx = ctxOf()
  generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
  seedDefaultAccounts(COMPANY)
  const { id: warehouse_id } = createWarehouse(ctx, { name: 'المخزن' })
  insertRow('products', { id: 'prd_tea', company_id: COMPANY, name: 'شاي' })
  const post = (side: TradeSide, quantity: number, rate: number) =>
    createInvoice(ctx, side, {
      invoice_date: '2026-01-05',
      warehouse_id,
      auto_post: true,
      items: [{ product_id: 'prd_tea', quantity, [side.rate]: rate, tax_rate: 0 }],
    }).id
  const wrong = post(SIDES.purchases, 10, 1000)
  post(SIDES.sales, 5, 150)
  post(SIDES.purchases, 10, 100)
  voidInvoice(ctx, SIDES.purchases, wrong, '')

  v181.up(db.getDatabase())
  const [tea] = await calculateProductProfitability(COMPANY)
  assert.equal(tea?.grossProfit, 250)
})
