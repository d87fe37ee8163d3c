/** Opens backups of all formats and versions. */
import { existsSync, statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { isolateLeftToRight } from '../../core/text.ts'
import { computeFileHash, explainFileError, readInParts, statOf, writeInParts } from '../db/files.ts'
import { diskSpaceOf } from '../db/storageReport.ts'
import { Refusal } from '../http/refusal.ts'
import { decoded, type Encoded, encodedText, lengthOf, readDocument } from './document.ts'
import { decryptPackage } from './encryptedPackages.ts'
import { PACKAGE_FORMAT, PACKAGE_VERSION } from './package.ts'
import { getDefaultBackupDir, isInUse } from './places.ts'
import { enterStage } from './stages.ts'

export interface OpenedBackup {
  metadata: Record<string, unknown>
  /** The contents by file name. */
  attachments: Record<string, Encoded>
}

/** Bytes per Base64 character. */
const BYTES_PER_BASE64_CHARACTER = 3 / 4

type Members = Readonly<Record<string, unknown>>

const DAMAGED = 'صيغة ملف النسخة الاحتياطية تالفة أو غير صالحة (ليست ملف .qvlt سليم).'

/**
 * Writes the database of a backup into `target`. A backup is a package, an encrypted package of the first
 * version, or a plain database file.
 */
export function openBackup(file: string, password: string, live: string, target: string): OpenedBackup {
  if (!statOf(file)?.isFile()) throw new Refusal(missingFileMessage(file, live))
  if (isInUse(file, live))
    throw new Refusal('الملف المحدد هو قاعدة البيانات المستخدمة حالياً، وليس نسخة احتياطية.')
  const isPlain = isDatabase(file)
  assertRoom(target, statSync(file).size * (isPlain ? 1 : BYTES_PER_BASE64_CHARACTER))
  if (isPlain) {
    copyDatabase(file, target)
    return { metadata: {}, attachments: {} }
  }
  const members = membersOf(file)
  if (members.format !== PACKAGE_FORMAT)
    throw new Refusal('الملف المحدد ليس نسخة احتياطية صالحة لنظام VUVIDAZUR AZE.')
  if (members.version === PACKAGE_VERSION || members.encryption === 'NONE')
    return unpack(file, members, target)
  if (members.ciphertext && members.iv) {
    const metadata = decryptPackage(file, members, password, target)
    if (metadata) return { metadata: { ...metadata, isLegacyEncrypted: true }, attachments: {} }
  }
  throw new Refusal('إصدار النسخة الاحتياطية غير مدعوم أو تالف.')
}

/**
 * Throws before the disk could fill up, because a full disk would stop everyone from working. The size of a
 * backup is the upper limit for its contents.
 */
export function assertRoom(target: string, bytes: number): void {
  const disk = diskSpaceOf(dirname(target))
  if (disk?.totalBytes && bytes > disk.freeBytes)
    throw Object.assign(new Error(`No room for ${bytes} bytes`), { code: 'ENOSPC' })
}

/** A file name without a folder is answered with the folder in which the file is expected. */
function missingFileMessage(file: string, live: string): string {
  const message = 'ملف النسخة الاحتياطية المحدد غير موجود على القرص.'
  if (!file || basename(file) !== file) return message
  const folder = isolateLeftToRight(getDefaultBackupDir(live))
  return `${message} انسخه إلى المجلد ${folder} على جهاز الخادم ثم اختره من جديد، أو اكتب مساره الكامل هناك.`
}

function isDatabase(file: string): boolean {
  try {
    for (const start of readInParts(file, { to: 16 }))
      return start.length === 16 && start.toString('latin1', 0, 15) === 'SQLite format 3'
  } catch (error) {
    throw new Refusal(`تعذر قراءة ملف النسخة الاحتياطية: ${explainFileError(error)}`)
  }
  return false
}

/** Copies the write-ahead log as well: after a crash, it contains the latest changes. */
function copyDatabase(file: string, target: string): void {
  enterStage('unpack', target, statSync(file).size)
  // Writes new files, because a copy made by the system would inherit the write protection of a file on a
  // disc.
  for (const part of ['', '-wal'])
    if (existsSync(file + part)) writeInParts(target + part, readInParts(file + part))
}

function membersOf(file: string): Members {
  try {
    return Object(readDocument(file))
  } catch (error) {
    if (!(error instanceof SyntaxError))
      throw new Refusal(`تعذر قراءة ملف النسخة الاحتياطية: ${explainFileError(error)}`)
    throw new Refusal(DAMAGED)
  }
}

function unpack(file: string, { dbBase64, checksum, metadata, attachments }: Members, target: string) {
  const database = encodedText(dbBase64)
  if (!database) throw new Refusal('ملف النسخة الاحتياطية لا يحتوي على بيانات قاعدة البيانات.')
  const { size } = statSync(file)
  const texts = [database, ...Object.values(Object(attachments)).map(encodedText)]
  // The strings of a package do not overlap. A manipulated one could name the same string many times and fill
  // the disk.
  if (texts.reduce((sum, text) => sum + lengthOf(text), 0) > size) throw new Refusal(DAMAGED)
  enterStage('unpack', target, size * BYTES_PER_BASE64_CHARACTER)
  writeInParts(target, decoded(file, database))
  if (checksum && checksum !== computeFileHash(target))
    throw new Refusal(
      'فشل التحقق من سلامة النسخة الاحتياطية: رمز التحقق (Checksum) غير متطابق. قد يكون الملف تالفاً أو تم التعديل عليه.',
    )
  return {
    metadata: { ...Object(metadata) } as Record<string, unknown>,
    attachments: { ...Object(attachments) } as Record<string, Encoded>,
  }
}
