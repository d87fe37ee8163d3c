import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { baseQuantityOf } from '../../../core/units.ts'
import { bookDecimals } from '../../company/localization.ts'
import { findOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { addSaleCost } from '../../stock/costChange.ts'
import { availableOn, lastMoveOf } from '../../stock/days.ts'
import { quantityLeaving } from '../../stock/lastPack.ts'
import { shortage } from '../../stock/leftBehind.ts'
import { moveWithLots } from '../../stock/lots/shares.ts'
import { allowsNegativeStock } from '../../stock/negativeStock.ts'
import { productsMovedBy } from '../../stock/products/goods.ts'
import { causeOf, measureValueChange } from '../../stock/transactionChanges.ts'
import type { Warehouse } from '../../stock/warehouses/warehouses.ts'
import type { ReturnAnswer, ReturnLineAnswer } from './reading.ts'

type GoodsLine = ReturnLineAnswer & { product_id: string; product_name: string }

export const quantityOf = (line: ReturnLineAnswer): number => baseQuantityOf(line, null, 4)

/**
 * The lines that move stock: their invoice has moved the product, and the product still exists. For a posted return,
 * the lines that have moved it.
 */
export function goodsOf({ id, company_id, status, original_invoice_id, lines }: ReturnAnswer): GoodsLine[] {
  const goods = productsMovedBy(company_id, status === 'POSTED' ? id : original_invoice_id)
  return lines.filter(
    (line): line is GoodsLine =>
      goods.has(line.product_id) && Boolean(line.product_name) && quantityOf(line) > 0,
  )
}

/** Refuses to return goods to a supplier that are not in stock. Each line is checked on its own. */
export function assertInStock(
  companyId: string,
  returned: ReturnAnswer,
  usualWarehouseId: string | undefined,
): void {
  if (allowsNegativeStock(companyId, 'stockMove')) return
  for (const line of goodsOf(returned)) {
    const { product_id: productId, product_name: name } = line
    const warehouseId = line.warehouse_id || usualWarehouseId
    const goods = { productId, warehouseId: warehouseId ?? null }
    const wanted = quantityLeaving(companyId, { ...goods, quantity: quantityOf(line) }, returned.return_date)
    const available = availableOn(companyId, goods, returned.return_date)
    if (available >= wanted) continue
    const warehouse = findOwned<Warehouse>('warehouses', companyId, warehouseId)
    const where = warehouseId ? ` في (${warehouse?.name || 'المستودع'})` : ''
    throw shortage(
      companyId,
      { productId, warehouseId },
      `الرصيد المتاح من الصنف (${name})${where} غير كافٍ لإتمام مردود المشتريات (الرصيد الحالي: ${available}، المطلوب إرجاعه: ${wanted}).`,
    )
  }
}

/** How the moves of a return are recorded. */
interface GoodsMove {
  type: 'IN' | 'OUT'
  referenceType: string
  /** The value of one base unit of a line. */
  unitCost(line: ReturnLineAnswer): number
  notes: string
  date: string
  /** The documents whose lots the moved goods belong to. */
  documentsWithLots?: readonly string[]
  isCheckedLater?: boolean
  /** Used for lines without a warehouse of their own. */
  warehouseId: string | null | undefined
}

/** Moves the goods of a return and returns their value. */
export function moveGoods(ctx: Ctx, returned: ReturnAnswer, move: GoodsMove): number {
  const { referenceType, warehouseId, unitCost, documentsWithLots, ...data } = move
  const decimals = bookDecimals(ctx.companyId)
  // Only a cancelled return has moves to undo. Find them before any line moves, because two lines can have one product.
  const lines = goodsOf(returned).map((line) => {
    const goods = { productId: line.product_id, warehouseId: line.warehouse_id || (warehouseId ?? null) }
    return { line, goods, undoes: lastMoveOf(ctx.companyId, returned.id, goods) }
  })
  const worth = lines.map(({ line, goods, undoes }) => {
    const moved = {
      ...data,
      ...goods,
      undoes,
      quantity: quantityOf(line),
      unitCost: unitCost(line),
      referenceType,
      referenceId: returned.id,
    }
    const worth = measureValueChange(causeOf(ctx, data.date), moved, () =>
      moveWithLots(ctx, moved, documentsWithLots),
    )
    // A supplier may refund less than the goods have cost, for example no freight. `settlement.ts` books the rest as
    // cost of sales, so record it for the product too.
    const loss = round(worth - line.total_amount + line.tax_amount, decimals)
    if (loss && referenceType.startsWith('PURCHASE'))
      addSaleCost(ctx.companyId, line.product_id, data.date, data.type === 'OUT' ? loss : -loss)
    return worth
  })
  return sum(worth, undefined, decimals)
}
