import { Refusal } from '../http/refusal.ts'
import { CACHED_TABLES } from './connection.ts'
import { db } from './connections.ts'
import { identifier } from './sql.ts'

/**
 * Finds the row with an id from a request, in this company only. A row of another company counts as missing.
 */
export function findOwned<Row>(table: string, companyId: string, id: unknown): Row | undefined {
  if (typeof id !== 'string') return undefined
  const read = () =>
    db.get<Row>(`SELECT * FROM ${identifier(table)} WHERE id = ? AND company_id = ?`, id, companyId)
  return CACHED_TABLES.includes(table)
    ? db.cachedInTransaction(`${table} ${id} of ${companyId}`, read)
    : read()
}

/** Like `findOwned`, but throws a refusal with this message if the row is missing. */
export function requireOwned<Row>(table: string, companyId: string, id: unknown, message: string): Row {
  const row = findOwned<Row>(table, companyId, id)
  if (!row) throw new Refusal(message)
  return row
}
