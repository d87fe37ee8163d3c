import { round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { LongList } from '../../db/longList.ts'
import { and, equal, type SqlClause } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { ensureFiscalStockColumns } from '../../ledger/fiscal/columns.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { type EntryWithLines, getJournalEntry } from '../../ledger/journal/queries.ts'
import { COST_IN_YEAR } from '../../stock/yearCosts.ts'
import { type Filters, fiscalScope } from '../requests.ts'
import type { TradeSide } from '../sides.ts'

/** A return as shown in lists. It has the party columns of its own side only. */
export interface ListedReturn {
  id: string
  company_id: string
  return_number: string
  original_invoice_id: string
  original_invoice_number: string
  original_invoice_date: string | null
  original_invoice_total: number | null
  customer_id?: string | null
  customer_name?: string
  customer_code?: string | null
  customer_phone?: string | null
  customer_tax?: string | null
  customer_address?: string | null
  supplier_id?: string | null
  supplier_name?: string
  supplier_code?: string | null
  supplier_phone?: string | null
  supplier_tax?: string | null
  supplier_address?: string | null
  warehouse_id: string | null
  warehouse_name: string | null
  warehouse_code: string | null
  return_date: string
  status: 'DRAFT' | 'POSTED' | 'CANCELLED'
  /** Before all discounts. */
  subtotal: number
  discount_amount: number
  tax_amount: number
  total_amount: number
  refund_method: 'ON_ACCOUNT' | 'CASH'
  refund_account_id: string | null
  refund_account_name: string | null
  refund_account_code: string | null
  refund_amount: number
  payment_method: string | null
  payment_reference: string | null
  payment_voucher_id: string | null
  payment_voucher_number: string | null
  payment_voucher_status: string | null
  voucher_payment_method: string | null
  return_reason: string | null
  notes: string | null
  journal_entry_id: string | null
  posted_at: string | null
  created_by: string | null
  cancelled_at: string | null
  cancellation_reason: string | null
  created_at: string
  updated_at: string
}

export interface ReturnLine {
  id: string
  return_id: string
  original_line_id: string | null
  /** Lines without a product move no stock. */
  product_id: string | null
  description: string
  original_quantity: number
  quantity: number
  unit: string | null
  /** Base units in one unit of the line. */
  conversion_factor: number
  base_quantity: number
  /** Sales only: the amount credited to the customer per unit. */
  unit_price?: number
  /** For sales, the cost of one base unit. For purchases, the amount credited by the supplier per unit. */
  unit_cost: number
  discount_rate: number
  discount_amount: number
  tax_rate: number
  tax_amount: number
  total_amount: number
  warehouse_id: string | null
}

export interface ReturnLineAnswer extends ReturnLine {
  /**
   * The unit price as agreed on the invoice. The stored price is the amount divided by the quantity: 2.85 units at
   * 21.50 are stored as 21.4982.
   */
  agreed_rate: number
  product_name: string | null
  product_code: string | null
  product_sku: string | null
  current_product_cost: number | null
  product_unit: string | null
  product_pack_unit: string | null
  product_pieces_per_pack: number | null
  warehouse_name: string | null
}

export interface ReturnAnswer extends ListedReturn {
  lines: ReturnLineAnswer[]
  journal_entry?: EntryWithLines
}

/**
 * The returns of a company, the latest first. By default, those of the viewed fiscal year; a date filter searches all
 * years.
 */
export function returnList(
  companyId: string,
  side: TradeSide,
  filters: Filters = {},
): LongList<ListedReturn> {
  const { status, from_date, to_date, original_invoice_id } = filters
  return new LongList({
    table: `${side.returns.table} returned`,
    by: 'returned.created_at',
    scope: and(
      { sql: 'returned.company_id = ?', params: [companyId] },
      fiscalScope(companyId, filters, 'returned.return_date', ['from_date', 'to_date']),
      equal(`returned.${side.partyId}`, filters[side.partyId]),
      equal('returned.original_invoice_id', original_invoice_id),
    ),
    filters: [
      from_date ? { sql: 'returned.return_date >= ?', params: [from_date] } : undefined,
      to_date ? { sql: 'returned.return_date <= ?', params: [to_date] } : undefined,
      equal('returned.status', status),
    ],
    read: (where) => readReturns(companyId, side, where),
  })
}

export const getReturns = (...asked: Parameters<typeof returnList>): ListedReturn[] =>
  returnList(...asked).all()

/** A return with its lines and its journal entry. */
export function getReturn(companyId: string, side: TradeSide, id: string): ReturnAnswer | undefined {
  const [found] = readReturns(companyId, side, { sql: 'returned.id = ?', params: [id] })
  if (!found) return undefined
  const entry = found.journal_entry_id ? getJournalEntry(companyId, found.journal_entry_id) : undefined
  return { ...found, lines: linesOf(companyId, side, id), ...(entry && { journal_entry: entry }) }
}

export function requireReturn(companyId: string, side: TradeSide, id: string): ReturnAnswer {
  const returned = getReturn(companyId, side, id)
  if (!returned) throw new Refusal(`مردود ال${side.word} غير موجود.`)
  return returned
}

function readReturns(
  companyId: string,
  { party, parties, partyId, partyName, invoices, returns }: TradeSide,
  condition: SqlClause,
): ListedReturn[] {
  ensureFiscalStockColumns()
  const { sql, params } = and({ sql: 'returned.company_id = ?', params: [companyId] }, condition)
  const joined = (table: string, name: string, column: string) =>
    `LEFT JOIN ${table} ${name} ON ${name}.id = returned.${column} AND ${name}.company_id = returned.company_id`
  return db.all<ListedReturn>(
    `SELECT returned.*, COALESCE(party.name, '') AS ${partyName}, party.code AS ${party}_code,
       party.phone AS ${party}_phone, party.tax_number AS ${party}_tax, party.address AS ${party}_address,
       warehouse.name AS warehouse_name, warehouse.code AS warehouse_code,
       COALESCE(invoice.invoice_number, returned.original_invoice_number) AS original_invoice_number,
       invoice.invoice_date AS original_invoice_date, invoice.total_amount AS original_invoice_total,
       account.name_ar AS refund_account_name, account.code AS refund_account_code,
       voucher.voucher_number AS payment_voucher_number, voucher.status AS payment_voucher_status,
       voucher.payment_method AS voucher_payment_method
     FROM ${returns.table} returned
     ${joined(parties, 'party', partyId)}
     ${joined('warehouses', 'warehouse', 'warehouse_id')}
     ${joined('accounts', 'account', 'refund_account_id')}
     ${joined('erp_payments', 'voucher', 'payment_voucher_id')}
     ${joined(invoices.table, 'invoice', 'original_invoice_id')}
     WHERE ${sql} ORDER BY returned.created_at DESC, returned.rowid DESC`,
    ...params,
  )
}

/** The lines in the order in which they were entered. */
function linesOf(
  companyId: string,
  { returns, invoices, priceColumn }: TradeSide,
  returnId: string,
): ReturnLineAnswer[] {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const lines = db.all<ReturnLineAnswer & { invoiced_rate: number | null }>(
    `SELECT line.*, invoiced.${priceColumn} / COALESCE(NULLIF(invoiced.conversion_factor, 0), 1)
         * COALESCE(NULLIF(line.conversion_factor, 0), 1) AS invoiced_rate,
       product.name AS product_name, product.sku AS product_code, product.sku AS product_sku,
       ${COST_IN_YEAR('product')} AS current_product_cost, product.unit AS product_unit,
       product.pack_unit AS product_pack_unit, product.pieces_per_pack AS product_pieces_per_pack,
       warehouse.name AS warehouse_name
     FROM ${returns.lines} line LEFT JOIN products product ON product.id = line.product_id
     LEFT JOIN ${invoices.lines} invoiced ON invoiced.id = line.original_line_id
     LEFT JOIN warehouses warehouse ON warehouse.id = line.warehouse_id
     WHERE line.return_id = ? ORDER BY line.rowid`,
    getEffectiveFiscalYear(companyId)?.id,
    returnId,
  )
  return lines.map(({ invoiced_rate, ...line }) => {
    const recorded = line[priceColumn] ?? 0
    const invoiced = round(invoiced_rate ?? recorded, 4)
    const differsByRounding = Math.abs(invoiced - recorded) * line.quantity < 10 ** -decimals
    return { ...line, agreed_rate: differsByRounding ? invoiced : recorded }
  })
}
