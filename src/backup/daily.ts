/** Creates a backup when the newest one is older than 36 hours, and deletes expired ones. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { sum } from '../../core/aggregates.ts'
import { companiesWithBooks } from '../access/companyCopies.ts'
import { logAudit } from '../audit/recorder.ts'
import { type BackupFile, backupFileAt, latestBooksFirst } from '../db/backupFiles.ts'
import { centralDb, db } from '../db/connections.ts'
import { diskSpaceOf } from '../db/storageReport.ts'
import { broadcast } from '../http/events.ts'
import { setBackupStatusReader } from '../http/networkRoutes.ts'
import { onStartup } from '../startup.ts'
import type { BackupCreationResult } from './create.ts'
import { getDefaultBackupDir, localTime, PACKAGE_EXTENSION, removeIfPossible } from './places.ts'
import { createBackupInWorker } from './workerQueue.ts'

export interface BackupStatus {
  hasRecentBackup: boolean
  lastBackupDate: string | null
  daysSinceLastBackup: number | null
  latestFilename?: string
  totalBackups: number
  retentionDays: number
  /** Shown to users; null if there is a recent backup. */
  warning: string | null
}

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
const RECENT_MS = 36 * HOUR_MS
const TIMER_INTERVAL_MS = 30_000
const CHECK_INTERVAL_MS = 4 * HOUR_MS
const AUTO_BACKUP_PREFIX = 'QORVELIUM_AutoDaily_'
const MIN_KEPT_BACKUPS = 7

let timer: NodeJS.Timeout | undefined
let isRunning = false

/** Starts the timer that creates a backup whenever the newest one is too old. */
export function startDailyBackups(): void {
  if (timer) return
  timer = setInterval(checkIfDue, TIMER_INTERVAL_MS).unref()
  console.log('[AutoBackup] Automated Daily Backup & Retention service initialized.')
}

let lastCheck = { file: '', at: 0 }

/**
 * Runs at each tick of the timer but checks the same database only every `CHECK_INTERVAL_MS`. A database that
 * was opened since the last check is checked at once.
 */
function checkIfDue(): void {
  if (!hasCompany()) return
  const file = db.getActivePath()
  const at = performance.now()
  if (file === lastCheck.file && at - lastCheck.at < CHECK_INTERVAL_MS) return
  lastCheck = { file, at }
  void checkAndRunDailyBackup()
}

/**
 * Before the setup there is nothing to save, and a backup without a company would count as the latest one.
 */
const hasCompany = (): boolean => companiesWithBooks().length > 0

export function getBackupStatus(now = Date.now()): BackupStatus {
  const { retentionDays } = dailySettings()
  const none = {
    hasRecentBackup: false,
    lastBackupDate: null,
    daysSinceLastBackup: null,
    totalBackups: 0,
    retentionDays,
  }
  try {
    // A backup dated in the future by a wrong clock would otherwise suppress new ones until that day.
    const files = backupsIn(getDefaultBackupDir()).filter(({ packedMs }) => packedMs < now + DAY_MS)
    const [newest] = files
    if (!newest)
      return { ...none, warning: 'تنبيه أمني: لا توجد أي نسخ احتياطية مسجلة في مجلد النسخ الاحتياطي.' }
    const age = now - newest.packedMs
    const days = Math.floor(age / DAY_MS)
    const hasRecentBackup = age <= RECENT_MS
    const date = new Date(newest.packedMs)
    return {
      hasRecentBackup,
      lastBackupDate: date.toISOString(),
      daysSinceLastBackup: days,
      latestFilename: newest.name,
      totalBackups: files.length,
      retentionDays,
      warning: hasRecentBackup
        ? null
        : `تنبيه: مضى أكثر من ${days} يوم على آخر نسخة احتياطية تم أخذها (${date.toLocaleDateString('ar-EG')}). يرجى أخذ نسخة جديدة لحماية البيانات.`,
    }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return {
      ...none,
      warning:
        code === 'ENOENT'
          ? 'تنبيه أمني هام: لم يتم إنشاء أي نسخة احتياطية بعد على هذا الجهاز. يُنصح بإنشاء نسخة احتياطية فوراً.'
          : `خطأ أثناء فحص حالة النسخ الاحتياطي: ${message}`,
    }
  }
}

/** The backup with the newest data comes first. */
function backupsIn(folder: string): BackupFile[] {
  return readdirSync(folder)
    .filter((name) => /\.(qvlt|db)$/.test(name))
    .flatMap((name) => backupFileAt(join(folder, name)) ?? [])
    .sort(latestBooksFirst)
}

/**
 * Creates a backup if the newest one is too old. Errors are only logged, because the next check tries again.
 */
