import { existsSync } from 'node:fs'
import { Connection } from './connection.ts'
import { pauseBriefly } from './files.ts'

/**
 * Checkpoints a database that is closed here. SQLite deletes the write-ahead log when the last connection
 * closes, so if the log is still there, another program has the database open.
 */
function hasLogAfterClosing(file: string): boolean {
  if (!existsSync(file)) return false
  try {
    const connection = new Connection(file, ['busy_timeout = 0'])
    try {
      connection.get('PRAGMA wal_checkpoint(TRUNCATE)')
    } finally {
      connection.close()
    }
  } catch {
    // A file that is no database is not in use and can be copied as it is.
    return false
  }
  return existsSync(`${file}-wal`)
}

/**
 * Whether another program has a database open. This program must have closed it. `timeoutMs` gives a server
 * that is shutting down time to close its files, because it releases its port first.
 */
export function isOpenElsewhere(file: string, timeoutMs = 0): boolean {
  for (const end = Date.now() + timeoutMs; hasLogAfterClosing(file); pauseBriefly())
    if (Date.now() >= end) return true
  return false
}
