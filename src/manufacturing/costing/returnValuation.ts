import { numberOrZero, round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Product } from '../../stock/products/products.ts'
import { readField, TOLERANCE } from '../requests.ts'

export interface ReturnValuation {
  unitCost: number
  /** False if no cost is known and 0 is assumed. */
  isReliable: boolean
  valuationMethod:
    | 'ORIGINAL_TRANSACTION_MOVE'
    | 'PRODUCTION_MATERIAL_ISSUE'
    | 'PURCHASE_INVOICE_LINE'
    | 'CURRENT_MOVING_WAC_FALLBACK'
  warning?: string | null
  moveNumber?: string | null
  originalDate?: string
}

/**
 * Unit cost of returned goods: the cost of the stock move, production issue or purchase that the request
 * names, otherwise the product's current cost.
 */
export function determineReturnOrReversalValuation(companyId: string, params: RequestData): ReturnValuation {
  const field = (name: string) => textOf(readField(params, name))
  const type = field('referenceType')
  const referenceId = field('referenceId')
  const productId = field('productId')
  return (
    costOfMove(companyId, field('stockMoveId')) ??
    (['PRODUCTION_ORDER', 'PRODUCTION'].includes(type)
      ? costOfIssue(companyId, referenceId, productId)
      : undefined) ??
    (type === 'PURCHASE_INVOICE' ? costOfPurchase(companyId, referenceId, productId) : undefined) ??
    costToday(companyId, productId)
  )
}

function costOfMove(companyId: string, moveId: string): ReturnValuation | undefined {
  const move = findOwned<{ unit_cost: number; move_number: string; created_at: string }>(
    'stock_moves',
    companyId,
    moveId,
  )
  return (
    move && {
      unitCost: numberOrZero(move.unit_cost),
      isReliable: true,
      valuationMethod: 'ORIGINAL_TRANSACTION_MOVE',
      moveNumber: move.move_number,
      originalDate: move.created_at,
    }
  )
}

/** Average cost of what was issued to the order, less returns and reversals. */
function costOfIssue(companyId: string, orderId: string, productId: string): ReturnValuation | undefined {
  const line = db.get<{ unit_cost: number }>(
    `SELECT line.unit_cost FROM production_material_issues line
     JOIN production_orders own ON own.id = line.production_order_id
     WHERE own.company_id = ? AND own.id = ? AND line.product_id = ? ORDER BY line.rowid LIMIT 1`,
    companyId,
    orderId,
    productId,
  )
  if (!line) return undefined
  const issued = db.get<{ quantity: number; cost: number }>(
    `SELECT TOTAL(quantity) AS quantity, TOTAL(quantity * unit_cost) AS cost FROM (
       SELECT CASE type WHEN 'OUT' THEN quantity ELSE -quantity END AS quantity, unit_cost FROM stock_moves
       WHERE company_id = ? AND reference_id = ? AND product_id = ?
         AND (type = 'OUT' OR reference_type IN ('PRODUCTION_REVERSAL', 'PRODUCTION_RETURN')))`,
    companyId,
    orderId,
    productId,
  )
  const unitCost =
    issued && issued.quantity > TOLERANCE
      ? Math.max(0, round(issued.cost / issued.quantity, 4))
      : line.unit_cost
  const isReliable = unitCost > 0
  const warning = isReliable ? null : 'تكلفة الصرف الأصلية غير محددة'
  return { unitCost, isReliable, valuationMethod: 'PRODUCTION_MATERIAL_ISSUE', warning }
}

/** The cost on a purchase line is per purchase unit, such as a carton. */
function costOfPurchase(
  companyId: string,
  invoiceId: string,
  productId: string,
): ReturnValuation | undefined {
  const line = db.get<{ unit_cost: number | null; conversion_factor: number | null }>(
    `SELECT line.unit_cost, line.conversion_factor FROM purchase_invoice_lines line
     JOIN purchase_invoices invoice ON invoice.id = line.invoice_id
     WHERE invoice.company_id = ? AND invoice.id = ? AND line.product_id = ? ORDER BY line.rowid LIMIT 1`,
    companyId,
    invoiceId,
    productId,
  )
  if (!line) return undefined
  const unitCost = numberOrZero(line.unit_cost) / (line.conversion_factor || 1)
  return { unitCost, isReliable: unitCost > 0, valuationMethod: 'PURCHASE_INVOICE_LINE' }
}

function costToday(companyId: string, productId: string): ReturnValuation {
  const unitCost = numberOrZero(findOwned<Product>('products', companyId, productId)?.cost_price)
  const isReliable = unitCost > 0
  const warning = isReliable
    ? 'تم استخدام متوسط التكلفة المرجح الحالي لعدم العثور على حركة مرجعية سابقة'
    : 'لا تتوفر تكلفة تاريخية أو حالية للصنف'
  return { unitCost, isReliable, valuationMethod: 'CURRENT_MOVING_WAC_FALLBACK', warning }
}
