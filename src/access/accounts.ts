import { existsSync } from 'node:fs'
import { centralDb, type Db, DEFAULT_DB_PATH, db, hasOwnPlatformFile } from '../db/connections.ts'

/** A row of an account and the file that it stands in. */
export interface Account<Row> {
  file: Db
  row: Row
}

/**
 * Looks for an account, or for something of its own, in the company file and then in the platform file. Copies
 * may stand in both: the platform file decides on the platform's administrators, the company file on others. It
 * also remembers people whose company has its books in another folder by now; they could do nothing here.
 */
export function findAccount<Row extends { is_super_admin: number; company_id: string | null }>(
  look: (file: Db) => Row | undefined,
): Account<Row> | undefined {
  const own = look(db)
  if (own && !own.is_super_admin) return { file: db, row: own }
  const known = inPlatformFile(look)
  if (known && (own || known.is_super_admin || hasBooksHere(known.company_id)))
    return { file: centralDb, row: known }
  return own && { file: db, row: own }
}

export const hasBooksHere = (companyId: string | null): boolean =>
  !companyId || db.get('SELECT 1 FROM companies WHERE id = ?', companyId) !== undefined

/**
 * What the platform file knows, or what is to be written there, where it is a file of its own. One that cannot be
 * used knows nothing, and keeps nobody from working.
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

/** States in which somebody may not work. */
export const SHUT_OUT = ['SUSPENDED', 'DISABLED']

/** What the platform says of somebody, where it has a file of its own. */
export const platformStatusOf = (userId: string): string | null | undefined =>
  inPlatformFile((file) =>
    file.get<{ status: string | null }>('SELECT status FROM users WHERE id = ?', userId),
  )?.status

/** The state that counts: whom the platform has shut out his company cannot let in again. */
export function statusThatCounts({ id, status }: { id: string; status: string }): string {
  const platform = platformStatusOf(id)
  return platform && SHUT_OUT.includes(platform) ? platform : status
}

/** What the company file knows, or else the platform file. */
export const inEitherFile = <T>(look: (file: Db) => T | undefined): T | undefined =>
  look(db) ?? inPlatformFile(look)
