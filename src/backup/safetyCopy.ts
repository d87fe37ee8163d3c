import { join } from 'node:path'
import { db } from '../db/connections.ts'
import { recordedVersion, setSafetyCopyFunction } from '../db/migrations/engine.ts'
import { type BackupCreationResult, createBackup } from './create.ts'
import { BEFORE_UPDATE, getDefaultBackupDir, PACKAGE_EXTENSION } from './places.ts'

/** Creates a backup before something that cannot be undone. */
export function createSafetyBackup(reason = 'manual'): BackupCreationResult {
  const backup = createBackup()
  console.log(`[Backup] Safety backup (${reason}): ${backup.filePath}`)
  return backup
}

/**
 * Saves the data before an update changes it. A failed migration is repeated at every start, so each copy
 * replaces the previous one. Otherwise the copies would fill the disk.
 */
function backUpBeforeUpdate(): BackupCreationResult {
  const name = `${BEFORE_UPDATE}${recordedVersion(db)}${PACKAGE_EXTENSION}`
  return createBackup(join(getDefaultBackupDir(), name))
}

setSafetyCopyFunction(backUpBeforeUpdate)
