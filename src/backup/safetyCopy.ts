import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { Connection } from '../db/connection.ts'
import { db } from '../db/connections.ts'
import { useForSafetyCopies } from '../db/migrations/engine.ts'

/**
 * Copies the active database into the folder "backups" beside it, as it stands at this moment, and reads the copy
 * through. What fails is raised.
 */
export function createSafetyBackup(): { filePath: string } {
  const folder = join(dirname(db.getActivePath()), 'backups')
  mkdirSync(folder, { recursive: true })
  const filePath = join(folder, `QORVELIUM_Backup_${nowUtc().replace(/[:.]/g, '-')}.db`)
  db.run('VACUUM INTO ?', filePath)
  assertSound(filePath)
  return { filePath }
}

function assertSound(file: string): void {
  const copy = new Connection(file, [])
  try {
    const found = copy.get<{ integrity_check: string }>('PRAGMA integrity_check')?.integrity_check
    if (found !== 'ok') throw new Error(`the copy is damaged: ${found}`)
  } finally {
    copy.close()
  }
}

useForSafetyCopies(createSafetyBackup)
