import { companiesWithBooks } from '../access/companyCopies.ts'
import { initDatabase } from './bootstrap.ts'
import { companiesIn, deleteCompanies } from './companyDeletion.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from './connections.ts'
import { and, inList, not } from './sql.ts'

export interface Kept {
  companies: readonly string[]
  users: readonly string[]
}

/**
 * Empties the database of every company and user but those to keep, for instance of those that somebody has
 * tried the program with. Platform administrators always stay.
 */
export function cleanDatabase({ companies, users }: Kept): void {
  console.log('--- Cleaning QORVELIUM Database (Preserving Real Companies & SuperAdmin) ---')
  initDatabase()
  assertKnown('companies', companies)
  assertKnown('users', users)
  const kept = new Set(companies)
  const withBooks = companiesWithBooks()
  const isRemoved = (id: string) => !kept.has(id)
  deleteCompanies(db, companiesIn(db).filter(isRemoved), usersBut(db, users))
  // The platform's copies would keep their names taken. It also knows companies that have their books elsewhere.
  if (hasOwnPlatformFile())
    deleteCompanies(centralDb, withBooks.filter(isRemoved), usersBut(centralDb, users, withBooks))
  console.log('--- All demo and test companies, users, and transactions safely removed ---')
  console.log('--- Real companies, accounts, users, and platform SuperAdmins preserved ---')
}

/** A mistyped id would cost the one that it was meant to keep. */
function assertKnown(table: 'companies' | 'users', ids: readonly string[]): void {
  const unknown = ids.filter((id) => !db.get(`SELECT 1 FROM ${table} WHERE id = ?`, id))
  if (unknown.length > 0) throw new Error(`Nothing was removed: there are no ${table} ${unknown.join(', ')}.`)
}

function usersBut(file: Db, kept: readonly string[], companies?: readonly string[]): string[] {
  const { sql, params } = and(not(inList('id', kept)), companies && inList('company_id', companies))
  const users = file.all<{ id: string }>(
    `SELECT id FROM users WHERE id <> 'user_superadmin' AND ${sql}
       AND (company_id IS NOT NULL OR COALESCE(is_super_admin, 0) = 0)`,
    ...params,
  )
  return users.map(({ id }) => id)
}
