import { normalizeArabic } from '../../core/text.ts'
import type { SqlValue } from './connection.ts'

/** A piece of SQL with its parameters. Outside input may only appear in the parameters, never in the SQL. */
export interface SqlClause {
  sql: string
  params: readonly SqlValue[]
}

/** Joins conditions with AND. Undefined conditions are left out. */
export function and(...clauses: (SqlClause | undefined)[]): SqlClause {
  const given = clauses.filter((clause) => clause !== undefined)
  return {
    sql: given.map(({ sql }) => `(${sql})`).join(' AND ') || 'TRUE',
    params: given.flatMap(({ params }) => params),
  }
}

/** Negates a condition. Rows for which it yields NULL match as well. */
export const not = ({ sql, params }: SqlClause): SqlClause => ({ sql: `(${sql}) IS NOT TRUE`, params })

/** The list is bound as one JSON parameter, so that lists of any length share one prepared statement. */
export function inList(column: string, values: readonly (string | number)[]): SqlClause {
  return { sql: `${column} IN (SELECT value FROM json_each(?))`, params: [JSON.stringify(values)] }
}

/** Compares a column with a value. Without a value there is no condition. */
export const equal = (column: string, value: string | null | undefined): SqlClause | undefined =>
  value ? { sql: `${column} = ?`, params: [value] } : undefined

/**
 * Matches rows that contain the typed text in any of the columns, regardless of Arabic spelling variants. `%`
 * and `_` have no special meaning. An empty text yields no condition. Every text search uses this function.
 */
export function containing(columns: readonly string[], text: string): SqlClause | undefined {
  // LIKE compares the whole pattern at every position of a text, so long patterns are slow. 100 characters
  // are enough to find a record.
  const wanted = normalizeArabic(text).slice(0, 100)
  if (!wanted) return undefined
  // A separator that cannot be typed, so that no match spans the end of one column and the start of the next.
  const searched = `CONCAT_WS(CHAR(31), ${columns.join(', ')})`
  const rough = roughPatterns(wanted)
  const isLikely = rough.map(() => `${searched} LIKE ?`).join(' OR ')
  return {
    sql: `(${isLikely}) AND INSTR(folded(${searched}), ?)`,
    params: [...rough, wanted],
  }
}

/** Letters with several spellings, and characters that are neither letters nor digits nor ASCII signs. */
const LETTERS_WITH_VARIANTS = /[^!-^`-~ءبت-غف-ن]/g

/** The code points of 0 in Latin, Arabic and Persian digits. */
const ZEROS = [0x30, 0x660, 0x6f0]

/**
 * LIKE patterns that narrow down the candidates, because normalizing every text of a table takes long. They
 * contain only letters with one spelling, and the digits in each script.
 */
function roughPatterns(wanted: string): string[] {
  const letters = wanted.replace(LETTERS_WITH_VARIANTS, '').split('')
  const patterns = ZEROS.map((zero) =>
    letters.map((letter) => (/\d/.test(letter) ? String.fromCharCode(zero + Number(letter)) : letter)),
  )
  return [...new Set(patterns.map((pattern) => `%${pattern.join('%')}%`))]
}

export interface Page {
  limit?: number
  offset?: number
}

/** Larger numbers, and Infinity, become the largest one that SQLite accepts. */
export const limitTo = ({ limit = Infinity, offset = 0 }: Page): SqlClause => ({
  sql: 'LIMIT ? OFFSET ?',
  params: [limit, offset].map((rows) => Math.min(rows, Number.MAX_SAFE_INTEGER)),
})

/**
 * Returns the name of a table or column if it is a plain identifier. Other names are a defect in the code,
 * since names never come from a request.
 */
export function identifier(name: string): string {
  if (!/^[a-z_][a-z0-9_]*$/i.test(name)) throw new TypeError(`Not the name of a table or column: ${name}`)
  return name
}

/**
 * Column values by column name. Names are written in the code and never taken from a request. An undefined
 * value is left out: a new row gets the column's default, an existing one keeps its value.
 */
export type Row = Readonly<Record<string, SqlValue>>

export function givenValues(row: Row): [column: string, value: SqlValue][] {
  return Object.entries(row)
    .filter(([, value]) => value !== undefined)
    .map(([column, value]) => [identifier(column), value])
}

export function insertion(table: string, row: Row): SqlClause {
  const given = givenValues(row)
  const columns = given.map(([column]) => column).join(', ')
  const placeholders = given.map(() => '?').join(', ')
  return {
    sql: `INSERT INTO ${identifier(table)} (${columns}) VALUES (${placeholders})`,
    params: given.map(([, value]) => value),
  }
}
