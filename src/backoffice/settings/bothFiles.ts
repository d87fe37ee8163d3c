import { centralDb, type Db, db, hasOwnPlatformFile } from '../../db/connections.ts'

/**
 * Runs `query` on the platform file and, if the company has a file of its own, on that too. The platform's
 * result comes first. A company file that cannot be read is left out.
 */
export function readBothFiles<T>(query: (file: Db) => T): T[] {
  const platformResult = query(centralDb)
  if (!hasOwnPlatformFile()) return [platformResult]
  try {
    return [platformResult, query(db)]
  } catch (error) {
    console.warn('[BackOffice] Company file not read:', (error as Error).message)
    return [platformResult]
  }
}
