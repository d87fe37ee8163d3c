import { initDatabase } from './bootstrap.ts'
import { closeDatabase, db } from './connections.ts'
import { readDecisions, upholdDecisions } from './decisions.ts'

/**
 * The one way to put another database in the company's place under the running server. While `exchange` replaces the
 * file, or leads `db` to another one, nobody has it open, and nothing is remembered of it; so it may not wait. If it
 * fails, the server goes on with the file that it leaves, and everybody stays signed in.
 *
 * An older copy knows sessions that have been ended since, so all of them are, and nothing of what the platform has
 * decided since. Only data that has merely moved keeps them.
 */
export function exchangeDatabase<T>(exchange: () => T, { keepsSessions = false } = {}): T {
  const decisions = keepsSessions ? undefined : readDecisions()
  closeDatabase()
  const result = exchange()
  if (result instanceof Promise) throw new TypeError('Nobody can be served while the database is exchanged.')
  initDatabase()
  // A link that sets a new password opens an account as a session does.
  if (!keepsSessions) for (const table of ['sessions', 'password_resets']) db.run(`DELETE FROM ${table}`)
  if (decisions) upholdDecisions(decisions)
  return result
}
