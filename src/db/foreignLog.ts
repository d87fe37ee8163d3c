/**
 * After a power cut, SQLite applies the log that lies beside a database. If a user has put yesterday's file in its place,
 * the log belongs to another one and would damage it. So the first write after each checkpoint increases a number in the
 * first page, `user_version`. The log then contains this page, and the database that it continues has the same number or
 * the one before.
 */
import { closeSync, existsSync, mkdirSync, openSync, readSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { isMainThread } from 'node:worker_threads'
import { backupsOf } from './backupFiles.ts'
import { nativePathOf } from './files.ts'

const USER_VERSION_OFFSET = 60
const LOG_HEADER_BYTES = 32
const FRAME_HEADER_BYTES = 24

/**
 * The files that this process has opened. On Linux, reading one again here would end SQLite's locks on it. Other threads
 * open files later than the main one.
 */
const opened = new Set<string>()

/** Moves the log to the backups if it belongs to a later state of the database than the one that lies beside it. */
export function setAsideForeignLog(file: string): void {
  const log = `${file}-wal`
  if (!isMainThread || !existsSync(file) || opened.has(nativePathOf(file))) return
  opened.add(nativePathOf(file))
  if (!existsSync(log)) return
  const logNumber = read(log, numberInLog)
  const number = read(file, (bytes) => bytes(USER_VERSION_OFFSET, 4)?.readInt32BE())
  if (logNumber === undefined || number === undefined || number >= logNumber - 1) return
  const kept = join(backupsOf(file), `qorvelium_foreign_log_${Date.now()}.wal`)
  console.warn(`[Database] The log of another file lies beside "${file}". It is now "${kept}".`)
  mkdirSync(backupsOf(file), { recursive: true })
  renameSync(log, kept)
  rmSync(`${file}-shm`, { force: true })
}

/** Reads bytes at an offset. Undefined if the file ends before. */
type Reader = (offset: number, length: number) => Buffer | undefined

function read<T>(file: string, find: (bytes: Reader) => T): T {
  const descriptor = openSync(file, 'r')
  try {
    return find((offset, length) => {
      const bytes = Buffer.alloc(length)
      return readSync(descriptor, bytes, 0, length, offset) === length ? bytes : undefined
    })
  } finally {
    closeSync(descriptor)
  }
}

/** The number in the first copy of the first page. Undefined if the log is empty or lacks that page. */
function numberInLog(bytes: Reader): number | undefined {
  const header = bytes(0, LOG_HEADER_BYTES)
  const pageBytes = header?.readUInt32BE(8) ?? 0
  for (let offset = LOG_HEADER_BYTES; header; offset += FRAME_HEADER_BYTES + pageBytes) {
    const frame = bytes(offset, FRAME_HEADER_BYTES)
    // Frames with other random numbers are left from before SQLite began the log anew.
    if (!frame?.subarray(8, 16).equals(header.subarray(16, 24))) return undefined
    const isFirstPage = frame.readUInt32BE() === 1
    if (isFirstPage) return bytes(offset + FRAME_HEADER_BYTES + USER_VERSION_OFFSET, 4)?.readInt32BE()
  }
  return undefined
}
