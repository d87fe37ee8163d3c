import { basename } from 'node:path'
import { db } from '../db/connections.ts'
import { explainFileError } from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'
import { assertHasCompany, checkDatabase, type ValidBackup } from './contents.ts'
import { PASSWORD_REQUIRED } from './encryptedPackages.ts'
import { openBackup } from './opening.ts'
import { withTemporaryFile } from './places.ts'

export interface InvalidBackup {
  valid: false
  error: string
  /** Both are set for a backup of the first version, which has to be decrypted. */
  isLegacyEncrypted?: true
  requiresPassword?: true
}

export type BackupValidationResult = ValidBackup | InvalidBackup

/**
 * Checks whether a file is a complete backup, and describes its contents. Does not touch the live database.
 */
export const validateBackupFile = (
  file: string,
  password = '',
  live = db.getActivePath(),
): BackupValidationResult => outcomeOf(() => readBackup(file, password, live))

/** Also requires that the backup contains a company. */
export const validateForRestore = (file: string, password: string, live: string): BackupValidationResult =>
  outcomeOf(() => assertHasCompany(readBackup(file, password, live)))

const readBackup = (file: string, password: string, live: string): ValidBackup =>
  withTemporaryFile('verify', (copy) => {
    const { metadata } = openBackup(file, password, live, copy)
    return checkDatabase(copy, basename(file), metadata)
  })

function outcomeOf(check: () => ValidBackup): BackupValidationResult {
  try {
    return check()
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

/** The reason why a backup cannot be used, as shown to the user. */
export const whyUnusable = (error: unknown): string =>
  error instanceof Refusal
    ? error.message
    : `خطأ أثناء فحص محتوى النسخة الاحتياطية: ${explainFileError(error)}`
