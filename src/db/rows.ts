import { db } from './connections.ts'
import { insertIfMissing } from './schema.ts'
import { givenValues, identifier, insertion, type Row } from './sql.ts'

/** Inserts a row of the company file. What the table refuses is raised. */
export function insertRow(table: string, row: Row): void {
  const { sql, params } = insertion(table, row)
  db.run(sql, ...params)
}

/** Changes some values of a row and notes when, where the table keeps that. */
export function updateRow(table: string, id: string, changes: Row): void {
  const stamp = keepsTimeOfChange(table) ? ["updated_at = datetime('now')"] : []
  const given = givenValues(changes)
  if (given.length === 0) return
  const columns = given.map(([column]) => `${column} = ?`)
  db.run(
    `UPDATE ${identifier(table)} SET ${[...columns, ...stamp].join(', ')} WHERE id = ?`,
    ...given.map(([, value]) => value),
    id,
  )
}

/** Inserts a row whose id is fixed, or gives the one that has it these values. */
export function putRow(table: string, { id, ...values }: Row & { id: string }): void {
  if (!insertIfMissing(db, table, { id, ...values })) updateRow(table, id, values)
}

function keepsTimeOfChange(table: string): boolean {
  return db.get("SELECT 1 FROM pragma_table_info(?) WHERE name = 'updated_at'", table) !== undefined
}
