import type { SqlClause } from '../../db/sql.ts'
import { type EntryList, entryTypesOf } from '../documentKinds.ts'

/**
 * SQL conditions for the lists of the journal. An entry belongs to a family by its type, its number or its
 * document, because older files may lack any of them. Conditions must never be NULL: a missing value must not
 * remove an entry from a list.
 */

/** Query parameters that keep a family which a list leaves out by default. */
export type IncludeFlag =
  | 'include_invoices'
  | 'include_product_opening'
  | 'include_opening'
  | 'include_adjustments'
  | 'include_receipts'
  | 'include_payments'
  | 'include_vouchers'
  | 'include_warehouse_documents'
  | 'include_auto_ops'

/** Builds a condition on `journal_entries` for a table alias. */
type Condition = (entry: string) => string

const any =
  (...conditions: Condition[]): Condition =>
  (entry) =>
    `(${conditions.map((condition) => condition(entry)).join(' OR ')}) IS TRUE`

const ofType =
  (...types: string[]): Condition =>
  (entry) =>
    `COALESCE(NULLIF(${entry}.reference_type, ''), 'MANUAL') IN ('${types.join("', '")}')`

/** The types are read on each call, because subjects register them when they are loaded. */
const listed =
  (...lists: EntryList[]): Condition =>
  (entry) =>
    ofType(...lists.flatMap(entryTypesOf))(entry)

const numbered =
  (...prefixes: string[]): Condition =>
  (entry) =>
    prefixes.map((prefix) => `${entry}.entry_number LIKE '${prefix}%'`).join(' OR ')

/** The entry refers to a document of the company. */
const belongsTo =
  (table: string, type?: string): Condition =>
  (entry) =>
    existing(table, `document.id = ${entry}.reference_id`, entry, type)

/** A document of the company refers to the entry. */
const entryOf =
  (table: string, type?: string, column = 'journal_entry_id'): Condition =>
  (entry) =>
    existing(table, `document.${column} = ${entry}.id`, entry, type)

const existing = (table: string, link: string, entry: string, type?: string): string =>
  `EXISTS (SELECT 1 FROM ${table} document WHERE ${link} AND document.company_id = ${entry}.company_id
    ${type ? `AND document.type = '${type}'` : ''})`

const salesInvoices = any(listed('salesInvoices'), numbered('JE-SALES-'), belongsTo('sales_invoices'))
const purchaseInvoices = any(
  listed('purchaseInvoices'),
  numbered('JE-PURCHASE-'),
  belongsTo('purchase_invoices'),
)
const invoices = any(salesInvoices, purchaseInvoices)

const productOpenings = any(
  listed('productOpenings'),
  (entry) => `${entry}.notes = 'AUTOMATED_PRODUCT_OPENING'`,
  belongsTo('stock_moves'),
  belongsTo('products'),
  entryOf('stock_moves', undefined, 'reference_id'),
)

const receipts = any(
  listed('receipts'),
  numbered('JE-REC-'),
  belongsTo('erp_payments', 'CUSTOMER_RECEIPT'),
  entryOf('erp_payments', 'CUSTOMER_RECEIPT'),
)
const payments = any(
  listed('payments'),
  numbered('JE-PAY-'),
  belongsTo('erp_payments', 'SUPPLIER_PAYMENT'),
  entryOf('erp_payments', 'SUPPLIER_PAYMENT'),
)
const vouchers = any(
  listed('receipts', 'payments', 'vouchers'),
  numbered('JE-REC-', 'JE-PAY-'),
  belongsTo('erp_payments'),
  entryOf('erp_payments'),
)

const warehouseDocuments = any(
  listed('warehouseDocuments'),
  numbered('JE-WD-'),
  belongsTo('warehouse_documents'),
  entryOf('warehouse_documents'),
)
const warehouseReversals: Condition = (entry) =>
  `(${entry}.reference_type = 'REVERSAL' AND EXISTS (SELECT 1 FROM journal_entries reversed
    WHERE reversed.id = ${entry}.reference_id AND reversed.company_id = ${entry}.company_id
      AND ${warehouseDocuments('reversed')})) IS TRUE`

const openings = any(listed('openings'), numbered('OP-'))
const adjustments = any(listed('adjustments'), numbered('ADJ-'))

const automated = any(
  (entry) => `UPPER(TRIM(${entry}.reference_type)) IN ('${entryTypesOf('automated').join("', '")}')`,
  numbered('JE-PROD-', 'JE-PAYROLL-'),
)

