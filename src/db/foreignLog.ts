/**
 * After a power cut, SQLite applies the log that lies beside a database. If a user has put another copy in its place, such
 * as yesterday's or a newer one from another computer, the log would damage it. So the first write after each checkpoint
 * increases a number in the first page, `user_version`. The log then contains this page. The database that it continues has
 * one of the numbers in the log, or the one before them.
 */
import { closeSync, existsSync, openSync, readSync, renameSync, rmSync } from 'node:fs'
import { isMainThread } from 'node:worker_threads'
import { nativePathOf } from './files.ts'

const DATABASE_MARK = 'SQLite format 3\0'
const USER_VERSION_OFFSET = 60
const LOG_HEADER_BYTES = 32
const FRAME_HEADER_BYTES = 24

/**
 * The files that this process has opened. On Linux, reading one again here would end SQLite's locks on it. Other threads
 * open files later than the main one.
 */
const opened = new Set<string>()

/** Renames the log if it belongs to another state of the database than the one that lies beside it. */
export function setAsideForeignLog(file: string): void {
  if (!isMainThread || !existsSync(file) || opened.has(nativePathOf(file))) return
  const log = `${file}-wal`
  if (existsSync(log)) renameIfForeign(log, file)
  // Not earlier: if another program has locked the log for a moment, the next attempt has to rename it.
  opened.add(nativePathOf(file))
}

function renameIfForeign(log: string, file: string): void {
  // Another program may be writing meanwhile, and numbers only grow. So the database is read before and after the log.
  const before = read(file, numberInDatabase)
  const numbers = read(log, numbersInLog)
  const after = read(file, numberInDatabase)
  const isOlder = after < (numbers[0] ?? Number.NaN) - 1
  const isNewer = before > (numbers.at(-1) ?? Number.NaN)
  if (!isOlder && !isNewer) return
  // In the same folder, because the backups can lie on another drive, to which no file can be renamed.
  const kept = `${file}-foreign-log-${Date.now()}`
  renameSync(log, kept)
  console.warn(`[Database] The log of another file lay beside "${file}". It is now "${kept}".`)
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

/** `NaN` if the first page is damaged. The log can then hold its only sound copy, so it must stay. */
function numberInDatabase(bytes: Reader): number {
  const header = bytes(0, USER_VERSION_OFFSET + 4)
  const isSound = header?.toString('latin1', 0, DATABASE_MARK.length) === DATABASE_MARK
  return isSound ? header.readInt32BE(USER_VERSION_OFFSET) : Number.NaN
}

/** The numbers in all copies of the first page. Empty if there are none, or if SQLite begins the log anew meanwhile. */
function numbersInLog(bytes: Reader): number[] {
  const numbers: number[] = []
  const header = bytes(0, LOG_HEADER_BYTES)
  const frameBytes = FRAME_HEADER_BYTES + (header?.readUInt32BE(8) ?? 0)
  let previous = header
  for (let offset = LOG_HEADER_BYTES; header && previous; offset += frameBytes) {
    const frameHeader = bytes(offset, FRAME_HEADER_BYTES)
    // Frames with other random numbers are left from before SQLite began the log anew.
    if (!frameHeader?.subarray(8, 16).equals(header.subarray(16, 24))) break
    if (frameHeader.readUInt32BE() === 1) {
      const frame = bytes(offset, frameBytes)
      // SQLite applies nothing from here on either.
      if (!frame || !isComplete(frame, previous)) break
      numbers.push(frame.readInt32BE(FRAME_HEADER_BYTES + USER_VERSION_OFFSET))
    }
    previous = frameHeader
  }
  return header && bytes(0, LOG_HEADER_BYTES)?.equals(header) ? numbers : []
}

/**
 * Whether a frame has the checksum that its header names. If the program was killed or the power cut while SQLite wrote the
 * frame, an older page can still follow the header. The checksum continues the one in the last 8 bytes of the previous
 * header.
 */
function isComplete(frame: Buffer, previousHeader: Buffer): boolean {
  let first = previousHeader.readUInt32BE(previousHeader.length - 8)
  let second = previousHeader.readUInt32BE(previousHeader.length - 4)
  for (const part of [frame.subarray(0, 8), frame.subarray(FRAME_HEADER_BYTES)])
    for (let at = 0; at < part.length; at += 8) {
      first = (first + part.readUInt32LE(at) + second) >>> 0
      second = (second + part.readUInt32LE(at + 4) + first) >>> 0
    }
  return frame.readUInt32BE(16) === first && frame.readUInt32BE(20) === second
}
