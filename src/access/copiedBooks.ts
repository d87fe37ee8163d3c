/**
 * If a user copies the program's folder with the books in it, the company has two copies of its books, and users can work
 * in either. After work in one copy, the other one is old, and an administrator is asked there (`latestBooks.ts`).
 *
 * Example: a user copies C:\program to D:\program.
 *
 * 1. The first start on D: records in `latest_books` there that the other copy is on C:. If users have worked on C: since,
 *    the program on D: asks.
 * 2. The first work on D: is also recorded in `latest_books` on C:, so that the program there asks at its next start.
 */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { Connection } from '../db/connection.ts'
import { centralDb, type Db, DEFAULT_DB_PATH, db, hasOwnPlatformFile } from '../db/connections.ts'
import { companyDbFile, dataConfigService, folderOf, followMoves } from '../db/dataLocation.ts'
import { isOpenElsewhere } from '../db/otherPrograms.ts'
import { inList } from '../db/sql.ts'
import { companiesWithBooks } from './companyCopies.ts'
import { ignoreDamage, latestAction, RECORD_BOOKS } from './latestBooks.ts'

/** The database file of the other copy, until users have worked in this one. */
let otherCopy: string | undefined
/** The latest action when the program was started. Later ones are work in this copy. */
let actionAtStart: string | undefined

/** Records newer work in the other copy. To be called at the start, before anything asks whether the open books are old. */
export function compareWithOtherCopy(): void {
  ignoreDamage(() => {
    const path = hasOwnPlatformFile() ? findMovedBooks() : findOtherCopy()
    const action = withCopy(path, latestAction)
    if (path && action && !db.get('SELECT 1 FROM audit_logs WHERE id = ?', action.id))
      recordOtherCopy(centralDb, path, action)
  })
}

/**
 * The file to which another copy of the program has moved the books. The `config.json` here still names the old folder, in
 * which the move has left a notice.
 */
function findMovedBooks(): string | undefined {
  const folder = folderOf(db.getActivePath())
  const latest = followMoves(folder)
  return latest === folder ? undefined : companyDbFile(latest)
}

/** The copy that `config.json` or `latest_books` names. `db/connections.ts` has opened the books of this folder instead. */
function findOtherCopy(): string | undefined {
  const { isConfigured, dataPath = '' } = dataConfigService.loadConfig()
  if (isConfigured && dataPath !== dataConfigService.config.dataPath) {
    recordOtherCopy(db, join(dataPath, basename(DEFAULT_DB_PATH)))
    dataConfigService.saveConfig()
  }
  otherCopy = db.get<{ path: string }>(
    'SELECT path FROM latest_books WHERE path <> ? AND company_id IN (SELECT company_id FROM branches)',
    DEFAULT_DB_PATH,
  )?.path
  return otherCopy
}

/** Makes the other copy old after the first work in this one. To be called regularly. */
export function markOtherCopyAsOld(): void {
  const action = otherCopy ? latestAction(db) : undefined
  actionAtStart ??= action?.id
  if (!otherCopy || !action || action.id === actionAtStart) return
  const path = otherCopy
  otherCopy = undefined
  // If both are in use, one of them may only be for tests. An administrator may also have chosen to work in the other one.
  if (path !== db.getActivePath() && !isOpenElsewhere(path))
    ignoreDamage(() => withCopy(path, (file) => recordOtherCopy(file, db.getActivePath(), action)))
}

/** Opens the other copy for `work`. Does nothing if the file is missing or now holds the books of another company. */
function withCopy<T>(path: string | undefined, work: (file: Connection) => T): T | undefined {
  if (!path || !existsSync(path)) return undefined
  const file = new Connection(path, [])
  try {
    const { id } = db.get<{ id: string }>('SELECT id FROM branches ORDER BY rowid LIMIT 1') ?? {}
    return file.get('SELECT 1 FROM branches WHERE id = ?', id) && work(file)
  } finally {
    file.close()
  }
}

/**
 * Records in a file where the other copy of its books is. With an action, books that lack it are an old copy. Without one,
 * nothing changes if that copy is already recorded, or if the latest work was done in other books.
 */
function recordOtherCopy(
  file: Pick<Db, 'run'>,
  path: string,
  action?: { id: string; created_at: string },
): void {
  const { sql, params } = inList('id', companiesWithBooks())
  file.run(
    `${RECORD_BOOKS(sql)}
     WHERE (path <> excluded.path AND work_period_id IS NULL) OR excluded.steps = 1`,
    path,
    action?.id,
    action && 1,
    action?.created_at,
    ...params,
  )
}
