/*
 * Tests the text of a page's query by patterns, without parsing it, before it reaches the local
 * database. A refusal is an exception: checkLocalDbQuery only throws or returns, while
 * localDbQuery goes on to call the database with the trimmed text that readingStatement returns.
 */
import type { AnyRow, SqlValue } from '../../../src/db/connection.ts'
import type { LocalDatabaseManager } from './database.ts'

/**
 * Matches whole words only, so a column such as updated_at passes, but a call of replace() or the
 * text 'delete' inside a literal is refused.
 */
const WRITING_KEYWORDS =
  /\b(INSERT|UPDATE|DELETE|DROP|ALTER|CREATE|REPLACE|TRUNCATE|ATTACH|DETACH|PRAGMA|VACUUM|REINDEX)\b/i

/** The first check of a page's query. `localDbQuery` checks it again, in more detail. */
export function checkLocalDbQuery(method: unknown, sql: unknown): void {
  if (typeof sql !== 'string' || !/^\s*SELECT\b/i.test(sql) || sql.includes(';'))
    throw new Error('Only single-statement SELECT queries are permitted over localDbQuery.')
  if (method !== 'get' && method !== 'all')
    throw new Error("Only 'get' and 'all' query methods are permitted.")
}

/** Runs a page's query on the local database. Everything but a single SELECT is refused. */
export function localDbQuery(
  database: LocalDatabaseManager,
  method: unknown,
  sql: unknown,
  params?: unknown,
): AnyRow | AnyRow[] | undefined {
  try {
    const statement = readingStatement(sql)
    if (method !== 'get' && method !== 'all')
      throw new Error(`Unsupported method: ${method}. Only 'get' and 'all' are allowed.`)
    // Parameters that are not an array are dropped, and the statement then runs without values.
    return database[method](statement, ...(Array.isArray(params) ? (params as SqlValue[]) : []))
  } catch (error) {
    console.warn('[Security] Query of a page refused:', (error as Error).message)
    throw error
  }
}

function readingStatement(sql: unknown): string {
  if (!sql || typeof sql !== 'string') throw new Error('Invalid SQL statement: string expected.')
  const statement = sql.trim()
  // A semicolon is refused wherever it stands, even at the end or inside a literal.
  if (statement.includes(';')) throw new Error('Multiple statement execution is prohibited.')
  if (WRITING_KEYWORDS.test(statement))
    throw new Error(
      'Prohibited SQL operation: Only read-only parameterized SELECT queries are permitted over IPC.',
    )
  if (!/^SELECT\b/i.test(statement)) throw new Error('Only SELECT statements are permitted.')
  return statement
}
