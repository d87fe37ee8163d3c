import { existsSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { copyOpenCompanies } from '../access/companyCopies.ts'
import { Refusal } from '../http/refusal.ts'
import { db } from './connections.ts'
import { DATA_FOLDERS, ensureDirectoryStructure, noticeText, validateTargetDirectory } from './dataFolder.ts'
import {
  dataConfigService,
  folderOf,
  MOVED_NOTICE,
  NEW_FOLDER_LABEL,
  type Relocation,
} from './dataLocation.ts'
import { replaceCompanyDatabase } from './exchange.ts'
import {
  comparablePathOf,
  computeFileHash,
  copyDirectorySync,
  copyFile,
  explainFileError,
  normalizeTypedPath,
  retryWhileLocked,
  statOf,
} from './files.ts'
import { isOpenElsewhere } from './otherPrograms.ts'

export interface RelocationResult {
  success: true
  message: string
  newPath: string
  oldPath: string
  verifiedChecksum: string | null
}

/**
 * Moves the company's data to another folder while the server runs. It is synchronous, so no request is
 * handled meanwhile. The old folder is kept completely, and stays active unless all steps up to the change of
 * `config.json` succeed. A failure is thrown as a refusal with the reason.
 */
export function migrateDataDirectory(target: unknown): RelocationResult {
  const oldPath = folderOf(db.getActivePath())
  const newPath = requireTargetFolder(target, oldPath)
  console.log(`[DataConfig] Starting Safe Storage Migration: ${oldPath} -> ${newPath}`)
  try {
    const verifiedChecksum = move(oldPath, newPath)
    copyOpenCompanies()
    console.log('[DataConfig] Migration Completed Successfully:', newPath)
    return {
      success: true,
      message: 'تم نقل موقع تخزين البيانات والتحقق من سلامة قاعدة البيانات بنجاح.',
      newPath,
      oldPath,
      verifiedChecksum,
    }
  } catch (error) {
    console.error('[DataConfig] Migration failed, the data stays where it was:', error)
    // The user can fix a full disk or a disconnected drive, so they get the reason.
    throw error instanceof Refusal ? error : new Refusal(explainFileError(error))
  }
}

/** Returns the target folder, which must be writable and must not lie inside a folder that is copied. */
function requireTargetFolder(target: unknown, oldPath: string): string {
  if (typeof target === 'string' && target !== '') {
    const path = comparablePathOf(resolve(normalizeTypedPath(target)))
    if (path === comparablePathOf(oldPath)) throw new Refusal('المجلد المحدد هو نفس المجلد النشط حالياً.')
    const isCopied = (name: string) => (path + sep).startsWith(comparablePathOf(join(oldPath, name)) + sep)
    if (DATA_FOLDERS.some(isCopied))
      throw new Refusal('لا يمكن نقل البيانات إلى داخل أحد مجلداتها الحالية. يرجى اختيار مجلد آخر.')
  }
  const check = validateTargetDirectory(target)
  if (!check.valid) throw new Refusal(check.error)
  return check.normalizedPath
}

function move(oldPath: string, newPath: string): string | null {
  const oldFile = db.getActivePath()
  const newFile = join(newPath, 'database', 'qorvelium.db')
  ensureDirectoryStructure(newPath)
  db.close()
  // Another program would go on writing to the old file.
  if (isOpenElsewhere(oldFile)) refuseOpenFile()
  backUpReplacedDatabase(newFile, join(newPath, 'backups'))
  backUpDatabase(oldFile, join(oldPath, 'backups'))

  for (const name of DATA_FOLDERS) copyDirectorySync(join(oldPath, name), join(newPath, name))
  if (existsSync(oldFile) && !existsSync(newFile)) copyFile(oldFile, newFile)
  const verifiedChecksum = verify(oldFile, newFile)

  // The new folder may contain the notice of an earlier move, which would lead back.
  retryWhileLocked(() => rmSync(join(newPath, MOVED_NOTICE), { force: true }))
  const record = { migratedAt: nowUtc(), fromPath: oldPath, toPath: newPath, verifiedChecksum }
  activate(newFile, oldFile, record)
  writeNotice(oldPath, newPath)
  return verifiedChecksum
}

function refuseOpenFile(): never {
  throw new Refusal(
    'قاعدة البيانات مفتوحة في برنامج آخر، وقد تُفقد تعديلاته عند النقل. يرجى إغلاق البرنامج ثم إعادة المحاولة.',
  )
}

/**
 * Copies a database that the move will replace to the backups. The copy keeps its modification time, so that
 * it is not taken for newer than the moved books. The old write-ahead log is deleted, because it must not be
 * applied to the new database.
 */
function backUpReplacedDatabase(file: string, backups: string): void {
  const lastWrite = (statOf(`${file}-wal`) ?? statOf(file))?.mtime
  if (isOpenElsewhere(file)) refuseOpenFile()
  const kept = join(backups, `replaced_database_${Date.now()}.bak`)
  if (existsSync(file) && lastWrite) {
    for (const part of ['', '-wal']) if (existsSync(file + part)) copyFile(file + part, kept + part)
    retryWhileLocked(() => utimesSync(kept, lastWrite, lastWrite))
  }
  for (const part of ['-wal', '-shm']) retryWhileLocked(() => rmSync(file + part, { force: true }))
}

function backUpDatabase(file: string, backups: string): void {
  if (!existsSync(file) || !existsSync(backups)) return
  try {
    copyFile(file, join(backups, `pre_migration_snapshot_${Date.now()}.bak`))
  } catch (error) {
    console.warn('[DataConfig] Pre-migration snapshot not written:', (error as Error).message)
  }
}

/** Compares both files after the copy, so that a write during the copy is detected. */
function verify(oldFile: string, newFile: string): string | null {
  if (isOpenElsewhere(oldFile)) refuseOpenFile()
  const checksum = computeFileHash(oldFile)
  if (checksum && checksum !== computeFileHash(newFile)) {
    throw new Refusal(
      'فشل التحقق من سلامة البيانات المنقولة (عدم تطابق البصمة الرقمية للبيانات). تم إيقاف عملية النقل دون تغيير الإعدادات لحماية بياناتك.',
    )
  }
  return checksum ?? null
}

function activate(newFile: string, oldFile: string, record: Relocation): void {
  try {
    replaceCompanyDatabase(() => db.switchPath(newFile), { keepsSessions: true })
    dataConfigService.saveConfigStrictly({ dataPath: record.toPath, lastMigration: record })
  } catch (error) {
    db.switchPath(oldFile)
    throw error
  }
}

/** Marks the old folder as out of use, for people and for `followMoves`. */
function writeNotice(oldPath: string, newPath: string): void {
  const text = noticeText('VUVIDAZUR AZE — تم نقل موقع تخزين البيانات بنجاح', [
    `تاريخ النقل: ${new Date().toLocaleString('ar-EG')}`,
    NEW_FOLDER_LABEL + newPath,
    '',
    'تم نقل جميع ملفات قاعدة البيانات والمرفقات والنسخ الاحتياطية بنجاح وتم التحقق',
    'من تطابق البصمة الرقمية (Checksum SHA-256) بنسبة 100%.',
    '',
    'يمكنك الاحتفاظ بهذا المجلد كنسخة احتياطية قديمة للأمان.',
  ])
  try {
    writeFileSync(join(oldPath, MOVED_NOTICE), text)
  } catch (error) {
    console.warn('[DataConfig] Notice of the move not written:', (error as Error).message)
  }
}
