import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { COST_DECIMALS } from '../../stock/cost.ts'
import { quantityOf } from './goods.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'

/**
 * What the base unit of each line costs once it has arrived: its price less all discounts, with its share of freight
 * and customs. The tax is no cost. Every share is rounded by itself.
 */
export function landedUnitCosts(
  invoice: Invoice,
  lines: readonly InvoiceLine[],
  decimals: number,
): ReadonlyMap<InvoiceLine, number> {
  const charges = (invoice.freight_amount ?? 0) + (invoice.customs_amount ?? 0)
  const nets = lines.map((line) => Math.max(0, line.quantity * (line.unit_cost ?? 0) - line.discount_amount))
  const worth = nets.reduce((total, net) => total + net, 0)
  const invoiceDiscount = Math.max(
    0,
    round(invoice.discount_amount - sum(lines, 'discount_amount', decimals), decimals),
  )
  return new Map(
    lines.map((line, position) => {
      const net = nets[position] as number
      const discount = worth > 0 ? round((invoiceDiscount * net) / worth, decimals) : 0
      // Where nothing costs anything, all lines bear the same.
      const weight = worth > 0 ? net / worth : 1 / lines.length
      const taxable = Math.max(0, round(net - discount, decimals))
      const absorbed = round(taxable + round(charges * weight, decimals), decimals)
      return [line, round(absorbed / quantityOf(line), COST_DECIMALS)]
    }),
  )
}
