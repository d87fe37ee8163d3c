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
 * The calculations of `invoice.ts` with the field names of each side: a sales line has a price, a purchase
 * line a cost. Only prices can contain the tax, and only purchases bear freight and customs. Invoices and
 * their form call `invoice.ts` directly, so a rule that differs between sales and purchases belongs there. The
 * functions of this file have no callers in the program.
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

/**
 * Freight and customs are added to the value of the goods, in proportion to the taxable amounts of the lines.
 */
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
