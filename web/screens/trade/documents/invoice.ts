/** Loading an invoice, and the figures that views and printed documents show of it. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { InvoiceAnswer, InvoiceLineAnswer } from '../../../../src/trading/invoices/reading.ts'
import type { ReturnLineAnswer } from '../../../../src/trading/returns/reading.ts'
import { roundDec } from '../../../frame/index.ts'
import { callApi, showToast } from '../../../kit/index.ts'
import { remainingOf, returnedOf } from '../lists/state.ts'
import { SIDES, type Side } from '../sides.ts'

export type Payment = InvoiceAnswer['payments'][number]

/** The fields that lines of invoices and of returns have in common. */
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
  Partial<Pick<InvoiceLineAnswer, 'product_barcode'> & Pick<ReturnLineAnswer, 'agreed_rate'>>

/** Shows an error and returns undefined if the invoice cannot be loaded. */
export async function loadInvoice(side: Side, id: string): Promise<InvoiceAnswer | undefined> {
  const answer = await callApi<InvoiceAnswer>('GET', `tenant/${SIDES[side].paths.invoices}/${id}`)
  if (answer.ok && answer.data) return answer.data
  showToast(answer.ok ? 'تعذر تحميل بيانات الفاتورة' : answer.message, 'error')
  return undefined
}

export const unitPriceOf = (side: Side, line: Line): number =>
  numberOrZero(line.agreed_rate ?? (side === 'sales' ? line.unit_price : line.unit_cost))

export const codeOf = ({ product_sku, product_barcode }: Line): string =>
  product_sku || product_barcode || '-'

export const nameOf = ({ product_name, description }: Line): string => product_name || description || '-'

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
  /** The part of the total that returns on account have settled instead of payments. */
  returned: number
  remaining: number
}

/** The amounts that an invoice and a return have in common. */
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
  status: string
  remaining_amount?: number
  tax_inclusive?: boolean
  lines: readonly Line[]
}

/** If prices include the tax, the heading says that the tax adds nothing to the total. */
export const taxHeading = (containsTax: boolean): string =>
  containsTax ? '5. منها ضريبة القيمة المضافة' : '5. ضريبة بعد الخصم'

/** The sum of the lines before discounts. Each line is rounded, as it is printed. */
const grossOf = (side: Side, lines: readonly Line[]): number =>
  lines.reduce(
    (sum, line) => roundDec(sum + roundDec(numberOrZero(line.quantity) * unitPriceOf(side, line))),
    0,
  )

/**
 * The figures of an invoice or a return, which add up as shown. They are computed backwards from the total, because the
 * stored subtotal is already reduced by discounts, and the prices of returned pieces are rounded.
 */
export function figuresOf(side: Side, invoice: Amounts): Figures {
  const { lines, subtotal, tax_inclusive: containsTax, total_amount } = invoice
  const discount = roundDec(invoice.discount_amount)
  const tax = roundDec(invoice.tax_amount)
  const landed = roundDec(numberOrZero(invoice.freight_amount) + numberOrZero(invoice.customs_amount))
  const total = roundDec(total_amount)
  const paid = roundDec(invoice.paid_amount)
  const taxable = Math.max(0, roundDec(total - landed - (containsTax ? 0 : tax)))
  const net = containsTax ? taxable - tax : taxable
  return {
    gross: total ? roundDec(taxable + discount) : grossOf(side, lines) || roundDec(subtotal + discount),
    discount,
    taxable,
    taxRate: net > 0 ? Math.round((tax / net) * 1000) / 10 : numberOrZero(lines[0]?.tax_rate),
    tax,
    landed,
    total,
    paid,
    returned: returnedOf(invoice),
    remaining: roundDec(remainingOf(invoice)),
  }
}
