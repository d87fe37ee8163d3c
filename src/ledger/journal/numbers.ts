import { getLocalDateString } from '../../../core/dates.ts'
import { countRows, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'

/**
 * All numbers that begin with "JE-", except those of sales invoices, vouchers, orders and payslips, which run by
 * themselves: the ranges between "JE-PAY", "JE-PO", "JE-REC" and "JE-SALES". The index passes over what lies between them.
 */
const OF_JOURNAL: SqlClause = {
  sql: [
    ['JE-', 'JE-PAY'],
    ['JE-PAZ', 'JE-PO'],
    ['JE-PP', 'JE-REC'],
    ['JE-RED', 'JE-SALES'],
    ['JE-SALET', 'JE.'],
  ]
    .map(([from, to]) => `entry_number >= '${from}' AND entry_number < '${to}'`)
    .join(' OR '),
  params: [],
}

/** The next number of an entry. Opening and adjustment entries begin anew with each calendar year. */
export function generateNextJournalEntryNumber(
  companyId: string,
  referenceType = 'MANUAL',
  date: string | Date = new Date(),
): string {
  const year = getLocalDateString(date).slice(0, 4)
  if (referenceType === 'OPENING') return nextNumber(companyId, `OP-${year}-`, 4)
  if (referenceType === 'ADJUSTMENT') return nextNumber(companyId, `ADJ-${year}-`, 4)

  return nextNumber(companyId, 'JE-', 5, countRows('journal_entries', companyId, OF_JOURNAL))
}

/** The next number of a document that counts all entries of the company, such as JE-WD-00042. */
export function generateCountedEntryNumber(companyId: string, prefix: string): string {
  return nextNumber(companyId, prefix, 5, countRows('journal_entries', companyId))
}

/** The number after the highest, and after as many as have been counted. */
function nextNumber(companyId: string, prefix: string, digits: number, counted = 0): string {
  const series = { table: 'journal_entries', column: 'entry_number', companyId, prefix, digits }
  return nextFreeCode({ ...series, first: counted + 1, blocked: typedInSmallLetters(companyId, prefix) })
}

/** A number that somebody has chosen may be written in small letters, and is taken all the same. */
function typedInSmallLetters(companyId: string, prefix: string): string[] {
  const small = prefix.toLowerCase()
  const rows = db.all<{ entry_number: string }>(
    'SELECT entry_number FROM journal_entries WHERE company_id = ? AND entry_number BETWEEN ? AND ?',
    companyId,
    `${small}0`,
    `${small}:`,
  )
  return rows.map(({ entry_number }) => entry_number.toUpperCase())
}
