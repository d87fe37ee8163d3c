import { basename } from 'node:path'
import { db } from '../db/connections.ts'
import { reasonOf } from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'
import { checkDatabase, type ValidBackup } from './contents.ts'
import { PASSWORD_REQUIRED } from './oldPackages.ts'
import { openBackup } from './opening.ts'
import { withTemporaryDatabase } from './places.ts'

export interface InvalidBackup {
  valid: false
  error: string
  /** Both for a backup of the first version, which has to be decrypted. */
  isLegacyEncrypted?: true
  requiresPassword?: true
}

export type BackupValidationResult = ValidBackup | InvalidBackup

/** Whether a file can be restored, and what is in it. The database in use is not touched. */
export function validateBackupFile(
  file: string,
  password = '',
  live = db.getActivePath(),
): BackupValidationResult {
  try {
    return withTemporaryDatabase('verify', (copy) => {
      const { metadata } = openBackup(file, password, live, copy)
      return checkDatabase(copy, basename(file), metadata)
    })
  } catch (error) {
    return {
      valid: false,
      error: whyUnusable(error),
      ...(error instanceof Refusal && error.code === PASSWORD_REQUIRED
        ? { isLegacyEncrypted: true, requiresPassword: true }
        : {}),
    }
  }
}

/** What is wrong with a backup, as its user is told. */
export const whyUnusable = (error: unknown): string =>
  error instanceof Refusal ? error.message : `خطأ أثناء فحص محتوى النسخة الاحتياطية: ${reasonOf(error)}`
