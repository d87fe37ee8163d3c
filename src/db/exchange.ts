import { completeOpenedData } from '../startup.ts'
import { initDatabase } from './bootstrap.ts'
import { closeDatabase, db } from './connections.ts'
import { applyDecisions, readDecisions } from './decisions.ts'

/**
 * The only way to replace the company's database under the running server. `replaceFile` replaces the file or
 * points `db` to another one. The database is closed meanwhile, so `replaceFile` must be synchronous. If
 * `replaceFile` throws, the server goes on with the file that is then in place, and sessions stay valid.
 *
 * After a restore, all sessions end, because the older copy may contain sessions that were ended since,
 * and the platform's decisions (see `decisions.ts`) are applied to it again. Pass `keepsSessions` only if
 * the same data has moved.
 */
export function replaceCompanyDatabase<T>(replaceFile: () => T, { keepsSessions = false } = {}): T {
  const decisions = keepsSessions ? undefined : readDecisions()
  closeDatabase()
  const result = replaceFile()
  if (result instanceof Promise) throw new TypeError('The database must be exchanged synchronously.')
  initDatabase()
  // A password reset link gives access to an account as a session does.
  if (!keepsSessions) for (const table of ['sessions', 'password_resets']) db.run(`DELETE FROM ${table}`)
  if (decisions) applyDecisions(decisions)
  completeOpenedData()
  return result
}
