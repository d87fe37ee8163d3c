import { existsSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { round } from '../../core/numbers.ts'
import { CENTRAL_DB_PATH } from './central.ts'
import { db } from './connections.ts'
import { statOf } from './files.ts'

/** The size of a database on disk: the file, its write-ahead log and its shared memory file. */
export interface DatabaseSize {
  baseBytes: number
  walBytes: number
  shmBytes: number
  totalBytes: number
  baseMb: number
  walMb: number
  shmMb: number
  totalMb: number
  formattedBase: string
  formattedWal: string
  formattedTotal: string
  displayArabic: string
}

export interface DatabaseFileInfo extends DatabaseSize {
  name: string
  path: string
  exists: boolean
}

export interface PlatformDatabaseMetrics {
  primary: DatabaseFileInfo
  central: DatabaseFileInfo
  total: DatabaseSize & { totalGb: string }
  dbSizeBytes: number
  dbSizeMb: number
  totalStorageDisplay: string
  totalStorageGb: string
  storageSubtitle: string
}

const megabytes = (bytes: number) => round(bytes / 1024 ** 2, 2)

export const formatMegabytes = (bytes: number) => `${megabytes(bytes).toFixed(2)} MB`

export const getSafeFileSize = (path: string): number => statOf(path)?.size ?? 0

function sizeOf(baseBytes: number, walBytes: number, shmBytes: number): DatabaseSize {
  const totalBytes = baseBytes + walBytes + shmBytes
  return {
    baseBytes,
    walBytes,
    shmBytes,
    totalBytes,
    baseMb: megabytes(baseBytes),
    walMb: megabytes(walBytes),
    shmMb: megabytes(shmBytes),
    totalMb: megabytes(totalBytes),
    formattedBase: formatMegabytes(baseBytes),
    formattedWal: formatMegabytes(walBytes),
    formattedTotal: formatMegabytes(totalBytes),
    displayArabic: `${megabytes(totalBytes).toFixed(2)} ميجابايت`,
  }
}

export function getDatabaseFileInfo(file: string, name = basename(file)): DatabaseFileInfo {
  const path = resolve(file)
  const size = sizeOf(getSafeFileSize(path), getSafeFileSize(`${path}-wal`), getSafeFileSize(`${path}-shm`))
  return { name, path, exists: existsSync(path), ...size }
}

/** The sizes of the company's database and of the platform's central database. */
export function getPlatformDatabaseMetrics(): PlatformDatabaseMetrics {
  const primary = getDatabaseFileInfo(db.getActivePath(), 'qorvelium.db')
  const central = getDatabaseFileInfo(CENTRAL_DB_PATH, 'qorvelium_central.db')
  const size = sizeOf(
    primary.baseBytes + central.baseBytes,
    primary.walBytes + central.walBytes,
    primary.shmBytes + central.shmBytes,
  )
  const totalGb = (size.totalMb / 1024).toFixed(3)
  return {
    primary,
    central,
    total: { ...size, totalGb },
    dbSizeBytes: size.totalBytes,
    dbSizeMb: size.totalMb,
    totalStorageDisplay: size.displayArabic,
    totalStorageGb: totalGb,
    storageSubtitle: `تشمل قاعدة التشغيل (${primary.totalMb.toFixed(2)} م.ب) وقاعدة العمليات المركزية (${central.totalMb.toFixed(2)} م.ب) وسجلات WAL النشطة.`,
  }
}
