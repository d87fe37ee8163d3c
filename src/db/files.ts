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
import { isolated } from '../../core/text.ts'

/**
 * The errors by which Windows tells that another program has a file open. The database engine has words of its own for
 * it: it opens such a file for reading only, if at all.
 */
const HELD = ['EPERM', 'EACCES', 'EBUSY', 'SQLITE_CANTOPEN', 'SQLITE_READONLY']
const PATIENCE_MS = 10_000
const PAUSE_MS = 50

/**
 * Opens, moves or removes files. On Windows a virus scanner, the search index or OneDrive holds whatever is new for a
 * moment, so there it is tried again. Elsewhere the same errors say that it is forbidden, and nobody has to wait.
 */
export function patiently<T>(work: () => T, patienceMs = PATIENCE_MS): T {
  for (const end = Date.now() + patienceMs; ; pauseBriefly()) {
    try {
      return work()
    } catch (error) {
      const isHeld =
        process.platform === 'win32' && HELD.includes((error as NodeJS.ErrnoException).code ?? '')
      if (!isHeld || Date.now() >= end) throw error
    }
  }
}

export function pauseBriefly(): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
}

/** Replaces a file in one step: whatever happens on the way, the old content or the new one stands there whole. */
export function writeFileAtomic(file: string, text: string, mode = 0o666): void {
  const draft = `${file}.new`
  try {
    writeFileSync(draft, text, { flush: true, mode })
    patiently(() => renameSync(draft, file))
  } catch (error) {
    patiently(() => rmSync(draft, { force: true }))
    throw error
  }
}

/** Makes a folder that is missing and writes a file into it, which is removed again. What fails is raised. */
export function tryWriting(folder: string, probe: string, content: string): void {
  const file = join(folder, probe + Date.now())
  mkdirSync(folder, { recursive: true })
  try {
    writeFileSync(file, content)
  } finally {
    // A full disk still takes the name of the file.
    patiently(() => rmSync(file, { force: true }))
  }
}

/** What is known about a file or folder; nothing where it is missing or cannot be read. */
export function statOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

/** Whether two paths lead to one file that exists, be it by another name of the file. */
export function isSameFile(one: string, other: string): boolean {
  const [first, second] = [numberOf(one), numberOf(other)]
  if (!first || !second) return false
  // Some drives give no numbers: there every file has 0.
  return first.ino === 0n
    ? identityOf(resolve(one)) === identityOf(resolve(other))
    : first.ino === second.ino && first.dev === second.dev
}

/** The numbers of Windows are too long for an ordinary one, in which two files could pass for the same. */
function numberOf(file: string): { ino: bigint; dev: bigint } | undefined {
  try {
    return statSync(file, { bigint: true })
  } catch {
    return undefined
  }
}

/** Why the disk or the database engine has refused something, in words for whoever can do something about it. */
export function reasonOf(error: unknown): string {
  const { code = '', message, path } = error as NodeJS.ErrnoException
  if (code === 'ENOSPC' || code === 'SQLITE_FULL')
    return 'لا توجد مساحة كافية على القرص، يرجى إخلاء مساحة ثم إعادة المحاولة'
  if (process.platform !== 'win32' || !HELD.includes(code)) return message
  const file = path ? `الملف ${isolated(path)}` : 'أحد الملفات'
  return `${file} مفتوح في برنامج آخر أو محمي من الكتابة، يرجى إغلاق ذلك البرنامج ثم إعادة المحاولة`
}

/** What surrounds a path that was copied from a window of Windows, and cannot be seen. */
const INVISIBLE = /^[\s\u200e\u200f\u202a-\u202e\u2066-\u2069]+|[\s\u200e\u200f\u202a-\u202e\u2066-\u2069]+$/g

/**
 * The path that somebody means. Windows leaves out dots and blanks at the end of names ("Nile Trading Co."): Node would
 * keep them, and the database engine not find the file. Its "Copy as path" puts quotes around, and the properties of a
 * folder a mark of direction in front.
 */
export function meantPath(typed: string): string {
  if (process.platform !== 'win32') return typed
  const path = typed.replace(INVISIBLE, '').replace(/^"(.*)"$/, '$1')
  return path.replace(/(?<=[^\\/. ])[. ]+(?=[\\/]|$)/g, '')
}

/** The path by which the system itself knows a file or folder. Windows knows none on some drives, such as RAM disks. */
export function truePathOf(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/** One spelling for all names of a file or folder, also of one that is yet to be made. The path is a full one. */
export function identityOf(path: string): string {
  const parent = dirname(path)
  if (existsSync(path)) return truePathOf(path).toLowerCase()
  return parent === path ? path : join(identityOf(parent), basename(path).toLowerCase())
}

/** Whether a folder lies on another computer, be it by a letter of a drive: Windows names its true place. */
export const isOnNetwork = (folder: string): boolean => identityOf(resolve(folder)).startsWith('\\\\')

/**
 * Both 3 and 4 divide it, so that each part of a file can be written as Base64, or read from it, by itself. Larger parts
 * leave the processor's cache and take several times as long.
 */
const PART_BYTES = 192 * 1024

/**
 * A file of any size, or the stretch of it between two places, in parts that are full but for the last. A part holds
 * good until the next one is asked for.
 */
export function* partsOf(file: string, { from = 0, to = Infinity } = {}): Generator<Buffer> {
  const source = patiently(() => openSync(file, 'r'))
  try {
    const part = Buffer.allocUnsafe(PART_BYTES)
    for (let position = from; position < to; ) {
      const length = fill(part.subarray(0, Math.min(PART_BYTES, to - position)), source, position)
      if (length > 0) yield part.subarray(0, length)
      if (length < PART_BYTES) return
      position += length
    }
  } finally {
    closeSync(source)
  }
}

/** A drive may give less at once than is there. */
function fill(part: Buffer, source: number, position: number): number {
  let length = 0
  for (let read = -1; read !== 0 && length < part.length; length += read)
    read = readSync(source, part, length, part.length - length, position + length)
  return length
}

/** Writes a file of any size. */
export function writeInParts(file: string, parts: Iterable<string | Buffer>): void {
  const target = openSync(file, 'w')
  try {
    for (const part of parts) writeFileSync(target, part)
  } finally {
    closeSync(target)
  }
}

/** Makes sure that a file which has been written would outlast a power cut. */
export function flushFile(file: string): void {
  const target = patiently(() => openSync(file, 'r+'))
  try {
    fsyncSync(target)
  } finally {
    closeSync(target)
  }
}

/** The SHA-256 of a file of any size, or nothing where there is none. */
export function computeFileHash(file: string): string | undefined {
  if (!existsSync(file)) return undefined
  const hash = createHash('sha256')
  for (const part of partsOf(file)) hash.update(part)
  return hash.digest('hex')
}

/** What SQLite keeps beside an open database. It means nothing to a copy, and would damage another file. */
const COMPANION = /-(wal|shm)$/

/**
 * Copies a folder with all that is in it over another one. Everything keeps its time, which is what backups are
 * listed by. The first file that cannot be copied ends it.
 */
export function copyDirectorySync(source: string, destination: string): void {
  if (!existsSync(source)) return
  mkdirSync(destination, { recursive: true })
  for (const name of readdirSync(source)) {
    const [from, to] = [join(source, name), join(destination, name)]
    const entry = statSync(from)
    if (entry.isDirectory()) copyDirectorySync(from, to)
    else if (COMPANION.test(name)) continue
    else patiently(() => copyFileSync(from, to))
    patiently(() => utimesSync(to, entry.atime, entry.mtime))
  }
}
