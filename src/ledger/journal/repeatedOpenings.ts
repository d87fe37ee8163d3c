import { db } from '../../db/connections.ts'
import { inList, type SqlClause } from '../../db/sql.ts'
import { documentKinds } from '../documentKinds.ts'
import { fiscalYears } from '../fiscal/context.ts'
import { AFFECTS_BALANCES } from './writer.ts'

/**
 * Opening entries `je` that repeat the balances of earlier years. Sums over several years must leave them
 * out. `from` is the first day of the sum, by default the first day of the ledger.
 */
export function repeatedOpenings(
  companyId: string,
  from = beginningOfBooks(companyId),
): SqlClause | undefined {
  const years = fiscalYears(companyId)
  const first = years.findLast(({ end_date }) => end_date >= from)
  if (!first || first === years[0]) return undefined
  const opening = documentKinds().flatMap(({ entries, opensYear }) =>
    opensYear ? [`je.reference_type IN ('${entries?.join("', '")}') AND ${opensYear}`] : [],
  )
  const repeated = db.all<{ id: string }>(
    `SELECT id FROM journal_entries je
     WHERE +company_id = ? AND +date > ? AND status = 'POSTED' AND (${opening.join(' OR ')})`,
    companyId,
    first.end_date,
  )
  if (repeated.length === 0) return undefined
  return inList(
    'je.id',
    repeated.map(({ id }) => id),
  )
}

const beginningOfBooks = (companyId: string): string =>
  db.get<{ date: string }>(
    `SELECT date FROM journal_entries je WHERE company_id = ? AND ${AFFECTS_BALANCES('je')} ORDER BY date LIMIT 1`,
    companyId,
  )?.date ?? ''
