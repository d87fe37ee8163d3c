import { existsSync, renameSync, statSync, utimesSync } from 'node:fs'
import { basename, dirname, isAbsolute, resolve } from 'node:path'
import Database from 'better-sqlite3'
import { isolateLeftToRight } from '../../core/text.ts'
import { Connection } from '../db/connection.ts'
import { db } from '../db/connections.ts'
import { isDownloadable } from '../db/dataFolder.ts'
import {
  assertWritable,
  explainFileError,
  flushFile,
  normalizeTypedPath,
  readInParts,
  retryWhileLocked,
  statOf,
} from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'
import { type BackupMetadata, PACKAGE_FORMAT, writePackage } from './package.ts'
import {
  attachmentsDir,
  freeBackupFile,
  getDefaultBackupDir,
  isInUse,
  partFileOf,
  removeIfPossible,
  withTemporaryFile,
} from './places.ts'
import { enterStage } from './stages.ts'
import { validateBackupFile } from './validate.ts'

export interface BackupCreationResult {
  success: true
  /** The full path of the package. */
  filePath: string
  fileName: string
  sizeBytes: number
  /** The SHA-256 of the database in the package. */
  checksum: string
  metadata: BackupMetadata
  /** Names the attachments that were left out; empty if all are included. */
  warning: string
  message: string
}

/**
 * Packs a snapshot of the company's database and its attachments into one file and verifies that file.
 * Without a destination, the file goes to the backup folder. An existing file is replaced only after the new
 * one has been verified.
 */
export function createBackup(destination = '', live = db.getActivePath()): BackupCreationResult {
  if (!existsSync(live)) throw failure('ملف قاعدة البيانات الرئيسية غير موجود لإنشاء نسخة احتياطية.')
  const filePath = resolveDestination(destination, live)
  const draft = partFileOf(filePath)
  try {
    const { metadata, leftOut } = withTemporaryFile('snapshot', (snapshot) => {
      takeSnapshot(live, snapshot)
      const copy = new Connection(snapshot, [])
      try {
        return writePackage(draft, snapshot, copy, attachmentsDir(live))
      } finally {
        copy.close()
      }
    })
    const check = validateBackupFile(draft, '', live)
    if (!check.valid) throw failure(`فشل التحقق الهيكلي من النسخة الاحتياطية بعد الكتابة: ${check.error}`)
    flushFile(draft)
    // The age of a backup is computed by this computer's clock, but a network drive dates new files by its
    // own.
    const now = new Date()
    utimesSync(draft, now, now)
    retryWhileLocked(() => renameSync(draft, filePath))
    return {
      success: true,
      filePath,
      fileName: basename(filePath),
      sizeBytes: statSync(filePath).size,
      checksum: metadata.sha256,
      metadata,
      warning: warningOf(leftOut),
      message: 'تم إنشاء النسخة الاحتياطية بنجاح والتحقق التام من سلامة بياناتها وسجلاتها.',
    }
  } catch (error) {
    removeIfPossible(draft)
    throw toRefusal(error)
  }
}

/** File names are isolated so that they read from left to right, even Arabic ones. */
const warningOf = (leftOut: readonly string[]): string =>
  leftOut.length > 0
    ? `لم تدخل هذه المرفقات في النسخة، لكبر حجمها أو لأنها مفتوحة في برنامج آخر، فانسخها بنفسك: ${leftOut
        .map(isolateLeftToRight)
        .join('، ')}`
    : ''

const failure = (message: string): Refusal => new Refusal(message, { status: 500 })

/**
 * Turns errors of the file system, such as a full disk, into refusals: only the user can do something about
 * them.
 */
const toRefusal = (error: unknown): unknown =>
  error instanceof Refusal || !(error as NodeJS.ErrnoException).code
    ? error
    : failure(explainFileError(error))

function resolveDestination(named: string, live: string): string {
  const destination = normalizeTypedPath(named)
  // A relative path would start at the program's folder, where the user would not find the backup.
  if (destination && !isAbsolute(destination))
    throw new Refusal('يرجى تحديد المسار الكامل لحفظ النسخة الاحتياطية، بدءاً من القرص أو المجلد الرئيسي.')
  const chosen = resolve(destination || getDefaultBackupDir(live))
  const file = !destination || statOf(chosen)?.isDirectory() ? freeBackupFile(chosen) : chosen
  assertReplaceable(file, live)
  try {
    assertWritable(dirname(file), '.qorvelium_write_test_', 'write_test')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOSPC') throw toRefusal(error)
    throw failure(
      `تعذر حفظ النسخة الاحتياطية في المسار المحدد: ${dirname(file)}. يرجى اختيار مسار آخر يتوفر به تصريح الكتابة.`,
    )
  }
  return file
}

/**
 * Refuses folders that can be downloaded without sign-in, because a backup holds all data of a company.
 * Refuses to overwrite a file that is not a backup.
 */
function assertReplaceable(file: string, live: string): void {
  if (isDownloadable(file))
    throw failure(
      'لا يمكن حفظ النسخة الاحتياطية في مجلد متاح للتنزيل دون تسجيل الدخول. يرجى اختيار مجلد آخر.',
    )
  if (statOf(file)?.size && (isInUse(file, live) || !isPackage(file)))
    throw failure(`يوجد في المسار المحدد ملف آخر ليس نسخة احتياطية: ${file}. يرجى اختيار اسم آخر.`)
}

function isPackage(file: string): boolean {
  try {
    const [start] = readInParts(file, { to: 200 })
    return start?.includes(`"${PACKAGE_FORMAT}"`) ?? false
  } catch (error) {
    throw toRefusal(error)
  }
}

/** `VACUUM INTO` copies one consistent state while other connections go on writing. */
function takeSnapshot(live: string, snapshot: string): void {
  enterStage('snapshot', snapshot, statSync(live).size)
  const source = new Database(live, { readonly: true, fileMustExist: true })
  try {
    source.prepare('VACUUM INTO ?').run(snapshot)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'SQLITE_FULL') throw error
    console.error('[Backup] Snapshot failed:', error)
    throw failure('فشل إنشاء لقطة متسقة لقاعدة البيانات المحلية.')
  } finally {
    source.close()
  }
}
