/**
 * Restores a backup. The live files are replaced only when the new ones are complete, and come back if that
 * fails.
 */
import { existsSync, linkSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { companiesWithBooks, deleteUsersMissingInBooks } from '../access/companyCopies.ts'
import { preserveUsers } from '../access/restored.ts'
import { restoreMissingActions } from '../audit/backOffice.ts'
import { Connection } from '../db/connection.ts'
import { db, makeDb } from '../db/connections.ts'
import { renumberDatabase } from '../db/databaseNumber.ts'
import { applyDecisions, readDecisions } from '../db/decisions.ts'
import { replaceCompanyDatabase } from '../db/exchange.ts'
import { copyFile, explainFileError, flushFile, retryWhileLocked } from '../db/files.ts'
import { preserveFilings } from '../einvoice/restored.ts'
import { broadcast } from '../http/events.ts'
import { Refusal } from '../http/refusal.ts'
import type { ValidBackup } from './contents.ts'
import { getDefaultBackupDir, placeAttachments, removeIfPossible } from './places.ts'
import { type PreparedRestore, prepareRestore } from './preparation.ts'
import { enterStage } from './stages.ts'

type Counts = Pick<ValidBackup, 'companyName' | 'accountsCount' | 'journalsCount' | 'invoicesCount'>

export interface RestoreResult extends Counts {
  success: true
  /** A copy of the replaced data. */
  safetyBackupPath: string
  message: string
}

/** The code of the refusal if the previous data could not be put back either. */
export const ROLLBACK_FAILED = 'ROLLBACK_FAILED'

const failure = (message: string, code?: string): Refusal => new Refusal(message, { status: 500, code })

/**
 * Replaces the company's database and attachments by those of a backup, except for its users, and signs them out. If the
 * database cannot be replaced, the previous one is put back.
 */
export function restoreBackup(file: string, password = ''): RestoreResult {
  return completeRestore(prepareRestore(file, password, db.getActivePath()))
}

/** The last step of a restore. It blocks all other requests, so it must be short. */
export function completeRestore({
  live,
  folder,
  database,
  attachments,
  contents,
}: PreparedRestore): RestoreResult {
  enterStage('exchange')
  const before = companiesWithBooks()
  const safetyBackupPath = join(getDefaultBackupDir(live), `qorvelium_pre_restore_safety_${Date.now()}.bak`)
  try {
    // The data of another company may have been opened since.
    if (live !== db.getActivePath())
      throw failure('تغيّرت قاعدة البيانات المستخدمة أثناء تجهيز النسخة، ولم يتم استبدال أي بيانات.')
    preserveFilings(database, live)
    preserveUsers(database, live)
    preserveDecisions(database)
    flushFile(database)
    replaceDatabase(live, database, safetyBackupPath)
    placeAttachments(attachments, live)
  } finally {
    removeIfPossible(folder)
  }
  deleteUsersMissingInBooks(before)
  restoreAuditEntries()
  broadcast(null, {
    type: 'RECORD_MUTATED',
    module: 'system',
    action: 'DATABASE_RESTORED',
    entityType: 'database',
  })
  const { companyName, accountsCount, journalsCount, invoicesCount } = contents
  return {
    success: true,
    safetyBackupPath,
    companyName,
    accountsCount,
    journalsCount,
    invoicesCount,
    message: 'تمت استعادة البيانات بنجاح والتحقق من سلامة كافة القيود والحسابات.',
  }
}

/**
 * Applies the platform's decisions before the exchange. `replaceCompanyDatabase` applies them again afterwards, but if the
 * server is killed before that, suspended customers could sign in.
 */
function preserveDecisions(restored: string): void {
  const decisions = readDecisions()
  if (!decisions) return
  const file = new Connection(restored, ['foreign_keys = ON'])
  try {
    applyDecisions(
      decisions,
      makeDb(() => file),
    )
  } finally {
    file.close()
  }
}

function replaceDatabase(live: string, restored: string, safetyCopy: string): void {
  const done = { protect: false, swap: false }
  try {
    replaceCompanyDatabase(() => {
      copyLiveDatabase(live, safetyCopy)
      done.protect = true
      swapDatabaseFile(restored, live)
      done.swap = true
    })
    renumberDatabase()
  } catch (error) {
    const reason = explainFileError(error)
    // Before the swap, the safety copy may be only a second name of the live file.
    if (!done.swap) removeIfPossible(safetyCopy)
    if (!done.protect)
      throw failure(
        `تعذر إنشاء النسخة الاحتياطية الاحترازية قبل الاستعادة: ${reason}. تم إيقاف عملية الاستعادة لحماية بياناتك.`,
      )
    console.error(
      '[BackupManager] Restoration failed. Triggering automatic rollback from safety backup...',
      error,
    )
    if (done.swap) rollBack(live, restored, safetyCopy, reason)
    throw failure(
      `فشلت عملية استعادة البيانات: ${reason}. تم التراجع التلقائي إلى النسخة الاحترازية السابقة بنجاح.`,
    )
  }
}

function rollBack(live: string, copyTarget: string, safetyCopy: string, reason: string): void {
  try {
    replaceCompanyDatabase(() => swapDatabaseFile(copyIfPossible(safetyCopy, copyTarget), live), {
      keepsSessions: true,
    })
  } catch (error) {
    console.error('[BackupManager] Critical rollback error:', error)
    throw failure(
      `فشلت عملية استعادة البيانات: ${reason}. وتعذر التراجع التلقائي أيضاً، وبياناتك السابقة محفوظة كاملة في الملف: ${safetyCopy}`,
      ROLLBACK_FAILED,
    )
  }
}

/** If the disk has no room for another copy, the safety copy itself is put back. */
function copyIfPossible(safetyCopy: string, copy: string): string {
  try {
    copyFile(safetyCopy, copy)
    return copy
  } catch {
    return safetyCopy
  }
}

/**
 * Keeps the closed database under a second name. A hard link takes no time and no space; on disks without
 * hard links the file is copied.
 */
function copyLiveDatabase(live: string, target: string): void {
  // SQLite removes the log with the last connection. If it still exists, another program has the database
  // open and would go on writing into the file that is replaced.
  if (existsSync(`${live}-wal`)) throw new Error('قاعدة البيانات مفتوحة في برنامج آخر، وقد تُفقد تعديلاته')
  try {
    linkSync(live, target)
  } catch {
    copyFile(live, target)
  }
  if (statSync(target).size === 0) throw new Error('حجم ملف النسخة الاحتياطية الاحترازية صفر.')
}

/**
 * Puts one closed database in the place of another in a single step, so that a crash leaves one of them
 * whole. The old log is removed first, because SQLite would apply it to the new file.
 */
function swapDatabaseFile(source: string, live: string): void {
  for (const part of ['-wal', '-shm']) retryWhileLocked(() => rmSync(live + part, { force: true }))
  retryWhileLocked(() => renameSync(source, live))
}

/**
 * Brings back the audit entries of the back office that are newer than the backup. A failure is only logged,
 * because the data itself is restored.
 */
function restoreAuditEntries(): void {
  try {
    restoreMissingActions()
  } catch (error) {
    console.warn(
      '[BackupManager] Newer audit entries of the back office not restored:',
      (error as Error).message,
    )
  }
}
