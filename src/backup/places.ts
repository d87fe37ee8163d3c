/** The folders and names of backups and of the temporary files that creating and restoring them needs. */
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { backupFolderOf } from '../db/backupFiles.ts'
import { CENTRAL_DB_PATH } from '../db/central.ts'
import { DEFAULT_DB_DIR, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { isSameFile, normalizeTypedPath, retryWhileLocked, statOf } from '../db/files.ts'
import { isOpenElsewhere } from '../db/otherPrograms.ts'
import { backupFolders } from '../db/storageReport.ts'

/** The folder for packages and safety copies. It is created if it is missing. */
export function getDefaultBackupDir(live = db.getActivePath()): string {
  const folder = backupFolderOf(live)
  try {
    mkdirSync(folder, { recursive: true })
  } catch {
    // The attempt to write there reports the error.
  }
  return folder
}

/**
 * Resolves the path of a backup that a user has typed or chosen. A browser sends only the name of a chosen
 * file, which is then looked up in the backup folders.
 */
export function backupNamed(typed: string, live = db.getActivePath()): string {
  const named = normalizeTypedPath(typed)
  if (!named || basename(named) !== named) return named
  const places = backupFolders(live).map((folder) => join(folder, named))
  return places.find((file) => statOf(file)?.isFile()) ?? named
}

export const attachmentsDir = (live: string): string => join(dirname(live), 'attachments')

export const PACKAGE_EXTENSION = '.qvlt'

/** The names of backups made before an update begin with this, followed by the version of the data. */
export const BEFORE_UPDATE = 'QORVELIUM_BeforeUpdate_v'

export const generateSuggestedFilename = (): string =>
  `QORVELIUM_Backup_${localTime(new Date(), 'second')}${PACKAGE_EXTENSION}`

/** A file for a backup that replaces no earlier one, even if both are made in the same second. */
export function freeBackupFile(folder: string): string {
  const name = generateSuggestedFilename().slice(0, -PACKAGE_EXTENSION.length)
  const fileOf = (count: number) => join(folder, `${name}${count > 1 ? `_${count}` : ''}${PACKAGE_EXTENSION}`)
  let count = 1
  while (existsSync(fileOf(count))) count++
  return fileOf(count)
}

/** The server's local time in a form that is valid in file names. */
export function localTime(time: Date, until: 'minute' | 'second'): string {
  const fields = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes(), time.getSeconds()]
  const [month, day, hour, minute, second] = fields.map((field) => String(field).padStart(2, '0'))
  const seconds = until === 'second' ? `-${second}` : ''
  return `${time.getFullYear()}-${month}-${day}_${hour}-${minute}${seconds}`
}

const uniqueName = (prefix: string): string => `${prefix}_${Date.now()}_${randomBytes(4).toString('hex')}`

/**
 * Runs `work` with the path of a temporary file, and deletes it afterwards. It lies in a folder that no
 * other server cleans up.
 */
export function withTemporaryFile<T>(purpose: 'snapshot' | 'verify', work: (file: string) => T): T {
  const folder = join(DEFAULT_DB_DIR, uniqueName(`qorvelium_${purpose}`))
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    return work(join(folder, 'copy.db'))
  } finally {
    removeIfPossible(folder)
  }
}

const STAGING = 'qorvelium_restore_staging'

/**
 * Creates a folder beside the live database, from which files can be moved to their places without copying.
 */
export function makeStagingFolder(live: string): string {
  const folder = join(dirname(live), uniqueName(STAGING))
  mkdirSync(folder, { mode: 0o700 })
  return folder
}

/** The files of a backup in a staging folder that replace the live ones. The attachments are written last. */
export const stagedFiles = (folder: string) => ({
  database: join(folder, 'qorvelium.db'),
  attachments: join(folder, 'attachments'),
})

/** Moves restored attachments beside the live database. */
export function placeAttachments(staged: string, live: string): void {
  const target = attachmentsDir(live)
  for (const name of readdirSync(staged)) {
    try {
      mkdirSync(target, { recursive: true })
      retryWhileLocked(() => renameSync(join(staged, name), join(target, name)))
    } catch (error) {
      console.warn(`[BackupManager] Attachment "${name}" not restored:`, (error as Error).message)
    }
  }
}

export function removeIfPossible(path: string): boolean {
  try {
    retryWhileLocked(() => rmSync(path, { recursive: true, force: true }))
    return true
  } catch (error) {
    console.warn(`[Backup] "${path}" not removed:`, (error as Error).message)
    return false
  }
}

/** The name of a package while it is being written. Lists of backups ignore it. */
export const partFileOf = (file: string): string => `${file}.part`

/**
 * Deletes the temporary files of a server that was killed during a backup or a restore. If the restored database had
 * already replaced the live one, its attachments follow now. Must run before the database is opened: if it is open
 * already, another program may be using these files.
 */
export function clearLeftovers(live = db.getActivePath()): void {
  if (isOpenElsewhere(live)) return
  const backups = getDefaultBackupDir(live)
  const stagingFolders = filesOf(dirname(live), (name) => name.startsWith(STAGING))
  for (const { database, attachments } of stagingFolders.map(stagedFiles))
    if (existsSync(attachments) && !existsSync(database)) placeAttachments(attachments, live)
  const leftovers = [
    ...stagingFolders,
    ...filesOf(backups, (name) => name.endsWith(partFileOf(PACKAGE_EXTENSION))),
    // A safety copy that is still a hard link to the live file belongs to an interrupted restore.
    ...filesOf(backups, (name) => name.endsWith('.bak')).filter((file) => isSameFile(file, live)),
    ...filesOf(DEFAULT_DB_DIR, (name) => /^qorvelium_(snapshot|verify)_/.test(name)),
  ]
  leftovers.forEach(removeIfPossible)
}

function filesOf(folder: string, matches: (name: string) => boolean): string[] {
  return existsSync(folder)
    ? readdirSync(folder)
        .filter(matches)
        .map((name) => join(folder, name))
    : []
}

/**
 * Whether the file is a database of this server. Only the database engine may open such a file: closing it
 * would release the locks by which other programs see that it is in use.
 */
export const isInUse = (file: string, live: string): boolean =>
  [live, DEFAULT_DB_PATH, CENTRAL_DB_PATH].some((open) => isSameFile(file, open))
