import { sum } from '../../../core/aggregates.ts'
import { numberOrZero, positiveOrZero, round, safeDivide } from '../../../core/numbers.ts'
import { quantityToReturn, subtractCredit } from '../../../core/returns.ts'
import { textOf } from '../../../core/text.ts'
import { unitName } from '../../../core/units.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import { isInStock } from '../../stock/cost.ts'
import { costByMoves } from '../../stock/costByMoves.ts'
import { isSameYear } from '../../stock/days.ts'
import { hasActiveBill } from '../../stock/products/activeBills.ts'
import { type Product, requireProductWithFreshCost } from '../../stock/products/products.ts'
import { withCostInYearOf } from '../../stock/yearCosts.ts'
import { assertValidLine } from '../invoices/contents.ts'
import { portionsOut } from '../invoices/portions.ts'
import type { InvoiceAnswer } from '../invoices/reading.ts'
import type { TradeSide } from '../sides.ts'
import { namedWarehouse } from '../warehouses.ts'
import { comesInPacks, type Packing, packingOf } from './packing.ts'
import { type ReturnedQuantity, resolveReturnLineFinancials, sentPrices } from './prices.ts'
import type { ReturnLine } from './reading.ts'
import { type ReturnableLine, returnableLines } from './returnable.ts'
import { RETURNS } from './rules.ts'

/** A line to store, with its amount before the discount. */
export interface ComputedLine {
  row: Omit<ReturnLine, 'id' | 'return_id'>
  gross: number
}

/** Computes the return lines of a request. Lines without a quantity are left out. */
export function readLines(
  companyId: string,
  side: TradeSide,
  sent: readonly RequestData[],
  invoice: InvoiceAnswer,
  { warehouseId, date }: { warehouseId: string | null; date: string },
): ComputedLine[] {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const invoiced = new Map(returnableLines(side, invoice).map((line) => [line.id, line]))
  return sent.flatMap((line, position) => {
    const original = originalOf(invoiced, line)
    const product = productOf(companyId, line, original)
    const packing = original ?? packingOf(product, textOf(line.unit))
    const wanted = quantityOf(line, packing, original)
    const returned = original ? snapToRemaining(original, wanted) : wanted
    if (returned.baseQuantity <= 0) return []
    const unitRate = Math.min(...sentPrices(side, line).map(numberOrZero))
    assertValidLine({ unitRate, discountRate: line.discount_rate }, position + 1)
    if (original) subtractReturned(original, returned.baseQuantity)

    const amounts = resolveReturnLineFinancials(side, line, original, returned, decimals)
    if (original?.rest)
      original.rest = amounts.isAsInvoiced ? subtractCredit(original.rest, amounts, decimals) : null
    const row = {
      original_line_id: original?.id ?? null,
      product_id: original?.product_id ?? product?.id ?? null,
      description: textOf(line.description) || original?.description || RETURNS[side.name].unnamedLine,
      original_quantity: original?.original_quantity ?? returned.quantity,
      quantity: returned.quantity,
      unit: returned.unit,
      conversion_factor: returned.factor,
      base_quantity: returned.baseQuantity,
      // For sales, the cost is stored in addition to the price. For purchases, `unit_cost` is the price and is
      // overwritten below.
      unit_cost: product ? costOfReturned(invoice, product, date) : 0,
      [side.priceColumn]: amounts.recordedUnitRate,
      discount_rate: amounts.discountRate,
      discount_amount: amounts.lineDisc,
      tax_rate: amounts.taxRate,
      tax_amount: amounts.lineTax,
      total_amount: amounts.lineTotal,
      warehouse_id: namedWarehouse(companyId, line.warehouse_id)?.id ?? original?.warehouse_id ?? warehouseId,
    }
    return [{ row, gross: amounts.lineGross }]
  })
}

/**
 * The cost of a product that a customer returns: its current cost. For a manufactured product that is out of stock,
 * that would be the cost of the next ones made, so the cost at the time of the sale is used. If the year of the return
 * has had none of the product, the cost is that of the year of the sale.
 */
