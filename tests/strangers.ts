/** What belongs to the company that the caller of a test is not of, and how to see that it has been left alone. */
import { db } from '../src/db/connections.ts'
import { COMPANY, OTHER_COMPANY } from './company.ts'

interface Reference {
  child: string
  column: string
  parent: string
}

const hasCompany = (table: string) =>
  db.get("SELECT 1 FROM pragma_table_info(?) WHERE name = 'company_id'", table) !== undefined

/** The tables whose rows belong to companies. */
export const companyTables = db
  .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name")
  .map(({ name }) => name)
  .filter(hasCompany)

/** The columns by which such rows name each other. */
const references = companyTables.flatMap((child) =>
  db
    .all<Reference>('SELECT "from" AS column, "table" AS parent FROM pragma_foreign_key_list(?)', child)
    .filter(({ parent }) => companyTables.includes(parent))
    .map((reference) => ({ ...reference, child })),
)

function rowsOf(table: string): { id?: string }[] {
  return db.all(`SELECT * FROM "${table}" WHERE company_id = ? ORDER BY rowid`, OTHER_COMPANY)
}

/** One row of each table. */
export const strangeIds = companyTables.flatMap((table) => rowsOf(table)[0]?.id ?? [])

/** The same, by the columns in which a body could name them. */
export const strangeReferences = Object.fromEntries(
  references.map(({ column, parent }) => [column, rowsOf(parent)[0]?.id]).filter(([, id]) => id),
)

/** All rows, by table. */
export function strangeRows(): Record<string, string> {
  return Object.fromEntries(companyTables.map((table) => [table, JSON.stringify(rowsOf(table))]))
}

/** Where a row of the caller's company has come to name one of the other. */
export function crossings(): string[] {
  return references
    .filter(({ child, column, parent }) =>
      db.get(
        `SELECT 1 FROM "${child}" own JOIN "${parent}" theirs ON theirs.id = own."${column}"
         WHERE own.company_id = ? AND theirs.company_id = ?`,
        COMPANY,
        OTHER_COMPANY,
      ),
    )
    .map(({ child, column }) => `${child}.${column}`)
}
