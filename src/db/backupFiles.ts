/** Determines where backups are written and which one is the latest. No other module decides this. */
import { closeSync, openSync, readSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { statOf } from './files.ts'

/** A backup on disk: a package or a plain database file. */
export interface BackupFile {
  path: string
  name: string
  sizeBytes: number
  mtimeMs: number
  /** When the backup was made, which may be before the file was written here. */
  packedMs: number
}

/** The folder into which backups of a database are written. */
export const backupFolderOf = (database: string): string => join(dirname(database), 'backups')

const MINUTE_MS = 60_000

export function backupFileAt(path: string): BackupFile | undefined {
  const file = statOf(path)
  if (!file?.isFile()) return undefined
  const { size, mtimeMs, nlink } = file
  // A file with several hard links may be a database in use. Opening it outside SQLite would
  // drop SQLite's file locks.
  const statedMs = nlink > 1 ? undefined : packageTime(path, `${size} ${mtimeMs}`)
  // A time in the future comes from a wrong clock, so the file's own time is used.
  const packedMs = statedMs && isPast(statedMs) ? statedMs : mtimeMs
  return { path, name: basename(path), sizeBytes: size, mtimeMs, packedMs }
}

const isPast = (time: number): boolean => time < Date.now() + MINUTE_MS

type Packed = Pick<BackupFile, 'packedMs' | 'mtimeMs'>

/**
 * Sorts by the time at which the books were packed, the latest first. File names and modification times are
 * no guide, because moving the data folder rewrites all backups.
 */
export const latestBooksFirst = (a: Packed, b: Packed): number =>
  credibleTime(b) - credibleTime(a) || b.mtimeMs - a.mtimeMs

const credibleTime = ({ packedMs }: Packed): number => (isPast(packedMs) ? packedMs : 0)

/**
 * A package states near its start when it was made. Quotes inside its texts are
 * escaped, so no text can match.
 */
const TIMESTAMP_FIELD = /"timestamp": *"([^"]+)"/
const BEGINNING_BYTES = 512

/**
 * Times read from packages, by path. `state` is the size and modification time for which the entry holds.
 * They are cached because workstations ask for the latest backup all day.
 */
const known = new Map<string, { state: string; time: number }>()

function packageTime(path: string, state: string): number {
  const before = known.get(path)
  if (before?.state === state) return before.time
  const beginning = beginningOf(path)
  const [, timestamp = ''] = TIMESTAMP_FIELD.exec(beginning) ?? []
  const time = Date.parse(timestamp) || 0
  // An empty result means that another program has the file locked, so the next call tries again.
  if (beginning) known.set(path, { state, time })
  return time
}

function beginningOf(path: string): string {
  try {
    const source = openSync(path, 'r')
    try {
      const beginning = Buffer.alloc(BEGINNING_BYTES)
      return beginning.toString('latin1', 0, readSync(source, beginning))
    } finally {
      closeSync(source)
    }
  } catch {
    return ''
  }
}
