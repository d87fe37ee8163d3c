import { baseQuantityOf, unitName } from '../../../core/units.ts'
import type { Ctx } from '../../http/context.ts'
import { createStockMove } from '../../stock/moves/recording.ts'
import { type Product, requireProduct } from '../../stock/products/products.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/** A line with goods. All other lines move no stock. */
export type GoodsLine = InvoiceLine & { product_id: string }

export const goodsOf = (lines: readonly InvoiceLine[]): GoodsLine[] =>
  lines.filter((line): line is GoodsLine => Boolean(line.product_id))

export const productOf = ({ companyId }: Ctx, line: GoodsLine): Product =>
  requireProduct(companyId, line.product_id, 'Product not found.')

/** What is to become of the goods of a line. */
export interface GoodsMove {
  type: 'IN' | 'OUT'
  /** Under which name the move refers to its invoice. */
  reference: string
  unitCost: number
  notes: string
  date: string
}

/** How much a line is in the base unit of its product. */
export const quantityOf = (line: InvoiceLine): number => baseQuantityOf(line, null, 3)

export function moveLine(ctx: Ctx, invoice: Invoice, line: GoodsLine, move: GoodsMove): void {
  const { reference, ...data } = move
  createStockMove(ctx, {
    ...data,
    productId: line.product_id,
    quantity: quantityOf(line),
    warehouseId: line.warehouse_id || invoice.warehouse_id,
    referenceType: reference,
    referenceId: invoice.id,
  })
}

/** Tells, where a line counts in packs, how much that is: " (2 كرتونة = 24 قطعة)". */
export function packsIn(line: InvoiceLine): string {
  if (!(line.conversion_factor > 1)) return ''
  return ` (${line.quantity} ${unitName(line.unit || 'عبوة')} = ${quantityOf(line)} قطعة)`
}
