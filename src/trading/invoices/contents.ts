import { computeInvoice, type InvoiceAmounts, type LineInput } from '../../../core/invoice.ts'
import { numberOrZero, positiveOrZero } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { resolveLineUnit } from '../../../core/units.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { and, inList } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import type { Product } from '../../stock/products/products.ts'
import type { TradeSide } from '../sides.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'
import { INVOICES } from './sides.ts'

/** A line to store. Only lines that existed before have an id and can have their own warehouse. */
export type ComputedLine = Omit<InvoiceLine, 'id' | 'invoice_id' | 'warehouse_id'> &
  Partial<Pick<InvoiceLine, 'id' | 'warehouse_id'>>

/** The lines and amounts of an invoice, ready to store. */
export interface Contents {
  amounts: Pick<
    Invoice,
    | 'subtotal'
    | 'discount_amount'
    | 'tax_amount'
    | 'freight_amount'
    | 'customs_amount'
    | 'total_amount'
    | 'prices_contain_tax'
  >
  lines: ComputedLine[]
}

/** The lines of a request. Entries that are not objects are ignored. */
export function sentLines(data: RequestData): RequestData[] {
  const lines = data.items ?? data.lines
  return Array.isArray(lines) ? lines.filter((line) => line && typeof line === 'object') : []
}

/** Computes lines and totals of an invoice from a request. Refuses products that the company does not have. */
export function readContents(companyId: string, side: TradeSide, data: RequestData): Contents {
  const { decimals, defaultTaxRate } = getCompanyLocalizationConfig(companyId)
  const sent = sentLines(data)
  const products = productsOf(companyId, sent)
  const isSale = side.name === 'sales'
  for (const [position, line] of sent.entries()) assertValidLine(amountsSent(side, line), position + 1)
  const computed = computeInvoice({
    lines: sent.map((line) => amountsSent(side, line)),
    invoiceDiscountType: data.discount_type || undefined,
    invoiceDiscountRate: data.discount_rate,
    invoiceDiscount: data.discount_amount,
    // Only sales prices can include tax. Freight and customs exist only for purchases.
    taxInclusive: isSale && data.tax_inclusive,
    freightAmount: isSale ? 0 : data.freight_amount,
    customsAmount: isSale ? 0 : data.customs_amount,
    defaultTaxRate,
    decimals,
  })
  const { freightAmount, customsAmount } = computed
  return {
    amounts: {
      subtotal: computed.subtotal,
      discount_amount: computed.totalDiscounts,
      tax_amount: computed.taxAmount,
      ...(isSale
        ? { prices_contain_tax: Number(Boolean(data.tax_inclusive)) }
        : { freight_amount: freightAmount, customs_amount: customsAmount }),
      total_amount: computed.totalAmount,
    },
    lines: computed.lines.map((line, position) => {
      const sentLine = sent[position] as RequestData
      return lineRow(side, sentLine, line, products.get(productIdOf(sentLine)))
    }),
  }
}

function lineRow(
  side: TradeSide,
  sent: RequestData,
  line: InvoiceAmounts['lines'][number],
  product: Product | undefined,
): ComputedLine {
  const { conversion_factor, base_quantity, is_pack } = sent
  const measured = { quantity: line.quantity, unit: sent.unit, conversion_factor, base_quantity, is_pack }
  const { unit, factor, baseQuantity } = resolveLineUnit(measured, product)
  return {
    product_id: product?.id ?? null,
    description: textOf(sent.description) || INVOICES[side.name].unnamedLine,
    quantity: line.quantity,
    unit,
    conversion_factor: factor,
    base_quantity: baseQuantity,
    [side.priceColumn]: line.unitRate,
    discount_rate: line.discountRate,
    discount_amount: line.discountAmount,
    tax_rate: line.taxRate,
    tax_amount: line.taxAmount,
    total_amount: line.totalAmount,
  }
}

/** A missing quantity, or one of zero, means one. */
export const sentQuantity = ({ quantity }: RequestData): number => numberOrZero(quantity) || 1

function amountsSent({ name }: TradeSide, line: RequestData): LineInput {
  return {
    quantity: sentQuantity(line),
    unitRate: INVOICES[name].priceFields.map((field) => line[field]).find((price) => price != null),
    discountType: line.discount_type,
    discountRate: line.discount_rate,
    discountAmount: line.discount_amount,
    taxRate: line.tax_rate,
  }
}

/** Refuses negative quantities and prices and impossible discounts, for invoices and returns. */
export function assertValidLine(
  { quantity, unitRate, discountType, discountRate }: LineInput,
  position: number,
): void {
  if (numberOrZero(quantity) < 0)
    throw new Refusal(`يجب أن تكون الكمية في البند رقم ${position} أكبر من الصفر.`)
  if (numberOrZero(unitRate) < 0)
    throw new Refusal(`لا يمكن أن يكون السعر في البند رقم ${position} أقل من الصفر.`)
  const rate = discountType === 'FIXED' ? 0 : numberOrZero(discountRate)
  if (rate < 0 || rate > 100) throw new Refusal(`نسبة الخصم في البند رقم ${position} يجب أن تكون بين 0 و100.`)
}

/** The discount on the whole invoice if it was entered in per cent, so that it follows later changes of the lines. */
export const sentDiscountPercent = ({ discount_type, discount_rate }: RequestData): number =>
  discount_type === 'PERCENT' ? positiveOrZero(discount_rate) : 0

const productIdOf = (line: RequestData): string => textOf(line.product_id || line.productId)

function productsOf(companyId: string, lines: readonly RequestData[]): Map<string, Product> {
  const ids = [...new Set(lines.map(productIdOf).filter(Boolean))]
  const { sql, params } = and(inList('id', ids), { sql: '+company_id = ?', params: [companyId] })
  const products = db.all<Product>(`SELECT * FROM products WHERE ${sql}`, ...params)
  const known = new Map(products.map((product) => [product.id, product]))
  const position = lines.findIndex((line) => productIdOf(line) && !known.has(productIdOf(line)))
  if (position < 0) return known
  const name = textOf(lines[position]?.description)
  throw new Refusal(`الصنف ${name && `(${name}) `}في البند رقم ${position + 1} غير موجود.`)
}

/** Refuses archived products, except those that the invoice already contained (`before`). */
export function assertNotArchived(
  lines: readonly Pick<InvoiceLine, 'product_id'>[],
  before: readonly InvoiceLine[] = [],
): void {
  const kept = new Set(before.map(({ product_id }) => product_id))
  const named = [...new Set(lines.map(({ product_id }) => product_id))].filter((id) => id && !kept.has(id))
  const archived = db.get<Product>(
    `SELECT name FROM products WHERE id IN (SELECT value FROM json_each(?)) AND is_active = 0`,
    JSON.stringify(named),
  )
  if (archived) throw new Refusal(`المنتج (${archived.name}) مؤرشف ولا يمكن بيعه أو شراؤه. أعد تنشيطه أولاً.`)
}

export function insertInvoiceLines(
  { invoices }: TradeSide,
  invoiceId: string,
  lines: readonly ComputedLine[],
): void {
  for (const line of lines)
    insertRow(invoices.lines, {
      ...line,
      id: line.id ?? newRowId(invoices.lineIdPrefix, invoices.lines),
      invoice_id: invoiceId,
    })
}
