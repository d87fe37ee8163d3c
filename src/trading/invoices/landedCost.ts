import { sum } from '../../../core/aggregates.ts'
import { round, safeAdd } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { COST_DECIMALS } from '../../stock/costByMoves.ts'
import { goodsOf, quantityOf } from './goods.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/* Computes what purchased goods have cost on arrival: their price less discounts, plus freight and customs. */

interface LandedLine {
  line: InvoiceLine
  /** The price before all discounts, plus the share of freight and customs. */
  gross: number
  /** The same after all discounts. */
  net: number
}

/**
 * The cost of each line including its share of freight, customs and the invoice's discount, without tax. Each share is
 * rounded by itself.
 */
function landedLines(invoice: Invoice, lines: readonly InvoiceLine[]): LandedLine[] {
  const { decimals } = getCompanyLocalizationConfig(invoice.company_id)
  const charges = (invoice.freight_amount ?? 0) + (invoice.customs_amount ?? 0)
  const prices = lines.map((line) => line.quantity * (line.unit_cost ?? 0))
  const nets = lines.map((line, position) => Math.max(0, (prices[position] as number) - line.discount_amount))
  const worth = nets.reduce((total, net) => total + net, 0)
  const invoiceDiscount = Math.max(
    0,
    round(invoice.discount_amount - sum(lines, 'discount_amount', decimals), decimals),
  )
  return lines.map((line, position) => {
    const net = nets[position] as number
    const discount = worth > 0 ? round((invoiceDiscount * net) / worth, decimals) : 0
    // If all lines are free, the charges are split evenly.
    const share = round(charges * (worth > 0 ? net / worth : 1 / lines.length), decimals)
    const taxable = Math.max(0, round(net - discount, decimals))
    const gross = round((prices[position] as number) + share, decimals)
    return { line, gross, net: round(taxable + share, decimals) }
  })
}

/** The landed cost of one base unit, for each line. */
export function landedUnitCosts(
  invoice: Invoice,
  lines: readonly InvoiceLine[],
): ReadonlyMap<InvoiceLine, number> {
  const landed = landedLines(invoice, lines)
  return new Map(landed.map(({ line, net }) => [line, round(net / quantityOf(line), COST_DECIMALS)]))
}

/**
 * The amounts that the entry of a purchase debits, before discounts, which have their own account: `goods` for stock,
 * `nonStock` for services and other lines.
 */
export function bookedAmounts(
  invoice: Invoice,
  lines: readonly InvoiceLine[],
  withGoods: readonly InvoiceLine[] = goodsOf(lines),
) {
  const whole = safeAdd(invoice.total_amount, invoice.discount_amount, -invoice.tax_amount)
  const goods = new Set(withGoods)
  const others = landedLines(invoice, lines).filter(({ line }) => !goods.has(line))
  const nonStock = goods.size > 0 ? Math.min(whole, sum(others, 'gross', 4)) : whole
  return { goods: safeAdd(whole, -nonStock), nonStock }
}