function costOfReturned(invoice: InvoiceAnswer, product: Product, date: string): number {
  const { id, company_id, cost_price } = product
  const { invoice_date } = invoice
  if (!isInStock(product) && hasActiveBill(company_id, id)) {
    const left = portionsOut(invoice).filter(({ productId }) => productId === id)
    const value = sum(left, ({ quantity, unitCost }) => quantity * unitCost, 6)
    return safeDivide(value, sum(left, 'quantity', 4), cost_price)
  }
  const yearId = resolveFiscalYearIdForDate(company_id, date)
  const isKnown = isSameYear(company_id, invoice_date, date) || costByMoves(company_id, yearId, id) > 0
  return isKnown ? cost_price : withCostInYearOf(company_id, invoice_date, product).cost_price
}

/** The invoice line that a return line refers to, if any. */
function originalOf(
  invoiced: ReadonlyMap<string, ReturnableLine>,
  line: RequestData,
): ReturnableLine | undefined {
  const named = textOf(line.original_line_id || line.line_id)
  if (!named) return undefined
  const original = invoiced.get(named)
  if (!original) throw new Refusal('أحد البنود المحددة لا ينتمي إلى الفاتورة الأصلية.')
  return original
}

function productOf(companyId: string, line: RequestData, original?: ReturnableLine): Product | undefined {
  // If the product was deleted after the sale, its name is missing.
  const named = original ? original.product_name && original.product_id : textOf(line.product_id)
  const name = original?.description || textOf(line.description) || textOf(named)
  return named
    ? requireProductWithFreshCost(companyId, named, `الصنف (${name}) في المردود غير موجود.`)
    : undefined
}

/** Reads the quantity of a line, which can be given in packs and pieces, in base units, or in a named unit. */
function quantityOf(line: RequestData, packing: Packing, original?: ReturnableLine): ReturnedQuantity {
  const { base_unit, pack_unit, pieces_per_pack } = packing
  const pieces = (quantity: number) => ({ quantity, unit: base_unit, factor: 1, baseQuantity: quantity })
  if (line.pack_quantity != null || line.loose_quantity != null) {
    const packed = numberOrZero(line.pack_quantity) * Math.max(1, pieces_per_pack)
    return pieces(round(packed + numberOrZero(line.loose_quantity), 4))
  }

  const quantity = positiveOrZero(line.quantity)
  const baseQuantity = positiveOrZero(line.base_quantity)
  if (baseQuantity > 0 && quantity === 0) return pieces(baseQuantity)
  const unit = textOf(line.unit) || original?.unit || base_unit
  const stated = positiveOrZero(line.conversion_factor)
  if (baseQuantity > 0) return { quantity, unit, factor: stated || baseQuantity / quantity, baseQuantity }

  const packFactor = unit === pack_unit && comesInPacks(packing) ? pieces_per_pack : 0
  const ownFactor = unit === original?.unit ? original.conversion_factor : 1
  const factor = stated || packFactor || ownFactor
  return { quantity, unit, factor, baseQuantity: round(quantity * factor, 4) }
}

/** Rounds the quantity up or down to what is left of the invoice line, if they differ only by rounding. */
function snapToRemaining(original: ReturnableLine, wanted: ReturnedQuantity): ReturnedQuantity {
  const baseQuantity = quantityToReturn(wanted.baseQuantity, original)
  const quantity = wanted.factor === 1 ? baseQuantity : wanted.quantity
  return { ...wanted, quantity, baseQuantity }
}

/**
 * Subtracts a quantity from what is left of an invoice line, because several return lines may refer to it. Refuses more
 * than is left.
 */
function subtractReturned(original: ReturnableLine, quantity: number): void {
  const { description, remaining_base_quantity: remaining, base_unit } = original
  if (quantity > remaining + 0.0001) {
    const unit = unitName(base_unit)
    throw new Refusal(
      `الكمية المرتجعة للصنف (${description || 'الصنف'}) [${quantity} ${unit}] تتجاوز الكمية المتبقية القابلة للإرجاع [${remaining} ${unit}].`,
    )
  }
  original.remaining_base_quantity = Math.max(0, round(remaining - quantity, 4))
}
