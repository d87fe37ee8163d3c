import { textOf } from '../../core/text.ts'
import { nextFreeCode } from '../db/codes.ts'

/** The documents that are numbered by prefix and date, with the fewest digits of their running number. */
export const ALLOWED_DOC_NUMBER_TARGETS: Readonly<Record<string, number>> = {
  'sales_invoices:invoice_number': 4,
  'purchase_invoices:invoice_number': 4,
  'production_orders:order_number': 4,
}

/** Sets a prefix apart from the number that follows it, unless it does so itself. */
export function normalizeDocPrefix(prefix: unknown, defaultPrefix = 'DOC-'): string {
  const text = textOf(prefix) || defaultPrefix
  return /[-_/#: ]$/.test(text) ? text : `${text}-`
}

/**
 * The next free number of a document, such as INV-2026-0001. Every prefix and every date segment counts from 1.
 * Nothing is reserved: number and document belong into one transaction. What is blocked counts as used.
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
