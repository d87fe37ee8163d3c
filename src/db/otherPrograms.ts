import { existsSync } from 'node:fs'
import { Connection } from './connection.ts'
import { pauseBriefly } from './files.ts'

/** Brings a closed database into one file, and tells whether its write-ahead log stays: others have it open then. */
function keepsLog(file: string): boolean {
  if (!existsSync(file)) return false
  try {
    const connection = new Connection(file, ['busy_timeout = 0'])
    try {
      connection.get('PRAGMA wal_checkpoint(TRUNCATE)')
    } finally {
      connection.close()
    }
  } catch {
    // Nobody works in a file that is no database, so it can be copied as it stands.
    return false
  }
  return existsSync(`${file}-wal`)
}

/**
 * Whether another program works with a database that this one has not open: whoever closes it last removes its log. A server
 * that is ending gives up its port before its files, and gets the time for that.
 */
export function isOpenElsewhere(file: string, patienceMs = 0): boolean {
  for (const end = Date.now() + patienceMs; keepsLog(file); pauseBriefly()) if (Date.now() >= end) return true
  return false
}
