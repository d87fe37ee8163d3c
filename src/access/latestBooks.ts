/**
 * Recognizes an old copy of a company's books, such as one on another drive or one that was copied back by hand. Users
 * could sign in there as usual, but what they enter would be missing in the real books.
 *
 * A company's file has a row in `work_periods` for each time that it was opened and worked in, with a number of steps
 * that grows during the work. The program's own file records in `latest_books` how far the work on each company has
 * come, and in which file. Books that lack this work are an old copy. Dates are only shown, because clocks can be wrong.
 */
import { existsSync } from 'node:fs'
import { nowUtc } from '../../core/dates.ts'
import type { Connection } from '../db/connection.ts'
import { centralDb, type Db, db, hasOwnPlatformFile } from '../db/connections.ts'
import { hasTable } from '../db/schema.ts'
import { isVendorServer } from './accounts.ts'
import { companiesWithBooks, healTenantToCentral } from './companyCopies.ts'

/** How far the work has come. All fields are null if there was no work since the program began to keep these records. */
interface Work {
  work_period_id: string | null
  steps: number | null
  worked_at: string | null
}

export interface LatestBooks extends Work {
  /** The database file. */
  path: string
}

const NO_WORK: Work = { work_period_id: null, steps: null, worked_at: null }

/** For books in an unknown folder: so far, only an earlier version, which recorded no path, has worked with them. */
const UNKNOWN_BOOKS: LatestBooks = { path: '', ...NO_WORK }

/** The period of the work in each file since it was opened, if there was any. */
const openPeriods = new WeakMap<Connection, string | undefined>()

/**
 * Records the work since the last call. The program's own file follows one call later: after a power cut, the books may
 * lack the last seconds, and would be taken for an old copy.
 */
export function recordLatestBooks(): void {
  if (!hasOwnPlatformFile() || areOpenBooksOld()) return
  const { action_id, ...latest } = latestWork(db)
  const path = db.getActivePath()
  for (const companyId of companiesWithBooks()) record(companyId, { path, ...latest })

  const file = db.getDatabase()
  const isFirstCall = !openPeriods.has(file)
  let periodId = openPeriods.get(file)
  const actionId = latestAction(db)?.id
  if (actionId && actionId !== action_id) {
    periodId ??= actionId
    addStep(periodId, actionId)
  }
  // The first call can only find earlier work, such as that of an earlier version, which other copies can contain too.
  openPeriods.set(file, isFirstCall ? undefined : periodId)
}

const addStep = (periodId: string, actionId: string) =>
  ignoreDamage(() =>
    db.run(
      `INSERT INTO work_periods (id, steps, worked_at, action_id) VALUES (?, 1, ?, ?)
       ON CONFLICT (id) DO UPDATE SET steps = steps + 1, worked_at = excluded.worked_at, action_id = excluded.action_id`,
      periodId,
      nowUtc(),
      actionId,
    ),
  )

/** Records all work before the files are closed. */
export function recordLastWork(): void {
  recordLatestBooks()
  if (db.checkpointWal()) recordLatestBooks()
}

type Reader = Pick<Db, 'get'>

/** Files of earlier versions do not have the table yet. */
function latestWork(file: Reader): Work & { action_id?: string } {
  const latest =
    'SELECT id AS work_period_id, steps, worked_at, action_id FROM work_periods ORDER BY rowid DESC LIMIT 1'
  return ignoreDamage(() => hasTable(file, 'work_periods') && file.get<Work>(latest)) || NO_WORK
}

/** The latest row of the audit log that a user's work has written. Signing in and automatic backups are no work. */
export const latestAction = (file: Reader) =>
  ignoreDamage(() =>
    file.get<{ id: string; created_at: string }>(
      `SELECT id, created_at FROM audit_logs WHERE company_id IS NOT NULL AND module NOT IN ('AUTH', 'SECURITY')
       ORDER BY rowid DESC LIMIT 1`,
    ),
  )

/** When the books in a file were last worked in. Earlier versions have only left this in the audit log. */
export const workedUntil = (file: Reader): string | null =>
  latestWork(file).worked_at ?? latestAction(file)?.created_at ?? null

/** SQL that records the latest books of all companies that match a condition. */
export const RECORD_BOOKS = (condition: string): string =>
  `INSERT INTO latest_books (company_id, path, work_period_id, steps, worked_at)
   SELECT id, ?, ?, ?, ? FROM companies WHERE ${condition}
   ON CONFLICT (company_id) DO UPDATE SET path = excluded.path, work_period_id = excluded.work_period_id,
     steps = excluded.steps, worked_at = excluded.worked_at`

