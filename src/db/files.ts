/**
 * File operations that also work on Windows, where other programs lock new files for a moment, and where a
 * file can be reached through several spellings of its path.
 */
import { createHash } from 'node:crypto'
import {
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isolateLeftToRight } from '../../core/text.ts'

/**
 * Error codes on Windows for a file that another program has open. SQLite reports the same situation with
 * codes of its own, because it then opens the file read-only or not at all.
 */
const LOCKED_CODES = ['EPERM', 'EACCES', 'EBUSY', 'SQLITE_CANTOPEN', 'SQLITE_READONLY']
const RETRY_TIMEOUT_MS = 10_000
const PAUSE_MS = 50

/**
 * Runs a file operation and retries it on Windows while another program has the file locked: virus scanners,
 * the search index and OneDrive briefly open every new file. On other systems the same errors mean missing
 * permission, so they are thrown at once.
 */
export function retryWhileLocked<T>(work: () => T, timeoutMs = RETRY_TIMEOUT_MS): T {
  for (const end = Date.now() + timeoutMs; ; pauseBriefly()) {
    try {
      return work()
    } catch (error) {
      const isLocked =
        process.platform === 'win32' && LOCKED_CODES.includes((error as NodeJS.ErrnoException).code ?? '')
      if (!isLocked || Date.now() >= end) throw error
    }
  }
}

export function pauseBriefly(): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
}

/** Writes a file so that even after a crash it holds either its old content or the new one completely. */
export function writeFileAtomic(file: string, text: string, mode = 0o666): void {
  const draft = `${file}.new`
  try {
    writeFileSync(draft, text, { flush: true, mode })
    retryWhileLocked(() => renameSync(draft, file))
  } catch (error) {
    retryWhileLocked(() => rmSync(draft, { force: true }))
    throw error
  }
}

/** Creates a missing folder. Windows would refuse to create the root of a drive, although it exists. */
export function createFolder(folder: string, mode?: number): void {
  if (!existsSync(folder)) mkdirSync(folder, { recursive: true, mode })
}

/** Throws if a folder cannot be created or written. The test file is removed again. */
export function assertWritable(folder: string, probe: string, content: string): void {
  const file = join(folder, probe + Date.now())
  createFolder(folder)
  try {
    writeFileSync(file, content)
  } finally {
    // On a full disk, the file is created although writing to it fails.
    retryWhileLocked(() => rmSync(file, { force: true }))
  }
}

/** Like `statSync`, but returns undefined if the path is missing or cannot be read. */
export function statOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

/** Whether two paths lead to the same existing file, also through hard links. */
export function isSameFile(one: string, other: string): boolean {
  const first = fileIdOf(one)
  const second = fileIdOf(other)
  if (!first || !second) return false
  // Some drives have no file ids and report 0 for every file.
  return first.ino === 0n
    ? comparablePathOf(resolve(one)) === comparablePathOf(resolve(other))
    : first.ino === second.ino && first.dev === second.dev
}

/** Windows file ids need 64 bits: as plain numbers, two files could compare equal. */
function fileIdOf(file: string): { ino: bigint; dev: bigint } | undefined {
  try {
    return statSync(file, { bigint: true })
  } catch {
    return undefined
  }
}

/** SQLite reports SHMSIZE if the disk has no room for the file that coordinates its connections. */
const DISK_FULL_CODES = ['ENOSPC', 'SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE']

/** Whether an error, or the one that has caused it, comes from a full disk. */
export function isDiskFull(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  return DISK_FULL_CODES.includes((error as NodeJS.ErrnoException).code ?? '') || isDiskFull(error.cause)
}

/** Explains an error of the disk or the database to the user. */
export function explainFileError(error: unknown): string {
  const { code = '', message, path } = error as NodeJS.ErrnoException
  if (isDiskFull(error)) return 'لا توجد مساحة كافية على القرص، يرجى إخلاء مساحة ثم إعادة المحاولة'
  if (process.platform !== 'win32' || !LOCKED_CODES.includes(code)) return message
  const file = path ? `الملف ${isolateLeftToRight(path)}` : 'أحد الملفات'
  return `${file} مفتوح في برنامج آخر أو محمي من الكتابة، يرجى إغلاق ذلك البرنامج ثم إعادة المحاولة`
}

/** Whitespace and invisible direction marks around a path that was copied from a Windows dialog. */
const INVISIBLE_EDGES =
  /^[\s\u200e\u200f\u202a-\u202e\u2066-\u2069]+|[\s\u200e\u200f\u202a-\u202e\u2066-\u2069]+$/g

