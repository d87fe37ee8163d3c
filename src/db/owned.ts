import { Refusal } from '../http/refusal.ts'
import { STEADY } from './connection.ts'
import { db } from './connections.ts'
import { identifier } from './sql.ts'

/**
 * The row of this company with an id that came with a request. A row of another company is as absent as one that
 * does not exist.
 */
export function findOwned<Row>(table: string, companyId: string, id: unknown): Row | undefined {
  if (typeof id !== 'string') return undefined
  const read = () =>
    db.get<Row>(`SELECT * FROM ${identifier(table)} WHERE id = ? AND company_id = ?`, id, companyId)
  return STEADY.includes(table) ? db.steadily(`${table} ${id} of ${companyId}`, read) : read()
}

/** The same row, or the refusal. */
export function requireOwned<Row>(table: string, companyId: string, id: unknown, message: string): Row {
  const row = findOwned<Row>(table, companyId, id)
  if (!row) throw new Refusal(message)
  return row
}
