import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { normalizeUnit } from '../../../core/units.ts'
import { auditBy } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { assertMovable } from './goods.ts'
import { enterOpeningStock } from './openingStock.ts'
import { getProduct, type ProductAnswer } from './products.ts'
import { assignWarehouse } from './productWarehouses.ts'
import { amountIn, commonValues, isTaken } from './values.ts'

/** Creates a product, assigns it to its warehouses and enters its opening stock, if any. */
export function createProduct(ctx: Ctx, data: RequestData): ProductAnswer {
  const { companyId } = ctx
  const product = readProduct(companyId, data)
  const stock = round(amountIn(data, 'stock_quantity'), 4)
  if (stock > 0) assertMovable({ ...product, stock_quantity: 0 })
  const warehouses = warehousesOf(companyId, data)

  return db.transaction(() => {
    const id = newRowId('prd_', 'products')
    insertRow('products', { id, company_id: companyId, ...product })
    for (const warehouseId of warehouses) assignWarehouse(warehouseId, companyId, id)
    if (stock > 0)
      enterOpeningStock(ctx, {
        product: { id, ...product },
        quantity: stock,
        data,
        warehouseId: warehouses[0],
      })
    const { sku, barcode, name, category, unit } = product
    auditBy(ctx, {
      action: 'CREATE_PRODUCT',
      module: 'INVENTORY',
      entityType: 'Product',
      entityId: id,
      newValues: { sku, barcode, name, category, unit, stock, warehouses },
    })
    return getProduct(companyId, id) as ProductAnswer
  })
}

function readProduct(companyId: string, data: RequestData) {
  const name = textOf(data.name)
  if (!name) throw new Refusal('اسم المنتج أو الخدمة مطلوب.')
  const sku = textOf(data.sku)
  if (sku && isTaken(companyId, 'sku', sku))
    throw new Refusal(`كود الصنف (SKU) "${sku}" مستخدم بالفعل لمنتج آخر.`)
  const barcode = textOf(data.barcode)
  if (barcode && isTaken(companyId, 'barcode', barcode))
    throw new Refusal(`الباركود الدولي "${barcode}" مستخدم بالفعل لمنتج آخر.`)
  const prices = { cost_price: amountIn(data, 'cost_price'), sale_price: amountIn(data, 'sale_price') }
  return {
    name,
    sku: sku || nextSku(companyId),
    unit: normalizeUnit(textOf(data.unit)),
    min_quantity: amountIn(data, 'min_quantity'),
    ...commonValues(companyId, data, prices),
  }
}

function nextSku(companyId: string): string {
  const products = db.get<{ count: number }>(
    'SELECT COUNT(*) AS count FROM products WHERE company_id = ?',
    companyId,
  )
  let number = products?.count ?? 0
  let sku: string
  do sku = `PRD-${String(++number).padStart(4, '0')}`
  while (isTaken(companyId, 'sku', sku))
  return sku
}

/** The warehouses named in the form. Unknown ids are ignored. */
function warehousesOf(companyId: string, { warehouse_ids, warehouse_id }: RequestData): string[] {
  const named = Array.isArray(warehouse_ids) ? warehouse_ids.filter(Boolean) : []
  return (named.length > 0 ? named : [warehouse_id]).filter((id) => findOwned('warehouses', companyId, id))
}
