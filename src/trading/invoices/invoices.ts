import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { TradeSide } from '../sides.ts'
import type { PositionInDay } from './portions.ts'

/** A stored invoice. It has only the party columns of its own side. */
export interface Invoice {
  id: string
  company_id: string
  invoice_number: string
  invoice_date: string
  due_date: string | null
  customer_id?: string | null
  customer_name?: string | null
  supplier_id?: string | null
  supplier_name?: string | null
  warehouse_id: string | null
  /** The taxable amount after all discounts. Includes tax if the prices do. */
  subtotal: number
  /** The discounts of the lines plus that of the invoice. */
  discount_amount: number
  /** The invoice's own discount, if it was entered in per cent. Otherwise 0. */
  discount_percent: number
  tax_amount: number
  /** Purchases only, like `customs_amount`. */
  freight_amount?: number
  customs_amount?: number
  total_amount: number
  /** Sales only. An invoice without taxed goods needs it as well, because such goods may be added later. */
  prices_contain_tax?: number | null
  paid_amount: number
  remaining_amount: number
  /** DRAFT, POSTED, PAID or VOID. Some old invoices are PARTIAL, PARTIALLY_PAID or CANCELLED. */
  status: string
  /** A payment for a draft, as JSON of `DraftPayment`. Its voucher is created when the invoice is posted. */
  draft_payment: string | null
  notes: string | null
  created_by: string | null
  posted_at: string | null
  created_at: string
  updated_at: string
  /** Set only while this purchase replaces another one, whose moves determine the positions. Not stored. */
  placeInDay?: PositionInDay
}

export interface InvoiceLine {
  id: string
  invoice_id: string
  /** Null if the line only contains a description. */
  product_id: string | null
  description: string
  quantity: number
  unit: string | null
  /** Base units in one unit of the line. */
  conversion_factor: number
  base_quantity: number
  /** Sales only. */
  unit_price?: number
  /** Purchases only. */
  unit_cost?: number
  discount_rate: number
  /** Excludes the line's share of the invoice's discount. */
  discount_amount: number
  tax_rate: number
  tax_amount: number
  total_amount: number
  /** Null if the line uses the warehouse of the invoice. */
  warehouse_id: string | null
}

/** Finds an invoice by id or number; pages use both. */
export function findInvoice(companyId: string, side: TradeSide, idOrNumber: string): Invoice | undefined {
  const { table } = side.invoices
  return (
    findOwned<Invoice>(table, companyId, idOrNumber) ??
    db.get<Invoice>(
      `SELECT * FROM ${table} WHERE company_id = ? AND invoice_number = ?`,
      companyId,
      idOrNumber,
    )
  )
}

/** The lines of an invoice in the order in which they were entered. */
export function linesOf(side: TradeSide, invoiceId: string): InvoiceLine[] {
  return db.all<InvoiceLine>(
    `SELECT * FROM ${side.invoices.lines} WHERE invoice_id = ? ORDER BY rowid`,
    invoiceId,
  )
}

/** Whether an invoice has returns with one of these statuses. */
export function hasReturns(
  side: TradeSide,
  { id, company_id }: Invoice,
  ...states: ('DRAFT' | 'POSTED')[]
): boolean {
  // The unary plus makes SQLite use the index on the invoice, which has few returns, not that on the company.
  const returned = db.get(
    `SELECT 1 FROM ${side.returns.table} WHERE original_invoice_id = ? AND +company_id = ?
       AND +status IN (SELECT value FROM json_each(?))`,
    id,
    company_id,
    JSON.stringify(states),
  )
  return returned !== undefined
}
