import { positiveOrZero, readNumber, round } from '../../../core/numbers.ts'
import { baseRateOf, creditOf, type ReturnTerms, returnLine, returnTerms } from '../../../core/returns.ts'
import { textOf } from '../../../core/text.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { InvoiceLine } from '../invoices/invoices.ts'
import type { InvoiceAnswer } from '../invoices/reading.ts'
import type { TradeSide } from '../sides.ts'
import type { ReturnableLine } from './returnable.ts'

/* Determines the prices at which returned goods are credited. */

/**
 * Unit prices of a returned line, before its discount and without tax. It has the price fields of its own side only.
 */
export interface ReturnPrices {
  unit_price?: number
  base_unit_price?: number
  unit_cost?: number
  base_unit_cost?: number
  tax_rate: number
  discount_rate: number
}

/**
 * Returns a function that gives the return prices of an invoice line. These are the invoiced ones, unless a complete
 * return at these prices would credit another amount than was invoiced. That happens if the invoice has a discount of
 * its own, if prices include tax, or if a discount amount has a rounded rate.
 */
export function pricesOf({ priceColumn }: TradeSide, invoice: InvoiceAnswer) {
  const { decimals } = getCompanyLocalizationConfig(invoice.company_id)

  return (line: InvoiceLine, baseQuantity: number, factor: number): ReturnPrices => {
    const { tax_amount: taxAmount, total_amount: totalAmount } = line
    const unitRate = line[priceColumn] || 0
    const taxRate = line.tax_rate || 0
    const discountRate = line.discount_rate || 0
    const prices = (perUnit: number, perBaseUnit: number) => ({
      [priceColumn]: perUnit,
      [`base_${priceColumn}`]: round(perBaseUnit, 4),
    })
    const own = { baseRate: baseRateOf(unitRate, factor), discountRate, taxRate }
    const whole = returnLine(baseQuantity, own, decimals)
    if (whole.lineTax === taxAmount && whole.lineTotal === totalAmount)
      return { ...prices(unitRate, unitRate / factor), tax_rate: taxRate, discount_rate: discountRate }

    const invoiced = { baseQuantity, baseRate: unitRate / factor, taxRate, taxAmount, totalAmount }
    const terms = returnTerms(invoiced, invoice.tax_inclusive, decimals)
    return {
      ...prices(round(terms.baseRate * factor, 10), terms.baseRate),
      tax_rate: terms.taxRate,
      discount_rate: terms.discountRate,
    }
  }
}

/** A quantity to return, in the unit of the line and in base units. */
export interface ReturnedQuantity {
  quantity: number
  unit: string
  /** Base units in one `unit`. */
  factor: number
  baseQuantity: number
}

export const termsOf = ({ priceColumn }: TradeSide, prices: ReturnPrices, factor: number): ReturnTerms => ({
  baseRate: baseRateOf(prices[priceColumn] ?? 0, factor),
  discountRate: prices.discount_rate,
  taxRate: prices.tax_rate,
})

/** The amounts of a returned line. Prices missing from the request are taken from the invoice. */
export function resolveReturnLineFinancials(
  side: TradeSide,
  sent: RequestData,
  invoiced: InvoicedPrices | undefined,
  { quantity, baseQuantity, factor }: ReturnedQuantity,
  decimals: number,
) {
  const offered = invoiced && termsOf(side, invoiced, invoiced.conversion_factor)
  const baseRate = baseRateIn(side, sent, invoiced, factor, offered?.baseRate ?? 0)
  const discountRate = percent(sent.discount_rate, offered?.discountRate)
  const taxRate = percent(sent.tax_rate, offered?.taxRate)
  const isAsInvoiced =
    baseRate === offered?.baseRate && discountRate === offered.discountRate && taxRate === offered.taxRate
  const goods = { baseQuantity, isLast: invoiced?.remaining_base_quantity === 0 }
  const rest = isAsInvoiced ? invoiced?.rest : null
  const amounts = creditOf(goods, { baseRate, discountRate, taxRate }, rest, decimals)
  return {
    ...amounts,
    discountRate,
    taxRate,
    isAsInvoiced,
    recordedUnitRate: round(amounts.lineGross / quantity, 4),
  }
}

/** An invoice line from which the returned quantity was already subtracted. */
type InvoicedPrices = ReturnPrices &
  Pick<ReturnableLine, 'conversion_factor' | 'remaining_base_quantity' | 'rest'>

const isGiven = (value: unknown): boolean => textOf(value) !== ''

/** The fields of a line that can contain a price. The first one is per base unit. */
export const sentPrices = ({ priceColumn }: TradeSide, sent: RequestData): unknown[] => [
  sent[`base_${priceColumn}`],
  sent[priceColumn],
  sent.unit_price,
  sent.unit_cost,
]

function baseRateIn(
  side: TradeSide,
  sent: RequestData,
  invoiced: InvoicedPrices | undefined,
  factor: number,
  invoicedRate: number,
): number {
  const [baseRate, ...unitRates] = sentPrices(side, sent)
  if (isGiven(baseRate)) {
    const given = positiveOrZero(baseRate)
    // The displayed price is rounded, for example a twelfth of the price of a pack. If it is sent back unchanged, use
    // the exact one.
    return given === invoiced?.[`base_${side.priceColumn}`] ? invoicedRate : given
  }
  const unitRate = unitRates.find(isGiven)
  if (unitRate === undefined) return invoicedRate
  return positiveOrZero(unitRate) / (positiveOrZero(sent.conversion_factor) || factor)
}

function percent(sent: unknown, invoiced = 0): number {
  const given = isGiven(sent) ? readNumber(sent) : Number.NaN
  return Number.isNaN(given) ? invoiced : Math.max(0, given)
}
