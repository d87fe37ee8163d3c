import { normalizeArabic } from '../../core/text.ts'
import type { Value } from './connection.ts'

/** A condition together with the values that are bound to it. Text from outside travels only in the values. */
export interface SqlClause {
  sql: string
  params: readonly Value[]
}

/** All conditions at once. An absent one demands nothing. */
export function and(...clauses: (SqlClause | undefined)[]): SqlClause {
  const given = clauses.filter((clause) => clause !== undefined)
  return {
    sql: given.map(({ sql }) => `(${sql})`).join(' AND ') || 'TRUE',
    params: given.flatMap(({ params }) => params),
  }
}

/** What a condition does not hold for, or nobody can tell. */
export const not = ({ sql, params }: SqlClause): SqlClause => ({ sql: `(${sql}) IS NOT TRUE`, params })

/** The list is one value, so that lists of any length share one prepared statement. */
export function inList(column: string, values: readonly (string | number)[]): SqlClause {
  return { sql: `${column} IN (SELECT value FROM json_each(?))`, params: [JSON.stringify(values)] }
}

/** A column with this value. An absent or empty one demands nothing. */
export const equal = (column: string, value: string | null | undefined): SqlClause | undefined =>
  value ? { sql: `${column} = ?`, params: [value] } : undefined

/**
 * Finds rows that contain a typed text in any of the columns, in any spelling; an empty text finds all. `%` and `_` stand for
 * themselves. Every search for typed text uses this condition.
 */
export function containing(columns: readonly string[], text: string): SqlClause | undefined {
  // The engine compares all of a pattern at each letter of a text. Nobody needs more than this to find something.
  const wanted = normalizeArabic(text).slice(0, 100)
  if (!wanted) return undefined
  // Not white space, so that the end of one column and the start of the next never read as one number.
  const searched = `CONCAT_WS(CHAR(31), ${columns.join(', ')})`
  const rough = roughPatterns(wanted)
  const isLikely = rough.map(() => `${searched} LIKE ?`).join(' OR ')
  return {
    sql: `(${isLikely}) AND INSTR(folded(${searched}), ?)`,
    params: [...rough, wanted],
  }
}

/** Letters that people write in several ways, and what is no letter, digit or sign. */
const WRITTEN_OTHERWISE = /[^!-^`-~ءبت-غف-ن]/g

/** The zeros of Latin, Arabic and Persian digits. */
const ZEROS = [0x30, 0x660, 0x6f0]

/**
 * To fold all texts of a table takes long. These patterns say quickly which may hold what is wanted: they have those of its
 * letters that are written in one way only, and its digits in each script.
 */
function roughPatterns(wanted: string): string[] {
  const letters = wanted.replace(WRITTEN_OTHERWISE, '').split('')
  const patterns = ZEROS.map((zero) =>
    letters.map((letter) => (/\d/.test(letter) ? String.fromCharCode(zero + Number(letter)) : letter)),
  )
  return [...new Set(patterns.map((pattern) => `%${pattern.join('%')}%`))]
}

/** So many rows of a list, behind so many others. */
export interface Page {
  limit?: number
  offset?: number
}

/** A number that the database could not count with stands for the largest one. */
export const limitTo = ({ limit = Infinity, offset = 0 }: Page): SqlClause => ({
  sql: 'LIMIT ? OFFSET ?',
  params: [limit, offset].map((rows) => Math.min(rows, Number.MAX_SAFE_INTEGER)),
})

/** Gives back the name of a table or column that a programmer wrote; anything else is a defect. */
export function identifier(name: string): string {
  if (!/^[a-z_][a-z0-9_]*$/i.test(name)) throw new TypeError(`Not the name of a table or column: ${name}`)
  return name
}

/**
 * Values by the names of their columns. The names are written by programmers, never taken from a request. What is
 * undefined has not been given: a new row gets the column's default, and one that exists keeps what it has.
 */
export type Row = Readonly<Record<string, Value>>

export function givenValues(row: Row): [column: string, value: Value][] {
  return Object.entries(row)
    .filter(([, value]) => value !== undefined)
    .map(([column, value]) => [identifier(column), value])
}

/** The statement that inserts a row. */
export function insertion(table: string, row: Row): SqlClause {
  const given = givenValues(row)
  const columns = given.map(([column]) => column).join(', ')
  const places = given.map(() => '?').join(', ')
  return {
    sql: `INSERT INTO ${identifier(table)} (${columns}) VALUES (${places})`,
    params: given.map(([, value]) => value),
  }
}
