import { type Db, db } from './connections.ts'
import { insertIfMissing } from './schema.ts'
import { givenValues, identifier, insertion, type Row } from './sql.ts'

/** Inserts a row into the company file, or into `file`. */
export function insertRow(table: string, row: Row, file: Db = db): void {
  const { sql, params } = insertion(table, row)
  file.run(sql, ...params)
}

/** Updates columns of a row, and `updated_at` if the table has it. */
export function updateRow(table: string, id: string, changes: Row, file: Db = db): void {
  const stamp = hasUpdatedAt(file, table) ? ["updated_at = datetime('now')"] : []
  const given = givenValues(changes)
  if (given.length === 0) return
  const columns = given.map(([column]) => `${column} = ?`)
  file.run(
    `UPDATE ${identifier(table)} SET ${[...columns, ...stamp].join(', ')} WHERE id = ?`,
    ...given.map(([, value]) => value),
    id,
  )
}

/** Inserts a row, or updates the one with the same id. */
export function upsertRow(table: string, { id, ...values }: Row & { id: string }, file: Db = db): void {
  if (!insertIfMissing(file, table, { id, ...values })) updateRow(table, id, values, file)
}

function hasUpdatedAt(file: Db, table: string): boolean {
  const sql = "SELECT 1 FROM pragma_table_info(?) WHERE name = 'updated_at'"
  return file.cachedInTransaction(`updated_at of ${table}`, () => file.get(sql, table)) !== undefined
}
