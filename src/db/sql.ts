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

/** The list is one value, so that lists of any length share one prepared statement. */
export function inList(column: string, values: readonly (string | number)[]): SqlClause {
  return { sql: `${column} IN (SELECT value FROM json_each(?))`, params: [JSON.stringify(values)] }
}

/** Gives back the name of a table or column that a programmer wrote; anything else is a defect. */
export function identifier(name: string): string {
  if (!/^[a-z_][a-z0-9_]*$/i.test(name)) throw new TypeError(`Not the name of a table or column: ${name}`)
  return name
}

/** Values by the names of their columns. The names are written by programmers, never taken from a request. */
export type Row = Readonly<Record<string, Value>>

/** The statement that inserts a row, its values to be bound in their order. */
export function insertion(table: string, row: Row): string {
  const columns = Object.keys(row).map(identifier)
  return `INSERT INTO ${identifier(table)} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`
}
