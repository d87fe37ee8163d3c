import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { db } from '../db/connections.ts'
import { recordedVersion, useForSafetyCopies } from '../db/migrations/engine.ts'
import { type BackupCreationResult, createBackup } from './create.ts'
import { generateSuggestedFilename, getDefaultBackupDir, PACKAGE } from './places.ts'

/**
 * Makes a backup before something that cannot be undone. It is whole when this returns, and takes the place of no other:
 * the second of two companies that are deleted at once would otherwise cost the backup of the first.
 */
export function createSafetyBackup(reason = 'manual'): BackupCreationResult {
  const name = generateSuggestedFilename().slice(0, -PACKAGE.length)
  const place = (count: number) =>
    join(getDefaultBackupDir(), `${name}${count > 1 ? `_${count}` : ''}${PACKAGE}`)
  let count = 1
  while (existsSync(place(count))) count++
  const backup = createBackup(place(count))
  console.log(`[Backup] Safety backup (${reason}): ${backup.filePath}`)
  return backup
}

/**
 * The data as it was before an update changes it. A step that fails is tried again at every start: each copy takes the
 * place of the one before, or they would fill the disk.
 */
function keepBeforeUpdate(): BackupCreationResult {
  const name = `QORVELIUM_BeforeUpdate_v${recordedVersion(db)}${PACKAGE}`
  return createBackup(join(getDefaultBackupDir(), name))
}

useForSafetyCopies(keepBeforeUpdate)
