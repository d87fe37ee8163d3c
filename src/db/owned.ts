import { Refusal } from '../http/refusal.ts'
import { db } from './connections.ts'
import { identifier } from './sql.ts'

/**
 * The row of this company with an id that came with a request, or the refusal. A row of another company is as
 * absent as one that does not exist.
 */
export function requireOwned<Row>(table: string, companyId: string, id: unknown, message: string): Row {
  const row =
    typeof id === 'string' &&
    db.get<Row>(`SELECT * FROM ${identifier(table)} WHERE id = ? AND company_id = ?`, id, companyId)
  if (!row) throw new Refusal(message)
  return row
}
