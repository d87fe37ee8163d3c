import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { TradeSide } from '../sides.ts'
import type { PlaceInDay } from './portions.ts'

/** An invoice as it is stored. It has the columns of its own side's party only. */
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
  /** What is taxed, after all discounts. It contains the tax if the prices do. */
  subtotal: number
  /** The discounts of the lines and that of the invoice. */
  discount_amount: number
  tax_amount: number
  /** What is spent on bringing home what has been bought. */
  freight_amount?: number
  customs_amount?: number
  total_amount: number
  paid_amount: number
  remaining_amount: number
  /** A few old ones are PARTIAL, PARTIALLY_PAID or CANCELLED. */
  status: string
  /** What has been paid of a draft, as a `DraftPayment`: its voucher is written once the invoice is in the books. */
  draft_payment: string | null
  notes: string | null
  created_by: string | null
  posted_at: string | null
  created_at: string
  updated_at: string
  /** The places of a purchase that this one replaces. They are not stored. */
  placeInDay?: PlaceInDay
}

export interface InvoiceLine {
  id: string
  invoice_id: string
  /** Lines that only describe something have none. */
  product_id: string | null
  description: string
  quantity: number
  unit: string | null
  /** Base units in one unit of the line. */
  conversion_factor: number
  base_quantity: number
  /** Of what is sold. */
  unit_price?: number
  /** Of what is bought. */
  unit_cost?: number
  discount_rate: number
  /** Without the line's share of the invoice's discount. */
  discount_amount: number
  tax_rate: number
  tax_amount: number
  total_amount: number
  /** Where it is not that of the invoice. */
  warehouse_id: string | null
}

/** Finds an invoice by its id or its number, under both of which pages and people know it. */
export function findInvoice(companyId: string, side: TradeSide, name: string): Invoice | undefined {
  const { table } = side.invoices
  return (
    findOwned<Invoice>(table, companyId, name) ??
    db.get<Invoice>(`SELECT * FROM ${table} WHERE company_id = ? AND invoice_number = ?`, companyId, name)
  )
}

/** The lines of an invoice in the order in which they were written. */
export function linesOf(side: TradeSide, invoiceId: string): InvoiceLine[] {
  return db.all<InvoiceLine>(
    `SELECT * FROM ${side.invoices.lines} WHERE invoice_id = ? ORDER BY rowid`,
    invoiceId,
  )
}

/** Whether goods of an invoice have been returned, or are about to be. */
export function hasReturns(
  side: TradeSide,
  { id, company_id }: Invoice,
  ...states: ('DRAFT' | 'POSTED')[]
): boolean {
  // The plus signs lead to the few returns of the invoice instead of all that the company has.
  const returned = db.get(
    `SELECT 1 FROM ${side.returns.table} WHERE original_invoice_id = ? AND +company_id = ?
       AND +status IN (SELECT value FROM json_each(?))`,
    id,
    company_id,
    JSON.stringify(states),
  )
  return returned !== undefined
}
