import { round } from '../../../core/numbers.ts'
import { baseQuantityOf, unitName } from '../../../core/units.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { quantityLeaving } from '../../stock/lastPack.ts'
import { moveWithLots } from '../../stock/lots/shares.ts'
import { goodsAmong } from '../../stock/products/goods.ts'
import { type Product, requireProduct } from '../../stock/products/products.ts'
import { causeOf, worthMoved } from '../../stock/settlement.ts'
import { SIDES } from '../sides.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/** A line with goods. All other lines, services among them, move no stock. */
export type GoodsLine = InvoiceLine & { product_id: string }

export function goodsOf(lines: readonly InvoiceLine[]): GoodsLine[] {
  const products = lines.map(({ product_id }) => product_id)
  const goods = goodsAmong(products, lines[0]?.invoice_id)
  return lines.filter((line): line is GoodsLine => goods.has(line.product_id))
}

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
  /** The year of that day. */
  yearId: string | undefined
}

/** How much a line is in the base unit of its product. */
export const quantityOf = (line: InvoiceLine): number => baseQuantityOf(line, null, 3)

/** A line that sells the last of its product says how much that was. */
export function asMuchAsLeaves(invoice: Invoice, line: GoodsLine, quantity = quantityOf(line)): GoodsLine {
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

/** Gives what the goods are worth. */
export function moveLine(ctx: Ctx, invoice: Invoice, line: GoodsLine, move: GoodsMove): number {
  const { reference, yearId, ...data } = move
  const goods = {
    ...data,
    productId: line.product_id,
    quantity: quantityOf(line),
    warehouseId: line.warehouse_id || invoice.warehouse_id,
    referenceType: reference,
    referenceId: invoice.id,
    inPlaceOf: invoice.placeInDay?.(line.product_id),
  }
  return worthMoved({ ...causeOf(ctx, move.date), yearId }, goods, () => moveWithLots(ctx, goods))
}

/** Tells, where a line counts in packs, how much that is: " (2 كرتونة = 24 قطعة)". */
export function packsIn(line: InvoiceLine): string {
  if (!(line.conversion_factor > 1)) return ''
  return ` (${line.quantity} ${unitName(line.unit || 'عبوة')} = ${quantityOf(line)} قطعة)`
}