/**
 * Normalizes a typed or pasted path on Windows. Windows ignores dots and blanks at the end of names ("Nile
 * Trading Co."), but Node keeps them, and SQLite would not find the file. "Copy as path" adds quotes, and the
 * properties dialog of a folder puts a direction mark in front.
 */
export function normalizeTypedPath(typed: string): string {
  if (process.platform !== 'win32') return typed
  const path = typed.replace(INVISIBLE_EDGES, '').replace(/^"(.*)"$/, '$1')
  return path.replace(/(?<=[^\\/. ])[. ]+(?=[\\/]|$)/g, '')
}

/**
 * The path under which the operating system knows a file. Windows cannot tell it for some
 * drives, such as RAM disks.
 */
export function nativePathOf(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/**
 * A spelling that is equal for all paths to the same file or folder, also if it does not exist yet.
 * Expects an absolute path.
 */
export function comparablePathOf(path: string): string {
  const parent = dirname(path)
  if (existsSync(path)) return nativePathOf(path).toLowerCase()
  return parent === path ? path : join(comparablePathOf(parent), basename(path).toLowerCase())
}

/** Whether a folder lies on another computer, also if it is reached through a drive letter. */
export const isOnNetwork = (folder: string): boolean => comparablePathOf(resolve(folder)).startsWith('\\\\')

/**
 * Divisible by 3 and 4, so that each part can be encoded as Base64, or decoded, by itself. Larger parts no
 * longer fit into the processor's cache and take several times as long.
 */
const PART_BYTES = 192 * 1024

/**
 * Reads a file, or a range of it, in parts of `PART_BYTES`; the last one may be shorter. The buffer is
 * reused, so a part is valid only until the next one is read.
 */
export function* readInParts(file: string, { from = 0, to = Infinity } = {}): Generator<Buffer> {
  const source = retryWhileLocked(() => openSync(file, 'r'))
  try {
    const part = Buffer.allocUnsafe(PART_BYTES)
    for (let position = from; position < to; ) {
      const length = readFully(part.subarray(0, Math.min(PART_BYTES, to - position)), source, position)
      if (length > 0) yield part.subarray(0, length)
      if (length < PART_BYTES) return
      position += length
    }
  } finally {
    closeSync(source)
  }
}

/** Fills the buffer as far as the file reaches, because one read may return less than is available. */
function readFully(part: Buffer, source: number, position: number): number {
  let length = 0
  for (let read = -1; read !== 0 && length < part.length; length += read)
    read = readSync(source, part, length, part.length - length, position + length)
  return length
}

export function writeInParts(file: string, parts: Iterable<string | Buffer>): void {
  const target = openSync(file, 'w')
  try {
    for (const part of parts) writeFileSync(target, part)
  } finally {
    closeSync(target)
  }
}

/** Waits until the file's content is on the disk, so that it survives a power cut. */
export function flushFile(file: string): void {
  const target = retryWhileLocked(() => openSync(file, 'r+'))
  try {
    fsyncSync(target)
  } finally {
    closeSync(target)
  }
}

/** Copies a file and waits until the copy survives a power cut. */
export function copyFile(from: string, to: string): void {
  retryWhileLocked(() => copyFileSync(from, to))
  // Only a writable file can be flushed on Windows, and a copy is as protected as the original.
  if (statSync(from).mode & 0o200) flushFile(to)
}

/** The SHA-256 of a file, or undefined if it does not exist. */
export function computeFileHash(file: string): string | undefined {
  if (!existsSync(file)) return undefined
  const hash = createHash('sha256')
  for (const part of readInParts(file)) hash.update(part)
  return hash.digest('hex')
}

/**
 * Temporary files of an open SQLite database. They are useless beside a copy, and would
 * damage another database.
 */
const SQLITE_SIDE_FILE = /-(wal|shm)$/

/**
 * Copies a folder with its content over another one, and stops at the first error. Modification times are
 * kept, because backups are sorted by them.
 */
export function copyDirectorySync(source: string, destination: string): void {
  if (!existsSync(source)) return
  createFolder(destination)
  for (const name of readdirSync(source)) {
    const from = join(source, name)
    const to = join(destination, name)
    const entry = statSync(from)
    if (entry.isDirectory()) copyDirectorySync(from, to)
    else if (SQLITE_SIDE_FILE.test(name)) continue
    else copyFile(from, to)
    retryWhileLocked(() => utimesSync(to, entry.atime, entry.mtime))
  }
}