export async function checkAndRunDailyBackup(): Promise<BackupCreationResult | undefined> {
  if (isRunning || !hasCompany() || !dailySettings().isEnabled || getBackupStatus().hasRecentBackup)
    return undefined
  isRunning = true
  try {
    return await makeDailyBackup()
  } catch (error) {
    console.error('[AutoBackup] Failed to create automated daily backup:', (error as Error).message)
    return undefined
  } finally {
    isRunning = false
  }
}

async function makeDailyBackup(): Promise<BackupCreationResult> {
  console.log('[AutoBackup] Daily backup is due. Creating automated SQLite snapshot via VACUUM INTO...')
  const begun = new Date()
  const file = join(
    getDefaultBackupDir(),
    `${AUTO_BACKUP_PREFIX}${localTime(begun, 'minute')}${PACKAGE_EXTENSION}`,
  )
  makeRoom()
  const backup = await createBackupInWorker(file)
  const { filePath: path, fileName, checksum, sizeBytes } = backup
  console.log(
    `[AutoBackup] ✓ Automated daily backup created successfully at: ${path} (Checksum: ${checksum.slice(0, 16)}...)`,
  )
  pruneOldBackups()
  broadcast(null, { type: 'BACKUP_COMPLETED', path, checksum, timestamp: begun.toISOString() })
  logAudit({
    userId: 'system',
    userName: 'النظام الآلي (Auto Backup)',
    action: 'AUTOMATED_DAILY_BACKUP_CREATED',
    module: 'SYSTEM',
    entityType: 'Backup',
    entityId: fileName,
    newValues: { checksum, sizeBytes },
  })
  return backup
}

/**
 * Deletes expired daily backups. Backups made by users are never deleted. The newest daily ones are kept at
 * any age, because after a long break or by a wrong clock all of them may look expired.
 */
export function pruneOldBackups(now = Date.now()): void {
  const { retentionDays } = dailySettings()
  try {
    for (const { path, name, packedMs } of dailyBackups().slice(Math.min(MIN_KEPT_BACKUPS, retentionDays))) {
      if (packedMs >= now - retentionDays * DAY_MS) continue
      if (removeIfPossible(path))
        console.log(`[AutoBackup] Pruned expired backup older than ${retentionDays} days: ${name}`)
    }
  } catch (error) {
    console.warn('[AutoBackup] Retention pruning warning:', (error as Error).message)
  }
}

/** The room for a new backup and for the copy with which it is checked, as a multiple of the newest backup's size. */
const ROOM_FOR_BACKUP = 2

/**
 * Deletes the oldest daily backups if they have filled the disk, so that the server can start and create a new one. The
 * newest one stays, and if the others would not make enough room, all stay.
 */
export function makeRoom(): void {
  try {
    const [newest, ...older] = dailyBackups()
    const disk = diskSpaceOf(getDefaultBackupDir())
    if (!newest || !disk?.totalBytes) return
    let missing = newest.sizeBytes * ROOM_FOR_BACKUP - disk.freeBytes
    if (missing > sum(older.map(({ sizeBytes }) => sizeBytes))) return
    for (const { path, name, sizeBytes } of older.reverse()) {
      if (missing <= 0) return
      if (!removeIfPossible(path)) continue
      missing -= sizeBytes
      console.log(`[AutoBackup] Deleted to make room for a new backup: ${name}`)
    }
  } catch (error) {
    console.warn('[AutoBackup] No room made for a new backup:', (error as Error).message)
  }
}

const dailyBackups = (): BackupFile[] =>
  backupsIn(getDefaultBackupDir()).filter(
    ({ name }) => name.startsWith(AUTO_BACKUP_PREFIX) && name.endsWith(PACKAGE_EXTENSION),
  )

const DEFAULT_RETENTION_DAYS = 30

/** What the primary administrator has set in the back office. */
function dailySettings(): { isEnabled: boolean; retentionDays: number } {
  const setting = (key: string) => {
    try {
      return centralDb.get<{ setting_value: string }>(
        `SELECT setting_value FROM superadmin_settings
         WHERE setting_key = ? AND user_id IN (SELECT id FROM users WHERE is_primary_super_admin = 1)
         ORDER BY updated_at DESC`,
        key,
      )?.setting_value
    } catch {
      // Files of early versions do not have these settings.
      return undefined
    }
  }
  const days = Number.parseInt(setting('backup_retention_days') ?? '', 10)
  return {
    isEnabled: !['0', 'false'].includes(setting('auto_backup_enabled') ?? ''),
    retentionDays: days >= 1 && days <= 365 ? days : DEFAULT_RETENTION_DAYS,
  }
}

setBackupStatusReader(getBackupStatus)
onStartup('backup', startDailyBackups)
