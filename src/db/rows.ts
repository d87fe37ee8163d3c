import { db } from './connections.ts'
import { identifier, insertion, type Row } from './sql.ts'

/** Inserts a row of the company file. What the table refuses is raised. */
export function insertRow(table: string, row: Row): void {
  db.run(insertion(table, row), ...Object.values(row))
}

/** Changes some values of a row and notes when, where the table keeps that. */
export function updateRow(table: string, id: string, changes: Row): void {
  const stamp = keepsTimeOfChange(table) ? ["updated_at = datetime('now')"] : []
  const columns = Object.keys(changes).map((column) => `${identifier(column)} = ?`)
  db.run(
    `UPDATE ${identifier(table)} SET ${[...columns, ...stamp].join(', ')} WHERE id = ?`,
    ...Object.values(changes),
    id,
  )
}

function keepsTimeOfChange(table: string): boolean {
  return db.get("SELECT 1 FROM pragma_table_info(?) WHERE name = 'updated_at'", table) !== undefined
}
