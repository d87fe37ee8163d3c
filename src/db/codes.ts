/** Ids for new rows, and running codes such as CUST-0001. */
import { randomUUID } from 'node:crypto'
import { db } from './connections.ts'
import { identifier } from './sql.ts'

/** A short random id that is unused in the table, such as `cust_5f0c9a1b7e42`. */
export function newRowId(prefix: string, table: string, digits = 12): string {
  const taken = `SELECT 1 FROM ${identifier(table)} WHERE id = ?`
  let id: string
  // `randomUUID` is several times faster than `randomBytes`.
  do id = prefix + randomUUID().replaceAll('-', '').slice(0, digits)
  while (db.get(taken, id))
  return id
}

/** A sequence of codes in a company's table: `CUST-0007` has the prefix `CUST-` and four digits. */
export interface CodeSequence {
  table: string
  column?: string
  companyId: string
  prefix: string
  /** Numbers are padded with zeros to this length. Longer ones are kept. */
  digits: number
  /** Codes with fewer digits than this belong to another sequence. */
  fewestDigits?: number
  first?: number
  /** Takes the lowest free number. Otherwise the next code follows the highest one in use. */
  fillGaps?: boolean
  /** Codes that count as used although no row has them. */
  blocked?: readonly string[]
}

/** The next code of a sequence. All rows of the company count, regardless of their status. */
export function nextFreeCode(sequence: CodeSequence): string {
  const { prefix, digits, first = 1, fillGaps = false } = sequence
  const codeOf = (number: number) => prefix + String(number).padStart(digits, '0')
  if (!fillGaps) return codeOf(Math.max(first, highestNumber(sequence) + 1))

  const used = usedCodes(sequence)
  let number = first
  while (used.has(codeOf(number))) number++
  return codeOf(number)
}

/** Larger numbers are not exact in JavaScript, so codes with more digits are ignored. */
const MOST_DIGITS = 15

/**
 * Codes are texts, and as a text "9" comes after "10". So this looks up the last code of each length, which
 * the indexes of `codeIndexes` answer at once.
 */
function highestNumber(sequence: CodeSequence): number {
  const { table, column = 'code', companyId, prefix, fewestDigits = 1, blocked = [] } = sequence
  const code = identifier(column)
  const codes = `SELECT ${code} AS code FROM ${identifier(table)} WHERE company_id = ?`
  const lastOfLength = `${codes} AND LENGTH(${code}) = ? AND ${code} BETWEEN ? AND ?
    AND SUBSTR(${code}, ?) NOT GLOB '*[^0-9]*' ORDER BY ${code} DESC LIMIT 1`

  const found = blocked.filter((blockedCode) => blockedCode.startsWith(prefix))
  const longest = db.get<{ code: string | null }>(`${codes} ORDER BY LENGTH(${code}) DESC LIMIT 1`, companyId)
  const mostDigits = Math.min((longest?.code?.length ?? 0) - prefix.length, MOST_DIGITS)
  for (let digits = fewestDigits; digits <= mostDigits; digits++) {
    const length = prefix.length + digits
    const lowest = `${prefix}0`
    const highest = prefix + '9'.repeat(digits)
    const last = db.get<{ code: string }>(lastOfLength, companyId, length, lowest, highest, prefix.length + 1)
    if (last) found.push(last.code)
  }
  const numbers = found
    .map((used) => used.slice(prefix.length))
    .filter((rest) => rest.length >= fewestDigits && /^\d{1,15}$/.test(rest))
  return Math.max(0, ...numbers.map(Number))
}

function usedCodes({ table, column = 'code', companyId, prefix, blocked = [] }: CodeSequence): Set<string> {
  const name = identifier(column)
  // One JSON text is read several times faster than thousands of rows.
  const found = db.get<{ codes: string }>(
    `SELECT JSON_GROUP_ARRAY(${name}) AS codes FROM ${identifier(table)}
     WHERE company_id = ? AND ${name} >= ? AND ${name} < ?`,
    companyId,
    `${prefix}0`,
    `${prefix}:`,
  )
  return new Set([...blocked, ...JSON.parse(found?.codes ?? '[]')])
}

interface RememberedCount {
  rows: number
  /** The last rowid of the table at the time of the count, across all companies. */
  last: number | null
  id: string | null
}

const counts = new WeakMap<object, Map<string, RememberedCount>>()

/**
 * Counts the rows of a company, or those that match the given condition. The last result is remembered, and
 * as long as its last row still exists, only newer rows are counted.
 */
export function countRows(
  table: string,
  companyId: string,
  filter?: { sql: string; params: readonly unknown[] },
): number {
  const file = db.getDatabase()
  const known = counts.get(file) ?? new Map<string, RememberedCount>()
  counts.set(file, known)
  const key = JSON.stringify([table, companyId, filter])
  const name = identifier(table)
  const idAt = (row: number | null) =>
    db.get<{ id: string }>(`SELECT id FROM ${name} WHERE rowid = ?`, row)?.id ?? null
  const isStillValid = (count: RememberedCount | undefined) =>
    count?.id != null && count.id === idAt(count.last)
  const remembered = known.get(key)
  const before = isStillValid(remembered) ? remembered : undefined
  // The full count uses an index. For a few new rows that would be slower than reading them by rowid.
  const added = db.get<Pick<RememberedCount, 'rows' | 'last'>>(
    `SELECT COUNT(*) AS rows, (SELECT MAX(rowid) FROM ${name}) AS last
     FROM ${name} ${before ? 'NOT INDEXED' : ''} WHERE rowid > ? AND company_id = ? AND (${filter?.sql ?? 'TRUE'})`,
    before?.last ?? 0,
    companyId,
    ...((filter?.params ?? []) as string[]),
  )
  const last = added?.last ?? null
  const now = { rows: (before?.rows ?? 0) + (added?.rows ?? 0), last, id: idAt(last) }
  known.set(key, now)
  // After a rollback the count from before the transaction is valid again.
  db.afterRollback(() => before && isStillValid(before) && known.set(key, before))
  return now.rows
}
