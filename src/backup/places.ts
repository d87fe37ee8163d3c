import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { backupsOf } from '../db/backupFiles.ts'
import { CENTRAL_DB_PATH } from '../db/central.ts'
import { DEFAULT_DB_DIR, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { isSameFile, meantPath, patiently, statOf } from '../db/files.ts'
import { isOpenElsewhere } from '../db/otherPrograms.ts'
import { backupFolders } from '../db/storageReport.ts'

/** Where packages and safety copies go. */
export function getDefaultBackupDir(live = db.getActivePath()): string {
  const folder = backupsOf(live)
  try {
    mkdirSync(folder, { recursive: true })
  } catch {
    // Whoever writes there learns of it.
  }
  return folder
}

/** The backup that is meant. A browser tells no more than the name of a file: it is then looked for among the backups. */
export function backupNamed(typed: string, live = db.getActivePath()): string {
  const named = meantPath(typed)
  if (!named || basename(named) !== named) return named
  const places = backupFolders(live).map((folder) => join(folder, named))
  return places.find((file) => statOf(file)?.isFile()) ?? named
}

export const attachmentsDir = (live: string): string => join(dirname(live), 'attachments')

export const PACKAGE = '.qvlt'

export const generateSuggestedFilename = (): string =>
  `QORVELIUM_Backup_${localTime(new Date(), 'second')}${PACKAGE}`

/** The server's local time, as names of files can hold it. */
export function localTime(time: Date, until: 'minute' | 'second'): string {
  const fields = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes(), time.getSeconds()]
  const [month, day, hour, minute, second] = fields.map((field) => String(field).padStart(2, '0'))
  const seconds = until === 'second' ? `-${second}` : ''
  return `${time.getFullYear()}-${month}-${day}_${hour}-${minute}${seconds}`
}

/** A name that nobody else on this machine uses now. */
const uniqueName = (prefix: string): string => `${prefix}_${Date.now()}_${randomBytes(4).toString('hex')}`

/** Gives some work a file for a database that nobody needs afterwards, where no other server clears up. */
export function withTemporaryDatabase<T>(purpose: 'snapshot' | 'verify', work: (file: string) => T): T {
  const folder = join(DEFAULT_DB_DIR, uniqueName(`qorvelium_${purpose}`))
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    return work(join(folder, 'copy.db'))
  } finally {
    removeIfPossible(folder)
  }
}

const STAGING = 'qorvelium_restore_staging'

/** A folder from which files can be moved to their places beside the database in one step. */
export function makeStagingFolder(live: string): string {
  const folder = join(dirname(live), uniqueName(STAGING))
  mkdirSync(folder, { mode: 0o700 })
  return folder
}

export function removeIfPossible(path: string): boolean {
  try {
    patiently(() => rmSync(path, { recursive: true, force: true }))
    return true
  } catch (error) {
    console.warn(`[Backup] "${path}" not removed:`, (error as Error).message)
    return false
  }
}

/** The name under which a package is written until it is whole. No list of backups takes it for one. */
export const draftOf = (file: string): string => `${file}.part`

/**
 * Removes what a server has left behind that was killed during a backup or a restore. To be called before the database is
 * opened: where another program has it open, that may be at work on them.
 */
export function clearLeftovers(live = db.getActivePath()): void {
  if (isOpenElsewhere(live)) return
  const backups = getDefaultBackupDir(live)
  const leftovers = [
    ...filesOf(dirname(live), (name) => name.startsWith(STAGING)),
    ...filesOf(backups, (name) => name.endsWith(draftOf(PACKAGE))),
    // A safety copy that is still the live file itself has not become one.
    ...filesOf(backups, (name) => name.endsWith('.bak')).filter((file) => isSameFile(file, live)),
    ...filesOf(DEFAULT_DB_DIR, (name) => /^qorvelium_(snapshot|verify)_/.test(name)),
  ]
  leftovers.forEach(removeIfPossible)
}

function filesOf(folder: string, isMeant: (name: string) => boolean): string[] {
  return existsSync(folder)
    ? readdirSync(folder)
        .filter(isMeant)
        .map((name) => join(folder, name))
    : []
}

/**
 * Whether a file is a database that this server works with. Nothing but the database engine may open those: closing
 * them would take away the locks by which other programs see that they are in use.
 */
export const isInUse = (file: string, live: string): boolean =>
  [live, DEFAULT_DB_PATH, CENTRAL_DB_PATH].some((open) => isSameFile(file, open))
