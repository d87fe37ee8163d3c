import { numberOrZero, wholeNumber } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getEffectiveFiscalYear } from '../fiscal/context.ts'
import type { EntryData } from './entries.ts'
import type { LedgerFilters } from './generalLedger.ts'
import type { EntryFilters } from './queries.ts'
import type { NewLine } from './writer.ts'

/** Reads an entry from a request. Accepts names in snake_case and camelCase. */
export function sentEntry(body: RequestData): EntryData {
  return {
    date: textOrUndefined(body.date),
    description: typeof body.description === 'string' ? body.description : undefined,
    reference_type: textOrUndefined(body.reference_type ?? body.referenceType),
    reference_id: textOrUndefined(body.reference_id ?? body.referenceId),
    notes: textOrUndefined(body.notes),
    entry_number: textOrUndefined(body.entry_number),
    fiscal_year_id: textOrUndefined(body.fiscal_year_id ?? body.fiscalYearId),
    period_id: textOrUndefined(body.period_id ?? body.periodId),
    lines: Array.isArray(body.lines) ? body.lines.map(sentLine) : [],
    status: asksForPosting(body) ? 'POSTED' : 'DRAFT',
  }
}

export function asksForPosting(body: RequestData): boolean {
  const flags = [body.auto_post, body.postImmediately, body.post_immediately]
  return flags.some(Boolean) || textOf(body.status).toUpperCase() === 'POSTED'
}

function sentLine(value: unknown): NewLine {
  const line: RequestData = Object(value)
  return {
    account_id: textOf(line.account_id),
    debit: numberOrZero(line.debit),
    credit: numberOrZero(line.credit),
    memo: textOf(line.memo),
    cost_center_id: textOrUndefined(line.cost_center_id),
  }
}

/** Reads the reason for a reversal, which is a text or an object that can also contain the date. */
export function sentReason({ reason: sent, date: sentDate }: RequestData): {
  reason?: string
  date?: string
} {
  const { reason, date = sentDate }: RequestData =
    sent && typeof sent === 'object' ? { ...sent } : { reason: sent }
  return { reason: textOrUndefined(reason), date: textOrUndefined(date) }
}

export function sentFilters(query: Readonly<Record<string, string | undefined>>): EntryFilters {
  const { reference_type, status, fiscal_year_id, dateFrom, dateTo, search } = query
  return {
    reference_type,
    status,
    fiscal_year_id,
    dateFrom,
    dateTo,
    search,
    include_invoices: query.include_invoices === 'true',
    include_warehouse_documents: query.include_warehouse_documents === 'true',
    limit: sentCount(query.limit) || undefined,
    offset: sentCount(query.offset),
  }
}

/** If the dates leave the requested year, the report covers all years. */
export function sentLedgerFilters(
  companyId: string,
  { accountId, dateFrom, dateTo, fiscalYearId }: Readonly<Record<string, string | undefined>>,
): LedgerFilters {
  const year = fiscalYearId ? getEffectiveFiscalYear(companyId, fiscalYearId) : undefined
  const leavesYear =
    year && ((dateFrom || year.start_date) < year.start_date || (dateTo ?? '') > year.end_date)
  return { accountId, dateFrom, dateTo, fiscalYearId: leavesYear ? 'ALL' : fiscalYearId }
}

const textOrUndefined = (value: unknown): string | undefined => textOf(value) || undefined

const sentCount = (text: string | undefined): number =>
  Math.min(Math.max(0, wholeNumber(text) ?? 0), Number.MAX_SAFE_INTEGER)
