import { initDatabase } from './bootstrap.ts'
import { deleteCompanies } from './companyDeletion.ts'
import { centralDb, closeDatabase, type Db, db, hasOwnPlatformFile } from './connections.ts'

/**
 * The one way to put another database in the company's place under the running server. While `exchange` replaces the
 * file, or leads `db` to another one, nobody has it open, and nothing is remembered of it; so it may not wait. If it
 * fails, the server goes on with the file that it leaves, and everybody stays signed in.
 *
 * An older copy knows sessions that have been ended since, so all of them are. Only data that has merely moved keeps them.
 */
export function exchangeDatabase<T>(exchange: () => T, { keepsSessions = false } = {}): T {
  closeDatabase()
  const result = exchange()
  if (result instanceof Promise) throw new TypeError('Nobody can be served while the database is exchanged.')
  initDatabase()
  if (!keepsSessions) {
    db.run('DELETE FROM sessions')
    if (hasOwnPlatformFile()) followPlatform()
  }
  return result
}

/** An older copy knows nothing of what the platform has decided since. */
function followPlatform(): void {
  for (const follow of [keepClosed, forgetDismissedAdministrators]) {
    try {
      follow()
    } catch (error) {
      console.warn('[Database] Not compared with the platform file:', (error as Error).message)
    }
  }
}

/**
 * Companies are open or closed as the platform has it. People whom it has shut out stay out; the others are as their
 * company left them, which may have reasons of its own.
 */
function keepClosed(): void {
  type Standing = { id: string; status: string }
  const companies = centralDb.all<Standing>("SELECT id, status FROM companies WHERE status <> 'DELETED'")
  const people = centralDb.all<Standing>(
    "SELECT id, status FROM users WHERE status IN ('SUSPENDED', 'DISABLED') AND is_super_admin IS NOT 1",
  )
  db.transaction(() => {
    for (const [table, rows] of Object.entries({ companies, users: people }))
      for (const { id, status } of rows)
        db.run(`UPDATE ${table} SET status = ? WHERE id = ? AND status IS NOT ?`, status, id, status)
  })
}

/** Administrators whom the platform has dismissed would be let in again. */
function forgetDismissedAdministrators(): void {
  const delegatedIn = (file: Db) =>
    file.all<{ id: string }>(
      'SELECT id FROM users WHERE is_super_admin = 1 AND is_primary_super_admin IS NOT 1 AND company_id IS NULL',
    )
  const employed = new Set(delegatedIn(centralDb).map(({ id }) => id))
  const dismissed = delegatedIn(db).flatMap(({ id }) => (employed.has(id) ? [] : id))
  if (dismissed.length > 0) deleteCompanies(db, [], dismissed)
}
