import { existsSync, statSync } from 'node:fs'
import { Connection } from './connection.ts'
import { pauseBriefly } from './files.ts'

/**
 * Brings a closed database into one file. As long as others have it open, its write-ahead log stays, and the
 * result is the size of that: whatever is in it belongs to changes that a copy would lack.
 */
export function mergeLog(file: string): number | undefined {
  if (!existsSync(file)) return undefined
  try {
    const connection = new Connection(file, ['busy_timeout = 0'])
    try {
      connection.get('PRAGMA wal_checkpoint(TRUNCATE)')
    } finally {
      connection.close()
    }
  } catch {
    // Nobody works in a file that is no database, so it can be copied as it stands.
    return undefined
  }
  return statSync(`${file}-wal`, { throwIfNoEntry: false })?.size
}

/**
 * Whether another program works with a database that this one has not open: whoever closes it last removes its log. A server
 * that is ending gives up its port before its files, and gets the time for that.
 */
export function isOpenElsewhere(file: string, patienceMs = 0): boolean {
  for (const end = Date.now() + patienceMs; mergeLog(file) !== undefined; pauseBriefly())
    if (Date.now() >= end) return true
  return false
}
