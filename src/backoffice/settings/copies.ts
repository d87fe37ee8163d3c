import { centralDb, type Db, db, hasOwnPlatformFile } from '../../db/connections.ts'

/**
 * What the platform file knows of an administrator, and after it what the company file does, where that is another
 * one. A company file that cannot be read knows nothing.
 */
export function fromBothFiles<T>(look: (file: Db) => T): T[] {
  const decisive = look(centralDb)
  if (!hasOwnPlatformFile()) return [decisive]
  try {
    return [decisive, look(db)]
  } catch (error) {
    console.warn('[BackOffice] Company file not read:', (error as Error).message)
    return [decisive]
  }
}