const BY_HAND = ['manual', 'openings', 'adjustments'] as const
const byHand = any(listed(...BY_HAND), numbered('OP-', 'ADJ-'))
const byTheSystem = any(
  ofType('OPENING_STOCK', 'REVERSAL'),
  invoices,
  productOpenings,
  vouchers,
  warehouseDocuments,
  automated,
)

/**
 * Entries `je` written by users, including opening and adjustment entries. The subquery narrows them by type
 * and by the first letter of manual numbers, because both are indexed.
 */
export const writtenByUsers = (companyId: string): SqlClause => ({
  sql: `je.rowid IN (
      SELECT rowid FROM journal_entries
      WHERE reference_type IN ('', '${BY_HAND.flatMap(entryTypesOf).join("', '")}') OR reference_type IS NULL
      UNION ALL
      SELECT numbered.rowid FROM (VALUES ('A', 'B'), ('O', 'P'), ('a', 'b'), ('o', 'p'))
        CROSS JOIN journal_entries numbered
        ON numbered.company_id = ? AND numbered.entry_number >= column1 AND numbered.entry_number < column2)
    AND ${byHand('je')} AND NOT ${byTheSystem('je')}`,
  params: [companyId],
})

/** A family that a list leaves out, unless one of the flags is set. */
type Removal = readonly [family: Condition, ...flags: IncludeFlag[]]

const REMOVED_FROM_MANUAL: readonly Removal[] = [
  [invoices, 'include_invoices'],
  [productOpenings, 'include_product_opening'],
  [receipts, 'include_receipts', 'include_vouchers'],
  [payments, 'include_payments', 'include_vouchers'],
  [any(warehouseDocuments, warehouseReversals), 'include_warehouse_documents'],
]

export interface Selection {
  keep?: Condition
  remove?: readonly Removal[]
}

/** The daily journal: manual entries, and reversals of everything except warehouse documents. */
export const DAILY_JOURNAL: Selection = {
  remove: [
    ...REMOVED_FROM_MANUAL,
    [openings, 'include_opening'],
    [adjustments, 'include_adjustments'],
    [automated, 'include_auto_ops'],
  ],
}

/** Lists that the daily journal can leave out by type alone. They contain nearly all entries of a busy year. */
const EXCLUDED_BY_TYPE: readonly (readonly [lists: readonly EntryList[], ...flags: IncludeFlag[]])[] = [
  [['salesInvoices', 'purchaseInvoices'], 'include_invoices'],
  [['receipts'], 'include_receipts', 'include_vouchers'],
  [['payments'], 'include_payments', 'include_vouchers'],
  [['warehouseDocuments'], 'include_warehouse_documents'],
  [['automated'], 'include_auto_ops'],
]

/**
 * Entry types outside the daily journal. Filtering by type first leaves few entries for the slower
 * conditions.
 */
export function outsideDailyJournal(flags: Partial<Record<IncludeFlag, boolean>>): string[] {
  return EXCLUDED_BY_TYPE.filter(([, ...kept]) => !kept.some((flag) => flags[flag])).flatMap(([lists]) =>
    lists.flatMap(entryTypesOf),
  )
}

const MANUAL: Selection = { keep: ofType('MANUAL', 'GENERAL'), remove: REMOVED_FROM_MANUAL }

/** Selections by the requested type. Any other type is compared with `reference_type`. */
export const SELECTIONS: Readonly<Record<string, Selection>> = {
  ALL: {},
  OPENING: { keep: openings, remove: [[productOpenings, 'include_product_opening']] },
  ADJUSTMENT: { keep: adjustments },
  MANUAL,
  GENERAL: MANUAL,
  WAREHOUSE_DOCUMENT: { keep: warehouseDocuments },
  WAREHOUSE: { keep: warehouseDocuments },
  INVOICES: { keep: invoices },
  INVOICE: { keep: invoices },
  SALES: { keep: salesInvoices },
  SALES_INVOICE: { keep: salesInvoices },
  PURCHASE: { keep: purchaseInvoices },
  PURCHASE_INVOICE: { keep: purchaseInvoices },
  RECEIPTS: { keep: receipts },
  CUSTOMER_RECEIPT: { keep: receipts },
  RECEIPT: { keep: receipts },
  PAYMENTS: { keep: payments },
  SUPPLIER_PAYMENT: { keep: payments },
  PAYMENT: { keep: payments },
  VOUCHERS: { keep: vouchers },
  PAYMENT_VOUCHERS: { keep: vouchers },
}
