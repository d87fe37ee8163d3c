import { existsSync } from 'node:fs'
import { centralDb, type Db, DEFAULT_DB_PATH, db, hasOwnPlatformFile } from '../db/connections.ts'

/** A row of an account, with the database file that contains it. */
export interface Account<Row> {
  file: Db
  row: Row
}

/**
 * Finds an account, or a row that belongs to one, in the company file or the platform file. If both contain
 * it, the platform file is authoritative for platform administrators, and the company file for all other
 * users. Users whose company now has its books in another folder are ignored, although the platform file
 * still lists them.
 */
export function findAccount<Row extends { is_super_admin: number; company_id: string | null }>(
  query: (file: Db) => Row | undefined,
): Account<Row> | undefined {
  const inCompanyFile = query(db)
  if (inCompanyFile && !inCompanyFile.is_super_admin) return { file: db, row: inCompanyFile }
  const inPlatform = inPlatformFile(query)
  if (inPlatform && (inCompanyFile || inPlatform.is_super_admin || isCompanyHere(inPlatform.company_id)))
    return { file: centralDb, row: inPlatform }
  return inCompanyFile && { file: db, row: inCompanyFile }
}

export const isCompanyHere = (companyId: string | null): boolean =>
  !companyId || db.get('SELECT 1 FROM companies WHERE id = ?', companyId) !== undefined

/**
 * Runs `work` on the platform file, if that is a separate file. Returns undefined if it cannot be used,
 * because a damaged platform file must not keep users from working.
 */
export function inPlatformFile<T>(work: (file: Db) => T | undefined): T | undefined {
  if (!hasOwnPlatformFile() || !existsSync(DEFAULT_DB_PATH)) return undefined
  try {
    return work(centralDb)
  } catch (error) {
    console.warn('[Database] Platform file not usable:', (error as Error).message)
    return undefined
  }
}

/**
 * Whether this is the vendor's server, which has an active platform administrator. If the platform file is
 * damaged, it counts as one: then no company that has only signed up can take over the server, while the
 * company that set it up still reaches its backups.
 */
export function isVendorServer(): boolean {
  try {
    return centralDb.get("SELECT 1 FROM users WHERE is_super_admin = 1 AND status = 'ACTIVE'") !== undefined
  } catch {
    return true
  }
}

/** Account statuses that forbid signing in. */
export const BLOCKED_STATUSES = ['SUSPENDED', 'DISABLED']

/** A user's status in the platform file, if that is a separate file. */
export const platformStatusOf = (userId: string): string | null | undefined =>
  inPlatformFile((file) =>
    file.get<{ status: string | null }>('SELECT status FROM users WHERE id = ?', userId),
  )?.status

/**
 * A company cannot reactivate a user whom the platform has blocked, so the platform's status then takes
 * precedence.
 */
export function effectiveStatus({ id, status }: { id: string; status: string }): string {
  const platform = platformStatusOf(id)
  return platform && BLOCKED_STATUSES.includes(platform) ? platform : status
}

/** Searches the company file first, then the platform file. */
export const inEitherFile = <T>(look: (file: Db) => T | undefined): T | undefined =>
  look(db) ?? inPlatformFile(look)
