import { randomUUID } from 'node:crypto'
import { db } from './connections.ts'
import { identifier } from './sql.ts'

/** A short random id, such as `cust_5f0c9a1b7e42`, that no row of the table has. */
export function newRowId(prefix: string, table: string, digits = 12): string {
  const taken = `SELECT 1 FROM ${identifier(table)} WHERE id = ?`
  let id: string
  // Several times faster than asking for so many random bytes.
  do id = prefix + randomUUID().replaceAll('-', '').slice(0, digits)
  while (db.get(taken, id))
  return id
}

/** How the running codes of a company's rows are formed: `CUST-0007` has the prefix `CUST-` and four digits. */
export interface CodeSequence {
  table: string
  column?: string
  companyId: string
  prefix: string
  /** Shorter numbers are filled up with zeros, longer ones stand as they are. */
  digits: number
  /** Codes with fewer digits belong to another sequence. */
  fewestDigits?: number
  first?: number
  /** Takes the lowest free number. Otherwise a number below the highest one is never given again. */
  fillGaps?: boolean
  /** Codes that count as used although no row has them. */
  blocked?: readonly string[]
}

/** The next code of a sequence. All rows of the company count, whatever their state. */
export function nextFreeCode(sequence: CodeSequence): string {
  const { prefix, digits, first = 1, fillGaps = false } = sequence
  const codeOf = (number: number) => prefix + String(number).padStart(digits, '0')
  if (!fillGaps) return codeOf(Math.max(first, highestNumber(sequence) + 1))

  const used = usedCodes(sequence)
  let number = first
  while (used.has(codeOf(number))) number++
  return codeOf(number)
}

/** Numbers with more digits are not exact; a code that has them is no running one. */
const MOST_DIGITS = 15

/**
 * As text, "9" comes after "10". So the last code of each length is asked for, which the indexes made by
 * `codeIndexes` answer at once, however many codes there are.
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
    const [length, lowest, highest] = [prefix.length + digits, `${prefix}0`, prefix + '9'.repeat(digits)]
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
  // One text is read several times faster than a row for each of thousands of codes.
  const found = db.get<{ codes: string }>(
    `SELECT JSON_GROUP_ARRAY(${name}) AS codes FROM ${identifier(table)}
     WHERE company_id = ? AND ${name} >= ? AND ${name} < ?`,
    companyId,
    `${prefix}0`,
    `${prefix}:`,
  )
  return new Set([...blocked, ...JSON.parse(found?.codes ?? '[]')])
}

interface Counted {
  rows: number
  /** The last row of the table by then, whichever company it is of. */
  last: number | null
  id: string | null
}

const counts = new WeakMap<object, Map<string, Counted>>()

/**
 * How many rows of a company a table has, or those of them that are meant. What was there at the last count is not counted
 * again, as long as its last row stands.
 */
export function countRows(
  table: string,
  companyId: string,
  among?: { sql: string; params: readonly unknown[] },
): number {
  const file = db.getDatabase()
  const known = counts.get(file) ?? new Map<string, Counted>()
  counts.set(file, known)
  const key = JSON.stringify([table, companyId, among])
  const name = identifier(table)
  const idAt = (row: number | null) =>
    db.get<{ id: string }>(`SELECT id FROM ${name} WHERE rowid = ?`, row)?.id ?? null
  const stands = (count: Counted | undefined) => count?.id != null && count.id === idAt(count.last)
  const remembered = known.get(key)
  const before = stands(remembered) ? remembered : undefined
  // All rows are counted by an index; of a few new ones it would have to look through all.
  const added = db.get<Pick<Counted, 'rows' | 'last'>>(
    `SELECT COUNT(*) AS rows, (SELECT MAX(rowid) FROM ${name}) AS last
     FROM ${name} ${before ? 'NOT INDEXED' : ''} WHERE rowid > ? AND company_id = ? AND (${among?.sql ?? 'TRUE'})`,
    before?.last ?? 0,
    companyId,
    ...((among?.params ?? []) as string[]),
  )
  const last = added?.last ?? null
  const now = { rows: (before?.rows ?? 0) + (added?.rows ?? 0), last, id: idAt(last) }
  known.set(key, now)
  // Whoever was refused has changed nothing: what had been counted before need not be counted again.
  db.afterRollback(() => before && stands(before) && known.set(key, before))
  return now.rows
}
