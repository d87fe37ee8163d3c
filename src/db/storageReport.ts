import { existsSync, readdirSync, statfsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { type BackupFile, backupFileAt, backupFolderOf, latestBooksFirst } from './backupFiles.ts'
import { formatMegabytes } from './databaseMetrics.ts'
import { DATA_FOLDERS } from './dataFolder.ts'
import { companyDbFile, companyDbPath, dataConfigService, type Relocation } from './dataLocation.ts'
import { statOf } from './files.ts'
import { appPaths } from './paths.ts'

export interface StorageDetails {
  dataPath: string
  configPath: string
  isConfigured: boolean
  diskSpace: DiskSpace | null
  database: {
    path: string
    exists: boolean
    connected: boolean
    integrityStatus: string
    engine: string
    journalMode: string
    sizeBytes: number
    sizeFormatted: string
    lastModified: string | null
  }
  server: { status: string; host: string; port: string | number; uptimeSeconds: number; mode: string }
  backup: {
    /** The folder into which backups are written. */
    folder: string
    lastBackup: BackupEntry | null
    totalBackups: number
    backupsList: BackupEntry[]
  }
  subdirectories: Record<(typeof DATA_FOLDERS)[number], { path: string; exists: boolean; filesCount: number }>
  lastMigration: Relocation | null
}

export interface DiskSpace {
  totalBytes: number
  freeBytes: number
  usedBytes: number
  totalGB: string
  freeGB: string
  usedGB: string
  percentFree: number
}

export interface BackupEntry {
  fileName: string
  filePath: string
  sizeBytes: number
  sizeFormatted: string
  /** When the backup was made. */
  createdAt: string
  mtimeMs: number
}

const MAX_LISTED_BACKUPS = 50

/** The database that the server has open, with the result of its integrity check. */
interface OpenDatabase {
  path: string
  integrityStatus: string
}

/**
 * Reports where the company's data lies and in what state. Without `open`, the report covers the database
 * file in the data folder.
 */
export function getStorageDetails(open?: OpenDatabase): StorageDetails {
  const dataPath = dataConfigService.getDataPath()
  const { configFile } = appPaths()
  const { isConfigured = false, lastMigration = null } = dataConfigService.config
  const database = databaseFacts(open ?? { path: expectedDatabasePath(dataPath), integrityStatus: 'ok' })
  const backups = findBackups(backupFolders(database.path))
  return {
    dataPath,
    configPath: configFile,
    isConfigured,
    diskSpace: diskSpaceOf(dataPath),
    database,
    server: {
      status: 'online',
      host: '127.0.0.1',
      port: process.env.PORT || 3000,
      uptimeSeconds: Math.floor(process.uptime()),
      mode: 'Local HTTP / IPC Engine',
    },
    backup: {
      folder: backupFolderOf(database.path),
      lastBackup: backups[0] ?? null,
      totalBackups: backups.length,
      backupsList: backups.slice(0, MAX_LISTED_BACKUPS),
    },
    subdirectories: Object.fromEntries(
      DATA_FOLDERS.map((name) => [name, folderFacts(join(dataPath, name))]),
    ) as StorageDetails['subdirectories'],
    lastMigration,
  }
}

function expectedDatabasePath(dataPath: string): string {
  const { platformDb } = appPaths()
  return companyDbFile(dataPath) ?? (existsSync(platformDb) ? platformDb : companyDbPath(dataPath))
}

function databaseFacts({ path, integrityStatus }: OpenDatabase): StorageDetails['database'] {
  const file = statOf(path)
  const exists = file !== undefined
  return {
    path,
    exists,
    connected: exists,
    integrityStatus,
    engine: 'SQLite (better-sqlite3, synchronous)',
    journalMode: 'WAL (Write-Ahead Logging)',
    sizeBytes: file?.size ?? 0,
    sizeFormatted: formatMegabytes(file?.size ?? 0),
    lastModified: file?.mtime.toISOString() ?? null,
  }
}

export function diskSpaceOf(folder: string): DiskSpace | null {
  try {
    const { blocks, bavail, bsize } = statfsSync(folder)
    const totalBytes = blocks * bsize
    const freeBytes = bavail * bsize
    const usedBytes = totalBytes - freeBytes
    const gigabytes = (bytes: number) => (bytes / 1024 ** 3).toFixed(1)
    return {
      totalBytes,
      freeBytes,
      usedBytes,
      totalGB: gigabytes(totalBytes),
      freeGB: gigabytes(freeBytes),
      usedGB: gigabytes(usedBytes),
      percentFree: totalBytes === 0 ? 100 : Math.round((freeBytes / totalBytes) * 100),
    }
  } catch {
    return null
  }
}

/** The names in a folder. Empty if the folder is missing or cannot be read. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

const folderFacts = (path: string) => ({ path, exists: existsSync(path), filesCount: namesIn(path).length })

/**
 * The folders searched for backups of a database. Backups are written beside the database, which may lie
 * outside the data folder.
 */
export function backupFolders(database: string): string[] {
  const folders = [dataConfigService.getDataPath(), appPaths().dataDir, dirname(database)]
  return [...new Set(folders.map((folder) => resolve(folder, 'backups')))]
}

function findBackups(folders: readonly string[]): BackupEntry[] {
  return folders
    .flatMap((folder) => namesIn(folder).map((name) => join(folder, name)))
    .flatMap((path) => backupAt(path) ?? [])
    .sort(latestBooksFirst)
    .map(({ path, name, sizeBytes, mtimeMs, packedMs }) => ({
      fileName: name,
      filePath: path,
      sizeBytes,
      sizeFormatted: formatMegabytes(sizeBytes),
      createdAt: new Date(packedMs).toISOString(),
      mtimeMs,
    }))
}

/** A backup is a single file, or a folder that contains one and gives the backup its name. */
function backupAt(path: string): BackupFile | undefined {
  const files = statOf(path)?.isDirectory() ? namesIn(path).map((name) => join(path, name)) : [path]
  const [backup] = files
    .filter((file) => /\.(bak|qvlt)$/.test(file))
    .flatMap((file) => backupFileAt(file) ?? [])
  return backup && { ...backup, path, name: basename(path) }
}
