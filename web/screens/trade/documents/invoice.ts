/** An invoice as its views and papers read it, and the figures that sum it up. */
import { numberOrZero } from '../../../../core/numbers.ts'
import { unitName } from '../../../../core/units.ts'
import type { InvoiceAnswer, InvoiceLineAnswer } from '../../../../src/trading/invoices/reading.ts'
import { roundDec } from '../../../frame/index.ts'
import { callApi, showToast } from '../../../kit/index.ts'
import { SIDES, type Side } from '../sides.ts'

export type Payment = InvoiceAnswer['payments'][number]

/** What invoices and returns say of their lines. */
export type Line = Pick<
  InvoiceLineAnswer,
  | 'product_name'
  | 'product_sku'
  | 'product_unit'
  | 'description'
  | 'quantity'
  | 'unit'
  | 'conversion_factor'
  | 'unit_price'
  | 'unit_cost'
  | 'discount_amount'
  | 'tax_rate'
  | 'tax_amount'
  | 'total_amount'
> &
  Partial<Pick<InvoiceLineAnswer, 'product_barcode'>>

/** The invoice of the server, or nothing after its refusal has been shown. */
export async function loadInvoice(side: Side, id: string): Promise<InvoiceAnswer | undefined> {
  const answer = await callApi<InvoiceAnswer>('GET', `tenant/${SIDES[side].paths.invoices}/${id}`)
  if (answer.ok && answer.data) return answer.data
  showToast(answer.ok ? 'تعذر تحميل بيانات الفاتورة' : answer.message, 'error')
  return undefined
}

export const rateOf = (side: Side, line: Line): number =>
  numberOrZero(side === 'sales' ? line.unit_price : line.unit_cost)

export const codeOf = ({ product_sku, product_barcode }: Line): string =>
  product_sku || product_barcode || '-'

export const nameOf = ({ product_name, description }: Line): string => product_name || description || '-'

/** The unit of a line; of a pack also how much is in it. */
export function unitOf({ unit, product_unit, conversion_factor }: Line): string {
  const base = unitName(product_unit || 'قطعة')
  const name = unit ? unitName(unit) : base
  return numberOrZero(conversion_factor) > 1 ? `${name} (${conversion_factor} ${base})` : name
}

export interface Figures {
  gross: number
  discount: number
  taxable: number
  /** In per cent, with one decimal at most. */
  taxRate: number
  tax: number
  landed: number
  total: number
  paid: number
  remaining: number
}

/** What an invoice or a return comes to. */
export interface Amounts
  extends Pick<
    InvoiceAnswer,
    | 'subtotal'
    | 'discount_amount'
    | 'tax_amount'
    | 'freight_amount'
    | 'customs_amount'
    | 'total_amount'
    | 'paid_amount'
  > {
  remaining_amount?: number
  lines: readonly Line[]
}

/** What an invoice comes to, step by step. Its stored subtotal has lost the discounts already. */
export function figuresOf(side: Side, invoice: Amounts): Figures {
  const { lines, subtotal, discount_amount, tax_amount, freight_amount, customs_amount } = invoice
  const ofLines = roundDec(
    lines.reduce((sum, line) => sum + numberOrZero(line.quantity) * rateOf(side, line), 0),
  )
  const gross = ofLines || roundDec(numberOrZero(subtotal) + numberOrZero(discount_amount))
  const discount = roundDec(discount_amount)
  const taxable = Math.max(0, roundDec(gross - discount))
  const tax = roundDec(tax_amount)
  return {
    gross,
    discount,
    taxable,
    taxRate: taxable > 0 ? Math.round((tax / taxable) * 1000) / 10 : numberOrZero(lines[0]?.tax_rate),
    tax,
    landed: roundDec(numberOrZero(freight_amount) + numberOrZero(customs_amount)),
    total: roundDec(invoice.total_amount),
    paid: roundDec(invoice.paid_amount),
    remaining: roundDec(invoice.remaining_amount),
  }
}
