import { existsSync, readdirSync, type Stats, statfsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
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
  backup: { lastBackup: BackupEntry | null; totalBackups: number; backupsList: BackupEntry[] }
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
  createdAt: string
  mtimeMs: number
}

const LISTED_BACKUPS = 50
const MINUTE_MS = 60_000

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

function diskSpaceOf(folder: string): DiskSpace | null {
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

type Times = Pick<Stats, 'mtimeMs' | 'ctimeMs'>

/**
 * When a file came to its folder. One that is copied there may keep its date, and whoever puts a backup there means that
 * one. A time that has not come yet was noted by a clock that was wrong.
 */
const cameAt = ({ mtimeMs, ctimeMs }: Times): number =>
  Math.max(0, ...[mtimeMs, ctimeMs].filter((time) => time < Date.now() + MINUTE_MS))

export const lastComeFirst = (a: Times, b: Times): number => cameAt(b) - cameAt(a) || b.mtimeMs - a.mtimeMs

/** The backups of some folders, the one that came last first. */
function findBackups(folders: readonly string[]): BackupEntry[] {
  return folders
    .flatMap((folder) => namesIn(folder).map((name) => join(folder, name)))
    .flatMap((path) => backupAt(path) ?? [])
    .sort(lastComeFirst)
    .map(({ ctimeMs: _, ...backup }) => backup)
}

/** A backup is a single file, or a folder around one whose name and time count. */
function backupAt(path: string): (BackupEntry & Times) | undefined {
  const entry = statOf(path)
  const files = entry?.isDirectory() ? namesIn(path).map((name) => join(path, name)) : [path]
  const backup = files
    .filter((file) => /\.(bak|qvlt)$/.test(file))
    .map(statOf)
    .find((file) => file?.isFile())
  if (!entry || !backup) return undefined
  return {
    fileName: basename(path),
    filePath: path,
    sizeBytes: backup.size,
    sizeFormatted: formatMegabytes(backup.size),
    createdAt: entry.mtime.toISOString(),
    mtimeMs: entry.mtimeMs,
    ctimeMs: entry.ctimeMs,
  }
}
