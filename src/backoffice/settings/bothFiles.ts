import { centralDb, type Db, db, hasOwnPlatformFile } from '../../db/connections.ts'

/**
 * Runs `query` on the platform file and, if the company has a file of its own, on that too. The platform's
 * result comes first. A company file that cannot be read is left out.
 */
export function readBothFiles<T>(look: (file: Db) => T): T[] {
  const decisive = look(centralDb)
  if (!hasOwnPlatformFile()) return [decisive]
  try {
    return [decisive, look(db)]
  } catch (error) {
    console.warn('[BackOffice] Company file not read:', (error as Error).message)
    return [decisive]
  }
}
