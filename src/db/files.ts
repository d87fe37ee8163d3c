import { createHash } from 'node:crypto'
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

/** Replaces a file in one step: whatever happens on the way, the old content or the new one stands there whole. */
export function writeFileAtomic(file: string, text: string, mode = 0o666): void {
  const draft = `${file}.new`
  try {
    writeFileSync(draft, text, { flush: true, mode })
    renameSync(draft, file)
  } catch (error) {
    rmSync(draft, { force: true })
    throw error
  }
}

/** Makes a folder that is missing and writes a file into it, which is removed again. What fails is raised. */
export function tryWriting(folder: string, probe: string, content: string): void {
  const file = join(folder, probe + Date.now())
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, content)
  rmSync(file)
}

/** What is known about a file or folder; nothing where it is missing or cannot be read. */
export function statOf(path: string): Stats | undefined {
  try {
    return statSync(path)
  } catch {
    return undefined
  }
}

const CHUNK_BYTES = 4 * 1024 * 1024

/** The SHA-256 of a file of any size, or nothing where there is none. */
export function computeFileHash(file: string): string | undefined {
  if (!existsSync(file)) return undefined
  const hash = createHash('sha256')
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES)
  const source = openSync(file, 'r')
  try {
    for (let length = readSync(source, chunk); length > 0; length = readSync(source, chunk))
      hash.update(chunk.subarray(0, length))
  } finally {
    closeSync(source)
  }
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
    else copyFileSync(from, to)
    utimesSync(to, entry.atime, entry.mtime)
  }
}
