import { existsSync, readdirSync, statfsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { type BackupFile, backupFileAt, backupsOf, latestBooksFirst } from './backupFiles.ts'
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
    /** Where they are written. */
    folder: string
    lastBackup: BackupEntry | null
    totalBackups: number
    backupsList: BackupEntry[]
  }
  subdirectories: Record<(typeof DATA_FOLDERS)[number], { path: string; exists: boolean; filesCount: number }>
  lastMigration: Relocation | null
}

/** The disk or share that holds the data. */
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
  /** When the books in it were packed. */
  createdAt: string
  mtimeMs: number
}

const LISTED_BACKUPS = 50

/** The database that the server works with, and what its check has found. */
interface OpenDatabase {
  path: string
  integrityStatus: string
}

/**
 * Where the company's data lies and how it is. Without an open database the report is about the file that the folder
 * holds.
 */
export function getStorageDetails(open?: OpenDatabase): StorageDetails {
  const dataPath = dataConfigService.getDataPath()
  const { configFile } = appPaths()
  const { isConfigured = false, lastMigration = null } = dataConfigService.config
  const database = databaseFacts(open ?? { path: fileToExpect(dataPath), integrityStatus: 'ok' })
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
      folder: backupsOf(database.path),
      lastBackup: backups[0] ?? null,
      totalBackups: backups.length,
      backupsList: backups.slice(0, LISTED_BACKUPS),
    },
    subdirectories: Object.fromEntries(
      DATA_FOLDERS.map((name) => [name, folderFacts(join(dataPath, name))]),
    ) as StorageDetails['subdirectories'],
    lastMigration,
  }
}

function fileToExpect(dataPath: string): string {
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
    const [totalBytes, freeBytes] = [blocks * bsize, bavail * bsize]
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

/** What a folder holds; nothing where it is missing or cannot be read. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

const folderFacts = (path: string) => ({ path, exists: existsSync(path), filesCount: namesIn(path).length })

/** Where backups of a database are looked for. They are written beside it, which need not be in the data folder itself. */
export function backupFolders(database: string): string[] {
  const places = [dataConfigService.getDataPath(), appPaths().dataDir, dirname(database)]
  return [...new Set(places.map((folder) => resolve(folder, 'backups')))]
}

/** The backups of some folders, the one with the latest books first. */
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

/** A backup is a single file, or a folder around one, whose name counts. */
function backupAt(path: string): BackupFile | undefined {
  const files = statOf(path)?.isDirectory() ? namesIn(path).map((name) => join(path, name)) : [path]
  const [backup] = files
    .filter((file) => /\.(bak|qvlt)$/.test(file))
    .flatMap((file) => backupFileAt(file) ?? [])
  return backup && { ...backup, path, name: basename(path) }
}