function record(companyId: string, { path, work_period_id, steps, worked_at }: LatestBooks): void {
  const known = latestBooksOf(companyId)
  if (known?.path === path && known.work_period_id === work_period_id && known.steps === steps) return
  // An old copy of the books may not know who has left the company since.
  if (known?.work_period_id !== work_period_id) ignoreDamage(() => healTenantToCentral(companyId))
  ignoreDamage(() => centralDb.run(RECORD_BOOKS('id = ?'), path, work_period_id, steps, worked_at, companyId))
}

const latestBooksOf = (companyId: string): LatestBooks | undefined =>
  ignoreDamage(() => centralDb.get<LatestBooks>('SELECT * FROM latest_books WHERE company_id = ?', companyId))

const logged = new Set<string>()

/** If a file is damaged or full, nothing is recorded or compared, because users must be able to go on working. */
export function ignoreDamage<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch (error) {
    const { message } = error as Error
    if (!logged.has(message)) console.warn('[Database] Latest books not compared:', message)
    logged.add(message)
    return undefined
  }
}

/** The results for each open file, because every request asks for them. */
const compared = new WeakMap<Connection, Map<string, LatestBooks | undefined>>()

/**
 * The latest books of a company if the open ones lack some of their work. If `config.json` is lost, the server opens the
 * program's own file, which has only a copy of the company and its users.
 */
export function newerBooks(companyId: string): LatestBooks | undefined {
  const file = db.getDatabase()
  const results = compared.get(file) ?? new Map<string, LatestBooks | undefined>()
  compared.set(file, results)
  if (!results.has(companyId)) {
    const hasBooks = companiesWithBooks().includes(companyId)
    results.set(companyId, hasBooks ? newerBooksThan(file, companyId) : booksElsewhere(companyId))
  }
  return results.get(companyId)
}

/** The books of a company of which the program's own file, which is open, only has a copy without books. */
function booksElsewhere(companyId: string): LatestBooks | undefined {
  if (hasOwnPlatformFile()) return undefined
  const latest = latestBooksOf(companyId)
  if (latest) return latest.path === db.getActivePath() ? undefined : latest
  // On the vendor's server, this can also be a new company that has not begun its books yet.
  return isVendorServer() ? undefined : UNKNOWN_BOOKS
}

/** A period has the id of its first action, which proves its first step. */
function lacksWork(file: Reader, { work_period_id, steps }: LatestBooks): boolean {
  const sql = 'SELECT 1 FROM work_periods WHERE id = ? AND steps >= ?'
  const hasWork = () =>
    Boolean(
      (hasTable(file, 'work_periods') && file.get(sql, work_period_id, steps)) ||
        (steps === 1 && file.get('SELECT 1 FROM audit_logs WHERE id = ?', work_period_id)),
    )
  return work_period_id !== null && ignoreDamage(hasWork) === false
}

/** The database files in which the program has worked. */
export const knownFiles = (): string[] =>
  (ignoreDamage(() => centralDb.all<{ path: string }>('SELECT path FROM latest_books')) ?? []).map(
    ({ path }) => path,
  )

/** The latest books of a company if those in a file, which is not open yet, lack some of their work. */
export function newerBooksThan(file: Reader, companyId: string): LatestBooks | undefined {
  const latest = latestBooksOf(companyId)
  return latest && lacksWork(file, latest) ? latest : undefined
}

/**
 * Whether the latest books of a company are at hand, but not open. A new company would then begin its books in the wrong
 * file. This includes an empty file that was opened although companies have their books in the program's own.
 */
export const areLatestBooksClosed = (): boolean =>
  (companiesWithBooks().length === 0 &&
    hasOwnPlatformFile() &&
    ignoreDamage(() => centralDb.get('SELECT 1 FROM branches')) !== undefined) ||
  db.all<{ id: string }>('SELECT id FROM companies').some(({ id }) => existsSync(newerBooks(id)?.path ?? ''))

export const areOpenBooksOld = (): boolean => companiesWithBooks().some((id) => newerBooks(id) !== undefined)

/**
 * Goes on with the open books, because an administrator has chosen them. After the next work in them, all others are old
 * copies, even those that contain more. `withoutBooks` are companies that only begin their books there.
 */
export function acceptOpenBooks(withoutBooks: readonly string[] = []): void {
  const path = db.getActivePath()
  const companyIds = [...companiesWithBooks(), ...withoutBooks]
  for (const companyId of companyIds) record(companyId, { path, ...NO_WORK })
  // Also valid if the program's own file cannot be written. Otherwise the administrator would be asked again and again.
  compared.set(db.getDatabase(), new Map(companyIds.map((id) => [id, undefined])))
}
