import { positiveOrZero, round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { businessDate } from '../../http/dates.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { ensureDefaultWarehouse, ensureWarehouseSubaccount } from '../../ledger/chart/linked.ts'
import { ensureChart } from '../../ledger/chart/template.ts'
import { createJournalEntry, type EntryData } from '../../ledger/journal/entries.ts'
import { requireCapitalAccount } from '../documents/capitalAccount.ts'
import { createStockMove } from '../moves/recording.ts'
import type { Product } from './products.ts'
import { assignWarehouse } from './productWarehouses.ts'

interface OpeningStock {
  product: Pick<Product, 'id' | 'name' | 'sku' | 'cost_price'>
  quantity: number
  /** Used if the form names no warehouse. */
  warehouseId: string | undefined
  data: RequestData
  /** For a correction: the move whose position within the day the new one takes. */
  inPlaceOf?: string | undefined
}

/** Enters the opening stock of a new product. If it has a value, that is booked against capital. */
export function enterOpeningStock(
  ctx: Ctx,
  { product, quantity, warehouseId, data, inPlaceOf }: OpeningStock,
): void {
  const { companyId } = ctx
  const warehouse = warehouseFor(companyId, data.opening_warehouse_id, warehouseId)
  const date = businessDate(data.opening_date) ?? ctx.clientLocalDate
  assignWarehouse(warehouse, companyId, product.id)
  const move = createStockMove(ctx, {
    productId: product.id,
    warehouseId: warehouse,
    type: 'IN',
    quantity,
    unitCost: product.cost_price,
    referenceType: 'OPENING',
    notes: 'رصيد مخزني افتتاحي',
    date,
    inPlaceOf,
  })
  const worth = positiveOrZero(data.opening_stock_value) || quantity * product.cost_price
  const value = round(worth, bookDecimals(companyId))
  if (value <= 0) return

  ensureChart(companyId)
  const account = ensureWarehouseSubaccount(companyId, warehouse)
  if (!account) throw new Refusal('تعذر العثور على حساب المخزون المالي المرتبط بالمستودع المحدد.')
  const { name, sku, cost_price } = product
  const opening: EntryData = {
    date,
    description: `رصيد مخزني افتتاحي - صنف: ${name} (${sku})`,
    reference_type: 'OPENING',
    reference_id: move.id,
    notes: 'AUTOMATED_PRODUCT_OPENING',
    status: 'POSTED',
    lines: [
      {
        account_id: account.id,
        debit: value,
        memo: `رصيد مخزني افتتاحي - ${name} (${quantity} @ ${cost_price})`,
      },
      {
        account_id: requireCapitalAccount(companyId).id,
        credit: value,
        memo: `مقابل رصيد مخزني افتتاحي - ${name}`,
      },
    ],
  }
  const entry = createJournalEntry(ctx, opening, { allowsApproval: true })
  // Move and entry refer to each other. Reversing the entry therefore also marks the move as reversed.
  updateRow('stock_moves', move.id, { reference_id: entry.id })
}

function warehouseFor(companyId: string, sentId: unknown, assigned: string | undefined): string {
  if (sentId)
    return requireOwned<{ id: string }>('warehouses', companyId, sentId, 'المستودع المحدد غير موجود.').id
  const warehouse = assigned ?? ensureDefaultWarehouse(companyId)?.id
  if (!warehouse) throw new Refusal('لا يوجد مستودع لتسجيل الرصيد الافتتاحي فيه. يرجى إضافة مستودع أولاً.')
  return warehouse
}
