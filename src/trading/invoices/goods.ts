import { round } from '../../../core/numbers.ts'
import { baseQuantityOf, packsNote } from '../../../core/units.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { quantityLeaving } from '../../stock/lastPack.ts'
import { moveWithLots } from '../../stock/lots/shares.ts'
import { goodsAmong } from '../../stock/products/goods.ts'
import { type Product, requireProductWithFreshCost } from '../../stock/products/products.ts'
import { causeOf, measureValueChange } from '../../stock/transactionChanges.ts'
import { SIDES } from '../sides.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/** A line whose product is kept in stock. Other lines, such as services, move nothing. */
export type GoodsLine = InvoiceLine & { product_id: string }

export function goodsOf(lines: readonly InvoiceLine[]): GoodsLine[] {
  const products = lines.map(({ product_id }) => product_id)
  const goods = goodsAmong(products, lines[0]?.invoice_id)
  return lines.filter((line): line is GoodsLine => goods.has(line.product_id))
}

export const productOf = ({ companyId }: Ctx, line: GoodsLine): Product =>
  requireProductWithFreshCost(companyId, line.product_id, 'Product not found.')

export interface GoodsMove {
  type: 'IN' | 'OUT'
  referenceType: string
  unitCost: number
  notes: string
  date: string
  /** The fiscal year of `date`. */
  yearId: string | undefined
}

/** The quantity of a line in base units. */
export const quantityOf = (line: InvoiceLine): number => baseQuantityOf(line, null, 3)

/**
 * If the line sells the last of a product, adjusts its base quantity to what is actually left (`quantityLeaving`). Also
 * updates the stored line.
 */
export function updateLeavingQuantity(
  invoice: Invoice,
  line: GoodsLine,
  quantity = quantityOf(line),
): GoodsLine {
  const { company_id, invoice_date: date } = invoice
  const goods = {
    productId: line.product_id,
    warehouseId: line.warehouse_id || invoice.warehouse_id,
    quantity,
  }
  const difference = quantityLeaving(company_id, goods, date) - quantity
  if (difference === 0) return line
  const base_quantity = round(quantityOf(line) + difference, 4)
  updateRow(SIDES.sales.invoices.lines, line.id, { base_quantity })
  return { ...line, base_quantity }
}

/** Moves the goods of a line and returns their value. */
export function moveLine(ctx: Ctx, invoice: Invoice, line: GoodsLine, move: GoodsMove): number {
  const { referenceType, yearId, ...data } = move
  const goods = {
    ...data,
    productId: line.product_id,
    quantity: quantityOf(line),
    warehouseId: line.warehouse_id || invoice.warehouse_id,
    referenceType,
    referenceId: invoice.id,
    inPlaceOf: invoice.placeInDay?.(line.product_id),
  }
  return measureValueChange({ ...causeOf(ctx, move.date), yearId }, goods, () => moveWithLots(ctx, goods))
}

/** The note of a line that counts packs. Empty for other lines. */
export function packsIn(line: GoodsLine): string {
  if (!(line.conversion_factor > 1)) return ''
  const product = db.get<{ unit: string }>('SELECT unit FROM products WHERE id = ?', line.product_id)
  return packsNote(line, { quantity: quantityOf(line), unit: product?.unit })
}
