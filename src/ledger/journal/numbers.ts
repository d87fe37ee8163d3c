import { getLocalDateString } from '../../../core/dates.ts'
import { countRows, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'

/**
 * Numbers of the series "JE-". The gaps leave out the prefixes JE-PAY, JE-PO, JE-REC and JE-SALES, which are
 * numbered separately. Ranges let the index skip them.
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

/** The next entry number. Opening and adjustment entries start at 1 in each calendar year. */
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

/** The next number for documents whose series counts all entries of the company, such as JE-WD-00042. */
export function generatePrefixedEntryNumber(companyId: string, prefix: string): string {
  return nextNumber(companyId, prefix, 5, countRows('journal_entries', companyId))
}

/** Returns a number above both the highest existing one and the number of counted entries. */
function nextNumber(companyId: string, prefix: string, digits: number, counted = 0): string {
  const series = { table: 'journal_entries', column: 'entry_number', companyId, prefix, digits }
  return nextFreeCode({ ...series, first: counted + 1, blocked: lowerCaseNumbers(companyId, prefix) })
}

/** Numbers typed in lower case also count as taken. */
function lowerCaseNumbers(companyId: string, prefix: string): string[] {
  const small = prefix.toLowerCase()
  const rows = db.all<{ entry_number: string }>(
    'SELECT entry_number FROM journal_entries WHERE company_id = ? AND entry_number BETWEEN ? AND ?',
    companyId,
    `${small}0`,
    `${small}:`,
  )
  return rows.map(({ entry_number }) => entry_number.toUpperCase())
}
