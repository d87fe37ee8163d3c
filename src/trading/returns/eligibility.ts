import { POSTED_INVOICE } from '../../../core/invoiceStates.ts'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, inList, limitTo } from '../../db/sql.ts'
import { findInvoice } from '../invoices/invoices.ts'
import type { ListedInvoice } from '../invoices/reading.ts'
import { type Filters, paging } from '../requests.ts'
import type { TradeSide } from '../sides.ts'

/** How much of an invoice can still be returned, in base units. */
export interface ReturnEligibilitySummary {
  original_total_qty: number
  returned_total_qty: number
  remaining_quantity: number
  can_return: boolean
  eligibility_status: 'ELIGIBLE' | 'PARTIALLY_RETURNED' | 'FULLY_RETURNED'
  eligibility_label: string
}

/** An invoice as offered for a return. It has only the party fields of its own side. */
export interface ReturnableInvoice
  extends ReturnEligibilitySummary,
    Pick<
      ListedInvoice,
      | 'id'
      | 'invoice_number'
      | 'invoice_date'
      | 'total_amount'
      | 'subtotal'
      | 'tax_amount'
      | 'discount_amount'
      | 'warehouse_id'
      | `${TradeSide['party']}_${'id' | 'name' | 'code'}`
    > {
  warehouse_name: string
}

export interface ReturnSearchRow extends ReturnableInvoice {
  status: string
}

export function computeReturnEligibilitySummary(
  invoiced: unknown,
  returned: unknown,
): ReturnEligibilitySummary {
  const original_total_qty = round(invoiced, 4)
  const returned_total_qty = round(returned, 4)
  const remaining_quantity = Math.max(0, round(original_total_qty - returned_total_qty, 4))
  return {
    original_total_qty,
    returned_total_qty,
    remaining_quantity,
    can_return: remaining_quantity > 0,
    ...stateOf(original_total_qty, returned_total_qty, remaining_quantity),
  }
}

function stateOf(
  original: number,
  returned: number,
  remaining: number,
): Pick<ReturnEligibilitySummary, 'eligibility_status' | 'eligibility_label'> {
  if (original > 0 && remaining === 0)
    return { eligibility_status: 'FULLY_RETURNED', eligibility_label: 'تم إرجاع كامل الفاتورة (0 متبقي)' }
  if (returned > 0) {
    const eligibility_label = `مردود جزئي (متبقي ${remaining} من ${original} وحدة)`
    return { eligibility_status: 'PARTIALLY_RETURNED', eligibility_label }
  }
  return { eligibility_status: 'ELIGIBLE', eligibility_label: `متاح للإرجاع (${remaining} وحدة)` }
}

/**
 * Joins the return lines that count against an invoice. Drafts count too, cancelled returns don't. The unary plus makes
 * SQLite use the index on the invoice instead of reading all returns of the company.
 */
const returnedLines = ({ returns }: TradeSide): string =>
  `${returns.table} returned JOIN ${returns.lines} line ON line.return_id = returned.id
     AND +returned.company_id = invoice.company_id
     AND returned.original_invoice_id = invoice.id
     AND +returned.status IN ('POSTED', 'DRAFT')
   LEFT JOIN products product ON product.id = line.product_id`

/** SQL counterpart of `baseQuantityOf` for `line` and its `product`. */
const BASE_QUANTITY = `CASE WHEN line.base_quantity > 0 THEN line.base_quantity ELSE line.quantity * CASE
  WHEN line.conversion_factor > 0 THEN line.conversion_factor
  WHEN line.unit = product.pack_unit AND product.pieces_per_pack > 1 THEN product.pieces_per_pack
  ELSE 1 END END`

/** Totals of what was returned of an invoice line. */
export interface ReturnedSoFar {
  quantity: number
  discount: number
  tax: number
  total: number
  /** The number of return lines. */
  parts: number
}

