import { numberOrZero, positiveOrZero, safeDivide } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { baseQuantityOf, type MeasuredLine, resolveLineUnit } from '../../../core/units.ts'
import { requireOwned } from '../../db/owned.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, snakeCase } from '../../http/requestFields.ts'
import { missingLot } from '../lots/tracking.ts'
import { assertMovable } from '../products/goods.ts'
import { type Product, requireProductWithFreshCost } from '../products/products.ts'
import { readCounted } from '../quantities.ts'
import { assertExact } from '../writer.ts'
import { withCostInYearOf } from '../yearCosts.ts'
import { assertLineAvailable } from './availability.ts'
import type { DocumentHead, DocumentItem } from './documents.ts'
import { kindOf } from './kinds.ts'
import { quantityOnDay } from './stockChanges.ts'

/** A line before it is stored. */
export type NewItem = Pick<
  DocumentItem,
  | 'product_id'
  | 'quantity'
  | 'unit'
  | 'conversion_factor'
  | 'base_quantity'
  | 'system_quantity'
  | 'difference_quantity'
  | 'unit_cost'
  | 'lot_id'
  | 'serial_number'
  | 'notes'
>

/** The value of a field in camel or snake case, or undefined if it is missing or empty. */
export function sentField(sent: RequestData, name: string): unknown {
  return [sent[name], sent[snakeCase(name)]].find(
    (value) => value !== undefined && value !== null && value !== '',
  )
}

/**
 * Reads the lines of a document. A count may list the same product several times, for example in packs and in pieces.
 */
export function readLines(head: DocumentHead, sent: readonly unknown[]): NewItem[] {
  const above = new Set<string>()
  return sent.map((one) => {
    const line = readLine(head, Object(one), above)
    above.add(line.product_id)
    return line
  })
}

/**
 * Reads and checks one line. Goods that leave a warehouse must be available there. `above` contains the products of
 * earlier lines.
 */
function readLine(head: DocumentHead, sent: RequestData, above: ReadonlySet<string>): NewItem {
  const { product, quantity } = readGoods(head, sent)
  const { id: product_id, name: product_name } = product
  const measured = {
    quantity,
    unit: sent.unit,
    is_pack: sent.is_pack,
    conversion_factor: sentField(sent, 'conversionFactor'),
    base_quantity: sentField(sent, 'baseQuantity'),
  }
  const { unit, factor, baseQuantity } = resolveLineUnit(measured, product)
  const base_quantity = kindOf(head.doc_type).isCount ? baseOfCount(measured, product) : baseQuantity
  assertLineAvailable(head, { product_id, product_name, base_quantity })

  const unitSize = safeDivide(base_quantity, quantity, factor)
  const unit_cost = positiveOrZero(sentField(sent, 'unitCost') ?? product.cost_price * unitSize)
  assertExact(Math.max(quantity, base_quantity), unit_cost)
  const system_quantity = readSystemQuantity(head, product, {
    sent,
    unitSize,
    isAbove: above.has(product_id),
  })
  return {
    product_id,
    quantity,
    unit,
    conversion_factor: factor,
    base_quantity,
    system_quantity,
    difference_quantity: numberOrZero(sentField(sent, 'differenceQuantity') ?? quantity - system_quantity),
    unit_cost,
    lot_id: readLot(product, sentField(sent, 'lotId')),
    serial_number: textOf(sentField(sent, 'serialNumber')) || null,
    notes: textOf(sent.notes),
  }
}

function readGoods(head: DocumentHead, sent: RequestData): { product: Product; quantity: number } {
  const { company_id: companyId, document_date } = head
  const id = sentField(sent, 'productId')
  const product = requireProductWithFreshCost(companyId, id, `المنتج المحدد (${textOf(id)}) غير موجود.`)
  if (!product.is_active)
    throw new Refusal(`المنتج (${product.name}) غير نشط ولا يمكن إجراء حركات مخزنية عليه.`)
  assertMovable(product)
  const { isCount } = kindOf(head.doc_type)
  const quantity = isCount ? readCounted(sent.quantity) : numberOrZero(sent.quantity)
  if (quantity > 0 || isCount)
    return { product: withCostInYearOf(companyId, document_date, product), quantity }
  throw new Refusal(`الكمية المحددة للمنتج (${product.name}) يجب أن تكون أكبر من الصفر.`)
}

/** Counts are stored with four decimals, like the stock that they set. */
const baseOfCount = (line: MeasuredLine, product: Product): number =>
  line.quantity && baseQuantityOf(line, product, 4)

/**
 * The quantity that the books said, in the unit of the line. If a count does not state it, it is read from the
 * warehouse, and entered only in the first line of each product.
 */
function readSystemQuantity(
  head: DocumentHead,
  { id }: Product,
  { sent, unitSize, isAbove }: { sent: RequestData; unitSize: number; isAbove: boolean },
): number {
  const stated = sentField(sent, 'systemQuantity')
  const isStated = stated !== undefined || sentField(sent, 'differenceQuantity') !== undefined
  if (isStated || !kindOf(head.doc_type).isCount) return numberOrZero(stated)
  return isAbove ? 0 : safeDivide(quantityOnDay(head, id), unitSize)
}

/** Only checks that the lot exists. Whether it belongs to the product is checked when the document is posted. */
function readLot({ company_id, name }: Product, id: unknown): string | null {
  return id ? requireOwned<{ id: string }>('product_lots', company_id, id, missingLot(name)).id : null
}
