import { closeSync, openSync, readSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { statOf } from './files.ts'

/** A backup as it lies on the disk: a package, or a database as it stands. */
export interface BackupFile {
  path: string
  name: string
  sizeBytes: number
  mtimeMs: number
  /** When the books in it were packed. */
  packedMs: number
}

/** Where the backups of a database are written. */
export const backupsOf = (database: string): string => join(dirname(database), 'backups')

const MINUTE_MS = 60_000

export function backupFileAt(path: string): BackupFile | undefined {
  const file = statOf(path)
  if (!file?.isFile()) return undefined
  const { size, mtimeMs, nlink } = file
  // A file with a second name may be a database in use, which would lose its locks if it were opened past the engine.
  const told = nlink > 1 ? undefined : packageTime(path, `${size} ${mtimeMs}`)
  // What has not come yet was noted by a clock that was wrong.
  const packedMs = told && isPast(told) ? told : mtimeMs
  return { path, name: basename(path), sizeBytes: size, mtimeMs, packedMs }
}

const isPast = (time: number): boolean => time < Date.now() + MINUTE_MS

type Packed = Pick<BackupFile, 'packedMs' | 'mtimeMs'>

/**
 * The backup with the latest books comes first. Neither its name nor its place says so, nor when it came to its folder: moving
 * the data makes new files of them all.
 */
export const latestBooksFirst = (a: Packed, b: Packed): number =>
  believed(b) - believed(a) || b.mtimeMs - a.mtimeMs

const believed = ({ packedMs }: Packed): number => (isPast(packedMs) ? packedMs : 0)

/** A package says at its beginning when it was made. Quotes in a text have a backslash before them, so none passes for it. */
const TIME = /"timestamp": *"([^"]+)"/
const BEGINNING_BYTES = 512

/** What each file says, by its state: workstations ask for the latest backup all day long. */
const known = new Map<string, { state: string; time: number }>()

function packageTime(path: string, state: string): number {
  const before = known.get(path)
  if (before?.state === state) return before.time
  const beginning = beginningOf(path)
  const [, said = ''] = TIME.exec(beginning) ?? []
  const time = Date.parse(said) || 0
  // Another program may hold the file for a moment.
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