/**
 * What was returned of each invoice line, except by the return `replacedId`, which is about to be replaced. Return
 * lines that refer to no invoice line are ignored.
 */
export function returnedByLine(
  side: TradeSide,
  invoiceId: string,
  replacedId?: string,
): Map<string, ReturnedSoFar> {
  const rows = db.all<ReturnedSoFar & { line_id: string }>(
    `SELECT line.original_line_id AS line_id, TOTAL(${BASE_QUANTITY}) AS quantity, COUNT(*) AS parts,
       TOTAL(line.discount_amount) AS discount, TOTAL(line.tax_amount) AS tax, TOTAL(line.total_amount) AS total
     FROM ${side.invoices.table} invoice JOIN ${returnedLines(side)}
     WHERE invoice.id = ? AND line.original_line_id IS NOT NULL AND returned.id IS NOT ?
     GROUP BY line.original_line_id`,
    invoiceId,
    replacedId,
  )
  return new Map(rows.map((row) => [row.line_id, row]))
}

/**
 * Invoices to choose from for a return, including those returned completely. An exact match of the number comes first,
 * then the latest invoices.
 */
export function searchInvoicesForReturn(
  companyId: string,
  side: TradeSide,
  filters: Filters,
): ReturnSearchRow[] {
  const { party, partyId, partyName, invoices } = side
  const page = pageOfInvoices(companyId, side, filters)
  const rows = db.all<ReturnSearchRow & { invoiced: number; returned: number }>(
    `WITH invoice AS MATERIALIZED (${page.sql})
     SELECT invoice.id, invoice.invoice_number, invoice.invoice_date, invoice.status, invoice.total_amount,
       invoice.subtotal, invoice.tax_amount, invoice.discount_amount, invoice.warehouse_id,
       COALESCE(warehouse.name, '') AS warehouse_name, invoice.${partyId},
       COALESCE(known_name, NULLIF(invoice.${partyName}, ''), ?) AS ${partyName},
       COALESCE(known_code, '') AS ${party}_code,
       (SELECT TOTAL(${BASE_QUANTITY}) FROM ${invoices.lines} line
        LEFT JOIN products product ON product.id = line.product_id WHERE line.invoice_id = invoice.id) AS invoiced,
       (SELECT TOTAL(${BASE_QUANTITY}) FROM ${returnedLines(side)}) AS returned
     FROM invoice LEFT JOIN warehouses warehouse
       ON warehouse.id = invoice.warehouse_id AND warehouse.company_id = invoice.company_id`,
    ...page.params,
    side.unknownParty,
  )
  return rows.map(({ invoiced, returned, ...invoice }) => ({
    ...invoice,
    ...computeReturnEligibilitySummary(invoiced, returned),
  }))
}

function pageOfInvoices(companyId: string, side: TradeSide, filters: Filters) {
  const { parties, partyId, partyName, invoices } = side
  const text = textOf(filters.search || filters.q || filters.query)
  const named = text ? findInvoice(companyId, side, text) : undefined
  const columns = ['invoice.invoice_number', `invoice.${partyName}`, 'invoice.notes']
  const wanted = and(
    { sql: 'invoice.company_id = ?', params: [companyId] },
    inList('invoice.status', POSTED_INVOICE),
    containing([...columns, 'party.name', 'party.code', 'party.phone'], text),
  )
  const rows = limitTo(paging(filters, 20, 50))
  return {
    sql: `SELECT invoice.*, party.name AS known_name, party.code AS known_code
      FROM ${invoices.table} invoice
      LEFT JOIN ${parties} party ON party.id = invoice.${partyId} AND party.company_id = invoice.company_id
      WHERE ${wanted.sql}
      ORDER BY ${named ? 'invoice.id = ? DESC,' : ''}
        invoice.invoice_date DESC, invoice.created_at DESC, invoice.rowid DESC ${rows.sql}`,
    params: [...wanted.params, ...(named ? [named.id] : []), ...rows.params],
  }
}
