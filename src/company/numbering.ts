import { textOf } from '../../core/text.ts'
import { nextFreeCode } from '../db/codes.ts'

/** The columns with numbers such as INV-2026-0001, and the least number of digits at their end. */
export const ALLOWED_DOC_NUMBER_TARGETS: Readonly<Record<string, number>> = {
  'sales_invoices:invoice_number': 4,
  'purchase_invoices:invoice_number': 4,
  'production_orders:order_number': 4,
}

/** Ends the prefix with a hyphen, unless it already ends with a separator. */
export function normalizeDocPrefix(prefix: unknown, defaultPrefix = 'DOC-'): string {
  const text = textOf(prefix) || defaultPrefix
  return /[-_/#: ]$/.test(text) ? text : `${text}-`
}

/**
 * The next free number of a document, such as INV-2026-0001. Counting starts at 1 for each prefix and date
 * segment. The number is not reserved, so the document must be stored in the same transaction. Numbers in
 * `blocked` count as used.
 */
export function generateNextDocNumber(
  companyId: string,
  table: string,
  column: string,
  prefix: unknown,
  dateSegment: string,
  defaultPrefix?: string,
  blocked?: readonly string[],
): string {
  const digits = ALLOWED_DOC_NUMBER_TARGETS[`${table}:${column}`]
  if (!digits) throw new Error(`Unsupported document numbering target: ${table}.${column}`)
  const base = `${normalizeDocPrefix(prefix, defaultPrefix)}${dateSegment}-`
  return nextFreeCode({ table, column, companyId, prefix: base, digits, blocked })
}
