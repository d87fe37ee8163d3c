import { isPosted } from '../../../core/invoiceStates.ts'
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, containing, equal } from '../../db/sql.ts'
import { balanceInViewedYear } from '../parties.ts'
import { type Filters, fiscalScope, paging, statusIn } from '../requests.ts'
import type { TradeSide } from '../sides.ts'
import { type InvoicePayment, paymentsOf } from '../vouchers/allocations.ts'
import { creditFor } from '../vouchers/credit.ts'
import { type Submission, submissionsOf } from './einvoicing.ts'
import { findInvoice, type Invoice, type InvoiceLine } from './invoices.ts'
import { type DraftPayment, storedDraftPayment } from './payment.ts'

export interface ListedInvoice extends Invoice {
  customer_code?: string | null
  supplier_code?: string | null
  warehouse_name: string | null
  warehouse_code: string | null
}

export interface InvoiceLineAnswer extends InvoiceLine {
  product_name: string | null
  product_sku: string | null
  product_barcode: string | null
  product_unit: string | null
  product_pack_unit: string | null
  product_pieces_per_pack: number | null
}

interface InvoiceEntry {
  id: string
  entry_number: string
  date: string
  status: string
  description: string
}

/** Facts about the party of an invoice, under names with the prefix of its side. */
type PartyFacts<Party extends TradeSide['party']> = {
  [fact in `${Party}_${'phone' | 'tax' | 'address'}`]?: string | null
} & { [fact in `${Party}_balance`]?: number | null }

/** An invoice with everything that its page shows. */
export interface InvoiceAnswer extends ListedInvoice, PartyFacts<'customer'>, PartyFacts<'supplier'> {
  lines: InvoiceLineAnswer[]
  items: InvoiceLineAnswer[]
  payments: InvoicePayment[]
  /** The payment stored with a draft. */
  kept_payment: DraftPayment | null
  /** Credit of the party that could pay the remaining amount. */
  party_credit: number
  journal_entry: InvoiceEntry | null
  journal_entry_id: string | null
  journal_entry_number: string | null
  /** Whether the prices include tax. */
  tax_inclusive: boolean
  eta_submission: Submission | null
  eta_status: string
}

const joined = ({ invoices, parties, partyId }: TradeSide): string =>
  `${invoices.table} invoice
   LEFT JOIN ${parties} party ON party.id = invoice.${partyId} AND party.company_id = invoice.company_id
   LEFT JOIN warehouses warehouse
     ON warehouse.id = invoice.warehouse_id AND warehouse.company_id = invoice.company_id`

/** The invoices of a company, the latest first. By default, those of the viewed fiscal year. */
export function invoiceList(
  companyId: string,
  side: TradeSide,
  filters: Filters = {},
): LongList<ListedInvoice> {
  const { party, partyId, partyName, invoices } = side
  const wanted = textOf(filters.search) || textOf(filters.q)
  return new LongList({
    table: `${invoices.table} invoice`,
    by: 'invoice.invoice_date',
    scope: and(
      { sql: 'invoice.company_id = ?', params: [companyId] },
      fiscalScope(companyId, filters, 'invoice.invoice_date'),
      equal(`invoice.${partyId}`, filters[partyId]),
    ),
    filters: [
      containing(['invoice.invoice_number', 'party.name', 'party.code', 'invoice.notes'], wanted),
      statusIn('invoice.status', filters.status),
    ],
    page: filters.limit ? paging(filters, 20, 100) : undefined,
    read: (where, page) =>
      db.all<ListedInvoice>(
        `SELECT invoice.*, party.name AS ${partyName}, party.code AS ${party}_code,
           warehouse.name AS warehouse_name, warehouse.code AS warehouse_code
         FROM ${joined(side)} WHERE ${where.sql}
         ORDER BY invoice.invoice_date DESC, invoice.created_at DESC, invoice.rowid DESC ${page.sql}`,
        ...where.params,
        ...page.params,
      ),
  })
}

export const getInvoices = (...args: Parameters<typeof invoiceList>): ListedInvoice[] =>
  invoiceList(...args).all()

/** Finds an invoice by id or number. */
export function getInvoice(
  companyId: string,
  side: TradeSide,
  idOrNumber: string,
): InvoiceAnswer | undefined {
  const { party, partyId, partyName, unknownParty } = side
  const invoice = db.get<ListedInvoice>(
    `SELECT invoice.*, COALESCE(party.name, NULLIF(invoice.${partyName}, ''), ?) AS ${partyName},
       party.code AS ${party}_code, party.phone AS ${party}_phone, party.tax_number AS ${party}_tax,
       party.address AS ${party}_address,
       warehouse.name AS warehouse_name, warehouse.code AS warehouse_code
     FROM ${joined(side)} WHERE invoice.id = ?`,
    unknownParty,
    findInvoice(companyId, side, idOrNumber)?.id,
  )
  if (!invoice) return undefined
  const lines = namedLines(side, invoice.id)
  const entry = entryOf(companyId, side, invoice)
  const [submission] = submissionsOf(companyId, invoice.id)
  return {
    ...invoice,
    [`${party}_balance`]: balanceInViewedYear(companyId, side, invoice[partyId]),
    lines,
    items: lines,
    payments: paymentsOf(invoice.id),
    kept_payment: storedDraftPayment(invoice),
    party_credit: creditFor(side, invoice),
    journal_entry: entry ?? null,
    journal_entry_id: entry?.id ?? null,
    journal_entry_number: entry?.entry_number ?? null,
    tax_inclusive: Boolean(invoice.prices_contain_tax),
    eta_submission: submission ?? null,
    eta_status: submission?.status ?? 'NOT_SUBMITTED',
  }
}

/** The lines of an invoice with data of their products. */
export function namedLines(side: TradeSide, invoiceId: string): InvoiceLineAnswer[] {
  return db.all<InvoiceLineAnswer>(
    `SELECT line.*, product.name AS product_name, product.sku AS product_sku, product.barcode AS product_barcode,
       product.unit AS product_unit, product.pack_unit AS product_pack_unit,
       product.pieces_per_pack AS product_pieces_per_pack
     FROM ${side.invoices.lines} line LEFT JOIN products product ON product.id = line.product_id
     WHERE line.invoice_id = ? ORDER BY line.rowid`,
    invoiceId,
  )
}

/**
 * The posted entry of an invoice or, if it is void, its latest one. Very old entries mention their invoice only in the
 * description.
 */
function entryOf(companyId: string, side: TradeSide, invoice: Invoice): InvoiceEntry | undefined {
  const { id, invoice_number } = invoice
  const entry = (condition: string, ...params: string[]) =>
    db.get<InvoiceEntry>(
      `SELECT id, entry_number, date, status, description FROM journal_entries
       WHERE company_id = ? AND ${condition} ORDER BY status = 'POSTED' DESC, rowid DESC LIMIT 1`,
      companyId,
      ...params,
    )
  const found = entry('reference_id = ?', id)
  if (found || !isPosted(invoice)) return found
  return entry('reference_type = ? AND INSTR(description, ?)', side.invoices.type, invoice_number)
}
