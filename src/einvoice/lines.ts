/** The lines of an electronic invoice, in the form that the tax authority requires. */
import { numberOrZero, round, roundUp } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { normalizeUnit } from '../../core/units.ts'
import type { InvoiceLineAnswer } from '../trading/invoices/reading.ts'

/** The authority takes amounts with five decimals, whatever the company's decimals are. */
export const etaRound5 = (value: unknown): number => round(value, 5)

type UnitValue =
  | { currency: 'EGP'; amountEGP: number }
  | { currency: string; amountSold: number; currencyExchangeRate: number; amountEGP: number }

export interface EtaLine {
  description: string
  itemType: 'GS1' | 'EGS'
  itemCode: string
  unitType: string
  quantity: number
  unitValue: UnitValue
  salesTotal: number
  total: number
  valueDifference: 0
  totalTaxableFees: 0
  netTotal: number
  itemsDiscount: 0
  /** `rate` is in per cent. */
  discount: { rate: number; amount: number }
  taxableItems: [{ taxType: 'T1'; amount: number; subType: SubType; rate: number }]
}

/** The authority's kinds of value-added tax: export, exempt, standard rate, other rates. */
type SubType = 'V001' | 'V003' | 'V009' | 'V010'

const STANDARD_RATE = 14

function subTypeOf(taxRate: number, isExport: boolean): SubType {
  if (taxRate === 0) return isExport ? 'V001' : 'V003'
  return taxRate === STANDARD_RATE ? 'V009' : 'V010'
}

/** Values that all lines of an invoice share. */
export interface LineTerms {
  /** The customer is abroad. */
  isExport: boolean
  taxpayerId: string
  currency: string
  /** Egyptian pounds per unit of `currency`. */
  rate: number
  defaultTaxRate: number
  taxInclusive: boolean
  /** The invoice's discount beyond those of its lines, and the total over which it is spread. */
  extraDiscount: number
  discountBase: number
}

/** The value of a line before its share of the invoice's discount. A missing quantity counts as 1. */
export function netValueOf({ quantity, unit_price, discount_amount }: InvoiceLineAnswer): number {
  const gross = (numberOrZero(quantity) || 1) * numberOrZero(unit_price)
  return Math.max(0, gross - numberOrZero(discount_amount))
}

export function etaLine(line: InvoiceLineAnswer, position: number, terms: LineTerms): EtaLine {
  const taxRate = Number.isFinite(line.tax_rate) ? Math.max(0, line.tax_rate) : terms.defaultTaxRate
  const untaxed = (amount: number) => (terms.taxInclusive ? amount / (1 + taxRate / 100) : amount)

  const quantity = etaRound5(line.quantity) || 1
  const unitPrice = untaxed(numberOrZero(line.unit_price))
  const { amountEGP, surplus } = priceOf(unitPrice * terms.rate, quantity)
  const salesTotal = etaRound5(quantity * amountEGP)
  const wanted = untaxed(numberOrZero(line.discount_amount) + shareOf(line, terms)) * terms.rate + surplus
  const discount = etaRound5(Math.min(salesTotal, wanted))
  const netTotal = etaRound5(Math.max(0, salesTotal - discount))
  const tax = etaRound5(netTotal * (taxRate / 100))
  return {
    description: textOf(line.description) || textOf(line.product_name) || 'بند مبيعات',
    ...itemCode(line, position, terms.taxpayerId),
    unitType: unitType(line),
    quantity,
    unitValue: unitValue(unitPrice, amountEGP, terms),
    salesTotal,
    total: etaRound5(netTotal + tax),
    valueDifference: 0,
    totalTaxableFees: 0,
    netTotal,
    itemsDiscount: 0,
    discount: { rate: salesTotal > 0 ? etaRound5((discount / salesTotal) * 100) : 0, amount: discount },
    taxableItems: [
      { taxType: 'T1', amount: tax, subType: subTypeOf(taxRate, terms.isExport), rate: taxRate },
    ],
  }
}

const HALF_A_PIASTRE = 0.005

/**
 * The authority multiplies the rounded price by the quantity. If the rounding error would reach half a
 * piastre, the price is rounded up and the surplus becomes a discount.
 */
function priceOf(exact: number, quantity: number): { amountEGP: number; surplus: number } {
  const amountEGP = etaRound5(exact)
  if (Math.abs(amountEGP - exact) * quantity < HALF_A_PIASTRE) return { amountEGP, surplus: 0 }
  const above = roundUp(exact, 5)
  return { amountEGP: above, surplus: (above - exact) * quantity }
}

function shareOf(line: InvoiceLineAnswer, { extraDiscount, discountBase }: LineTerms): number {
  return extraDiscount > 0.0001 && discountBase > 0 ? extraDiscount * (netValueOf(line) / discountBase) : 0
}

function unitValue(unitPrice: number, amountEGP: number, { currency, rate }: LineTerms): UnitValue {
  if (currency === 'EGP') return { currency, amountEGP }
  return { currency, amountSold: etaRound5(unitPrice), currencyExchangeRate: rate, amountEGP }
}

const PACKAGE = 'BX'

/** The authority's unit types, by the keys of units and by other names that products may have. */
const UNIT_TYPES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    EA: ['piece'],
    KGM: ['kg', 'kgs', 'كيلوغرام', 'كيلو غرام'],
    MTR: ['meter', 'متر طولي'],
    LTR: ['لتر', 'liter', 'litre'],
    [PACKAGE]: ['pack', 'كرتون'],
  }).flatMap(([type, names]) => names.map((name) => [name, type])),
)

/**
 * The type of the unit to which quantity and price refer. A pack is filed as a package, because its name may mention
 * another unit, as in "50 kg sack". Only goods that are sold by a unit other than their own, such as cloth by weight,
 * are filed in that unit.
 */
function unitType({ unit, product_unit, conversion_factor }: InvoiceLineAnswer): string {
  const sold = normalizeUnit(unit || product_unit)
  const type = UNIT_TYPES.get(sold.toLowerCase())
  if ((conversion_factor || 1) === 1) return type ?? 'EA'
  return type && sold !== normalizeUnit(product_unit) ? type : PACKAGE
}

/** Uses a global barcode (GS1) if there is one, otherwise a code of the company's own (EGS). */
function itemCode(
  { product_barcode, product_sku }: InvoiceLineAnswer,
  position: number,
  taxpayerId: string,
): Pick<EtaLine, 'itemType' | 'itemCode'> {
  const code = textOf(product_barcode) || textOf(product_sku)
  if (/^(622\d*|\d{8,14})$/.test(code)) return { itemType: 'GS1', itemCode: code }
  const slug = textOf(product_sku).replace(/[^\w-]/g, '') || `ITEM${position}`
  return { itemType: 'EGS', itemCode: `EG-${taxpayerId}-${slug}` }
}
