import { pricesContainTax } from '../../../core/invoice.ts'
import { positiveOrZero, readNumber, round } from '../../../core/numbers.ts'
import { baseRateOf, creditOf, type ReturnTerms, returnLine, returnTerms } from '../../../core/returns.ts'
import { textOf } from '../../../core/text.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import type { InvoiceLine } from '../invoices/invoices.ts'
import type { InvoiceAnswer } from '../invoices/reading.ts'
import type { Data } from '../requests.ts'
import type { TradeSide } from '../sides.ts'
import type { ReturnableLine } from './returnable.ts'

/** What a line costs that comes back, before its discount and without the tax. It has the prices of its side only. */
export interface ReturnPrices {
  unit_price?: number
  base_unit_price?: number
  unit_cost?: number
  base_unit_cost?: number
  tax_rate: number
  discount_rate: number
}

/**
 * How the lines of an invoice are priced when they come back. Their own rates say it all, unless with them a whole line
 * would be worth something else than was owed for it: the invoice had a discount of its own, prices contained the tax,
 * or a discount by amount has a rate that is rounded.
 */
export function pricesOf({ rate }: TradeSide, invoice: InvoiceAnswer) {
  const { decimals } = getCompanyLocalizationConfig(invoice.company_id)
  const containTax = pricesContainTax(invoice)

  return (line: InvoiceLine, baseQuantity: number, factor: number): ReturnPrices => {
    const { tax_amount: taxAmount, total_amount: totalAmount } = line
    const unitRate = line[rate] || 0
    const taxRate = line.tax_rate || 0
    const discountRate = line.discount_rate || 0
    const prices = (perUnit: number, perBaseUnit: number) => ({
      [rate]: perUnit,
      [`base_${rate}`]: round(perBaseUnit, 4),
    })
    const own = { baseRate: baseRateOf(unitRate, factor), discountRate, taxRate }
    const whole = returnLine(baseQuantity, own, decimals)
    if (whole.lineTax === taxAmount && whole.lineTotal === totalAmount)
      return { ...prices(unitRate, unitRate / factor), tax_rate: taxRate, discount_rate: discountRate }

    const invoiced = { baseQuantity, baseRate: unitRate / factor, taxRate, taxAmount, totalAmount }
    const terms = returnTerms(invoiced, containTax, decimals)
    return {
      ...prices(round(terms.baseRate * factor, 10), terms.baseRate),
      tax_rate: terms.taxRate,
      discount_rate: terms.discountRate,
    }
  }
}

/** How much of something comes back: in a unit of its line, and in the base unit of the product. */
export interface ReturnedQuantity {
  quantity: number
  unit: string
  /** Base units in one `unit`. */
  factor: number
  baseQuantity: number
}

export const termsOf = ({ rate }: TradeSide, prices: ReturnPrices, factor: number): ReturnTerms => ({
  baseRate: baseRateOf(prices[rate] ?? 0, factor),
  discountRate: prices.discount_rate,
  taxRate: prices.tax_rate,
})

/** The amounts of a returned line, by what is sent and otherwise by what was invoiced. */
export function resolveReturnLineFinancials(
  side: TradeSide,
  sent: Data,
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

/** An invoiced line, from which the goods that now come back have been taken already. */
type InvoicedPrices = ReturnPrices &
  Pick<ReturnableLine, 'conversion_factor' | 'remaining_base_quantity' | 'rest'>

const isGiven = (value: unknown): boolean => textOf(value) !== ''

/** All that a line may say of its price. */
export const ratesSent = ({ rate }: TradeSide, sent: Data): unknown[] => [
  sent[`base_${rate}`],
  sent[rate],
  sent.unit_price,
  sent.unit_cost,
]

function baseRateIn(
  side: TradeSide,
  sent: Data,
  invoiced: InvoicedPrices | undefined,
  factor: number,
  invoicedRate: number,
): number {
  const [baseRate, ...unitRates] = ratesSent(side, sent)
  if (isGiven(baseRate)) {
    const given = positiveOrZero(baseRate)
    // Whoever sends back the price that he was shown means the exact one: the twelfth part of a pack's price is rounded.
    return given === invoiced?.[`base_${side.rate}`] ? invoicedRate : given
  }
  const unitRate = unitRates.find(isGiven)
  if (unitRate === undefined) return invoicedRate
  return positiveOrZero(unitRate) / (positiveOrZero(sent.conversion_factor) || factor)
}

function percent(sent: unknown, invoiced = 0): number {
  const given = isGiven(sent) ? readNumber(sent) : Number.NaN
  return Number.isNaN(given) ? invoiced : Math.max(0, given)
}
