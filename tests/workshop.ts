/** A bakery with flour and bags in stock, which posts its production to the ledger. */
import { settings } from '../src/company/settings.ts'
import { insertRow } from '../src/db/rows.ts'
import type { RequestData } from '../src/http/requestFields.ts'
import { seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { createBom } from '../src/manufacturing/bills/maintenance.ts'
import { createProductionOrder } from '../src/manufacturing/orders/planning.ts'
import { createStockMove } from '../src/stock/moves/recording.ts'
import { createWarehouse } from '../src/stock/warehouses/maintenance.ts'
import { COMPANY } from './company.ts'
import { addYear } from './fiscal.ts'
import { ctxOf } from './users.ts'

const ctx = ctxOf()

addYear(2026, { is_active: 1 })
seedDefaultAccounts(COMPANY)
settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'true', 'manufacturing')

export const [STORE, SHOP] = ['المخزن', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [
  string,
  string,
]

export const FLOUR = 'prd_flour'
export const BAG = 'prd_bag'
export const BREAD = 'prd_bread'
/** Not part of any bill of materials. */
export const SALT = 'prd_salt'

for (const [id, unit, cost_price, more] of [
  [FLOUR, 'kg', 2, {}],
  [BAG, 'piece', 0.5, { item_type: 'PACKAGING' }],
  [SALT, 'kg', 1.25, {}],
  [BREAD, 'piece', 0, { item_type: 'FINISHED_GOODS', pack_unit: 'كرتونة', pieces_per_pack: 12 }],
] as const)
  insertRow('products', { id, company_id: COMPANY, name: id, sku: id, unit, cost_price, ...more })

/** Adds stock without a document. */
export function stockUp(productId: string, quantity: number, warehouseId = STORE): void {
  createStockMove(ctx, { type: 'IN', productId, warehouseId, quantity, date: '2026-01-02' })
}

/**
 * Creates a bill of materials: ten loaves take 5 flour and 10 bags, and cost 4 for labour and 2 for overhead.
 */
export const addBill = (more: RequestData = {}): string =>
  createBom(ctx, {
    name: 'خبز',
    finishedProductId: BREAD,
    yieldQuantity: 10,
    outputUnit: 'piece',
    laborCost: 4,
    overheadCost: 2,
    items: [
      { rawMaterialId: BAG, quantity: 10, itemCategory: 'PACKAGING' },
      { rawMaterialId: FLOUR, quantity: 5 },
    ],
    ...more,
  }).id

/** Creates a draft order that takes its materials from `STORE` and delivers its bread to `SHOP`. */
export const addOrder = (bomId: string, quantity: number, more: RequestData = {}) =>
  createProductionOrder(ctx, {
    bomId,
    quantity,
    startDate: '2026-03-01',
    sourceWarehouseId: STORE,
    destinationWarehouseId: SHOP,
    ...more,
  })
