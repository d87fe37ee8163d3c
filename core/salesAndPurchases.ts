import {
  allocate,
  computeInvoice,
  computeLine,
  type InvoiceInput,
  type LineInput,
  type Terms,
} from './invoice.ts'
import { round, safeDivide } from './numbers.ts'

/*
 * The amounts of `invoice.ts` in the words of each side: what is sold has a price, what is bought a cost. Only a
 * price can contain the tax, and only what is bought bears freight and customs. Invoices and their form do not go through
 * here, but reckon by `invoice.ts` itself: what sales or purchases reckon otherwise belongs there.
 */

type RatedLine = Omit<LineInput, 'unitRate'>
export type SalesLineInput = RatedLine & { unitPrice?: unknown }
export type PurchaseLineInput = RatedLine & { unitCost?: unknown }
export type SalesInvoiceInput = Omit<InvoiceInput<SalesLineInput>, 'freightAmount' | 'customsAmount'>
export type PurchaseInvoiceInput = Omit<InvoiceInput<PurchaseLineInput>, 'taxInclusive'>

export function calculateSalesLine(line: SalesLineInput & Terms) {
  return withPrice(computeLine({ ...line, unitRate: line.unitPrice }))
}

export function calculatePurchaseLine(line: PurchaseLineInput & Pick<Terms, 'decimals'>) {
  return withCost(computeLine({ ...line, unitRate: line.unitCost }))
}

export function calculateSalesInvoice(invoice: SalesInvoiceInput) {
  const inputs = invoice.lines?.map((line) => ({ ...line, unitRate: line.unitPrice }))
  const { freightAmount, customsAmount, landedCharges, ...amounts } = computeInvoice({
    ...invoice,
    lines: inputs,
  })
  return {
    ...amounts,
    lines: amounts.lines.map(withPrice),
    invoiceDiscountBase: amounts.invoiceDiscount,
    invoiceDiscountVat: 0,
    allowedDiscount: amounts.totalDiscounts,
    lineTaxAmount: amounts.taxAmount,
  }
}

/** Freight and customs go into the value of the goods, to each line in proportion to its amount. */
export function calculatePurchaseInvoice(invoice: PurchaseInvoiceInput) {
  const inputs = invoice.lines?.map((line) => ({ ...line, unitRate: line.unitCost }))
  const amounts = computeInvoice({ ...invoice, lines: inputs })
  const { decimals, landedCharges } = amounts
  const weights = amounts.lines.map((line) => line.taxableAmount)
  const shares = allocate(landedCharges, weights, decimals)
  const lines = amounts.lines.map((line, position) => {
    const allocatedLandedCost = shares[position] as number
    const totalInventoryValue = round(line.taxableAmount + allocatedLandedCost, decimals)
    const absorbedUnitCost = round(safeDivide(totalInventoryValue, line.quantity, line.unitRate), 4)
    return { ...withCost(line), allocatedLandedCost, totalInventoryValue, absorbedUnitCost }
  })
  return { ...amounts, lines }
}

function withPrice<Line extends { unitRate: number }>({ unitRate: unitPrice, ...line }: Line) {
  return { ...line, unitPrice }
}

function withCost<Line extends { unitRate: number }>({ unitRate: unitCost, ...line }: Line) {
  return { ...line, unitCost }
}
