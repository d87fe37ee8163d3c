import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import { KNOWN_CODE } from '../ledger/chart/accounts.ts'
import type { FiscalYear } from '../ledger/fiscal/context.ts'
import type { WrongCount } from './types.ts'

/** In the company's currency. Smaller differences are not reported. */
const MIN_REPORTED_DIFFERENCE = 0.05

/**
 * Stocktakings whose entry differs from their result. Earlier versions compared a stocktaking in the second
 * year with the goods of both years. The correction uses the accounts of the wrong entry.
 */
export function wrongCountsIn(
  companyId: string,
  year: FiscalYear | undefined,
  decimals: number,
): WrongCount[] {
  const counts = db.all<{
    number: string
    date: string
    found: number
    booked: number
    stock: string
    other: string
  }>(
    `SELECT document_number AS number, document_date AS date, line.debit - line.credit AS booked,
       (SELECT TOTAL(found * unit_cost) FROM stock_moves WHERE reference_id = document.id) AS found,
       stock.code || ' ' || stock.name_ar AS stock, other.code || ' ' || other.name_ar AS other
     FROM warehouse_documents document
       JOIN journal_entries je ON je.id = document.journal_entry_id AND je.status = 'POSTED'
       JOIN journal_lines line ON line.entry_id = je.id
       JOIN accounts stock ON stock.id = line.account_id AND ${KNOWN_CODE('stock')} LIKE '123%'
       JOIN journal_lines against ON against.entry_id = je.id AND against.id <> line.id
       JOIN accounts other ON other.id = against.account_id
     WHERE document.company_id = ? AND doc_type = 'COUNT' AND document.status = 'POSTED'
       AND COALESCE(reversal_document_id, '') = '' AND document_date BETWEEN ? AND ?
       AND ABS(booked - found) > ${MIN_REPORTED_DIFFERENCE}
     ORDER BY document_date`,
    companyId,
    year?.start_date ?? '',
    year?.end_date ?? '9999',
  )
  return counts.map(({ number, date, found, booked, stock, other }) => ({
    number,
    date,
    found: round(found, decimals),
    booked: round(booked, decimals),
    correction: {
      amount: round(Math.abs(found - booked), decimals),
      debit: found > booked ? stock : other,
      credit: found > booked ? other : stock,
    },
  }))
}
