import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import { pickFields } from '../../../kit/index.ts'

/**
 * What a correction overwrites, for the server to compare with the stored invoice. Payments made meanwhile are no
 * conflict. A draft also compares its status, because a posted invoice no longer takes the payment typed here.
 */
export const invoiceAsRead = (invoice: InvoiceAnswer): object => ({
  ...(invoice.status === 'DRAFT' && pickFields(invoice, 'status')),
  ...pickFields(
    invoice,
    'customer_id',
    'supplier_id',
    'warehouse_id',
    'invoice_date',
    'due_date',
    'notes',
    'discount_amount',
    'discount_percent',
    'tax_inclusive',
    'freight_amount',
    'customs_amount',
    'draft_payment',
  ),
  lines: invoice.lines.map((line) =>
    pickFields(
      line,
      'product_id',
      'description',
      'quantity',
      'unit',
      'conversion_factor',
      'unit_price',
      'unit_cost',
      'discount_rate',
      'tax_rate',
    ),
  ),
})
